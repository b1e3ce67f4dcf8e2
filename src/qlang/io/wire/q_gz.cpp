// Deflate streams: zlib compresses, q_inflate.h expands. The gzip header and trailer are written and checked here: a member
// must end where the input ends, and its data must have the length and checksum that it names.
#include "qlang/io/wire/q_gz.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>
#include <zlib.h>

#include "qlang/io/wire/q_inflate.h"
#include "vec/vec.h"

namespace {

constexpr size_t header_bytes = 10, trailer_bytes = 8;
constexpr uint32_t largest_member = 32u << 20;
enum : uint8_t { has_header_crc = 2, has_extra = 4, has_name = 8, has_comment = 16, reserved = 0xe0 };

// zlib counts what is left in 32 bits; longer ranges are handed over piece by piece.
int deflate_all(z_stream& stream, byte_span in, std::span<uint8_t> out) {
    constexpr size_t piece = std::numeric_limits<uInt>::max();
    stream.next_in = const_cast<Bytef*>(in.data());
    stream.next_out = out.data();
    size_t in_left = in.size(), out_left = out.size();
    int status = Z_OK;
    while (status == Z_OK) {
        if (!stream.avail_in) in_left -= stream.avail_in = uInt(std::min(in_left, piece));
        if (!stream.avail_out) out_left -= stream.avail_out = uInt(std::min(out_left, piece));
        if (!stream.avail_out) return Z_BUF_ERROR;
        status = deflate(&stream, in_left ? Z_NO_FLUSH : Z_FINISH);
    }
    return status;
}

// Compresses behind `room` bytes that the caller fills; negative window bits leave out the zlib wrapper.
ref deflate_into_vector(byte_span data, int level, int window_bits, size_t room, size_t behind) {
    z_stream stream{};
    if (deflateInit2(&stream, level, Z_DEFLATED, window_bits, 8, Z_DEFAULT_STRATEGY) != Z_OK)
        return q_err(Q_ERR_WSFULL);
    const size_t bound = deflateBound(&stream, data.size());
    ref out = tal_vec_of_len(TAL_U8, int64_t(room + bound + behind));
    int status = Z_MEM_ERROR;
    if (!out.failed()) status = deflate_all(stream, data, {tal_data<uint8_t>(out) + room, bound});
    const size_t made = stream.next_out ? size_t(stream.next_out - tal_data<uint8_t>(out)) : 0;
    deflateEnd(&stream);
    if (status != Z_STREAM_END) return q_err(Q_ERR_WSFULL);
    out->len = int64_t(made + behind);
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
    ref out = deflate_into_vector(data, level, -15, header_bytes, trailer_bytes);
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
    return deflate_into_vector(data, level, 15, 0, 0);
}
