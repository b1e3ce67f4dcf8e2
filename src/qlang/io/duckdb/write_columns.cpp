// Items are written into DuckDB's own vectors, without a text or a copy between. A loop that takes all items for
// ordinary ones comes first; only where it met a null or a value out of range they are written one by one, with a
// reason for what cannot be. A list is a start and a count for each row, and its items follow those of the rows before
// in a vector below.
#include "qlang/io/duckdb/write_columns.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "qlang/io/duckdb/databases.h"
#include "qlang/io/duckdb/records.h"
#include "qlang/text/sql_text.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/text_lists.h"
#include "runtime/calendar.h"
#include "runtime/utf8.h"
#include "vec/str.h"

namespace {

// q counts days from 2000 and DuckDB from 1970, so q's dates and timestamps need these offsets
// added: 10957 days, which is 946'684'800'000'000 microseconds or a thousand times as many
// nanoseconds.
constexpr int64_t epoch_days = days_1970_to_2000, epoch_us = epoch_days * 86'400'000'000, epoch_ns = epoch_us * 1000;

// A float NaN differs from itself, which is what the second test looks for.
bool stands_for_null(const tal_t* x) { return tal_is_null(x) || (x->type == -TAL_F64 && x->f64 != x->f64); }
bool is_text(const tal_t* x) {
    std::string_view text;
    return q_text_of(x, &text, true);
}

// A mask's bit for a row; `otherwise` for a mask of another form.
bool mirror_bit(const tal_t* mask, int64_t row, bool otherwise = false) {
    // No mask means no bit is set, even when `otherwise` is true. An atom speaks for each row
    // alike, a boolean vector for its own rows, with false past its end. A list is looked into
    // only while `otherwise` is false; then an item that is a boolean atom gives the bit, and a
    // longer item gives false, because it speaks of the cells below.
    if (!mask) return false;
    if (mask->type == -TAL_B8) return mask->u8;
    if (mask->type == TAL_B8) return row < mask->len && tal_data<uint8_t>(mask)[row];
    if (mask->type != TAL_LIST || otherwise) return otherwise;
    const tal_t* item = tal_list_get(mask, row);
    return item && item->type == -TAL_B8 && item->u8;
}

// Writes `count` items of one column, from its index `first` on, into one vector from `row` on.
// The two offsets differ when a column is split over chunks or when list items are appended behind
// earlier ones. An object serves for a single write().
class leaf_writer {
public:
    leaf_writer(duck vector, tal_t* column, const qd_type& leaf, int64_t first, int64_t row, int64_t count,
                qd_masks masks)
        : vector(vector), column(column), leaf(leaf), first(first), row(row), count(count), masks(masks) {}

    // The null mask is applied after the items, so it wins over a value that was just written.
    // What set_null could not do is kept in `problem` and answered at the end, since set_null
    // itself returns nothing.
    failure write() {
        // For DUCK_NULL no data is asked for and `data` stays null, so nothing but the validity
        // may be touched then.
        if (leaf.id != DUCK_NULL)
            if (failure why = duck_call(duckdb.vector_get_data_mutable, vector, &data)) return why;
        if (failure why = leaf_items()) return why;
        for (int64_t i = 0; i < count && masks.nulls && !problem; ++i)
            if (mirror_bit(masks.nulls, first + i)) set_null(i);
        return std::move(problem);
    }

private:
    failure refuse(const std::string& why) const { return q_duckdb_fail(std::string(leaf.sql) + ": " + why); }

    void set_null(int64_t i) {
        // The validity bits are asked for at the first null, so a vector without nulls never needs
        // them.
        if (!valid) problem = duck_call(duckdb.vector_flat_get_validity_mutable, vector, &valid);
        if (valid) duck_set_null(valid, row + i);
    }

