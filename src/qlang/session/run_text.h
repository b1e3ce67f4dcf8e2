// Runs q text: splits scripts into statements, shows what console lines answer, reports what fails.
#pragma once

#include <functional>
#include <string>

#include "qlang/run/evaluation.h"

// How a run ended. 0 is success, 1 a file that cannot be opened; above that the error's kind plus 2.
// The error itself comes along when it was asked for.
int q_ctx_run_src(std::string_view text, ref* error = nullptr); // a script; results are not shown
int q_ctx_run_named_src(std::string_view name, std::string_view text,
                        ref* error = nullptr); // shown, under a file's name
int q_ctx_run_file(const std::string& path, ref* error = nullptr);
int q_ctx_run_load(const std::string& path); // as \l does, showing the error; 0 or 1
int q_ctx_run_console_src(std::string_view text);
failure q_ctx_run_abort(int status, ref error); // why a run failed; 0 and 1 are no failures

// All lines of a text as one statement, as `value` reads it. `::` for a text without a statement.
ref q_ctx_eval_src(std::string_view text);

// Calls run(statement) for each statement of a script, until one answers something other than 0.
using q_statement_fn = std::function<int(std::string_view statement)>;
int q_ctx_file_statements(std::string_view text, const q_statement_fn& run);

// A line typed at the prompt, or at the debugger's.
void q_ctx_run_line(std::string_view text);
void q_ctx_run_debug_line(std::string_view text);
class q_dbg_statement q_ctx_request(const tal_t* request); // lives while a connection's request runs
ref q_ctx_remote_value(tal_t* request);

// A console line has ended: its text, "ok", "exit" or the error behind a quote, and how long it took.
void q_ctx_set_line_done(void (*done)(std::string_view text, std::string_view status, int64_t ms));
void q_ctx_set_console_close(void (*close)());
void q_ctx_console_close(); // the process ends

// An error as the console reports it, with the calls that led to it.
void q_ctx_show_err(tal_t* error);
void q_ctx_trace(const ref& answer); // the same for what others asked of us: when it failed and `\e` is 2
void q_ctx_vl_register();
