// How deep work on one thread is nested: data inside data here, calls inside calls in run/call.h.
// Both end at 2,048 levels, or when the machine's stack is nearly used up.
#pragma once

#include "runtime/os.h"

inline constexpr int q_level_limit = 2048;

template <class What>
class q_level {
public:
    q_level() { ++level; }
    ~q_level() { --level; }
    q_level(const q_level&) = delete;
    q_level& operator=(const q_level&) = delete;
    bool exceeded() const { return level > q_level_limit || tal_stack_is_short(); }
    static bool leaves_no_room() { return level > q_level_limit - 100 || tal_stack_is_short(); }

private:
    static inline constinit thread_local int level = 0;
};
using q_depth = q_level<struct nested_data>; // beyond it: 'stack
