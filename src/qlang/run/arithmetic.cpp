// Functions of nothing but arithmetic, like {$[x<y;x+1;2*y]}, answer numbers without a frame, as nobody can look into them.
// Each node of their one statement has a counterpart here that finds the parameters as they came. Where one meets more than
// numbers it answers nothing, and the function is called properly.
#include "qlang/run/function_values.h"
#include "qlang/run/lambda.h"
#include "qlang/run/nodes.h"
#include "qlang/run/plain_numbers.h"
#include "qlang/run/register_items.h"
#include "qlang/values/word_row.h"

using arithmetic_fn = q_out (*)(const arithmetic_node& self, q_bare_arguments& x);

// One step of the computation. run is handed the node itself and finds its operands through it,
// either by running kids or straight in the argument array. An answer whose word is 0 means that
// there is none.
struct arithmetic_node {
    arithmetic_fn run = nullptr;
    const arithmetic_node* kids[3] = {};
    q_out constant = {};           // the right operand
    // amend_own and extend_own keep in left the parameter they change.
    int32_t left = -1, right = -1; // operands that are parameters
    tal_op amends = {};
    // Set on a node when it or a node below it is a condition.
    bool chooses = false; // there are conditions
};

namespace {

// The order counts: these values are the column numbers in the tables of runners.
enum place { inner, parameter, fixed };

q_out a_parameter(const arithmetic_node& self, q_bare_arguments& x) { return x.all[self.left]; }
q_out a_constant(const arithmetic_node& self, q_bare_arguments&) { return self.constant; }

// ---- verbs ----

template <place Left>
[[gnu::always_inline]] inline q_out left_of(const arithmetic_node& self, q_bare_arguments& x) {
    // A constant on the left has no case of its own. In `2*y` the 2 is answered by a_constant, run
    // through kids[0].
    if constexpr (Left == parameter) return x.all[self.left];
    return self.kids[0]->run(*self.kids[0], x);
}
template <place Right>
[[gnu::always_inline]] inline q_out right_of(const arithmetic_node& self, q_bare_arguments& x) {
    if constexpr (Right == parameter) return x.all[self.right];
    if constexpr (Right == fixed) return self.constant;
    return self.kids[1]->run(*self.kids[1], x);
}

template <tal_op Op, place Left, place Right>
q_out verb(const arithmetic_node& self, q_bare_arguments& x) {
    const q_out b = right_of<Right>(self, x), a = left_of<Left>(self, x);
    q_out out;
    return q_on_plain<Op>(a, b, out) ? out : q_out{};
}

// ---- conditions ----

q_out either(const arithmetic_node& self, q_bare_arguments& x) {
    const q_out answer = self.kids[0]->run(*self.kids[0], x);
    // A word of another kind cannot decide, so there is no answer. Otherwise only the branch taken
    // is run, and the other may hold operands that would not compute.
    if (__builtin_expect(answer.word != val::b8 && answer.word != val::i64, 0)) return {};
    if (answer.payload) return self.kids[1]->run(*self.kids[1], x);
    return self.kids[2]->run(*self.kids[2], x);
}

// `$[x<2;a;b]` of longs. Each branch has a jump of its own, which the processor foresees better.
template <tal_op Op>
[[gnu::always_inline]] inline bool holds(int64_t a, int64_t b) {
    val yes;
    on_longs<Op>(a, b, yes);
    return yes.bits();
}
template <tal_op Op, place Right>
q_out choose(const arithmetic_node& self, q_bare_arguments& x) {
    const q_out &a = x.all[self.left], &b = Right == parameter ? x.all[self.right] : self.constant;
    // Operands that are not both longs go the general way, which runs the condition from kids[0].
    // That child is therefore needed even though the quick way never touches it.
    if (__builtin_expect(a.word != val::i64 || b.word != val::i64, 0)) return either(self, x);
    if (holds<Op>(a.payload, b.payload)) return self.kids[1]->run(*self.kids[1], x);
    return self.kids[2]->run(*self.kids[2], x);
}

struct runners {
    arithmetic_fn verb[2][3]; // by place of the left and the right operand
    arithmetic_fn choose[3];  // with a parameter on the left
};
template <tal_op Op>
constexpr runners runners_of() {
    runners r{{{verb<Op, inner, inner>, verb<Op, inner, parameter>, verb<Op, inner, fixed>},
               {verb<Op, parameter, inner>, verb<Op, parameter, parameter>, verb<Op, parameter, fixed>}},
              {}};
    // Other verbs keep null here, as does a computed right operand, and choice() then stays with
    // either.
    if constexpr (is_compare(Op)) r.choose[parameter] = choose<Op, parameter>, r.choose[fixed] = choose<Op, fixed>;
    return r;
}
template <tal_op... Op>
constexpr auto runners_for() {
    std::array<runners, size_t(tal_op::fill) + 1> all{};
    ((all[size_t(Op)] = runners_of<Op>()), ...);
    return all;
}
// operands() takes its entry without a test for null, so an op that q_quick_of lets through has to
// be in this list.
constexpr auto verbs =
    runners_for<tal_op::add, tal_op::sub, tal_op::mul, tal_op::div, tal_op::mod, tal_op::idiv, tal_op::lt, tal_op::gt,
                tal_op::le, tal_op::ge, tal_op::eq, tal_op::ne, tal_op::min2, tal_op::max2>();

// ---- `@[x;i;+;y]` and `x,y` of the function's own x, which is changed where it lies, and given back ----

q_out amend_own(const arithmetic_node& self, q_bare_arguments& x) {
    // Both operands are computed before the parameter is touched. If one gives no answer, x is
    // still as it came when the function is called properly.
    const q_out y = self.kids[1]->run(*self.kids[1], x), i = self.kids[0]->run(*self.kids[0], x);
    const auto leaves = [](auto&&...) { return false; };
    q_out& own = x.all[self.left];
    if (!y.word || !i.word || !on_registers::amend_at(self.amends, own, i, y, leaves)) return {};
    // The list moves from the argument slot into the answer. Left in both places, one reference
    // would have two holders.
    return std::exchange(own, q_out{});
}
q_out extend_own(const arithmetic_node& self, q_bare_arguments& x) {
    const q_out y = self.kids[0]->run(*self.kids[0], x);
    auto* own = reinterpret_cast<tal_t*>(x.all[self.left].word);
    // A word from val::boxed upwards is a pointer and a smaller one is not, so own may only be
    // followed after this comparison.
    if (!y.word || x.all[self.left].word < val::boxed || !append_number(own, y)) return {};
    x.all[self.left] = {};
    return {uintptr_t(own), 0};
}
bool changes_own(const arithmetic_node& only) { return only.run == amend_own || only.run == extend_own; }

// ---- from nodes to their counterparts ----

class translation {
public:
    explicit translation(node_store& store) : store(store) {}

