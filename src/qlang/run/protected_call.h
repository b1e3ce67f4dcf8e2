// Calls whose errors go to a handler: `@[f;x;handler]` and `.[f;(x;y);handler]`.
#pragma once

#include "qlang/run/debugger.h"
#include "qlang/run/nodes.h"
#include "qlang/values/damage.h"

// The handler's answer to an error, or the handler itself when it is data. An early return goes on.
val q_handled(ref error, tal_t* handler);
ref q_told_of(const ref& error); // what a handler that is a function is given

// While it lives, errors go to a handler.
class q_guard {
public:
    q_guard() = default;
    ~q_guard() { q_dbg_untold = untold; }
    q_guard(const q_guard&) = delete;
    ref caught(ref error) { return trap.caught(std::move(error)); }

private:
    q_dbg_trap trap;
    const bool untold = std::exchange(q_dbg_untold, true);
};

template <class F>
val q_protect(tal_t* handler, F&& call) {
    val result;
    {
        q_guard guard;
        result = call();
        if (__builtin_expect(result.failed(), 0)) result = val(guard.caught(std::move(result).box()));
    }
    if (failure damage = q_damage()) result = val(ref(std::move(damage)));
    return __builtin_expect(result.failed(), 0) ? q_handled(std::move(result).box(), handler) : std::move(result);
}

namespace run {
// The runner for such a call of a lambda whose arguments are written out; null for any other call.
q_run_fn protected_call_of(const q_node& call);

// What such a call gives its function; no arguments where a node is another one.
struct protected_arguments {
    const q_node* const* all = nullptr;
    int count = 0;
};
protected_arguments protected_arguments_of(const q_node& call);
// The same call when all of that is there. The arguments are consumed.
q_out call_protected(const q_node& call, tal_t* f, q_out* given, int n, tal_t* handler);
} // namespace run
