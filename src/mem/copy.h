// Copying items, on all threads where there are many.
#pragma once

#include <cstdint>
#include <cstring>

inline constexpr uint64_t tal_many_bytes = 1 << 20;
// While there is a pool. Ctrl-C stops it where it may: then it answers false.
inline bool (*tal_copy_many)(void* to, const void* from, uint64_t bytes, bool may_stop) = nullptr;

// As memcpy does it; of nothing, there need be no place.
inline void tal_copy(void* to, const void* from, uint64_t bytes) {
    if (!bytes) return;
    if (bytes < tal_many_bytes || !tal_copy_many) std::memcpy(to, from, bytes);
    else tal_copy_many(to, from, bytes, false);
}
// For what goes again unless it is whole; false when it was interrupted.
[[nodiscard]] inline bool tal_copy_or_stop(void* to, const void* from, uint64_t bytes) {
    if (bytes >= tal_many_bytes && tal_copy_many) return tal_copy_many(to, from, bytes, true);
    return tal_copy(to, from, bytes), true;
}
