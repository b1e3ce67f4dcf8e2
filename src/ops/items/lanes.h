// The loops under every element-wise operation, for use inside src/ops. A lane is the type of items
// that an operation computes on: many types share one (dates, minutes and ints are all I32). What has
// another type is brought into the lane a block at a time, so no column is ever widened as a whole.
#pragma once

#include "ops/items/result_type.h"

// The loops may read and write the same items, but never another position's.
#ifdef __clang__
#define INDEPENDENT_ITEMS // it would complain of every loop that gains nothing
#else
#define INDEPENDENT_ITEMS _Pragma("GCC ivdep")
#endif

// Compiled for three generations of processors; the program takes the fitting one when it starts.
#if defined(__x86_64__) && !defined(__clang__)
#define FOR_EACH_PROCESSOR __attribute__((target_clones("arch=x86-64-v4", "arch=x86-64-v3", "default")))
#else
#define FOR_EACH_PROCESSOR
#endif

constexpr int8_t lane_of(int8_t code) {
    switch (code) {
    case TAL_B8:
    case TAL_U8: return TAL_U8;
    case TAL_CHARV: return TAL_CHARV;
    case TAL_I16: return TAL_I16;
    case TAL_F32: return TAL_F32;
    case TAL_F64:
    case TAL_DATETIME: return TAL_F64;
    case TAL_I64:
    case TAL_TIMESTAMP:
    case TAL_TIMESPAN:
    case TAL_SYM: return TAL_I64;
    case TAL_GUID: return TAL_GUID;
    default: return TAL_I32;
    }
}

// Calls f with the row of a lane; chars are a lane of their own because a blank is their null.
template <class F>
auto with_lane(int8_t lane, F&& f) {
    switch (lane) {
    case TAL_U8: return f(type_tag<type_row<TAL_U8>>{});
    case TAL_CHARV: return f(type_tag<type_row<TAL_CHARV>>{});
    case TAL_I16: return f(type_tag<type_row<TAL_I16>>{});
    case TAL_I32: return f(type_tag<type_row<TAL_I32>>{});
    case TAL_F32: return f(type_tag<type_row<TAL_F32>>{});
    case TAL_F64: return f(type_tag<type_row<TAL_F64>>{});
    default: return f(type_tag<type_row<TAL_I64>>{});
    }
}

// What numbers are computed from: a char counts as its code.
constexpr bool is_number_or_char(int8_t vector_type) {
    return vector_type == TAL_B8 || (vector_type >= TAL_U8 && vector_type <= TAL_CHARV);
}

// Where a search for the least or the greatest item begins: no item but a null is beyond it.
template <class T, bool Least>
constexpr typename T::item extreme_start() {
    using limits = std::numeric_limits<typename T::item>;
    if constexpr (T::is_float) return Least ? limits::infinity() : -limits::infinity();
    else if constexpr (Least) return limits::max();
    else return T::has_null ? -limits::max() : 0;
}

// An integer as wide as an item, to gather "was there a null" without leaving the item's width.
template <class T>
using lane_mask =
    std::conditional_t<sizeof(typename T::item) == 8, uint64_t,
                       std::conditional_t<sizeof(typename T::item) == 4, uint32_t,
                                          std::conditional_t<sizeof(typename T::item) == 2, uint16_t, uint8_t>>>;

// Toward zero; the null outside T's range and for a NaN.
template <class T>
typename T::item float_to_int(double x) {
    using item = typename T::item;
    constexpr double limit = sizeof(item) == 8 ? 0x1p63 : sizeof(item) == 4 ? 0x1p31 : 0x1p15;
    return x >= -limit && x < limit ? item(x) : T::null();
}

// One item from lane A to lane T. Nulls stay nulls, integers keep their low bits.
template <class T, class A>
typename T::item lane_item(typename A::item x) {
    using item = typename T::item;
    constexpr bool blank_is_null = A::cls == type_class::character && T::has_null;
    if constexpr (T::is_float) {
        if constexpr (A::is_float) return item(x);
        else return A::is_null(x) || (blank_is_null && x == ' ') ? T::null() : item(x);
    } else if constexpr (A::is_float) {
        return item(x >= -0x1p63 && x < 0x1p63 ? item(int64_t(x)) : T::null());
    } else {
        return A::is_null(x) || (blank_is_null && x == ' ') ? T::null() : item(x);
    }
}

using convert_fn = void (*)(void* out, const void* in, int64_t n);

// The one loop over one operand: F makes an item of an item. `out` may be `in` where both are as wide.
template <class R, class X, R (*F)(X)>
FOR_EACH_PROCESSOR void item_loop(void* out, const void* in, int64_t n) {
    auto* r = static_cast<R*>(out);
    auto* x = static_cast<const X*>(in);
    INDEPENDENT_ITEMS
    for (int64_t i = 0; i < n; ++i) r[i] = F(x[i]);
}
template <auto F>
inline constexpr convert_fn loop_of = []<class R, class X>(R (*)(X)) -> convert_fn { return item_loop<R, X, F>; }(F);

convert_fn lane_convert(int8_t to, int8_t from); // null where nothing has to change
convert_fn months_to_days(int8_t to);            // months to the first day of each
// Timestamps (I64) or datetimes (F64) to the time of day in a unit: longs for nanoseconds, else ints.
convert_fn clock_time(int8_t from, int64_t unit);
// Dates and times that were infinite before a conversion are so behind it: `in` is what it read.
convert_fn keep_infinities(int8_t to, int8_t from);
bool lane_has_null(int8_t lane, const void* items, int64_t n);

