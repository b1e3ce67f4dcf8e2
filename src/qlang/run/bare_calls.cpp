// Functions like {$[x<y;x+1;2*y]}, which verbs call for each item, take arguments that need no atoms. Their one statement
// only looks at its parameters: verbs, conditions and a few words. Each of its nodes has a counterpart here that finds the
// parameters as they came; what is no pair of numbers is left to the verb or word itself, as everywhere.
#include <algorithm>

#include "qlang/run/call.h"
#include "qlang/run/function_values.h"
#include "qlang/run/lambda.h"
#include "qlang/run/nodes.h"
#include "qlang/run/plain_numbers.h"
#include "qlang/run/register_items.h"
#include "qlang/values/word_row.h"

using bare_fn = q_out (*)(const bare_node& self, q_bare_arguments& x);

// One step of a translated statement. What run answers belongs to its caller, while constant stays
// with the q_node and is only borrowed. In a run without a frame, an answer whose word is 0 means
// that the step gave up.
struct bare_node {
    bare_fn run = nullptr;
    const q_node* node = nullptr; // what it stands for
    const bare_node* kids[q_bare_arguments::most] = {};
    q_out constant = {};           // the right operand
    // Slots in the arguments. only_looks() sets left to -1 where the left operand is the constant;
    // for amend_own() and extend_own() it is the slot of the value they change.
    int32_t left = -1, right = -1; // operands that are parameters
    int32_t params = 0;
    bool computes = false; // nothing but arithmetic and conditions on numbers
    bool chooses = false;  // there are conditions
    q_quick_word word = nullptr;
    q_quick_pair pair = nullptr;
};

