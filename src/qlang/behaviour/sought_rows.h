// Rows to look for in a table: given as a row, a list of rows, a dictionary with the columns in any
// order, or a table. Shared by `?`, `bin` and `binr`;
// and what counts as a row, for all who take one.
#pragma once

#include <vector>

#include "qlang/values/type_letters.h"

struct q_probe {
    q_probe(tal_t* table, tal_t* y);

    ref problem;              // 'type or 'length; then there is nothing else
    std::vector<ref> keys;    // the table's columns
    std::vector<ref> columns; // what to look for in each; one item stands for all rows
    int64_t rows = 1;
    bool single = true; // one row was asked for, so one position is the answer

    ref answer(ref positions) const;
};

// Whether a value is what one row of the column can hold: an atom, or a list where the column holds such lists.
// Text is one cell where nothing stands yet.
bool q_fits_cell(const tal_t* column, const tal_t* x);
bool q_fits_row(const tal_t* table, tal_t* x); // a list with such a value for each column
ref q_as_row(const tal_t* table, tal_t* x);    // where the table has one column, a cell stands for its row
// Whether a row with names, or a table of rows, has no other columns than the table.
bool q_fits_names(const tal_t* table, tal_t* rows);

// Keys by position, an empty answer keeping their type.
ref q_keys_at(tal_t* keys, tal_t* positions);
