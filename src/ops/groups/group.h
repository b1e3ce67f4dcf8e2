// Where each distinct value occurs.
#pragma once

#include "ops/keys/row_groups.h"

// A dictionary from the distinct values of a vector or list to the rows that hold them.
ref group_fn(tal_t* x);
// From the distinct items of a vector to how often each occurs.
ref group_sizes(tal_t* x);

// To their rows again, for rows that agree in several columns: from the first row of each group to all of its rows.
ref group_columns(tal_t* const* columns, int count, equality same = atom_eq);
// These groups themselves, with their `start`.
tal_err_t find_column_groups(tal_t* const* columns, int count, equality same, row_groups* groups);
// Whether there is memory for so many lists by group, with so many bytes of each row, as far as a short look can tell.
bool has_room_for_lists(tal_t* const* columns, int count, equality same, int lists, int64_t bytes_of_row);
// The items of a vector by group, as a list of vectors. The groups' `start` has to be known.
ref lists_by_group(const ref& column, const row_groups& groups);
// From the distinct items of x, a table or vector with these columns, to the rows that hold them.
ref group_values(tal_t* x, tal_t* const* columns, int count, equality same = atom_eq);
