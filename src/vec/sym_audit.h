// With TAL_SYM_AUDIT in the environment, whoever turns the items of a symbol vector into text has them looked at first. An
// item that is no symbol's id, as in a damaged vector, says so and ends the process; without it the text is empty.
#pragma once

#include "vec/vec.h"

extern const bool tal_sym_audits;
void tal_sym_audit(const tal_t* symbols, int64_t from, int64_t to);

inline void audit_symbols(const tal_t* v, int64_t from, int64_t to) {
    if (__builtin_expect(tal_sym_audits, 0) && v->type == TAL_SYM) tal_sym_audit(v, from, to);
}
inline void audit_symbols(const tal_t* v) { audit_symbols(v, 0, v->len); }
