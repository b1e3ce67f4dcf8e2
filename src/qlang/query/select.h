// Queries as functions: `?[t;c;b;a]` selects, `![t;c;b;a]` updates and deletes.
#pragma once

#include "mem/ref.h"

ref q_select(tal_t** args, int64_t n);
ref q_update(tal_t** args, int64_t n);         // `![t;c;b;a]`
ref q_bang_or_update(tal_t** args, int64_t n); // `x!y`
