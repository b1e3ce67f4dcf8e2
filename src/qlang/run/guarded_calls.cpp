// Steps that call a function whose error goes to a handler. Both are entered as any function is. What has to be put back
// when it is over lies in a register of the caller (`guard`), and the mark `guarded` leads there.
#include <bit>

#include "qlang/run/lambda.h"
#include "qlang/run/registers.h"
#include "qlang/values/damage.h"

namespace on_registers {

registers_of* registers_of::enters_guarded(const step& s) {
    const step& function = (&s)[1];
    const on_registers::called& what = code->calls[function.b];
    const int n = arguments_of(s) - 1, first_ones = (1 << std::popcount(what.held)) - 1;
    if (code->of_globals || !may_call() || what.held != first_ones) return nullptr;
    tal_t* const f = function_of(s);
    const q_code* const callee = q_code_taking(f, n);
    if (!callee || !callee->on_registers) return nullptr;
    // f may give the handler's name to something else. The register may still own that of a call before.
    const uint16_t handler = register_behind(function, n);
    auto* const given = reinterpret_cast<tal_t*>(at(handler).word);
    if (was_made(handler) && at(handler).word >= val::boxed && !is_row(at(handler)) && place(handler) != given)
        own_value(handler, share(given));
    keep_own(handler);
    registers_of* const made = behind(this, *callee->on_registers);
    made->lambda = f;
    new (&guard()) q_guard;
    made->marks |= guarded;
    int values = 0; // as in a call without a handler
    for (int i = 0; i < n; ++i) {
        const q_out& x = at(register_behind(function, i));
        values |= (x.word >= val::boxed) << i;
        set(made->r[i], x.word, x.payload);
    }
    const int takes = values & (callee->on_registers->wants | temporary_arguments(s));
    if (takes) made->takes_arguments(takes);
    return made;
}

int registers_of::leaves_guard(q_out given) {
    registers_of& caller = this[-1];
    val answer(given);
    if (answer.failed()) answer = val(caller.guard().caught(std::move(answer).box()));
    end();
    if (failure damage = q_damage()) answer = val(ref(std::move(damage)));
    return answer.failed() ? caller.handles(std::move(answer).box())
                           : caller.takes_answer(*caller.waits, std::move(answer));
}

registers_of* registers_of::in_guarded(const registers_of* first) {
    registers_of* one = stack.top;
    while (one > first && !(one->marks & guarded)) --one;
    return one > first ? one : nullptr;
}

int registers_of::without_memory(const registers_of* first, const outside& before) {
    registers_of* const last = in_guarded(first);
    int frames = before.frames;
    int64_t scope = before.scope;
    if (before.values) call_values.top = before.values;
    while (stack.top != last) stack.top->end();
    for (const registers_of* one = first + 1; one <= last; ++one)
        if (one->marks & framed) ++frames, scope = one->code->function->scope;
    ref error = q_out_of_memory(frames, scope);
    if (last->marks & framed) last->leave_frame();
    return last->leaves_guard(val(std::move(error)));
}

int registers_of::handles(ref error) {
    const step& s = *waits;
    const uint16_t offset = register_behind((&s)[1], arguments_of(s) - 1);
    const q_out x = at(offset);
    tal_t* const handler = x.word >= val::boxed ? reinterpret_cast<tal_t*>(x.word) : nullptr;
    const q_code* const callee = q_code_taking(handler, 1);
    if (!callee || !callee->on_registers || !may_call()) {
        enter_frames();
        const ref own = take(offset);
        return takes_answer(s, q_handled(std::move(error), own));
    }
    q_dbg_snapshot_clear();
    ref text = q_told_of(error);
    if (text.failed()) return fails_with(val(std::move(text)));
    registers_of* const made = behind(this, *callee->on_registers);
    made->give(0, val(std::move(text)));
    made->lambda = handler;
    return 0;
}

} // namespace on_registers
