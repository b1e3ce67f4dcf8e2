// Longs near 0, and floats with few digits, need only half of their bytes: copies of such a column take half the memory.
#pragma once

#include <atomic>
#include <optional>

#include "ops/rows/pieces.h"

class half_items {
public:
    // The column with items of 4 bytes, read in blocks as long as this is there; null where some that were looked at need
    // more.
    tal_t* open(const tal_t* column);
    bool lost() const { return odd; } // an item that was read needs more: what was copied is not to be used

    static bool keeps(const double* x, int64_t n, float* to); // false when one of them needs more

private:
    const tal_t* whole = nullptr;
    std::optional<column_in_pieces> column;
    std::atomic<bool> odd = false;
};
