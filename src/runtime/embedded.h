// The scripts written in q that are stored in the program when it is built (qlib/**/*.q, src/qlang/boot/*.q).
// cmake/embed.cmake writes the table; nothing is read from disk at run time.
#pragma once

#include <cstddef>

struct embedded_file {
    const char* name; // the path in the repository: "qlib/stats.q"
    const char* text; // ends with a zero byte
    size_t size;      // without that zero byte
};

extern const embedded_file embedded_files[];
extern const size_t embedded_file_count;
