// Moments of each of a few large groups, whose rows are measured as they come: nothing is laid out in memory.
#pragma once

#include <vector>

#include "ops/keys/row_groups.h"
#include "ops/totals/moments.h"

// Whether so many groups are few and large enough.
bool measures_by_group(int64_t rows, int64_t groups);
// By the number that each row has of its group; y may be null. Empty when it was interrupted or had no memory.
std::vector<moments> moments_by_group(const tal_t* x, const tal_t* y, const row_groups& numbers);
