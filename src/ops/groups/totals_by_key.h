// Aggregates as a report wants them, any number of them in as few passes over the rows as there can be.
#pragma once

#include <span>

#include "ops/groups/aggregate.h"

struct totals_by_key {
    std::vector<ref> keys, values;
    int64_t count() const { return (keys.empty() ? values : keys)[0]->len; }
};

// For the groups of these key columns, or over all rows without any. Not done where the engine cannot; then another way
// has to do it. `scan` as in `aggregate_by`.
failure find_totals(std::span<tal_t* const> keys, std::span<const aggregate> totals, const row_set& rows,
                    const expression* computed, bool* done, totals_by_key* out, group_order order = group_order::rows,
                    row_scan* scan = nullptr);

// Symbols, guids and texts have no sum; of times only durations have one, and none has a product.
bool is_refused(agg op, int8_t type);
