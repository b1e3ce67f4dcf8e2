// Tables by key.
#pragma once

#include "mem/ref.h"

ref q_xkey_wrap(tal_t* x, tal_t* y);
ref q_xgroup_wrap(tal_t* x, tal_t* y);
ref q_ungroup_wrap(tal_t* x);
