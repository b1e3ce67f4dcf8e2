// Searching keys that ascend as they lie, such as the numbers of orders: no table is made of them.
#pragma once

#include <optional>

#include "ops/keys/key_column.h"

// For each probe the first equal row of the keys, or -1. Nothing where a table is the better way, or where two keys agree
// though all are to differ.
std::optional<tal_err_t> find_ordered(const key_rows& keys, const key_rows& probes, int64_t* out,
                                      bool all_differ = false);
