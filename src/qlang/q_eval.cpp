// Running lowered trees: names, blocks, lists, control, arithmetic on atoms, application.
// Assignment stands in q_assign.cpp, calls in q_apply.cpp.
#include <pthread.h>

#include <algorithm>

#include "ops/kernels.h"
#include "qlang/ops/q_list.h"
#include "qlang/q_call.h"
#include "qlang/q_code.h"
#include "qlang/q_debug.h"
#include "qlang/q_dotz.h"
#include "qlang/q_lambda.h"
#include "runtime/os.h"
#include "vec/sym.h"

// The calling thread's stack of boxed values, where calls put their arguments. It starts without
// any slots, and q_stack_grow supplies them at the first need. `constinit` spares each access a
// check for late initialisation.
constinit thread_local q_stack q_values;

namespace {

// 1048576 slots, or 8 MiB of pointers.
constexpr int64_t value_stack_slots = 1 << 20;
// The least long is the null. Comparisons, min and max therefore need no case for it: it sorts
// below all other longs.
constexpr int64_t null_i64 = std::numeric_limits<int64_t>::min();

// Where the thread's stack ends, with enough left for a verb and the way back.
void find_stack_end() {
    constexpr size_t reserve = 512 << 10;
    pthread_attr_t attributes;
    void* base = nullptr;
    size_t size = 0;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0) return;
    pthread_attr_getstack(&attributes, &base, &size);
    pthread_attr_destroy(&attributes);
    // The stack grows down towards `base`, so the limit lies above it. A thread with 8 MiB keeps
    // 512 KiB in reserve, one with 1 MiB keeps a quarter, 256 KiB.
    q_stack_end = static_cast<const char*>(base) + std::min(reserve, size / 4);
}

// Frees the slots when the thread ends and clears q_values with them, so that no pointer to freed
// memory stays behind.
struct owned_stack {
    tal_t** base = nullptr;
    ~owned_stack() {
        if (base) tal_vm_free(base, value_stack_slots * sizeof(tal_t*));
        q_values = {};
    }
};

val error(q_err_kind kind) { return val(q_err(kind)); }

// The truth of a condition. When it has none, or failed, the answer is false and `v` says why.
[[gnu::noinline]] bool truth_of_value(val& v) {
    if (v.failed()) return false;
    bool yes = false;
    ref boxed = std::move(v).box();
    if (ref problem = q_truth_err(boxed, &yes)) v = val(std::move(problem));
    return yes;
}
// Plain booleans and longs are decided here without a box. A null long is not 0 and so counts as
// true.
inline bool truth(val& v) { return v.is(val::b8) || v.is(val::i64) ? v.as_i64() != 0 : truth_of_value(v); }

// Runs a condition; `v` as above.
inline bool holds(const q_node& condition, tal_t** locals, val& v) {
    // A test answers 1, 0, or -1 for "cannot tell", upon which the condition is run in full. The
    // quick way leaves `v` untouched, so callers must not come in with an old error in it.
    if (condition.test) {
        if (int quick = condition.test(condition, locals); quick >= 0) return quick;
    }
    v = q_run(condition, locals);
    return truth(v);
}

// Statements for what they do; false when one failed, with `v` its error.
inline bool run_all(const q_node* const* statements, int n, tal_t** locals, val& v) {
    for (const q_node* const* end = statements + n; statements != end; ++statements) {
        q_out out = q_run(**statements, locals);
        // Words below `boxed` own nothing and can be dropped. The others go into a val, which
        // releases them, and errors are among these.
        if (__builtin_expect(out.word >= val::boxed, 0)) {
            val answer(out);
            if (answer.failed()) return v = std::move(answer), false;
        }
    }
    return true;
}

// ---- arithmetic on plain atoms, the rest by the verb itself ----

enum arith_op { op_add, op_sub, op_mul, op_div, op_mod, op_idiv, op_lt, op_gt, op_le, op_ge, op_eq, op_ne, op_min, op_max };

// The floats are further apart than any tolerance, so that comparing them needs none.
bool far_apart(double a, double b) { return std::fabs(a - b) > 1e-6 * std::max(std::fabs(a), std::fabs(b)); }

