// Tables of few rows that a loop makes anew in each round: they are written over the last one, where nobody holds that.
#pragma once

#include <span>

#include "qlang/run/nodes.h"

// The columns of a table that has these names, if they may be others; none for all else.
std::span<tal_t*> q_columns_over(const tal_t* names, const tal_t* table);

// `x lj y`, where a row is looked for by one column; false for all but the usual.
bool q_short_lookup(const val_out& x, const val_out& y, ref& room);
