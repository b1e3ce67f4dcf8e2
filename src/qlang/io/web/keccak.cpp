// The sponge: a state of 25 words takes in the message block by block, and is stirred after each one.
#include "qlang/io/web/keccak.h"

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <utility>

namespace {

using state = std::array<uint64_t, 25>;

// Computes Keccak digests and an HMAC on top of them. q_keccak mixes each full block of the
// message into the front of the state and stirs, pads the rest to one last block, and reads the
// digest from the state's first bytes. The digest's size alone fixes the block's, and nothing is
// kept between calls.
constexpr uint64_t round_constants[24] = {
    0x0000000000000001, 0x0000000000008082, 0x800000000000808a, 0x8000000080008000, 0x000000000000808b,
    0x0000000080000001, 0x8000000080008081, 0x8000000000008009, 0x000000000000008a, 0x0000000000000088,
    0x0000000080008009, 0x000000008000000a, 0x000000008000808b, 0x800000000000008b, 0x8000000000008089,
    0x8000000000008003, 0x8000000000008002, 0x8000000000000080, 0x000000000000800a, 0x800000008000000a,
    0x8000000080008081, 0x8000000000008080, 0x0000000080000001, 0x8000000080008008};
// Where each word moves to, one after the other from word 1 on, and how far it is turned on the way.
constexpr uint8_t places[24] = {10, 7, 11, 17, 18, 3, 5, 16, 8, 21, 24, 4, 15, 23, 19, 13, 12, 2, 20, 14, 22, 9, 6, 1};
constexpr uint8_t turns[24] = {1,  3,  6,  10, 15, 21, 28, 36, 45, 55, 2,  14,
                               27, 41, 56, 8,  25, 43, 62, 18, 39, 61, 20, 44};

void stir(state& s) {
    for (const uint64_t constant : round_constants) {
        uint64_t columns[5];
        for (size_t x = 0; x < 5; ++x) columns[x] = s[x] ^ s[x + 5] ^ s[x + 10] ^ s[x + 15] ^ s[x + 20];
        // Each word takes in the column before its own, (i + 4) % 5, and the one after, (i + 1) %
        // 5. All sums were taken beforehand, so changing s here does not disturb them.
        for (size_t i = 0; i < 25; ++i) s[i] ^= columns[(i + 4) % 5] ^ std::rotl(columns[(i + 1) % 5], 1);
        uint64_t moving = s[1];
        // Word 1, turned by 1, goes to place 10; what stood there, turned by 3, goes to 7. The
        // chain closes at place 1, and word 0 stays.
        for (size_t i = 0; i < 24; ++i) moving = std::exchange(s[places[i]], std::rotl(moving, turns[i]));
        for (size_t row = 0; row < 25; row += 5) {
            // Copied, because each new word needs the old values of its two neighbours.
            const std::array<uint64_t, 5> old = {s[row], s[row + 1], s[row + 2], s[row + 3], s[row + 4]};
            for (size_t x = 0; x < 5; ++x) s[row + x] = old[x] ^ (~old[(x + 1) % 5] & old[(x + 2) % 5]);
        }
        s[0] ^= constant;
    }
}

// A digest of 32 bytes leaves a block of 136, one of 64 a block of 72.
size_t block_of(size_t bytes) { return 200 - 2 * bytes; }

} // namespace

std::string q_keccak(std::string_view message, size_t bytes) {
    static_assert(std::endian::native == std::endian::little);
    const size_t block = block_of(bytes);
    state s{};
    const auto take = [&](const char* from) {
        for (size_t i = 0; i < block / 8; ++i) {
            uint64_t word;
            memcpy(&word, from + 8 * i, 8);
            s[i] ^= word;
        }
        stir(s);
    };
    for (; message.size() >= block; message.remove_prefix(block)) take(message.data());
    // Less than a block is left, perhaps nothing: a message that just fills its blocks gets one
    // more of padding alone.
    std::string last(message);
    last.resize(block);
    last[message.size()] ^= 1;
    // With a single byte free both marks fall into it and make 0x81, so this must not overwrite
    // the first.
    last[block - 1] ^= char(0x80);
    take(last.data());
    // The largest digest, 64 bytes, is shorter than its block of 72, so one reading is enough.
    return {reinterpret_cast<const char*>(s.data()), bytes};
}

std::string q_keccak_hmac(std::string_view key, std::string_view message, size_t bytes) {
    // A key longer than a block is replaced by its digest; a shorter one is filled up with zeros.
    std::string padded(key.size() > block_of(bytes) ? q_keccak(key, bytes) : std::string(key));
    padded.resize(block_of(bytes));
    const auto masked = [&](char mask) {
        std::string text = padded;
        for (char& c : text) c ^= mask;
        return text;
    };
    return q_keccak(masked(0x5c) + q_keccak(masked(0x36).append(message), bytes), bytes);
}
