// Which rows belong together. Whoever finds groups fills in what was asked for, and leaves the rest empty.
#pragma once

#include <functional>

#include "ops/keys/row_table.h"
#include "ops/rows/row_set.h"
#include "runtime/pool.h"

// So many rows at a time are dealt out by one thread.
inline int64_t rows_of_stretch(int64_t rows) {
    return std::max<int64_t>(rows / (4 * tal_pool_threads()) + 1, 8 * tal_task_items);
}
// Shorter ones where items of many groups are under way until a thread is through.
inline int64_t rows_of_stretch(int64_t rows, int64_t groups) {
    constexpr int64_t few = 128, some = 128; // groups, and rows of each
    const int64_t usual = rows_of_stretch(rows);
    return groups <= few ? usual : std::min(usual, std::max(some * groups, 8 * tal_task_items));
}
// How many rows of each group lie in each stretch of the rows, where that was counted on the way.
struct stretch_counts {
    bool open(int64_t rows, int64_t rows_of_each, int64_t of) {
        size = rows_of_each, count = (rows + size - 1) / size, groups = of;
        all = buffer<uint32_t>::zeroed(count * groups);
        return bool(all);
    }
    uint32_t* of(int64_t stretch) const { return &all[stretch * groups]; } // by group

    int64_t size = 0, count = 0, groups = 0; // the first: rows of each stretch, or 0 where nobody counted
    buffer<uint32_t> all;
};

struct row_groups {
    int64_t count = 0;
    buffer<int64_t> first; // by group: its first row
    ref group;             // by row: the number of its group, an int vector
    // With the rows laid out group after group, ascending within each: where a group begins, one more than there
    // are groups, and the rows.
    buffer<int64_t> start;
    buffer<int64_t> rows;

    uint32_t* numbers() const { return tal_data<uint32_t>(group); }
    // The same for some rows: those of a column in pieces (ops/rows/pieces.h) are written to `scratch`.
    const uint32_t* numbers(const row_block& some, uint32_t* scratch) const {
        return static_cast<const uint32_t*>(block_items(group, some, scratch));
    }
    int64_t size(int64_t g) const { return start[g + 1] - start[g]; }
    stretch_counts stretches;
};

// How many rows differ.
tal_err_t count_groups(const key_rows& keys, int64_t* count);
// The same for keys that are numbers close together, which need no table; TAL_ERR_LIMIT for others.
tal_err_t count_close_groups(const key_rows& keys, int64_t* count);
// Equal rows are a group; groups are numbered in the order in which they first occur. Fills in `first`, which whoever asks
// whether all rows differ may not get where they do.
tal_err_t find_first_rows(const key_rows& keys, row_groups* out, bool* all_differ = nullptr);
// Fills in `first` and `group`.
tal_err_t group_rows(const key_rows& keys, row_groups* out);
// The same, and leaves a table in which so many rows will be looked up.
tal_err_t group_rows(const key_rows& keys, row_table* table, int64_t searches, row_groups* out);
// Groups in an order that their first rows have to be known for: `rank` is given those, and writes the number of each
// group. Fills in `first` and `group`; where the rows are only to be counted, `start` in its place.
using group_ranks = std::function<failure(const row_groups& found, uint32_t* rank)>;
failure group_rows_in_order(const key_rows& keys, const group_ranks& rank, bool only_count, row_groups* out);
tal_err_t find_starts(row_groups* groups); // fills in `start` from `group`, unless it is there
// Fills in `start` and `rows` from `group`.
tal_err_t collect_rows(row_groups* groups);