// False means "not decided here" and sends the operands to the verb itself; it is no error.
template <arith_op Op>
bool on_longs(int64_t a, int64_t b, val& out) {
    if constexpr (Op == op_lt) return out = val::of(a < b), true;
    if constexpr (Op == op_gt) return out = val::of(a > b), true;
    if constexpr (Op == op_le) return out = val::of(a <= b), true;
    if constexpr (Op == op_ge) return out = val::of(a >= b), true;
    if constexpr (Op == op_eq) return out = val::of(a == b), true;
    if constexpr (Op == op_ne) return out = val::of(a != b), true;
    if constexpr (Op == op_min) return out = val::of(std::min(a, b)), true;
    if constexpr (Op == op_max) return out = val::of(std::max(a, b)), true;
    // A null on either side makes the result null. `%` gives a float even for longs, so its null
    // is left to the verb.
    if (a == null_i64 || b == null_i64) {
        if constexpr (Op == op_div) return false;
        return out = val::of(null_i64), true;
    }
    // Computed unsigned, since signed overflow is undefined in C++; the result wraps round.
    if constexpr (Op == op_add) return out = val::of(int64_t(uint64_t(a) + uint64_t(b))), true;
    if constexpr (Op == op_sub) return out = val::of(int64_t(uint64_t(a) - uint64_t(b))), true;
    if constexpr (Op == op_mul) return out = val::of(int64_t(uint64_t(a) * uint64_t(b))), true;
    // Dividing by 0 is undefined for integers; this divisor and -1 are left to the verb.
    if (b == 0 || b == -1) return false;
    if constexpr (Op == op_div) return out = val::of(double(a) / double(b)), true;
    int64_t quotient = a / b, rest = a % b;
    // C++ rounds towards zero, q downwards. For -7 and 2 the quotient is -3 and the rest -1; the
    // signs of rest and divisor differ, so `div` gives -4 and `mod` gives 1.
    bool down = rest != 0 && (rest < 0) != (b < 0);
    if constexpr (Op == op_idiv) return out = val::of(quotient - down), true;
    if constexpr (Op == op_mod) return out = val::of(down ? rest + b : rest), true;
    return false;
}

template <arith_op Op>
bool on_floats(double a, double b, val& out) {
    // NaN is the null float, and the verb decides what becomes of it. The same goes for a NaN that
    // first arises here, as from 0%0.
    if (a != a || b != b) return false;
    if constexpr (Op == op_add || Op == op_sub || Op == op_mul || Op == op_div) {
        double r = Op == op_add ? a + b : Op == op_sub ? a - b : Op == op_mul ? a * b : a / b;
        if (r != r) return false;
        return out = val::of(r), true;
    }
    if constexpr (Op >= op_lt && Op <= op_ne) {
        // 1 and 1.0000001 are too close and go to the verb with its tolerance. So does an infinity
        // on either side, because the bound is then infinite as well. For floats far apart, `=` is
        // false and `<>` true without further comparison.
        if (!far_apart(a, b)) return false;
        return out = val::of(Op == op_lt || Op == op_le ? a < b : Op == op_gt || Op == op_ge ? a > b : Op == op_ne), true;
    }
    return false;
}

// Indexed by arith_op, so both must keep the same order.
constexpr tal_op kernel_of[] = {tal_op::add, tal_op::sub, tal_op::mul, tal_op::div, tal_op::mod, tal_op::idiv, tal_op::lt,
                                tal_op::gt,  tal_op::le,  tal_op::ge,  tal_op::eq,  tal_op::ne,  tal_op::min2, tal_op::max2};

// What is no pair of plain numbers. In `1+2*x` the sum is written over the product, which nobody else has.
[[gnu::noinline]] val properly(const q_node& self, arith_op op, val x, val y) {
    ref left = std::move(x).box(), right = std::move(y).box();
    if (tal_is_vector(left) || tal_is_vector(right)) {
        // An empty answer means that nothing was done in place; left and right are still whole for
        // the ordinary call below.
        if (ref answer = tal_binary_in_place(kernel_of[op], left, right)) return val(std::move(answer));
    }
    tal_t* args[] = {left, right};
    return val(q_apply_row(self.value, self.row, args, 2));
}

