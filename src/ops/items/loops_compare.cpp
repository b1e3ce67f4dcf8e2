// = and < and their opposites; > and <= are < and >= with the sides exchanged.
// A null equals a null and lies below everything else.
#include "ops/items/compare.h"
#include "ops/items/lanes.h"

namespace {

struct equal {
    static constexpr bool compares = true;

    // Nulls is fixed when the loop is compiled: without nulls the NaN half folds to false and one
    // comparison remains.
    template <class T, bool Nulls>
    static uint8_t apply(typename T::item x, typename T::item y) {
        if constexpr (std::is_same_v<typename T::item, double>) {
            // A NaN is unequal even to itself, so two nulls need their own term. Single | and &
            // leave no branch in the loop.
            return bool(tolerant_equal(x, y) | (Nulls && (x != x) & (y != y)));
        } else if constexpr (T::is_float) {
            return bool((x == y) | (Nulls && (x != x) & (y != y)));
        } else {
            return x == y;
        }
    }
};

struct less {
    static constexpr bool compares = true;

    template <class T, bool Nulls>
    static uint8_t apply(typename T::item x, typename T::item y) {
        if constexpr (std::is_same_v<typename T::item, double>) {
            // True for a null on the left only against a y that is no null, so null < null stays
            // false.
            return bool(tolerant_less(x, y) | (Nulls && (x != x) & (y == y)));
        } else if constexpr (T::is_float) {
            return bool((x < y) | (Nulls && (x != x) & (y == y)));
        } else {
            return is_below<T>(x, y);
        }
    }
};

template <class Op>
struct opposite {
    static constexpr bool compares = true;
    template <class T, bool Nulls>
    static uint8_t apply(typename T::item x, typename T::item y) {
        // Works because apply answers exactly 0 or 1. As the opposite of less, null >= null gives
        // 1.
        return Op::template apply<T, Nulls>(x, y) ^ 1;
    }
};

template <class Op>
span_fn choose(int8_t lane, sides s, bool nulls) {
    return with_lane(lane, [&]<class T>(type_tag<T>) {
        // Integer nulls are ordinary values to == and is_below, so those loops need no variant for
        // nulls.
        if constexpr (std::is_same_v<T, type_row<TAL_F64>>)
            return nulls ? choose_real_sides<Op, true>(s) : choose_real_sides<Op, false>(s);
        else if constexpr (T::is_float) return choose_loop<Op, T>(s, nulls);
        else return choose_sides<Op, T, false>(s);
    });
}

} // namespace

span_fn compare_loop(tal_op op, int8_t lane, sides s, bool nulls) {
    switch (op) {
    case tal_op::eq: return choose<equal>(lane, s, nulls);
    case tal_op::ne: return choose<opposite<equal>>(lane, s, nulls);
    case tal_op::lt: return choose<less>(lane, s, nulls);
    // Whatever is not eq, ne or lt is computed as >=, so gt and le must arrive already exchanged
    // into lt and ge.
    default: return choose<opposite<less>>(lane, s, nulls);
    }
}
