// q's function values: one engine value of type 105 whose header byte 0 says the kind and whose
// data are slots, each owning a value or absent. Byte 1 is a view's state, byte 2 is set for what a
// restricted request made, byte 3 has a bit for each of a projection's first eight places that is open.
#pragma once

#include <span>
#include <vector>

#include "interpreter/function.h"
#include "qlang/values/type_letters.h"

struct q_op_row; // word_row.h
enum q_iter_id : int8_t { Q_NO_ITER = -1, Q_EACH = 0, Q_OVER, Q_SCAN, Q_PRIOR, Q_EACH_RIGHT, Q_EACH_LEFT };

enum q_carrier_kind : uint8_t {
    Q_LAMBDA = 1,
    Q_PROJECTION,
    Q_DERIVED,
    Q_COMPOSITION,
    Q_ITERATOR,
    Q_VIEW,
    Q_NATIVE,
    Q_FOREIGN,
};

// Slots by kind. A lambda's CODE is what the evaluator made of its body; it is no part of the value.
enum q_lambda_slot {
    Q_LAM_PARAMS, // symbol vector
    Q_LAM_BODY,   // list of statement trees
    Q_LAM_SOURCE, // char vector, braces included
    Q_LAM_NS,     // symbol atom, absent in the root
    Q_LAM_PTYPES, // long vector, absent when no parameter is typed
    Q_LAM_NAME,   // char vector, absent until it is assigned to a global
    Q_LAM_FILE,   // symbol atom
    Q_LAM_LINE,   // long atom
    Q_LAM_LOCALS, // symbol vector, parameters first: position is the slot in the frame
    Q_LAM_CODE,
    Q_LAM_GAPS, // long vector, absent when the file has nothing between the source's lines: see q_line_number
    Q_LAM_SLOTS,
};
enum q_projection_slot { Q_PROJ_FN, Q_PROJ_ROW, Q_PROJ_ARGS };
enum q_derived_slot { Q_DERIV_FN, Q_DERIV_ROW, Q_DERIV_ITER, Q_DERIV_SLOTS };

// A projection's ARGS are as many as were supplied or as its function takes, whichever is more: a
// value, `q_hole_obj` where one was left out, absent behind the last supplied one. ROW is a long atom
// with the address of the function's row, absent for none.

// The elided argument; recognised by identity, as `__tal_null` is.
extern tal_t q_hole_obj;
inline bool q_is_hole(const tal_t* x) { return x == &q_hole_obj; }
// A function of the engine or of the table of words.
inline bool q_is_builtin(const tal_t* f) { return f && f->type >= TAL_UNARY && f->type <= TAL_VARY; }

inline uint8_t q_open_places(const tal_t* projection) { return projection->bytes[3]; }

inline q_carrier_kind q_carrier(const tal_t* v) { return q_carrier_kind(v && v->type == TAL_QFN ? v->bytes[0] : 0); }
inline tal_t* q_slot(const tal_t* carrier, int i) { return tal_data<tal_t*>(carrier)[i]; }

// What a restricted request makes keeps to that request's rights, whoever calls it later.
inline bool q_fn_is_restricted(const tal_t* v) { return v && v->type == TAL_QFN && v->bytes[2]; }
// Whether the value is, or has in it, a function that would run with all the rights of its caller.
bool q_holds_free_fn(const tal_t* v);

// What a body assigns, reads and holds: each name once, in order of appearance. Null pointers are not
// collected. Inner lambdas are not entered.
struct q_lambda_scan {
    std::vector<int64_t>* locals = nullptr;     // assigned with a single colon
    std::vector<int64_t>* assigned = nullptr;   // globals: assigned with two, or with a leading dot
    std::vector<int64_t>* referenced = nullptr; // read; words of the language are not names
    std::vector<tal_t*>* constants = nullptr;   // borrowed
    void walk(tal_t* tree);
};

ref q_lambda_new(tal_t* params, tal_t* statements, std::string_view source, tal_t* ptypes);
ref q_projection_new(tal_t* fn, const q_op_row* row, tal_t** args, int64_t n, int64_t rank); // null: elided
ref q_projection_of(tal_t* fn, tal_t** args, int64_t n); // with the checks for a caller from outside
ref q_derived_new(q_iter_id iter, tal_t* fn, const q_op_row* row);
ref q_composition_new(tal_t* outer, tal_t* inner);
ref q_iterator_new(q_iter_id iter);
ref q_view_new(tal_t* expr, tal_t* deps, tal_t* text);
ref q_native_new(void* cfn, int arity, int64_t lib, int64_t sym);
ref q_foreign_new(void* object);

// Applies anything, for the rooms below the evaluator, which installs itself here. Others call q_apply.
inline ref (*q_apply_below)(tal_t* f, tal_t** args, int64_t n) = nullptr;

int q_type_num(const tal_t* x);                               // what `type` answers, for any value
bool q_is_fn(const tal_t* v);                                 // anything that applies, views and foreign values apart
int q_fn_rank(const tal_t* v);                                // arguments it takes; -1 for any number
const q_op_row* q_fn_row(const tal_t* carrier);               // the operand's row in a projection or derived function
q_iter_id q_fn_iter(const tal_t* v);                          // of an iterator or a derived function
void q_lambda_set_name(tal_t* lambda, std::string_view name); // once; inner lambdas get name@, name@@ ...
void q_lambda_set_origin(tal_t* lambda, int64_t file, int64_t line, std::span<const int64_t> gaps);
// The line of the file in which line k of a text lies that began in `first`. Comments and blank lines were left out of the
// text; for each there is the number of the line behind it, ascending.
int64_t q_line_number(int64_t first, std::span<const int64_t> gaps, int64_t k);
