// Where values get their memory: blocks of a power of two bytes, header included. Only the heap
// uses this; everybody else goes through mem/heap.h.
#pragma once

#include "mem/heap.h"

tal_t* block_new(uint64_t data_bytes); // as tal_alloc
void block_delete(tal_t* v);           // v is the caller's alone and refers to nothing
// The same value in a block with room for data_bytes; the old address is void. Null leaves it as it was.
tal_t* block_resize(tal_t* v, uint64_t data_bytes, uint64_t used_bytes);
