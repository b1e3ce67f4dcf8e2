// `bin` and `binr`: where a value would stand in a sorted list.
#pragma once

#include "interpreter/machine.h"

ref q_bin(tal_t* x, tal_t* y);
ref q_binr(tal_t* x, tal_t* y);
// `x bin y` for a long among longs, or a float among floats without nulls; false for all others.
bool q_bin_number(val_out x, val_out y, val& at);
