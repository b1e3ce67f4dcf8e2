// `x$y`: cast, parse text, pad, read a part of a date or time, enumerate.
#pragma once

#include "qlang/values/type_letters.h"

ref q_dollar_cast(int8_t type, tal_t* y); // y as a vector, atom or list of that type; 'type when it cannot be
// Ints and longs go into each other's vectors and columns; nothing else changes its type there.
inline bool q_cast_on_store(int to, int from) {
    return (to == TAL_I64 && from == TAL_I32) || (to == TAL_I32 && from == TAL_I64);
}
ref q_dollar_tok(int8_t type, tal_t* text);

ref q_dollar(tal_t* x, tal_t* y); // `x$y`
// `-8$texts`, written over them if they are `spent` (ops/rows/texts.h).
ref q_padded(int64_t width, tal_t* strings, tal_t* spent = nullptr);
