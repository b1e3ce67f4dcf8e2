// The engine language's words for what is known of a vector: attributes, the index behind them, links.
#pragma once

#include "mem/error.h"

ref tal_attr_set_fn(tal_t* name, tal_t* x); // sorted, unique, grouped, parted; "domain" when it does not hold
ref tal_attr_get_fn(tal_t* x);              // the names

ref tal_idx_info_fn(tal_t* x); // a dictionary of what the index of a vector says of itself, else null
