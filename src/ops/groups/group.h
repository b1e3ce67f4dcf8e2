// Where each distinct value occurs, and how many there are.
#pragma once

#include <optional>

#include "ops/keys/row_groups.h"

// A dictionary from the distinct values of a vector or list to the rows that hold them.
ref tal_group_fn(tal_t* x);

// The same for rows that agree in several columns: from the first row of each group to all of its rows.
ref group_columns(tal_t* const* columns, int count);
// From the distinct items of x, a table or vector with these columns, to the rows that hold them.
ref group_values(tal_t* x, tal_t* const* columns, int count);

// How many different values a column has in each of the groups 0 ... count - 1, nulls left out. `groups` holds the number
// of each row's group; rows with other numbers belong to none. Nothing for a column whose values cannot be counted so.
std::optional<ref> tal_count_distinct_per_group(tal_t* column, tal_t* groups, int64_t count);
