#include "qlang/io/duckdb/read_columns.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>

#include "ops/items/lanes.h"
#include "qlang/values/from_text.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"
#include "runtime/calendar.h"
#include "runtime/numbers.h"
#include "vec/sym.h"

namespace {

constexpr int32_t epoch_days = days_1970_to_2000;
constexpr int64_t epoch_ns = epoch_days * ns_per_day;

struct duck_string { // a text of up to 12 bytes lies in it
    uint32_t size;
    char inlined[4];
    union {
        char more[8];
        const char* text;
    };
    operator std::string_view() const { return {size <= 12 ? inlined : text, size}; }
};
static_assert(sizeof(duck_string) == 16);

// Both sides keep a short text in the same way, but for what may lie behind it.
tal_str_t short_text(const duck_string& from) {
    constexpr uint64_t ones = ~uint64_t(0);
    alignas(8) constexpr static uint64_t ones_and_zeros[4] = {ones, ones};
    uint64_t text[2], counts[2];
    std::memcpy(text, &from, sizeof text);
    std::memcpy(counts, reinterpret_cast<const char*>(ones_and_zeros) + tal_str_inline_max - from.size, sizeof counts);
    return std::bit_cast<tal_str_t>(std::array{text[0] & counts[0], text[1] & counts[1]});
}

// A companion with items up to row n, which has nothing to say there.
ref silent_until(ref said, int64_t n) {
    if (said.failed() || said->len >= n) return said;
    if (said->type == TAL_LIST) {
        while (!said.failed() && said->len < n) said = tal_list_push(std::move(said), tal_charv(""));
        return said;
    }
    const int64_t before = said->len;
    said = tal_vec_reserve(std::move(said), n);
    if (said.failed()) return said;
    with_type(said->type, [&]<class T>(type_tag<T>) {
        std::fill_n(tal_data<typename T::item>(said) + before, n - before, T::null());
        return 0;
    });
    said->len = n;
    said->attrs |= TAL_ATTR_HAS_NULLS;
    return said;
}
ref absent_column(int kind, int64_t n) { return silent_until(tal_vec_new(QD_CO_TYPES[kind], n), n); }

// And what was said of the next rows.
ref say_more(ref said, const ref& more) {
    const int64_t before = said->len, n = before + more->len;
    said = tal_vec_reserve(std::move(said), n);
    if (said.failed()) return said;
    if (said->type == TAL_LIST)
        for (int64_t i = 0; i < more->len; ++i) tal_items(said)[before + i] = share(tal_items(more)[i]).detach();
    else
        std::memcpy(tal_data<char>(said) + before * tal_width(said), tal_raw_data(more),
                    size_t(more->len * tal_width(more)));
    said->len = n;
    said->attrs |= more->attrs & TAL_ATTR_HAS_NULLS;
    return said;
}

// Items of a column as a value of their own.
ref cut(tal_t* x, int64_t start, int64_t n) {
    if (x->type == TAL_TABLE) return q_table_map_cols(x, [&](tal_t* column) { return cut(column, start, n); });
    if (x->type > TAL_LIST && x->type < TAL_STR) { // with nothing between them and their bytes
        ref copy = tal_vec_like(x, n);
        if (copy.failed()) return copy;
        std::memcpy(tal_data<char>(copy), static_cast<const char*>(tal_raw_data(x)) + start * tal_width(x),
                    size_t(n * tal_width(x)));
        if (x->attrs & TAL_ATTR_HAS_NULLS) tal_vec_mark_nulls(copy);
        return copy;
    }
    const ref window = tal_vec_slice(x, start, n);
    if (window.failed()) return window.share();
    ref copy(tal_alloc_copy(window));
    if (!copy) return q_err(Q_ERR_WSFULL);
    return n < long_texts ? texts_as_list(copy) : std::move(copy);
}

// f(row) for each row, as a list.
ref each_row(int64_t n, auto&& f) {
    ref list = tal_list_new(n);
    for (int64_t i = 0; i < n && !list.failed(); ++i) {
        ref item = f(i);
        if (item.failed()) return item;
        tal_items(list)[list->len++] = item.detach();
    }
    return list;
}

ref dictionary(ref keys, ref values) {
    if (keys.failed()) return keys;
    if (values.failed()) return values;
    return tal_dict_new(std::move(keys), std::move(values));
}

// The first n items, in a block of their size.
ref without_room(ref x, int64_t n) {
    x->len = n;
    const uint64_t bytes = uint64_t(n) * tal_width(x);
    if (tal_order(x) == tal_order_for_size(bytes)) return x;
    tal_t* fitting = tal_scratch_realloc(x, bytes);
    if (!fitting) return q_err(Q_ERR_WSFULL);
    (void)x.detach();
    return ref(fitting);
}

// Whether any of them needs more than that.
template <class Q, class From, class F, class Odd>
FOR_EACH_PROCESSOR bool convert(typename Q::item* to, const From* from, int64_t n, F value, Odd is_odd) {
    lane_mask<Q> odd = 0;
    INDEPENDENT_ITEMS
    for (int64_t i = 0; i < n; ++i) {
        const typename Q::item item = value(from[i]);
        to[i] = item;
        odd |= lane_mask<Q>(is_odd(from[i], item));
    }
    return odd;
}

template <class T>
T digits_of(T x) {
    return x;
}
__int128 digits_of(duck_int128 x) { return __int128(x.high) << 64 | x.low; }

// The nearest float to x, which has `scale` digits behind its point.
double decimal_value(__int128 x, int64_t scale) {
    std::string digits;
    unsigned __int128 left = x < 0 ? -static_cast<unsigned __int128>(x) : static_cast<unsigned __int128>(x);
    for (; left; left /= 10) digits += char('0' + int(left % 10));
    if (x < 0) digits += '-';
    std::reverse(digits.begin(), digits.end());
    const std::string text = digits + "e-" + std::to_string(scale);
    double value = 0;
    if (x) tal_parse_f64(text.data(), text.size(), &value);
    return value;
}

} // namespace

