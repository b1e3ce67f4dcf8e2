/*
 * Turns indices into places. Two indices become the list that holds the item and the position in
 * it: a table takes a column name and a row number in either order, and other values are entered
 * by the first index and searched again by the second. One value looked for in a collection gives
 * its first position, -1 when it is absent, or a third answer when the search made here does not
 * suit the types. The type of the collection picks the search, and long collections go through an
 * index.
 */
#include "qlang/run/entry.h"

#include <algorithm>
#include <cstring>

#include "ops/index/index.h"
#include "ops/index/keyed_rows.h"
#include "ops/rows/item_kinds.h"
#include "ops/rows/texts.h"

namespace {

constexpr int64_t few = 64; // looked through sooner than hashed
// Kept apart from -1, which says that the value was looked for and is not there. A caller must not
// conclude absence from this one.
constexpr int64_t unknown = -2;

int64_t place_of_long(tal_t* items, int64_t wanted) {
    const int64_t* all = tal_data<int64_t>(items);
    // 64 items are scanned, 65 go on to the index.
    if (items->len <= few) {
        const int64_t* at = std::find(all, all + items->len, wanted);
        return at == all + items->len ? -1 : at - all;
    }
    index_on_search(items, 1);
    tal_t atom{};
    atom.type = -TAL_I64;
    atom.attrs = TAL_ATTR_NOREF;
    atom.i64 = wanted;
    // A hash index that is only promised is not used; the scan below then gives the same kind of
    // answer.
    if (index_of_kind(items, index_kind::hash) && !index_promised(items)) return index_find(items, &atom);
    const int64_t at = first_match(all, items->len, [wanted](int64_t x) { return x == wanted; });
    return at < items->len ? at : -1;
}

int64_t place_of_text(tal_t* items, const tal_t* wanted) {
    if (!q_holds_only_texts(items)) return unknown; // a letter, too, may be meant by a text
    if (items->len > few) return keyed_rows_find_text(items, wanted);
    const texts all(items);
    const std::string_view text = chars_of(wanted);
    for (int64_t i = 0; i < all.size(); ++i) {
        if (all[i] == text) return i;
    }
    return -1;
}

int64_t place_of_letter(const tal_t* items, char wanted) {
    // An empty list never reaches memchr and gives -1.
    const void* at = items->len ? std::memchr(tal_data<char>(items), wanted, size_t(items->len)) : nullptr;
    return at ? static_cast<const char*>(at) - tal_data<char>(items) : -1;
}

} // namespace

item_place q_place(tal_t* x, val_out i, val_out j) {
    if (x->type == TAL_DICT && tal_items(x)[1]->type == TAL_TABLE)
        return {tal_table_get_col(tal_items(x)[1], q_name_of(j)), q_entry_of(tal_items(x)[0], i)};
    if (x->type == TAL_TABLE) {
        // `t[3;`a]` and `t[`a;3]` both give column `a` and position 3.
        const bool row_first = i.word == val::i64;
        const val_out row = row_first ? i : j;
        // A row that is no plain long gives -1.
        return {tal_table_get_col(x, q_name_of(row_first ? j : i)), row.word == val::i64 ? row.payload : -1};
    }
    const item_place outer = q_place(x, i);
    // Only a general list has parts that the second index can enter. All else ends with a null
    // list and -1.
    tal_t* part = outer.list->type == TAL_LIST ? tal_list_get(outer.list, outer.at) : nullptr;
    return part ? q_place(part, j) : item_place{nullptr, -1};
}

bool q_holds_only_texts(tal_t* items) {
    return items->type == TAL_STR || (items->type == TAL_LIST && item_kinds(items).only_texts());
}

int64_t q_place_of_one(tal_t* items, val_out wanted) {
    if (!is_collection(items) || tal_is_slice(items)) return unknown;
    // The word is either a small kind number or, from val::boxed on, a pointer.
    const auto* v = wanted.word >= val::boxed ? reinterpret_cast<const tal_t*>(wanted.word) : nullptr;
    switch (items->type) {
    case TAL_I64: return wanted.word == val::i64 ? place_of_long(items, wanted.payload) : unknown;
    case TAL_SYM: return q_name_of(wanted) >= 0 ? tal_keys_find(items, q_name_of(wanted)) : unknown;
    case TAL_CHARV:
        if (wanted.word == val::c8) return place_of_letter(items, char(wanted.payload));
        return v && v->type == -TAL_CHARV ? place_of_letter(items, char(v->u8)) : unknown;
    case TAL_STR:
    case TAL_LIST: return v && v->type == TAL_CHARV ? place_of_text(items, v) : unknown;
    default: return unknown;
    }
}
