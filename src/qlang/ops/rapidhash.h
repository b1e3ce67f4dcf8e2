// rapidhash, version 3, in its full form: 64 bits from any bytes, seven lanes above 112 of them.
#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>

namespace rapidhash_detail {

inline constexpr uint64_t secret[8] = {0x2d358dccaa6c78a5, 0x8bb84b93962eacc9, 0x4b33a62ed433d4a3, 0x4d5a2da51de1aa47,
                                       0xa0761d6478bd642f, 0xe7037ed1a0b428db, 0x90ed1765281c388c, 0xaaaaaaaaaaaaaaaa};

inline uint64_t mix(uint64_t a, uint64_t b) {
    const unsigned __int128 product = static_cast<unsigned __int128>(a) * b;
    return uint64_t(product) ^ uint64_t(product >> 64);
}

template <class Word>
uint64_t read(const char* at) {
    Word word;
    std::memcpy(&word, at, sizeof word);
    return word;
}

}

inline uint64_t rapidhash(std::string_view bytes, uint64_t seed) {
    using namespace rapidhash_detail;
    const char* p = bytes.data();
    size_t left = bytes.size();
    auto pair = [&p](size_t at, uint64_t key, uint64_t lane) {
        return mix(read<uint64_t>(p + at) ^ key, read<uint64_t>(p + at + 8) ^ lane);
    };
    seed ^= mix(seed ^ secret[2], secret[1]);
    uint64_t a = 0, b = 0;
    if (left > 16) {
        if (left > 112) {
            uint64_t lanes[7] = {seed, seed, seed, seed, seed, seed, seed};
            for (; left > 112; left -= 112, p += 112) {
                for (size_t i = 0; i < 7; ++i) lanes[i] = pair(16 * i, secret[i], lanes[i]);
            }
            seed = lanes[0];
            for (int i = 1; i < 7; ++i) seed ^= lanes[i];
        }
        constexpr int keys[6] = {2, 2, 1, 1, 2, 1};
        for (size_t at = 0; at + 16 < left; at += 16) seed = pair(at, secret[keys[at / 16]], seed);
        a = read<uint64_t>(p + left - 16) ^ left;
        b = read<uint64_t>(p + left - 8);
    } else if (left >= 4) {
        seed ^= left;
        a = left >= 8 ? read<uint64_t>(p) : read<uint32_t>(p);
        b = left >= 8 ? read<uint64_t>(p + left - 8) : read<uint32_t>(p + left - 4);
    } else if (left > 0) {
        a = uint64_t(uint8_t(p[0])) << 45 | uint8_t(p[left - 1]);
        b = uint8_t(p[left >> 1]);
    }
    const unsigned __int128 product = static_cast<unsigned __int128>(a ^ secret[1]) * (b ^ seed);
    return mix(uint64_t(product) ^ secret[7], uint64_t(product >> 64) ^ secret[1] ^ left);
}
