// Aggregates over stretches of a column that may overlap: what a window join computes.
#pragma once

#include "ops/groups/aggregate.h"
#include "ops/joins/join.h"

// Those that windows have: from `count` to `last`, the median and the deviations.
constexpr bool has_windows(agg op) { return op <= agg::last || (op >= agg::med && op <= agg::svar); }

// One value for each window over a column of numbers or times whose items are those of `windows.rows`; `count`
// looks at no column. Nulls are passed over. Without a value a sum is 0 and everything else a null.
ref total_windows(agg op, tal_t* column, const row_windows& windows);
