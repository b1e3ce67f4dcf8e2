// What hangs on a vector, its index and its marks for order and nulls, is taken off before the items change, and put
// back as far as it still holds.
#include "ops/rows/write.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "mem/copy.h"
#include "ops/rows/column.h"
#include "ops/rows/texts.h"
#include "vec/sym.h"

namespace {

// A slice is answered 0 without a look at that word, and so is a vector that is no enumeration.
char letter_of(const tal_t* v) { return v->type == TAL_ENUM && !tal_is_slice(v) ? char(v->word[1] >> 56) : 0; }
void give_letter(tal_t* v, char letter) {
    if (letter) v->word[1] = (v->word[1] & ~tal_enum_attr_mask) | uint64_t(uint8_t(letter)) << 56;
}

// What hangs on a vector that is about to change, taken from it.
struct taken {
    ref index;
    char letter = 0; // of an enumeration
};
// The index is shared and the letter read before the detachment, so both outlast it. An
// enumeration is detached even without an index. What is returned has to go to settle_attributes,
// or index and letter are lost.
taken take_index(tal_t* v) {
    taken out{tal_has_index(v) ? share(v->index) : ref(), letter_of(v)};
    if (out.index || v->type == TAL_ENUM) tal_vec_detach_index(v);
    return out;
}

// The reference passes to the vector without a change of count. The field is overwritten as it
// stands, so it must not own an index at this point.
void give_index(tal_t* v, ref index) {
    v->index = index.detach();
    v->attrs |= TAL_ATTR_INDEX;
}

// After items were appended behind the first n.
void settle_attributes(tal_t* v, int64_t n, taken before) {
    // An index that cannot take the new items is dropped with `before`, and a letter other than
    // 's' goes with it. The letter 's' speaks of order alone and is decided below, with or without
    // an index.
    try {
        if (before.index && index_grows(before.index, v)) {
            give_index(v, std::move(before.index));
            if (before.letter != 's') give_letter(v, before.letter);
        }
    } catch (const std::bad_alloc&) { // the items are there; the next search makes an index anew
    }
    // The old items are known to ascend by the mark or the letter, so just the seam and the new
    // items are compared: with n = 3 and a length of 5, items 2, 3 and 4. With neither, no item is
    // read.
    const bool ascends =
        ((v->attrs & TAL_ATTR_SORTED) || before.letter == 's') && items_ascend(v, std::max<int64_t>(n - 1, 0), v->len);
    if (!ascends) v->attrs &= ~TAL_ATTR_SORTED;
    else if (before.letter == 's') give_letter(v, 's');
}

// For pointers copied as plain bytes: a second list holds them now and needs counts of its own.
// The length must already include them.
void retain_all(const tal_t* list, int64_t from) {
    for (int64_t i = from; i < list->len; ++i) tal_retain(tal_items(list)[i]);
}

// Symbols are ranked by their texts, not their ids, and equal ids spare the lookup. A null on the
// left passes at once, because a float null is NaN, for which `<=` would say no.
template <class T>
bool ascends_at(const typename T::item& a, const typename T::item& b) {
    if constexpr (T::cls == type_class::symbol) return a == b || tal_sym_text(int64_t(a)) <= tal_sym_text(int64_t(b));
    else if constexpr (T::cls == type_class::guid) return std::memcmp(&a, &b, sizeof a) <= 0;
    else return T::is_null(a) || a <= b;
}

constexpr int64_t many_texts = 1 << 15; // worth the pool

// Behind the items of a vector that has room for them.
void append_texts(tal_t* v, const texts& more) {
    const auto one_by_one = [&] {
        for (int64_t i = 0; i < more.size(); ++i) tal_data<tal_str_t>(v)[v->len++] = tal_str_keep(v, more[i]);
    };
    if (more.size() < many_texts) return one_by_one();
    const auto text_at = [&](int64_t i) { return more[i]; };
    text_places places(more.size());
    // Both lengths move after everything is written, so when measuring or writing fails,
    // one_by_one starts from the state before. With 100 bytes in the pool and 40 in the new texts,
    // `base` is 100 and the pool then ends at 140.
    if (places.measure(text_at)) {
        const int64_t base = v->pool ? v->pool->len : 0;
        char* pool = v->pool ? tal_data<char>(v->pool) : nullptr;
        if (places.write(text_at, tal_data<tal_str_t>(v) + v->len, pool, base)) {
            if (v->pool) v->pool->len += places.bytes();
            v->len += more.size();
            return;
        }
    }
    one_by_one();
}

} // namespace

