// Covariances: the mean of the products of distances from two means. The steps are apart, so that they can be taken for
// all groups of rows at once, to the same bits.
#pragma once

#include <cmath>

#include "vec/vec.h"

// x as floats, null where the item of y beside it is; either may be an atom. What lies far from 0 is counted from one of
// the items, which changes no distance.
ref paired_items(tal_t* x, tal_t* y);

struct pair_of_means {
    double x, y;
    bool finite() const { return std::isfinite(x) && std::isfinite(y); }
    pair_of_means taken_off() const { return finite() ? *this : pair_of_means{0, 0}; } // the items
    double covariance(double mean_product, double known, bool sample) const {
        if (known <= sample) return NAN;
        const double of_all = finite() ? mean_product : mean_product - x * y;
        return sample ? of_all * (known / (known - 1)) : of_all;
    }
};
// The product for each row. `off` has what is taken off in its group, or in all rows without `group`.
ref products_of_distances(const tal_t* x, const tal_t* y, const pair_of_means* off, const uint32_t* group);
