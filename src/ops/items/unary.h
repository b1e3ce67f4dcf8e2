// Functions of one operand, an atom or a typed vector, applied item by item.
#pragma once

#include "ops/items/lanes.h"
#include "vec/vec.h"

using map_fn = void (*)(void* out, const void* in, int64_t n); // within one lane; out may be in

// Items are brought into `lane`, mapped, and stored as `type`.
ref map_items(const tal_t* x, int8_t lane, map_fn map, int8_t type);

// A function of floats over numbers and chars; a null gives the float null.
ref map_real(const tal_t* x, const char* word, map_fn map);

template <double (*F)(double)>
double real_or_null(double x) {
    double v = F(x);
    return v == v ? v : type_row<TAL_F64>::null();
}
template <double (*F)(double)>
inline constexpr map_fn real_loop = loop_of<real_or_null<F>>;

ref negate_items(const tal_t* x); // of any type with a sign, times too

ref neg_fn(tal_t* x);
ref abs_fn(tal_t* x);
ref floor_fn(tal_t* x); // floats stay floats
ref ceil_fn(tal_t* x);
ref round_fn(tal_t* x); // halves away from zero
ref sqrt_fn(tal_t* x);
ref exp_fn(tal_t* x);
ref log_fn(tal_t* x);
ref nil_fn(tal_t* x); // which items are null
