// The order of symbols by their texts. That of all symbols is kept: new ones are put among them when a sort needs those.
#pragma once

#include <memory>
#include <vector>

#include "vec/vec.h"

struct symbol_order {
    int64_t lowest = 0;         // the first id that it knows
    std::vector<uint32_t> rank; // by id, from there on
    std::vector<uint32_t> ids;  // by rank
};

// One that has all symbols of a column; of others it may have some. Null where the column is so short that its texts are
// better compared themselves. Throws std::bad_alloc.
tal_err_t find_symbol_order(const tal_t* column, std::shared_ptr<const symbol_order>* out);
// Before there is another table of symbols.
void forget_symbol_order();
