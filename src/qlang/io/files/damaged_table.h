// Stored tables whose columns do not fit each other, or end in damage.
#pragma once

#include <string>

#include "mem/error.h"

// A table that cannot be read, as `problem` says. One that was copied while it grew still has the rows that all of its
// columns have: these, and standard error says so. For others the error tells the rows of each column.
ref q_table_in_pieces(const std::string& directory, ref problem);
// The rows before the damage, with the nearest lists of symbols, whatever names these have now: `.Q.salvage`.
ref q_dotq_salvage_fn(tal_t* directory);