failure duck_cell_text(duck vector, int64_t row, std::string* text) {
    duck_value value;
    bool is_null = false;
    if (failure why = duck_call(duckdb.vector_get_value, vector, uint64_t(row), value.out())) return why;
    if (duck_ask(duckdb.value_is_null, value, &is_null) && is_null) return *text = "NULL", failure();
    return duck_value_text(value, text);
}

qd_reader::qd_reader(const qd_map& map, int level) : map(map), level(level) {
    if (is_list()) {
        parts.emplace_back(map, level + 1);
    } else {
        parts.reserve(map.fields.size());
        for (const qd_field& field : map.fields) parts.emplace_back(field.map);
    }
}

failure qd_reader::read(duck vector, int64_t n) {
    duck_view view{};
    if (failure why = duck_call(duckdb.vector_flatten, vector)) return why;
    if (failure why = duck_call(duckdb.vector_get_view, vector, &view)) return why;
    failure why = is_list()         ? read_list(vector, view, n)
                  : map.is_record() ? read_record(vector, view, n)
                                    : read_leaf(vector, view, n);
    rows += n;
    return why ? std::move(why) : std::move(problem);
}

failure qd_reader::make_room(int64_t n) {
    const int8_t type = map.leaf->q_type;
    if (!values) values = type == TAL_SYM ? tal_sym_vec_new(TAL_SYM_W32, n) : tal_vec_new(type, n);
    if (values.failed()) return values.share();
    if (failure why = replace(values, tal_vec_reserve(std::move(values), n))) return why;
    values->len = n;
    return {};
}

qd_reader qd_reader::part(int64_t first) const {
    qd_reader out(map);
    out.all = this;
    out.start = first;
    return out;
}

failure qd_reader::add(qd_reader& next) {
    for (int kind = 0; kind < qd_companions; ++kind) {
        ref& said = companions[kind];
        const ref more = std::move(next.companions[kind]);
        if (!more) continue;
        if (!said) said = tal_vec_of_len(more->type, 0);
        said = silent_until(std::move(said), rows);
        if (!said.failed()) said = say_more(std::move(said), more);
        if (said.failed()) return said.share();
    }
    if (next.long_bytes) pools.push_back({rows, rows + next.rows, std::move(next.long_bytes)});
    has_nulls |= next.has_nulls;
    rows += next.rows;
    return {};
}

// ---- numbers -----------------------------------------------------------------------------------

template <class T>
T* qd_reader::more(int64_t n) {
    if (all) return tal_data<T>(all->values) + start + rows;
    problem = make_room(rows + n);
    return problem ? nullptr : tal_data<T>(values) + rows;
}

// Converts all items, whatever lies in NULL rows. Only then it looks for rows that need more than that: `is_odd`
// tells them by what was read and what came of it.
template <class Q, class From, class F, class Odd, class Explain>
void qd_reader::numbers(const duck_view& view, int64_t n, F value, Odd is_odd, Explain explain) {
    using item = typename Q::item;
    item* to = more<item>(n);
    if (!to) return;
    const From* from = static_cast<const From*>(view.data);
    const bool odd = convert<Q>(to, from, n, value, is_odd);
    if (!odd && !view.valid) return;
    for (int64_t i = 0; i < n; ++i) {
        if (!odd && i % 64 == 0 && view.valid[i / 64] == ~uint64_t(0)) {
            i += 63;
        } else if (!view.has(i)) {
            to[i] = Q::null();
            if constexpr (!Q::has_null) say_null(rows + i);
            else has_nulls = true;
        } else if (is_odd(from[i], to[i])) {
            if (Q::is_null(to[i])) {
                to[i] = Q::null();
                has_nulls = true;
            }
            explain(rows + i, from[i]);
        }
    }
}

