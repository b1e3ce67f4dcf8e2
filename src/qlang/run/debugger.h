// What explains a failure: the statement that runs, the lambdas in progress, and a snapshot taken
// where an error first appears. Backtraces, `.Q.trp`, `.z.ex` and the debug prompt stand on it.
#pragma once

#include <optional>
#include <string>

#include "qlang/run/evaluation.h"

// Told of every failed application and of every failed statement of a lambda; answers the error, or
// the value that the debug prompt puts in its place.
ref q_dbg_filter(ref error, tal_t* fn, tal_t** args, int64_t n);
ref q_dbg_lambda_filter(ref error);
// While a variable's value is out of its place, no prompt opens: it would show the variable empty. The lambda's failed
// statement opens it, when all is back.
inline constinit thread_local bool q_dbg_waits = false;
// Within a trap whose handler only hears what the error says, nobody needs to know where it happened.
inline constinit thread_local bool q_dbg_untold = false;
std::optional<ref> q_dbg_load_filter(const tal_t* error); // of a script's statement; nothing when the error stands
// Keep for the trace, unless the error has its place already: what runs now, and the phrase of a query that failed.
void q_dbg_locate(const tal_t* error);
void q_dbg_locate_phrase(const tal_t* error, tal_t* phrase);

// The statement that runs while this lives. The mode says when the debug prompt opens.
enum q_dbg_mode { Q_DBG_INHERIT = -1, Q_DBG_OFF = 0, Q_DBG_CALLS = 1, Q_DBG_STATEMENTS = 2 };
class q_dbg_statement {
public:
    q_dbg_statement(std::string_view text, q_dbg_mode mode, const q_parse_place& place = {}); // the text lives as long
    ~q_dbg_statement();
    q_dbg_statement(const q_dbg_statement&) = delete;
    q_dbg_statement& operator=(const q_dbg_statement&) = delete;
};
// While one lives, the lambdas in progress around it are nobody's business: neither traces nor prompts show them.
class q_dbg_outside {
public:
    q_dbg_outside();
    ~q_dbg_outside();
    q_dbg_outside(const q_dbg_outside&) = delete;
    q_dbg_outside& operator=(const q_dbg_outside&) = delete;

private:
    int before;
};
int64_t q_dbg_statement_origin(int64_t* line); // -1 outside a script

// A protected evaluation: no prompt opens inside it.
class q_dbg_trap {
public:
    q_dbg_trap();
    ~q_dbg_trap();
    q_dbg_trap(const q_dbg_trap&) = delete;
    q_dbg_trap& operator=(const q_dbg_trap&) = delete;
    ref caught(ref result); // puts the namespace back when the result is an error

private:
    int64_t context;
};

// Reads a line at the debug prompt: false at the end of input. Without a reader nothing suspends, and where nobody sits
// at a terminal only after `\e 1`: the lines that follow were written for another place.
using q_dbg_reader = bool (*)(const std::string& prompt, std::string* line);
void q_dbg_set_reader(q_dbg_reader reader, bool attended = false);
int q_dbg_prompt_frames(); // frames that were there when the prompt opened; 0 without one

std::string q_dbg_trace(const tal_t* error); // "'type" and the calls that led to it, a line each
std::string q_dbg_brief(const tal_t* error); // the same for logs: only the last calls, and a few hundred letters
bool q_dbg_reported(const tal_t* error);     // the debug prompt has shown it
void q_dbg_snapshot_clear();
void q_dbg_reset();
bool q_dbg_may_suspend(); // whether a prompt could show the variables of functions that an error has stopped

std::optional<ref> q_dbg_self(); // `.z.s`
std::optional<ref> q_dbg_zex();  // the function that failed, and its arguments
std::optional<ref> q_dbg_zey();

ref q_dbg_trp_fn(tal_t** args, int64_t n);  // `.Q.trp`
ref q_dbg_trpd_fn(tal_t** args, int64_t n); // `.Q.trpd`
ref q_dbg_trp_dot(tal_t* x);                // `-105!x`
ref q_dbg_bt_fn(tal_t** args, int64_t n);   // `.Q.bt`
ref q_dbg_sbt_fn(tal_t* x);                 // `.Q.sbt`
