// Verbs on plain numbers: computed where they stand, without atoms and without application. What is
// no pair of longs or floats is left to the verb itself.
#include <algorithm>
#include <array>

#include "ops/items/kernels.h"
#include "qlang/run/nodes.h"
#include "qlang/values/word_row.h"

namespace {

// Two letters or two symbols are the same or not, whatever else they mean. False for others.
bool same_names(tal_op op, q_out x, q_out y, val& out) {
    if ((op != tal_op::eq && op != tal_op::ne) || x.word < val::boxed || y.word < val::boxed) return false;
    const auto *a = reinterpret_cast<const tal_t*>(x.word), *b = reinterpret_cast<const tal_t*>(y.word);
    if (a->type != b->type || (a->type != -TAL_CHARV && a->type != -TAL_SYM)) return false;
    const bool same = a->type == -TAL_SYM ? a->i64 == b->i64 : a->u8 == b->u8;
    return out = val::of(same == (op == tal_op::eq)), true;
}

// What is no pair of plain numbers. In `1+2*x` the sum is written over the product, which nobody else has.
[[gnu::noinline]] q_out properly(const q_node& self, tal_op op, q_out x, q_out y) {
    ref left = val(x).box(), right = val(y).box();
    if (val same; same_names(op, {uintptr_t(left.get()), 0}, {uintptr_t(right.get()), 0}, same)) return same;
    if (tal_is_vector(left) || tal_is_vector(right)) {
        if (std::optional<ref> answer = apply_binary_in_place(op, left, right)) return val(std::move(*answer));
    }
    tal_t* args[] = {left, right};
    q_works(self);
    return val(q_apply_row(self.value, self.row, args, 2));
}

template <tal_op Op>
q_out arithmetic(const q_node& self, tal_t** locals) {
    val y = q_run(*self.kids[2], locals);
    if (y.failed()) return y;
    val x = q_run(*self.kids[1], locals);
    if (x.failed()) return x;
    val out;
    if (on_numbers<Op>(x, y, out)) return out;
    return properly(self, Op, std::move(x), std::move(y));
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

// `x+:y` on a local: a counter that nobody else holds keeps its atom.
template <tal_op Op>
inline bool counts(tal_t* x, int64_t y, val& out) {
    if (!held_alone(x, uint8_t(-TAL_I64)) || !on_longs<Op>(x->i64, y, out) || !out.is(val::i64)) return false;
    x->i64 = out.as_i64();
    return true;
}
template <tal_op Op>
[[gnu::noinline]] q_out change_value(const q_node& self, tal_t** locals) {
    val y = q_run(*self.kids[0], locals);
    if (y.failed()) return y;
    tal_t*& x = locals[self.slot];
    val out;
    if (y.is(val::i64) && counts<Op>(x, y.as_i64(), out)) return out;
    if (on_numbers<Op>(val::from(x), y, out)) return q_set_slot(x, std::move(out));
    return run::change_by(self, locals, std::move(y));
}
template <tal_op Op>
q_out change_local(const q_node& self, tal_t** locals) {
    const q_node& right = *self.kids[0];
    if (right.kind >= Q_RUN_CONST) {
        const tal_t* y = right.kind == Q_RUN_LOCAL ? locals[right.slot] : right.value;
        val out;
        if (is_plain_long(y) && counts<Op>(locals[self.slot], y->i64, out)) return out;
    }
    return change_value<Op>(self, locals);
}

template <tal_op... Op>
constexpr auto verbs_for() {
    std::array<q_quick_verb, size_t(tal_op::fill) + 1> all{};
    ((all[size_t(Op)] = {on_numbers<Op>, arithmetic<Op>, change_local<Op>, on_locals<Op, true>(),
                         on_locals<Op, false>()}),
     ...);
    return all;
}
constexpr auto quick_verbs =
    verbs_for<tal_op::add, tal_op::sub, tal_op::mul, tal_op::div, tal_op::mod, tal_op::idiv, tal_op::lt, tal_op::gt,
              tal_op::le, tal_op::ge, tal_op::eq, tal_op::ne, tal_op::min2, tal_op::max2>();

} // namespace

const q_quick_verb* q_quick(const q_op_row* row) {
    if (!row || !row->dyadic.op) return nullptr;
    const q_quick_verb& verb = quick_verbs[size_t(*row->dyadic.op)];
    return verb.fn ? &verb : nullptr;
}

std::optional<ref> q_quick_in_place(const q_op_row* row, ref& x, ref& y) {
    if (!row || !row->dyadic.op) return std::nullopt;
    return apply_binary_in_place(*row->dyadic.op, x, y);
}
