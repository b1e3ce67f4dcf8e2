// + - * and the division that answers floats. Integers wrap; a null on either side gives a null.
#include "ops/items/lanes.h"

namespace {

template <class F>
struct arithmetic {
    static constexpr bool compares = false, keeps_nulls = true;

    template <class T, bool Nulls>
    static typename T::item apply(typename T::item x, typename T::item y) {
        using item = typename T::item;
        if constexpr (T::is_float) {
            return F::of(x, y); // a NaN goes through by itself
        } else {
            // At least as wide as an int: two small unsigned items would meet as signed ints.
            using wide = std::conditional_t<sizeof(item) < 4, uint32_t, std::make_unsigned_t<item>>;
            item v = item(F::of(wide(x), wide(y)));
            if constexpr (Nulls) { // two choices one after the other are vectorised, one of both is not
                v = T::is_null(x) ? T::null() : v;
                v = T::is_null(y) ? T::null() : v;
            }
            return v;
        }
    }
};

struct plus {
    template <class V>
    static V of(V x, V y) {
        return x + y;
    }
};
struct minus {
    template <class V>
    static V of(V x, V y) {
        return x - y;
    }
};
struct times {
    template <class V>
    static V of(V x, V y) {
        return x * y;
    }
};
struct over {
    template <class V>
    static V of(V x, V y) {
        return x / y;
    }
};

template <class F>
span_fn choose_real(sides s, bool nulls) {
    return nulls ? choose_real_sides<arithmetic<F>, true>(s) : choose_real_sides<arithmetic<F>, false>(s);
}

template <class F>
span_fn choose(int8_t lane, sides s, bool nulls) {
    switch (lane) {
    case TAL_U8: return choose_sides<arithmetic<F>, type_row<TAL_U8>, false>(s);
    case TAL_I32: return choose_loop<arithmetic<F>, type_row<TAL_I32>>(s, nulls);
    case TAL_I64: return choose_loop<arithmetic<F>, type_row<TAL_I64>>(s, nulls);
    case TAL_F32: return choose_sides<arithmetic<F>, type_row<TAL_F32>, false>(s);
    default: return choose_real<F>(s, nulls);
    }
}

} // namespace

span_fn add_loop(tal_op op, int8_t lane, sides s, bool nulls) {
    switch (op) {
    case tal_op::add: return choose<plus>(lane, s, nulls);
    case tal_op::sub: return choose<minus>(lane, s, nulls);
    case tal_op::mul: return choose<times>(lane, s, nulls);
    case tal_op::div: return choose_real<over>(s, nulls);
    default: return nullptr;
    }
}
