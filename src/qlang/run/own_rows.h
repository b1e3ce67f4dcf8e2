// `{x[`a]+:1;x}each t`: a function that changes fields of its record and gives it back writes right into the columns of the
// table that is the answer. Nobody else holds that one. A field that the function adds is a column, too, as long as the rows
// that have it so far; all rows get such fields in the same order, or there is no table in the end.
#pragma once

#include "qlang/run/register_items.h"

namespace on_registers {

// Makes it such a table. False where rows are more than atoms and texts.
bool own_rows(ref& table);

// `x[name]:y` and `x[name] op:y`. False where the column would no longer be of its type: a record has to be made.
bool set_field_of(const q_out& row, const q_out& name, const q_out& y);
bool change_field_of(tal_op op, const q_out& row, const q_out& name, const q_out& y);

inline bool has_all_fields(const q_out& row) {
    const tal_t *const columns = tal_items(table_of(row))[1], *const last = tal_items(columns)[columns->len - 1];
    return last->len > row.payload || !is_collection(last); // other tables may have tables as columns
}
ref record_of(const q_out& row); // of any row that stays in its table

// Without the fields that a row lacks.
ref columns_that_have(const q_out& row);

// `{`a`b!(x;2*x)}each v`: a table with room for so many rows, and one more in it. Nothing and false where the values are no
// atoms or texts, or of other types than those before.
ref table_of_first(const tal_t* names, std::span<const q_out> cells, int64_t rows);
bool add_record(tal_t* table, const tal_t* names, std::span<const q_out> cells);
bool add_record(tal_t* table, const tal_t* record);

// `x,:enlist t i`: a row of another table behind those of x, or in an empty list. False where a record has to be made.
bool add_row_of(tal_t*& x, const q_out& row);

} // namespace on_registers
