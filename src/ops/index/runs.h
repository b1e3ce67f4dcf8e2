// Where the values of a parted vector stand, in pages that lie in a file as they do in memory. The runs are ordered by
// value, so who looks for one reads the first page and one or two others:
//
//   | what the vector is, the first value of every step-th page | 255 runs, checksum | 255 runs, checksum | ...
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "mem/ref.h"

struct value_run {
    int64_t word;                                // of the value (kinds.h)
    uint32_t first, end;                         // rows
    static constexpr uint32_t open = UINT32_MAX; // the end of the last run is that of the vector, which may grow
};

// The first page. What stands in front is for those who keep the file.
struct runs_head {
    int64_t magic = 0, size = 0, hash = 0, changed_ns = 0;
    int64_t count = 0, step = 1;
    uint64_t seed = 0; // of the checksums: pages that belong to another head do not count
    int64_t word[504];
    uint64_t sum = 0;

    void seal();
    bool is_whole() const;
};
static_assert(sizeof(runs_head) == 4096);

// The runs of a vector, by row; nothing where there are more than so many.
std::optional<std::vector<value_run>> runs_of(const tal_t* v, int64_t most);
// Whether no value has two of them, as in a parted vector.
bool runs_differ(const std::vector<value_run>& runs);
// As the file has them behind the first page, whose last three parts this fills in.
std::string runs_pages(std::vector<value_run> runs, runs_head* head);
int64_t runs_bytes(int64_t count); // of the whole file

// The file's bytes as longs, which may be mapped. They may be about more rows than the vector has.
struct noted_runs {
    const tal_t* file;
    const runs_head& head() const { return *reinterpret_cast<const runs_head*>(file + 1); }
    bool find(int64_t word, int64_t rows, value_run* out) const;   // first == end: it does not occur. False for damage
    std::optional<std::vector<value_run>> all(int64_t rows) const; // by row
};
