// q's arithmetic, comparison and mathematical words, where they ask for more than the engine's kernels.
#pragma once

#include "mem/ref.h"

ref q_not_wrap(tal_t* x);
ref q_neg_wrap(tal_t* x);
ref q_xbar_wrap(tal_t* x, tal_t* y);
ref q_floor_wrap(tal_t* x);
ref q_ceiling_wrap(tal_t* x);
ref q_signum_wrap(tal_t* x);
ref q_sin_wrap(tal_t* x);
ref q_cos_wrap(tal_t* x);
ref q_tan_wrap(tal_t* x);
ref q_asin_wrap(tal_t* x);
ref q_acos_wrap(tal_t* x);
ref q_atan_wrap(tal_t* x);
ref q_null_wrap(tal_t* x);
ref q_gtime_wrap(tal_t* x);
ref q_ltime_wrap(tal_t* x);
