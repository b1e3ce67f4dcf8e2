// How many rows belong to each of a few parts, by the numbers of their groups.
#pragma once

#include <algorithm>

#include "ops/keys/row_groups.h"

inline constexpr int64_t most_counted_parts = 2048;

// The numbers of rows are read in blocks: they may be worked out for that. Part p has the groups from p << shift on. Adds to
// `count`, which has a place for each part. Rows take turns among several counts: those that follow each other would wait for
// one.
inline void count_by_part(const row_groups& numbers, int64_t from, int64_t n, int64_t shift, int64_t parts,
                          int64_t* count) {
    constexpr int64_t turns = 4;
    uint32_t met[turns][most_counted_parts];
    for (auto& turn : met) std::fill_n(turn, parts, 0);
    uint32_t scratch[block_rows];
    for (int64_t at = 0; at < n; at += block_rows) {
        const row_block some{from + at, std::min(block_rows, n - at)};
        const auto* const group = numbers.numbers(some, scratch);
        int64_t i = 0;
        for (; i + turns <= some.n; i += turns) {
            for (int64_t k = 0; k < turns; ++k) ++met[k][group[i + k] >> shift];
        }
        for (; i < some.n; ++i) ++met[0][group[i] >> shift];
    }
    for (int64_t p = 0; p < parts; ++p) {
        for (const auto& turn : met) count[p] += turn[p];
    }
}
