// Runs q text: splits scripts into statements, shows what console lines answer, reports what fails.
#pragma once

#include <functional>
#include <string>

#include "qlang/run/evaluation.h"

// Run a script up to the first statement that fails.
failure q_ctx_run_src(std::string_view text);                              // results are not shown
failure q_ctx_run_named_src(std::string_view name, std::string_view text); // shown, under a file's name
failure q_ctx_run_file(const std::string& path);

// For whoever started the process: shows why a run failed, and answers the status to end with, 0 or the number of the
// error's kind, the first of which is 2.
int q_ctx_status(const failure& run);

// All lines of a text as one statement, as `value` reads it. `::` for a text without a statement.
ref q_ctx_eval_src(std::string_view text);

// Calls run(statement) for each statement of a script, until one answers false. True when none did.
using q_statement_fn = std::function<bool(std::string_view statement)>;
bool q_ctx_file_statements(std::string_view text, const q_statement_fn& run);

// A line typed at the prompt, or at the debugger's.
void q_ctx_run_line(std::string_view text);
void q_ctx_run_debug_line(std::string_view text);
class q_dbg_statement q_ctx_request(const tal_t* request); // lives while a connection's request runs
ref q_ctx_remote_value(tal_t* request);
ref q_ctx_whole(ref answer); // 'stop in place of what was interrupted, also where a trap made something else of it

// A console line has ended: its text, "ok", "exit" or the error behind a quote, and how long it took.
void q_ctx_set_line_done(void (*done)(std::string_view text, std::string_view status, int64_t ms));
void q_ctx_set_console_close(void (*close)());
void q_ctx_console_close(); // the process ends

// An error as the console reports it, with the calls that led to it.
void q_ctx_show_err(const tal_t* error);
void q_ctx_trace(const ref& answer); // the same for what others asked of us: when it failed and `\e` is 2
// For the log, when it failed: "ws: .z.ws handler raised an error", and why.
void q_ctx_log_failure(const std::string& what, const ref& answer, bool asked = true); // asked: with words of others
void q_ctx_vl_register();

void q_collect_when_asked();                // behind a statement, after `\g 1`
inline void (*q_collect_pages)() = nullptr; // those kept for columns of files; installed by these
