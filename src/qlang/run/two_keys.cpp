// Keys of two parts that are only looked for.
#include "ops/index/keyed_rows.h"
#include "qlang/run/registers.h"
#include "qlang/values/word_row.h"

namespace on_registers {

namespace {

// Whether the items of a vector are words right behind its head, as such a value is one: floats are not, since there are
// two zeros, and what has fewer bytes is no usual key.
bool holds_words_like(const tal_t* vector, const q_out& x) {
    // These attributes may differ between vectors whose items compare alike, so the mask leaves
    // them out. Those that stay in it make a vector fail the test when they differ from the
    // pattern.
    constexpr int of_no_interest = TAL_ATTR_NOREF | TAL_ATTR_HAS_NULLS | TAL_ATTR_SORTED | TAL_ATTR_INDEX;
    constexpr uint32_t looked_at = 0xff0000 | (0xff & ~of_no_interest) << 8;
    static constexpr auto heads = [] {
        std::array<uint32_t, val::boxed> all{};
        for (size_t kind = 0; kind < all.size(); ++kind) {
            const bool word = middle_for_items[kind] && kind != val::f64 && width_of_kind(kind) >= sizeof(int32_t);
            // A kind that fails gets all ones. No masked head can equal that, since the mask
            // clears the lowest and the highest byte, so such kinds need no test of their own
            // below.
            all[kind] = word ? uint32_t(middle_for_items[kind]) : ~uint32_t(0);
        }
        return all;
    }();
    // Four bytes from `order` on are read at once, so that one comparison covers the attributes
    // and the byte above them.
    uint32_t head;
    __builtin_memcpy(&head, &vector->order, sizeof head);
    // `x.word` is an index into the table here, so callers must have made sure that it is below
    // `val::boxed`.
    return (head & looked_at) == heads[x.word];
}

constexpr int64_t few = 64; // looked through sooner than hashed

// A vector of two that nobody keeps.
class pair_of_items {
public:
    // Where the two kinds differ or can't lie in a plain vector, the length stays 0, and
    // `entry_in` takes that for -2.
    pair_of_items(const q_out& a, const q_out& b) : a(a), b(b) {
        if (a.word != b.word || a.word >= val::boxed || !middle_for_items[a.word]) return;
        v.head.type = int8_t(-val::type_of(a.word));
        v.head.attrs = TAL_ATTR_NOREF | (a.word == val::sym ? uint8_t(TAL_SYM_W32) : 0);
        v.head.rc = 1;
        v.head.len = 2;
        write_plain(&v.head, 0, a), write_plain(&v.head, 1, b);
    }
    // This points into the object itself, so it must not outlive it.
    q_out look() { return {uintptr_t(&v.head), 0}; }

    // Where it is among the keys of a dictionary that has such vectors alone: -1 without it, and -2 where only a whole
    // search can tell.
    int64_t entry_in(const q_out& x) {
        const auto* const dict = reinterpret_cast<const tal_t*>(x.word);
        // The test against `val::boxed` has to stand before those that follow: below that the word
        // is a kind, not an address to read from.
        if (!v.head.len || x.word < val::boxed || is_row(x) || dict->type != TAL_DICT || dict->attrs) return -2;
        tal_t* const keys = whole<tal_t*>(dict)[0];
        if (!q_holds_only_like(keys, &v.head)) return -2;
        // 65 keys go to the hashed search and 64 are still looked through, with items of 8 or 4
        // bytes as the kind has them. A pair of floats can't be compared as words and gets -2
        // here.
        const int64_t near = keys->len > few                 ? keyed_rows_find_one(keys, &v.head)
                             : !holds_words_like(&v.head, a) ? -2
                             : width_of_kind(a.word) == 8    ? among<int64_t>(keys)
                                                             : among<int32_t>(keys);
        // A -2 from either way ends in the general search, so it doesn't reach the caller from
        // here.
        return near == -2 ? q_far_entry_of(keys, look()) : near;
    }

private:
    const q_out &a, &b;
    // The items have to follow the head directly, as in any other vector, since the address of the
    // head is handed out as a whole value.
    struct {
        tal_t head;
        int64_t items[2];
    } v{};