// Takes the four pairings of unboxed longs and floats. In a mixed pair the long becomes a double,
// so 1+2.5 is 3.5; a null long is kept out, as it would turn into the ordinary number -2^63.
template <arith_op Op>
inline bool quick(const val& x, const val& y, val& out) {
    if (x.is(val::i64)) {
        if (y.is(val::i64)) return on_longs<Op>(x.as_i64(), y.as_i64(), out);
        return y.is(val::f64) && x.as_i64() != null_i64 && on_floats<Op>(double(x.as_i64()), y.as_f64(), out);
    }
    if (!x.is(val::f64)) return false;
    if (y.is(val::f64)) return on_floats<Op>(x.as_f64(), y.as_f64(), out);
    return y.is(val::i64) && y.as_i64() != null_i64 && on_floats<Op>(x.as_f64(), double(y.as_i64()), out);
}

template <arith_op Op>
q_out arithmetic(const q_node& self, tal_t** locals) {
    // The right operand runs first, as everywhere in q: in `a+a:3` the assignment comes before `a`
    // is read, which gives 6.
    val y = q_run(*self.kids[2], locals);
    if (y.failed()) return y;
    val x = q_run(*self.kids[1], locals);
    if (x.failed()) return x;
    val out;
    if (quick<Op>(x, y, out)) return out;
    return properly(self, Op, std::move(x), std::move(y));
}

// An attribute other than TAL_ATTR_NOREF may give the atom another meaning, so it rules out the
// quick way.
bool is_plain_long(const tal_t* x) { return x->type == -TAL_I64 && !(x->attrs & ~TAL_ATTR_NOREF); }

template <arith_op Op>
q_out local_constant(const q_node& self, tal_t** locals) {
    // Reads the atom in its slot and the constant kept as a number in the node, without making a
    // value for either. If that fails, `arithmetic` may start afresh, because reading a local and
    // a constant has no effects.
    const tal_t* x = locals[self.kids[1]->slot];
    val out;
    if (is_plain_long(x) && on_longs<Op>(x->i64, self.number, out)) return out;
    return arithmetic<Op>(self, locals);
}
template <arith_op Op>
q_out local_local(const q_node& self, tal_t** locals) {
    const tal_t *x = locals[self.kids[1]->slot], *y = locals[self.kids[2]->slot];
    val out;
    if (is_plain_long(x) && is_plain_long(y) && on_longs<Op>(x->i64, y->i64, out)) return out;
    return arithmetic<Op>(self, locals);
}

// For `holds`: a comparison gives 0 or 1, which leaves -1 free for "cannot tell".
template <arith_op Op>
int test_constant(const q_node& self, tal_t** locals) {
    const tal_t* x = locals[self.kids[1]->slot];
    val out;
    return is_plain_long(x) && on_longs<Op>(x->i64, self.number, out) ? int(out.as_i64()) : -1;
}
template <arith_op Op>
int test_local(const q_node& self, tal_t** locals) {
    const tal_t *x = locals[self.kids[1]->slot], *y = locals[self.kids[2]->slot];
    val out;
    return is_plain_long(x) && is_plain_long(y) && on_longs<Op>(x->i64, y->i64, out) ? int(out.as_i64()) : -1;
}

// `x+:y` on a local: a counter keeps its atom.
template <arith_op Op>
[[gnu::noinline]] q_out change_value(const q_node& self, tal_t** locals) {
    const q_node& sum = *self.kids[0];
    // The right side runs before the old value is read, since it may itself assign the variable.
    val y = q_run(*sum.kids[2], locals);
    if (y.failed()) return y;
    val old = val::from(locals[self.slot]), out;
    if (!quick<Op>(old, y, out)) out = properly(sum, Op, std::move(old), std::move(y));
    return out.failed() ? std::move(out) : val(q_set_slot(locals[self.slot], std::move(out)));
}
template <arith_op Op>
q_out change_local(const q_node& self, tal_t** locals) {
    const q_node& right = *self.kids[0]->kids[2];
    tal_t* x = locals[self.slot];
    // Writing into the atom is allowed only while the slot holds the sole reference; otherwise the
    // change would show through other names. The right side must be a local or a constant, which
    // can be read without running code.
    if (x->type == -TAL_I64 && x->rc == 1 && !x->attrs && (right.kind == Q_RUN_LOCAL || right.kind == Q_RUN_CONST)) {
        const tal_t* y = right.kind == Q_RUN_LOCAL ? locals[right.slot] : right.value;
        val out;
        // The result must still be a long to fit the atom: `%` gives a float and takes the other
        // way. With 41 in the slot, `i+:1` writes 42 into the same atom.
        if (is_plain_long(y) && on_longs<Op>(x->i64, y->i64, out) && out.is(val::i64)) {
            x->i64 = out.as_i64();
            return out;
        }
    }
    return change_value<Op>(self, locals);
}