    // Recurses through fill and kids_of. The node is made on the stack first and takes room in the
    // store only once it and its children are known to fit. Null also comes back when the store
    // gives no room.
    const arithmetic_node* node(const q_node& n) { // null for what is more than arithmetic
        arithmetic_node made;
        if (!fill(made, n)) return nullptr;
        auto* kept = store.make<arithmetic_node>();
        if (kept) *kept = made;
        return kept;
    }

private:
    node_store& store;

    static place place_of(const q_node& n) {
        return n.kind == Q_RUN_LOCAL ? parameter : n.kind == Q_RUN_CONST ? fixed : inner;
    }
    bool kids_of(arithmetic_node& made, const q_node* const* kids, int n) {
        for (int i = 0; i < n; ++i) {
            // One child that is more than arithmetic ends the translation, and the null travels up
            // to the root.
            if (!(made.kids[i] = node(*kids[i]))) return false;
            made.chooses |= made.kids[i]->chooses;
        }
        return true;
    }

    bool fill(arithmetic_node& made, const q_node& n) {
        if (n.kind == Q_RUN_LOCAL) return made.run = a_parameter, made.left = n.slot, true;
        if (n.kind == Q_RUN_CONST) {
            made.run = a_constant;
            made.constant = val::from(n.value).look();
            // Only constants that are no pointers are kept, so a node never has a reference to
            // release.
            return made.constant.word < val::boxed;
        }
        if (n.kind != Q_RUN_OTHER || n.flags || !n.kids) return false;
        // choice() copies the operands of the condition from kids[0], so the children have to be
        // filled in before it is called. A choice with more than three parts is refused.
        if (run::is_choice(n))
            return n.count == 3 && kids_of(made, n.kids, 3) && (choice(made, *n.kids[0]), made.chooses = true);
        // The operands of a verb begin at n.kids[1], so they are one place lower in made.kids:
        // n.kids[2] becomes made.kids[1].
        if (q_quick_of(n)) return kids_of(made, n.kids + 1, 2) && (operands(made, n), true);
        const bool amends = n.run == run::amend_last; // of the lambda's statement
        if (!amends && n.run != run::join_last) return false;
        const q_node* const parts[] = {n.kids[2], amends ? n.kids[4] : nullptr};
        const auto is_own = [&](const q_node* part) {
            return part && part->kind == Q_RUN_LOCAL && part->slot == n.slot;
        };
        if (std::ranges::any_of(parts, is_own) || (amends && !n.number)) return false; // `x,x`
        made.run = amends ? amend_own : extend_own;
        made.left = n.slot;
        // For an amend the number is the op plus one, with 0 for none, which was refused above. A
        // number of 1 thus means op 0. extend_own does not read this field.
        made.amends = tal_op(n.number - amends);
        return kids_of(made, parts, 1 + amends);
    }

