// Values of one type as another: numbers, chars, dates and times, atoms and whole vectors.
#pragma once

#include "ops/items/lanes.h"
#include "vec/vec.h"

enum class cast_rule : uint8_t {
    cut,     // floats toward zero, a null when out of range; integers keep their low bits
    nearest, // q's: floats to the nearest integer, even on a tie; what is out of range becomes an infinity
};

// x as a vector or atom of `type` (a vector's code). "type" when the two have nothing in common.
// Dates and times change their unit; between times and numbers the stored count passes.
ref cast_items(int8_t type, const tal_t* x, cast_rule rule = cast_rule::nearest);
