// Deflate streams: gzip members, and the zlib streams of compressed files.
#pragma once

#include "qlang/io/wire/bytes.h"
#include "qlang/values/error_kinds.h"

ref q_gz_deflate(byte_span data, int level); // a byte vector; levels 1 to 9
ref q_gz_inflate(byte_span member);          // one member that fills the whole input, up to 32 MiB of data

ref q_gz_deflate_zlib(byte_span data, int level); // levels 0 to 9
// Fills `data`. False when the stream is damaged, or holds more or less than that.
bool q_gz_inflate_zlib(byte_span stream, std::span<uint8_t> data);
bool q_gz_inflate_head(byte_span stream, std::span<uint8_t> data); // the stream may hold more, which is not read
