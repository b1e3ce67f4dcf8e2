// Brings the whole q system up and down, and ends the process.
#pragma once

#include <string_view>

#include "mem/ref.h"

bool q_runtime_create(int argc, char** argv); // false, with a message written, when it cannot start
void q_runtime_destroy();

// While the process is not marked as ours (a host program loaded the system), nothing in q may end it.
void q_sys_own_process(bool own);

// Runs `.z.exit` and ends the process. With `idle` nothing is being evaluated: then everything is
// taken down first, and TAL_HEAP_CHECK=1 reports values that nobody released.
void q_sys_exit(int status, bool idle = false);
void q_sys_end_on(int signal); // it asks the process to end, unless that was started to ignore it
bool q_sys_ends();             // such a signal has come

// A script stored in the program, by its path in the repository; empty when there is none.
std::string_view q_stored_script(std::string_view path);

ref q_exit(tal_t* x); // `exit`
