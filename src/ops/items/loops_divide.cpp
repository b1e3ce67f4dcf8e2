// Whole quotients, remainders and buckets, all rounded toward minus infinity. A divisor of 0 gives a
// null. One divisor for a whole vector is turned into a multiplication first.
#include <bit>

#include "ops/items/floor_by.h"
#include "ops/items/lanes.h"
#include "runtime/calendar.h"

// 1.15 in buckets of 0.01 begins one, though the quotient is a little below 115. With a width that is no whole number, one
// that is at most 4 units of its last place below a whole number counts as that.
double bucket_of(double x, double width) {
    const double quotient = x / width;
    const int64_t bits = std::bit_cast<int64_t>(quotient), units = quotient > 0 ? 4 : quotient < -1e-300 ? -4 : 0;
    const bool exact = (width == std::floor(width)) | !(std::abs(quotient) < 0x1p52);
    return std::floor(std::bit_cast<double>(exact ? bits : bits + units)) * width;
}

namespace {

// floor(x / by) for one positive `by`: with the high half of one product. For x below 0 it divides
// ~x, which is at least 0, and inverts the quotient, so no correction is needed.
template <class Item>
class floor_divider {
    using word = std::make_unsigned_t<Item>;
    using wide = std::conditional_t<sizeof(Item) == 8, unsigned __int128, uint64_t>;
    static constexpr int bits = sizeof(Item) * 8;
    word factor = 0;
    uint8_t shift = 0; // behind the high half

public:
    explicit floor_divider(Item by) {
        // 2^(bits-1+shift+1) / by rounded up fits the word, because x has one bit less than it.
        int log = bits - std::countl_zero(word(by - 1));
        shift = uint8_t(log - 1);
        factor = word(((wide(1) << (bits - 1 + log)) + by - 1) / wide(by));
    }
    Item operator()(Item x) const { // by 1 apart
        word sign = word(x >> (bits - 1));
        return Item(word(wide(word(x) ^ sign) * factor >> bits) >> shift ^ sign);
    }
};

template <class T>
typename T::item floor_quotient(typename T::item x, typename T::item y) { // y is not 0
    using item = typename T::item;
    if constexpr (T::is_float) return std::floor(x / y);
    else if (y == -1) return item(-std::make_unsigned_t<item>(x)); // the smallest integer has no opposite
    else return item(floor_div(x, y));
}

template <class F>
struct division {
    static constexpr bool compares = false;

    template <class T, bool>
    static typename T::item apply(typename T::item x, typename T::item y) {
        if (T::is_null(x) || T::is_null(y) || y == 0) return T::null();
        return F::template of<T>(x, y, floor_quotient<T>(x, y));
    }

    template <class T>
    static auto with_right(typename T::item y) requires(!T::is_float) {
        using item = typename T::item;
        struct by_one {
            item y;
            bool multiplies;
            floor_divider<item> divide;
            item operator()(item x) const {
                if (!multiplies) return apply<T, true>(x, y);
                return F::template of<T>(x, y, divide(x));
            }
        };
        return by_one{y, y > 1, floor_divider<item>(y > 1 ? y : 2)};
    }
};

struct quotient {
    template <class T>
    static typename T::item of(typename T::item, typename T::item, typename T::item q) {
        return q;
    }
};
struct bucket {
    template <class T>
    static typename T::item of(typename T::item x, typename T::item y, typename T::item q) {
        if constexpr (T::is_float) return typename T::item(bucket_of(x, y));
        else
            return
                typename T::item(std::make_unsigned_t<typename T::item>(q) * std::make_unsigned_t<typename T::item>(y));
    }
};
struct rest {
    template <class T>
    static typename T::item of(typename T::item x, typename T::item y, typename T::item q) {
        if constexpr (T::is_float) return x - y * q;
        else
            return typename T::item(std::make_unsigned_t<typename T::item>(x) -
                                    std::make_unsigned_t<typename T::item>(bucket::of<T>(x, y, q)));
    }
};

template <class F, bool Nulls>
FOR_EACH_PROCESSOR bool divide_longs(void* out, const void* a, const void* b, int64_t n) {
    using T = type_row<TAL_I64>;
    auto* r = static_cast<int64_t*>(out);
    auto* x = static_cast<const int64_t*>(a);
    const int64_t y = *static_cast<const int64_t*>(b);
    uint64_t beyond = y < 2 || y > floor_by::most_divisor;
    for (int64_t i = 0; i < n && y < floor_by::any_item; ++i)
        beyond |= Nulls && T::is_null(x[i]) ? 0 : uint64_t(x[i] ^ x[i] >> 63) / floor_by::most_quotient;
    if (beyond) return span_loop<division<F>, T, atom_right, Nulls>(out, a, b, n);
    const floor_by divide(y);
    uint64_t nulls = 0;
    INDEPENDENT_ITEMS
    for (int64_t i = 0; i < n; ++i) {
        const int64_t made = F::template of<T>(x[i], y, divide(x[i]));
        r[i] = Nulls && T::is_null(x[i]) ? T::null() : made;
        nulls |= T::is_null(r[i]);
    }
    return nulls != 0;
}

template <class F>
span_fn choose(int8_t lane, sides s, bool nulls) {
    if (lane == TAL_I64 && s == atom_right) return nulls ? divide_longs<F, true> : divide_longs<F, false>;
    switch (lane) {
    case TAL_I32: return choose_loop<division<F>, type_row<TAL_I32>>(s, nulls);
    case TAL_I64: return choose_loop<division<F>, type_row<TAL_I64>>(s, nulls);
    default: return choose_sides<division<F>, type_row<TAL_F64>, true>(s);
    }
}

} // namespace

span_fn divide_loop(tal_op op, int8_t lane, sides s, bool nulls) {
    switch (op) {
    case tal_op::idiv: return choose<quotient>(lane, s, nulls);
    case tal_op::mod: return choose<rest>(lane, s, nulls);
    case tal_op::xbar: return choose<bucket>(lane, s, nulls);
    default: return nullptr;
    }
}