template <arith_op Op>
constexpr q_quick_verb verb(std::string_view word) {
    constexpr bool compares = Op >= op_lt && Op <= op_ne;
    // The tests are null for verbs that do not compare, so `holds` runs such conditions in full.
    return {word,
            quick<Op>,
            arithmetic<Op>,
            local_constant<Op>,
            local_local<Op>,
            change_local<Op>,
            compares ? test_constant<Op> : nullptr,
            compares ? test_local<Op> : nullptr};
}
constexpr q_quick_verb quick_verbs[] = {
    verb<op_add>("+"),    verb<op_sub>("-"), verb<op_mul>("*"),  verb<op_div>("%"),  verb<op_mod>("mod"), verb<op_idiv>("div"),
    verb<op_lt>("<"),     verb<op_gt>(">"),  verb<op_le>("<="),  verb<op_ge>(">="),  verb<op_eq>("="),    verb<op_ne>("<>"),
    verb<op_min>("&"),    verb<op_max>("|"), verb<op_min>("and"), verb<op_max>("or"),
};

// ---- names ----

// `d.year`: a temporal field of the value before the last dot.
ref dot_cast(int64_t name) {
    std::string_view text = tal_sym_text(name);
    size_t dot = text.rfind('.');
    if (dot == std::string_view::npos || dot == 0 || dot + 1 == text.size()) return {};
    ref value = q_env_resolve(tal_sym_intern(text.substr(0, dot)));
    // A view is not worked out for this; the name is then treated as unknown.
    if (!value || value.failed() || q_carrier(value) == Q_VIEW) return {};
    ref field = tal_sym(tal_sym_intern(text.substr(dot + 1)));
    tal_t* args[] = {field, value};
    ref answer = q_apply_word("$", args, 2);
    int type = std::abs(value->type);
    // For temporal values the error of the cast itself is passed on, as in a wrong field of a
    // date. For others an empty reference lets `variable` report the name.
    if (answer.failed() && !(type >= TAL_TIMESTAMP && type <= TAL_TIME)) return {};
    return answer;
}

ref variable(int64_t name) {
    // The order decides which meaning wins: the variable, then q_dotz_resolve, then the same name
    // in `.q`, then a field after the last dot, and last the error.
    ref value = q_env_resolve(name);
    if (value) return q_carrier(value) == Q_VIEW ? q_view_value(std::move(value)) : std::move(value);
    std::string_view text = tal_sym_text(name);
    if ((value = q_dotz_resolve(name))) return value;
    if (text.find('.') == std::string_view::npos) {
        // Looked up rather than interned, so that asking for an unknown name leaves no new symbol
        // behind.
        if (int64_t full = tal_sym_find(std::string(".q.").append(text)); full >= 0) {
            if (tal_t* found = q_env_peek(full)) return share(found);
        }
    }
    if ((value = dot_cast(name))) return value;
    return q_err_name(text);
}

}

bool q_stack_grow(int64_t slots) {
    static thread_local owned_stack stack;
    // The stack is made once and never moved, so pointers into it stay valid. A later call means
    // that it is full, and the answer is false.
    if (stack.base) return false;
    if (slots > value_stack_slots) return false;
    find_stack_end();
    stack.base = static_cast<tal_t**>(tal_vm_alloc(value_stack_slots * sizeof(tal_t*)));
    if (!stack.base) return false;
    q_values = {stack.base, stack.base + value_stack_slots};
    return true;
}

ref q_name_value(int64_t name, const q_op_row** row) {
    if (row) *row = nullptr;
    // Words are looked up before variables, first as functions of one argument, then of two. For a
    // variable `row` stays null.
    tal_t* word = q_registry_lookup(name, 1);
    if (!word) word = q_registry_lookup(name, 2);
    if (!word) return variable(name);
    if (row) {
        const q_op_row* found = q_ops_find(tal_sym_text(name));
        const q_op_row* target = q_ops_alias_target(found);
        *row = target ? target : found;
    }
    return share(word);
}

// Matches the row's name against the table above; null when there is no row or no quick form, so
// that the verb is called in the usual way.
const q_quick_verb* q_quick(const q_op_row* row) {
    for (const q_quick_verb& v : quick_verbs) {
        if (row && v.word == row->name) return &v;
    }
    return nullptr;
}

