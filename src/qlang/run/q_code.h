// What the evaluator runs: a tree lowered once into nodes that know their function, their local
// slots and their built-in words. Trees stay the value that users see; nodes are never shown.
//
// A node answers a `val`: a value, or a long, float or boolean that has not been boxed into an atom
// yet, so that `i<n` and `x+1` in a loop allocate nothing.
#pragma once

#include "ops/items/result_type.h"
#include "qlang/run/q_eval.h"

// Long atoms that calls have left behind: most calls need one for their argument. The end of a
// statement frees them.
struct q_spare_atoms {
    int count = 0;
    tal_t* atoms[256] = {};

    tal_t* take(int64_t value) {
        tal_t* atom = atoms[--count];
        atom->i64 = value;
        return atom;
    }
    [[gnu::always_inline]] void give_back(tal_t* v) { // releases any value
        bool serves = v->type == -TAL_I64 && v->rc == 1 && !v->attrs && count < int(std::size(atoms));
        if (__builtin_expect(serves, 1)) atoms[count++] = v;
        else tal_release(v);
    }
    void free();
};
inline constinit thread_local q_spare_atoms q_spares;

// How a node hands its answer over: two registers. Only `val` looks inside.
struct q_out {
    uintptr_t word;
    int64_t payload;
};

class [[nodiscard]] val {
public:
    enum kind : uintptr_t { none = 0, i64 = 1, f64 = 2, b8 = 3, boxed = 8 };

    val() = default;
    val(q_out given) : word(given.word), payload(given.payload) {}
    operator q_out() && { return {std::exchange(word, 0), payload}; }
    explicit val(ref v) : word(reinterpret_cast<uintptr_t>(v.detach())) {}
    static val of(int64_t x) { return {i64, x}; }
    static val of(double x) { return {f64, std::bit_cast<int64_t>(x)}; }
    static val of(bool x) { return {b8, x}; }
    // A borrowed value: plain number atoms are copied out, anything else is shared.
    [[gnu::always_inline]] static val from(tal_t* v) {
        if (v->type < 0 && !(v->attrs & ~TAL_ATTR_NOREF)) {
            if (v->type == -TAL_I64) return {i64, v->i64};
            if (v->type == -TAL_F64) return {f64, v->i64};
            if (v->type == -TAL_B8) return {b8, v->u8};
        }
        tal_retain(v);
        return {reinterpret_cast<uintptr_t>(v), 0};
    }

    val(val&& other) noexcept : word(std::exchange(other.word, 0)), payload(other.payload) {}
    val& operator=(val&& other) noexcept {
        uintptr_t old = std::exchange(word, std::exchange(other.word, 0));
        payload = other.payload;
        if (old >= boxed) tal_release(reinterpret_cast<tal_t*>(old));
        return *this;
    }
    val(const val&) = delete;
    val& operator=(const val&) = delete;
    ~val() {
        if (word >= boxed) tal_release(reinterpret_cast<tal_t*>(word));
    }

    val copy() const {
        if (word >= boxed) tal_retain(get());
        return {word, payload};
    }

    q_out look() const { return {word, payload}; } // still owned here

    bool is(kind k) const { return word == k; }
    bool is_number() const { return word == i64 || word == f64; }
    bool is_boxed() const { return word >= boxed; }
    int64_t as_i64() const { return payload; }
    double as_f64() const { return std::bit_cast<double>(payload); }
    int64_t bits() const { return payload; }
    tal_t* get() const { return reinterpret_cast<tal_t*>(word); } // of a boxed one
    bool failed() const { return word >= boxed && get()->type == TAL_ERROR; }

    ref box() && { return ref(std::move(*this).detach()); }
    [[gnu::always_inline]] tal_t* detach() && { // the same, owned by the caller
        if (__builtin_expect(word == i64 && q_spares.count, 1)) return q_spares.take(payload);
        if (word >= boxed || !word) return reinterpret_cast<tal_t*>(std::exchange(word, 0));
        return new_atom(word, payload);
    }

private:
    [[gnu::noinline]] static tal_t* new_atom(uintptr_t word, int64_t payload) {
        return (word == i64   ? tal_i64(payload)
                : word == f64 ? tal_f64(std::bit_cast<double>(payload))
                              : tal_bool(payload))
            .detach();
    }

    val(uintptr_t w, int64_t p) : word(w), payload(p) {}
    uintptr_t word = none;
    int64_t payload = 0;
};

// A verb on two numbers that are not boxed; false when it has to be called properly.
using q_quick_fn = bool (*)(const val& x, const val& y, val& out);

struct q_node;
using q_run_fn = q_out (*)(const q_node& self, tal_t** locals);
// A comparison as a condition: 1 or 0, -1 when it has to be run properly.
using q_test_fn = int (*)(const q_node& self, tal_t** locals);

enum q_node_kind : uint8_t {
    Q_RUN_OTHER,
    Q_RUN_HOLE,
    Q_RUN_RETURN,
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
    uint8_t flags = 0; // Q_NODE_OPEN, Q_NODE_NO_RIGHT of the tree; Q_NODE_UNUSED
};
inline constexpr uint8_t Q_NODE_UNUSED = 0x40; // nobody looks at the answer
inline constexpr uint8_t Q_NODE_HOLES = 0x20;  // an argument is left out
inline constexpr uint8_t Q_NODE_FREE = 0x10;   // the name may be assigned wherever it stands

