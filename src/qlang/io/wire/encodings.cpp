// MD5, SHA-1 and base64 as published, and the words that reach them and gzip.
#include "qlang/io/wire/encodings.h"

#include <bit>
#include <cmath>
#include <cstring>

#include "qlang/io/wire/deflate.h"
#include "qlang/values/text_lists.h"
#include "qlang/values/type_letters.h"
#include "runtime/interrupt.h"

namespace {

// Calls `block` with each 64 bytes of the message and its padding: a one bit, zeros, the length in bits.
template <class Block>
void each_block(std::string_view message, std::endian length_order, Block block) {
    // Whole blocks are read where they lie; the `rest` of 0 to 63 bytes is copied to `tail`, where
    // the padding is added.
    const size_t whole = message.size() / 64 * 64, rest = message.size() - whole;
    constexpr size_t between_looks = 1 << 20;
    for (size_t at = 0; at < whole; at += 64) {
        if (at % between_looks == 0 && tal_interrupted()) break; // nobody gets what comes of it
        block(reinterpret_cast<const uint8_t*>(message.data()) + at);
    }
    uint8_t tail[128] = {};
    std::memcpy(tail, message.data() + whole, rest);
    tail[rest] = 0x80;
    // The one bit takes a byte and the length eight, so 55 bytes of rest still fit in one block
    // (55 + 1 + 8 = 64), while 56 need a second.
    const size_t end = rest < 56 ? 64 : 128;
    const uint64_t bits = uint64_t(message.size()) * 8;
    for (int i = 0; i < 8; ++i)
        tail[end - 8 + i] = uint8_t(bits >> 8 * (length_order == std::endian::little ? i : 7 - i));
    for (size_t at = 0; at < end; at += 64) block(tail + at);
}

struct md5_constants {
    uint32_t sines[64];
    md5_constants() {
        // The integer part of |sin(i + 1)| times 2^32, with the angle in radians. They are
        // computed once, at the first block.
        for (int i = 0; i < 64; ++i) sines[i] = uint32_t(std::fabs(std::sin(double(i + 1))) * 4294967296.0);
    }
};

void md5_block(uint32_t state[4], const uint8_t* bytes) {
    static const md5_constants constants;
    constexpr int shifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
    uint32_t words[16];
    std::memcpy(words, bytes, 64);
    auto [a, b, c, d] = std::array{state[0], state[1], state[2], state[3]};
    // Four rounds of 16 steps. Each round has its own mix of b, c and d and takes the 16 words in
    // another order: in the second, steps 16, 17 and 18 take words 1, 6 and 11.
    for (int i = 0; i < 64; ++i) {
        uint32_t mix;
        int word;
        switch (i / 16) {
        case 0: mix = (b & c) | (~b & d), word = i; break;
        case 1: mix = (d & b) | (~d & c), word = (5 * i + 1) % 16; break;
        case 2: mix = b ^ c ^ d, word = (3 * i + 5) % 16; break;
        default: mix = c ^ (b | ~d), word = 7 * i % 16; break;
        }
        const uint32_t turned = std::rotl(a + mix + constants.sines[i] + words[word], shifts[i / 16][i % 4]);
        // The variables move on by one place, and `b` gets the new value. `turned` has to be ready
        // before, as it is made from the old ones.
        a = d, d = c, c = b, b += turned;
    }
    state[0] += a, state[1] += b, state[2] += c, state[3] += d;
}

void sha1_block(uint32_t state[5], const uint8_t* bytes) {
    uint32_t words[80];
    for (int i = 0; i < 16; ++i) {
        // The words are put together with the highest byte first, whatever the order of the
        // machine; MD5 takes its words with the lowest first and can copy them.
        words[i] = uint32_t(bytes[4 * i]) << 24 | bytes[4 * i + 1] << 16 | bytes[4 * i + 2] << 8 | bytes[4 * i + 3];
    }
    // The 16 words of the block are stretched to 80, one for each step.
    for (int i = 16; i < 80; ++i) words[i] = std::rotl(words[i - 3] ^ words[i - 8] ^ words[i - 14] ^ words[i - 16], 1);
    auto [a, b, c, d, e] = std::array{state[0], state[1], state[2], state[3], state[4]};
    for (int i = 0; i < 80; ++i) {
        uint32_t mix;
        switch (i / 20) {
        case 0: mix = ((b & c) | (~b & d)) + 0x5a827999; break;
        case 1: mix = (b ^ c ^ d) + 0x6ed9eba1; break;
        case 2: mix = ((b & c) | (b & d) | (c & d)) + 0x8f1bbcdc; break;
        default: mix = (b ^ c ^ d) + 0xca62c1d6; break;
        }
        // Needs the old values of all five variables, so it is computed before they move on.
        const uint32_t next = std::rotl(a, 5) + mix + e + words[i];
        e = d, d = c, c = std::rotl(b, 30), b = a, a = next;
    }
    state[0] += a, state[1] += b, state[2] += c, state[3] += d, state[4] += e;
}

constexpr char alphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// The reverse of `alphabet`, made at compile time: the value 0 to 63 of a character, or -1 for one
// that is not in it. It has 256 entries so that any byte can be an index.
constexpr std::array<int8_t, 256> base64_values = [] {
    std::array<int8_t, 256> values{};
    values.fill(-1);
    for (int i = 0; i < 64; ++i) values[uint8_t(alphabet[i])] = int8_t(i);
    return values;
}();

template <size_t N>
ref unless_stopped(const std::array<uint8_t, N>& digest) {
    // The digest was computed before this call, and an interruption may have cut that short. The
    // check here keeps a digest of half a message from being returned as a value.
    return tal_interrupted() ? q_err(Q_ERR_STOP) : tal_vec_from_raw(TAL_U8, digest.data(), N);
}

} // namespace

