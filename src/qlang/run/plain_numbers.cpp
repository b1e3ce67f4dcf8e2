// Verbs on plain numbers: computed where they stand, without atoms and without application. What is
// no pair of longs or floats is left to the verb itself.
#include <algorithm>
#include <array>

#include "ops/items/kernels.h"
#include "qlang/run/nodes.h"
#include "qlang/values/word_row.h"

namespace {

// An atom that is counted and compared by the bits of its item: a whole number, a moment, a letter, a symbol.
struct whole {
    int type = 0; // of a vector of such items; 0 for any other value
    int64_t value = 0;

    bool is_temporal() const { return type_infos[type].unit_ns || type == TAL_MONTH; }
    int64_t end() const { return type_infos[type].width == 4 ? INT32_MAX : INT64_MAX; } // infinite
    bool is_finite() const { return -end() < value && value < end(); }
};

whole whole_of(const tal_t* v) {
    if (v->type == -TAL_SYM) return {TAL_SYM, v->i64};
    if (v->type >= 0 || v->type < -TAL_TIME || (v->attrs & ~TAL_ATTR_NOREF)) return {};
    const type_info& info = type_infos[-v->type];
    if (info.cls == type_class::real || info.cls == type_class::guid || -v->type == TAL_DATETIME) return {};
    if (info.width == 1) return {-v->type, v->u8};
    return {-v->type, info.width == 4 ? int32_t(v->i64) : info.width == 2 ? int16_t(v->i64) : v->i64};
}

whole whole_of(const val& x) {
    if (x.is_boxed()) return whole_of(x.get());
    return x.is(val::f64) ? whole() : whole{-x.type(), x.bits()};
}

// Two of them. False for two longs, and when the verb has to be called: for nulls, infinities and other units.
template <tal_op Op>
bool on_whole(const whole& x, const whole& y, whole& out) {
    if (!x.type || !y.type || (x.type == TAL_I64 && y.type == TAL_I64)) return false;
    if constexpr (is_compare(Op)) {
        const bool same_order = Op == tal_op::eq || Op == tal_op::ne || x.type != TAL_SYM;
        val yes;
        const auto is_number = [](const whole& a) { return (a.type == TAL_I64 || a.type == TAL_I32) && a.is_finite(); };
        return (x.type == y.type || (is_number(x) && is_number(y))) && same_order &&
               on_longs<Op>(x.value, y.value, yes) && (out = {TAL_B8, yes.bits()}, true);
    }
    const auto counts = [](const whole& a) { return a.type != TAL_SYM && a.type != TAL_CHARV && a.type != TAL_U8; };
    if (!counts(x) || !counts(y) || !x.is_finite() || !y.is_finite()) return false;
    if ((x.is_temporal() && y.is_temporal()) || Op == tal_op::div || Op == tal_op::min2 || Op == tal_op::max2)
        return false;
    out.type = result_type(Op, int8_t(x.type), int8_t(y.type));
    if (out.type <= 0) return false;
    if constexpr (Op == tal_op::add || Op == tal_op::sub || Op == tal_op::mul) {
        const bool over = Op == tal_op::add   ? __builtin_add_overflow(x.value, y.value, &out.value)
                          : Op == tal_op::sub ? __builtin_sub_overflow(x.value, y.value, &out.value)
                                              : __builtin_mul_overflow(x.value, y.value, &out.value);
        return !over && out.is_finite();
    }
    val result;
    if (!on_longs<Op>(x.value, y.value, result) || !result.is(val::i64)) return false;
    out.value = result.as_i64();
    return out.is_finite();
}

val as_val(const whole& x) {
    if (x.type == TAL_I64) return val::of(x.value);
    if (x.type == TAL_B8) return val::of(x.value != 0);
    if (x.type == TAL_DATE) return val::of_date(x.value);
    if (x.type == TAL_I32) return val::of_int(x.value);
    ref atom = tal_i64(x.value); // whose item lies as that of the others does
    if (!atom.failed()) atom->type = int8_t(-x.type);
    return val(std::move(atom));
}

// What a verb does with two atoms at once, wherever they come from.
template <tal_op Op>
bool on_atoms(const val& x, const val& y, val& out) {
    if (on_numbers<Op>(x, y, out)) return true;
    whole result;
    return on_whole<Op>(whole_of(x), whole_of(y), result) && (out = as_val(result), true);
}

// What is no pair of plain numbers. In `1+2*x` the sum is written over the product, which nobody else has.
template <tal_op Op>
[[gnu::noinline]] q_out properly(const q_node& self, q_out x, q_out y) {
    val a(x), b(y);
    if (a.failed()) return a;
    if (whole result; on_whole<Op>(whole_of(a), whole_of(b), result)) return as_val(result);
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
    val out;
    if (x.word == val::i64 && y.word == val::i64) {
        if (on_longs<Op>(x.payload, y.payload, out)) return out;
    } else if (x.word == val::f64 && y.word == val::f64) {
        if (on_floats<Op>(std::bit_cast<double>(x.payload), std::bit_cast<double>(y.payload), out)) return out;
    } else if (x.word < val::boxed) {
        if (on_numbers<Op>(val(x), val(y), out)) return out;
    }
    return properly<Op>(self, x, y);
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
// `d+:1` of a date or another atom that is no plain number.
template <tal_op Op>
[[gnu::noinline]] q_out change_moment(const q_node& self, tal_t** locals, tal_t*& x, q_out right) {
    val y(right);
    whole result;
    if (!on_whole<Op>(whole_of(x), whole_of(y), result)) return run::change_to(self, locals, std::move(y));
    if (!held_alone(x, uint8_t(-result.type))) return q_set_slot(x, as_val(result));
    x->i64 = result.value;
    return self.flags & Q_NODE_UNUSED ? val() : val::from(x);
}
template <tal_op Op, q_place_fn Place>
[[gnu::noinline]] q_out change_value(const q_node& self, tal_t** locals) {
    val y = q_run(*self.kids[0], locals);
    if (y.failed()) return y;
    if (tal_t** x = Place(self, locals)) {
        val out;
        if (y.is(val::i64) && counts<Op>(*x, y.as_i64(), out)) return out;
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

std::optional<ref> q_quick_in_place(const q_op_row* row, ref& x, ref& y) {
    if (!row || !row->dyadic.op) return std::nullopt;
    return apply_binary_in_place(*row->dyadic.op, x, y);
}