    // `put(x, out)` answers what is wrong with an item that is no null; `keeps` nulls that a mask calls values.
    template <class Q, class To, class F>
    failure items(F put, bool keeps = true) {
        // A null becomes SQL's NULL unless `keeps` is set and the values mask claims it. In that
        // case `put` is called with the null itself and has to cope with it. A values mask that is
        // neither an atom nor a boolean vector claims the nulls here, because `otherwise` is true.
        const auto* from = tal_data<typename Q::item>(column) + first;
        To* to = static_cast<To*>(data) + row;
        for (int64_t i = 0; i < count; ++i) {
            if (Q::is_null(from[i]) && !(keeps && mirror_bit(masks.values, first + i, true))) set_null(i);
            else if (const char* why = put(from[i], &to[i])) return refuse(why);
        }
        return {};
    }
    // When no item is out of the ordinary, all are written as x+shift.
    template <class Q, class Odd>
    bool all_shifted(typename Q::item shift, Odd is_odd) {
        using item = typename Q::item;
        // The loop has no early exit: it writes odd items too, with a meaningless result, and only
        // gathers whether there were some. After false the caller must write the whole range again
        // or refuse it.
        const item* from = tal_data<item>(column) + first;
        item* to = static_cast<item*>(data) + row;
        bool odd = false;
        for (int64_t i = 0; i < count; ++i) {
            odd |= is_odd(from[i]);
            // Odd items near the end of the range are shifted as well, so the sum is made in
            // unsigned arithmetic, where wrapping round is defined. Floats have no unsigned twin
            // and are copied without the shift.
            if constexpr (Q::is_float) to[i] = from[i];
            else to[i] = item(std::make_unsigned_t<item>(from[i]) + std::make_unsigned_t<item>(shift));
        }
        return !odd;
    }
    template <class Q>
    failure plain() {
        using item = typename Q::item;
        // With a shift of 0 this is a plain copy that watches for nulls. A single null sends the
        // whole range through items(), which can set validity bits.
        if (all_shifted<Q>(0, [](item x) { return Q::is_null(x); })) return {};
        // A null that the mask calls a value is stored as a quiet NaN for floats, and for other
        // types as the very number that q uses for its null.
        return items<Q, item>([](item x, item* to) {
            *to = Q::is_null(x) && Q::is_float ? std::numeric_limits<item>::quiet_NaN() : x;
            return (const char*)nullptr;
        });
    }
    template <class Q>
    failure durations(int64_t micros, bool keeps) {
        // The interval gets no months and no days, only microseconds. The product is made in 64
        // bits: 90 minutes are already 5'400'000'000, more than an int32_t holds.
        return items<Q, duck_interval>(
            [=](int32_t x, duck_interval* to) {
                return *to = {0, 0, x * micros}, (const char*)nullptr;
            },
            keeps);
    }

    // Short ones lie in the vector, long ones in memory of its own.
    failure put_bytes(int64_t i, std::string_view bytes) {
        // A string takes 16 bytes: a size of 4, then either up to 12 bytes of text, or its first 4
        // bytes and a pointer. "hello" fills bytes 4 to 8 and leaves zeros behind it; a text of 13
        // bytes goes to the arena.
        uint8_t* to = static_cast<uint8_t*>(data) + (row + i) * 16;
        const uint32_t size = uint32_t(bytes.size());
        std::memset(to, 0, 16);
        std::memcpy(to, &size, 4);
        if (size <= 12) return std::memcpy(to + 4, bytes.data(), size), failure();
        // Long bytes are copied into the vector's arena, so the pointer stored in the cell does
        // not depend on the q column staying alive.
        duck arena = nullptr;
        uint8_t* kept = nullptr;
        if (!duck_ask(duckdb.vector_get_arena, vector, &arena) ||
            !duck_ask(duckdb.arena_allocate, arena, uint64_t(size), &kept))
            return q_err(Q_ERR_WSFULL);
        std::memcpy(kept, bytes.data(), size);
        std::memcpy(to + 4, bytes.data(), 4);
        std::memcpy(to + 8, &kept, 8);
        return {};
    }

