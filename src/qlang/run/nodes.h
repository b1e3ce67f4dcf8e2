// What the evaluator runs: a tree lowered once into nodes that know their function, their local
// slots and their built-in words. Trees stay the value that users see; nodes are never shown.
//
// Nodes answer unboxed values, and calls find their arguments on the value stack, both of interpreter/machine.h.
#pragma once

#include "interpreter/machine.h"
#include "qlang/run/evaluation.h"

using q_out = val_out; // what running a node gives

// A verb on two numbers that are not boxed; false when it has to be called properly.
using q_quick_fn = bool (*)(const val& x, const val& y, val& out);

// What words answer for numbers, and for what is only looked at in a vector; nothing when the word has to be called.
using q_quick_word = q_out (*)(q_out x);
using q_quick_pair = q_out (*)(q_out x, q_out y);
// The same for an answer that is a short vector or text, made in `room`: over what lies there, where that gives way, and
// it may be x or y. False, and nothing has changed, for what the other two are asked. A word of one argument has no use for y.
using q_short_maker = bool (*)(const q_out& x, const q_out& y, ref& room);

struct q_node;
struct q_bare_arguments;
using q_run_fn = q_out (*)(const q_node& self, tal_t** locals);
using q_paired_word = q_out (*)(const q_node& self, val x);
// A comparison as a condition: 1 or 0, -1 when it has to be run properly.
using q_test_fn = int (*)(const q_node& self, tal_t** locals);

enum q_node_kind : uint8_t {
    Q_RUN_OTHER,
    Q_RUN_HOLE,
    Q_RUN_RETURN,
    Q_RUN_RETURN_IF, // `if[c;...;:x]` as a statement of a lambda
    Q_RUN_CONST,
    Q_RUN_LOCAL
}; // the last two need no call

struct q_node {
    q_run_fn run = nullptr;
    tal_t* value = nullptr; // constant, function, name; borrowed from the tree or kept by the code
    const q_op_row* row = nullptr;
    q_quick_fn quick = nullptr;
    q_test_fn test = nullptr;
    int64_t name = 0;
    int64_t number = 0;      // the right operand: a constant long, or the slot of a local
    mutable q_env_cell cell; // where the global of that name lies
    const q_node* const* kids = nullptr;
    int32_t count = 0;
    int32_t slot = -1;
    q_node_kind kind = Q_RUN_OTHER;
    uint8_t word = 0;           // of a call: its row among the quick words (call_word.cpp)
    uint8_t flags = 0;          // Q_NODE_OPEN, Q_NODE_NO_RIGHT of the tree; Q_NODE_UNUSED
    bool by_head = false;       // it calls, or indexes, what its first kid gives, as call_of says
    mutable bool quiet = false; // steps have found that no part of it calls a function, whatever variables hold
};
inline constexpr uint8_t Q_NODE_UNUSED = 0x40; // nobody looks at the answer
inline constexpr uint8_t Q_NODE_HOLES = 0x20;  // an argument is left out
inline constexpr uint8_t Q_NODE_FREE = 0x10;   // the name may be assigned wherever it stands
inline constexpr uint8_t Q_NODE_GLOBAL = 0x08; // the name is none of a caller's

[[gnu::always_inline]] inline val q_run(const q_node& n, tal_t** locals) {
    if (n.kind < Q_RUN_CONST) return n.run(n, locals);
    return val::from(n.kind == Q_RUN_LOCAL ? locals[n.slot] : n.value);
}

// The same as it comes, for those who look at numbers first. A value in it is theirs.
[[gnu::always_inline]] inline q_out q_run_out(const q_node& n, tal_t** locals) {
    if (n.kind < Q_RUN_CONST) return n.run(n, locals);
    return val::from(n.kind == Q_RUN_LOCAL ? locals[n.slot] : n.value);
}

namespace on_registers {
struct step_code;
struct global_loop;
} // namespace on_registers

// The code of a lambda or of one tree.
struct q_code {
    const q_node* const* statements;
    int32_t count;
    int32_t params, slots; // slots: parameters and locals
    int64_t scope;         // the namespace where it was made
    const int64_t* names;  // by slot
    const int64_t* types;  // declared types of the parameters; null without any
    // The only statement of a lambda, where it isn't a return: most calls.
    const q_node* only;
    const struct arithmetic_node* computes; // the same for numbers, where it is nothing but arithmetic (arithmetic.cpp)
    bool only_verbs;    // it computes without conditions, which steps have for less than their nodes
    q_quick_word quick; // of a word that is written in q: what it answers for a few items
    q_quick_word draws; // the same for `rand`, which may be asked only once
    mutable const on_registers::step_code* on_registers; // all of it, or null
    struct q_function_slots* functions;                  // of a lambda
};

