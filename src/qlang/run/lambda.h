// A lambda's call from the frame to the answer, to be inlined where most calls are made. Everything
// that is rare stands in apply.cpp.
#pragma once

#include "qlang/run/steps.h"
#include "qlang/values/bare_arguments.h"

extern tal_t q_empty_list;
q_out q_refused_call(const q_code& code, tal_t** slots); // releases the arguments and says why
// A statement failed: an early return, an error, or what the debug prompt put in its place.
q_out q_after_failure(q_out answer, bool* ends);

inline bool q_types_match(const q_code& code, tal_t** args) {
    for (int i = 0; code.types && i < code.params; ++i) {
        if (code.types[i] && int8_t(code.types[i]) != args[i]->type) return false;
    }
    return true;
}

inline bool q_is_error(const q_out& out) {
    return __builtin_expect(out.word >= val::boxed && reinterpret_cast<tal_t*>(out.word)->type == TAL_ERROR, 0);
}

// An early return out of a loop is an error with a value. The last one serves again.
struct q_returned_value {
    tal_t* spare = nullptr;

    ref make(ref value) {
        if (!spare) return q_err_signal(Q_ERR_RETURN, value);
        spare->payload = value.detach();
        return ref(std::exchange(spare, nullptr));
    }
    val take(ref error) {
        const bool ours = !spare && error->rc == 1 && error != &__tal_oom;
        const ref value = ours ? ref(std::exchange(error->payload, nullptr)) : share(q_err_payload(error));
        if (ours) spare = error.detach();
        return value ? val::from(value) : val(tal_null());
    }
    void free() { tal_release(std::exchange(spare, nullptr)); }
};
inline constinit thread_local q_returned_value q_returned;

// The statements one after the other; only the last one's answer counts.
inline q_out q_run_body(const q_code& code, tal_t** slots) {
    const q_node* const* statement = code.statements;
    for (int left = code.count; left > 0; --left, ++statement) {
        const q_node& now = **statement;
        bool leaves = now.kind == Q_RUN_RETURN, ends = false;
        q_out out;
        if (now.kind == Q_RUN_RETURN_IF) {
            val why;
            leaves = run::returns(now, slots, why);
            if (leaves) out = q_run(*now.kids[now.count - 1]->kids[0], slots);
            else out = why.failed() ? std::move(why) : val(tal_null());
        } else {
            out = q_run(leaves ? *now.kids[0] : now, slots);
        }
        if (q_is_error(out)) {
            out = q_after_failure(out, &ends);
            if (ends) return out;
        }
        if (leaves || left == 1) return out;
        val unused(out);
    }
    return val(tal_null());
}

inline q_out q_run_lambda_here(tal_t* lambda, const q_code& code, tal_t** slots) {
    q_frame* frame = nullptr;
    if (__builtin_expect(!q_types_match(code, slots) || tal_interrupted() || tal_stack_is_short() ||
                             call_values.end - slots < code.slots ||
                             !(frame = q_frame_enter(code.names, slots, code.slots, lambda)),
                         0)) {
        return q_refused_call(code, slots);
    }
    for (int i = code.params; i < code.slots; ++i) slots[i] = &q_empty_list;
    call_values.top = slots + code.slots;
    int64_t scope = q_env_scope(code.scope);
    q_out answer = q_run_body(code, slots);
    q_env_scope(scope);
    call_values.top = slots;
    for (int i = 0; i < code.params; ++i) spares.give_back(slots[i]);
    q_frame_leave(frame, code.params);
    return answer;
}

q_out q_run_lambda_inside(tal_t* lambda, const q_code& code, tal_t** slots); // the same, not inlined

q_out q_run_statements(const q_code& code, tal_t** slots); // the body, not inlined
q_out q_failed_call(q_out answer, tal_t* lambda);          // tells the debugger

// Whether a lambda can be entered at once, as nothing is out of the ordinary.
inline bool q_can_enter(const q_code& code) {
    return !code.types && !tal_interrupted() && !tal_stack_is_short() && q_frames.view == -1 &&
           q_frames.depth < q_frame_limit && call_values.end - call_values.top >= code.slots;
}

q_out q_enter_slowly(tal_t* lambda, const q_code& code, q_bare_arguments& given);

// Calls a lambda that takes N arguments; they are consumed.
template <int N>
[[gnu::always_inline]] inline q_out q_enter(tal_t* lambda, const q_code& code, q_bare_arguments& given) {
    if (__builtin_expect(!q_can_enter(code), 0)) return q_enter_slowly(lambda, code, given);
    const ref running = share(lambda);                 // it may assign its own variable
    const bool assigns = code.only && code.only->name; // alone, which is quicker as its node
    if (code.on_registers && !assigns) return q_enter_on_registers(lambda, code, given);
    tal_t** const slots = call_values.top;
    q_out answer;
    val::detach_all<N>(given.all, slots);
    for (int i = N; i < code.slots; ++i) slots[i] = &q_empty_list;
    q_frame* frame = &q_frame_slots[q_frames.depth++];
    asm("" : "+r"(frame));
    frame->names = code.names;
    frame->values = slots;
    frame->lambda = lambda;
    frame->count = code.slots;
    call_values.top = slots + code.slots;
    const int64_t scope = q_env_scope(code.scope);
    if (code.only) {
        answer = code.only->run(*code.only, slots);
        if (q_is_error(answer)) {
            bool ends;
            answer = q_after_failure(answer, &ends);
        }
    } else {
        answer = q_run_statements(code, slots);
    }
    q_env_scope_now = scope;
    call_values.top = slots;
    --q_frames.depth;
    spares.give_back_all<N>(slots);
    for (int i = N; i < code.slots; ++i) spares.give_back(slots[i]);
    return q_is_error(answer) ? q_failed_call(answer, lambda) : answer;
}

// The same for any number that fits, not inlined. The second catches the end of memory, for verbs and traps.
q_out q_enter_few(tal_t* lambda, const q_code& code, q_bare_arguments& given);
q_out q_enter_safely(tal_t* lambda, const q_code& code, q_bare_arguments& given);

// The code of a lambda that takes so many arguments; null before its second call and for anything else.
inline const q_code* q_code_taking(const tal_t* f, int n) {
    const q_code* code = f && f->type == TAL_QFN ? q_known_code(f) : nullptr;
    return code && code->params == n ? code : nullptr;
}
