// Groups and totals as steps of a plan.
#pragma once

#include "lang/query/steps.h"

// An output that is an aggregate of the engine: (sum price), (top price 3), (count (distinct sym)).
struct engine_total {
    agg op;
    tal_t* arguments[2] = {}; // borrowed
    int64_t k = 1;
};
bool as_total(tal_t* form, engine_total* out);

// A table with a row for each group, in the order of their first rows: the keys, which are returned, and the outputs. Without
// `by` all rows are one group; `out` is refused then where an output is no total.
struct grouped_query {
    int step = plan::refused;
    std::vector<int64_t> names; // of its columns
    size_t keys = 0;            // that come first
};
failure describe_groups(const talric_query& query, query_steps& rows, grouped_query* out);
