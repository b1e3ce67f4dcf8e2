// Aggregates that look at all values of a group, such as medians: their columns are read group after group.
#pragma once

#include <map>

#include "ops/groups/aggregate_inputs.h"
#include "ops/groups/moments_by_group.h"

struct known_moments {
    std::map<std::pair<const tal_t*, const tal_t*>, std::vector<moments>> pairs; // of columns, by those
    moment_chunks chunks;
};

// A column for each of some aggregates, which are `wanted` beside others; `made` has room for them, and may have some
// already.
failure find_group_values(std::span<const aggregate> some, std::span<const aggregate> wanted,
                          const aggregate_source& source, const row_set& rows, const row_groups& numbers,
                          null_rule nulls, known_moments* known, std::optional<ref>* made);
