// Where values get their memory: blocks of a power of two bytes, header included. Only the heap and
// the worker pool use this; everybody else goes through mem/heap.h.
#pragma once

#include "mem/heap.h"

// Puts a small block on the thread's stack; false when it is large, mapped from a file, or the stack is full.
inline bool block_stack([[maybe_unused]] tal_t* v) {
#ifndef TAL_BLOCKS_FROM_MALLOC
    if (v->order > tal_stack_last) return false;
    tal_block_stack& stack = tal_stack_for(v->order);
    v = reinterpret_cast<tal_t*>(reinterpret_cast<uintptr_t>(v) &
                                 -(uintptr_t{1} << v->order)); // where the block begins
    if (!stack.last && stack.limit) {
        stack.last = v;
    } else {
        if (stack.count >= stack.limit) return false;
        stack.blocks[stack.count++] = v;
    }
    __atomic_store_n(&stack.frees, stack.frees + 1, __ATOMIC_RELAXED); // other threads read it for the statistics
    return true;
#else
    return false;
#endif
}
void block_delete_slow(tal_t* v);
// v is the caller's alone and refers to nothing.
inline void block_delete(tal_t* v) {
    if (!block_stack(v)) block_delete_slow(v);
}
// The same value in a block with room for data_bytes, of which the first used_bytes are kept; the old
// address is void. Null leaves it as it was.
tal_t* block_resize(tal_t* v, uint64_t data_bytes, uint64_t used_bytes);
bool block_is_zeroed(const tal_t* fresh); // the data of a block that was just made is known to be zero

// A thread that sleeps lets others collect its heap.
void heap_rest();
void heap_resume();

#ifdef TAL_BLOCKS_FROM_MALLOC
// For tests of what happens when memory ends: the n-th allocation from now on is refused, those behind it are not.
// 0 refuses none. Answers how many were left until the one asked for before, 0 when that was refused.
int64_t blocks_refuse(int64_t nth);
#endif
