// `x~y`: the same type, shape and items, all the way down.
#pragma once

#include "qlang/q_type.h"

bool q_match_rec(tal_t* x, tal_t* y); // values nested too deeply do not match; `~` itself answers 'stack
