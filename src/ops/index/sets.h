// What occurs in two columns, in one of them, or once in a column, by the equality of equal.h.
#pragma once

#include "ops/rows/equal.h"

// Typed vectors keep x's type, lists stay lists.
ref except_fn(tal_t* x, tal_t* y);
ref union_fn(tal_t* x, tal_t* y);
ref sect_fn(tal_t* x, tal_t* y);
// Numbers and times ascend; of a list, atoms come before what contains others.
ref distinct_fn(tal_t* x);
// Each value once, or each row of a table, in the order of first appearance.
ref distinct_rows(tal_t* x, equality same = atom_eq);
ref count_distinct_rows(tal_t* x, equality same);  // how many those are
ref count_close_rows(tal_t* table, equality same); // the same; null where that is no quicker
