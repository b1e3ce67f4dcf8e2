// Which items are in the middle of a column when it is sorted.
#pragma once

#include <cstdint>

// The middle items, which may be one, as places among the numbers in ascending order. Nulls before them make these
// places smaller; below 0 lies a null.
struct middle_places {
    int64_t low, high;
    middle_places(int64_t numbers, int64_t nulls)
        : low((numbers + nulls - 1) / 2 - nulls), high((numbers + nulls) / 2 - nulls) {}
    bool is_null() const { return high < 0; }
    int64_t other() const { return low < 0 ? high : low; } // the mean of a null and a number is the number
};