    enum class cell { text, null, other };
    cell text_at(int64_t i, std::string_view* text) const {
        // Here `i` counts from the start of the column, so callers add `first` themselves. A
        // symbol is text in each case, so an empty one is written as an empty string and not as
        // NULL.
        if (column->type == TAL_SYM) return *text = tal_sym_text(tal_sym_at(column, i)), cell::text;
        // A char vector used as a column gives one text of a single character for each row.
        if (column->type == TAL_CHARV) return *text = {tal_data<char>(column) + i, 1}, cell::text;
        if (column->type == TAL_STR) return *text = tal_str_view(column, i), cell::text;
        // Only a mixed list can hold nulls or cells that are not text, so only it can answer
        // `null` or `other`.
        const tal_t* x = tal_list_get(column, i);
        if (!x || stands_for_null(x)) return cell::null;
        return q_text_of(x, text, true) ? cell::text : cell::other;
    }
    // Both of us keep short texts in place, with zeros behind them.
    bool put_short_text(int64_t i) {
        // The top bit of each byte, which is clear in ASCII.
        constexpr uint64_t beyond_ascii = 0x8080808080808080;
        // Packed, as the 8-byte field would otherwise start at offset 8 and the struct would no
        // longer match the 16 bytes of the vector's cell.
        struct [[gnu::packed]] {
            uint32_t size;
            uint64_t begin;
            uint32_t end;
        } image;
        if (column->type == TAL_STR) {
            std::memcpy(&image, static_cast<const tal_str_t*>(tal_raw_data(column)) + first + i, 16);
            // Beyond 12 bytes the cell holds a pointer instead of the text, so the image cannot be
            // taken over as it is.
            if (image.size > 12) return false;
        } else {
            const std::string_view text = tal_sym_text(tal_sym_at(column, first + i));
            if (text.size() > 12) return false;
            image.size = uint32_t(text.size());
            // All 12 bytes are copied whatever the size, so the code relies on a symbol's storage
            // reaching that far, with zeros behind the text.
            std::memcpy(&image.begin, text.data(), 8);
            std::memcpy(&image.end, text.data() + 8, 4);
        }
        // ASCII is valid UTF-8 and needs no further check. A short text with other bytes goes back
        // to texts(), which checks it and writes it by put_bytes.
        if ((image.begin | image.end) & beyond_ascii) return false;
        std::memcpy(static_cast<uint8_t*>(data) + (row + i) * 16, &image, 16);
        return true;
    }
    failure texts() {
        std::string_view text;
        const bool may_be_short = column->type == TAL_SYM || column->type == TAL_STR;
        for (int64_t i = 0; i < count; ++i) {
            // False here is no failure, it only means that the slower way below has to decide.
            if (may_be_short && put_short_text(i)) continue;
            const cell kind = text_at(first + i, &text);
            if (kind == cell::other) return refuse("cell is not text");
            if (kind == cell::null) {
                set_null(i);
                continue;
            }
            if (!tal_is_utf8(text)) return not_utf8(first + i);
            if (failure why = put_bytes(i, text)) return why;
        }
        return {};
    }
    failure not_utf8(int64_t at) const {
        std::string_view text;
        int64_t bad = 0;
        // Counts from the first bad cell to the end of the column, beyond the range being written,
        // so that the message covers the rows of later chunks too.
        for (int64_t i = at; i < column->len; ++i) bad += text_at(i, &text) == cell::text && !tal_is_utf8(text);
        return refuse("text is not valid UTF-8 in " + std::to_string(bad) + " cell" + (bad == 1 ? "" : "s") +
                      ", the first at " + std::to_string(at));
    }

    // Bytes, or bits: the first byte tells how many bits of the second one are filled up.
    failure blobs() {
        const bool bits = leaf.id == DUCK_BIT;
        for (int64_t i = 0; i < count; ++i) {
            const tal_t* x = tal_list_get(column, first + i);
            // An empty list of bits becomes NULL, while an empty byte vector stays an empty blob.
            if (!x || stands_for_null(x) || (bits && tal_is_vector(x) && !x->len) ||
                (bits && x->type == TAL_LIST && !x->len)) {
                set_null(i);
                continue;
            }
            if (x->type != (bits ? TAL_B8 : TAL_U8))
                return refuse(bits ? "cell is not a boolean vector" : "cell is not a byte vector");
            std::string bytes;
            if (bits) {
                // Ten booleans need 6 bits of padding and so 3 bytes: the first one holds 6, and
                // the two others hold six ones followed by the ten items. Item 0 stands at b=6,
                // which is the bit 0x02 of byte 1. The padding bits are set to one, not left at
                // zero.
                const int64_t padding = (8 - x->len % 8) % 8;
                bytes.assign(size_t(1 + (x->len + padding) / 8), '\0');
                bytes[0] = char(padding);
                for (int64_t b = 0; b < x->len + padding; ++b)
                    if (b < padding || tal_data<uint8_t>(x)[b - padding])
                        bytes[size_t(1 + b / 8)] |= char(0x80 >> b % 8);
            }
            if (failure why =
                    put_bytes(i, bits ? std::string_view(bytes) : std::string_view(tal_data<char>(x), size_t(x->len))))
                return why;
        }
        return {};
    }

