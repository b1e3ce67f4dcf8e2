// Which items are in the middle of a column when it is sorted.
#pragma once

#include <cstdint>
#include <optional>

#include "mem/ref.h"

// The middle items, which may be one, as places among the numbers in ascending order. Nulls before them make these
// places smaller; below 0 lies a null.
struct middle_places {
    int64_t low, high;
    middle_places(int64_t numbers, int64_t nulls)
        : low((numbers + nulls - 1) / 2 - nulls), high((numbers + nulls) / 2 - nulls) {}
    static middle_places at(int64_t place) { // that one alone
        middle_places one(1, 0);
        one.low = one.high = place;
        return one;
    }
    bool is_null() const { return high < 0; }
    int64_t other() const { return low < 0 ? high : low; } // the mean of a null and a number is the number
};

// Of a vector of numbers or times. `nulls_count`: they are the smallest items, and not left out.
ref median(const tal_t* x, bool nulls_count);
// The item that stands at a place when such a vector is sorted; nothing where only sorting can tell.
std::optional<ref> item_in_order(const tal_t* x, int64_t place);
