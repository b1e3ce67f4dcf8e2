// Totals along a list, and over a window that moves along it.
#pragma once

#include "mem/ref.h"

ref q_sums_wrap(tal_t* x);
ref q_prds_wrap(tal_t* x);
ref q_maxs_wrap(tal_t* x);
ref q_mins_wrap(tal_t* x);
ref q_avgs_wrap(tal_t* x);
ref q_ratios_wrap(tal_t* x);
ref q_msum_wrap(tal_t* x, tal_t* y);
ref q_mmax_wrap(tal_t* x, tal_t* y);
ref q_mmin_wrap(tal_t* x, tal_t* y);
ref q_mcount_wrap(tal_t* x, tal_t* y);
ref q_mdev_wrap(tal_t* x, tal_t* y);
ref q_ema_wrap(tal_t* x, tal_t* y);
