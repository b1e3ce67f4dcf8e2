// Verbs on plain numbers: computed where they stand, without atoms and without application. What is
// no pair of longs or floats is left to the verb itself.
#include <algorithm>
#include <array>

#include "ops/items/kernels.h"
#include "qlang/run/mixed_kinds.h"
#include "qlang/run/nodes.h"
#include "qlang/run/plain_numbers.h"
#include "qlang/run/whole_numbers.h"
#include "qlang/values/word_row.h"

namespace {

// What a verb does with two atoms at once, wherever they come from.
template <tal_op Op>
bool on_atoms(const val& x, const val& y, val& out) {
    if (on_numbers<Op>(x, y, out)) return true;
    const q_out a = look_at(x.look()), b = look_at(y.look());
    q_out result;
    return (on_whole<Op>(a, b, result) || q_on_kinds<Op>(a, b, result)) && (out = result, true);
}

// What is no pair of plain numbers. In `1+2*x` the sum is written over the product, which nobody else has.
template <tal_op Op>
[[gnu::noinline]] q_out properly(const q_node& self, q_out x, q_out y) {
    val a(x), b(y);
    if (a.failed()) return a;
    if (val answer; on_atoms<Op>(a, b, answer)) return answer;
    ref left = std::move(a).box(), right = std::move(b).box();
    if (tal_is_vector(left) || tal_is_vector(right)) {
        if (std::optional<ref> answer = apply_binary_in_place(Op, left, right)) return val(std::move(*answer));
    }
    tal_t* args[] = {left, right};
    q_works(self);
    return val(q_apply_row(self.value, self.row, args, 2));
}

// The right side is no number, or failed.
template <tal_op Op>
[[gnu::noinline]] q_out beside_value(const q_node& self, tal_t** locals, q_out right) {
    val y(right);
    if (y.failed()) return y;
    val x = q_run(*self.kids[1], locals);
    if (x.failed()) return x;
    return properly<Op>(self, std::move(x), std::move(y));
}

// Numbers stay in registers.
template <tal_op Op>
q_out arithmetic(const q_node& self, tal_t** locals) {
    const q_out y = q_run_out(*self.kids[2], locals);
    if (__builtin_expect(y.word >= val::boxed, 0)) return beside_value<Op>(self, locals, y);
    const q_out x = q_run_out(*self.kids[1], locals);
    q_out out;
    return q_on_plain<Op>(x, y, out) ? out : properly<Op>(self, x, y);
}

template <tal_op Op, bool Constant>
q_out compute(const q_node& self, tal_t** locals) {
    val out;
    if (on_local<Op, Constant>(locals, self.slot, self.number, out)) return out;
    return arithmetic<Op>(self, locals);
}

template <tal_op Op, bool Constant>
int test(const q_node& self, tal_t** locals) {
    val out;
    return on_local<Op, Constant>(locals, self.slot, self.number, out) ? int(out.as_i64()) : -1;
}

// `$[x<2;a;b]`. The usual case leaves nothing to clean up, so that the branch takes over the frame. Each
// branch has a jump of its own, which the processor foresees better than one that goes to both.
template <tal_op Op, bool Constant>
q_out choose(const q_node& self, tal_t** locals) {
    int yes = test<Op, Constant>(self, locals);
    if (__builtin_expect(yes < 0, 0)) return run::cond(self, locals);
    const q_node *first = self.kids[1], *second = self.kids[2];
    if (yes) return first->run(*first, locals);
    return second->run(*second, locals);
}

template <tal_op Op, bool Constant>
constexpr q_local_runners on_locals() {
    if constexpr (is_compare(Op)) return {compute<Op, Constant>, test<Op, Constant>, choose<Op, Constant>};
    return {compute<Op, Constant>, nullptr, nullptr};
}

// `x+:y`: a counter that nobody else holds keeps its atom.
template <tal_op Op>
inline bool counts(tal_t* x, int64_t y, val& out) {
    if (!held_alone(x, uint8_t(-TAL_I64)) || !on_longs<Op>(x->i64, y, out) || !out.is(val::i64)) return false;
    x->i64 = out.as_i64();
    return true;
}
template <tal_op Op>
inline bool counts(tal_t* x, double y, val& out) {
    if (!held_alone(x, uint8_t(-TAL_F64)) || !on_floats<Op>(x->f64, y, out) || !out.is(val::f64)) return false;
    x->f64 = out.as_f64();
    return true;
}
// `d+:1` of a date or another atom that is no plain number.
template <tal_op Op>
[[gnu::noinline]] q_out change_moment(const q_node& self, tal_t** locals, tal_t*& x, q_out right) {
    val y(right), next;
    if (!on_atoms<Op>(val::from(x), y, next)) return run::change_to(self, locals, std::move(y));
    return q_set_slot(x, std::move(next));
}
template <tal_op Op, q_place_fn Place>
[[gnu::noinline]] q_out change_value(const q_node& self, tal_t** locals) {
    val y = q_run(*self.kids[0], locals);
    if (y.failed()) return y;
    if (tal_t** x = Place(self, locals)) {
        val out;
        if (y.is(val::i64) && counts<Op>(*x, y.as_i64(), out)) return out;
        if (y.is(val::f64) && counts<Op>(*x, y.as_f64(), out)) return out;
        if (on_numbers<Op>(val::from(*x), y, out)) return q_set_slot(*x, std::move(out));
        if ((*x)->type < 0) return change_moment<Op>(self, locals, *x, std::move(y));
    }
    return run::change_to(self, locals, std::move(y));
}
template <tal_op Op, q_place_fn Place>
q_out change_number(const q_node& self, tal_t** locals) {
    const q_node& right = *self.kids[0];
    if (right.kind >= Q_RUN_CONST) {
        const tal_t* y = right.kind == Q_RUN_LOCAL ? locals[right.slot] : right.value;
        tal_t** x = Place(self, locals);
        val out;
        if (is_plain_long(y) && x && counts<Op>(*x, y->i64, out)) return out;
    }
    return change_value<Op, Place>(self, locals);
}

template <tal_op... Op>
constexpr auto verbs_for() {
    std::array<q_quick_verb, size_t(tal_op::fill) + 1> all{};
    ((all[size_t(Op)] = {on_atoms<Op>, arithmetic<Op>, change_number<Op, q_local_place>,
                         change_number<Op, q_global_place>, on_locals<Op, true>(), on_locals<Op, false>()}),
     ...);
    return all;
}
constexpr auto quick_verbs =
    verbs_for<tal_op::add, tal_op::sub, tal_op::mul, tal_op::div, tal_op::mod, tal_op::idiv, tal_op::lt, tal_op::gt,
              tal_op::le, tal_op::ge, tal_op::eq, tal_op::ne, tal_op::min2, tal_op::max2>();

} // namespace

const q_quick_verb* q_quick(tal_op op) {
    const q_quick_verb& verb = quick_verbs[size_t(op)];
    return verb.fn ? &verb : nullptr;
}
const q_quick_verb* q_quick(const q_op_row* row) { return row && row->dyadic.op ? q_quick(*row->dyadic.op) : nullptr; }

const q_quick_verb* q_quick_of(const q_node& n) {
    const q_quick_verb* verb = n.count == 3 && n.kids ? q_quick(n.row) : nullptr;
    if (!verb) return nullptr;
    return n.run == verb->run || n.run == verb->with_constant.run || n.run == verb->with_local.run ? verb : nullptr;
}

bool run::is_choice(const q_node& n) {
    if (n.run == run::cond) return true;
    const q_quick_verb* verb = n.count == 3 && n.kids && n.kids[0]->test ? q_quick(n.kids[0]->row) : nullptr;
    return verb && (n.run == verb->with_constant.choose || n.run == verb->with_local.choose);
}

std::optional<ref> q_quick_in_place(const q_op_row* row, ref& x, ref& y) {
    if (!row || !row->dyadic.op) return std::nullopt;
    return apply_binary_in_place(*row->dyadic.op, x, y);
}
