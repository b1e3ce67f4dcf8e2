// The limit on how deep values may nest: whatever walks into them holds a `nesting` at each level,
// so that no value, wherever it came from, can overflow the stack. A list that holds another twice, which holds a third
// twice, and so on, takes a walk for ever: all of them end when somebody wants us to stop.
#pragma once

#include "runtime/interrupt.h"

inline constexpr int nesting_limit = 2048;

class nesting {
public:
    nesting() { ++depth; }
    ~nesting() { --depth; }
    nesting(const nesting&) = delete;

    // True from the limit on, and when we were interrupted, which whoever called the walk finds out by himself. Walks
    // that can only answer yes or no leave word through `was_exceeded`.
    bool too_deep() const {
        if (depth <= nesting_limit && !tal_interrupted()) return false;
        exceeded = true;
        return true;
    }
    // Whether a walk met the limit since the last question; also one that a pool's thread made for us.
    static bool was_exceeded() { return exceeded.load(std::memory_order_relaxed) && exceeded.exchange(false); }

private:
    static inline thread_local int depth = 0;
    static inline std::atomic<bool> exceeded = false;
};
