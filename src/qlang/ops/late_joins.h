// Answers of joins that would not fit into memory: the columns are there, but their items are only made when something reads
// them. So they can be counted, summed, grouped, filtered and stored.
#pragma once

#include <vector>

#include "ops/joins/join.h"

// A join that gives each left row one partner at most: the first right row with its keys.
struct q_large_join {
    tal_t *x, *y;                     // the right one without its keys
    const std::vector<int64_t>& keys; // names of columns that both have
    bool inner;                       // only left rows that have a partner
    int32_t missing = -1;             // the right row of those that have none; -1 gives nulls

    // Whether it is so large, and all of its columns can be made late. So many bytes are needed for each row beside the answer.
    bool is_too_large(int64_t beside = 0) const;
    ref answer(const join_keys& columns) const;
};
