// What the program asks of the system: memory pages, threads, clocks. Linux.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

void* tal_vm_alloc(size_t bytes); // zeroed pages, taken when touched; null when refused
void* tal_vm_alloc_aligned(size_t bytes, size_t alignment);
void tal_vm_free(void* p, size_t bytes);
void tal_vm_release(void* p, size_t bytes);     // gives the pages back, keeps the addresses
void tal_vm_reclaimable(void* p, size_t bytes); // the system may take them when memory is short; read as anything
bool tal_vm_hugepage(void* p, size_t bytes);
// Moves the pages under p into a mapping of another size, without copying them; null leaves p as it was.
void* tal_vm_move(void* p, size_t old_bytes, size_t bytes, size_t alignment);

uint32_t tal_cpu_count();       // processors that this process may use
uint64_t tal_physical_memory(); // what the machine has, or the control group's limit when that is less
uint64_t tal_swap_space();
uint64_t tal_available_memory(); // what can be had now, swap space included

int64_t tal_now_ns();       // since 1970, UTC
int64_t tal_monotonic_ns(); // for measuring

// A thread that no signal reaches, with room to handle a fault on a full stack.
struct tal_thread;
tal_thread* tal_thread_start(void (*run)(void*), void* argument); // null when there is no thread to be had
void tal_thread_join(tal_thread* thread);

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
