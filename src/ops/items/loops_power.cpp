// Powers and logarithms to a base. The null goes through as the NaN that it is.
#include <cmath>

#include "ops/items/lanes.h"

namespace {

template <class F>
struct real_function {
    static constexpr bool compares = false;
    template <class T, bool>
    static double apply(double x, double y) {
        // Nulls are tested before the call because std::pow answers 1 for pow(1, NaN) and pow(NaN,
        // 0).
        double v = x == x && y == y ? F::of(x, y) : T::null();
        // A NaN made by the function itself, as by pow(-8, 0.5), becomes the one null pattern.
        return v == v ? v : T::null();
    }
};
struct power {
    static double of(double x, double y) {
        if (y == 2) return x * x;
        // std::pow(-2, infinity) would be infinity; here it is a null.
        return x < 0 && std::isinf(y) ? type_row<TAL_F64>::null() : std::pow(x, y);
    }
};
struct logarithm {
    // The base is the left side: of(2, 8) is 3.
    static double of(double base, double y) { return std::log(y) / std::log(base); }
};

} // namespace

span_fn power_loop(tal_op op, sides s) {
    using real = type_row<TAL_F64>;
    return op == tal_op::xexp ? choose_sides<real_function<power>, real, true>(s)
                              : choose_sides<real_function<logarithm>, real, true>(s);
}