    failure leaf_items() {
        // The `put` functions answer null when there is nothing to complain about.
        constexpr const char* fine = nullptr;
        constexpr int32_t day_infinity = INT32_MAX;
        constexpr int64_t infinity = INT64_MAX;
        switch (leaf.q_type) {
        case TAL_B8: return plain<type_row<TAL_B8>>();
        case TAL_U8: return plain<type_row<TAL_U8>>();
        case TAL_I16: return plain<type_row<TAL_I16>>();
        case TAL_I32: return plain<type_row<TAL_I32>>();
        case TAL_I64:
        case TAL_TIMESPAN: return plain<type_row<TAL_I64>>();
        case TAL_F32: return plain<type_row<TAL_F32>>();
        case TAL_F64: return plain<type_row<TAL_F64>>();
        case TAL_GUID:
            // The 16 bytes are read as a big-endian number, so both halves are swapped and the
            // second one becomes the lower part. Flipping the top bit makes signed comparison
            // order the values as their bytes do.
            return items<type_row<TAL_GUID>, duck_int128>([](const guid_t& x, duck_int128* to) {
                *to = {__builtin_bswap64(x.half[1]), int64_t(__builtin_bswap64(x.half[0]) ^ uint64_t(1) << 63)};
                return fine;
            });
        case TAL_CHARV:
        case TAL_SYM:
        case TAL_STR: return texts();
        case TAL_TIMESTAMP:
            // The lower test takes in both the null and minus infinity. The upper one stops at the
            // value that the shift brings to INT64_MAX-1, so an ordinary timestamp can neither
            // overflow nor turn into DuckDB's infinity.
            if (all_shifted<type_row<TAL_TIMESTAMP>>(
                    epoch_ns, [](int64_t x) { return x <= -infinity || x > infinity - epoch_ns - 1; }))
                return {};
            // Infinities go over unshifted. A null becomes NULL whatever the values mask says,
            // because `keeps` is false: shifted, it would be an ordinary point in time.
            return items<type_row<TAL_TIMESTAMP>, int64_t>(
                [](int64_t x, int64_t* to) {
                    const bool infinite = x == infinity || x == -infinity;
                    if (!infinite && x > infinity - epoch_ns - 1) return "above the q epoch shift";
                    return *to = infinite ? x : x + epoch_ns, fine;
                },
                false);
        case TAL_MONTH:
            return items<type_row<TAL_MONTH>, int32_t>([](int32_t x, int32_t* to) {
                // A month becomes its first day: month 1 is 31 days after the start of 2000, so
                // 31+10957=10988. The days are counted in 64 bits, as far months lie outside an
                // int32_t.
                const int64_t days = days_from_month(x) + epoch_days;
                const bool infinite = x == day_infinity || x == -day_infinity;
                if (!infinite && std::abs(days) > day_infinity) return "outside the DATE range";
                return *to = infinite ? x : int32_t(days), fine;
            });
        case TAL_DATE:
            // The same bounds as for timestamps, in 32 bits and days: 0, which is 2000-01-01,
            // becomes 10957.
            if (all_shifted<type_row<TAL_DATE>>(int32_t(epoch_days), [](int32_t x) {
                    return x <= -day_infinity || x > day_infinity - epoch_days - 1;
                }))
                return {};
            return items<type_row<TAL_DATE>, int32_t>(
                [](int32_t x, int32_t* to) {
                    const bool infinite = x == day_infinity || x == -day_infinity;
                    if (!infinite && x > day_infinity - epoch_days - 1) return "above the q epoch shift";
                    return *to = infinite ? x : x + int32_t(epoch_days), fine;
                },
                false);
        case TAL_DATETIME:
            return items<type_row<TAL_DATETIME>, int64_t>([](double x, int64_t* to) {
                // Reached only when the values mask claims the null; otherwise items() has made it
                // NULL already.
                if (x != x) return "no TIMESTAMP holds the datetime null";
                if (std::isinf(x)) return *to = x > 0 ? infinity : -infinity, fine;
                // 1e8 days are 8.64e18 microseconds, which with the epoch added still fit into an
                // int64_t. So the sum below cannot overflow.
                if (std::fabs(x) > 1e8) return "outside the TIMESTAMP range";
                const day_time at = datetime_split(x); // finer than the milliseconds that it shows
                // The division drops what is finer than a millisecond before the result is scaled
                // to microseconds: 1'234'567'890 ns become 1234 ms and then 1'234'000 us.
                return *to = at.day * 86'400'000'000 + at.ns / 1'000'000 * 1000 + epoch_us, fine;
            });
        case TAL_MINUTE: return durations<type_row<TAL_MINUTE>>(60'000'000, true);
        case TAL_SECOND: return durations<type_row<TAL_SECOND>>(1'000'000, true);
        // Unlike minutes and seconds, a null time is not kept as a value, even if the mask claims
        // it.
        case TAL_TIME: return durations<type_row<TAL_TIME>>(1000, false);
        case TAL_NULL:
            for (int64_t i = 0; i < count; ++i) set_null(i);
            return {};
        // A leaf whose q type is a list stands for cells that are vectors themselves, of bytes or
        // of bits.
        case TAL_LIST: return blobs();
        default: return q_err(Q_ERR_DUCKDB);
        }
    }

