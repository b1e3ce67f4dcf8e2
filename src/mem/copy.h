// Copying items, on all threads where there are many.
#pragma once

#include <cstdint>
#include <cstring>

inline constexpr uint64_t tal_many_bytes = 1 << 20;
// While there is a pool. Ctrl-C stops it where it may: then it answers false.
inline bool (*tal_copy_many)(void* to, const void* from, uint64_t bytes, bool may_stop) = nullptr;

// f(at, word) for two words that together have all of 1 to 16 bytes; they may overlap.
template <class F>
[[gnu::always_inline]] inline auto both_ends(uint64_t bytes, F&& f) {
    if (bytes >= 8) return f(bytes - 8, uint64_t{});
    if (bytes >= 4) return f(bytes - 4, uint32_t{});
    return bytes >= 2 ? f(bytes - 2, uint16_t{}) : f(0, uint8_t{});
}

// Up to 16 bytes without a call. Both places have their own.
inline void copy_few(char* to, const char* from, uint64_t bytes) {
    if (!bytes) return;
    both_ends(bytes, [=]<class Word>(uint64_t end, Word) {
        Word first, last;
        std::memcpy(&first, from, sizeof first);
        std::memcpy(&last, from + end, sizeof last);
        std::memcpy(to, &first, sizeof first);
        std::memcpy(to + end, &last, sizeof last);
    });
}

// As memcpy does it; of nothing, there need be no place.
inline void tal_copy(void* to, const void* from, uint64_t bytes) {
    if (bytes <= 16) return copy_few(static_cast<char*>(to), static_cast<const char*>(from), bytes);
    if (bytes < tal_many_bytes || !tal_copy_many) std::memcpy(to, from, bytes);
    else tal_copy_many(to, from, bytes, false);
}
// For what goes again unless it is whole; false when it was interrupted.
[[nodiscard]] inline bool tal_copy_or_stop(void* to, const void* from, uint64_t bytes) {
    if (bytes >= tal_many_bytes && tal_copy_many) return tal_copy_many(to, from, bytes, true);
    return tal_copy(to, from, bytes), true;
}
