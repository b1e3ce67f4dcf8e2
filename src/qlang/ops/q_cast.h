// `x$y`: cast, parse text, pad, read a part of a date or time, enumerate.
#pragma once

#include "qlang/q_type.h"

ref q_dollar_cast(int8_t type, tal_t* y); // y as a vector, atom or list of that type; 'type when it cannot be
ref q_dollar_tok(int8_t type, tal_t* text);
ref q_dollar_pad(int64_t width, tal_t* text);

bool q_dollar_names_field(const tal_t* x); // `long, `year: a symbol that names a type or a part
// The type that a designator means (`long, "j", 7h), 0 for none. `parse`: it wants text ("J", -7h).
int8_t q_cast_designator(const tal_t* x, bool* parse, bool* identity = nullptr);
