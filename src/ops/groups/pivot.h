// A long table as a wide one.
#pragma once

#include <vector>

#include "vec/vec.h"

// One cell for each pair of a row, which the index columns name, and a column, which `across` names; both come in the
// order in which the cells first name them. Answers a table with the index columns under these names, and then a column
// for each value of `across`, called after it; a null names none. Where there is no cell, there is a null.
ref pivot_cells(const std::vector<int64_t>& names, std::vector<ref> index, ref across, ref cells);