namespace run {

q_out constant(const q_node& self, tal_t**) { return val::from(self.value); }
q_out local(const q_node& self, tal_t** locals) { return val::from(locals[self.slot]); }
q_out fail(const q_node& self, tal_t**) { return val(share(self.value)); }
q_out name(const q_node& self, tal_t**) { return val(variable(self.name)); }

q_out global(const q_node& self, tal_t**) {
    tal_t* value = q_env_cell_get(&self.cell, self.name);
    // An empty cell goes on to `variable`, which tries the other meanings of a name and works out
    // views. Other functions are shared as they stand.
    if (!value || value->type == TAL_QFN) return value && q_carrier(value) != Q_VIEW ? val(share(value)) : val(variable(self.name));
    return val::from(value);
}

q_out self(const q_node&, tal_t**) { return val(share(q_frame_top()->lambda)); }

q_out list(const q_node& self, tal_t** locals) {
    int n = self.count;
    q_args items(n);
    if (!items) return error(Q_ERR_STACK);
    int holes = 0;
    // From the last item to the first, because q runs lists from the right; q_args is filled in
    // that order.
    for (int i = n - 1; i >= 0; --i) {
        const q_node& kid = *self.kids[i];
        if (kid.kind == Q_RUN_HOLE) {
            ++holes;
            items.push(ref());
            continue;
        }
        val v = q_run(kid, locals);
        if (v.failed()) return v;
        items.push(std::move(v).box());
    }
    if (holes == 0) return val(q_collect(items.data(), n));
    if (holes > 8) return error(Q_ERR_RANK);
    // With gaps, as in `(1;;3)`, the answer is a projection of the function that makes lists,
    // waiting for the missing items.
    return val(q_projection_new(q_registry_list_value(), nullptr, items.data(), n, n));
}

q_out block(const q_node& self, tal_t** locals) {
    val v;
    // All but the last statement run for their effects; the last one's value is the answer, so a
    // block needs at least one.
    if (!run_all(self.kids, self.count - 1, locals, v)) return v;
    return q_run(*self.kids[self.count - 1], locals);
}

q_out if_(const q_node& self, tal_t** locals) {
    val v;
    bool yes = holds(*self.kids[0], locals, v);
    // `v` carries the error of the condition or of a statement, whichever came first; the rest is
    // then skipped.
    if (v.failed() || (yes && !run_all(self.kids + 1, self.count - 1, locals, v))) return v;
    return val(tal_null());
}

q_out while_(const q_node& self, tal_t** locals) {
    for (val v;;) {
        if (!holds(*self.kids[0], locals, v)) return v.failed() ? std::move(v) : val(tal_null());
        // Asked in every round, so that a loop without end can be stopped.
        if (tal_interrupted()) return error(Q_ERR_STOP);
        if (!run_all(self.kids + 1, self.count - 1, locals, v)) return v;
    }
}

q_out do_(const q_node& self, tal_t** locals) {
    ref times = q_run(*self.kids[0], locals).box();
    if (times.failed()) return val(std::move(times));
    int64_t n = 0;
    // The count is worked out once, before the loop. A null, a negative number or a list is a type
    // error, while 0 runs nothing.
    if (!tal_is_atom(times) || tal_atom_is_null(times) || !q_type_strict_i64(times, &n) || n < 0) return error(Q_ERR_TYPE);
    for (val v; n > 0; --n) {
        if (tal_interrupted()) return error(Q_ERR_STOP);
        if (!run_all(self.kids + 1, self.count - 1, locals, v)) return v;
    }
    return val(tal_null());
}

q_out cond(const q_node& self, tal_t** locals) {
    int i = 0;
    do {
        val v;
        if (holds(*self.kids[i], locals, v)) return q_run(*self.kids[i + 1], locals);
        if (v.failed()) return v;
        i += 2;
    } while (i + 1 < self.count);
    // Conditions and results come in pairs. With 5 kids the pairs start at 0 and 2, and i=4 is the
    // "else"; with 4 kids i also ends at 4, nothing is left and the answer is null.
    return i < self.count ? q_run(*self.kids[i], locals) : val(tal_null());
}

q_out signal(const q_node& self, tal_t** locals) {
    ref x = q_run(*self.kids[0], locals).box();
    if (x.failed()) return val(std::move(x));
    std::string_view text;
    // A single character is refused, though q_text_of could read it as text.
    if (!q_text_of(x, &text, true) || x->type == -TAL_CHARV) return error(Q_ERR_STYPE);
    ref payload = tal_charv(text);
    return payload.failed() ? val(std::move(payload)) : val(q_err_signal(Q_ERR_SIGNAL, payload));
}

q_out give_back(const q_node& self, tal_t** locals) {
    ref x = q_run(*self.kids[0], locals).box();
    if (x.failed()) return val(std::move(x));
    // The value travels as an error of its own kind, so the checks for failure in blocks, loops
    // and calls end them at once and hand it on.
    return val(q_err_signal(Q_ERR_RETURN, x));
}

q_out derive(const q_node& self, tal_t** locals) {
    ref operand = q_run(*self.kids[0], locals).box();
    if (operand.failed()) return val(std::move(operand));
    // A row settled beforehand is used as it is; otherwise it is found from the operand, known
    // only now.
    const q_op_row* row = self.row ? self.row : q_registry_operand_row(operand);
    return val(q_derived_new(q_iter_id(self.slot), operand, row));
}

// An item of a typed vector at a plain position, without an atom for either.
static bool quick_item(const tal_t* v, int64_t i, val& out) {
    // Cast to unsigned, a negative position becomes huge, so one comparison refuses it, the null
    // and those past the end. The caller then indexes in the ordinary way.
    if (uint64_t(i) >= uint64_t(v->len)) return false;
    switch (v->type) {
    case TAL_I64: return out = val::of(tal_data<int64_t>(v)[i]), true;
    case TAL_F64: return out = val::of(tal_data<double>(v)[i]), true;
    case TAL_B8: return out = val::of(bool(tal_data<uint8_t>(v)[i])), true;
    case TAL_LIST: return out = val::from(tal_items(v)[i]), true;
    default: return false;
    }
}

namespace {

// The function that a call's head gives, and the variable's own reference to it: what it calls may
// assign the variable.
ref head_of(const q_node& self, tal_t** locals, const q_op_row** row) {
    const q_node& head = *self.kids[0];
    *row = self.row;
    if (self.value) return share(self.value);
    ref f = head.kind == Q_RUN_LOCAL ? share(locals[head.slot]) : q_run(head, locals).box();
    // `count` includes the head: 2 kids are one argument. More than two arguments also look up the
    // row for two.
    if (!*row && q_is_builtin(f)) *row = q_registry_row_of(f, self.count == 2 ? 1 : 2);
    return f;
}

[[gnu::noinline]] val finish(const q_node& self, const ref& f, const q_op_row* row, tal_t** args, int64_t n) {
    // A head that failed is reported only here, after the arguments have run.
    if (f.failed()) return val(f.share());
    // The verb's right side was left empty, so it is applied to one argument fewer.
    if ((self.flags & Q_NODE_NO_RIGHT) && !args[n - 1]) return val(q_apply_row(f, row, args, n - 1));
    if ((self.flags & Q_NODE_OPEN) && args[n - 1]) return val(q_apply_train(f, row, args, n));
    return val(q_apply_row(f, row, args, n));
}

}

q_out apply(const q_node& self, tal_t** locals) {
    int n = self.count - 1;
    q_args args(n);
    if (!args) return error(Q_ERR_STACK);
    for (int i = n; i > 0; --i) {
        const q_node& kid = *self.kids[i];
        if (kid.kind == Q_RUN_HOLE) {
            // A lone hole is passed as an object, so that `finish` does not take it for a missing
            // right side; among several it is an empty reference, a gap to be filled later.
            args.push(n == 1 ? share(&q_hole_obj) : ref());
            continue;
        }
        val v = q_run(kid, locals);
        if (v.failed()) return v;
        args.push(std::move(v).box());
    }
    const q_op_row* row;
    // The head comes last: an argument that assigns the head's variable changes which function is
    // called.
    ref f = head_of(self, locals, &row);
    return finish(self, f, row, args.data(), n);
}

template <class Head>
inline q_out call_with(const q_node& self, tal_t** locals, Head&& head) {
    int n = self.count - 1;
    q_args args(n);
    if (__builtin_expect(!args, 0)) return error(Q_ERR_STACK);
    for (int i = n; i > 0; --i) {
        val v = q_run(*self.kids[i], locals);
        if (v.failed()) return v;
        args.push(std::move(v).box());
    }
    ref f = head();
    if (__builtin_expect(q_carrier(f) == Q_LAMBDA, 1)) {
        ref problem;
        const q_code* code = q_lambda_code(f, &problem);
        // The direct way needs exactly as many arguments as parameters; other counts go to
        // `finish`.
        if (code && code->params == n) {
            val answer = q_run_lambda(f, *code, args.data());
            // The running lambda has taken over the references, so `args` must not release them a
            // second time.
            args.taken();
            if (__builtin_expect(!answer.failed(), 1)) return answer;
            return val(q_dbg_filter(std::move(answer).box(), f, nullptr, 0));
        }
    }
    const q_op_row* row = q_is_builtin(f) ? q_registry_row_of(f, n == 1 ? 1 : 2) : nullptr;
    return finish(self, f, row, args.data(), n);
}

static inline ref global_function(const q_node& head, tal_t** locals) {
    tal_t* f = q_env_cell_get(&head.cell, head.name);
    // A missing value or a view takes the slower way through `global`, which may run code or fail.
    return __builtin_expect(f && q_carrier(f) != Q_VIEW, 1) ? share(f) : val(global(head, locals)).box();
}

q_out call_global(const q_node& self, tal_t** locals) {
    return call_with(self, locals, [&] { return global_function(*self.kids[0], locals); });
}

// Calls of a global that holds a lambda of so many arguments: what most programs spend their time on,
// so everything else is kept out of the way.
[[gnu::noinline]] static q_out call_other(const q_node& self, tal_t** locals, q_out* given, int n) {
    q_args args(n);
    if (!args) return error(Q_ERR_STACK);
    // The arguments have been run already and must not run again; their words are boxed here, from
    // the last to the first as q_args expects.
    for (int i = n; i > 0; --i) args.push(val(given[i - 1]).box());
    ref f = global_function(*self.kids[0], locals);
    return finish(self, f, q_is_builtin(f) ? q_registry_row_of(f, n) : nullptr, args.data(), n);
}
[[gnu::noinline]] static q_out call_failed(q_out answer, tal_t* f) { return val(q_dbg_filter(val(answer).box(), f, nullptr, 0)); }

template <int N>
static inline q_out call_few(const q_node& self, tal_t** locals) {
    q_out given[N];
    for (int i = N - 1; i >= 0; --i) {
        given[i] = q_run(*self.kids[i + 1], locals);
        if (q_is_error(given[i])) {
            // The words own their values but do not release them. Those to the right of the failed
            // argument are wrapped once each, so that they are freed.
            for (int k = i + 1; k < N; ++k) val unused(given[k]);
            return given[i];
        }
    }
    const q_node& head = *self.kids[0];
    // While the epoch is unchanged the cell's slot is still right, and the lookup by name is
    // saved. This must come after the arguments, which may assign the variable.
    tal_t* f = head.cell.epoch == q_env_epoch ? *head.cell.slot : q_env_cell_fill(&head.cell, head.name);
    const tal_t* lowered = q_carrier(f) == Q_LAMBDA ? q_lambda_lowered(f) : nullptr;
    tal_t** slots = q_values.top;
    // Also true before the thread has a stack, as no slots are free then. call_other handles this,
    // other argument counts and heads that are no lambda.
    if (__builtin_expect(!lowered || q_code_of(lowered)->params != N || q_values.end - slots < N, 0)) {
        return call_other(self, locals, given, N);
    }
    // Boxed straight into the free slots above `top`, which the lambda then uses as its parameters
    // without a copy.
    for (int i = 0; i < N; ++i) slots[i] = val(given[i]).box().detach();
    ref running = share(f); // it may assign its own variable
    q_out answer = q_run_lambda_here(f, *q_code_of(lowered), slots);
    return q_is_error(answer) ? call_failed(answer, f) : answer;
}
q_out call_global1(const q_node& self, tal_t** locals) { return call_few<1>(self, locals); }
q_out call_global2(const q_node& self, tal_t** locals) { return call_few<2>(self, locals); }

q_out call_local(const q_node& self, tal_t** locals) {
    tal_t* f = locals[self.kids[0]->slot];
    if (self.count == 2 && q_is_list(f)) {
        val i = q_run(*self.kids[1], locals);
        if (i.failed()) return i;
        val item;
        // The slot is read again instead of using `f`, since the index may have assigned the
        // variable and released the old list.
        if (i.is(val::i64) && quick_item(locals[self.kids[0]->slot], i.as_i64(), item)) return item;
        ref index = std::move(i).box();
        tal_t* path = index;
        return val(q_apply_row(locals[self.kids[0]->slot], nullptr, &path, 1));
    }
    return call_with(self, locals, [&] { return share(locals[self.kids[0]->slot]); });
}

}