// Numbers as they are. A value that is q's null is marked as one that is there.
template <class Q, class From>
void qd_reader::plain(const duck_view& view, int64_t n) {
    using item = typename Q::item;
    constexpr bool may_be_null = Q::has_null && (Q::is_float || sizeof(From) == sizeof(item));
    numbers<Q, From>(
        view, n, [](From x) { return item(Q::cls == type_class::boolean ? x != 0 : x); },
        [](From, item y) { return may_be_null && Q::is_null(y); },
        [&](int64_t row, From) { say<uint8_t>(QD_NOTNULL, row, 1); });
}

// The same for days and the like: another epoch, and values that q has no room for stand beside the column.
template <class Q, class From>
void qd_reader::whole(const duck_view& view, int64_t n, int64_t shift, From least, From most) {
    using item = typename Q::item;
    constexpr From infinity = std::numeric_limits<From>::max();
    numbers<Q, From>(
        view, n,
        [=](From x) {
            return x >= least && x <= most           ? item(x - From(shift))
                   : x == infinity || x == -infinity ? item(x)
                                                     : Q::null();
        },
        [](From, item y) { return Q::is_null(y); }, [&](int64_t row, From x) { say<int64_t>(QD_RAW, row, x); });
}

void qd_reader::timestamps(const duck_view& view, int64_t n, int64_t scale) {
    using Q = type_row<TAL_TIMESTAMP>;
    constexpr int64_t infinity = std::numeric_limits<int64_t>::max();
    const int64_t least = scale == 1 ? -infinity + epoch_ns + 1 : -infinity / scale + epoch_ns / scale + 1;
    const int64_t most = scale == 1 ? infinity - 1 : infinity / scale;
    numbers<Q, int64_t>(
        view, n,
        [=](int64_t x) {
            return x >= least && x <= most ? x * scale - epoch_ns : x == infinity || x == -infinity ? x : Q::null();
        },
        [](int64_t, int64_t y) { return Q::is_null(y); },
        [&](int64_t row, int64_t x) { say<int64_t>(QD_RAW, row, x); });
}

// ---- companions --------------------------------------------------------------------------------

template <class Item>
void qd_reader::say(int kind, int64_t row, Item x) {
    ref& said = companions[kind];
    if (!said) said = tal_vec_new(QD_CO_TYPES[kind], row + 1);
    said = silent_until(std::move(said), row);
    if (!said.failed()) said = tal_vec_push<Item>(std::move(said), x);
    if (said.failed()) problem = said.share();
}

void qd_reader::say_text(int64_t row, std::string_view text) {
    ref& said = companions[QD_RAW];
    if (!said) said = tal_list_new(row + 1);
    said = silent_until(std::move(said), row);
    if (!said.failed()) said = tal_list_push(std::move(said), tal_charv(text));
    if (said.failed()) problem = said.share();
}

// ---- leaves ------------------------------------------------------------------------------------

// What a string vector keeps of a text. The bytes of long ones are gathered apart.
tal_str_t qd_reader::keep(std::string_view text) {
    tal_str_t out = tal_str_element(text, 0);
    if (!tal_str_is_long(out)) return out;
    const int64_t at = long_bytes ? long_bytes->len : 0, n = at + out.len;
    if (!long_bytes) long_bytes = tal_vec_new(TAL_U8, std::max<int64_t>(n, 4000));
    if (!long_bytes.failed()) long_bytes = tal_vec_reserve(std::move(long_bytes), n);
    if (long_bytes.failed()) return problem = long_bytes.share(), tal_str_t{};
    std::memcpy(tal_data<char>(long_bytes) + at, text.data(), out.len);
    long_bytes->len = n;
    out.set_offset(uint64_t(at));
    return out;
}

