// Writing into vectors and lists where they lie. What can fail is making room; after that, appending and
// storing cannot, so that several columns change together or not at all. Attributes that still hold are kept.
#pragma once

#include "vec/vec.h"

// The vector or list, to be written by the caller alone, with room for n more items.
ref with_room(ref&& v, int64_t n);
// The same for these items, an atom or a vector, and for those that will be stored over others: the texts of string
// vectors need room of their own. Either may be null.
ref with_room_for(ref&& v, int64_t n, const tal_t* items, const tal_t* stored = nullptr);

// Whether items of `more`, an atom or a vector, can be stored in v as they are. A list takes the items of lists.
// String vectors take texts, string vectors and lists of strings.
bool takes_texts(const tal_t* more);
inline bool takes_items(const tal_t* v, const tal_t* more) {
    if (v->type == TAL_LIST) return more->type == TAL_LIST;
    if (v->type == TAL_STR) return takes_texts(more);
    if (v->type <= 0 || v->type >= TAL_STR || (more->type != v->type && more->type != -v->type)) return false;
    if (v->type == TAL_SYM) return tal_width(v) >= 4; // any id fits
    return v->type != TAL_ENUM || tal_enum_domain(v) == tal_enum_domain(more);
}

// Both need such a vector, and the room.
void append_vector(tal_t* v, tal_t* more);
void append_atom(tal_t* v, const tal_t* atom);

// An atom behind each of n columns, where every one takes its own; else none changes. False as well without memory.
bool append_row(tal_t** columns, tal_t* const* atoms, int64_t n);
bool replace_row(tal_t** columns, tal_t* const* atoms, int64_t n, int64_t row); // the same in place of a row

// Items k of `from` become items rows[k] of v; an atom becomes all of them.
void store_items(tal_t* v, const int64_t* rows, int64_t n, tal_t* from);

// Enters appended items into the vector's index (ops/index/index.h); false when it is of no use any more.
inline bool (*index_grows)(ref& index, const tal_t* v) = nullptr;

// Whether the items from `start` on never descend, by the order that `<=` has.
bool items_ascend(const tal_t* v, int64_t start, int64_t end);