q_hidden_locals::q_hidden_locals() : floor(q_frame_floor(-1)) {}
// Hands back what the constructor received, so the former floor returns however the scope is left.
q_hidden_locals::~q_hidden_locals() { q_frame_floor(floor); }

ref q_out_of_memory(int frames, int64_t scope) {
    while (q_frame_depth() > frames) q_frame_pop();
    // Frames left standing by the interrupted code are dropped first, then the namespace is put
    // back.
    q_env_scope(scope);
    return q_err(Q_ERR_WSFULL);
}

ref q_eval(tal_t* tree) {
    if (!tree) return tal_null();
    if (tree->type == TAL_ERROR) return share(tree);
    if (tal_interrupted()) return q_err(Q_ERR_STOP);
    if (tree->type == -TAL_SYM) return q_name_value(tree->i64);
    // Other values stand for themselves. A symbol vector goes on to be lowered, because trees use
    // it to tell a quoted symbol from a name.
    if (tree->type != TAL_LIST && tree->type != TAL_SYM) return share(tree);
    q_call_level level;
    if (level.exceeded()) return q_err(Q_ERR_LIMIT);
    tal_t** top = q_values.top;
    ref answer = q_catch_full([&] {
        ref code = q_lower_tree(tree);
        return code.failed() ? std::move(code) : q_run(*q_code_of(code)->statements[0], nullptr).box();
    });
    // Code cut short may have left values above the old mark. If there was no stack at the start,
    // `top` is null and must not overwrite one made since.
    if (top) q_values.top = top;
    // Only the outermost evaluation does this; further in, frames are still in use.
    if (!q_frames.depth) q_free_spares();
    return answer;
}

