// Totals along a vector: up to each item, and over the window that ends there.
#pragma once

#include "vec/vec.h"

enum class running_total : uint8_t { sum, product, maximum, minimum, average };
enum class moving_total : uint8_t { sum, maximum, minimum, count, average, deviation };

// Nulls are skipped. Vectors of numbers, for extremes also of bytes and chars.
ref running_totals(running_total what, tal_t* x);

// Over the last `window` items; the first windows are shorter. The cost does not depend on the window.
// Nulls are skipped, but one null makes a minimum null. Also for dates and times.
ref moving_totals(moving_total what, int64_t window, tal_t* x);

ref ratios_of_items(tal_t* x);         // each item by the one before
ref decaying(double weight, tal_t* x); // weight parts of each item, the rest of the answer before