bool items_ascend(const tal_t* v, int64_t start, int64_t end) {
    if (end - start < 2) return true;
    if (v->type == TAL_LIST) return false;
    if (v->type == TAL_ENUM) { // by what it stands for
        // The values of the range become a vector of their own, hence the new range from 0.
        // Failure counts as not ascending, so a mark is lost rather than kept wrongly.
        const ref some = tal_vec_slice(const_cast<tal_t*>(v), start, end - start),
                  values = some.failed() ? some.share() : tal_enum_image(some);
        return !values.failed() && values->type != TAL_ENUM && items_ascend(values, 0, end - start);
    }
    if (v->type == TAL_STR) {
        for (int64_t i = start + 1; i < end; ++i) {
            if (tal_str_view(v, i - 1) > tal_str_view(v, i)) return false;
        }
        return true;
    }
    return with_items(v, [&]<class T>(type_tag<T>) {
        const auto* x = tal_data<typename T::item>(v);
        if constexpr (T::cls == type_class::symbol || T::cls == type_class::guid) {
            for (int64_t i = start + 1; i < end; ++i) {
                if (!ascends_at<T>(x[i - 1], x[i])) return false;
            }
            return true;
        } else {
            // In blocks, so that many items are compared at once.
            constexpr int64_t block = 1024;
            // Each block looks one item back, so pairs across the borders are covered: from 0 to
            // 3000 the blocks begin at 1, 1025 and 2049. A descent is noticed at the end of its
            // block.
            for (int64_t i = start + 1; i < end; i += block) {
                bool descends = false;
                for (int64_t k = i, stop = std::min(end, i + block); k < stop; ++k)
                    descends |= !ascends_at<T>(x[k - 1], x[k]);
                if (descends) return false;
            }
            return true;
        }
    });
}

ref with_room(ref&& v, int64_t n) {
    if (!tal_is_shared(v) && !tal_is_slice(v) && v->len + n <= tal_vec_capacity(v)) return std::move(v);
    // A copy does not take the index along; it is as good for the copy until that changes.
    ref index = tal_is_slice(v) ? ref() : share(tal_vec_index(v));
    // Index and letter must be read before the next step, which takes `v` over. A slice brings
    // neither.
    const char letter = letter_of(v);
    ref out = tal_vec_reserve(std::move(v), v->len + n);
    if (out.failed()) return out;
    if (index && !tal_vec_index(out)) give_index(out, std::move(index));
    give_letter(out, letter);
    return out;
}

// An empty list is refused, as no item shows that it holds texts. One item that cannot be packed
// rules out the whole list.
bool takes_texts(const tal_t* more) {
    return more->type == TAL_STR || more->type == -TAL_STR ||
           (more->type == TAL_LIST && more->len &&
            std::all_of(tal_items(more), tal_items(more) + more->len, may_be_packed));
}

// Bytes needed in the pool: a text of up to tal_str_inline_max bytes counts 0, a longer one counts
// in full. If measuring a long column fails, the loop sums up instead.
static int64_t long_text_bytes(const tal_t* items) {
    if (!items) return 0;
    if (tal_is_atom(items)) return tal_str_len(items) > tal_str_inline_max ? int64_t(tal_str_len(items)) : 0;
    const texts from(items);
    int64_t bytes = 0;
    if (from.size() >= many_texts) {
        text_places places(from.size());
        if (places.measure([&](int64_t i) { return from[i]; })) return places.bytes();
    }
    for (int64_t i = 0; i < from.size(); ++i)
        bytes += from[i].size() > tal_str_inline_max ? int64_t(from[i].size()) : 0;
    return bytes;
}

