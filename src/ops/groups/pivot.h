// A long table as a wide one.
#pragma once

#include "mem/ref.h"

// The last column of the table has the cells, one for each pair of a row, which the first columns name, and a column,
// which the last but one names. Answers the first columns, and then a column for each value of the last but one, called
// after it; a null names none. Rows and columns come in the order in which the cells first name them. Where there is no
// cell, there is a null.
ref pivot_cells(const tal_t* table);
