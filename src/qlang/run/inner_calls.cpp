// Steps that call what is made of other functions: projections, compositions, and `@` or `.` with a function on its left.
// What those have in them is entered as if it had been called itself.
#include <bit>

#include "qlang/run/function_values.h"
#include "qlang/run/lambda.h"
#include "qlang/run/registers.h"

namespace on_registers {

namespace {

// What a composition of a function with so many arguments does, as steps of its own:
//
//   x y .. inner outer            x: inner[x;y;..] | x: outer x | leave x
struct composed {
    // Twelve are enough for eight arguments: the first call takes 2 + 9 / 2 = 6 steps, the second
    // 2 + 1 = 3, and leave is the tenth.
    step steps[12] = {};
    called calls[2] = {};
    step_code code = {};

    // The arguments lie in the first places, then the inner function, then the outer one.
    // enters_composition has to fill them in this order. The answer of the inner call goes to
    // place 0, where the second call finds its only argument.
    composed(int arguments) { // NOLINT: one for each number
        const auto place = [](int i) { return uint16_t(i * int(sizeof(q_out))); };
        step* next = steps;
        const auto call = [&](int number, int given) {
            step& now = *next;
            const int length = 2 + (given + 1) / 2;
            const auto distance = uint16_t(reinterpret_cast<step*>(calls + number) - next);
            // The low byte is the number of arguments, and above it one bit is set for each of
            // them: two give 2 | (1024 - 256) = 0x302. Eight give 0xFF08, which is all that 16
            // bits can hold.
            now = {call_held, place(0), uint16_t(length), uint16_t(given | ((256 << given) - 256))};
            next[1] = {aside, place(arguments + number), uint16_t(distance << 1 | 1), uint16_t(number)};
            for (int i = 0; i < given; i += 2) next[2 + i / 2] = {aside, place(i), place(i + 1), 0};
            next += length;
        };
        call(0, arguments), call(1, 1);
        *next = {leave, 0, place(0), 0};
        code.steps = steps;
        code.calls = calls;
        code.count = int(next + 1 - steps);
        code.end = code.behind = place(arguments + 3);
        code.may_call = true;
    }
    // code points into steps and calls of the same object, so a copy would still lead into the one
    // it was made from.
    composed(const composed&) = delete;
};
// The entry for n arguments is at n - 1.
const composed by_arguments[q_bare_arguments::most] = {1, 2, 3, 4, 5, 6, 7, 8};

} // namespace

// With `listed`, as for `.`, the items of the list become the arguments; else x is the only one.
// Null means that nothing has been taken, so all that may be refused is looked at before the new
// registers are made.
registers_of* registers_of::enters_applied(const step& s, bool listed) {
    const uint16_t function = (&s)[2].to, offset = (&s)[2].a;
    const q_out f = get(at(function)), x = get(at(offset));
    const auto* const list = reinterpret_cast<const tal_t*>(x.word);
    if (f.word < val::boxed || is_row(f)) return nullptr;
    if (listed && (x.word < val::boxed || is_row(x) || !is_collection(list))) return nullptr;
    // An empty list, or one with more items than there may be arguments, finds no callee and is
    // left to the caller.
    const int64_t n = listed ? list->len : 1;
    tal_t* const lambda = reinterpret_cast<tal_t*>(f.word);
    const q_code* const callee = n && n <= q_bare_arguments::most ? q_code_taking(lambda, int(n)) : nullptr;
    if (!callee || !callee->on_registers || !may_call()) return nullptr;
    q_out items[q_bare_arguments::most];
    for (int i = 0; listed && i < n; ++i)
        if (items[i] = item_of(x, {val::i64, i}); !items[i].word) return nullptr;
    registers_of* const made = behind(this, *callee->on_registers);
    // The items still belong to the list, so each boxed one gets a share for the new registers;
    // numbers are just copied.
    for (int i = 0; listed && i < n; ++i)
        made->give(i,
                   items[i].word < val::boxed ? items[i] : q_out(val(share(reinterpret_cast<tal_t*>(items[i].word)))));
    if (!listed) made->give(0, x.word < val::boxed ? x : given(s, offset));
    made->lambda = lambda;
    waits = &s;
    return made;
}

registers_of* registers_of::enters_inner(const step& s, tal_t* f) {
    if (!f) return nullptr;
    if (q_carrier(f) == Q_PROJECTION) return enters_projection(s, f);
    if (q_carrier(f) == Q_COMPOSITION) return enters_composition(s, f);
    const bool one = q_applies(f);
    return arguments_of(s) == 2 && (one || q_applies_list(f)) ? enters_applied(s, !one) : nullptr;
}

// What is nothing but a little arithmetic and is given numbers needs no registers.
bool registers_of::computes_call(const step& s, const q_code& callee) {
    constexpr int little = 6; // steps: more of them are quicker than as many nodes
    if (callee.on_registers->count > little) return false;
    q_bare_arguments given;
    tal_t** own = nullptr; // in `r:f[r;i]`, where f may change r where that lies
    for (int i = 0; i < callee.params; ++i) {
        const uint16_t offset = register_behind((&s)[1], i);
        const q_out x = get(at(offset));
        if (x.word >= val::boxed) {
            // A boxed argument is taken only where the answer will overwrite the local it lies in,
            // and only one of them. Any other would have to be shared, which is what a proper call
            // does.
            const bool last_use = (&s)[1].a & 1 && offset == s.to && s.to < code->first_constant && !code->of_globals;
            if (!last_use || own) return false;
            own = &locals()[offset / sizeof(q_out)];
            if (uintptr_t(*own) != x.word || q_dbg_may_suspend()) return false;
        }
        given.set(i, x);
    }
    const q_out answer = q_compute(callee, given);
    // The answer has to be of the sort that was given: a number where all were numbers, a boxed
    // value where a local was handed over.
    if (!answer.word || (answer.word >= val::boxed) != (own != nullptr)) return false;
    if (own) *own = reinterpret_cast<tal_t*>(answer.word);
    return set(at(s.to), answer.word, answer.payload), true;
}

// The same for a projection that is given the last one.
bool registers_of::computes_projection(const step& s, const tal_t* f) {
    // One bit of the open places must be set, and its position is that of the argument. For
    // `f[2;]` the bits are 2, so open is 1 and f is computed for 2 and x.
    if (q_carrier(f) != Q_PROJECTION || arguments_of(s) != 1 || !std::has_single_bit(q_open_places(f))) return false;
    tal_t* const* const slots = reinterpret_cast<tal_t* const*>(f + 1);
    const int places = int(f->len) - Q_PROJ_ARGS, open = std::countr_zero(q_open_places(f));
    const q_code* const callee = places <= q_bare_arguments::most ? q_code_taking(slots[Q_PROJ_FN], places) : nullptr;
    const q_out x = get(at((&s)[2].to));
    if (!callee || !callee->only_verbs || x.word >= val::boxed || tal_interrupted()) return false;
    q_bare_arguments given;
    for (int i = 0; i < places; ++i) given.set(i, i == open ? x : look_at(slots[Q_PROJ_ARGS + i]));
    const q_out answer = q_compute(*callee, given);
    return answer.word && keep(s.to, answer);
}

registers_of* registers_of::enters_projection(const step& s, tal_t* f) {
    tal_t* const* const slots = reinterpret_cast<tal_t* const*>(f + 1);
    tal_t* const inner = slots[Q_PROJ_FN];
    const int places = int(f->len) - Q_PROJ_ARGS;
    const q_code* callee = places <= q_bare_arguments::most ? q_code_taking(inner, places) : nullptr;
    if (!callee || !callee->on_registers || f->bytes[2] || !may_call()) return nullptr;
    const unsigned open = q_open_places(f);
    // Each open place needs its argument here. With fewer the answer is another projection, which
    // needs no registers.
    if (std::popcount(open) != arguments_of(s) || at((&s)[2].to).word == uintptr_t(&__tal_null))
        return nullptr; // as in `f[]`
    registers_of* made = behind(this, *callee->on_registers);
    q_out* const to = made->r;
    // i goes over the places, used over the arguments of the call. In `f[;2;]` called with a and b
    // the open bits are 5, and the registers get a, 2, b.
    for (int i = 0, used = 0; i < places; ++i) {
        if (open >> i & 1) {
            const uint16_t offset = register_behind((&s)[1], used++);
            const q_out x = get(at(offset));
            if (x.word < val::boxed) set(to[i], x.word, x.payload);
            else made->give(i, given(s, offset));
        } else {
            tal_t* const held = slots[Q_PROJ_ARGS + i];
            if (is_plain_long(held)) set(to[i], val::i64, held->i64);
            else made->give(i, val::from(held));
        }
    }
    made->lambda = inner;
    waits = &s;
    return made;
}

registers_of* registers_of::enters_composition(const step& s, tal_t* f) {
    const int n = arguments_of(s);
    if (q_fn_is_restricted(f) || !may_call() || at((&s)[2].to).word == uintptr_t(&__tal_null)) return nullptr;
    registers_of* const made = behind(this, by_arguments[n - 1].code);
    for (int i = 0; i < n; ++i) {
        const uint16_t offset = register_behind((&s)[1], i);
        made->give(i, at(offset).word < val::boxed ? get(at(offset)) : given(s, offset));
    }
    // Slot 1 of a composition is the inner function, slot 0 the outer one. Both are put in without
    // being owned, so f has to outlive these registers.
    for (int i : {0, 1}) set(made->r[n + i], uintptr_t(q_slot(f, 1 - i)), 0);
    made->lambda = f;
    waits = &s;
    return made;
}

// The function is only borrowed. A global is read at the time of the call, and `self` is the
// lambda that runs in these registers. Null also stands for a register with a number or a row in
// it, which iterates_over boxes later.
tal_t* registers_of::function_of(const step& call) {
    const step& function = (&call)[1];
    const q_node& head = *code->calls[function.b].head;
    if (head.run == run::global) return variable(head);
    if (head.run == run::self) return lambda;
    const q_out& held = at(function.to);
    return held.word >= val::boxed && !is_row(held) ? reinterpret_cast<tal_t*>(held.word) : nullptr;
}

} // namespace on_registers
