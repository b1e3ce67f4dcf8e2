// `insert` and `upsert`.
#pragma once

#include "mem/ref.h"

ref q_insert(tal_t* x, tal_t* y);
ref q_upsert(tal_t* x, tal_t* y);
