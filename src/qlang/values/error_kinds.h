// q's errors: an engine error that carries one of q's kinds and, for some kinds, a value of its
// own: the text of a signal, the name that does not resolve, the value of an early return.
#pragma once

#include <string_view>

#include "mem/error.h"

// clang-format off
enum q_err_kind : uint8_t {
    Q_ERR_TYPE, Q_ERR_LENGTH, Q_ERR_RANK, Q_ERR_DOMAIN, Q_ERR_PARSE, Q_ERR_LIMIT, Q_ERR_NYI, Q_ERR_ASSIGN, Q_ERR_CAST,
    Q_ERR_VALUE, Q_ERR_FROM, Q_ERR_COND, Q_ERR_MATCH, Q_ERR_MISMATCH, Q_ERR_INSERT, Q_ERR_LOOP, Q_ERR_STACK, Q_ERR_STOP,
    Q_ERR_STYPE, Q_ERR_NOAMEND, Q_ERR_SPLAY, Q_ERR_PAR, Q_ERR_PART, Q_ERR_STEP, Q_ERR_DUP, Q_ERR_RESTRICTED, Q_ERR_ACCESS,
    Q_ERR_OS, Q_ERR_CONN, Q_ERR_WSFULL, Q_ERR_BADTAIL, Q_ERR_S_FAIL, Q_ERR_U_FAIL, Q_ERR_PARAMS, Q_ERR_OOM, Q_ERR_IO,
    Q_ERR_NAME, Q_ERR_INDEX, Q_ERR_RESERVE, Q_ERR_INIT, Q_ERR_RANGE, Q_ERR_SCHEMA, Q_ERR_CORRUPT, Q_ERR_CANCEL,
    Q_ERR_VERSION, Q_ERR_DUCKDB, Q_ERR_REGEX, Q_ERR_OPTION, Q_ERR_CSV, Q_ERR_PRINTF, Q_ERR_FORMAT, Q_ERR_BADFUNC,
    Q_ERR_THREADS, Q_ERR_NOFORK, Q_ERR_FORK, Q_ERR_PROC, Q_ERR_SIGNAL, Q_ERR_RETURN,
};
// clang-format on
inline constexpr int q_err_kinds = 58;
extern const char* const q_err_names[q_err_kinds];

ref q_err(q_err_kind kind);
ref q_err_signal(q_err_kind kind, tal_t* payload);
ref q_err_name(std::string_view text);                // 'name with that text
ref q_err_why(q_err_kind kind, std::string_view why); // a trace says why; who traps it gets the kind alone
ref q_err_from_text(std::string_view text);           // the kind that the text names, else 'name with the text

bool q_err_is(const tal_t* value, q_err_kind kind);
bool q_err_has_kind(const tal_t* error);          // false for an error of the engine's own
std::string_view q_err_text(const tal_t* error);  // what is shown behind the quote; alive while the error is
std::string_view q_err_class(const tal_t* error); // the kind's name, or the engine's code
bool q_err_memory_ended(const tal_t* error);      // whoever found it, the engine or q
tal_t* q_err_payload(const tal_t* error);         // borrowed; null without one
uint64_t q_err_serial(const tal_t* error); // tells errors apart even after they were freed; 0 for the shared "oom"
