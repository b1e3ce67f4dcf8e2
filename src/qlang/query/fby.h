// `fby`: a value for each group, in every row of the group.
#pragma once

#include "mem/ref.h"

ref q_fby(tal_t* x, tal_t* y);
