// Where each distinct value occurs, and how many there are.
#pragma once

#include <optional>

#include "ops/keys/row_table.h"

// A dictionary from the distinct values of a vector or list to the rows that hold them.
ref tal_group_fn(tal_t* x);

// The same for rows that agree in several columns: their first rows, and a list of the rows of each group.
struct group_lists {
    ref first; // longs
    ref rows;  // a list of longs
};
failure group_columns(tal_t* const* columns, int count, group_lists* out);

// How many different values a column has, a null among them: a long.
ref exec_count_distinct(tal_t* column);
// The same for groups 0 ... count - 1, nulls left out. `groups` holds the number of each row's group; rows with
// other numbers belong to none. Nothing for a column whose values cannot be counted so.
std::optional<ref> tal_count_distinct_per_group(tal_t* column, tal_t* groups, int64_t count);

// The median of each group, and its k largest or smallest values with the outermost first, as a list of vectors.
// Nothing for a column that has none, and for a k outside of 1 ... 1,024.
std::optional<ref> tal_median_per_group_buf(tal_t* column, const grouped_rows& rows, int64_t count);
std::optional<ref> tal_topk_per_group_buf(tal_t* column, int64_t k, bool largest, const grouped_rows& rows,
                                          int64_t count);

// The first row of each combination of the keys, in the order in which they occur: the keys under their names,
// a symbol each, then the table's other columns, or those of them that the symbols in `kept` name.
ref agg_select_distinct(tal_t* table, tal_t* const* keys, tal_t* names, tal_t* kept = nullptr);
