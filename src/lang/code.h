// What the evaluator runs: a form lowered once into nodes that know their word, their places and their globals.
//
// The values of a call lie on the value stack (machine.h):
//
//   locals | the function that runs | parameters | what `let` binds | captured variables |
//
// What an inner function uses is captured: it lies in a list of the call's own, which both functions hold. A function
// in that list would hold the list it lies in, and neither would ever die. So it lies there without it, and gets it
// back when it is read.
#pragma once

#include "interpreter/function.h"
#include "interpreter/machine.h"
#include "lang/environment.h"
#include "runtime/os.h"

struct talric_node;
struct talric_code;
using talric_run_fn = val_out (*)(const talric_node& self, tal_t** locals);

struct talric_node {
    enum kind_t : uint8_t { other, constant, local }; // the last two need no call

    talric_run_fn run = nullptr;
    tal_t* value = nullptr; // a constant, a word, the tree of a form; kept by the code
    union {
        talric_global* global = nullptr;
        const talric_code* body; // of a function to be made
    };
    const talric_node* const* kids = nullptr;
    int64_t number = 0; // right operand: a constant, or the slot of a local; a name; how many functions further out
    uint64_t span = 0;
    int32_t count = 0;
    int32_t slot = -1;
    kind_t kind = other;
};

// A name as a function can use it: a slot of the call, or an item of the captured variables, so many functions further
// out.
struct visible_name {
    int64_t name;
    int32_t level, place;
};

struct talric_code {
    const talric_node* const* statements;
    int32_t count;
    int32_t params, slots;           // slots: with the function and the parameters
    int32_t captured;                // variables in the list, which lies in the last slot
    const int32_t* moved;            // for each parameter its place there, or -1; null without any
    bool returns;                    // may be left early
    bool needs_outer;                // uses variables of functions further out than the next
    const talric_node* only;         // the one statement of a function without variables of its own: most calls
    const visible_name* outer_names; // that it or a function in it uses of those around it
    int32_t outer_count;
};

// The data of a lambda. Its code lies in `store`, which inner functions share.
struct talric_lambda {
    tal_t *params, *body; // names, and the forms as they were read
    tal_t* store;
    tal_t* outer; // a list: the captured variables further out
    const talric_code* code;
    tal_t* nfo;
    tal_t* home; // the captured variables of the call that made it
};
inline talric_lambda& lambda_of(tal_t* f) { return *reinterpret_cast<talric_lambda*>(f + 1); }
inline constexpr uint8_t TAL_FN_AT_HOME = 0x01; // lies among the variables that it uses, and does not hold them

// What a name of the functions around it means to a lambda; absent when it uses none of them under that name.
ref talric_captured(tal_t* f, int64_t name);

// A function that takes no arguments and is the form.
ref lower_form(tal_t* form, tal_t* nfo);

// A place in a running function where forms are evaluated that were not lowered with it: those of `eval` and of
// queries. They see the names of that place.
struct talric_place {
    const talric_node& node;
    tal_t** locals;
};
ref lower_at(const talric_place& place, tal_t* form);
ref tal_eval_at(const talric_place& place, tal_t* form);
bool tal_is_bound_at(const talric_place& place, int64_t name); // by a parameter or a `let`
ref tal_value_at(const talric_place& place, tal_t* name);      // what a name means there; absent for nothing
inline constexpr int32_t talric_counts = 1; // the node's slot: only how many rows there are is asked for
// Words that get their expressions as they stand.
using talric_form_fn = ref (*)(tal_t** args, int64_t n, const talric_place& place);

// ---- running -----------------------------------------------------------------------------------------------

inline constexpr int deepest_call = 1024;
inline constinit thread_local int call_depth = 0;

[[gnu::always_inline]] inline val run(const talric_node& n, tal_t** locals) {
    if (n.kind == talric_node::other) return n.run(n, locals);
    return val::from(n.kind == talric_node::local ? locals[n.slot] : n.value);
}
inline bool is_error(const val_out& out) {
    return __builtin_expect(out.word >= val::boxed && reinterpret_cast<tal_t*>(out.word)->type == TAL_ERROR, 0);
}

val_out refused_call(const talric_code& code, tal_t** slots); // releases the arguments and says why
val_out run_body(const talric_code& code, tal_t** slots);

// Runs a lambda whose arguments, as many as it takes, lie behind slots[0], where the value stack ends. They are
// released.
[[gnu::always_inline]] inline val_out run_lambda(tal_t* f, const talric_code& code, tal_t** slots) {
    if (__builtin_expect(tal_interrupted() || tal_stack_is_short() || call_depth >= deepest_call ||
                             call_values.end - slots < code.slots,
                         0))
        return refused_call(code, slots);
    slots[0] = f;
    call_values.top = slots + code.slots;
    ++call_depth;
    val_out answer = code.only ? val_out(run(*code.only, slots)) : run_body(code, slots);
    --call_depth;
    call_values.top = slots;
    for (int i = 1; i <= code.params; ++i) spares.give_back(slots[i]);
    return answer;
}