    duck vector;
    tal_t* column;
    // Held by reference, so the map that it comes from must outlive the writer.
    const qd_type& leaf;
    int64_t first, row, count;
    qd_masks masks;
    // Points at row 0 of the vector, not at `row`.
    void* data = nullptr;
    uint64_t* valid = nullptr;
    failure problem;
};

// The rows of a level of lists: where each one's items stand among those of the level below.
failure write_lists(duck vector, tal_t* column, const qd_map& map, int64_t first, int64_t row, int64_t count,
                    qd_masks masks) {
    void* data = nullptr;
    uint64_t* valid = nullptr;
    duck items = nullptr;
    uint64_t used = 0, total = 0;
    if (failure why = duck_call(duckdb.vector_get_data_mutable, vector, &data)) return why;
    if (failure why = duck_call(duckdb.vector_flat_get_validity_mutable, vector, &valid)) return why;
    if (failure why = duck_call(duckdb.vector_get_child, vector, uint64_t(0), &items)) return why;
    // Items are appended behind those already there. For lists of lists this function runs once
    // for each outer row on the same inner vector, and the size of the vector below it carries the
    // position from one run to the next.
    if (failure why = duck_call(duckdb.vector_get_size, items, &used)) return why;
    const auto is_null = [&](int64_t i) {
        return stands_for_null(tal_items(column)[first + i]) || mirror_bit(masks.nulls, first + i);
    };
    // Counting comes first, so that the vector below is resized once and has its room before an
    // item is written to it. Null rows add nothing.
    for (int64_t i = 0; i < count; ++i)
        if (!is_null(i)) total += uint64_t(q_count(tal_items(column)[first + i]));
    if (failure why = duck_call(duckdb.vector_set_size, items, used + total)) return why;

    qd_map inner = map;
    --inner.depth;
    // An atom holds for everything below it and is handed down. A boolean vector speaks of the
    // rows of this level only, so nothing is left of it for their items.
    const auto below = [&](tal_t* mask, int64_t i) -> tal_t* { // what a mask says of this row's items
        if (!mask || mask->type != TAL_LIST) return mask && mask->type == -TAL_B8 ? mask : nullptr;
        return tal_list_get(mask, i);
    };
    for (int64_t i = 0; i < count; ++i) {
        duck_entry& e = static_cast<duck_entry*>(data)[row + i];
        // The rows 1 2, null and 3 4 5 on an empty vector below get {0,2}, {2,0} and {2,3}, and
        // its size is 5. A null row has a valid start as well.
        e = {used, 0};
        if (is_null(i)) {
            duck_set_null(valid, row + i);
            continue;
        }
        tal_t* cell = tal_items(column)[first + i];
        e.count = uint64_t(q_count(cell));
        tal_t* nulls = below(masks.nulls, first + i);
        // An atom in the nulls mask can only be false at this point, since a true one has made the
        // row null above. It says nothing of the items and is dropped, whereas one in the values
        // mask goes on down.
        const qd_masks of_items = {below(masks.values, first + i), nulls && nulls->type != -TAL_B8 ? nulls : nullptr};
        if (e.count)
            if (failure why = qd_write_data(items, cell, inner, 0, int64_t(used), int64_t(e.count), of_items))
                return why;
        used += e.count;
    }
    return {};
}

// A mixed column has no type of its own, and gets that of the table which it goes to.
bool fits(const tal_t* column, const qd_map& map) {
    const auto is = [&](auto... types) { return ((column->type == types) || ...); };
    if (map.depth) return is(TAL_LIST);
    switch (map.leaf->q_type) {
    // Nothing is read from the column then, so its type does not matter.
    case TAL_NULL: return true;
    case TAL_SYM:
    case TAL_STR: return is(TAL_CHARV, TAL_SYM, TAL_STR, TAL_LIST);
    // The leaf writer reads the column's memory as items of this type without asking again, so a
    // column of another type must be stopped here.
    default: return is(map.leaf->q_type);
    }
}

} // namespace

