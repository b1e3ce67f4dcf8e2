// rapidhash, version 3, in its full form: 64 bits from any bytes, seven lanes above 112 of them.
#pragma once

#include <string_view>

#include "vec/hash_parts.h"

// Mixes the input in steps of 16 bytes into the seed, then folds its last 16 bytes, or all of a
// shorter input, with that seed and the length. `pair` reads relative to `p`, which the loop for
// long inputs moves on. An empty input gives a value that depends on the seed alone.
inline uint64_t rapidhash(std::string_view bytes, uint64_t seed) {
    const char* p = bytes.data();
    size_t left = bytes.size();
    auto pair = [&p](size_t at, uint64_t key, uint64_t lane) {
        return hash_fold(hash_word<uint64_t>(p + at) ^ key, hash_word<uint64_t>(p + at + 8) ^ lane);
    };
    seed ^= hash_fold(seed ^ hash_secret[2], hash_secret[1]);
    uint64_t a = 0, b = 0;
    if (left > 16) {
        if (left > 112) {
            uint64_t lanes[7] = {seed, seed, seed, seed, seed, seed, seed};
            for (; left > 112; left -= 112, p += 112) {
                for (size_t i = 0; i < 7; ++i) lanes[i] = pair(16 * i, hash_secret[i], lanes[i]);
            }
            seed = lanes[0];
            for (int i = 1; i < 7; ++i) seed ^= lanes[i];
        }
        // At most 112 bytes are left here, so `at` ends at 80 and the index at 5.
        constexpr int keys[6] = {2, 2, 1, 1, 2, 1};
        for (size_t at = 0; at + 16 < left; at += 16) seed = pair(at, hash_secret[keys[at / 16]], seed);
        // After the long loop fewer than 16 bytes may be left; these reads then reach back into
        // bytes already used, still within the input.
        a = hash_word<uint64_t>(p + left - 16) ^ left;
        b = hash_word<uint64_t>(p + left - 8);
    } else if (left >= 4) {
        seed ^= left;
        a = left >= 8 ? hash_word<uint64_t>(p) : hash_word<uint32_t>(p);
        b = left >= 8 ? hash_word<uint64_t>(p + left - 8) : hash_word<uint32_t>(p + left - 4);
    } else if (left > 0) {
        a = uint64_t(uint8_t(p[0])) << 45 | uint8_t(p[left - 1]);
        b = uint8_t(p[left >> 1]);
    }
    const unsigned __int128 product = static_cast<unsigned __int128>(a ^ hash_secret[1]) * (b ^ seed);
    return hash_fold(uint64_t(product) ^ hash_secret[7], uint64_t(product >> 64) ^ hash_secret[1] ^ left);
}
