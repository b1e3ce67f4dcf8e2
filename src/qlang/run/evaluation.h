// Evaluation and application. Arguments are borrowed; every answer is a new reference or an error.
#pragma once

#include "qlang/text/parse.h"
#include "qlang/values/frame.h"
#include "qlang/values/globals.h"
#include "qlang/values/levels.h"

ref q_eval(tal_t* tree);
ref q_eval_text(std::string_view text); // parse and evaluate, in the frame that runs

// One statement as the console and scripts run it: `::` for an assignment. `parsed` tells a text
// that does not parse from one that fails.
ref q_eval_statement(std::string_view text, bool* parsed = nullptr);

// Applies anything that can be applied: functions, lists and dictionaries by index, names of
// globals, handles. A null argument is an elided one and gives a projection.
ref q_apply(tal_t* f, tal_t** args, int64_t n);
inline ref q_apply1(tal_t* f, tal_t* x) { return q_apply(f, &x, 1); }
inline ref q_apply2(tal_t* f, tal_t* x, tal_t* y) {
    tal_t* args[] = {x, y};
    return q_apply(f, args, 2);
}
// The same for a function that is known to be the built-in word of a row (null: none).
ref q_apply_row(tal_t* f, const q_op_row* row, tal_t** args, int64_t n);
// The same where the arguments end with the call: texts may be written over them (ops/rows/texts.h), and tables taken apart.
ref q_apply_last(tal_t* f, const q_op_row* row, tal_t** args, int64_t n);
bool q_is_spent_table(const tal_t* x); // such an argument: a long table that nobody else has, as a query's answer
ref q_apply_word(std::string_view word, tal_t** args, int64_t n); // a built-in word by its name
ref q_apply_name(int64_t name, tal_t** args, int64_t n);          // a function by its variable's name

failure q_truth_err(tal_t* x, bool* out); // why x is no condition

ref q_name_value(int64_t name, const q_op_row** row = nullptr); // what a name means where evaluation stands
