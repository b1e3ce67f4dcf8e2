// Joining values, and growing a list or vector where it lies.
#pragma once

#include "mem/ref.h"

// x,y with x consumed: in place where nobody else holds it. When it fails the caller still has x.
ref q_join_grow(ref&& x, tal_t* y);
ref q_append(ref&& x, tal_t* item); // one more item, whole; 'type when a typed vector cannot take it
// Whether `x,:y` makes y one more item of the list x: a text or vector does where x holds lists.
bool q_is_one_more(tal_t* x, const tal_t* y);
ref q_drop_last(ref x);
// `x:n _ x` where the items lie; false, and nothing has changed, when that takes a value of its own.
bool q_drop_in_place(tal_t*& x, int64_t n);
// New keys for a dictionary that holds these: ints become longs and longs ints; 'type for what cannot stand among them.
ref q_keys_like(const tal_t* held, ref keys);

ref q_join(tal_t* x, tal_t* y); // `x,y`
// One column behind another. A record is one item, whatever else a table would make of the other items.
ref q_join_columns(tal_t* x, tal_t* y);
ref q_raze(tal_t* x); // `raze`
// The same for a list of tables that only the caller has: each goes when its rows are there.
ref q_raze_spent(tal_t* tables);
