// The lesser and the greater of two items, and filling the nulls of one side from the other.
// Exact: tolerance has no part in it. Of two equal items the right one is taken.
#include "ops/items/lanes.h"

namespace {

template <class T>
bool below(typename T::item x, typename T::item y) {
    if constexpr (T::cls == type_class::character) return (y != ' ') & ((x == ' ') | (x < y));
    else return x < y; // the null is the smallest integer
}

struct lesser {
    static constexpr bool compares = false;
    template <class T, bool>
    static typename T::item apply(typename T::item x, typename T::item y) {
        typename T::item v = below<T>(x, y) ? x : y;
        if constexpr (T::is_float) v = x != x ? x : v;
        return v;
    }
};
struct greater {
    static constexpr bool compares = false;
    template <class T, bool>
    static typename T::item apply(typename T::item x, typename T::item y) {
        typename T::item v = below<T>(y, x) ? x : y;
        if constexpr (T::is_float) v = y != y ? x : v;
        return v;
    }
};
struct filled {
    static constexpr bool compares = false;
    template <class T, bool>
    static typename T::item apply(typename T::item x, typename T::item y) {
        bool blank = T::cls == type_class::character && y == T::null();
        return blank || T::is_null(y) ? x : y;
    }
};

template <class Op>
span_fn choose(int8_t lane, sides s) {
    return with_lane(lane, [&]<class T>(type_tag<T>) { return choose_sides<Op, T, true>(s); });
}

} // namespace

span_fn choice_loop(tal_op op, int8_t lane, sides s) {
    return op == tal_op::min2   ? choose<lesser>(lane, s)
           : op == tal_op::max2 ? choose<greater>(lane, s)
                                : choose<filled>(lane, s);
}
