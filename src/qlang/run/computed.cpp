#include "qlang/run/computed.h"

#include "qlang/run/lambda.h"

constinit thread_local const q_stand_in* q_stand_in::innermost = nullptr;

q_out run::call_given(const q_node& call, q_out local, q_bare_arguments& given) {
    const int n = call.count - 1;
    const q_node& head = *call.kids[0];
    ref number;
    tal_t* f = call.value;
    if (head.run == global) f = q_env_cell_get(&head.cell, head.name);
    else if (head.run == self) f = q_frame_slots[q_frames.depth - 1].lambda;
    else if (local.word >= val::boxed) f = reinterpret_cast<tal_t*>(local.word);
    else if (!f) f = number = val(local).box();
    if (const q_code* code = q_code_taking(f, n)) return q_works(call), q_enter_few(f, *code, given);
    if (f && q_carrier(f) != Q_VIEW) return call_other(call, f, given.all, n);
    const ref named = q_run(head, nullptr).box();
    return call_other(call, named, given.all, n);
}

q_out run::call_for_item(const q_node& call, const q_node* f, int n, q_out local, q_bare_arguments& given) {
    q_stand_in now(call);
    now.kids = &f;
    // `call_given` subtracts one for the head, so n = 2 is stored as 3. It reads no kid but the
    // head, hence the array of one.
    now.count = n + 1;
    now.value = nullptr;
    now.row = nullptr;
    const q_out answer = call_given(now, local, given);
    q_works(call);
    return answer;
}

val run::with_operands(const q_node& assignment, tal_t** locals, val* operands) {
    constexpr int most = 3;
    q_stand_in now(assignment);
    q_node constants[most];
    const q_node* kids[most];
    ref values[most];
    for (int i = 0; i < assignment.count; ++i) {
        // `values` owns what the constant nodes only borrow, so it has to outlive the run.
        values[i] = std::move(operands[i]).box();
        if (values[i].failed()) return val(std::move(values[i]));
        constants[i].run = constant;
        constants[i].kind = Q_RUN_CONST;
        constants[i].value = values[i];
        kids[i] = &constants[i];
    }
    now.kids = kids;
    val answer = now.run(now, locals);
    assignment.cell = now.cell; // where the global lies is known from now on
    q_works(assignment);
    return answer;
}
