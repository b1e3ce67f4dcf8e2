// `#`, `_`, `cut`, `rotate` and `reverse`.
#pragma once

#include "mem/ref.h"

ref tal_reverse_fn(tal_t* x);
ref q_take(tal_t* x, tal_t* y);
ref q_drop(tal_t* x, tal_t* y);
ref q_cut(tal_t* x, tal_t* y);
ref q_rotate(tal_t* x, tal_t* y);
