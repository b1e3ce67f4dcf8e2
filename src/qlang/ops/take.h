// `#`, `_`, `cut`, `rotate` and `reverse`.
#pragma once

#include "mem/ref.h"

ref tal_reverse_fn(tal_t* x);
ref q_take_wrap(tal_t* x, tal_t* y);
ref q_drop_wrap(tal_t* x, tal_t* y);
ref q_cut_wrap(tal_t* x, tal_t* y);
ref q_rotate_wrap(tal_t* x, tal_t* y);
