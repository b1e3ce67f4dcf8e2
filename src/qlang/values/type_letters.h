// The q face of the engine's types: names and letters, the common type of two operands, and the
// small readers and tests that the whole front end shares.
#pragma once

#include "qlang/values/error_kinds.h"
#include "vec/dict.h"
#include "vec/str.h"
#include "vec/sym.h"

const char* q_type_qname(int code);
char q_type_char(int code);         // 0 for none; either sign
int8_t q_type_of_char(char letter); // 0 for none
int8_t q_type_of_qname(std::string_view name);
int8_t q_type_common(int8_t a, int8_t b); // of two vector codes; 0 for none

int8_t q_type_elem_tag(const tal_t* x); // the atom type of an item
ref q_type_empty(int8_t code);

// Readers of atoms. `strict` takes integers and times only, `count` also booleans.
bool q_type_strict_i64(const tal_t* atom, int64_t* out);
bool q_type_count_i64(const tal_t* atom, int64_t* out);
bool q_type_strict_f64(const tal_t* atom, double* out);
int64_t q_type_as_i64(const tal_t* atom);
int64_t q_type_ivec_get(const tal_t* int_vector, int64_t i); // short, int or long items

bool q_type_is_int_atom(const tal_t* x); // short, int, long
bool q_type_is_int_vec(const tal_t* x);
bool q_type_is_num_tag(int8_t code); // boolean, byte, numbers; either sign
inline bool q_type_is_table(const tal_t* x) { return x && x->type == TAL_TABLE; }
inline bool q_type_is_dict(const tal_t* x) { return x && x->type == TAL_DICT; } // keyed tables too
bool q_type_is_keyed(const tal_t* x);
bool q_type_is_plain_dict(const tal_t* x);
bool q_type_is_empty_list(const tal_t* x);
// A general list, also one of strings that is kept as a string vector (ops/rows/texts.h).
inline bool q_type_is_general(const tal_t* x) { return x && (x->type == TAL_LIST || x->type == TAL_STR); }
bool q_type_is_inf(const tal_t* atom);
bool q_type_vec_is_null(const tal_t* vec, int64_t i); // q's view: empty symbols and blanks are nulls

// Text given as a string, a char or the engine's string atom, and what else the caller counts as text.
enum : uint8_t {
    Q_TEXT_ONLY = 0,
    Q_TEXT_SYMBOLS = 1,
    Q_TEXT_BYTE_VECTORS = 2,
    Q_TEXT_BYTE_ATOMS = 4,
    Q_TEXT_BYTES = Q_TEXT_BYTE_VECTORS | Q_TEXT_BYTE_ATOMS,
};
bool q_text_of(const tal_t* x, std::string_view* out, uint8_t also = Q_TEXT_ONLY); // alive while x is
// Where a table or dictionary is stored: the header's first byte and second word.
enum : uint8_t { Q_STORED_NOT = 0, Q_STORED_SPLAYED = 1, Q_STORED_FLIPPED = 2, Q_STORED_PROVIDER = 3 };
void q_type_coord_mark(tal_t* x, uint8_t kind, int64_t sym);
uint8_t q_type_coord_kind(const tal_t* x);
int64_t q_type_coord_sym(const tal_t* x);
bool q_type_is_mounted(const tal_t* table); // it stands for what a directory holds, and does not change by itself
ref q_type_unmounted(ref x);                // the same as a value of its own
