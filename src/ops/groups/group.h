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

// How many different values a column has, a null among them: a long.
ref exec_count_distinct(tal_t* column);
// The same for groups 0 ... count - 1, nulls left out. `groups` holds the number of each row's group; rows with
// other numbers belong to none. Nothing for a column whose values cannot be counted so.
std::optional<ref> tal_count_distinct_per_group(tal_t* column, tal_t* groups, int64_t count);

// The median of each group, and its k largest or smallest values with the outermost first, as a list of vectors.
// Nothing for a column that has none, and for a k outside of 1 ... 1,024.
std::optional<ref> tal_median_per_group_buf(tal_t* column, const row_groups& groups);
std::optional<ref> tal_topk_per_group_buf(tal_t* column, int64_t k, bool largest, const row_groups& groups);

// The first row of each combination of the keys, in the order in which they occur: the keys under their names,
// a symbol each, then the table's other columns, or those of them that the symbols in `kept` name.
ref agg_select_distinct(tal_t* table, tal_t* const* keys, tal_t* names, tal_t* kept = nullptr);
