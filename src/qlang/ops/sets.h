// Lists and tables as sets of items and rows.
#pragma once

#include "mem/ref.h"

ref q_distinct_wrap(tal_t* x);
ref q_except_wrap(tal_t* x, tal_t* y);
ref q_union_wrap(tal_t* x, tal_t* y);
ref q_inter_wrap(tal_t* x, tal_t* y);
ref q_cross_wrap(tal_t* x, tal_t* y);