namespace {

// The values are indices into the tables of runners, so their order has to match the rows written
// in runners_of().
enum place { inner, parameter, fixed };

// A word from val::boxed on is an address, and a new holder needs a reference of its own. Smaller
// words are kinds of plain values, with nothing to count.
q_out shared(q_out x) {
    if (x.word >= val::boxed) tal_retain(reinterpret_cast<tal_t*>(x.word));
    return x;
}

// A number leaves its atom.
val bare(q_out x) { return x.word >= val::boxed ? q_unboxed(val(x).box()) : val(x); }

q_out a_parameter(const bare_node& self, q_bare_arguments& x) { return shared(x.all[self.left]); }
q_out a_constant(const bare_node& self, q_bare_arguments&) { return shared(self.constant); }

// Arithmetic alone runs without a frame, as nobody can look at it, and gives up where it meets more than numbers.
bool is_alone(const q_bare_arguments& x) { return !x.names; }

// ---- verbs ----

template <place Left>
[[gnu::always_inline]] inline q_out left_of(const bare_node& self, q_bare_arguments& x) {
    // A parameter is borrowed here, as plain numbers need no reference; properly() adds one where
    // the slow way consumes its operands. An inner operand is already owned.
    if constexpr (Left == parameter) return x.all[self.left];
    return self.kids[0]->run(*self.kids[0], x);
}
template <place Right>
[[gnu::always_inline]] inline q_out right_of(const bare_node& self, q_bare_arguments& x) {
    if constexpr (Right == parameter) return x.all[self.right];
    if constexpr (Right == fixed) return self.constant;
    return self.kids[1]->run(*self.kids[1], x);
}

// What is no pair of plain numbers. What was made for the verb is consumed.
template <bool OwnLeft, bool OwnRight>
[[gnu::noinline]] q_out properly(const bare_node& self, q_out x, q_out y) {
    // Both operands become owned before either is tested, so that an early return releases both,
    // wherever they came from.
    val a = bare(OwnLeft ? x : shared(x)), b = bare(OwnRight ? y : shared(y)), out;
    if (a.failed()) return a;
    const q_node& node = *self.node;
    // Three ways, from cheap to general: the quick function, vectors in place, and then the row
    // with an array of operands. One that declines leaves the operands to the next.
    if (q_quick(node.row)->fn(a, b, out)) return out;
    ref left = std::move(a).box(), right = std::move(b).box();
    if (tal_is_vector(left) || tal_is_vector(right)) {
        if (std::optional<ref> answer = q_quick_in_place(node.row, left, right)) return val(std::move(*answer));
    }
    tal_t* args[] = {left, right};
    q_works(node);
    return q_unboxed(q_apply_row(node.value, node.row, args, 2));
}

template <tal_op Op, place Left, place Right>
q_out verb(const bare_node& self, q_bare_arguments& x) {
    q_out b = right_of<Right>(self, x), out;
    // q evaluates from right to left, so an error on the right is answered before the left operand
    // has run.
    if (Right == inner && q_is_error(b)) return b;
    q_out a = left_of<Left>(self, x);
    // An error or empty answer on the left needs no test here: it is no plain number, so it ends
    // in the empty answer below or in properly(), which returns a failed left operand.
    if (q_on_plain<Op>(a, b, out)) return out;
    if (is_alone(x)) return {};
    return properly<Left == inner, Right == inner>(self, a, b);
}

// ---- conditions ----

// Of what is neither a boolean nor a long. An error is in `why`.
[[gnu::noinline]] bool truth(const bare_node& condition, q_out answer, q_out& why) {
    bool yes = false;
    // The answer is consumed. either() passes one variable as both answer and `why`, which works
    // because answer comes by value.
    ref value = val(answer).box();
    if (!value.failed()) {
        if (failure problem = q_truth_err(value, &yes)) value = std::move(problem), q_works(*condition.node);
    }
    why = value.failed() ? val(std::move(value)) : val();
    return yes;
}

// Nothing is left to clean up when a branch begins, so that it takes over the frame.
q_out either(const bare_node& self, q_bare_arguments& x) {
    q_out answer = self.kids[0]->run(*self.kids[0], x);
    // This holds for booleans and longs, where all but 0 is true: `$[2;a;b]` takes a. For other
    // kinds truth() replaces it.
    bool yes = answer.payload != 0;
    if (__builtin_expect(answer.word != val::b8 && answer.word != val::i64, 0)) {
        if (is_alone(x)) return {};
        yes = truth(*self.kids[0], answer, answer);
        if (answer.word) return answer;
    }
    if (yes) return self.kids[1]->run(*self.kids[1], x);
    return self.kids[2]->run(*self.kids[2], x);
}

// `$[x<2;a;b]` of longs. Each branch has a jump of its own, which the processor foresees better.
template <tal_op Op>
[[gnu::always_inline]] inline bool holds(int64_t a, int64_t b) {
    // on_longs() leaves a boolean: 1<2 gives bits of 1, and choose() goes on to kids[1].
    val yes;
    on_longs<Op>(a, b, yes);
    return yes.bits();
}
template <tal_op Op, place Right>
q_out choose(const bare_node& self, q_bare_arguments& x) {
    const q_out &a = x.all[self.left], &b = Right == parameter ? x.all[self.right] : self.constant;
    // Nothing has run yet, so either() can start with the whole condition, which is still there as
    // kids[0].
    if (__builtin_expect(a.word != val::i64 || b.word != val::i64, 0)) return either(self, x);
    if (holds<Op>(a.payload, b.payload)) return self.kids[1]->run(*self.kids[1], x);
    return self.kids[2]->run(*self.kids[2], x);
}

// A constant on the left has no row of its own: it uses row 0 and runs as kid 0 through
// a_constant(). That is why there are two rows for three places.
struct runners {
    bare_fn verb[2][3]; // by place of the left and the right operand
    bare_fn choose[3];  // with a parameter on the left
};
template <tal_op Op>
constexpr runners runners_of() {
    runners r{{{verb<Op, inner, inner>, verb<Op, inner, parameter>, verb<Op, inner, fixed>},
               {verb<Op, parameter, inner>, verb<Op, parameter, parameter>, verb<Op, parameter, fixed>}},
              {}};
    // Only comparisons give a truth to jump on. The entries left null, choose[inner] among them,
    // make choice() keep either().
    if constexpr (is_compare(Op)) r.choose[parameter] = choose<Op, parameter>, r.choose[fixed] = choose<Op, fixed>;
    return r;
}
template <tal_op... Op>
constexpr auto runners_for() {
    // Ops outside the list keep null entries. operands() takes its entry without a test, so each
    // verb that q_quick_of() accepts has to be listed below.
    std::array<runners, size_t(tal_op::fill) + 1> all{};
    ((all[size_t(Op)] = runners_of<Op>()), ...);
    return all;
}
constexpr auto verbs =
    runners_for<tal_op::add, tal_op::sub, tal_op::mul, tal_op::div, tal_op::mod, tal_op::idiv, tal_op::lt, tal_op::gt,
                tal_op::le, tal_op::ge, tal_op::eq, tal_op::ne, tal_op::min2, tal_op::max2>();

// ---- words ----

q_out one_word(const bare_node& self, q_bare_arguments& x) {
    val a = self.kids[0]->run(*self.kids[0], x);
    if (a.failed()) return a;
    // A word of 0 says that there is no quick form or that it declined. Only then does the
    // argument move on to finish_word().
    const q_out answer = self.word ? self.word(a.look()) : q_out{};
    return answer.word ? answer : run::finish_word(*self.node, std::move(a));
}
q_out word_of_parameter(const bare_node& self, q_bare_arguments& x) { // which is only looked at
    // The quick word borrows the parameter without touching its count. A reference is taken just
    // for finish_word(), which consumes its argument.
    const q_out a = x.all[self.left], answer = self.word ? self.word(a) : q_out{};
    return answer.word ? answer : run::finish_word(*self.node, val(shared(a)));
}
q_out word_of_two(const bare_node& self, q_bare_arguments& x) {
    val given[2];
    // The right operand runs first. If the left one fails after it, the array releases the right
    // one.
    for (int i : {1, 0}) {
        given[i] = self.kids[i]->run(*self.kids[i], x);
        if (given[i].failed()) return std::move(given[i]);
    }
    const q_out answer = self.pair ? self.pair(given[0].look(), given[1].look()) : q_out{};
    return answer.word ? answer : run::finish_pair(*self.node, std::move(given[0]), std::move(given[1]));
}
// The same for a constant or parameter and a parameter.
q_out word_beside_parameter(const bare_node& self, q_bare_arguments& x) {
    const q_out a = self.left < 0 ? self.constant : x.all[self.left], b = x.all[self.right];
    const q_out answer = self.pair ? self.pair(a, b) : q_out{};
    return answer.word ? answer : run::finish_pair(*self.node, val(shared(a)), val(shared(b)));
}
// `k in 0,n` needs no list of the two.
q_out in_two(const bare_node& self, q_bare_arguments& x) {
    val given[3];
    for (int i : {2, 1, 0}) {
        given[i] = self.kids[i]->run(*self.kids[i], x);
        if (given[i].failed()) return std::move(given[i]);
    }
    // With k and n both 3, 3=0 fails but 3=3 holds, which gives 1b. Equal payloads settle this for
    // longs only, so one operand of another kind sends all three the long way.
    if (given[0].is(val::i64) && given[1].is(val::i64) && given[2].is(val::i64))
        return val::of(given[0].bits() == given[1].bits() || given[0].bits() == given[2].bits());
    // kids[2] of the q_node is the call of `,`. Its list is made first and then given to `in`,
    // which is the node itself.
    val list = run::finish_pair(*self.node->kids[2], std::move(given[1]), std::move(given[2]));
    return list.failed() ? std::move(list) : val(run::finish_pair(*self.node, std::move(given[0]), std::move(list)));
}

// ---- `@[x;i;+;y]` and `x,y` of the function's own x ----
//
// It is changed where it lies, and given back. These do nothing for other values, so they are for calls without a frame.

q_out amend_own(const bare_node& self, q_bare_arguments& x) {
    // fill() takes this node only where both operands compute, so y and i are plain numbers and
    // giving up leaves nothing to release.
    const q_out y = self.kids[1]->run(*self.kids[1], x), i = self.kids[0]->run(*self.kids[0], x);
    const auto leaves = [](auto&&...) { return false; };
    q_out& own = x.all[self.left];
    // number counts the ops from 1; fill() refuses 0. Until the exchange below, the slot still
    // holds the value, so the caller can try another way with it.
    if (!y.word || !i.word || !on_registers::amend_at(tal_op(self.node->number - 1), own, i, y, leaves)) return {};
    return std::exchange(own, q_out{});
}
q_out extend_own(const bare_node& self, q_bare_arguments& x) {
    const q_out y = self.kids[0]->run(*self.kids[0], x);
    auto* own = reinterpret_cast<tal_t*>(x.all[self.left].word);
    if (!y.word || x.all[self.left].word < val::boxed || !append_number(own, y)) return {};
    // The reference has moved to the answer. Were the slot not emptied, the value would have two
    // holders for one count.
    x.all[self.left] = {};
    return {uintptr_t(own), 0};
}
bool changes_own(const bare_node& only) { return only.run == amend_own || only.run == extend_own; }

// ---- calls ----

[[gnu::noinline]] q_out failed_inside(q_out answer) {
    bool ends;
    return q_after_failure(answer, &ends);
}

// The function is held by the caller.
template <int N>
[[gnu::always_inline]] inline q_out enter(tal_t* lambda, const q_code& code, q_bare_arguments& given) {
    given.begin();
    const struct releases { // also when memory ends
        q_bare_arguments& given;
        ~releases() { given.release(N); }
    } at_end{given};
    q_frame* frame = &q_frame_slots[q_frames.depth++];
    // The empty asm makes the compiler keep the address in a register and forget how it was
    // derived, so the stores below go through it.
    asm("" : "+r"(frame));
    frame->names = code.names;
    // The cast hides that these are pairs of word and payload, not tal_t pointers; count is stored
    // as minus N with them.
    frame->values = reinterpret_cast<tal_t**>(&given);
    frame->lambda = lambda;
    frame->count = -N;
    const int64_t scope = q_env_scope(code.scope);
    q_out answer = code.bare->run(*code.bare, given);
    // failed_inside() runs while the frame still stands, q_failed_call() once scope and depth are
    // back to those of the caller.
    if (q_is_error(answer)) answer = failed_inside(answer);
    q_env_scope_now = scope;
    --q_frames.depth;
    return q_is_error(answer) ? q_failed_call(answer, lambda) : answer;
}

// ---- from nodes to their counterparts ----

class translation {
public:
    translation(node_store& store, int params) : store(store), params(params) {}

