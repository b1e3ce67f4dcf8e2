// Phrases of a query as steps of an expression, which the engine works out for all rows in one pass.
#pragma once

#include "ops/expression/expression.h"
#include "qlang/query/scope.h"

// The step for a phrase whose value in a row depends on that row alone: columns, constants, and words that look at one
// item at a time. `refused` for any other phrase; nothing was evaluated then that could be noticed.
int q_add_step(expression& e, const tal_t* phrase, q_scope& scope);

// The same for what a function such as {x[`v]+x`w} says of each row of the scope's table.
int q_add_each_row(expression& e, const tal_t* f, q_scope& scope);

bool q_is_choice(const tal_t* x); // `?[flags;x;y]`, which chooses row by row

// The step for a word with arguments that are steps already.
int q_add_call(expression& e, const tal_t* word, const int* args, int64_t n, q_scope& scope);
