// What the states of groups come to: the results of aggregates that rows are folded into.
#pragma once

#include "ops/groups/aggregate_inputs.h"
#include "ops/groups/grouping.h"
#include "ops/groups/linear_sums.h"

struct group_states {
    const fold_plan& plan;
    const found_groups& groups;
    const aggregate_source& source;
    const linear_sums& linear;
    null_rule nulls;
};
ref result_column(const aggregate& wanted, const group_states& states, const row_set& rows); // an item for each group
