// The table of q's built-in words: how each is spelt, where its one- and two-argument forms come
// from, and what the parser, application, iterators and the wire need to know of it.
//
// The functions that it names stand in the headers beside their sources; what is still to come, in q_later.h.
// They borrow their arguments and answer a new reference or an error. One that is atomic is given atoms and typed
// vectors only: lists, dictionaries and tables were taken apart before.
#pragma once

#include <string_view>

#include "lang/function.h"

enum q_op_class : uint8_t { Q_OP_GLYPH = 1, Q_OP_KEYWORD = 2, Q_OP_ITERATOR = 3 };
enum q_op_source : uint8_t { Q_FORM_NONE, Q_FORM_NATIVE, Q_FORM_QSRC, Q_FORM_ALIAS };

// One form of a word. A native without a function is not built yet and answers 'nyi.
struct q_op_spec {
    q_op_source kind = Q_FORM_NONE;
    const char* name = nullptr; // native: the inner name; q source: its name in .q; alias: the row
    tal_unary_fn f1 = nullptr;  // one of the three is set for a native
    tal_binary_fn f2 = nullptr;
    tal_vary_fn fv = nullptr;
    bool atomic = false; // applied item by item where the function itself does not take lists
    bool engine = false; // the engine's own function: words that name the same one share its value
};

struct q_op_row {
    const char* name;
    q_op_class cls;
    q_op_spec monadic, dyadic;
    const char* iterator_name;
    const char* shape; // how the result relates to the arguments: "atomic", "aggregate", ...; null for an alias
    bool deterministic, side_effect;
    const char *over_name, *scan_name; // `+` folds as `sum`, scans as `sums`
    uint8_t nested_fold; // an aggregate of a list of lists: 1 folds by the verb it stands for, 2 by `+`, 3 per column
    bool apply;
    int8_t wire; // number in the wire encoding, -1 for none
};

const q_op_row* q_ops_table(int* count);
const q_op_row* q_ops_find(std::string_view name);
const q_op_row* q_ops_alias_target(const q_op_row* row);
const q_op_row* q_ops_nested_dyad(const q_op_row* row);
bool q_lex_is_kw_infix(std::string_view word);
const char* q_ops_syntax_word(int i); // do if while select exec update delete; null outside

// What a verb answers for nothing: 0 for `+`, 1 for `*`, () for `,`. Null for none.
enum q_identity_use { Q_IDENTITY_ANY, Q_IDENTITY_SEED, Q_IDENTITY_FILL };
ref q_ops_identity(std::string_view verb, int use);
