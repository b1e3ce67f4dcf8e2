// Which rows belong together. Whoever finds groups fills in what was asked for, and leaves the rest empty.
#pragma once

#include "ops/keys/row_table.h"

struct row_groups {
    int64_t count = 0;
    buffer<int64_t> first; // by group: its first row
    ref group;             // by row: the number of its group, an int vector
    // With the rows laid out group after group, ascending within each: where a group begins, one more than there
    // are groups, and the rows.
    buffer<int64_t> start;
    buffer<int64_t> rows;

    uint32_t* numbers() const { return tal_data<uint32_t>(group); }
    int64_t size(int64_t g) const { return start[g + 1] - start[g]; }
};

// Equal rows are a group; groups are numbered in the order in which they first occur. Fills in `first`.
tal_err_t find_first_rows(const key_rows& keys, row_groups* out);
// The same and `group`.
tal_err_t group_rows(const key_rows& keys, row_groups* out);
tal_err_t group_rows(const row_table& table, const key_rows& keys, row_groups* out); // whose keys it holds
// Fills in `start` and `rows` from `group`.
tal_err_t collect_rows(row_groups* groups);
