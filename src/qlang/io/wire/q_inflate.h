// Expanding deflate streams whose data has a known size and stays in one piece: no window, no state between calls.
#pragma once

#include "qlang/io/wire/q_gz.h"

struct q_inflated {
    size_t produced = 0, consumed = 0;
};
// Both answer false when the stream is damaged or has more data than `out` has room for, which is full then.
bool q_inflate(byte_span stream, std::span<uint8_t> out, q_inflated* progress);      // bare
bool q_inflate_zlib(byte_span stream, std::span<uint8_t> out, q_inflated* progress); // with zlib's header and checksum
// Two of those at once, which is quicker. True when both fill their room and have nothing more.
bool q_inflate_zlib_two(const byte_span streams[2], const std::span<uint8_t> out[2]);