// Puts the bytes of all long texts together.
failure qd_reader::join_pools() {
    if (long_bytes) pools.push_back({0, rows, std::move(long_bytes)});
    std::vector<int64_t> places = {0};
    for (const pool& some : pools) places.push_back(places.back() + some.bytes->len);
    if (!places.back()) return {};
    ref bytes = pools.size() == 1 ? std::move(pools[0].bytes) : tal_vec_of_len(TAL_U8, places.back());
    if (bytes.failed()) return bytes;
    const bool done =
        pools.size() == 1 || parallel_each(int64_t(pools.size()), [&](uint32_t, int64_t i) {
            const pool& some = pools[size_t(i)];
            const int64_t place = places[size_t(i)];
            std::memcpy(tal_data<char>(bytes) + place, tal_data<char>(some.bytes), size_t(some.bytes->len));
            for (int64_t row = some.first; row < some.end; ++row) {
                tal_str_t& text = tal_data<tal_str_t>(values)[row];
                if (tal_str_is_long(text)) text.set_offset(text.offset() + uint64_t(place));
            }
        });
    owner(values->pool) = std::move(bytes);
    return done ? failure() : failure(q_err(Q_ERR_STOP));
}

failure qd_reader::read_texts(const duck_view& view, int64_t n) {
    const duck_string* from = static_cast<const duck_string*>(view.data);
    if (map.leaf->q_type == TAL_SYM) {
        std::vector<std::string_view> texts(static_cast<size_t>(n));
        std::vector<int64_t> ids(static_cast<size_t>(n));
        for (int64_t i = 0; i < n; ++i) {
            if (view.has(i)) texts[size_t(i)] = from[i];
            else say_null(rows + i);
        }
        uint32_t* to = more<uint32_t>(n);
        if (!to) return std::move(problem);
        if (!tal_sym_intern_many(texts.data(), n, ids.data())) return q_err(Q_ERR_WSFULL);
        std::copy(ids.begin(), ids.end(), to);
        return {};
    }
    tal_str_t* to = more<tal_str_t>(n);
    for (int64_t i = 0; i < n && to; ++i) {
        if (!view.has(i)) {
            to[i] = {};
            say_null(rows + i);
        } else {
            to[i] = from[i].size <= tal_str_inline_max ? short_text(from[i]) : keep(from[i]);
        }
    }
    return std::move(problem);
}

failure qd_reader::read_shown(duck vector, const duck_view& view, int64_t n) {
    tal_str_t* to = more<tal_str_t>(n);
    for (int64_t i = 0; i < n && to; ++i) {
        std::string text; // none where it is NULL
        if (!view.has(i)) say_null(rows + i);
        else if (failure why = duck_cell_text(vector, i, &text)) return why;
        to[i] = keep(text);
    }
    return std::move(problem);
}

failure qd_reader::read_chars(const duck_view& view, int64_t n) {
    const duck_string* from = static_cast<const duck_string*>(view.data);
    char* to = more<char>(n);
    for (int64_t i = 0; i < n && to; ++i) {
        to[i] = ' ';
        if (!view.has(i)) say_null(rows + i);
        else if (from[i].size != 1) return q_duckdb_fail("VARCHAR: a text in a column of chars");
        else to[i] = from[i].inlined[0];
    }
    return std::move(problem);
}

// Bytes, and bits: their first byte tells how many bits of the second one do not count.
failure qd_reader::read_blobs(const duck_view& view, int64_t n) {
    const duck_string* from = static_cast<const duck_string*>(view.data);
    const bool bits = map.leaf->id == DUCK_BIT;
    if (!values) values = tal_list_new(n);
    for (int64_t i = 0; i < n && !values.failed(); ++i) {
        std::string_view cell;
        if (view.has(i)) cell = from[i];
        else say_null(rows + i);
        ref item;
        if (!bits) {
            item = tal_vec_from_raw(TAL_U8, cell.data(), int64_t(cell.size()));
        } else {
            const int64_t unused = cell.empty() ? 0 : uint8_t(cell[0]),
                          all = cell.empty() ? 0 : int64_t(cell.size() - 1) * 8;
            if (unused > 7 || unused > all)
                return q_duckdb_fail("BIT: a BIT cell whose leading byte is no padding count");
            item = tal_vec_of_len(TAL_B8, all - unused);
            for (int64_t b = unused; b < all && !item.failed(); ++b)
                tal_data<uint8_t>(item)[b - unused] = uint8_t(cell[size_t(1 + b / 8)]) >> (7 - b % 8) & 1;
        }
        if (item.failed()) return item;
        values = tal_list_push(std::move(values), std::move(item));
    }
    return values.failed() ? failure(values.share()) : std::move(problem);
}

