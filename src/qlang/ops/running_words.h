// Totals along a list, and over a window that moves along it.
#pragma once

#include "mem/ref.h"

ref q_sums(tal_t* x);
ref q_prds(tal_t* x);
ref q_maxs(tal_t* x);
ref q_mins(tal_t* x);
ref q_avgs(tal_t* x);
ref q_ratios(tal_t* x);
ref q_msum(tal_t* x, tal_t* y);
ref q_mavg(tal_t* x, tal_t* y);
ref q_mmax(tal_t* x, tal_t* y);
ref q_mmin(tal_t* x, tal_t* y);
ref q_mcount(tal_t* x, tal_t* y);
ref q_mdev(tal_t* x, tal_t* y);
ref q_ema(tal_t* x, tal_t* y);
