// Aggregates as a report wants them, any number of them in as few passes over the rows as there can be.
#pragma once

#include <span>

#include "ops/groups/aggregate.h"

struct totals_by_key {
    std::vector<ref> keys, values;
    ref first; // by group: its first row, where that is asked for
};

// For the groups of these key columns, which come in ascending order, or over all rows without any. Not done where the
// engine cannot; then another way has to do it.
failure find_totals(std::span<tal_t* const> keys, std::span<const aggregate> totals, const row_set& rows,
                    const expression* computed, bool* done, totals_by_key* out, bool first_rows = true);

// Symbols, guids and texts have no sum; of times only durations have one, and none has a product.
bool is_refused(agg op, int8_t type);