// Texts stored over others need bytes in the pool but no new places, so they add to the bytes and
// not to `n`.
ref with_room_for(ref&& v, int64_t n, const tal_t* items, const tal_t* stored) {
    if (v->type != TAL_STR) return with_room(std::move(v), n);
    return tal_str_vec_reserve(std::move(v), n, long_text_bytes(items) + long_text_bytes(stored));
}

void append_vector(tal_t* v, tal_t* more) {
    if (tal_is_atom(more)) return append_atom(v, more);
    int64_t n = v->len, m = more->len;
    if (m == 0) return;
    taken before = take_index(v);
    if (v->type == TAL_STR) {
        append_texts(v, texts(more));
        return settle_attributes(v, n, std::move(before));
    }
    if (v->type == TAL_SYM && tal_width(more) != tal_width(v)) {
        with_ids(v, [&]<class Id>(type_tag<Id>) {
            for (int64_t i = 0; i < m; ++i) tal_data<Id>(v)[n + i] = Id(tal_sym_at(more, i));
        });
    } else {
        uint32_t width = tal_width(v);
        tal_copy(tal_data<char>(v) + n * width, tal_raw_data(more), m * width);
    }
    // The length comes first, as retain_all runs up to it. With n = 4 and m = 3 it retains items 4
    // to 6.
    v->len = n + m;
    if (v->type == TAL_LIST) retain_all(v, n);
    else v->attrs |= (tal_is_slice(more) ? more->parent : more)->attrs & TAL_ATTR_HAS_NULLS;
    settle_attributes(v, n, std::move(before));
}

void append_atom(tal_t* v, const tal_t* atom) {
    int64_t n = v->len;
    taken before = take_index(v);
    v->len = n + 1;
    if (v->type == TAL_STR) {
        tal_data<tal_str_t>(v)[n] = tal_str_keep(v, string_of(atom));
    } else if (v->type == TAL_ENUM) {
        tal_data<int64_t>(v)[n] = atom->i64;
        if (atom->i64 == INT64_MIN) v->attrs |= TAL_ATTR_HAS_NULLS;
    } else {
        with_items(v, [&]<class T>(type_tag<T>) {
            auto item = atom_item<T>(atom);
            tal_data<typename T::item>(v)[n] = item;
            if (T::is_null(item)) v->attrs |= TAL_ATTR_HAS_NULLS;
        });
    }
    if (before.index || before.letter || (v->attrs & TAL_ATTR_SORTED)) settle_attributes(v, n, std::move(before));
}