ref q_eval_text(std::string_view text) {
    ref tree = q_catch_full([&] { return q_parse(text); });
    // An empty answer from the parser has no error of its own, so it becomes a parse error.
    if (!tree) return q_err(Q_ERR_PARSE);
    return tree.failed() ? std::move(tree) : q_eval(tree);
}

bool q_is_assignment(const tal_t* tree) {
    if (!tree || tree->type != TAL_LIST || tree->len == 0) return false;
    tal_t** items = tal_items(tree);
    // In a sequence the last statement decides, because its value is the one that would be shown.
    if (q_parse_is_seq_head(items[0]) && tree->len > 1) return q_is_assignment(items[tree->len - 1]);
    if (tree->len != 3 || !items[0]) return false;
    if (!tal_is_null(items[0])) {
        if (items[0]->type != -TAL_SYM) return false;
        std::string_view head = tal_sym_text(items[0]->i64);
        // Accepts `:` and forms such as `+:`, but not `::`, which begins with a colon.
        if (head != ":" && (head.size() < 2 || head.back() != ':' || head.front() == ':')) return false;
    }
    const tal_t* target = items[1];
    // For `x[0]:5` the target is a list with the name in front.
    if (target && target->type == TAL_LIST && target->len > 1) target = tal_items(target)[0];
    return target && target->type == -TAL_SYM;
}

ref q_eval_statement(std::string_view text, bool* parsed) {
    // The namespace is noted here and put back below; the inner lambda gathers all the early
    // returns, so that none of them skips this.
    int64_t scope = q_env_scope(-1);
    if (parsed) *parsed = true;
    ref answer = [&] {
        ref tree = q_catch_full([&] { return q_parse(text); });
        if (!tree || tree.failed()) {
            if (parsed) *parsed = false;
            return tree ? std::move(tree) : q_err(Q_ERR_PARSE);
        }
        // A view keeps its text, and its expression must not run now, so this is tried before
        // q_eval. An empty answer means that the statement defines no view.
        if (ref defined = q_view_define(tree, text)) return defined;
        ref value = q_eval(tree);
        // An assignment answers null, which leaves nothing to show; its error is still passed on,
        // since failure is tested first.
        return value.failed() || !q_is_assignment(tree) ? std::move(value) : tal_null();
    }();
    q_env_scope(scope);
    return answer;
}
