// The limit on how deep values may nest: whatever walks into them holds a `nesting` at each level,
// so that no value, wherever it came from, can overflow the stack.
#pragma once

#include <atomic>

inline constexpr int nesting_limit = 2048;

class nesting {
public:
    nesting() { ++depth; }
    ~nesting() { --depth; }
    nesting(const nesting&) = delete;

    // True from the limit on. Walks that can only answer yes or no leave word through `was_exceeded`.
    bool too_deep() const {
        if (depth <= nesting_limit) return false;
        exceeded = true;
        return true;
    }
    // Whether a walk met the limit since the last question; also one that a pool's thread made for us.
    static bool was_exceeded() { return exceeded.load(std::memory_order_relaxed) && exceeded.exchange(false); }

private:
    static inline thread_local int depth = 0;
    static inline std::atomic<bool> exceeded = false;
};
