// Plain numbers written into vectors where those lie.
#pragma once

#include "qlang/run/entry.h"
#include "qlang/run/nodes.h"

// Whether a plain number can be written into a vector of its type where that lies.
inline bool takes_number(const tal_t* v, q_out x) {
    return x.word == val::i64 ? held_alone(v, TAL_I64) : x.word == val::f64 && held_alone(v, TAL_F64);
}
inline void write_number(tal_t* v, int64_t i, q_out x) {
    reinterpret_cast<int64_t*>(v + 1)[i] = x.payload;
    const double real = std::bit_cast<double>(x.payload);
    if (x.word == val::i64 ? x.payload == type_row<TAL_I64>::null() : real != real) v->attrs |= TAL_ATTR_HAS_NULLS;
}

// Whether a list stays one when item i becomes an atom of this type: beside an item of another type.
inline bool stays_list(const tal_t* list, int64_t i, int type) {
    const tal_t* other = list->len > 1 ? reinterpret_cast<tal_t* const*>(list + 1)[i == 0] : nullptr;
    return other && other->type != type;
}

// `v[i]:y` for a long.
inline bool store_long(tal_t* v, int64_t i, int64_t y) {
    if (uint64_t(i) >= uint64_t(v->len)) return false;
    if (held_alone(v, TAL_I64)) return write_number(v, i, {val::i64, y}), true;
    if (!held_alone(v, TAL_LIST) || !stays_list(v, i, -TAL_I64)) return false;
    tal_t* item = reinterpret_cast<tal_t**>(v + 1)[i]; // a counter keeps its atom
    return item && held_alone(item, uint8_t(-TAL_I64)) && (item->i64 = y, true);
}

inline bool is_full(const tal_t* v) { return uint64_t(v->len + 1) * tal_width(v) > tal_block_bytes(v); }

// The same behind the last item.
inline bool append_number(tal_t*& v, q_out right) {
    if (!takes_number(v, right)) return false;
    if (is_full(v) && replace(owner(v), tal_vec_reserve(std::move(owner(v)), 2 * v->len + 2))) return false;
    write_number(v, v->len++, right);
    return true;
}

// An atom or vector, but no list and no enumeration.
inline bool is_plain(const tal_t* x) { return x && x->type != 0 && -TAL_ENUM < x->type && x->type < TAL_ENUM; }

// Whether an index is one without doubt: a vector may be one key or many.
inline bool is_one(const q_out& index) {
    return index.word < val::boxed || reinterpret_cast<const tal_t*>(index.word)->type < 0;
}

// `x[i],:y`: a number behind those of an item that nobody else holds.
bool append_at(const item_place& place, const q_out& y);

// A value under a key that a dictionary lacks; false when it has to be done properly. The same for the node of `d[k]:y`
// or `d[k]+:y`.
bool add_value(tal_t* dict, const q_out& key, const q_out& y);
bool add_entry_of(const q_node& self, tal_t* dict, const q_out& key, const q_out& y);

// Any value, borrowed, as item i of a list or vector where nothing but that item changes; false when it has to be done
// properly.
bool store_value(tal_t* v, int64_t i, q_out y);

// Places as in entry.h that may be written to, since nobody else holds anything on the way.
inline item_place own_place(tal_t* x, const q_out& i) {
    return x->type != TAL_DICT || held_alone(x, TAL_DICT) ? q_place(x, i) : item_place{tal_items(x)[1], -1};
}
item_place own_place(tal_t* x, const q_out& i, const q_out& j);
tal_t* own_part(tal_t* x, const q_out& i); // a part of a list or of a dictionary's values; null for others