failure qd_reader::read_leaf(duck vector, const duck_view& view, int64_t n) {
    using longs = type_row<TAL_I64>;
    const auto never = [](auto, auto) { return false; };
    const auto is_null = [](auto, auto y) { return y == std::numeric_limits<decltype(y)>::min(); };
    const auto raw = [&](int64_t row, int64_t x) { say<int64_t>(QD_RAW, row, x); };
    const auto nothing = [](int64_t, auto) {};
    constexpr int64_t least = std::numeric_limits<int64_t>::min();

    const auto wide = [&](bool is_signed) {
        numbers<longs, duck_int128>(
            view, n, [](duck_int128 x) { return int64_t(x.low); },
            [=](duck_int128 x, int64_t y) {
                return x.high != (is_signed ? y >> 63 : 0) || (!is_signed && y < 0) || y == least;
            },
            [&](int64_t row, duck_int128 x) {
                if (x.high == least) // beside the others its upper half looks like none
                    problem = q_duckdb_fail(std::string(map.leaf->sql) + ": the one 128-bit pattern that spells NULL");
                else say<int64_t>(QD_HI, row, x.high);
            });
    };
    const auto words = [&]<class Index>(Index) {
        const Index* from = static_cast<const Index*>(view.data);
        const uint32_t known = uint32_t(map.words.size());
        uint32_t* to = more<uint32_t>(n);
        bool odd = view.valid; // what lies in NULL rows may be no word
        for (int64_t i = 0; i < n && to && !odd; ++i) odd |= from[i] >= known;
        for (int64_t i = 0; i < n && to; ++i) {
            if (!odd || (view.has(i) && from[i] < known)) {
                to[i] = map.words[from[i]];
            } else {
                to[i] = 0;
                if (view.has(i)) problem = q_duckdb_fail("ENUM: index outside the enum dictionary");
                else say_null(rows + i);
            }
        }
    };

    // Up to 2^53 and 10^22 both sides of a division are exact, so that it rounds once.
    const auto decimals = [&]<class From>(From) {
        constexpr int64_t exact = int64_t(1) << 53;
        const int64_t scale = map.scale;
        double power = 1;
        for (int64_t i = 0; i < scale && scale <= 22; ++i) power *= 10;
        numbers<type_row<TAL_F64>, From>(
            view, n, [=](From x) { return double(digits_of(x)) / power; },
            [=](From x, double) {
                return sizeof(From) >= 8 && (scale > 22 || digits_of(x) > exact || digits_of(x) < -exact);
            },
            [&](int64_t row, From x) {
                (all ? tal_data<double>(all->values) + start : tal_data<double>(values))[row] =
                    decimal_value(digits_of(x), scale);
            });
    };
    const auto duration = [&]<int8_t Type>(type_row<Type>, int64_t micros) {
        numbers<type_row<Type>, duck_interval>(
            view, n,
            [=](const duck_interval& x) { return int32_t(x.days * (ns_per_day / 1000 / micros) + x.micros / micros); },
            is_null, [&](int64_t row, const duck_interval&) { say<uint8_t>(QD_NOTNULL, row, 1); });
    };
    if (!map.leaf->reads) { // what only q tells apart
        switch (map.leaf->q_type) {
        case TAL_CHARV: return read_chars(view, n);
        case TAL_TIMESPAN: plain<type_row<TAL_TIMESPAN>>(view, n); return std::move(problem);
        case TAL_TIME: duration(type_row<TAL_TIME>(), 1000); return std::move(problem);
        case TAL_SECOND: duration(type_row<TAL_SECOND>(), 1'000'000); return std::move(problem);
        case TAL_MINUTE: duration(type_row<TAL_MINUTE>(), 60'000'000); return std::move(problem);
        case TAL_MONTH:
            numbers<type_row<TAL_MONTH>, int32_t>(
                view, n,
                [](int32_t x) {
                    return x == INT32_MAX || x == -INT32_MAX ? x : int32_t(month_from_days(int64_t(x) - epoch_days));
                },
                never, nothing);
            return std::move(problem);
        case TAL_DATETIME:
            numbers<type_row<TAL_DATETIME>, int64_t>(
                view, n,
                [](int64_t x) {
                    constexpr int64_t infinity = std::numeric_limits<int64_t>::max();
                    return x == infinity || x == -infinity ? std::copysign(HUGE_VAL, double(x))
                                                           : double(x / 1000 - epoch_days * 86'400'000LL) / 8.64e7;
                },
                never, nothing);
            return std::move(problem);
        default: break;
        }
    }

    switch (map.leaf->id) {
    case DUCK_BOOLEAN: plain<type_row<TAL_B8>>(view, n); break;
    case DUCK_UTINYINT: plain<type_row<TAL_U8>>(view, n); break;
    case DUCK_TINYINT: plain<type_row<TAL_I16>, int8_t>(view, n); break;
    case DUCK_SMALLINT: plain<type_row<TAL_I16>>(view, n); break;
    case DUCK_USMALLINT: plain<type_row<TAL_I32>, uint16_t>(view, n); break;
    case DUCK_INTEGER: plain<type_row<TAL_I32>>(view, n); break;
    case DUCK_UINTEGER: plain<longs, uint32_t>(view, n); break;
    case DUCK_BIGINT: plain<longs>(view, n); break;
    case DUCK_FLOAT: plain<type_row<TAL_F32>>(view, n); break;
    case DUCK_DOUBLE: plain<type_row<TAL_F64>>(view, n); break;
    case DUCK_UBIGINT:
        numbers<longs, int64_t>(
            view, n, [](int64_t x) { return x; }, [](int64_t x, int64_t) { return x < 0; },
            [&](int64_t row, int64_t) { say<int64_t>(QD_HI, row, 0); });
        break;
    case DUCK_HUGEINT: wide(true); break;
    case DUCK_UHUGEINT: wide(false); break;
    case DUCK_DECIMAL: { // with its point, or all of its digits as a whole number
        const bool is_float = map.leaf->q_type == TAL_F64;
        const auto narrow = [&]<class From>(From x) {
            if (is_float) return decimals(x);
            numbers<longs, From>(
                view, n, [](int64_t y) { return y; }, never, nothing);
        };
        if (map.digits < 5) narrow(int16_t());
        else if (map.digits < 10) narrow(int32_t());
        else if (map.digits < 19) narrow(int64_t());
        else if (is_float) decimals(duck_int128());
        else wide(true);
        break;
    }
    case DUCK_DATE:
        whole<type_row<TAL_DATE>, int32_t>(view, n, epoch_days, -INT32_MAX + epoch_days + 1, INT32_MAX - 1);
        break;
    case DUCK_TIME:
        numbers<type_row<TAL_TIME>, int64_t>(
            view, n, [](int64_t x) { return x % 1000 ? INT32_MIN : int32_t(x / 1000); }, is_null, raw);
        break;
    case DUCK_TIME_TZ: // microseconds, and behind them the offset, counted down from almost 16 hours
        numbers<type_row<TAL_TIME>, uint64_t>(
            view, n, [](uint64_t x) { return (x >> 24) % 1000 ? INT32_MIN : int32_t((x >> 24) / 1000); },
            [](uint64_t, int32_t) { return true; },
            [&](int64_t row, uint64_t x) {
                if ((x >> 24) % 1000) raw(row, int64_t(x >> 24));
                say<int32_t>(QD_TZOFF, row, 57599 - int32_t(x & 0xffffff));
            });
        break;
    case DUCK_TIME_NS:
        numbers<type_row<TAL_TIMESPAN>, int64_t>(
            view, n, [](int64_t x) { return x; }, never, nothing);
        break;
    case DUCK_TIMESTAMP_S: timestamps(view, n, ns_per_second); break;
    case DUCK_TIMESTAMP_MS: timestamps(view, n, 1'000'000); break;
    case DUCK_TIMESTAMP:
    case DUCK_TIMESTAMP_TZ: timestamps(view, n, 1000); break;
    case DUCK_TIMESTAMP_NS: timestamps(view, n, 1); break;
    case DUCK_INTERVAL:
        numbers<type_row<TAL_TIMESPAN>, duck_interval>(
            view, n,
            [](const duck_interval& x) {
                const __int128 ns = (__int128(x.days) * (ns_per_day / 1000) + x.micros) * 1000;
                return !x.months && ns > least && ns <= std::numeric_limits<int64_t>::max() ? int64_t(ns) : least;
            },
            is_null,
            [&](int64_t row, const duck_interval& x) {
                char text[80];
                snprintf(text, sizeof text, "%d months %d days %lld microseconds", x.months, x.days,
                         (long long)x.micros);
                say_text(row, text);
            });
        break;
    case DUCK_UUID:
        numbers<type_row<TAL_GUID>, duck_int128>(
            view, n,
            [](duck_int128 x) {
                return guid_t{{__builtin_bswap64(uint64_t(x.high) ^ uint64_t(1) << 63), __builtin_bswap64(x.low)}};
            },
            [](duck_int128, guid_t y) { return y == guid_t{}; },
            [&](int64_t row, duck_int128) { say<uint8_t>(QD_NOTNULL, row, 1); });
        break;
    case DUCK_VARCHAR: return map.is_shown ? read_shown(vector, view, n) : read_texts(view, n);
    case DUCK_BLOB:
    case DUCK_BIT: return read_blobs(view, n);
    case DUCK_ENUM: // as narrow as its words allow
        if (map.words.size() < 256) words(uint8_t());
        else if (map.words.size() < 65536) words(uint16_t());
        else words(uint32_t());
        break;
    case DUCK_BIGNUM: {
        int64_t* to = more<int64_t>(n);
        for (int64_t i = 0; i < n && to; ++i) {
            to[i] = least;
            has_nulls = true;
            if (!view.has(i)) continue;
            std::string text;
            if (failure why = duck_cell_text(vector, i, &text)) return why;
            if (!q_tok_i64(text, &to[i])) to[i] = least;
            if (to[i] == least) say_text(rows + i, text);
        }
        break;
    }
    default: // NULL
        if (!values) values = tal_list_new(n);
        for (int64_t i = 0; i < n && !values.failed(); ++i) values = tal_list_push(std::move(values), tal_null());
        if (values.failed()) return values.share();
    }
    return std::move(problem);
}

