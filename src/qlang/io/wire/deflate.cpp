/*
 * Compresses bytes into gzip members or zlib streams with libdeflate, and reads them back. Both
 * formats go through the same two helpers, which get the library's functions for the format as
 * arguments. Reading with libdeflate needs the exact size of the data beforehand: a gzip member
 * has it in its last four bytes, and for a zlib stream the caller's span gives it. The beginning
 * of a longer stream is read with zlib instead, which can stop once the output is full.
 */
#include "qlang/io/wire/deflate.h"

#include <cstring>
#include <libdeflate.h>
#include <memory>
#include <zlib.h>

#include "vec/vec.h"

namespace {

constexpr size_t smallest_member = 18; // a header, and behind the data their checksum and length
constexpr uint32_t largest_member = 32u << 20;

using compressor = std::unique_ptr<libdeflate_compressor, decltype(&libdeflate_free_compressor)>;
using compress_fn = decltype(libdeflate_gzip_compress);
using bound_fn = decltype(libdeflate_gzip_compress_bound);

ref deflate(byte_span data, int level, compress_fn compress, bound_fn bound) {
    const compressor c(libdeflate_alloc_compressor(level), libdeflate_free_compressor);
    if (!c) return q_err(Q_ERR_WSFULL);
    // Made for the worst case that `bound` gives, then cut to the length that was written.
    ref out = tal_vec_of_len(TAL_U8, int64_t(bound(c.get(), data.size())));
    if (out.failed()) return q_err(Q_ERR_WSFULL);
    out->len = int64_t(compress(c.get(), data.data(), data.size(), tal_data<uint8_t>(out), size_t(out->len)));
    return out;
}

// Whether a stream that ends where the input ends has just so many bytes of data.
bool inflate(byte_span stream, std::span<uint8_t> data, decltype(libdeflate_gzip_decompress_ex) decompress) {
    // One decompressor per thread, made at the first call and kept until the thread ends.
    thread_local const std::unique_ptr<libdeflate_decompressor, decltype(&libdeflate_free_decompressor)> own(
        libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
    size_t read = 0;
    // With no place given for the actual size, libdeflate reports data shorter than the span as an
    // error, just as it does longer data. `read` shows whether bytes follow the stream.
    return own && decompress(own.get(), stream.data(), stream.size(), data.data(), data.size(), &read, nullptr) == 0 &&
           read == stream.size();
}

} // namespace

ref q_gz_deflate(byte_span data, int level) {
    if (level < 1 || level > 9) return q_err(Q_ERR_DOMAIN);
    return deflate(data, level, libdeflate_gzip_compress, libdeflate_gzip_compress_bound);
}

ref q_gz_inflate(byte_span member) {
    if (member.size() < smallest_member || member[0] != 0x1f || member[1] != 0x8b) return q_err(Q_ERR_DOMAIN);
    uint32_t size;
    std::memcpy(&size, member.data() + member.size() - sizeof size, sizeof size);
    // Looked at before the vector is made, since these four bytes could ask for almost 4 GiB.
    if (size > largest_member) return q_err(Q_ERR_LIMIT);
    ref out = tal_vec_of_len(TAL_U8, size);
    if (out.failed()) return q_err(Q_ERR_WSFULL);
    if (!inflate(member, {tal_data<uint8_t>(out), size}, libdeflate_gzip_decompress_ex)) return q_err(Q_ERR_DOMAIN);
    return out;
}

ref q_gz_deflate_zlib(byte_span data, int level) {
    if (level < 0 || level > 9) return q_err(Q_ERR_DOMAIN);
    return deflate(data, level, libdeflate_zlib_compress, libdeflate_zlib_compress_bound);
}

bool q_gz_inflate_zlib(byte_span stream, std::span<uint8_t> data) {
    return inflate(stream, data, libdeflate_zlib_decompress_ex);
}

bool q_gz_inflate_head(byte_span stream, std::span<uint8_t> data) {
    z_stream z{};
    if (inflateInit(&z) != Z_OK) return false;
    z.next_in = const_cast<Bytef*>(stream.data());
    z.avail_in = uInt(stream.size());
    z.next_out = data.data();
    z.avail_out = uInt(data.size());
    inflate(&z, Z_SYNC_FLUSH);
    inflateEnd(&z);
    // A stream that holds more has not ended here, so what counts is whether the span became full,
    // not what `inflate` returned.
    return z.avail_out == 0;
}
