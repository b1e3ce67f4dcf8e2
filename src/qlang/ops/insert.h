// `insert` and `upsert`.
#pragma once

#include "mem/ref.h"

ref q_insert_wrap(tal_t* x, tal_t* y);
ref q_upsert_wrap(tal_t* x, tal_t* y);