// Calls with arguments that are taken over. `note` gets the place of the call when it fails.
val apply_value(tal_t* f, val_out* given, int64_t n);
val apply_unary(tal_t* word, val x);
val apply_binary(tal_t* word, val x, val y);
void note_failure(const talric_node& at, tal_t** locals);
void note_failure(const talric_place& at, const tal_t* form); // in a form that was evaluated there

// Item i of a collection, without an atom for a plain number.
inline val item_of(tal_t* x, int64_t i) {
    switch (x->type) {
    case TAL_I64: return val::of(tal_data<int64_t>(x)[i]);
    case TAL_F64: return val::of(tal_data<double>(x)[i]);
    case TAL_B8: return val::of(tal_data<uint8_t>(x)[i] != 0);
    case TAL_LIST: return val::from(tal_items(x)[i]);
    default: return val(collection_elem(x, i));
    }
}

// One function called again and again with plain values.
class repeated_call {
public:
    explicit repeated_call(tal_t* f) : f(f), code(f->type == TAL_LAMBDA ? lambda_of(f).code : nullptr) {}
    val operator()(val x) {
        val_out given[] = {std::move(x)};
        return with<1>(given);
    }
    val operator()(val x, val y) {
        val_out given[] = {std::move(x), std::move(y)};
        return with<2>(given);
    }

private:
    template <int N>
    val with(val_out* given) {
        tal_t** slots = call_values.top;
        if (!code || code->params != N || !slots) return apply_value(f, given, N);
        for (int i = 0; i < N; ++i) slots[i + 1] = val(given[i]).detach();
        return run_lambda(f, *code, slots);
    }
    tal_t* f;
    const talric_code* code;
};

// The nodes of calls.cpp, forms.cpp and quick.cpp, by what the text says.
namespace talric_run {
val_out fail(const talric_node&, tal_t**); // the value is an error to answer
val_out global(const talric_node&, tal_t**);
val_out dotted(const talric_node&, tal_t**);   // number: the name
val_out below(const talric_node&, tal_t**);    // the rest of a dotted name, behind kids[0]
val_out perhaps(const talric_node&, tal_t**);  // a local that may not be bound yet, or else kids[0]
val_out captured(const talric_node&, tal_t**); // the same for one that is captured; number: how far out
val_out itself(const talric_node&, tal_t**);
val_out make_function(const talric_node&, tal_t**);

val_out set_global(const talric_node&, tal_t**); // number: the name
val_out set_local(const talric_node&, tal_t**);  // number: the whole name where it is dotted
val_out set_captured(const talric_node&, tal_t**);

val_out block(const talric_node&, tal_t**);
val_out choose(const talric_node&, tal_t**);
val_out all_of(const talric_node&, tal_t**);
val_out any_of(const talric_node&, tal_t**);
val_out attempt(const talric_node&, tal_t**);
val_out leave(const talric_node&, tal_t**);
val_out refuse_restricted(const talric_node&, tal_t**); // kids[0], unless the client has no rights
val_out eval_here(const talric_node&, tal_t**);
val_out bare_form(const talric_node&, tal_t**);   // a form that turned out to be one when it ran
val_out query(const talric_node&, tal_t**);       // kids[0]->value: the whole form; number: a talric_form_fn
val_out count_query(const talric_node&, tal_t**); // of kids[0], which may answer the count in place of a table
val_out in_order(const talric_node&, tal_t**);    // number: a native function of the kids
val_out resolve(const talric_node&, tal_t**);
val_out time(const talric_node&, tal_t**);

val_out word1(const talric_node&, tal_t**);
val_out word2(const talric_node&, tal_t**);
val_out word_n(const talric_node&, tal_t**);
val_out call(const talric_node&, tal_t**);
talric_run_fn call_of(talric_run_fn head, talric_node::kind_t kind, int n);
} // namespace talric_run

// How `word` runs on two plain numbers; null for most.
struct talric_quick {
    tal_binary_fn word;
    talric_run_fn run;
    struct on_local { // the left one a local
        talric_run_fn run, choose = nullptr;
    } with_constant, with_local; // the right one
};
const talric_quick* quick_word(tal_binary_fn word);
// `(if condition ...)` for such a comparison, whose slot and number the node has too; else null.
talric_run_fn quick_choice(talric_run_fn condition);
