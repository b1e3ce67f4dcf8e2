// Deflate streams in their wrappers. The gzip header and trailer are written and checked here: a member
// must end where the input ends, and its data must have the length and checksum that it names.
#include "qlang/io/wire/q_gz.h"

#include <algorithm>
#include <cstring>
#include <zlib.h>

#include "qlang/io/wire/q_deflate.h"
#include "qlang/io/wire/q_inflate.h"
#include "vec/vec.h"

namespace {

constexpr size_t header_bytes = 10, trailer_bytes = 8;
constexpr uint32_t largest_member = 32u << 20;
enum : uint8_t { has_header_crc = 2, has_extra = 4, has_name = 8, has_comment = 16, reserved = 0xe0 };

// Compresses between `room` bytes and others that the caller fills.
ref deflate_into_vector(byte_span data, int level, size_t room, size_t behind) {
    ref out = tal_vec_of_len(TAL_U8, int64_t(room + q_deflate_bound(data.size()) + behind));
    if (out.failed()) return q_err(Q_ERR_WSFULL);
    out->len = int64_t(room + q_deflate(data, level, tal_data<uint8_t>(out) + room) + behind);
    return out;
}

void put_u32(uint8_t* at, uint32_t x) { std::memcpy(at, &x, 4); }
uint32_t get_u32(const uint8_t* at) {
    uint32_t x;
    std::memcpy(&x, at, 4);
    return x;
}

// Where the data begin behind the header's optional fields; 0 when a field runs past the end.
size_t skip_header(byte_span in) {
    const uint8_t flags = in[3];
    size_t at = header_bytes;
    if (flags & has_extra) {
        if (at + 2 > in.size()) return 0;
        at += 2 + (in[at] | in[at + 1] << 8);
        if (at > in.size()) return 0;
    }
    for (uint8_t text : {has_name, has_comment}) {
        if (!(flags & text)) continue;
        const auto end = std::find(in.begin() + at, in.end(), 0);
        if (end == in.end()) return 0;
        at = size_t(end - in.begin()) + 1;
    }
    if (flags & has_header_crc) {
        if (at + 2 > in.size() || (crc32_z(0, in.data(), at) & 0xffff) != uint32_t(in[at] | in[at + 1] << 8)) return 0;
        at += 2;
    }
    return at;
}

} // namespace

ref q_gz_deflate(byte_span data, int level) {
    if (level < 1 || level > 9) return q_err(Q_ERR_DOMAIN);
    ref out = deflate_into_vector(data, level, header_bytes, trailer_bytes);
    if (out.failed()) return out;
    constexpr uint8_t header[header_bytes] = {0x1f, 0x8b, 8, 0, 0, 0, 0, 0, 0, 255}; // deflate, no time, system unknown
    uint8_t* bytes = tal_data<uint8_t>(out);
    std::memcpy(bytes, header, header_bytes);
    put_u32(bytes + out->len - 8, uint32_t(crc32_z(0, data.data(), data.size())));
    put_u32(bytes + out->len - 4, uint32_t(data.size()));
    return out;
}

ref q_gz_inflate(byte_span member) {
    if (member.size() < header_bytes + trailer_bytes || member[0] != 0x1f || member[1] != 0x8b || member[2] != 8 ||
        (member[3] & reserved)) {
        return q_err(Q_ERR_DOMAIN);
    }
    const byte_span body = member.first(member.size() - trailer_bytes);
    const uint32_t crc = get_u32(body.data() + body.size()), size = get_u32(body.data() + body.size() + 4);
    const size_t start = skip_header(body);
    if (!start) return q_err(Q_ERR_DOMAIN);
    if (size > largest_member) return q_err(Q_ERR_LIMIT);
    ref out = tal_vec_of_len(TAL_U8, size);
    if (out.failed()) return q_err(Q_ERR_WSFULL);
    const std::span<uint8_t> data(tal_data<uint8_t>(out), size);
    q_inflated progress;
    if (!q_inflate(body.subspan(start), data, &progress) || progress.produced != size ||
        progress.consumed != body.size() - start || crc32_z(0, data.data(), size) != crc) {
        return q_err(Q_ERR_DOMAIN);
    }
    return out;
}

ref q_gz_deflate_zlib(byte_span data, int level) {
    if (level < 0 || level > 9) return q_err(Q_ERR_DOMAIN);
    ref out = deflate_into_vector(data, level, 2, 4);
    if (out.failed()) return out;
    uint8_t* bytes = tal_data<uint8_t>(out);
    bytes[0] = 0x78; // deflate, looking back 32 KB; the second byte makes a multiple of 31
    bytes[1] = level < 2 ? 0x01 : level < 6 ? 0x5e : level == 6 ? 0x9c : 0xda;
    const uint32_t sum = uint32_t(adler32_z(1, data.data(), data.size()));
    for (int i = 0; i < 4; ++i) bytes[out->len - 4 + i] = uint8_t(sum >> (24 - 8 * i));
    return out;
}
