// Columns that take new values: the one builder for rows that are inserted, replaced or updated.
#pragma once

#include <vector>

#include "vec/vec.h"

// What may become an item of a column.
enum class fit_rule : uint8_t {
    insert, // whole numbers of any width, cut to the column's, and nulls of any type
    update, // ints, longs and floats turn into each other; nothing else changes its type
};

// The value as items for a column of this type: a vector or list, or an atom. "type" says what does not fit.
ref fit_values(fit_rule rule, int8_t type, tal_t* value);

// The vector or list, which changes where it lies when nobody else holds it, with items `over` those at `places`, or one
// atom for all, and more of them behind. Null for nothing.
ref write_items(ref&& column, const tal_t* places, tal_t* over, tal_t* behind);

// Rows that take the place of others, and rows behind the table: fitting values by column.
struct written_rows {
    ref places;                     // a long vector; absent for none
    std::vector<ref> changed;       // an item for each place, or an atom for all; where it is absent the old ones stay
    std::vector<ref> added;         // vectors or lists
    int64_t more = 0;               // of those
    std::vector<int64_t> keys = {}; // the columns that rows are found by, which may have an index together
};
// The table with these rows. Columns that nobody else holds change where they lie, all of them or none.
ref write_rows(ref&& table, const written_rows& rows);
