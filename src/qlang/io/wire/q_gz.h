// Deflate streams: gzip members, and the zlib streams of compressed files.
#pragma once

#include "qlang/io/wire/q_bytes.h"
#include "qlang/values/q_err.h"

ref q_gz_deflate(byte_span data, int level); // a byte vector; levels 1 to 9
ref q_gz_inflate(byte_span member);          // one member that fills the whole input, up to 32 MiB of data

ref q_gz_deflate_zlib(byte_span data, int level); // levels 0 to 9
