// Lists and tables as sets of items and rows.
#pragma once

#include <vector>

#include "mem/ref.h"

// Whether there is memory for one row of the table for each different row of these columns, but for so many others; as far as
// a short look can tell.
bool q_has_room_for_different(const tal_t* table, const std::vector<tal_t*>& columns, int64_t others = 0);

ref q_distinct(tal_t* x);
ref q_except(tal_t* x, tal_t* y);
ref q_union(tal_t* x, tal_t* y);
ref q_inter(tal_t* x, tal_t* y);
ref q_cross(tal_t* x, tal_t* y);
