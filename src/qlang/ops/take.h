// `#`, `_`, `cut`, `rotate` and `reverse`.
#pragma once

#include "mem/ref.h"

ref q_take(tal_t* x, tal_t* y);
ref q_drop(tal_t* x, tal_t* y);
ref q_cut(tal_t* x, tal_t* y);
ref q_rotate(tal_t* x, tal_t* y);
