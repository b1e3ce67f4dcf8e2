// Aggregates over stretches of a column that may overlap: what a window join computes.
#pragma once

#include "ops/joins/join.h"

enum class window_total : uint8_t { count, sum, prd, min, max, first, last, avg, var, dev, svar, sdev };

// One value for each window over a column of numbers or times whose items are those of `windows.rows`; `count`
// looks at no column. Nulls are passed over. Without a value a sum is 0 and everything else a null.
ref total_windows(window_total what, tal_t* column, const row_windows& windows);