// What application answers: a number goes on without its atom.
inline val q_unboxed(ref answer) {
    const bool number = answer && (answer->type == -TAL_I64 || answer->type == -TAL_F64 || answer->type == -TAL_B8);
    return number ? val::from(answer) : val(std::move(answer));
}

// Trees that are being evaluated, the innermost first.
struct q_evaluation {
    tal_t *tree, *lowered;
    int depth;
    const q_node* outside; // what worked in the same frame before
    q_evaluation* before;
    ref steps; // of its loops

    q_evaluation(tal_t* tree, tal_t* lowered);
    ~q_evaluation();
    q_evaluation(const q_evaluation&) = delete;
};
extern constinit thread_local q_evaluation* q_evaluations;

// Keeps what a code refers to and the tree does not: nodes, symbols taken out of their quotes.
// Answers the list that owns it all; its first item begins with the q_code.
ref q_lower_lambda(tal_t* lambda);
ref q_lower_tree(tal_t* tree, bool only_globals = false); // `only_globals`: no frame will be there to look names up in
inline const q_code* q_code_of(const tal_t* lowered) {    // a list that is no slice
    return reinterpret_cast<const q_code*>(*reinterpret_cast<tal_t* const*>(lowered + 1) + 1);
}

// A loop of globals once more, with those of these names as locals, the last of which is for the turns that are left. The
// parts say what each tree in it has become.
struct lowered_part {
    const tal_t* tree;
    const q_node* node;
};
ref q_lower_with_locals(const on_registers::global_loop& loop, std::span<const int64_t> names, const q_node** made,
                        std::vector<lowered_part>* parts);

// Runs a lambda whose arguments, as many as it takes, lie at the top of the value stack or begin
// where it ends now. They are released, and the stack ends where they began.
q_out q_run_lambda(tal_t* lambda, const q_code& code, tal_t** slots);
// Most functions that somebody types are called once, and run as nodes then. Steps are made for the second call, and for
// who will call again and again.
const q_code* q_lambda_nodes(tal_t* lambda, failure* problem); // null when that fails
const q_code* q_lambda_ready(tal_t* lambda, failure* problem); // the same with steps
failure q_make_steps(tal_t* lambda, const q_code& nodes);
failure q_keep_beside_nodes(tal_t* lambda, ref made); // as long as they are there
inline tal_t* q_lambda_lowered(const tal_t* lambda) { return reinterpret_cast<tal_t* const*>(lambda + 1)[Q_LAM_CODE]; }
// Null before the second call, and for other functions: the second word of their headers is not used.
inline const q_code* q_known_code(const tal_t* f) { return reinterpret_cast<const q_code*>(f->word[1]); }
inline bool q_draws(const tal_t* f) { // whether it is `rand`
    const q_code* const code = f && f->type == TAL_QFN ? q_known_code(f) : nullptr;
    return code && code->draws;
}
inline const q_code* q_lambda_code(tal_t* lambda, failure* problem) {
    const q_code* known = q_known_code(lambda);
    return __builtin_expect(known != nullptr, 1) ? known : q_lambda_ready(lambda, problem);
}

