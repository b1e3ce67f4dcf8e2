// The one place where the built-in words are spread over what holds more than one value. Atoms and
// typed vectors go to the word's own function whole; lists, dictionaries and tables are taken apart
// here, so that no kernel does it again.
#pragma once

#include <functional>
#include <optional>

#include "qlang/run/call.h"

ref q_atomic1(tal_t* f, const q_op_row* row, tal_t* x);
ref q_atomic2(tal_t* f, const q_op_row* row, tal_t* x, tal_t* y);

// A word given an enumeration: some keep it, some work on its positions, the rest on its symbols.
// Nothing when the word is to be called as it is.
std::optional<ref> q_apply_to_enum(tal_t* f, const q_op_row* row, tal_t** args, int64_t n);

// `sum`, `max`, `cor` ...: columns of tables, values of dictionaries, folds over lists of lists.
ref q_aggregate(tal_t* f, const q_op_row* row, tal_t** args, int64_t n);

// `sums`, `mavg` ...: whether their last argument has parts that each give a result of their own.
bool q_spreads(const tal_t* x);
ref q_map_lists(tal_t* f, const q_op_row* row, tal_t** args, int64_t n);

// Combines two dictionaries key by key. `pair` is given two lists of values of equal length; what
// only one side has stays as it is, or is combined with the verb's identity where it has one.
using q_pair_fn = std::function<ref(tal_t*, tal_t*)>;
ref q_dict_pair(const q_op_row* row, tal_t* x, tal_t* y, const q_pair_fn& pair);
