#pragma once

#include "mem/ref.h"

ref reverse_fn(tal_t* x); // the last row first; an atom as it is
