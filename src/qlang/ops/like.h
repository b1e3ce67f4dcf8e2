// Text that fits a pattern of `?`, `*` and sets.
#pragma once

#include "mem/ref.h"

ref q_ssr(tal_t** args, int64_t n);
ref q_ss(tal_t* x, tal_t* y);
ref q_like(tal_t* x, tal_t* y);
