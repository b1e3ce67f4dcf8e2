// Making a value, nearly always: the thread takes a free block of the right size that it has at hand.
#pragma once

#include <bit>

#include "mem/value.h"

inline uint8_t tal_order_for_size(uint64_t data_bytes) {
    if (data_bytes > UINT64_MAX - 32) return 63;            // no block is so large
    return uint8_t(std::bit_width((data_bytes + 31) | 32)); // 64 bytes at least
}

tal_t* tal_alloc_slow(uint64_t data_bytes);

#ifndef TAL_BLOCKS_FROM_MALLOC

// Free blocks of one size that a thread has at hand: allocation takes the top one, freeing puts one there.
struct alignas(512) tal_block_stack {
    tal_t* last; // the block freed last, or none: a value made right after one died need not wait for `count`
    uint32_t count, limit;
    int64_t allocs, frees;
    tal_t* blocks[60];
};
static_assert(sizeof(tal_block_stack) == 512);                 // a shift finds the one of a size
inline constexpr int tal_stack_first = 6, tal_stack_last = 16; // orders, 64 bytes to 64 KiB
[[gnu::visibility(
    "hidden")]] extern constinit thread_local tal_block_stack tal_stacks[tal_stack_last - tal_stack_first + 1];

inline tal_block_stack& tal_stack_for(uint8_t order) {
    tal_block_stack* stack = &tal_stacks[order - tal_stack_first];
    asm("" : "+r"(stack)); // else the compiler works the address out again for each field
    return *stack;
}

inline tal_t* tal_alloc(uint64_t data_bytes) {
    if (__builtin_expect(data_bytes > (1 << tal_stack_last) - sizeof(tal_t), 0)) return tal_alloc_slow(data_bytes);
    uint8_t order = tal_order_for_size(data_bytes);
    tal_block_stack& stack = tal_stack_for(order);
    tal_t* v = stack.last;
    if (v) {
        stack.last = nullptr;
    } else {
        if (__builtin_expect(stack.count == 0, 0)) return tal_alloc_slow(data_bytes);
        v = stack.blocks[--stack.count];
    }
    __atomic_store_n(&stack.allocs, stack.allocs + 1, __ATOMIC_RELAXED); // other threads read it for the statistics
    v->word[0] = v->word[1] = 0;
    v->order = order;
    v->attrs = v->type = v->spare = 0;
    v->rc = 1;
    v->len = 0;
    return v;
}

#else
inline tal_t* tal_alloc(uint64_t data_bytes) { return tal_alloc_slow(data_bytes); }
#endif
