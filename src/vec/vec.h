// Typed vectors and lists: making, growing, reading, slicing, joining.
// Calls that take a `ref&&` answer the vector to use from then on; when they fail, the one given
// is still whole.
#pragma once

#include <span>

#include "vec/atom.h"

ref tal_vec_new(int8_t type, int64_t capacity); // empty; a symbol vector has 8-byte ids
ref tal_sym_vec_new(uint8_t width_code, int64_t capacity);
ref tal_vec_of_len(int8_t type, int64_t len); // `len` items, not yet written (a list: all absent)
// The same for items taken from `v`: its type, symbol width and enumeration domain. String vectors
// are built by their own calls.
ref tal_vec_like(const tal_t* v, int64_t len);
// The same for data: symbols have 4-byte ids here, which name every symbol there can be. Written through
// `with_items`.
ref tal_column_new(int8_t type, int64_t len);
ref tal_vec_from_raw(int8_t type, const void* items, int64_t len);
ref tal_charv(std::string_view text); // a q string

// Takes the first n items out of a vector that nobody else holds, which moves; those of a list are the caller's then.
inline void tal_vec_cut_front(tal_t*& v, int64_t n) {
    v->len -= n;
    v = tal_cut_front(v, uint64_t(n) * tal_width(v), uint64_t(v->len) * tal_width(v));
}

// What can be appended before the vector moves.
inline int64_t tal_vec_capacity(const tal_t* v) { return tal_block_bytes(v) / tal_width(v); }
ref tal_vec_reserve(ref&& v, int64_t capacity); // may be written, with room for so many items

ref tal_vec_append(ref&& vec, const void* item);
ref tal_vec_set(ref&& vec, int64_t i, const void* item);
ref tal_vec_insert_at(ref&& vec, int64_t i, const void* item);

ref tal_vec_slice(tal_t* v, int64_t offset, int64_t len); // shares the parent's data
ref tal_vec_concat(tal_t* a, tal_t* b);                   // of one type; also lists and strings
ref tal_vec_join(std::span<tal_t* const> parts);          // the same for many, at least one, in one pass
ref tal_vec_insert_vec_at(tal_t* dest, int64_t i, tal_t* src);
ref tal_vec_insert_many(tal_t* dest, tal_t* positions, tal_t* values);

// The index object of a vector's attribute; null without one, also where a dictionary keeps the hash
// table of its keys in that place.
inline tal_t* tal_vec_index(const tal_t* v) {
    return tal_has_index(v) && v->index->type == TAL_INDEX ? v->index : nullptr;
}
// Removes an attached index; what it said about the vector is forgotten with it.
void tal_vec_detach_index(tal_t* v);
// Before items of a vector or list change in place: drops the index, the sorted mark, and what a list knows of the
// kinds of its items (ops/rows/item_kinds.h).
inline void tal_vec_touch(tal_t* v) {
    if (!is_collection(v)) return;
    if ((v->attrs & TAL_ATTR_INDEX) || v->type == TAL_ENUM) tal_vec_detach_index(v);
    if (v->type == TAL_LIST) v->word[1] = 0;
    v->attrs &= ~TAL_ATTR_SORTED;
}

bool tal_vec_is_null(const tal_t* vec, int64_t i);
bool tal_vec_all_null(const tal_t* vec); // or there are no items
tal_err_t tal_vec_set_null(tal_t* vec, int64_t i);
// Sets or clears the has-nulls mark from the items themselves.
void tal_vec_mark_nulls(tal_t* vec);
void tal_vec_mark_new_nulls(tal_t* vec, int64_t from, int64_t n); // the same, when only these were written

// The symbol that names the domain of an enumeration, vector or atom. The top byte of its word is
// the letter of the vector's attribute.
inline constexpr uint64_t tal_enum_attr_mask = 0xff00000000000000;
inline int64_t tal_enum_domain(const tal_t* v) {
    return int64_t((tal_is_slice(v) ? v->parent : v)->word[1] & ~tal_enum_attr_mask);
}

// Appends an item of a known C type, as wide as the vector's items. Usually one store. Not for
// enumerations, whose attribute lies outside the marks looked at here.
template <class Item>
ref tal_vec_push(ref&& vec, std::type_identity_t<Item> x) {
    // One look at the header's middle: a heap block, held once, without a mark that appending may
    // break. A null, which sets one, goes the long way too.
    constexpr int marks = TAL_ATTR_NOREF | TAL_ATTR_SORTED | TAL_ATTR_SLICE | TAL_ATTR_INDEX;
    tal_t* v = vec;
    bool null = false;
    if constexpr (std::is_floating_point_v<Item>) null = x != x;
    else if constexpr (std::is_signed_v<Item>) null = x == std::numeric_limits<Item>::min();
    if (__builtin_expect((tal_middle(v) & tal_middle_without(marks)) == tal_held_once && !null &&
                             uint64_t(v->len + 1) * sizeof(Item) <= tal_block_bytes(v),
                         1)) {
        reinterpret_cast<Item*>(v + 1)[v->len++] = x;
        return std::move(vec);
    }
    return tal_vec_append(std::move(vec), &x);
}

// The place of the first of n items that `matches`, n when there is none. Blocks: without a way out
// inside, the compiler compares many items at once.
template <class Item, class F>
int64_t first_match(const Item* x, int64_t n, F&& matches) {
    constexpr int64_t block = 256;
    int64_t i = 0;
    for (; i + block <= n; i += block) {
        bool found = false;
        for (int64_t j = 0; j < block; ++j) found |= matches(x[i + j]);
        if (found) break;
    }
    while (i < n && !matches(x[i])) ++i;
    return i;
}

// The items of a vector whose type is known.
template <class Item>
std::span<Item> items(tal_t* v) {
    return {tal_data<Item>(v), size_t(v->len)};
}
// Those of a vector of characters or bytes as a text.
inline std::string_view chars_of(const tal_t* v) { return {tal_data<char>(v), size_t(v->len)}; }

ref tal_list_new(int64_t capacity);
ref tal_list_append(ref&& list, tal_t* item);              // takes its own reference to the item
ref tal_list_push(ref&& list, ref item);                   // takes the item over
inline tal_t* tal_list_get(const tal_t* list, int64_t i) { // borrowed; null outside the list
    return list && uint64_t(i) < uint64_t(list->len) ? tal_items(list)[i] : nullptr;
}
ref tal_list_set(ref&& list, int64_t i, tal_t* item);
ref tal_list_insert_at(ref&& list, int64_t i, tal_t* item);
ref tal_list_insert_many(tal_t* dest, tal_t* positions, tal_t* values);

// A list of these values, taken over; the first failed one is the answer.
template <class... Refs>
ref tal_list_of(Refs&&... values) {
    ref list = tal_list_new(sizeof...(values));
    if (list.failed()) return list;
    ref* all[] = {&values...};
    for (ref* value : all) {
        if (value->failed()) return std::move(*value);
        tal_items(list)[list->len++] = value->detach();
    }
    return list;
}

// Item i of a symbol vector of any width.
inline int64_t tal_sym_at(const tal_t* vec, int64_t i) {
    switch (vec->attrs & TAL_ATTR_SYM_WIDTH) {
    case TAL_SYM_W8: return tal_data<uint8_t>(vec)[i];
    case TAL_SYM_W16: return tal_data<uint16_t>(vec)[i];
    case TAL_SYM_W32: return tal_data<uint32_t>(vec)[i];
    default: return tal_data<int64_t>(vec)[i];
    }
}
