// Dyadic `!`: dictionaries, keyed tables, enumerations, and the numbered functions behind `-8!x`.
#pragma once

#include "qlang/run/evaluation.h"

ref q_bang(tal_t* x, tal_t* y);
ref q_bang_enkey(int64_t columns, tal_t* table); // 0 unkeys
