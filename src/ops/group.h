// Where each distinct value occurs.
#pragma once

#include "mem/ref.h"

// A dictionary from the distinct values of a vector or list to the rows that hold them.
ref tal_group_fn(tal_t* x);

// The same for rows that agree in several columns: their first rows, and a list of the rows of each group.
struct group_lists {
    ref first; // longs
    ref rows;  // a list of longs
};
ref group_columns(tal_t* const* columns, int count, group_lists* out); // an error, else nothing
