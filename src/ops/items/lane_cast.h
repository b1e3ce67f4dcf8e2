#pragma once

#include "ops/items/lanes.h"

// Chars are bytes here. TAL_B8 as a target gives 0 or 1. Null where nothing has to change.
convert_fn lane_cast(int8_t to, int8_t from, bool nearest);
