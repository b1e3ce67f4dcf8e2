// `group`: the distinct items, and where each occurs.
#pragma once

#include "mem/ref.h"

ref q_group(tal_t* x);
