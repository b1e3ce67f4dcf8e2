// Compressed files: blocks of a fixed size, each deflated by itself, so that one can be read without the rest.
//
//   | "vlzipped" | blocks | trailer, 48 bytes |
//
// A block among several has its compressed length, 8 bytes, in front. Data that does not shrink is stored as it is.
#pragma once

#include <string>
#include <vector>

#include "qlang/io/wire/bytes.h"
#include "qlang/values/error_kinds.h"
#include "runtime/file.h"

inline constexpr std::string_view q_io_zip_magic = "vlzipped";

// How a file is to be compressed: the logarithm of the block size, 12 to 20, and zlib's level.
struct q_io_zip_how {
    int64_t log2_block = 17, algorithm = 0, level = 6; // algorithm 0: not at all; 2: deflate
};

failure q_io_zip_refused(const q_io_zip_how& how); // why no file can be compressed so

// The whole file for some data, as a byte vector. `head`: what comes before them, no longer than a block.
ref q_io_zip(byte_span data, const q_io_zip_how& how, std::string_view head = "");
// The same for the data of such a file with `more` behind it, and `head` in place of its first bytes: only the blocks that
// change are packed anew.
ref q_io_zip_more(const tal_file& old, std::string_view head, byte_span more);
ref q_io_unzip(const tal_file& file, int64_t offset,
               int64_t length); // the data, or a part: only its blocks are expanded

// The blocks of such a file, to be expanded one by one.
struct q_io_zip_map {
    int64_t length = 0, block = 0; // of the data, and of each block but the last
    bool stored = false;
    std::vector<byte_span> blocks;
    byte_span payload; // all of them, with their lengths

    int64_t size_of(int64_t i) const { return std::min(block, length - i * block); }
    bool expand(int64_t i, uint8_t* to) const;     // false when it is damaged. Any thread may call it
    void find_block(int64_t i);                    // behind the one before it. What is damaged stays empty
    bool expand_head(std::span<uint8_t> to) const; // as many bytes of the first one
};
// `first_only`: the other blocks are there when find_block() has found them, one after another.
failure q_io_zip_open(const tal_file& file, byte_span mapped, q_io_zip_map* out, bool first_only = false);

int64_t q_io_zip_length(const std::string& path); // of the data; -1 when the file is not compressed, or damaged
failure q_io_zip_setting(const std::string& path, q_io_zip_how* out); // how a file was compressed

ref q_io_zip_stats(tal_t* x); // `-21!x`