[[gnu::always_inline]] inline val q_run(const q_node& n, tal_t** locals) {
    if (n.kind < Q_RUN_CONST) return n.run(n, locals);
    return val::from(n.kind == Q_RUN_LOCAL ? locals[n.slot] : n.value);
}

// The code of a lambda or of one tree.
struct q_code {
    const q_node* const* statements;
    int32_t count;
    int32_t params, slots; // slots: parameters and locals
    int64_t scope;         // the namespace where it was made
    const int64_t* names;  // by slot
    const int64_t* types;  // declared types of the parameters; null without any
    // The only statement of a lambda without locals of its own and without declared types: most calls.
    const q_node* only;
};

// Keeps what a code refers to and the tree does not: nodes, symbols taken out of their quotes.
// Answers the list that owns it all; its first item begins with the q_code.
ref q_lower_lambda(tal_t* lambda);
ref q_lower_tree(tal_t* tree, bool only_globals = false); // `only_globals`: no frame will be there to look names up in
inline const q_code* q_code_of(const tal_t* lowered) {    // a list that is no slice
    return reinterpret_cast<const q_code*>(*reinterpret_cast<tal_t* const*>(lowered + 1) + 1);
}

// The values of a call, on one preallocated stack: a lambda finds its arguments where it wants its
// locals. What is still there is released at the end.
struct q_stack {
    tal_t** top = nullptr;
    tal_t** end = nullptr; // behind it there is still room for the parameters of as many calls as can be
};
extern constinit thread_local q_stack q_values;
bool q_stack_grow(int64_t slots); // false when there is no room

class q_args {
public:
    explicit q_args(int64_t n) {
        if (__builtin_expect(q_values.end - q_values.top < n, 0) && !q_stack_grow(n)) return;
        base = q_values.top;
        end = filled = base + n;
        q_values.top = end;
    }
    ~q_args() {
        for (tal_t** slot = filled; slot != end; ++slot) tal_release(*slot);
        if (base) q_values.top = base;
    }
    q_args(const q_args&) = delete;
    q_args& operator=(const q_args&) = delete;

    explicit operator bool() const { return base != nullptr; }
    tal_t** data() const { return base; }
    void push(ref v) { *--filled = v.detach(); } // from the last to the first
    void taken() { filled = end; }               // somebody else has released them

private:
    tal_t **base = nullptr, **filled = nullptr, **end = nullptr;
};

// Runs a lambda whose arguments, as many as it takes, lie at the top of the value stack or begin
// where it ends now. They are released, and the stack ends where they began.
q_out q_run_lambda(tal_t* lambda, const q_code& code, tal_t** slots);
const q_code* q_lambda_lower(tal_t* lambda, ref* problem);
inline tal_t* q_lambda_lowered(const tal_t* lambda) { return reinterpret_cast<tal_t* const*>(lambda + 1)[Q_LAM_CODE]; }
inline const q_code* q_lambda_code(tal_t* lambda, ref* problem) { // made by the first call; null when that fails
    tal_t* lowered = q_lambda_lowered(lambda);
    return __builtin_expect(lowered != nullptr, 1) ? q_code_of(lowered) : q_lambda_lower(lambda, problem);
}

// Node runners, by what the tree says. Those of assignment live in q_assign.cpp.
namespace run {
q_out constant(const q_node&, tal_t**);
q_out local(const q_node&, tal_t**);
q_out name(const q_node&, tal_t**);
q_out self(const q_node&, tal_t**); // `.z.s` in a lambda
q_out fail(const q_node&, tal_t**); // the value is an error to answer
q_out list(const q_node&, tal_t**);
q_out block(const q_node&, tal_t**);
q_out apply(const q_node&, tal_t**);
q_run_fn call_of(const q_node& head, int n); // the runner for a variable or `.z.s` with n arguments, all there
q_out signal(const q_node&, tal_t**);
q_out give_back(const q_node&, tal_t**);
q_out derive(const q_node&, tal_t**);
q_out if_(const q_node&, tal_t**);
q_out while_(const q_node&, tal_t**);
q_out do_(const q_node&, tal_t**);
q_out cond(const q_node&, tal_t**);
q_out global(const q_node&, tal_t**);     // a name in a lambda that is none of its locals
q_out restricted(const q_node&, tal_t**); // kids[0] with a restricted client's rights

q_out set_local(const q_node&, tal_t**);        // slot: kids[0]
q_out set_name(const q_node&, tal_t**);         // name: kids[0]
q_out change(const q_node&, tal_t**);           // name or slot +: kids[0]
q_out change_by(const q_node&, tal_t**, val y); // the same, its right side computed
q_out extend(const q_node&, tal_t**);           // name or slot ,: kids[0]
q_out store(const q_node&, tal_t**);            // name or slot, indexed by kids[1..]: kids[0]; value is a verb's
q_out store_local(const q_node&, tal_t**);      // the same for a slot with one index, and without a verb
q_out change_at_local(const q_node&, tal_t**);  // with one that is quick
} // namespace run

q_out q_set_slot(tal_t*& slot, val v); // stores into a local and answers the value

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
    q_run_fn change_local; // x+:y
    q_local_runners with_constant, with_local;
};
const q_quick_verb* q_quick(const q_op_row* row);
// The answer of such a verb written over a vector that nobody else holds; nothing when that cannot be.
ref q_quick_in_place(const q_op_row* row, ref& x, ref& y);
