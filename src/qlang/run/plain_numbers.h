// Arithmetic on two plain numbers of any kind, as the runners of nodes need it: nothing is left to clean up, neither here
// nor in what calls it.
#pragma once

#include "qlang/run/whole_numbers.h"

[[gnu::always_inline]] inline bool q_as_float(const val_out& x, double& to) {
    to = x.word == val::f64 ? std::bit_cast<double>(x.payload) : double(x.payload);
    return x.word == val::f64 || (x.word == val::i64 && x.payload != INT64_MIN);
}

// False when the verb has to be called.
template <tal_op Op>
[[gnu::always_inline]] inline bool q_on_plain(const val_out& a, const val_out& b, val_out& to) {
    if constexpr (Op == tal_op::mod || Op == tal_op::idiv) {
        const bool quick = a.word == val::i64 && b.word == val::i64 && uint64_t(a.payload) <= UINT32_MAX &&
                           uint64_t(b.payload) - 2 <= most_divisor - 2;
        const auto x = uint32_t(a.payload);
        if (quick)
            return to = {val::i64, Op == tal_op::mod ? remainder_of(x, b.payload) : quotient_of(x, b.payload)}, true;
    }
    val out;
    double x, y;
    bool done = false;
    if (a.word == val::i64 && b.word == val::i64) done = on_longs<Op>(a.payload, b.payload, out);
    else if (q_as_float(a, x) && q_as_float(b, y)) done = on_floats<Op>(x, y, out);
    else if (a.word == val::b8 && b.word == val::b8) done = on_numbers<Op>(val(a), val(b), out); // `(i<9)&j=2`
    to = std::move(out);
    return done;
}