    // Copies slots and constant whatever the operands are. A value that means nothing for its
    // operand does no harm, as the runner chosen by place does not read it.
    static void operands(arithmetic_node& made, const q_node& n) {
        const place left = place_of(*n.kids[1]), right = place_of(*n.kids[2]);
        made.run = verbs[size_t(*n.row->dyadic.op)].verb[left == parameter][right];
        made.left = n.kids[1]->slot;
        made.right = n.kids[2]->slot;
        made.constant = made.kids[1]->constant;
    }
    // Starts with the general way and replaces it only for a comparison with a parameter on the
    // left and a parameter or a constant on the right, such as `x<2`.
    static void choice(arithmetic_node& made, const q_node& condition) {
        made.run = either;
        if (!q_quick_of(condition) || place_of(*condition.kids[1]) != parameter) return;
        const arithmetic_fn quick = verbs[size_t(*condition.row->dyadic.op)].choose[place_of(*condition.kids[2])];
        if (!quick) return;
        made.run = quick;
        made.left = made.kids[0]->left;
        made.right = made.kids[0]->right;
        made.constant = made.kids[0]->constant;
    }
};

} // namespace

// Needs code.computes to be set. Bit i of lent marks argument i as one that may not be changed
// here. With lent 2 and left 1 the bit is set, own is -1, and a boxed argument gets no answer.
// With left 0 that argument may be changed in place.
q_out q_compute(const q_code& code, q_bare_arguments& given, unsigned lent) {
    const arithmetic_node& only = *code.computes;
    const int own = changes_own(only) && !(lent >> only.left & 1) ? only.left : -1;
    // Boxed arguments are turned away before anything runs, except the one list that the root is
    // to change.
    for (int i = 0; i < code.params; ++i)
        if (given.all[i].word >= val::boxed && i != own) return {};
    return only.run(only, given);
}

// The nodes lie in store, which has to live as long as code.computes is used. only_verbs means
// that no condition is in the tree, and is also true when the root amends or extends a list.
void q_find_arithmetic(q_code& code, node_store& store) {
    code.computes = translation(store).node(*code.only);
    code.only_verbs = code.computes && !code.computes->chooses;
}
