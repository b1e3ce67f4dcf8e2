// Applying a word of atoms and vectors to lists, item by item, and the engine language's logic.
#pragma once

#include "interpreter/function.h"

// A list on either side gives a list; what is no list stands beside each item. Vectors go to the word whole.
ref atomic_map_binary_op(tal_binary_fn fn, tal_t* x, tal_t* y);
ref atomic_map_unary(tal_unary_fn fn, tal_t* x);

// False are nulls, the boolean 0, and the long and float 0; everything else is true.
bool tal_truth(const tal_t* x);
ref tal_and_fn(tal_t* x, tal_t* y); // item by item where a side is a vector of booleans
ref tal_or_fn(tal_t* x, tal_t* y);
ref tal_not_fn(tal_t* x);
ref tal_count_fn(tal_t* x);
