// The loops of casts between numbers: what becomes of nulls, infinities and what does not fit.
#include "ops/items/lane_cast.h"

namespace {

// Shares its item with the byte row, so only the type tells them apart. It has no is_float, hence
// cast_one must test for it first.
struct truth { // a byte that is 0 or 1
    using item = uint8_t;
};

template <class T, class A, bool Nearest>
typename T::item cast_one(typename A::item x) {
    using item = typename T::item;
    constexpr bool narrower = sizeof(item) < sizeof(typename A::item);
    if constexpr (std::is_same_v<T, truth>) {
        // A null or a NaN is not zero and so gives 1.
        return x != 0;
    } else if constexpr (T::is_float) {
        return lane_item<T, A>(x);
    } else if constexpr (A::is_float) {
        if constexpr (sizeof(item) == 1) {
            // By way of a long, whose low byte is kept: 300.0 gives 44.
            return item(float_to_int<type_row<TAL_I64>>(Nearest ? std::rint(x) : std::trunc(x)));
        } else if constexpr (Nearest) {
            constexpr item most = T::infinity();
            double r = std::rint(double(x));
            // Only what lies strictly between the infinities reaches item(r). As an int 3e9
            // becomes the infinity here, but a null where Nearest is false.
            return r != r ? T::null() : r >= double(most) ? most : r <= -double(most) ? item(-most) : item(r);
        } else {
            return float_to_int<T>(x);
        }
    } else if constexpr (!A::has_null) {
        return item(x);
    } else if constexpr (sizeof(item) == 1) {
        // Only a long can reach 2^31; below that the low byte stays, so 300 gives 44.
        return Nearest && x >= int64_t{1} << 31 ? 0xff : item(x);
    } else {
        if (A::is_null(x)) return T::null();
        // An infinity is carried over only into a narrower item; a wider one takes it as a plain
        // number.
        if (Nearest && narrower && x == A::infinity()) return T::infinity();
        if (Nearest && narrower && x == -A::infinity()) return item(-T::infinity());
        return item(x);
    }
}

template <class T, class A>
convert_fn choose(bool nearest) {
    return nearest ? loop_of<cast_one<T, A, true>> : loop_of<cast_one<T, A, false>>;
}

} // namespace

convert_fn lane_cast(int8_t to, int8_t from, bool nearest) {
    if (to == from) return nullptr;
    return with_lane(from, [&]<class A>(type_tag<A>) -> convert_fn {
        // This must come before with_lane(to), which has no case for TAL_B8 and would take it for
        // longs.
        if (to == TAL_B8) return choose<truth, A>(false);
        return with_lane(to, [&]<class T>(type_tag<T>) -> convert_fn {
            if constexpr (A::cls == type_class::character || T::cls == type_class::character) return nullptr;
            else return choose<T, A>(nearest);
        });
    });
}
