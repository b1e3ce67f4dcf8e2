// Text that fits a pattern of `?`, `*` and sets.
#pragma once

#include "mem/ref.h"

ref q_ssr_wrap(tal_t** args, int64_t n);
ref q_ss_wrap(tal_t* x, tal_t* y);
ref q_like_wrap(tal_t* x, tal_t* y);
