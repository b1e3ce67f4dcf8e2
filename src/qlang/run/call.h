// What application offers to the rest of the evaluator and to the verbs that apply functions.
#pragma once

#include <optional>

#include "qlang/run/evaluation.h"

using q_call_level = q_level<struct nested_calls>; // beyond it: 'limit

// Names that begin with a colon, and numbers that stand for connections and open files; installed by those who know them.
struct q_outside_access {
    ref (*get)(int64_t name);
    ref (*apply_name)(int64_t name, tal_t** args, int64_t n);
    ref (*apply_handle)(tal_t* handle, tal_t* request);
};
inline q_outside_access q_outside = {};

// An application whose last argument had an open end: a function there composes.
ref q_apply_train(tal_t* f, const q_op_row* row, tal_t** args, int64_t n);

// Calls a function of a shared library; installed by those who load them.
extern ref (*q_call_loaded)(tal_t* f, tal_t** args, int64_t n);

ref q_noun_index(tal_t* noun, tal_t** args, int64_t n); // what applying data does: indexing, handles, names
ref q_apply_list(tal_t* f, tal_t* list);                // `f . list`
ref q_index_lift(tal_t* f, tal_t** args, int64_t n);    // `reverse`, `rotate` ... of a dictionary or table

// The native function of a built-in word, called with these arguments as they are.
ref q_call_native(tal_t* f, tal_t** args, int64_t n);

// Views: the value of one, and the definition that a statement makes, if it makes one.
ref q_view_value(ref view);
std::optional<ref> q_view_define(tal_t* tree, std::string_view text);

// The index of `x[i]:y` while the global is stored, for `.z.vs`.
struct q_store_path {
    tal_t* const* items = nullptr;
    int64_t count = 0;
};
extern q_store_path q_storing;