// ---- lists and records -------------------------------------------------------------------------

failure qd_reader::read_list(duck vector, const duck_view& view, int64_t n) {
    const int64_t fixed = is_list() ? map.sizes[level] : 0;
    const duck_entry* entries = static_cast<const duck_entry*>(view.data);
    const int64_t before = parts[0].rows;
    int64_t used = 0;
    for (int64_t i = 0; i < n; ++i) {
        if (!view.has(i)) {
            ranges.push_back({0, -1});
            continue;
        }
        const int64_t start = fixed ? i * fixed : int64_t(entries[i].start),
                      count = fixed ? fixed : int64_t(entries[i].count);
        ranges.push_back({before + start, count});
        used = std::max(used, start + count);
    }
    duck child;
    if (failure why = duck_call(duckdb.vector_get_child, vector, uint64_t(0), &child)) return why;
    if (is_list()) return parts[0].read(child, used);
    for (uint64_t i = 0; i < 2; ++i) { // a MAP is a list of pairs
        duck side;
        if (failure why = duck_call(duckdb.vector_flatten, child)) return why;
        if (failure why = duck_call(duckdb.vector_get_child, child, i, &side)) return why;
        if (failure why = parts[i].read(side, used)) return why;
    }
    return {};
}

failure qd_reader::read_record(duck vector, const duck_view& view, int64_t n) {
    if (map.leaf->id == DUCK_MAP) return read_list(vector, view, n);
    const bool has_tags = map.leaf->id == DUCK_UNION;
    const uint8_t* members = nullptr;
    if (has_tags) {
        duck child;
        duck_view tag_view{};
        if (failure why = duck_call(duckdb.vector_get_child, vector, uint64_t(0), &child)) return why;
        if (failure why = duck_call(duckdb.vector_flatten, child)) return why;
        if (failure why = duck_call(duckdb.vector_get_view, child, &tag_view)) return why;
        members = static_cast<const uint8_t*>(tag_view.data);
    }
    for (int64_t i = 0; i < n; ++i) {
        const int member = members ? members[i] : 0;
        if (view.has(i) && member >= int(parts.size())) return q_duckdb_fail("UNION: tag outside the union's members");
        tags.push_back(int16_t(view.has(i) ? member : -1));
    }
    for (size_t i = 0; i < parts.size(); ++i) {
        duck child;
        if (failure why = duck_call(duckdb.vector_get_child, vector, uint64_t(i + has_tags), &child)) return why;
        if (failure why = parts[i].read(child, n)) return why;
    }
    return {};
}

