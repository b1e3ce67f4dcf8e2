// Copying items, on all threads where there are many.
#pragma once

#include <cstdint>
#include <cstring>

inline constexpr uint64_t tal_many_bytes = 1 << 20;
inline void (*tal_copy_many)(void* to, const void* from, uint64_t bytes) = nullptr; // while there is a pool

// As memcpy does it; of nothing, there need be no place.
inline void tal_copy(void* to, const void* from, uint64_t bytes) {
    if (!bytes) return;
    if (bytes < tal_many_bytes || !tal_copy_many) std::memcpy(to, from, bytes);
    else tal_copy_many(to, from, bytes);
}
