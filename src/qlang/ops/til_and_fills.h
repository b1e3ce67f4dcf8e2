// Making and shifting lists, and filling their nulls.
#pragma once

#include "mem/ref.h"

ref q_fill_wrap(tal_t* x, tal_t* y);
ref q_fills_wrap(tal_t* x);
ref q_enlist_wrap(tal_t** args, int64_t n);
ref q_til_wrap(tal_t* x);
ref q_where_wrap(tal_t* x);
ref q_xprev_wrap(tal_t* x, tal_t* y);