namespace {

// By type, how the payload of an atom becomes an item; `none` where it takes more than a copy.
enum class payload : uint8_t { none, byte, short_int, small_int, whole, real };
// by_width is indexed by bytes per item and ends at 8, so a wider type must be skipped before the
// lookup. TAL_F64 and TAL_DATETIME are set last, because their atoms are read as f64 and not as
// i64.
constexpr auto payloads = [] {
    std::array<payload, 256> all{};
    for (int type = TAL_B8; type <= TAL_TIME; ++type) {
        constexpr payload by_width[] = {{}, payload::byte, payload::short_int, {}, payload::small_int, {}, {},
                                        {}, payload::whole};
        if (type != TAL_GUID && type != TAL_F32 && type != 3) all[type] = by_width[type_infos[type].width];
    }
    all[TAL_F64] = all[TAL_DATETIME] = payload::real;
    return all;
}();

// Keeps the low bytes of the atom's i64. The smallest value of a signed type is its null; uint8_t
// has none. The length is left to the caller.
template <class Item>
void write_payload(tal_t* v, const tal_t* atom, int64_t row) {
    Item x = Item(atom->i64);
    reinterpret_cast<Item*>(v + 1)[row] = x;
    if (std::is_signed_v<Item> && x == std::numeric_limits<Item>::min()) v->attrs |= TAL_ATTR_HAS_NULLS;
}

// How the atom can be written as an item, or into the free space behind them, where it counts for nothing until the
// length says so: `none` when the vector is shared or full, has an attribute to look after, or is of another type.
payload way_to_write(const tal_t* v, const tal_t* atom, int64_t row) {
    // One look at the header's middle, as in tal_vec_push.
    constexpr int marks = TAL_ATTR_NOREF | TAL_ATTR_SORTED | TAL_ATTR_SLICE | TAL_ATTR_INDEX;
    const uint64_t middle = tal_middle(v);
    uint8_t type = uint8_t(middle >> 16);
    // One comparison tells that there is a single holder and that none of the marks is set. An
    // atom carries the type of its vector negated, hence the minus.
    if ((middle & tal_middle_without(marks)) != tal_held_once || !atom || uint8_t(-atom->type) != type)
        return payload::none;
    payload how = payloads[type];
    // Symbol vectors differ in width, which the table cannot know. Below 4 bytes an id may not
    // fit, so those are not written here.
    if (type == TAL_SYM && tal_width(v) != 8) how = tal_width(v) == 4 ? payload::small_int : payload::none;
    constexpr uint8_t widths[] = {0, 1, 2, 4, 8, 8}; // by payload
    // Row 3 of four-byte items needs (3 + 1) * 4 = 16 bytes. `none` has width 0, passes the test
    // and stays `none`.
    return (uint64_t(row) + 1) * widths[int(how)] <= tal_block_bytes(v) ? how : payload::none;
}
bool write_at(tal_t* v, const tal_t* atom, int64_t row) {
    switch (way_to_write(v, atom, row)) {
    case payload::none: return false;
    case payload::byte: return write_payload<uint8_t>(v, atom, row), true;
    case payload::short_int: return write_payload<int16_t>(v, atom, row), true;
    case payload::small_int: return write_payload<int32_t>(v, atom, row), true;
    case payload::whole: return write_payload<int64_t>(v, atom, row), true;
    case payload::real:
        reinterpret_cast<double*>(v + 1)[row] = atom->f64;
        if (atom->f64 != atom->f64) v->attrs |= TAL_ATTR_HAS_NULLS;
        return true;
    }
    return false;
}
bool write_behind(tal_t* v, const tal_t* atom) { return write_at(v, atom, v->len); }

// Vectors to be written by the caller alone, with room for `more`, that take the atoms.
bool prepare_row(tal_t** columns, tal_t* const* atoms, int64_t n, int64_t more) {
    for (int64_t k = 0; k < n; ++k) {
        if (!atoms[k] || atoms[k]->type >= 0 || !takes_items(columns[k], atoms[k])) return false;
    }
    for (int64_t k = 0; k < n; ++k) {
        ref& column = owner(columns[k]);
        ref roomy = with_room_for(std::move(column), more, atoms[k]);
        if (roomy.failed()) return false;
        column = std::move(roomy);
    }
    return true;
}

} // namespace

bool append_row(tal_t** columns, tal_t* const* atoms, int64_t n) {
    int64_t k = 0;
    while (k < n && write_behind(columns[k], atoms[k])) ++k;
    if (k == n) {
        for (k = 0; k < n; ++k) ++columns[k]->len;
        return true;
    }
    // Some need more than that; the others are still written quickly, once all are known to take their atom.
    for (; k < n; ++k) {
        // No length has changed yet, so a later column can still refuse. If the second of three
        // columns is marked as sorted, the loop above stops at 1, prepare_row makes room in that
        // column, and the third is written quickly again.
        if (!write_behind(columns[k], atoms[k]) && !prepare_row(columns + k, atoms + k, 1, 1)) return false;
    }
    // Each column has room and takes its atom by now. Writing again puts the same item in the same
    // place; a sorted or indexed column goes to append_atom, which settles its marks.
    for (k = 0; k < n; ++k) {
        if (write_behind(columns[k], atoms[k])) ++columns[k]->len;
        else append_atom(columns[k], atoms[k]);
    }
    return true;
}

