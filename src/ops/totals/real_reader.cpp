/*
 * Tells whether any float reaches 2^53 in size.
 */
#include "ops/totals/real_reader.h"

#include "ops/items/lanes.h"

FOR_EACH_PROCESSOR bool beyond_floats(const double* x, int64_t n) {
    int64_t beyond = 0;
    // 2^53 itself counts, since the long 2^53 + 1 rounds to it; NaN does not.
    for (int64_t i = 0; i < n; ++i) beyond += std::fabs(x[i]) >= 0x1p53;
    return beyond != 0;
}