static std::array<uint8_t, 16> q_md5(std::string_view message) {
    uint32_t state[4] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
    each_block(message, std::endian::little, [&](const uint8_t* block) { md5_block(state, block); });
    return std::bit_cast<std::array<uint8_t, 16>>(state);
}

std::array<uint8_t, 20> q_sha1(std::string_view message) {
    uint32_t state[5] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0};
    each_block(message, std::endian::big, [&](const uint8_t* block) { sha1_block(state, block); });
    // The digest has the highest byte of each word first, so the words of a little-endian machine
    // are turned round. The MD5 state is already in the order its digest needs.
    for (uint32_t& word : state) word = __builtin_bswap32(word);
    return std::bit_cast<std::array<uint8_t, 20>>(state);
}

std::string q_base64(std::string_view bytes) {
    // Filled with `=` from the start, so the last group needs no padding of its own: the loop
    // writes n + 1 characters for n bytes and leaves the others as they are.
    std::string out((bytes.size() + 2) / 3 * 4, '=');
    char* to = out.data();
    for (size_t i = 0; i < bytes.size(); i += 3, to += 4) {
        // Looks for an interruption every 786432 bytes. The text then keeps its full length with
        // `=` in the part not reached, so a caller has to ask about the interruption itself.
        if (i % (3 << 18) == 0 && tal_interrupted()) break;
        const size_t n = std::min<size_t>(3, bytes.size() - i);
        uint32_t group = 0;
        for (size_t k = 0; k < n; ++k) group |= uint32_t(uint8_t(bytes[i + k])) << (16 - 8 * k);
        // The single byte "M" (77) makes the group 0x4d0000; its first two sixes of bits are 19
        // and 16, which gives "TQ==".
        for (size_t k = 0; k <= n; ++k) to[k] = alphabet[group >> (18 - 6 * k) & 63];
    }
    return out;
}

