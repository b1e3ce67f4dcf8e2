// Items of a file as a vector, without reading them: the file is mapped so that the value's header lies just in
// front of them, in a page of our own. What is written there, or to the items, never reaches the file.
#pragma once

#include <functional>
#include <optional>
#include <utility>

#include "mem/error.h"
#include "runtime/file.h"

// `at`: where the items begin, 0, 16 or 4096. Nothing when the file cannot be mapped.
std::optional<ref> q_column_map(int descriptor, int64_t at, int8_t type, int64_t count);
// The same of a compressed file: a block is expanded when something first touches it.
std::optional<ref> q_column_map_zipped(const tal_file& file, int64_t at, int8_t type, int64_t count);

// Texts that lie one behind another in `bytes`, as a string vector: `ends` says where each ends. Both are mapped
// files, and the elements are made when something first touches them.
std::optional<ref> q_column_map_texts(ref ends, ref bytes);

// A vector like another, also of strings, whose items are made when something first reads them: `make` writes n of them from
// `start` on, under the conditions of late_pages.h. Nothing where there is no room for it.
std::optional<ref> q_column_late(const tal_t* like, int64_t n,
                                 std::function<void(int64_t start, int64_t n, char* to)> make);

// While it lives this thread may write to files that are mapped. Some file systems need room for that also where there
// was something before. On a full disk such a page is lost: it reads as zeros, and nothing of it reaches the file any more.
class q_mapped_writing {
public:
    q_mapped_writing() : before(std::exchange(now, this)) {}
    ~q_mapped_writing() { now = before; }
    q_mapped_writing(const q_mapped_writing&) = delete;
    bool lost = false;
    static constinit thread_local q_mapped_writing* now;

private:
    q_mapped_writing* before;
};

int64_t q_column_mapped_bytes();
