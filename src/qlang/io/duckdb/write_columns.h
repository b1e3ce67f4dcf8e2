// q values as DuckDB has them: which type a column gets, and its items written straight into a vector of DuckDB's.
#pragma once

#include "qlang/io/duckdb/sql_types.h"

// The map of a column by what it holds; the reason why it has none.
failure qd_map_write(tal_t* column, int depth, qd_map* map);
failure qd_make_logical(duck factory, const qd_map& map, duck_type* type);

// Companions of the column that is written, each a boolean, booleans, a list of them, or absent.
struct qd_masks {
    tal_t* values = nullptr; // a null of q's is a value that is there
    tal_t* nulls = nullptr;  // NULL, whatever the item is
};
// Items first..first+count-1 into rows from `row` on. A vector of lists grows by what they hold.
failure qd_write_data(duck vector, tal_t* column, const qd_map& map, int64_t first, int64_t row, int64_t count,
                      qd_masks masks = {});