failure qd_write_data(duck vector, tal_t* column, const qd_map& map, int64_t first, int64_t row, int64_t count,
                      qd_masks masks) {
    // Comes before the check of the type, so an empty column goes with any map. The vector's own
    // size is left to the caller, which also has to provide room for row+count items.
    if (count < 1) return {};
    if (!fits(column, map)) return q_duckdb_fail(std::string(map.leaf->sql) + ": the q column holds something else");
    if (map.depth) return write_lists(vector, column, map, first, row, count, masks);
    return leaf_writer(vector, column, *map.leaf, first, row, count, masks).write();
}

// ---- types -------------------------------------------------------------------------------------

failure qd_map_write(tal_t* column, int depth, qd_map* map) {
    // A typed vector gives its type at once. A mixed list is judged by its cells, and if they are
    // neither blobs nor strings, each cell is mapped one level deeper and all must agree. `depth`
    // is counted from the outermost call, so the map of a cell already has the full depth.
    const auto refuse = [](const char* why) { return q_duckdb_fail(why); };
    constexpr const char* no_meaning = "the q column has no SQL meaning";
    const auto take = [&](int8_t q_type) {
        *map = {.leaf = qd_type_holding(q_type), .depth = depth};
        return map->leaf ? failure() : failure(refuse(no_meaning));
    };
    if (column->type == TAL_ENUM) return refuse("enum: a nested enum column has no mapping");
    if (column->type != TAL_LIST) return take(column->type);

    tal_t* const* cells = tal_items(column);
    tal_t* const* end = cells + column->len;
    const auto all = [&](auto&& test) {
        // Nulls pass each test, as they fit any type. Hence the order below: a list of nothing but
        // nulls must be dealt with first, or it would count as blobs.
        return std::all_of(cells, end, [&](tal_t* x) { return stands_for_null(x) || test(x); });
    };
    const auto is_empty = [](const tal_t* x) { return x->type == TAL_LIST && !x->len; };
    // The test that is never true leaves only nulls to pass. The length is asked for because an
    // empty list would pass too; that one is refused below.
    if (column->len && all([](tal_t*) { return false; })) return take(TAL_NULL);
    const bool some_empty = std::any_of(cells, end, is_empty);
    if (all(is_empty)) return refuse("an empty untyped list has no type to bind as");
    // A list of byte vectors is a column of blobs and adds no depth.
    if (all([](tal_t* x) { return x->type == TAL_U8; })) return take(TAL_LIST);
    if (all([&](tal_t* x) { return is_text(x) || is_empty(x); })) {
        // An empty list may be an empty string or an empty list of something else, so it is
        // refused instead of being guessed at.
        if (some_empty) return refuse("an empty list among strings");
        if (std::any_of(cells, end, [](tal_t* x) { return x->type == -TAL_CHARV; }))
            return refuse("a char atom among strings");
        return take(TAL_STR);
    }
    if (some_empty && std::any_of(cells, end, is_text)) return refuse("an empty list among strings");
    if (depth == qd_deepest) return refuse(no_meaning);
    *map = {};
    for (; cells != end; ++cells) {
        // Such cells have no say in the type. At least one other cell exists, since a list of only
        // nulls and empty lists has been refused or mapped above, so the map has a leaf after the
        // loop.
        if (stands_for_null(*cells) || is_empty(*cells)) continue;
        qd_map cell;
        if (tal_is_atom(*cells) || !is_collection(*cells)) return refuse(no_meaning);
        if (failure why = qd_map_write(*cells, depth + 1, &cell)) return why;
        // The cells 1 2 and 3 4 5 agree on leaf and depth. A cell that is a list of such lists is
        // one level deeper, and is refused beside them.
        if (map->leaf && (map->leaf != cell.leaf || map->depth != cell.depth)) return refuse(no_meaning);
        *map = std::move(cell);
    }
    return {};
}

