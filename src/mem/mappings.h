// The address space of the heap: which pool or large value lies where, how much is held from the
// system, and large values, which have a mapping each. For mem/blocks.cpp.
#pragma once

#include <atomic>

#include "mem/heap.h"

inline constexpr int pool_order = 25; // pools and what stands in the map are aligned to 32 MiB
inline constexpr int huge_page_order = 21;
inline constexpr int last_order = 46;

constexpr uint64_t bytes_of(int order) { return uint64_t{1} << order; }
inline constexpr uint64_t pool_bytes = bytes_of(pool_order);

// Whose 32 MiB of address space these are: a pool or a large value. Untouched parts take no memory.
extern std::atomic<void*> address_map[uint64_t{1} << (48 - pool_order)];
inline std::atomic<void*>& mapped_at(const void* p) {
    return address_map[reinterpret_cast<uintptr_t>(p) >> pool_order];
}

struct memory_held {
    std::atomic<int64_t> held, held_peak;     // pages taken, in free memory too
    std::atomic<int64_t> carved, carved_peak; // in runs, blocks and large values
    std::atomic<int64_t> large_bytes, large_count;
    std::atomic<int64_t> limit; // of `held`; 0: what the machine has
};
extern memory_held memory;
int64_t memory_limit(); // of `held`
void carve(int64_t bytes);
bool hold(int64_t bytes); // so much more, if there is room; drops what is kept for later when it must
int64_t milliseconds();   // never 0
bool huge_pages();        // TAL_HEAP_HUGEPAGE=0 says no

// No header yet; null when there is no memory.
tal_t* large_new(int order, uint64_t data_bytes);
void large_delete(tal_t* v);
tal_t* large_resize(tal_t* v, int order, uint64_t data_bytes, uint64_t used_bytes); // null leaves it as it was
bool large_is_zeroed(const tal_t* fresh); // its pages came from the system just now
void large_forget();                      // gives back the pages of those that died
