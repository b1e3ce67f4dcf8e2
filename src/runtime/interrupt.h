// A request to stop what runs, from the keyboard or another thread. Long loops ask for it.
#pragma once

#include <atomic>

inline std::atomic<int> tal_interrupt_flag;
static_assert(std::atomic<int>::is_always_lock_free); // a signal handler writes it

inline bool tal_interrupted() { return tal_interrupt_flag.load(std::memory_order_relaxed); }
inline void tal_interrupt() { tal_interrupt_flag.store(1, std::memory_order_relaxed); } // safe in a signal handler
// The same because the process is to end: nobody waits for other programs any more.
inline void tal_interrupt_to_end() { tal_interrupt_flag.store(2, std::memory_order_relaxed); }
inline bool tal_interrupted_to_end() { return tal_interrupt_flag.load(std::memory_order_relaxed) == 2; }
// What it was meant for is done. That the process is to end stays: whatever runs next is to stop as well.
inline void tal_interrupt_clear() {
    int asked = 1;
    tal_interrupt_flag.compare_exchange_strong(asked, 0, std::memory_order_relaxed);
}
