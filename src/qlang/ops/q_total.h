// `sum`, `avg` and their kin, which give one value for a list.
#pragma once

#include "mem/ref.h"

ref q_sum_wrap(tal_t* x);
ref q_prd_wrap(tal_t* x);
ref q_avg_wrap(tal_t* x);
ref q_wavg_wrap(tal_t* x, tal_t* y);
ref q_first_wrap(tal_t* x);
ref q_last_wrap(tal_t* x);