    // Translation is all or nothing: a kid without a counterpart makes its parent null too, up to
    // the root. The node is filled on the stack first, so a refused one takes no place in the
    // store.
    const bare_node* node(const q_node& n) {
        bare_node made{.node = &n, .params = params};
        if (!fill(made, n)) return nullptr;
        bare_node* kept = store.make<bare_node>();
        if (kept) *kept = made;
        return kept;
    }

private:
    node_store& store;
    int params;

    static place place_of(const q_node& n) {
        return n.kind == Q_RUN_LOCAL ? parameter : n.kind == Q_RUN_CONST ? fixed : inner;
    }
    bool kids_of(bare_node& made, const q_node* const* kids, int n) {
        for (int i = 0; i < n; ++i)
            if (!(made.kids[i] = node(*kids[i]))) return false;
        return true;
    }
    // For `$[x<y;x+1;2*y]` the three kids compute, so both flags are set; `x+1` alone has only
    // computes. Parameters count as numbers because q_compute() checks them beforehand.
    static void compute(bare_node& made, int kids) {
        made.chooses = kids == 3 || std::any_of(made.kids, made.kids + kids, [](auto* kid) { return kid->chooses; });
        made.computes = std::all_of(made.kids, made.kids + kids, [](const bare_node* kid) {
            return kid->computes || kid->run == a_parameter ||
                   (kid->run == a_constant && kid->constant.word < val::boxed);
        });
    }
    static q_out look_at(tal_t* v) { // it belongs to the node
        const val x = val::from(v);
        return x.look();
    }

