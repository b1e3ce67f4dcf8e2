// A condition of a filter as indexes know them.
#pragma once

#include "ops/expression/expression.h"

struct condition {
    enum kind : uint8_t { compare, within, in, other };
    kind how = other;
    tal_op op = tal_op::eq;   // of a comparison; the column stands on its left
    tal_t* column = nullptr;  // none for other conditions; all borrowed from the expression
    tal_t* value = nullptr;   // an atom, the lower bound, or the vector that the item must occur in
    tal_t* highest = nullptr; // of `within`
    int step = expression::refused;
};
