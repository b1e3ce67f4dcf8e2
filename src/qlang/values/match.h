// `x~y`: the same type, shape and items, all the way down.
#pragma once

#include "ops/rows/depth.h"
#include "qlang/values/type_letters.h"

// f(), or 'stack when it met values that nest too deeply to be compared, or 'stop.
template <class F>
ref q_unless_too_deep(F&& f) {
    nesting::was_exceeded();
    ref answer = f();
    if (!nesting::was_exceeded()) return answer;
    return q_err(tal_interrupted() ? Q_ERR_STOP : Q_ERR_STACK);
}

bool q_match_rec(tal_t* x, tal_t* y);           // values nested too deeply do not match; `~` itself answers 'stack
bool q_matches(const tal_t* x, const tal_t* y); // the same, for who asks for an `equality`

ref q_match(tal_t* x, tal_t* y); // `x~y`
