// Evaluating talric, and calling its functions from native code. Arguments are borrowed.
#pragma once

#include <string_view>

#include "mem/error.h"

ref tal_eval(tal_t* form);                                       // outside of any function
ref tal_eval_text(std::string_view text, std::string_view name); // a whole text; `name` is its path, or "repl"
ref tal_eval_str(std::string_view text);                         // the same as somebody types it: a new error trace
class talric_reader;
ref tal_eval_next(talric_reader& reader); // the next form of a text

ref tal_make_lambda(tal_t* parameters, tal_t* body); // what `(fn parameters body...)` makes

// Any function: a lambda, a word of the engine, a symbol that names one.
ref call_fn(tal_t* f, tal_t* const* args, int64_t n);
inline ref call_fn1(tal_t* f, tal_t* x) { return call_fn(f, &x, 1); }
inline bool is_function(const tal_t* x) { return x->type >= TAL_LAMBDA && x->type <= TAL_VARY; }

// A value thrown by `raise` lies in its error, so that none can be caught twice.
ref tal_raise_fn(tal_t* x);
bool tal_is_raised(const tal_t* error);
// What `try` hands over: the value that was raised; for any other error a dictionary of its `name` and `text`.
ref tal_caught_value(const tal_t* error);

// Where the last failure came from, the innermost place first: a list of [span, file, nothing, text], spans as in
// reader.h. What `try` catches leaves none behind.
ref tal_get_error_trace();
void tal_clear_error_trace();

// While functions run side by side nobody may change what the others see.
bool tal_is_side_by_side();

tal_t* tal_lang_builtin(const char* name); // a word of the language, borrowed; null when there is none

// Words that others build on.
ref tal_at_fn(tal_t* x, tal_t* i);
ref tal_take_fn(tal_t* x, tal_t* n);