    template <class Word>
    int64_t among(const tal_t* keys) const {
        const Word x = Word(a.payload), y = Word(b.payload);
        for (int64_t i = 0; i < keys->len; ++i) {
            const tal_t* const key = whole<tal_t*>(keys)[i];
            // The kind is checked before the items are read: a key of another width or kind would
            // be misread as words, so the scan gives up instead of passing over it.
            if (!holds_words_like(key, a)) return -2;
            if (key->len == 2 && whole<Word>(key)[0] == x && whole<Word>(key)[1] == y) return i;
        }
        return -1;
    }
};

// The columns of the keys, where a table has records under keys of two; null for all else.
tal_t* const* two_key_columns(const q_out& x) {
    const auto* const table = reinterpret_cast<const tal_t*>(x.word);
    // Here too the word must be known for an address before the table is read.
    if (x.word < val::boxed || is_row(x) || !has_keyed_rows(table)) return nullptr;
    const tal_t* const keys = whole<tal_t*>(table)[0];
    tal_t* const columns = keys->type == TAL_TABLE ? whole<tal_t*>(keys)[1] : nullptr;
    return columns && columns->len == 2 && lies_whole(columns, TAL_LIST) ? whole<tal_t*>(columns) : nullptr;
}

// The row of two columns that has these atoms: -1 without it, and -2 where only a whole search can tell.
[[gnu::always_inline]] inline int64_t row_of_two(tal_t* const* columns, const q_out& a, const q_out& b) {
    const tal_t *const first = columns[0], *const second = columns[1];
    const int64_t rows = first->len;
    // The `or` of two words is at least as large as either, so one comparison keeps both within
    // the table of heads.
    if ((a.word | b.word) >= val::boxed || !holds_words_like(first, a) || !holds_words_like(second, b)) return -2;
    if (rows > few) return -2;
    // Widths of the two columns are independent, hence four versions of one loop. The payloads are
    // cut to the width of their column before they are compared.
    const auto among = [=, x = a.payload, y = b.payload]<class A, class B>(const A* all, const B* others) -> int64_t {
        for (int64_t i = 0; i < rows; ++i)
            if (all[i] == A(x) && others[i] == B(y)) return i;
        return -1;
    };
    // Both readings are mere pointers; the kinds of a and b decide below which is followed.
    const auto *const narrow = whole<int32_t>(first), *const other_narrow = whole<int32_t>(second);
    const auto *const wide = whole<int64_t>(first), *const other_wide = whole<int64_t>(second);
    const bool second_wide = width_of_kind(b.word) == sizeof(int64_t);
    if (width_of_kind(a.word) == sizeof(int64_t))
        return second_wide ? among(wide, other_wide) : among(wide, other_narrow);
    return second_wide ? among(narrow, other_wide) : among(narrow, other_narrow);
}

} // namespace

q_out item_under_two(const q_out& dict, const q_out& a, const q_out& b) {
    pair_of_items key(a, b);
    const int64_t at = key.entry_in(dict);
    // -2 gives an empty answer, which leaves the search to others, while -1 goes on to `value_at`
    // as the entry of a missing key.
    return at < -1 ? q_out{} : value_at(reinterpret_cast<const tal_t*>(dict.word), at);
}

q_out cell_under_two(uintptr_t table, const q_out& a, const q_out& b, const q_out& name, q_out& place) {
    // Set first, so that whichever early return is taken, `changes_found` sees no place and
    // declines.
    place.word = val::none;
    tal_t* const* const keys = two_key_columns({table, 0});
    if (!keys) return {};
    const auto* const keyed = reinterpret_cast<const tal_t*>(table);
    const int64_t row = row_of_two(keys, a, b);
    if (row < 0) return cell_in_row(keyed, row, name);
    tal_t* const column = q_column_of(whole<tal_t*>(keyed)[1], name);
    if (!column || !is_collection(column) || row >= column->len) return {};
    set(place, uintptr_t(column), row);
    // An empty word means that the item has to be fetched the general way.
    const q_out x = item_of_word(column, row); // most are names or numbers
    return x.word ? x : item_of({uintptr_t(column), 0}, {val::i64, row});
}

// The table that a store changes; null where others have it, too.
[[gnu::always_inline]] static inline const tal_t* own_table(const q_node& store, const q_out& local) {
    tal_t* const* const global = store.slot < 0 ? q_global_place(store, nullptr) : nullptr;
    const uintptr_t word = store.slot >= 0 ? local.word : global ? uintptr_t(*global) : val::none;
    const auto* const table = reinterpret_cast<const tal_t*>(word);
    // Asked at the time of the store, since a table that was held alone when its cell was read may
    // be shared by now.
    return word >= val::boxed && !is_row({word, 0}) && has_own_rows(table) ? table : nullptr;
}
[[gnu::always_inline]] static inline bool changes_cell(const q_node& store, const item_place& place, const q_out& y) {
    // Without a verb, a value that fits the column is written straight into it; the rest goes
    // through `store_item`, or `amend_in` where there is a verb.
    if (!store.value && takes_plain(place.list, y)) return write_plain(place.list, place.at, y), true;
    return store.value ? amend_in(*store.row->dyadic.op, place, y) : store_item(place, y);
}

bool registers_of::changes_found(const step& s) {
    const q_node& n = *code->calls[(&s)[1].b].node;
    // The place is what `cell_under_two` left: the column as the word, the row as the payload.
    const q_out &y = at(s.to), &place = at(s.b);
    if (y.word >= val::boxed || place.word < val::boxed || !own_table(n, at(s.a))) return false;
    return changes_cell(n, {reinterpret_cast<tal_t*>(place.word), place.payload}, y);
}

bool registers_of::changes_under_two(const step& s) {
    // Five registers and a call number don't fit one step. The next holds the column's name in
    // `a`, the second part of the key in `to` and the call in `b`.
    const step& behind = (&s)[1];
    const q_node& n = *code->calls[behind.b].node;
    const q_out& y = at(s.to);
    const tal_t* const keyed = y.word < val::boxed ? own_table(n, at(s.a)) : nullptr;
    tal_t* const* const keys = keyed ? two_key_columns({uintptr_t(keyed), 0}) : nullptr;
    if (!keys) return false;
    const item_place place{q_column_of(whole<tal_t*>(keyed)[1], at(behind.a)),
                           row_of_two(keys, at(s.b), at(behind.to))};
    // As unsigned numbers -1 and -2 are huge, so one comparison refuses a missing key, an
    // undecided search and a row behind the end. No record is added here.
    return place.list && uint64_t(place.at) < uint64_t(place.list->len) && changes_cell(n, place, y);
}

int has_key_of_two(const q_out& dict, const q_out& a, const q_out& b) {
    tal_t* const* const columns = two_key_columns(dict);
    const int64_t at = columns ? row_of_two(columns, a, b) : pair_of_items(a, b).entry_in(dict);
    // Row 0 gives 1, -1 gives 0, and -2 gives -1, for not known.
    return at < -1 ? -1 : at >= 0;
}

} // namespace on_registers
