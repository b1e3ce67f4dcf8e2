// What the nodes share with each other while they run.
#pragma once

#include <new>
#include <stdexcept>
#include <vector>

#include "lang/code.h"

// Words that evaluation treats in ways of their own; installed by them.
struct talric_known_words {
    tal_vary_fn alter, del; // a variable's name, what to do, and with what; the name
    tal_unary_fn ser;       // takes null as well
};
inline talric_known_words talric_known = {};

extern ref talric_words;   // a dictionary from name to function; builtins/registry.cpp fills it
void talric_learn_words(); // once the symbols are there
ref tal_resolve_value(ref x);

// `return` passes through the nodes like an error, until the function that it leaves.
extern tal_t talric_leaving;
inline constinit thread_local val_out talric_returned = {};

// A value as it lies in the list of variables that it may use itself, and as it is read from there (code.h).
ref talric_at_home(ref value, tal_t* variables);
ref talric_from_home(tal_t* f, tal_t* variables);
// The end of a call whose variables functions may still hold. Those that only they hold themselves die.
void talric_leave_home(tal_t* variables);
void talric_forget_variables(); // all that still hold themselves, at the end

// The value of a global that gets another one. Calls do not hold the function that they find there, so it stays until
// it has returned.
void talric_let_go(ref value);

// Set while a phrase of a query runs (query/by_row.h). Functions may be given whole columns then.
struct phrase_rows;
inline constinit thread_local const phrase_rows* rows_of_phrase = nullptr;

// The end of memory in a container of ours is the answer of the word that has it: what its caller holds lies in plain
// arrays.
template <class F>
auto or_no_memory(F&& work) {
    try {
        return work();
    } catch (const std::bad_alloc&) {
    } catch (const std::length_error&) {
    }
    return decltype(work())(tal_oom());
}

// The trace of errors, cut back when one is caught.
struct talric_frame {
    ref nfo;
    uint64_t span;
};
size_t talric_trace_length();
void talric_trace_cut(size_t length);
void talric_trace_cut(size_t from, size_t to);
void talric_trace_add(std::vector<talric_frame> more); // of what failed on another thread

// Functions that run on this thread side by side with others.
class side_by_side {
public:
    explicit side_by_side(bool restricted);
    ~side_by_side();
    std::vector<talric_frame> take_trace(); // what has been added since

private:
    const size_t trace_before = talric_trace_length();
    bool was, was_restricted;
};