failure qd_reader::finish(qd_column* out) {
    if (is_list()) return finish_list(out);
    if (map.is_record()) return finish_record(out);
    const bool is_text = map.leaf->q_type == TAL_STR;
    if (!values) values = is_text || map.leaf->q_type == TAL_NULL ? tal_list_new(0) : q_type_empty(map.leaf->q_type);
    else if (values->len > rows) values = without_room(std::move(values), rows);
    if (values.failed()) return std::move(values);
    if (is_text)
        if (failure why = join_pools()) return why;
    if (is_text && rows < long_texts) values = texts_as_list(values);
    if (values.failed()) return std::move(values);
    if (has_nulls) values->attrs |= TAL_ATTR_HAS_NULLS;
    for (int kind = 0; kind < qd_companions; ++kind) {
        if (!companions[kind]) continue;
        out->companions[kind] = silent_until(std::move(companions[kind]), rows);
        if (out->companions[kind].failed()) return std::move(out->companions[kind]);
    }
    out->values = std::move(values);
    return {};
}

// Each row gets its own items, and what stands beside them.
failure qd_reader::finish_list(qd_column* out) {
    qd_column items;
    if (failure why = parts[0].finish(&items)) return why;
    const auto rows_of = [&](const ref& column) {
        return each_row(rows, [&](int64_t i) {
            return cut(column, ranges[size_t(i)].start, std::max<int64_t>(0, ranges[size_t(i)].count));
        });
    };
    out->values = rows_of(items.values);
    if (out->values.failed()) return std::move(out->values);
    for (int kind = 0; kind < qd_companions; ++kind) {
        if (!items.companions[kind]) continue;
        out->companions[kind] = rows_of(items.companions[kind]);
        if (out->companions[kind].failed()) return std::move(out->companions[kind]);
    }
    const auto is_null = [](const range& r) { return r.count < 0; };
    if (std::none_of(ranges.begin(), ranges.end(), is_null)) return {};
    ref& flags = out->companions[QD_ISNULL];
    const ref of_items = std::move(flags);
    flags = q_list_collapse(each_row(rows, [&](int64_t i) {
        const bool null = is_null(ranges[size_t(i)]);
        return null || !of_items ? tal_bool(null) : share(tal_items(of_items)[i]);
    }));
    return flags.failed() ? failure(std::move(flags)) : failure();
}