// False when the text is damaged.
static bool q_base64_decode(std::string_view text, std::string* bytes) {
    bytes->clear();
    bytes->reserve(text.size() / 4 * 3 + 3);
    uint32_t held = 0;
    int held_bits = 0, padding = 0;
    size_t counted = 0;
    for (char c : text) {
        if (c == ' ' || c == '\t' || c == '\n' || c == '\r') continue;
        ++counted;
        if (c == '=') {
            ++padding;
            continue;
        }
        const int value = base64_values[uint8_t(c)];
        if (value < 0 || padding) return false;
        // `held` has the bits that are not yet a whole byte, at most 6 between characters. For
        // "TQ==" it becomes 19 << 6 | 16 = 1232 with 12 bits: the upper eight are the byte 77, and
        // the four left are zero.
        held = held << 6 | uint32_t(value);
        held_bits += 6;
        if (held_bits >= 8) {
            held_bits -= 8;
            bytes->push_back(char(held >> held_bits));
            held &= (1u << held_bits) - 1;
        }
    }
    // White space is not counted. Bits left over at the end must be zero, so "TR==" is refused
    // although its byte would be the same as that of "TQ==". An empty text gives no bytes and is
    // accepted.
    return counted % 4 == 0 && padding <= 2 && held == 0;
}

ref q_md5_fn(tal_t* x) {
    std::string_view text;
    return q_text_of(x, &text) ? unless_stopped(q_md5(text)) : q_err(Q_ERR_TYPE);
}

ref q_dotq_sha1_fn(tal_t* x) {
    std::string_view bytes;
    return q_text_of(x, &bytes, Q_TEXT_BYTE_VECTORS) ? unless_stopped(q_sha1(bytes)) : q_err(Q_ERR_TYPE);
}

ref q_dotq_btoa_fn(tal_t* x) {
    std::string_view bytes;
    if (!q_text_of(x, &bytes, Q_TEXT_BYTE_VECTORS)) return q_err(Q_ERR_TYPE);
    const std::string text = q_base64(bytes);
    // Asked after the encoding, because `q_base64` stops early without telling.
    return tal_interrupted() ? q_err(Q_ERR_STOP) : tal_charv(text);
}

ref q_dotq_atob_fn(tal_t* x) {
    std::string_view text;
    std::string bytes;
    if (!q_text_of(x, &text, Q_TEXT_BYTE_VECTORS)) return q_err(Q_ERR_TYPE);
    if (!q_base64_decode(text, &bytes)) return q_err(Q_ERR_DOMAIN);
    return tal_vec_from_raw(TAL_U8, bytes.data(), int64_t(bytes.size()));
}

// `::` asks whether the verb is there, (level; data) compresses, anything else decompresses.
ref q_dotq_gz_fn(tal_t** args, int64_t n) {
    if (n != 1) return q_err(Q_ERR_RANK);
    tal_t* x = args[0];
    if (tal_is_null(x)) return tal_bool(true);
    std::string_view data;
    // Any list of two items is taken as (level; data), so it gets a type error when the first is
    // not a long atom, and is not tried as data to decompress.
    if (x && x->type == TAL_LIST && x->len == 2) {
        tal_t* level = tal_items(x)[0];
        if (level->type != -TAL_I64 || !q_text_of(tal_items(x)[1], &data, Q_TEXT_BYTE_VECTORS))
            return q_err(Q_ERR_TYPE);
        if (level->i64 < 1 || level->i64 > 9) return q_err(Q_ERR_DOMAIN);
        return q_gz_deflate(q_bytes(data), int(level->i64));
    }
    if (!q_text_of(x, &data, Q_TEXT_BYTE_VECTORS)) return q_err(Q_ERR_TYPE);
    ref out = q_gz_inflate(q_bytes(data));
    // The data come back in the kind they were given: bytes for a byte vector, characters
    // otherwise. Both have items of one byte, so changing the type is enough.
    if (!out.failed() && x->type != TAL_U8) out->type = TAL_CHARV;
    return out;
}
