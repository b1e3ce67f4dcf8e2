// Evaluation and application. Arguments are borrowed; every answer is a new reference or an error.
#pragma once

#include <new>
#include <stdexcept>

#include "qlang/text/parse.h"
#include "qlang/values/frame.h"
#include "qlang/values/globals.h"
#include "runtime/os.h"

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
ref q_apply_word(std::string_view word, tal_t** args, int64_t n); // a built-in word by its name
ref q_apply_name(int64_t name, tal_t** args, int64_t n);          // a function by its variable's name

failure q_truth_err(tal_t* x, bool* out); // why x is no condition

ref q_name_value(int64_t name, const q_op_row** row = nullptr); // what a name means where evaluation stands

// Standard containers throw when memory ends. Here that becomes 'wsfull, before it can leave a call's
// frame: `frames` and `scope` are what was in force when the work began.
ref q_out_of_memory(int frames, int64_t scope);
template <class F>
auto q_catch_full(F&& work) -> decltype(work()) {
    const int frames = q_frame_depth();
    const int64_t scope = q_env_scope_now;
    try {
        return work();
    } catch (const std::bad_alloc&) {
    } catch (const std::length_error&) {
    }
    return decltype(work())(q_out_of_memory(frames, scope));
}

// Runs code in a place where no local of the running lambda can be seen.
class q_hidden_locals {
public:
    q_hidden_locals();
    ~q_hidden_locals();
    q_hidden_locals(const q_hidden_locals&) = delete;
    q_hidden_locals& operator=(const q_hidden_locals&) = delete;

private:
    int floor;
};

// How deep work on one thread is nested: data inside data here, calls inside calls in call.h.
// Both end at 2,048 levels, or when the machine's stack is nearly used up.
inline constexpr int q_level_limit = 2048;

template <class What>
class q_level {
public:
    q_level() { ++level; }
    ~q_level() { --level; }
    q_level(const q_level&) = delete;
    q_level& operator=(const q_level&) = delete;
    bool exceeded() const { return level > q_level_limit || tal_stack_is_short(); }
    static bool leaves_no_room() { return level > q_level_limit - 100 || tal_stack_is_short(); }

private:
    static inline constinit thread_local int level = 0;
};
using q_depth = q_level<struct nested_data>; // beyond it: 'stack
