// Tables by key.
#pragma once

#include "mem/ref.h"

ref q_xkey(tal_t* x, tal_t* y);
ref q_xgroup(tal_t* x, tal_t* y);
ref q_ungroup(tal_t* x);