// All members of a UNION but one are NULL in each row, which says nothing.
void qd_reader::forget_absent_members(std::vector<qd_column>* members) const {
    for (size_t m = 0; m < members->size(); ++m) {
        ref& flags = (*members)[m].companions[QD_ISNULL];
        if (!flags || flags->type != TAL_B8) continue;
        bool any = false;
        for (int64_t i = 0; i < rows; ++i) any |= tal_data<uint8_t>(flags)[i] &= tags[size_t(i)] == int(m);
        if (!any) flags = {};
    }
}

failure qd_reader::finish_record(qd_column* out) {
    const int id = map.leaf->id;
    std::vector<qd_column> fields(parts.size());
    std::vector<int64_t> names;
    for (size_t i = 0; i < parts.size(); ++i) {
        if (failure why = parts[i].finish(&fields[i])) return why;
        names.push_back(tal_sym_intern(map.fields[i].name));
    }
    if (id == DUCK_MAP) {
        if (fields[0].companions[QD_NOTNULL]) return q_duckdb_fail("MAP: a key on the q null pattern has no companion");
        for (const ref& key_companion : fields[0].companions)
            if (key_companion) return q_duckdb_fail("MAP: a MAP's keys grow a companion its mirror cannot carry");
    }
    if (id == DUCK_UNION) forget_absent_members(&fields);
    const bool with_null = std::find(tags.begin(), tags.end(), -1) != tags.end();

    // The records of one kind: the values, or the companions of one kind, with `column(i)` for field i.
    const auto records = [&](auto&& column) -> ref {
        if (id == DUCK_MAP) {
            return each_row(rows, [&](int64_t i) {
                const range r = ranges[size_t(i)];
                if (r.count < 0) return dictionary(tal_list_new(0), tal_list_new(0));
                return dictionary(cut(fields[0].values, r.start, r.count), cut(column(1), r.start, r.count));
            });
        }
        if (id == DUCK_STRUCT) {
            ref table = tal_table_new(int64_t(fields.size()));
            for (size_t i = 0; i < fields.size() && !table.failed(); ++i)
                table = tal_table_add_col(std::move(table), names[i], column(i));
            if (table.failed() || !with_null) return table;
            return each_row(rows, [&](int64_t i) {
                return tags[size_t(i)] < 0 ? dictionary(q_type_empty(TAL_SYM), tal_list_new(0))
                                           : q_table_row_at(table, i);
            });
        }
        return each_row(rows, [&](int64_t i) -> ref {
            const int tag = tags[size_t(i)];
            if (id == DUCK_UNION) {
                if (tag < 0) return dictionary(q_type_empty(TAL_SYM), tal_list_new(0));
                const ref value = q_item(column(size_t(tag)), i);
                tal_t* const item = value;
                return value.failed()
                           ? value.share()
                           : dictionary(tal_vec_from_raw(TAL_SYM, &names[size_t(tag)], 1), q_collect(&item, 1));
            }
            ref row = tal_list_new(int64_t(fields.size()));
            for (size_t f = 0; f < fields.size() && tag >= 0 && !row.failed(); ++f)
                row = tal_list_push(std::move(row), q_item(column(f), i));
            return q_list_collapse(std::move(row));
        });
    };
    out->values = q_list_collapse(records([&](size_t i) { return fields[i].values.get(); }));
    if (out->values.failed()) return std::move(out->values);
    for (int kind = 0; kind < qd_companions; ++kind) {
        if (std::none_of(fields.begin(), fields.end(), [&](const qd_column& f) { return bool(f.companions[kind]); }))
            continue;
        for (qd_column& field : fields) {
            if (!field.companions[kind])
                field.companions[kind] = absent_column(
                    kind, field.values->type == TAL_TABLE ? tal_table_nrows(field.values) : field.values->len);
            if (field.companions[kind].failed()) return std::move(field.companions[kind]);
        }
        out->companions[kind] = q_list_collapse(records([&](size_t i) { return fields[i].companions[kind].get(); }));
        if (out->companions[kind].failed()) return std::move(out->companions[kind]);
    }
    return {};
}
