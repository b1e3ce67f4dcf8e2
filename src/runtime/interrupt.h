// A request to stop what runs, from the keyboard, a clock or another thread. Long loops ask for it.
#pragma once

#include <atomic>

// Why: Ctrl-C, a limit of time (time_limit.h), or the end of the process. The later ones are stronger: each ends only
// by itself, and while it lasts nobody waits for other programs.
enum tal_interrupt_cause : int { TAL_INTERRUPT_NONE, TAL_INTERRUPT_KEY, TAL_INTERRUPT_CLOCK, TAL_INTERRUPT_END };

inline std::atomic<int> tal_interrupt_flag;
static_assert(std::atomic<int>::is_always_lock_free); // a signal handler writes it

inline bool tal_interrupted() { return tal_interrupt_flag.load(std::memory_order_relaxed); }
inline bool tal_interrupted_for_good() {
    return tal_interrupt_flag.load(std::memory_order_relaxed) >= TAL_INTERRUPT_CLOCK;
}
inline void tal_interrupt(tal_interrupt_cause why = TAL_INTERRUPT_KEY) { // safe in a signal handler
    int before = tal_interrupt_flag.load(std::memory_order_relaxed);
    while (before < why && !tal_interrupt_flag.compare_exchange_weak(before, why, std::memory_order_relaxed)) {
    }
}
// What it was meant for is done.
inline void tal_interrupt_clear(tal_interrupt_cause why = TAL_INTERRUPT_KEY) {
    int asked = why;
    tal_interrupt_flag.compare_exchange_strong(asked, 0, std::memory_order_relaxed);
}
// The same for whatever it was, which may be asked for again.
inline tal_interrupt_cause tal_interrupt_take() {
    return tal_interrupt_cause(tal_interrupt_flag.exchange(0, std::memory_order_relaxed));
}
