// q's arithmetic, comparison and mathematical words, where they ask for more than the engine's kernels.
#pragma once

#include "mem/ref.h"

ref q_not(tal_t* x);
ref q_neg(tal_t* x);
ref q_xbar(tal_t* x, tal_t* y);
ref q_floor(tal_t* x);
ref q_ceiling(tal_t* x);
ref q_signum(tal_t* x);
ref q_sin(tal_t* x);
ref q_cos(tal_t* x);
ref q_tan(tal_t* x);
ref q_asin(tal_t* x);
ref q_acos(tal_t* x);
ref q_atan(tal_t* x);
ref q_null(tal_t* x);
ref q_gtime(tal_t* x);
ref q_ltime(tal_t* x);
