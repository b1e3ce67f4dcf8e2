// What the hashes of bytes are made of: words of a text, and products whose halves are folded into one word.
#pragma once

#include <cstdint>
#include <cstring>

inline constexpr uint64_t hash_secret[8] = {0x2d358dccaa6c78a5, 0x8bb84b93962eacc9, 0x4b33a62ed433d4a3,
                                            0x4d5a2da51de1aa47, 0xa0761d6478bd642f, 0xe7037ed1a0b428db,
                                            0x90ed1765281c388c, 0xaaaaaaaaaaaaaaaa};

inline uint64_t hash_fold(uint64_t a, uint64_t b) {
    auto product = static_cast<unsigned __int128>(a) * b;
    return uint64_t(product) ^ uint64_t(product >> 64);
}

template <class Word>
uint64_t hash_word(const void* p) {
    Word word;
    std::memcpy(&word, p, sizeof word);
    return word;
}
