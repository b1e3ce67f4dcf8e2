// Every value an allocation of its own, for the address sanitizer.
#include "mem/blocks.h"
#include "mem/extremes.h"

#ifdef TAL_BLOCKS_FROM_MALLOC

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <malloc.h>

namespace {
std::atomic<int64_t> made, gone, in_use, peak;
constexpr int64_t no_limit = int64_t{1} << 34;
std::atomic<int64_t> limit = no_limit;
std::atomic<int64_t> until_refused;
} // namespace

// Not a byte more than was asked for.
uint64_t tal_block_bytes(const tal_t* v) {
    const bool is_block = tal_mmod(v) == TAL_MMOD_HEAP && tal_order(v) >= 6; // and no object of the program
    return (is_block ? malloc_usable_size(const_cast<tal_t*>(v)) : size_t{1} << tal_order(v)) - sizeof(tal_t);
}

int64_t blocks_refuse(int64_t nth) { return until_refused.exchange(nth); }

tal_t* tal_alloc_slow(uint64_t data_bytes) {
    uint8_t order = tal_order_for_size(data_bytes);
    if (order > 38) return nullptr;
    // The test for > 0 keeps a resting counter at 0. Set to 3, it lets two allocations pass, fails
    // the third as it goes from 1 to 0, and lets later ones through.
    if (until_refused > 0 && --until_refused == 0) return nullptr;
    // Counted by the power of two, not by what malloc is asked for, as block_delete_slow has only
    // the order to subtract by. The sum rises before the check, so threads allocating at once see
    // each other's bytes; failure takes it back.
    int64_t bytes = int64_t{1} << order;
    int64_t now = in_use += bytes;
    auto* v = now > limit ? nullptr : static_cast<tal_t*>(std::malloc(sizeof(tal_t) + size_t(data_bytes)));
    if (!v) {
        in_use -= bytes;
        return nullptr;
    }
    // Only the header is cleared; the data is whatever malloc left, hence block_is_zeroed answers
    // false.
    std::memset(v, 0, sizeof(tal_t));
    v->order = order;
    v->rc = 1;
    ++made;
    keep_greatest(peak, now);
    return v;
}

void block_delete_slow(tal_t* v) {
    ++gone;
    in_use -= int64_t{1} << tal_order(v);
    std::free(v);
}

// Sizes above INT64_MAX are refused before the half is added, so the sum cannot wrap; 1000 bytes
// become 1500.
tal_t* block_resize(tal_t* v, uint64_t data_bytes, uint64_t used_bytes) {
    // Half as much again, as what grows once grows again.
    tal_t* moved = data_bytes > INT64_MAX ? nullptr : tal_alloc_slow(data_bytes + data_bytes / 2);
    if (!moved) return nullptr;
    uint8_t order = moved->order;
    // This brings the old header along, rc and order included. The new order must go back in, or
    // block_delete_slow would subtract the wrong size from in_use.
    std::memcpy(moved, v, sizeof(tal_t) + used_bytes);
    moved->order = order;
    block_delete(v);
    return moved;
}

bool block_is_zeroed(const tal_t*) { return false; }
void heap_rest() {}
void heap_resume() {}
void tal_heap_init() {}
void tal_heap_destroy() {}
void tal_heap_gc() {}
void tal_vm_offer() {}
bool tal_vm_has_room(size_t bytes) { return int64_t(bytes) <= limit - in_use; }
void tal_heap_set_limit(uint64_t bytes) { limit = bytes ? int64_t(bytes) : no_limit; }
void tal_mem_stats(tal_mem_stats_t* stats) {
    *stats = {.allocs = made,
              .frees = gone,
              .bytes_in_use = in_use,
              .peak_bytes = peak,
              .sys_bytes = in_use,
              .sys_peak = peak};
}
uint64_t tal_heap_pool_bytes() { return uint64_t(in_use.load()); }
int64_t tal_heap_alive() { return made - gone; }

#endif