    bool fill(bare_node& made, const q_node& n) {
        if (n.kind == Q_RUN_LOCAL) return made.run = a_parameter, made.left = n.slot, true;
        if (n.kind == Q_RUN_CONST) return made.run = a_constant, made.constant = look_at(n.value), true;
        if (n.kind != Q_RUN_OTHER || n.flags || !n.kids) return false;
        if (run::is_choice(n))
            return n.count == 3 && kids_of(made, n.kids, 3) && choice(made, *n.kids[0]) && (compute(made, 3), true);
        if (q_quick_of(n)) return kids_of(made, n.kids + 1, 2) && operands(made, n) && (compute(made, 2), true);
        if (n.run == run::amend_last || n.run == run::join_last) { // of the lambda's statement
            const bool amends = n.run == run::amend_last;
            // In `@[x;i;+;y]` i is kids[2] and y is kids[4]; in `x,y` y is kids[2]. x itself is
            // not translated, as n.slot names it.
            const q_node* const parts[] = {n.kids[2], amends ? n.kids[4] : nullptr};
            if (parts[0]->kind == Q_RUN_LOCAL && parts[0]->slot == n.slot) return false; // `x,x`
            if ((amends && !n.number) || !kids_of(made, parts, 1 + amends)) return false;
            made.run = amends ? amend_own : extend_own;
            made.left = n.slot;
            return compute(made, 1 + amends), made.computes;
        }
        const int given = n.count - 1;
        if (run::calls_word(n)) {
            made.run = given == 1 ? one_word : word_of_two;
            made.word = run::quick_word_of(n);
            made.pair = run::quick_pair_of(n);
            if (is_in_two(n)) {
                const q_node* const parts[] = {n.kids[1], n.kids[2]->kids[1], n.kids[2]->kids[2]};
                return made.run = in_two, kids_of(made, parts, 3);
            }
            // only_looks() has to come after kids_of(), since it reads the constant of kid 0.
            return kids_of(made, n.kids + 1, given) && (only_looks(made, n), true);
        }
        return false;
    }