bool replace_row(tal_t** columns, tal_t* const* atoms, int64_t n, int64_t row) {
    int64_t plain = 0;
    while (plain < n && way_to_write(columns[plain], atoms[plain], row) != payload::none) ++plain;
    // All columns were asked before anything is written, so a refusal by the last cannot leave
    // half a row replaced.
    if (plain == n) {
        for (int64_t k = 0; k < n; ++k) write_at(columns[k], atoms[k], row);
        return true;
    }
    if (!prepare_row(columns, atoms, n, 0)) return false;
    for (int64_t k = 0; k < n; ++k) store_items(columns[k], &row, 1, atoms[k]);
    return true;
}

void store_items(tal_t* v, const int64_t* rows, int64_t n, tal_t* from) {
    if (n == 0) return;
    // Noted before tal_vec_touch, and entered again at the end if the order still holds.
    bool sorted = (v->attrs & TAL_ATTR_SORTED) || letter_of(v) == 's';
    tal_vec_touch(v);
    bool one = tal_is_atom(from);
    if (v->type == TAL_LIST) {
        for (int64_t k = 0; k < n; ++k) owner(tal_items(v)[rows[k]]) = share(tal_items(from)[k]);
        return;
    }
    if (v->type == TAL_STR && one) {
        // Kept once and shared by all rows, so a long text takes its bytes in the pool a single
        // time.
        const tal_str_t text = tal_str_keep(v, string_of(from));
        for (int64_t k = 0; k < n; ++k) tal_data<tal_str_t>(v)[rows[k]] = text;
        return;
    }
    if (v->type == TAL_STR) {
        const texts text(from);
        for (int64_t k = 0; k < n; ++k) tal_data<tal_str_t>(v)[rows[k]] = tal_str_keep(v, text[k]);
        return;
    }
    if (one && v->type != TAL_ENUM) {
        with_items(v, [&]<class T>(type_tag<T>) {
            auto item = atom_item<T>(from);
            for (int64_t k = 0; k < n; ++k) tal_data<typename T::item>(v)[rows[k]] = item;
            if (T::is_null(item)) v->attrs |= TAL_ATTR_HAS_NULLS;
        });
    } else if (one) {
        for (int64_t k = 0; k < n; ++k) tal_data<int64_t>(v)[rows[k]] = from->i64;
        if (from->i64 == INT64_MIN) v->attrs |= TAL_ATTR_HAS_NULLS;
    } else if (v->type == TAL_SYM) {
        with_ids(v, [&]<class Id>(type_tag<Id>) {
            for (int64_t k = 0; k < n; ++k) tal_data<Id>(v)[rows[k]] = Id(tal_sym_at(from, k));
        });
    } else {
        with_width(tal_width(v), [&]<class Item>(type_tag<Item>) {
            const Item* items = tal_data<Item>(from);
            for (int64_t k = 0; k < n; ++k) tal_data<Item>(v)[rows[k]] = items[k];
        });
        v->attrs |= (tal_is_slice(from) ? from->parent : from)->attrs & TAL_ATTR_HAS_NULLS;
    }
    // Order can only have broken beside a row that was written.
    sorted = sorted && std::all_of(rows, rows + n, [&](int64_t row) {
                 return items_ascend(v, std::max<int64_t>(row - 1, 0), std::min(v->len, row + 2));
             });
    if (sorted && v->type == TAL_ENUM) give_letter(v, 's');
    else if (sorted) v->attrs |= TAL_ATTR_SORTED;
}
