// Making and shifting lists, and filling their nulls.
#pragma once

#include "mem/ref.h"

ref q_fill(tal_t* x, tal_t* y);
ref q_fills(tal_t* x);
ref q_enlist_all(tal_t** args, int64_t n);
ref q_til(tal_t* x);
ref q_where(tal_t* x);
ref q_xprev(tal_t* x, tal_t* y);