    static bool is_in_two(const q_node& n) {
        const auto calls = [](const q_node& call, std::string_view word) {
            return call.kind == Q_RUN_OTHER && !call.flags && run::quick_pair_of(call) && call.row->name == word;
        };
        return calls(n, "in") && n.kids[1]->kind >= Q_RUN_CONST && calls(*n.kids[2], ",");
    }
    static void only_looks(bare_node& made, const q_node& n) {
        // A word with one argument has a count of 2, so first and last are then the same node.
        const q_node &first = *n.kids[1], &last = *n.kids[n.count - 1];
        if (last.kind != Q_RUN_LOCAL || first.kind < Q_RUN_CONST) return;
        made.run = n.count == 2 ? word_of_parameter : word_beside_parameter;
        made.left = first.kind == Q_RUN_LOCAL ? first.slot : -1;
        made.right = last.slot;
        made.constant = made.kids[0]->constant;
    }

    static bool operands(bare_node& made, const q_node& n) {
        const place left = place_of(*n.kids[1]), right = place_of(*n.kids[2]);
        made.run = verbs[size_t(*n.row->dyadic.op)].verb[left == parameter][right];
        // Slots and constant are copied whatever the operands are. The runner picked by place
        // reads only those that apply.
        made.left = n.kids[1]->slot;
        made.right = n.kids[2]->slot;
        made.constant = made.kids[1]->constant;
        return true;
    }
    // either() fits every condition. `$[x<2;a;b]` gets choose() instead, while `$[2>x;a;b]`, with
    // its parameter on the right, stays with either().
    static bool choice(bare_node& made, const q_node& condition) {
        made.run = either;
        if (!q_quick_of(condition) || place_of(*condition.kids[1]) != parameter) return true;
        const bare_fn quick = verbs[size_t(*condition.row->dyadic.op)].choose[place_of(*condition.kids[2])];
        if (!quick) return true;
        made.run = quick;
        made.left = made.kids[0]->left;
        made.right = made.kids[0]->right;
        made.constant = made.kids[0]->constant;
        return true;
    }
};

} // namespace

// An empty answer tells the caller to take another way; the arguments are not released here.
q_out q_compute(const q_code& code, q_bare_arguments& given, unsigned lent) {
    const bare_node& only = *code.computes;
    // With left 1 and lent 2, 2>>1&1 is 1: the value is lent, own becomes -1, and the loop below
    // refuses it as boxed.
    const int own = changes_own(only) && !(lent >> only.left & 1) ? only.left : -1;
    for (int i = 0; i < code.params; ++i)
        if (given.all[i].word >= val::boxed && i != own) return {};
    // is_alone() reads this, so it must be cleared before anything runs.
    given.names = nullptr;
    return only.run(only, given);
}

template <int N>
q_out q_enter_bare(tal_t* lambda, const q_code& code, q_bare_arguments& given) {
    // Atoms are unboxed before the body starts, so that its verbs meet plain numbers at once.
    for (int i = 0; i < N; ++i)
        if (given.all[i].word >= val::boxed) given.set(i, bare(given.all[i]));
    return enter<N>(lambda, code, given);
}
// The template's body is only in this file, so each count of arguments that callers use needs its
// line here.
template q_out q_enter_bare<1>(tal_t*, const q_code&, q_bare_arguments&);
template q_out q_enter_bare<2>(tal_t*, const q_code&, q_bare_arguments&);
template q_out q_enter_bare<3>(tal_t*, const q_code&, q_bare_arguments&);
template q_out q_enter_bare<4>(tal_t*, const q_code&, q_bare_arguments&);
template q_out q_enter_bare<5>(tal_t*, const q_code&, q_bare_arguments&);
template q_out q_enter_bare<6>(tal_t*, const q_code&, q_bare_arguments&);
template q_out q_enter_bare<7>(tal_t*, const q_code&, q_bare_arguments&);
template q_out q_enter_bare<8>(tal_t*, const q_code&, q_bare_arguments&);

void q_on_bare_arguments(q_code& code, node_store& store) {
    const bare_node* only = translation(store, code.params).node(*code.only);
    if (!only) return;
    if (only->computes) code.computes = only;
    code.only_verbs = only->computes && !only->chooses;
    // Those two answer nothing for other values, and enter() would pass that on as the result.
    // They are left to q_compute(), where an empty answer means giving up.
    if (!changes_own(*only)) code.bare = only;
}