// Node runners, by what the tree says. Those of assignment live in assign.cpp.
namespace run {
q_out constant(const q_node&, tal_t**);
q_out local(const q_node&, tal_t**);
q_out name(const q_node&, tal_t**);
q_out self(const q_node&, tal_t**); // `.z.s` in a lambda
q_out fail(const q_node&, tal_t**); // the value is an error to answer
q_out list(const q_node&, tal_t**);
q_out block(const q_node&, tal_t**);
q_out apply(const q_node&, tal_t**);
q_out call_other(const q_node& call, tal_t* f, q_out* given, int n); // anything; the arguments are consumed
q_run_fn call_of(const q_node& head, int n); // the runner for a variable or `.z.s` with n arguments, all there
void call_directly(q_node& call,
                   int n);      // where it is one of a built-in word that allows it, with n arguments, all there
bool calls_word(const q_node&); // whether call_directly has made it such a call
q_out answer_of_word(tal_t* f, const q_op_row* row, tal_t** args, int n); // of a word that may be called so
q_quick_word quick_way_of(const q_op_row* word);                          // of a word that is written in q
q_quick_word drawing_way_of(const q_op_row* word);                        // the same for `rand`
q_quick_word quick_word_in_q(const q_node& call);                         // the same for what a call names now
q_quick_word quick_word_of(const q_node& call);                           // null where the call has none
q_quick_pair quick_pair_of(const q_node& call);
q_short_maker short_maker_of(const q_node& call);
q_quick_pair quick_fold_of(const q_node& call); // of a word on what a verb makes, as `sum x*y`; null for all others
bool is_repeatable(const q_node& call);         // of a word that does nothing but to look at its one or two arguments
q_out answer_alone(const q_node& call,
                   tal_t** args); // what such a call answers; nothing when it has to be made properly
q_out signal(const q_node&, tal_t**);
val signalled(const q_node& signal, ref text); // the error
ref error_of_text(ref text);                   // the same for who needs not know where it happened
q_out give_back(const q_node&, tal_t**);
q_out derive(const q_node&, tal_t**);
q_out if_(const q_node&, tal_t**);
bool returns(const q_node& if_, tal_t**, val& v); // runs it all but the return at its end; `v` is an error, or nothing
q_out while_(const q_node&, tal_t**);
q_out do_(const q_node&, tal_t**);
q_out while_holds(const q_node&, tal_t**);              // the same where its condition has just been found true
q_out do_times(const q_node&, tal_t**, int64_t n);      // the same with so many turns left
int64_t turns_of(const q_node& do_, tal_t**, val& why); // how many it asks for; an error in `why`, too
q_out number_loop(const q_node&, tal_t**);              // a loop of a lambda, on registers where it can
q_out global_loop(const q_node&, tal_t**);              // one whose variables are globals (global_loop.h)
bool condition(const q_node&, tal_t**, val& why);       // its truth; false with an error in `why`, too
bool truth(const q_node& condition, val& x);            // the same of what it has answered, with the error in `x`
q_out cond(const q_node&, tal_t**);
bool is_choice(const q_node&);                 // `$[...]`, however it runs
q_out global(const q_node&, tal_t**);          // a name in a lambda that is none of its locals
q_out plainly(const q_node&, tal_t**);         // a word written in q, its quick way first
q_out part_of_local(const q_node&, tal_t**);   // `d.mm`: the local is kids[0], the part's name the node's number
q_out restricted(const q_node&, tal_t**);      // kids[0] with a restricted client's rights
q_out first_rows(const q_node&, tal_t**);      // of a table in an order: `10#`price xdesc t`
q_out rows_of_sorted(const q_node&, tal_t**);  // ``(`price xdesc t)til 10``
q_out sort_of_sorted(const q_node&, tal_t**);  // `` `sym xasc`price xdesc t ``
q_out query_of_part(const q_node&, tal_t**);   // of the columns that it names: `select price from t lj u`
q_out each_of_flipped(const q_node&, tal_t**); // `","sv/:flip(a;b)`
q_out each_of_each(const q_node&, tal_t**);    // `first each","vs/:a`
q_out group_sizes(const q_node&, tal_t**);     // `count each group x`
q_out total_of_lists(const q_node&, tal_t**);  // `max each exec v by s from t`
q_out sizes_of_few(const q_node&, tal_t**);    // ``(count each group x)`a`b``
// Two words of one argument that are quicker as one, as in `count distinct x`: the runner, and what makes the answer of x.
// Null for other calls.
q_run_fn paired_call_of(const q_node& call);
q_paired_word paired_word_of(const q_node& call);

// What part_of_local answers with what the local has. The quick way is false where it may be something else than a part.
q_out part_of(const q_node& self, q_out d);
bool quick_part_of(const q_node& self, q_out d, val& out);

q_out set_local(const q_node&, tal_t**); // slot: kids[0]
q_out shorten(const q_node&, tal_t**);   // slot: y _ slot, or slot _ y with a number
q_out finish_word(const q_node& call, val x);
q_out finish_pair(const q_node& call, val x, val y); // of a word with two arguments, which are computed
q_out set_name(const q_node&, tal_t**);              // name: kids[0]
q_out set_global(const q_node&, tal_t**);            // the same for a global that may be assigned
q_out change(const q_node&, tal_t**);                // name or slot +: kids[0]
q_out change_to(const q_node&, tal_t**, val y);      // the same, its right side computed
q_out change_by(const q_node&, tal_t**, val y);      // the same for what is no pair of numbers
q_out extend(const q_node&, tal_t**);                // name or slot ,: kids[0]
q_out join_last(const q_node&, tal_t**);             // slot,kids[2] as the last use of the slot
q_out amend_last(const q_node&, tal_t**);            // @[slot;...] or .[slot;...] with a function, as the same
q_out amend_own(const q_node&, tal_t**);             // name or slot: kids[0], which is @[name;i;f] or @[name;i;f;y]
q_out store(const q_node&, tal_t**);                 // name or slot, indexed by kids[1..]: kids[0]; value is a verb's
q_out store_cell(const q_node&, tal_t**);            // the same with two indexes, both there
q_out store_local(const q_node&, tal_t**);           // for a slot with one index, and without a verb
q_out store_entry(const q_node&, tal_t**);           // under a constant symbol, which is the node's number
q_out change_at_local(const q_node&, tal_t**);       // with one that is quick
q_out store_global(const q_node&, tal_t**);          // the same two for a global
q_out change_at_global(const q_node&, tal_t**);
} // namespace run

