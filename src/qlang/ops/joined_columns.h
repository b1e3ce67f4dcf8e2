// What joins of tables are made of: which rows belong together is found elsewhere (ops/joins), here the columns are made of
// that. For the joins of this folder alone.
#pragma once

#include <vector>

#include "ops/joins/join.h"
#include "qlang/values/error_kinds.h"

namespace joined {

using names = std::vector<int64_t>;

bool contains(const names& list, int64_t name);
names names_of(const tal_t* table);
bool qj_norm_keys(const tal_t* x, names* out); // those that a user gives for key columns; false for what is none

// The key columns of both tables.
struct table_keys {
    std::vector<tal_t*> left, right;
    join_keys pairs;
    std::vector<ref> sought; // columns of the left table as positions in lists of the right one

    failure open(tal_t* x, tal_t* y, const names& keys, q_err_kind lacking = Q_ERR_TYPE); // a column
};

// What stands in a column that both tables have.
enum class shared {
    right,   // the right table's value, a null where no row matches
    matched, // the right table's value, the left one's where no row matches
    filled,  // the same, but a null does not replace a value
    summed,  // both added up
};

// The items of a column at these rows; all of them without a list.
ref take(tal_t* column, const ref& rows);
ref with_zeros(ref x);       // in place of nulls
ref with_zero_row(tal_t* y); // the same in each column, and a row of zeros behind the last

bool has_room_for(int64_t bytes);
// Whether there is memory for the rows that are found in the right table and for what is taken from its columns. It is
// asked before the keys are read: those of compressed files would be expanded in vain.
bool has_room_for_found(const tal_t* x, tal_t* y, const names& keys);
bool has_room_for_longer(tal_t* table, int64_t more); // for a copy of the table that has so many rows more
int64_t width_of_both(tal_t* x, tal_t* y);            // of a row with the columns of both tables

// The left table's columns, then what the right one has beyond them; `keys` are the left table's own. The rows that are
// `met` stand for a list of left ones.
ref build(tal_t* x, tal_t* y, const names& keys, row_pairs rows, shared rule, const row_set* met = nullptr);

} // namespace joined
