// Rows that meet conditions: `column op value`, `within`, `in`, which sorted columns and indexes may answer, and any
// step of an expression that makes flags. All of them are tested on one block of rows after another, each only where the
// ones before left something.
#pragma once

#include "ops/expression/expression.h"

enum class condition_kind : uint8_t { compare, within, in, computed };

struct condition {
    using kind = condition_kind;
    using enum condition_kind;
    kind how;
    tal_op op;                      // of a comparison; the column stands on its left
    tal_t* column;                  // borrowed
    ref value;                      // an atom, the two bounds, or the vector that the item must occur in
    int step = expression::refused; // what computes the flags, in the expression that `filter` is given
};

// Whether `filter` tests it, with the answers of the words of those names.
bool condition_admits(const condition& c);

// Those of the rows that meet all conditions. The rows must be in ascending order.
failure filter(const condition* conditions, int count, row_set* rows, expression* computed = nullptr);
