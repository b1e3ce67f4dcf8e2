// What is known of a built-in word: what runs for one and for two arguments, how each is spread over lists, what it
// does to plain numbers, to enumerations and to the groups of a query, and what the parser, iterators and the wire ask
// for. The rows themselves stand on top of all that they name, in session/word_table.cpp.
//
// The functions of a row borrow their arguments and answer a new reference or an error. One that is atomic is given
// atoms and typed vectors only: lists, dictionaries and tables were taken apart before.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "qlang/values/function_value.h"

class expression;            // ops/expression/expression.h
enum class agg : uint8_t;    // ops/groups/aggregate.h
enum class tal_op : uint8_t; // ops/items/result_type.h

enum q_op_class : uint8_t {
    Q_OP_GLYPH = 1,
    Q_OP_KEYWORD = 2,
    Q_OP_ITERATOR = 3,
    Q_OP_LIBRARY = 4, // a function of .q that is no word of the language, yet the engine knows it
};
enum q_op_source : uint8_t { Q_FORM_NONE, Q_FORM_NATIVE, Q_FORM_QSRC, Q_FORM_ALIAS };

// How the result of a word relates to its arguments.
enum class q_family : uint8_t { none, atomic, aggregate, map, index, rowid, structural };
inline constexpr std::string_view q_family_names[] = {"none",  "atomic", "aggregate", "map",
                                                      "index", "rowid",  "structural"};

// How a form is spread over lists, dictionaries and tables.
enum class q_spread : uint8_t { direct, atomic, aggregate, map, index };

// What a form does with an enumeration.
enum class q_enum_use : uint8_t {
    symbols,    // works on the symbols that it stands for
    whole,      // takes it as it is
    positions,  // moves items about: works on the positions, and the answer is over the same domain
    one_domain, // takes two over one domain as they are, others as symbols
    compared,   // compares positions within one domain; looks at each symbol of the domain once, not at each item
};

// Of which arguments a form looks at one item at a time, so that a query can ask it for some rows of a column. What
// stands on the other side it takes whole.
enum class q_by_item : uint8_t { none, both, left, right };

// How the engine finds a word's value in every group of a query at once: it aggregates columns made from the
// arguments, and the value is made from what comes out.
struct q_group_rule {
    uint8_t count = 0; // of aggregates; 0 for a word that is called group by group
    agg ops[4] = {};
    // Fills in the columns, or errors in their place. The first stays empty where the engine shall not aggregate
    // such arguments. Null where the arguments themselves are aggregated.
    void (*columns)(tal_t* const* args, ref* columns) = nullptr;
    ref (*value)(const ref* totals) = nullptr; // null where the only aggregate is the value
    // The same columns as steps of an expression, so that none has to be made. False where there are no such steps.
    bool (*steps)(expression* e, const int* args, int* made) = nullptr;
};

// Which way a word sorts a vector, for queries that want only the first items of each group.
enum class q_sorts : uint8_t { no, upwards, downwards };

// One form of a word. A native without a function is not built yet and answers 'nyi.
struct q_op_spec {
    q_op_source kind = Q_FORM_NONE;
    const char* name = nullptr; // native: the inner name; q source: its name in .q; alias: the row
    tal_unary_fn f1 = nullptr;  // one of the three is set for a native
    tal_binary_fn f2 = nullptr;
    tal_vary_fn fv = nullptr;
    // Of a word written in q: what it answers for one or two plain atoms or vectors, or nothing where its text has to run.
    tal_unary_fn plain1 = nullptr;
    tal_binary_fn plain2 = nullptr;
    // The functions for a list of tables, and for two, of which long ones end with the call.
    tal_unary_fn spends1 = nullptr;
    tal_binary_fn spends2 = nullptr;
    bool of_table = false; // plain2 takes a plain vector and a table; by a variable's name the word may change that
    bool atomic = false;   // applied item by item where the function itself does not take lists
    bool texts = false;    // takes long lists of strings as the string vectors that they are kept in (ops/rows/texts.h)
    bool any_thread = false;  // looks at nothing but its arguments: for each of many texts it is called on all threads
    bool each_text = false;   // the function itself, given a string vector in the place of a text, answers for each
    bool keeps_texts = false; // a list of strings is its own answer, and not looked at character by character
    bool carriers = false;    // takes what stands for a table of another database as it is (values/provided_names.h)
    bool engine = false;      // the engine's own function: words that name the same one share its value
    q_spread spread = q_spread::direct;
    q_enum_use enums = q_enum_use::symbols;
    q_by_item by_item = q_by_item::none;
    std::optional<tal_op> op; // the operation that it is: quick on plain numbers and in place
    q_group_rule by_group;
    q_sorts sorts = q_sorts::no;
};

// What a verb leaves as it is: 0 for `+`, 1 for `*`, () for `,`.
struct q_identity {
    enum : uint8_t { none, zero, one, empty } value = none;
    bool seeds = false; // a fold begins with it
    bool fills = false; // it stands for what one of two dictionaries lacks
};

struct q_op_row {
    const char* name;
    q_op_class cls;
    q_op_spec monadic, dyadic;
    q_iter_id iterator;
    q_family family;
    bool deterministic, side_effect;
    const char *over_name, *scan_name; // `+` folds as `sum`, scans as `sums`
    uint8_t nested_fold; // an aggregate of a list of lists: 1 folds by the verb it stands for, 2 by `+`, 3 per column
    int8_t wire;         // number in the wire encoding, -1 for none
    uint8_t arguments;   // of a word that takes more than two; else 0
    q_identity identity;

    bool is(std::string_view word) const { return name[0] == word[0] && word == name; }
    const q_op_spec& form(int64_t arguments) const { return arguments == 1 ? monadic : dyadic; }
    bool calls(tal_unary_fn f) const { return monadic.f1 == f; }
    bool calls(tal_binary_fn f) const { return dyadic.f2 == f; }
    bool calls(tal_vary_fn f) const { return dyadic.fv == f; }
};

inline constinit std::span<const q_op_row> q_word_rows; // installed by the table
const q_op_row* q_ops_find(std::string_view name);
const q_op_row* q_ops_alias_target(const q_op_row* row);
const q_op_row* q_ops_nested_dyad(const q_op_row* row);
bool q_lex_is_kw_infix(std::string_view word);

// What the verb of a row, or of none, leaves as it is; null for none.
enum q_identity_use { Q_IDENTITY_ANY, Q_IDENTITY_SEED, Q_IDENTITY_FILL };
ref q_ops_identity(const q_op_row* row, q_identity_use use);
