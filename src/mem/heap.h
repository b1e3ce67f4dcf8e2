// Blocks for values: allocation, release of what a value owns, copies, statistics.
// Every thread allocates from its own heap; a block may be freed on any thread.
#pragma once

#include <cstring>

#include "mem/block_stack.h" // tal_alloc(data_bytes): zeroed header, count 1, data not cleared

void tal_free(tal_t* v);         // frees v and releases what it owns, whatever its count
tal_t* tal_alloc_copy(tal_t* v); // a private copy that shares what v refers to; null when there is no memory
// Moves a value that nobody else holds into a block with room for data_bytes; null leaves it as it was.
tal_t* tal_scratch_realloc(tal_t* v, uint64_t data_bytes);

// Takes the first `bytes` of the data out of a value that nobody else holds; `left` bytes stay behind them. They stay
// where they are and the header moves up to them, which takes no time. The room before it serves again when the value
// grows. Answers where the value is now.
inline tal_t* tal_cut_front(tal_t* v, uint64_t bytes, uint64_t left) {
    char* const from = reinterpret_cast<char*>(v);
#ifndef TAL_BLOCKS_FROM_MALLOC
    auto* const to = reinterpret_cast<tal_t*>(from + bytes);
    const bool is_far = (reinterpret_cast<uintptr_t>(to) ^ reinterpret_cast<uintptr_t>(v)) >= tal_large_block;
    if (bytes % alignof(tal_t) == 0 && !is_far) {
        const tal_t head = *v;
        *to = head;
        return to;
    }
#endif
    tal_t* const start = reinterpret_cast<tal_t*>(from - tal_block_gap(v));
    std::memmove(static_cast<void*>(start), from, sizeof(tal_t));
    std::memmove(start + 1, from + sizeof(tal_t) + bytes, left);
    return start;
}

void* tal_alloc_raw(uint64_t bytes);
void* tal_calloc_raw(uint64_t bytes);
void* tal_realloc_raw(void* p, uint64_t bytes); // null leaves p valid
void tal_free_raw(void* p);

void tal_heap_init();    // the calling thread's heap; made by the first allocation otherwise
void tal_heap_destroy(); // the thread needs it no more; its values stay valid, and the next new thread takes it over
void tal_heap_gc();      // gives free pages back to the system, those of sleeping threads too

// Of all threads together.
struct tal_mem_stats_t {
    int64_t allocs, frees;
    int64_t bytes_in_use, peak_bytes;   // of values' blocks
    int64_t slab_hits;                  // allocations that took a block the thread had at hand
    int64_t direct_bytes, direct_count; // of these, values with a mapping of their own
    int64_t sys_bytes, sys_peak;        // held from the system, free memory included
};
void tal_mem_stats(tal_mem_stats_t* stats);
uint64_t tal_heap_pool_bytes(); // sys_bytes alone
int64_t tal_heap_alive();       // values made and not freed, on all threads
// What all values together may take; 0, as at first, for the machine's memory and swap space.
void tal_heap_set_limit(uint64_t bytes);

// With TAL_HEAP_CHECK=1 in the environment: says on standard error how many values are alive, and
// answers 99 when there are any. For the end of the program, after the runtime is gone; 0 otherwise.
int tal_heap_check();

// What a value owns: the items of lists, tables, dictionaries and q functions; an index object the
// first bytes[0] words of its data; a vector its attached index and a string vector its pool; an
// error its payload. These hooks are called with a value that dies and needs more than that.
void tal_free_set_mapped_fn(void (*fn)(tal_t*));  // memory mapped from a file
void tal_free_set_qfn_fin_fn(void (*fn)(tal_t*)); // q functions that hold native resources
void tal_free_set_graph_fn(void (*fn)(tal_t*));   // lazy values
// The items of a long list: they may be released by many threads, and are null then. What is left is done afterwards.
void tal_free_set_many_fn(void (*fn)(tal_t** items, int64_t n));
// Releases those that are plain vectors and atoms, on any thread.
void tal_release_plain(tal_t** items, int64_t n);
// Vector-search indexes in long atoms; `clone` gives the copy an index of its own.
void tal_free_set_hnsw_fn(void (*release)(tal_t*), bool (*clone)(tal_t*));

void tal_free_counted(tal_t* v); // tal_free of a value that is there and counted

// True while a dispatch runs on several threads: counts are then changed atomically.
extern bool tal_parallel_flag;

inline void tal_retain(tal_t* v) {
    if (!v || (v->attrs & TAL_ATTR_NOREF)) return;
    if (__builtin_expect(tal_parallel_flag, 0)) {
        __atomic_fetch_add(&v->rc, 1, __ATOMIC_RELAXED);
    } else {
        ++v->rc;
    }
}

inline void tal_release(tal_t* v) {
    if (!v || (v->attrs & TAL_ATTR_NOREF)) return;
    int32_t before = __builtin_expect(tal_parallel_flag, 0) ? __atomic_fetch_sub(&v->rc, 1, __ATOMIC_ACQ_REL) : v->rc--;
    if (before == 1) tal_free_counted(v);
}
