// A lambda's call from the frame to the answer, to be inlined where most calls are made. Everything
// that is rare stands in apply.cpp.
#pragma once

#include "qlang/run/nodes.h"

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

// A projection of a lambda that lacks so many arguments: the lambda's code, or null.
inline const q_code* q_projected_code(tal_t* f, int64_t lacks) {
    if (q_carrier(f) != Q_PROJECTION || q_fn_is_restricted(f)) return nullptr;
    tal_t* lambda = q_slot(f, Q_PROJ_FN);
    const tal_t* lowered = q_carrier(lambda) == Q_LAMBDA ? q_lambda_lowered(lambda) : nullptr;
    if (!lowered || q_code_of(lowered)->params != f->len - Q_PROJ_ARGS) return nullptr;
    for (int64_t i = Q_PROJ_ARGS; i < f->len; ++i) lacks -= !q_slot(f, int(i)) || q_is_hole(q_slot(f, int(i)));
    return lacks == 0 ? q_code_of(lowered) : nullptr;
}
// Its arguments and those that are given, which are consumed, where the lambda finds them.
template <class Given>
void q_fill_in(tal_t* projection, tal_t** slots, Given* given) {
    for (int64_t i = Q_PROJ_ARGS; i < projection->len; ++i) {
        tal_t* held = q_slot(projection, int(i));
        *slots++ = held && !q_is_hole(held) ? share(held).detach() : val(std::move(*given++)).detach();
    }
}

// The statements one after the other; only the last one's answer counts.
inline q_out q_run_body(const q_code& code, tal_t** slots) {
    const q_node* const* statement = code.statements;
    for (int left = code.count; left > 0; --left, ++statement) {
        bool leaves = (*statement)->kind == Q_RUN_RETURN, ends = false;
        q_out out = q_run(leaves ? *(*statement)->kids[0] : **statement, slots);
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

// A lambda with one statement, called from one of the same namespace while nothing is out of the ordinary.
inline bool q_can_run_only(const q_code& code) {
    return code.only && q_env_scope_now == code.scope && !tal_interrupted() && !tal_stack_is_short() &&
           q_frames.view == -1 && q_frames.depth < q_frame_limit;
}
template <int N>
[[gnu::always_inline]] inline q_out q_run_only(tal_t* lambda, const q_code& code, tal_t** slots) {
    q_frame* frame = &q_frame_slots[q_frames.depth++];
    asm("" : "+r"(frame));
    frame->names = code.names;
    frame->values = slots;
    frame->lambda = lambda;
    frame->count = N;
    call_values.top = slots + N;
    q_out answer = code.only->run(*code.only, slots);
    if (q_is_error(answer)) {
        bool ends;
        answer = q_after_failure(answer, &ends);
    }
    call_values.top = slots;
    --q_frames.depth;
    for (int i = 0; i < N; ++i) {
        spares.give_back(slots[i]);
    }
    return answer;
}
