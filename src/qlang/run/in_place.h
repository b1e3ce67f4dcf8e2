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

// The same behind the last item.
inline bool append_number(tal_t*& v, q_out right) {
    if (!takes_number(v, right)) return false;
    if (v->len >= tal_vec_capacity(v) && replace(owner(v), tal_vec_reserve(std::move(owner(v)), 2 * v->len + 2)))
        return false;
    write_number(v, v->len++, right);
    return true;
}

// The same under a key that a dictionary lacks, for the node of `d[k]:y` or `d[k]+:y`; false when it has to be done
// properly.
bool add_number(const q_node& self, tal_t* dict, const q_out& key, const q_out& y);

// Places as in entry.h that may be written to, since nobody else holds anything on the way.
inline item_place own_place(tal_t* x, const q_out& i) {
    return x->type != TAL_DICT || held_alone(x, TAL_DICT) ? q_place(x, i) : item_place{tal_items(x)[1], -1};
}
item_place own_place(tal_t* x, const q_out& i, const q_out& j);