// Exactly, with the null below everything else.
template <class T>
bool is_below(typename T::item x, typename T::item y) {
    if constexpr (T::cls == type_class::character) return (y != ' ') & ((x == ' ') | (x < y));
    else return x < y; // the null is the smallest integer; a NaN is left to the caller
}

// Which sides are one item that stands at every position. The latter four are for loops over floats: a vector of longs
// beside a vector or an atom of floats, read without being converted first.
enum sides : uint8_t { two_vectors, atom_right, atom_left, longs_left, longs_right, longs_atom, atom_longs };

// Answers whether a null was written.
using span_fn = bool (*)(void* out, const void* a, const void* b, int64_t n);

// The one loop over two operands. Op::apply<T, Nulls>(x, y) answers an item of T, or a byte where
// Op::compares. Where floats are expected to have nulls and Op::keeps_nulls, nobody looks for them: the answer is true.
// An Op that gains from knowing its right side once offers Op::with_right<T>(y).
template <class Op, class T, sides Sides, bool Nulls>
FOR_EACH_PROCESSOR bool span_loop(void* out, const void* a, const void* b, int64_t n) {
    using item = typename T::item;
    using result = std::conditional_t<Op::compares, uint8_t, item>;
    auto* r = static_cast<result*>(out);
    constexpr bool one_x = Sides == atom_left || Sides == atom_longs,
                   one_y = Sides == atom_right || Sides == longs_atom;
    using longs = type_row<TAL_I64>;
    using left = std::conditional_t<Sides == longs_left || Sides == longs_atom, longs, T>;
    using right = std::conditional_t<Sides == longs_right || Sides == atom_longs, longs, T>;
    auto* x = static_cast<const typename left::item*>(a);
    auto* y = static_cast<const typename right::item*>(b);
    const item x0 = one_x ? item(*x) : item{}, y0 = one_y ? item(*y) : item{};
    auto read = []<class From>(type_tag<From>, typename From::item v) {
        if constexpr (std::is_same_v<From, T>) return v;
        else return lane_item<T, From>(v);
    };
    constexpr bool are_there = T::is_float && Nulls && requires { Op::keeps_nulls; };
    lane_mask<T> nulls = are_there;
    auto note = [&](result v) {
        if constexpr (!Op::compares && T::has_null && !are_there) nulls |= lane_mask<T>(T::is_null(v));
        return v;
    };
    if constexpr (Sides == atom_right && requires { Op::template with_right<T>(y0); }) {
        const auto op = Op::template with_right<T>(y0);
        INDEPENDENT_ITEMS
        for (int64_t i = 0; i < n; ++i) r[i] = note(Nulls && T::is_null(x[i]) ? T::null() : op(x[i]));
    } else {
        INDEPENDENT_ITEMS
        for (int64_t i = 0; i < n; ++i) {
            r[i] = note(Op::template apply<T, Nulls>(one_x ? x0 : read(type_tag<left>{}, x[i]),
                                                     one_y ? y0 : read(type_tag<right>{}, y[i])));
        }
    }
    return nulls != 0;
}

template <class Op, class T, bool Nulls>
span_fn choose_sides(sides s) {
    if (s == two_vectors) return span_loop<Op, T, two_vectors, Nulls>;
    return s == atom_right ? span_loop<Op, T, atom_right, Nulls> : span_loop<Op, T, atom_left, Nulls>;
}
// With longs beside floats.
template <class Op, bool Nulls>
span_fn choose_real_sides(sides s) {
    using real = type_row<TAL_F64>;
    switch (s) {
    case longs_left: return span_loop<Op, real, longs_left, Nulls>;
    case longs_right: return span_loop<Op, real, longs_right, Nulls>;
    case longs_atom: return span_loop<Op, real, longs_atom, Nulls>;
    case atom_longs: return span_loop<Op, real, atom_longs, Nulls>;
    default: return choose_sides<Op, real, Nulls>(s);
    }
}
template <class Op, class T>
span_fn choose_loop(sides s, bool nulls) {
    return nulls ? choose_sides<Op, T, true>(s) : choose_sides<Op, T, false>(s);
}

constexpr bool exchanges(tal_op op) { return op == tal_op::gt || op == tal_op::le; } // its loop takes y first
// Times by a factor, into a finer unit: what lies beyond is an infinity.
span_fn finer_unit(int8_t lane);

span_fn find_loop(tal_op op, int8_t lane, sides s, bool nulls);

// Each file of loops answers for its own operations and lanes, null for others.
span_fn add_loop(tal_op op, int8_t lane, sides s, bool nulls);     // add sub mul div
span_fn divide_loop(tal_op op, int8_t lane, sides s, bool nulls);  // idiv mod xbar
double bucket_of(double x, double width);                          // what xbar answers for one float
span_fn power_loop(tal_op op, sides s);                            // xexp xlog
span_fn compare_loop(tal_op op, int8_t lane, sides s, bool nulls); // eq ne lt ge
span_fn choice_loop(tal_op op, int8_t lane, sides s);              // min2 max2 fill

// `eq` or `ne` of symbols: ids of one width are equal as the integers that they are.
inline span_fn symbol_loop(tal_op op, uint32_t width, sides s) {
    return compare_loop(op, width == 1 ? TAL_U8 : width == 2 ? TAL_I16 : width == 4 ? TAL_I32 : TAL_I64, s, false);
}
inline bool is_id_of_width(int64_t id, uint32_t width) { return width == 8 || uint64_t(id) >> (width * 8) == 0; }
