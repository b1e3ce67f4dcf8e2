// Columns that take new values: the one builder for rows that are inserted, replaced or updated.
#pragma once

#include "vec/vec.h"

// What may become an item of a column.
enum class fit_rule : uint8_t {
    insert, // whole numbers of any width, cut to the column's, and nulls of any type
    update, // ints, longs and floats turn into each other; nothing else changes its type
};

// The value as items for a column of this type: a vector or list, or an atom. "type" says what does not fit.
ref fit_values(fit_rule rule, int8_t type, tal_t* value);

// The column with items k of `values` (or an atom for all) in rows[k]; other holders keep the old one.
ref put_items(tal_t* column, tal_t* values, const int64_t* rows, int64_t n);
// The column with more items behind it.
ref append_items(tal_t* column, tal_t* values);