q_out q_set_slot(tal_t*& slot, val v); // stores into a local and answers the value

// Where the variable of an assignment lies, for a plain value that takes the place of another; null when that needs
// more than to write it there.
using q_place_fn = tal_t** (*)(const q_node& self, tal_t** locals);
inline tal_t** q_local_place(const q_node& self, tal_t** locals) { return locals + self.slot; }
inline tal_t** q_global_place(const q_node& self, tal_t**) { return q_env_cell_quiet(self.cell); }

// For a local on the left and a known kind of operand on the right.
struct q_local_runners {
    q_run_fn run;
    q_test_fn test;  // of a comparison; null for the other verbs
    q_run_fn choose; // of `$[x<y;a;b]`, which has the operands of its condition beside its own
};

// Verbs that are quick with plain numbers, and the runner of `x+y`; null for most words.
struct q_quick_verb {
    q_quick_fn fn;
    q_run_fn run;
    q_run_fn change_local, change_global; // x+:y
    q_local_runners with_constant, with_local;
};
const q_quick_verb* q_quick(tal_op op);
const q_quick_verb* q_quick(const q_op_row* row);
const q_quick_verb* q_quick_of(const q_node& call); // where the node runs as that, with two arguments
// The answer of such a verb written over a vector that nobody else holds; nothing when that cannot be.
std::optional<ref> q_quick_in_place(const q_op_row* row, ref& x, ref& y);

// Locals of a lambda that hold functions, as far as its text tells.
struct q_function_slots {
    static constexpr int most = 32;
    int8_t rank[most] = {}; // 0 for all others
    bool lists[most] = {};  // that hold lists or dictionaries of functions

    bool has(int slot) const { return slot >= 0 && slot < most && rank[slot]; }
    bool lists_functions(const q_node& n) const; // whether it is such a list
    int rank_of(const q_node& n) const;          // above 0 for a function
    void note(int slot, const q_node& given);    // an assignment
    // Arguments that are only called, or indexed, are taken for functions.
    void note_arguments(const q_code& code);
};

// A whole lambda as steps; null where that can't be done, or would not be quicker.
const on_registers::step_code* q_function_on_registers(const q_code& code, const q_function_slots& functions,
                                                       node_store& store);
q_out q_enter_on_registers(tal_t* lambda, const q_code& code, q_bare_arguments& given);

// Whether the only statement of a lambda computes.
void q_find_arithmetic(q_code& code, node_store& store);

// Whether a call of the engine's `apply` is one of these.
bool q_calls(const q_node& call, std::string_view word, int arguments = 2); // this built-in word
bool q_is_first_rows(const q_node& call);
bool q_is_rows_of_sorted(const q_node& call);
bool q_is_sort_of_sorted(const q_node& call);
bool q_is_query_of_part(const q_node& call);
bool q_is_ends_of_sorted(const q_node& query);                 // `select first v by s from`v xdesc t`
bool q_is_each_of_flipped(const q_node& call, bool in_lambda); // of two arguments
bool q_is_each_of_each(const q_node& call, bool in_lambda);    // of two
bool q_is_group_sizes(const q_node& call);                     // of two
bool q_is_sizes_of_few(const q_node& call);
bool q_is_total_of_lists(const q_node& call);
