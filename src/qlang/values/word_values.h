// The words of `Q_OPS` as function values, and the way back from a function value to its word.
#pragma once

#include "qlang/values/function_value.h"
#include "vec/sym.h"

// Words that are no functions.
enum q_syntax : int8_t { Q_NO_SYNTAX = -1, Q_DO, Q_IF, Q_WHILE, Q_SELECT, Q_EXEC, Q_UPDATE, Q_DELETE };

tal_err_t q_registry_init();
tal_err_t q_registry_bind_qsrc(); // the words written in q, once the first script has run
void q_registry_seal();           // from now on no built-in word can be rebound
bool q_registry_sealed();
bool q_registry_ready();
void q_registry_destroy();

// Borrowed; null when there is no such word or form. `valence` is 1 or 2.
tal_t* q_registry_lookup(int64_t sym, int valence);
tal_t* q_registry_lookup_name(std::string_view name, int valence);
tal_t* q_registry_row_value(const q_op_row* row, int valence);
const q_op_row* q_registry_row(int64_t sym); // what the table says of a word, or of what it is another name for
const q_op_row* q_registry_row_of(const tal_t* fn, int valence);
const q_op_row* q_registry_operand_row(const tal_t* fn);
struct q_word_fold {
    const q_op_row* word;
    tal_t* f; // null for none
};
q_word_fold q_registry_fold(const q_op_row* verb, bool scan); // `+/` is `sum`, `+\` is `sums`
tal_t* q_registry_wire_op_value(int number, int valence);
int q_registry_wire_op_of(const tal_t* fn, int* valence);

tal_t* q_registry_list_value();    // builds the list of its arguments: heads a list node
tal_t* q_registry_compose_value(); // heads a composition node
tal_t* q_registry_iter_value(q_iter_id id);

struct q_registry_prov {
    const char* q_name;
    int valence;
    int arguments; // how many it takes, which may be more than two
};
bool q_registry_provenance(const tal_t* fn, q_registry_prov* out);

bool q_registry_is_reserved(int64_t sym);
ref q_name_refused(int64_t sym); // 'assign
q_syntax q_registry_syntax(int64_t sym);
inline bool q_registry_is_syntax_word(int64_t sym) { return q_registry_syntax(sym) != Q_NO_SYNTAX; }
bool q_registry_locked(int64_t sym);
bool q_registry_is_infix(int64_t sym); // written between its arguments; functions of .q may be too
inline bool q_registry_is_infix(std::string_view word) { return q_registry_is_infix(tal_sym_find(word)); }

// Symbols of the glyphs, by character: `+` and, where it marks an assignment, `+:`.
extern int64_t q_glyph_syms[2][128];
inline int64_t q_glyph_sym(char c) { return q_glyph_syms[0][uint8_t(c) & 127]; }
inline int64_t q_marker_sym(char c) { return q_glyph_syms[1][uint8_t(c) & 127]; }

// The head of an assignment, the name `:`; a global's is written `::`.
extern int64_t q_sym_colon, q_sym_double_colon;
inline bool q_is_assign_head(const tal_t* x) { return x && x->type == -TAL_SYM && x->i64 == q_sym_colon; }
// The verb of a modified assignment: the row of `+` for the name `+:`. Null for any other name.
const q_op_row* q_marker_row(int64_t sym);

ref q_registry_name_reserved_words();
int64_t q_registry_name_sanitize(int64_t sym);
int64_t q_name_dedup(int64_t sym, const int64_t* used, int64_t n, bool avoid_reserved);
