// Rows that meet conditions on single columns: `column op value`, `within`, `in`. All of them are tested
// on one block of rows after another, each only where the ones before left something.
#pragma once

#include "ops/items/result_type.h"
#include "ops/rows/row_set.h"

enum class condition_kind : uint8_t { compare, within, in };

struct condition {
    using kind = condition_kind;
    using enum condition_kind;
    kind how;
    tal_op op;     // of a comparison; the column stands on its left
    tal_t* column; // borrowed
    ref value;     // an atom, the two bounds, or the vector that the item must occur in
};

// Whether `filter` tests it, with the answers of the words of those names.
bool condition_admits(const condition& c);

// Those of the rows that meet all conditions. The rows must be in ascending order.
failure filter(const condition* conditions, int count, row_set* rows);
