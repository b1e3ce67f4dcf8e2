// Hashing of 64-bit words: every bit of the answer depends on every bit of the word, so keys that
// share their low bits spread as well as any others.
#pragma once

#include <cstdint>

inline uint64_t hash_mix(uint64_t h, uint64_t x) {
    constexpr uint64_t s0 = 0x2d358dccaa6c78a5, s1 = 0x8bb84b93962eacc9;
    __extension__ using wide = unsigned __int128;
    wide first = wide(h ^ s0) * (x ^ s1);
    wide second = wide(uint64_t(first) ^ s0) * (uint64_t(first >> 64) ^ s1);
    return uint64_t(second) ^ uint64_t(second >> 64);
}
inline uint64_t hash_u64(uint64_t k) { return hash_mix(k, k); }
