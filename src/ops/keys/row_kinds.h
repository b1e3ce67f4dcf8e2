// Rows that agree in some columns, where they are of few kinds: what follows from those columns alone is worked out once for
// each kind.
#pragma once

#include "ops/rows/buffer.h"
#include "vec/vec.h"

struct row_kinds {
    int64_t count = 0;
    ref of_row;              // ints
    buffer<int64_t> example; // by kind: a row of it
};

// False where the columns, of one length, have no whole numbers or symbols that lie close together, where the kinds are more
// than `most`, and without memory.
bool find_kinds(tal_t* const* columns, int n, int64_t most, row_kinds* out);
