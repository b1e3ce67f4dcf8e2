// The rows that come first in each group when a column is sorted, without sorting it.
#pragma once

#include <vector>

#include "ops/keys/row_groups.h"

struct leading_rows {
    static constexpr int64_t most = 64; // of each group, that are kept in order one by one
    int64_t count = 1;                  // of each group
    bool descending = false, nulls_first = true;

    // Whether their negatives have the same order from the greatest item on, with the nulls where they were.
    static bool negative_turns(const tal_t* column) {
        return tal_is_vector(column) && (column->type == TAL_I64 || column->type == TAL_I32 ||
                                         column->type == TAL_I16 || column->type == TAL_F64 || column->type == TAL_F32);
    }
    // Whether so many are few enough to be kept for each group.
    bool are_few(int64_t rows, int64_t groups) const { return count <= most && groups * count <= rows / 4; }
    // `count` places for each group, -1 behind its last row. Of equal items the earlier stands first. The groups need no
    // more than their `group`.
    tal_err_t find(tal_t* column, const row_groups& groups, buffer<int64_t>* rows) const;
    // Those of all groups of these keys, ascending. Null where they are not few, or such columns are not known.
    ref rows(tal_t* column, const std::vector<tal_t*>& keys) const;
};

// The first rows of each group as they lie, or the last, in the same way. The groups need their `start`.
tal_err_t find_ends(const row_groups& groups, int64_t count, bool last, buffer<int64_t>* rows);

// What a column has in such rows: a list of vectors.
struct few_rows_of_groups {
    int64_t count;         // of each group
    bool repeated = false; // begins again in groups that have fewer rows
    bool last = false;     // so that their last one stands at the end
};
ref lists_of_rows(tal_t* column, const row_groups& groups, const buffer<int64_t>& rows,
                  const few_rows_of_groups& wanted);
