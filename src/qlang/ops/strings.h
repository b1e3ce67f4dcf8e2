// `upper`, `lower` and the words that trim.
#pragma once

#include "mem/ref.h"

ref q_upper_fn(tal_t* x);
ref q_lower_fn(tal_t* x);
ref q_trim_fn(tal_t* x);
ref q_ltrim_fn(tal_t* x);
ref q_rtrim_fn(tal_t* x);
