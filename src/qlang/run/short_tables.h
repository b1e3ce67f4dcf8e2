// Tables of few rows that a loop makes anew in each round: they are written over the last one, where nobody holds that.
#pragma once

#include <span>

#include "qlang/run/nodes.h"

// `flip names!columns` of vectors that are equally long. What the last table had comes back in their place, so that its
// columns can be written over in turn. False, and nothing has changed, where no memory is left.
bool q_short_table(const tal_t* names, std::span<ref> columns, ref& room);

// `x lj y`, where a row is looked for by one column; false for all but the usual.
bool q_short_lookup(const val_out& x, const val_out& y, ref& room);
