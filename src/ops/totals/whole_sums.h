// Sums of narrow whole numbers and of their products are exact: they tell the same moments whatever the order of the rows.
#pragma once

#include <algorithm>
#include <cmath>

#include "ops/totals/moments.h"
#include "vec/types.h"

inline constexpr bool has_exact_products(int8_t vector_type) {
    return vector_type == TAL_B8 || vector_type == TAL_U8 || vector_type == TAL_I16 || vector_type == TAL_I32;
}

// Of pairs; a single column is paired with itself.
struct whole_sums {
    __extension__ using wide = __int128;
    wide n = 0, x = 0, y = 0, xx = 0, yy = 0, xy = 0;

    void merge(const whole_sums& other) {
        n += other.n, x += other.x, y += other.y, xx += other.xx, yy += other.yy, xy += other.xy;
    }
    moments total() const {
        if (n == 0) return {};
        const double count = double(n);
        return {count,
                double(x) / count,
                double(y) / count,
                double(n * xx - x * x) / count,
                double(n * yy - y * y) / count,
                double(n * xy - x * y) / count};
    }
};
