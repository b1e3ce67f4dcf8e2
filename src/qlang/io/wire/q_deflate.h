// Deflate streams of data that lies in one piece.
#pragma once

#include "qlang/io/wire/q_gz.h"

// A bare stream. Level 0 stores the data as they are; from 1 to 9 it becomes shorter and takes longer.
size_t q_deflate(byte_span data, int level, uint8_t* out); // its length, at most this:
size_t q_deflate_bound(size_t n);
