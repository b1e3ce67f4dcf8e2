// The header of messages, and the compression that peers on other machines use: literal bytes, and
// references to where the same pair of bytes stood before.
//
//   | header, compressed 1 | length before | group ... |
//   group: a byte of flags, lowest first, then for each of up to 8 a literal byte (0) or | hash of the pair | more bytes | (1)
#include <algorithm>

#include "qlang/io/wire/number_bytes.h"
#include "qlang/io/wire/value_bytes.h"
#include "runtime/interrupt.h"
#include "vec/vec.h"

namespace {
// The most a group can take is its flags and eight references of two bytes each. The longest run
// is the pair and up to 255 more bytes.
constexpr int64_t group_bytes = 17, longest_run = 257;
}

bool q_wire_header_parse(const uint8_t bytes[q_wire_header_bytes], q_wire_header* out) {
    if (bytes[0] > 1 || bytes[1] > Q_WIRE_RESPONSE || bytes[2] > 1 || bytes[3]) return false;
    const bool big_endian = bytes[0] == 0;
    *out = {big_endian, bytes[2] == 1, q_wire_type(bytes[1]), wire_load<int32_t>(bytes + 4, big_endian)};
    // The length counts the header too, so a message without a body is refused, and with it a
    // negative length.
    return out->length > int32_t(q_wire_header_bytes);
}

ref q_wire_compress(tal_t* message) {
    if (message->type != TAL_U8) return q_err(Q_ERR_TYPE);
    // The result must fit in half the length; otherwise the message itself is returned,
    // uncompressed.
    const int64_t length = message->len, room = length / 2;
    if (length < q_wire_shrinks_from) return share(message);
    ref out = tal_vec_of_len(TAL_U8, room);
    if (out.failed()) return q_err(Q_ERR_WSFULL);
    const uint8_t* x = tal_data<uint8_t>(message);
    uint8_t* y = tal_data<uint8_t>(out);
    const bool big_endian = x[0] != 1;
    std::copy_n(x, 4, y);
    y[2] = 1;
    wire_store(y + 8, int32_t(length), big_endian);

    int64_t seen[256] = {}; // where a pair of bytes stood last, by its hash; 0 for nowhere
    int64_t s = 8, d = 12, flags_at = 12, literal = 0;
    uint8_t flags = 0, bit = 0, hash = 0, literal_hash = 0;
    while (s < length) {
        if (!bit) {
            // Checked once for each group, for its largest size, so nothing within a group needs a
            // check.
            if (d > room - group_bytes) return share(message);
            if (tal_interrupted()) return q_err(Q_ERR_STOP);
            // Flags are known only when their group is over, so their byte is kept free and filled
            // at the next group or after the loop. The first time this writes to the place that is
            // then taken for the first group.
            y[flags_at] = flags;
            flags_at = d++;
            flags = 0;
            bit = 1;
        }
        int64_t match = 0;
        if (s <= length - 3) {
            hash = x[s] ^ x[s + 1];
            match = seen[hash];
            // The hash is the XOR of the pair, so "ab" and "ba" share one (0x61 ^ 0x62 = 3). If
            // the hash and the first bytes agree, the second bytes do too.
            if (match && x[match] != x[s]) match = 0;
        }
        // A literal is entered one step late, after the lookup: the reader knows the pair that
        // begins there only when the next byte is there. Entering it earlier would let a reference
        // point to a place the reader does not have yet.
        if (literal) seen[literal_hash] = std::exchange(literal, 0);
        if (match) {
            seen[hash] = s;
            flags |= bit;
            const int64_t end = std::min(s + longest_run, length);
            int64_t k = s + 2;
            while (k < end && x[k] == x[match + k - s]) ++k;
            y[d++] = hash;
            y[d++] = uint8_t(k - s - 2);
            s = k;
        } else {
            literal = s;
            literal_hash = hash;
            y[d++] = x[s++];
        }
        // After the eighth flag the bit falls out of the byte, and zero begins a new group.
        bit = uint8_t(bit << 1);
    }
    y[flags_at] = flags;
    wire_store(y + 4, int32_t(d), big_endian);
    out->len = d;
    return out;
}

ref q_wire_uncompress_payload(byte_span z, bool big_endian) {
    const ref bad = q_err(Q_ERR_DOMAIN);
    if (z.size() <= 5) return bad.share();
    const int64_t n = wire_load<int32_t>(z.data(), big_endian);
    // Two bytes give at most 257, so 24 bytes of input, 4 of them the length, can make no more
    // than 10 * 257 = 2570 bytes. A larger claim is refused before memory is taken for it.
    if (n < 9 || int64_t((z.size() - 4) / 2) * longest_run < n - 8) return bad.share();
    ref out = tal_vec_of_len(TAL_U8, n);
    if (out.failed()) return q_err(Q_ERR_WSFULL);
    uint8_t* o = tal_data<uint8_t>(out);
    // Places count from the start of the message as in the compressor, so the first 8 bytes stand
    // for its header. A hash not seen before leads to place 0, and these zeros are what is read
    // there.
    std::fill_n(o, 8, 0);

    int64_t seen[256] = {};
    int64_t s = 8, hashed = 8;
    size_t i = 4;
    uint8_t flags = 0, bit = 0;
    const auto remember = [&](int64_t end) {
        // Enters the pairs that begin before `end`. It reads one byte further, so that byte must
        // have been written.
        for (; hashed < end; ++hashed) seen[o[hashed] ^ o[hashed + 1]] = hashed;
    };
    while (s < n) {
        if (!bit) {
            if (i >= z.size()) return bad.share();
            flags = z[i++];
            bit = 1;
        }
        if (flags & bit) {
            if (i + 1 >= z.size()) return bad.share();
            const int64_t from = seen[z[i]], run = 2 + z[i + 1];
            if (s + run > n) return bad.share();
            i += 2;
            // `from` is always before `s`, so a byte is written before it is read, also when the
            // run reaches into itself: that repeats the last bytes.
            for (int64_t k = 0; k < run; ++k) o[s + k] = o[from + k]; // may overlap: byte by byte
            remember(s + 1);
            // Places inside a run are not entered, except its first; the compressor leaves them
            // out too, and both tables must stay equal.
            hashed = s += run;
        } else {
            if (i >= z.size()) return bad.share();
            o[s] = z[i++];
            remember(s);
            ++s;
        }
        bit = uint8_t(bit << 1);
    }
    if (i != z.size()) return bad.share();
    std::copy(o + 8, o + n, o);
    out->len = n - 8;
    return out;
}
