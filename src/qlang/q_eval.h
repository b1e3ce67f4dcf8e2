// Evaluation and application. Arguments are borrowed; every answer is a new reference or an error.
#pragma once

#include "qlang/q_parse.h"

ref q_eval(tal_t* tree);
ref q_eval_text(std::string_view text); // parse and evaluate, in the frame that runs

// Applies anything that can be applied: functions, lists and dictionaries by index, names of
// globals, handles. A null argument is an elided one and gives a projection.
ref q_apply(tal_t* f, tal_t** args, int64_t n);
inline ref q_apply1(tal_t* f, tal_t* x) { return q_apply(f, &x, 1); }
inline ref q_apply2(tal_t* f, tal_t* x, tal_t* y) {
    tal_t* args[] = {x, y};
    return q_apply(f, args, 2);
}

bool q_truth(tal_t* x, bool* out); // false when x is no condition