static std::string type_text(const qd_map& map) {
    std::string text = map.leaf->sql;
    const bool has_names = map.leaf->id == DUCK_STRUCT || map.leaf->id == DUCK_UNION;
    // Works down through the fields, with names for structs and unions and bare types for others,
    // and puts one pair of brackets behind for each level of lists: a struct with one level ends
    // in `)[]`.
    for (const qd_field& field : map.fields)
        text += (&field == map.fields.data() ? "(" : ", ") + (has_names ? sql_name(field.name) + " " : "") +
                type_text(field.map);
    if (!map.fields.empty()) text += ")";
    for (int i = 0; i < map.depth; ++i) text += "[]";
    return text;
}
failure qd_make_logical(duck factory, const qd_map& map, duck_type* type) {
    // Kept in a variable of its own, because the name handed to DuckDB is made from a view of it.
    const std::string text = type_text(map);
    const duck_text name = std::string_view(text);
    return duck_call(duckdb.factory_create_type_from_text, factory, &name, type->out());
}

// A value is a column of one row, whose value DuckDB then gives us.
ref q_duckdb_codec_bind_value(duck factory, tal_t* x, duck_value* out) {
    // Enumerations are resolved first, as qd_map_write refuses an enum column.
    const ref value = q_enum_plain(x);
    if (value.failed()) return value.share();
    tal_t* const item = value;
    const ref column = q_collect(&item, 1);
    if (column.failed()) return column.share();
    qd_staged staged;
    duck_type type;
    duck_chunk chunk;
    duck vector = nullptr;
    // Fills staged.map, from which the SQL type is then made, so it has to come before the type
    // and the chunk.
    if (failure why = staged.take(column)) return why;
    if (failure why = qd_make_logical(factory, staged.map, &type)) return why;
    const duck types = type;
    if (failure why = duck_call(duckdb.data_chunk_create, factory, &types, uint64_t(1), chunk.out())) return why;
    // The vector belongs to the chunk, which must stay alive until the value has been taken out.
    if (failure why = duck_call(duckdb.data_chunk_get_vector, chunk, uint64_t(0), &vector)) return why;
    if (failure why = staged.write(vector, 0, 0, 1)) return why;
    // The write leaves the vector's own size alone, so its one row is declared here before the
    // value is read from it.
    if (failure why = duck_call(duckdb.vector_set_size, vector, uint64_t(1))) return why;
    if (failure why = duck_call(duckdb.vector_get_value, vector, uint64_t(0), out->out())) return why;
    // An empty ref means success; the value itself has gone to `out`.
    return ref();
}
