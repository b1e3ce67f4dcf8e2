// What the program asks of the system: threads and clocks. Linux.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

uint32_t tal_cpu_count(); // processors that this process may use

std::string tal_os_reason(int error); // of an errno, as part of a message
std::string tal_host_name();          // empty when there is none

int64_t tal_now_ns();       // since 1970, UTC
int64_t tal_monotonic_ns(); // for measuring

// A thread that no signal reaches, with room to handle a fault on a full stack.
struct tal_thread;
tal_thread* tal_thread_start(void (*run)(void*), void* argument); // null when there is no thread to be had
void tal_thread_join(tal_thread* thread);

// Where the thread's stack ends, with enough left for a native function and the way back. Null until it was measured.
inline constinit thread_local const char* tal_stack_end = nullptr;
void tal_stack_measure();
inline bool tal_stack_is_short() { return static_cast<const char*>(__builtin_frame_address(0)) < tal_stack_end; }

// Sleeps while `word` holds `value`; may also wake without a cause.
void tal_sleep_on(std::atomic<uint32_t>& word, uint32_t value);
void tal_wake(std::atomic<uint32_t>& word, int sleepers = 1);

inline void tal_cpu_relax() {
#if defined(__x86_64__)
    __builtin_ia32_pause();
#elif defined(__aarch64__)
    asm volatile("yield");
#endif
}
