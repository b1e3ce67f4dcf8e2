// The lesser and the greater of two items, and filling the nulls of one side from the other.
// Exact: tolerance has no part in it. Of two equal items the right one is taken.
#include "ops/items/lanes.h"

namespace {

template <bool Least>
struct extreme {
    static constexpr bool compares = false;
    template <class T, bool>
    static typename T::item apply(typename T::item x, typename T::item y) {
        const typename T::item low = Least ? x : y, high = Least ? y : x; // where x is the answer
        typename T::item v = is_below<T>(low, high) ? x : y;
        if constexpr (T::is_float) v = low != low ? x : v;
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
    return op == tal_op::min2   ? choose<extreme<true>>(lane, s)
           : op == tal_op::max2 ? choose<extreme<false>>(lane, s)
                                : choose<filled>(lane, s);
}
