// Lists and tables as sets of items and rows.
#pragma once

#include "mem/ref.h"

ref q_distinct(tal_t* x);
ref q_except(tal_t* x, tal_t* y);
ref q_union(tal_t* x, tal_t* y);
ref q_inter(tal_t* x, tal_t* y);
ref q_cross(tal_t* x, tal_t* y);
