// Memory as the system gives it, in pages. Linux.
#pragma once

#include <cstddef>
#include <cstdint>

void* tal_vm_alloc(size_t bytes); // zeroed pages, taken when touched; null when refused
void* tal_vm_alloc_aligned(size_t bytes, size_t alignment);
void tal_vm_free(void* p, size_t bytes);
void tal_vm_release(void* p, size_t bytes); // gives the pages back, keeps the addresses
// Whether there are pages for so much more outside of the heap. The system gives addresses freely, and ends the process
// when it has no pages for them; so whatever fills many bytes asks before. For 0 bytes: whether what was promised is there.
bool tal_vm_has_room(size_t bytes);
// The same for who may want a few bytes only, and need not ask then.
inline bool tal_vm_has_room_for(int64_t bytes) {
    constexpr int64_t worth_asking = 32 << 20;
    return bytes < worth_asking || tal_vm_has_room(size_t(bytes));
}
// A table that only makes searches quicker stays as long as its keys: it is to leave most of the memory to others.
inline bool tal_vm_has_room_for_search(int64_t keys) {
    constexpr int64_t worth_asking = 1 << 20, bytes_of_key = 64;
    return keys < worth_asking || tal_vm_has_room(size_t(keys * bytes_of_key));
}
inline bool (*tal_vm_give_way)() = nullptr; // frees pages that can be filled again; installed by whoever has such
void tal_vm_offer(); // what is kept for the next large values may go; for when there is nothing to do
void tal_vm_reclaimable(void* p, size_t bytes); // the system may take them when memory is short; read as anything
bool tal_vm_hugepage(void* p, size_t bytes);
// Moves pages of one mapping, without copying them, to addresses that are given up for them; the mapping may be longer there.
bool tal_vm_move(void* from, size_t from_bytes, void* to, size_t to_bytes);
bool tal_vm_extend(void* p, size_t old_bytes, size_t bytes); // where it lies
