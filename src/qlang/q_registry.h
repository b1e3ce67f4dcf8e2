// The words of `Q_OPS` as function values, and the way back from a function value to its word.
#pragma once

#include "qlang/q_fn.h"

tal_err_t q_registry_init();
tal_err_t q_registry_bind_qsrc(); // the words written in q, once the first script has run
void q_registry_seal();           // from now on no built-in word can be rebound
bool q_registry_sealed();
void q_registry_destroy();

// Borrowed; null when there is no such word or form. `valence` is 1 or 2.
tal_t* q_registry_lookup(int64_t sym, int valence);
tal_t* q_registry_lookup_name(std::string_view name, int valence);
tal_t* q_registry_row_value(const q_op_row* row, int valence);
const q_op_row* q_registry_row_of(const tal_t* fn, int valence);
const q_op_row* q_registry_operand_row(const tal_t* fn);
tal_t* q_registry_wire_op_value(int number, int valence);
int q_registry_wire_op_of(const tal_t* fn, int* valence);

tal_t* q_registry_list_value();    // builds the list of its arguments: heads a list node
tal_t* q_registry_compose_value(); // heads a composition node
tal_t* q_registry_iter_value(q_iter_id id);

struct q_registry_prov {
    const char* q_name;
    int valence;
    const char* spec_name;
    bool serialisable;
};
bool q_registry_provenance(const tal_t* fn, q_registry_prov* out);

bool q_registry_is_reserved(int64_t sym);
bool q_registry_is_syntax_word(int64_t sym);
bool q_registry_locked(int64_t sym);
bool q_registry_is_infix(std::string_view word);
ref q_registry_name_reserved_words();
int64_t q_registry_name_sanitize(int64_t sym);
int64_t q_name_dedup(int64_t sym, const int64_t* used, int64_t n, bool avoid_reserved);
