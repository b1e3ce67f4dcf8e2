// Groups of the rows in force, and the values of forms in each of them.
#pragma once

#include "lang/query/query.h"
#include "ops/groups/aggregate.h"
#include "ops/keys/row_groups.h"

// An output that is an aggregate of the engine: (sum price), (top price 3), (count (distinct sym)).
struct engine_total {
    agg op;
    tal_t* arguments[2] = {}; // borrowed
    int64_t k = 1;
};
bool as_total(tal_t* form, engine_total* out);

// Many of them in one pass over the rows, for the groups of these key columns, or over all rows without any. `column`
// answers an argument's column. Nothing where the engine cannot; then another way has to do it.
struct totals_by_key {
    std::vector<ref> keys, values;
    ref first; // by group: its first row
};
failure find_totals(const talric_query& query, const std::vector<engine_total>& totals, const std::vector<tal_t*>& keys,
                    const std::vector<ref>& columns, const row_set& rows, bool* done, totals_by_key* out);

struct grouped_values {
    std::vector<int64_t> names; // of the key columns
    std::vector<ref> keys;      // their values, by group
    std::vector<ref> values;    // of each output
    ref first;                  // by group: where its first row is. Absent when groups come in that order.
    ref number;                 // by row in force: its group. Only where it was asked for.
    int64_t count = 0;
};
// Groups as the query's `by` says. Without outputs, `first` names the rows that stand for their groups.
failure group_values(const talric_query& query, query_rows& rows, bool with_numbers, grouped_values* out);
