// Blocks straight from malloc.
#include "mem/blocks.h"

#include <atomic>
#include <bit>
#include <cstdlib>
#include <cstring>

namespace {
std::atomic<int64_t> made, gone, bytes;
}

uint8_t tal_order_for_size(uint64_t data_bytes) {
    if (data_bytes > UINT64_MAX - 32) return 39;
    int order = std::bit_width((data_bytes + 31) | 1);
    return order < 6 ? 6 : order;
}

tal_t* block_new(uint64_t data_bytes) {
    uint8_t order = tal_order_for_size(data_bytes);
    if (order > 37) return nullptr;
    auto* v = static_cast<tal_t*>(std::malloc(size_t{1} << order));
    if (!v) return nullptr;
    std::memset(v, 0, sizeof(tal_t));
    v->order = order;
    v->rc = 1;
    ++made;
    bytes += int64_t{1} << order;
    return v;
}

void block_delete(tal_t* v) {
    ++gone;
    bytes -= int64_t{1} << tal_order(v);
    std::free(v);
}

tal_t* block_resize(tal_t* v, uint64_t data_bytes, uint64_t used_bytes) {
    tal_t* moved = block_new(data_bytes);
    if (!moved) return nullptr;
    uint8_t order = moved->order;
    std::memcpy(moved, v, sizeof(tal_t) + used_bytes);
    moved->order = order;
    block_delete(v);
    return moved;
}

void tal_heap_init() {}
void tal_heap_destroy() {}
void tal_heap_gc() {}
void tal_mem_stats(tal_mem_stats_t* stats) {
    *stats = {};
    stats->allocs = made;
    stats->frees = gone;
    stats->bytes_in_use = stats->peak_bytes = bytes;
}
uint64_t tal_heap_pool_bytes() { return bytes; }
int64_t tal_heap_alive() { return made - gone; }
