// Numbers as their bits or digits, for loops: `0b vs x` and the way back without a look at each bit, and verbs on bits that work on
// the numbers themselves.
#pragma once

#include "interpreter/machine.h"

// `0b vs x` and `0b sv x` of longs, ints and shorts. Each answers false for other values.
bool q_short_bits(val_out x, val& out);
bool q_short_from_bits(val_out x, val& out);
bool q_short_digits(val_out base, val_out x, val& out); // `10 vs x`
bool q_short_from_digits(val_out base, val_out x, val& out);

// What `0b sv(0b vs x)<>0b vs y` answers, with any verb that looks at two bits; nothing for other values.
template <tal_op Op>
val_out q_on_bits(const val_out& x, const val_out& y) {
    using enum tal_op;
    const bool whole = x.word == val::i64 || x.word == val::i32 || x.word == val::i16;
    if (!whole || x.word != y.word) return {};
    const int64_t a = x.payload, b = y.payload;
    if constexpr (Op == ne) return {x.word, a ^ b};
    if constexpr (Op == eq) return {x.word, ~(a ^ b)};
    if constexpr (Op == min2) return {x.word, a & b};
    if constexpr (Op == max2) return {x.word, a | b};
    if constexpr (Op == lt) return {x.word, ~a & b};
    if constexpr (Op == gt) return {x.word, a & ~b};
    if constexpr (Op == le) return {x.word, ~a | b};
    return {x.word, a | ~b};
}
