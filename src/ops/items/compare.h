// Equality of floats up to rounding: two numbers are the same when they differ by at most 2^-43 of the
// larger one. An infinity equals only itself, a NaN nothing.
#pragma once

#include <cmath>
#include <limits>

#include "ops/items/result_type.h"

// What two numbers may differ by, the larger one without its sign given. Finite also for an infinity, so
// that nothing is close to one.
inline double tolerance(double larger) {
    constexpr double most = std::numeric_limits<double>::max() * 0x1p-43;
    double t = larger * 0x1p-43;
    return t < most ? t : most;
}
inline bool tolerant_equal(double x, double y) {
    double a = std::fabs(x), b = std::fabs(y);
    return (x == y) | (std::fabs(x - y) <= tolerance(a > b ? a : b));
}
// Where x is below y and both have one sign, the larger one is y or -x.
inline bool tolerant_less(double x, double y) { return y - x > tolerance(y > -x ? y : -x); }

// Comparisons of symbols by their texts and of guids by their bytes; vectors of equal length or atoms.
ref compare_symbols(tal_op op, const tal_t* x, const tal_t* y);
ref compare_guids(tal_op op, const tal_t* x, const tal_t* y);
ref compare_strings(tal_op op, const tal_t* x, const tal_t* y); // the engine's, byte by byte
int sym_order(int64_t a, int64_t b);                            // below 0, 0 or above
int guid_order(const guid_t& a, const guid_t& b);
