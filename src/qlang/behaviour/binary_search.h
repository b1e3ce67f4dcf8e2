// `bin` and `binr`: where a value would stand in a sorted list.
#pragma once

#include "mem/ref.h"

ref q_bin(tal_t* x, tal_t* y);
ref q_binr(tal_t* x, tal_t* y);
