// Lays out what rows have, group after group, on all threads.
#pragma once

#include <cstring>
#include <new>
#include <utility>

#include "ops/keys/row_groups.h"
#include "ops/rows/row_set.h"
#include "runtime/pool.h"

struct row_number { // in the place of items
    int64_t operator[](int64_t row) const { return row; }
};

// f(row, group) for some rows, whose numbers may be worked out as they are read.
template <class F>
void each_group_of_rows(const row_groups& numbers, int64_t start, int64_t end, F f) {
    uint32_t scratch[block_rows];
    for (int64_t at = start; at < end; at += block_rows) {
        const row_block some{at, std::min(block_rows, end - at)};
        const auto* const number = numbers.numbers(some, scratch);
        for (int64_t i = 0; i < some.n; ++i) f(at + i, number[i]);
    }
}

// Writes from[row] of each row to its group's part of `to`, in the order of the rows. Deals the rows into parts of
// neighbouring groups first, so that what a part writes stays in the cache, and then each part's rows to their groups.
template <class Item, class From>
tal_err_t deal_rows(From from, const row_groups& numbers, Item* to) {
    constexpr int64_t most_parts = 256, few_groups = 1 << 14; // for which the cache has a line each
    int64_t n = numbers.start[numbers.count], shift = 0;
    int64_t chunk = rows_of_stretch(n), chunks = (n + chunk - 1) / chunk;
    while (numbers.count > few_groups && (numbers.count - 1) >> shift >= most_parts) ++shift;
    int64_t parts = ((numbers.count - 1) >> shift) + 1;
    auto place = buffer<int64_t>::zeroed(chunks * parts);
    buffer<Item> dealt(shift ? n : 0);
    buffer<uint32_t> group(shift ? n : 0);
    if (!place || !dealt || !group) return TAL_ERR_OOM;
    const auto each_row = [&](int64_t c, auto f) {
        each_group_of_rows(numbers, c * chunk, std::min(n, (c + 1) * chunk), f);
    };
    bool ran = parallel_each(chunks, [&](uint32_t, int64_t c) {
        each_row(c, [count = &place[c * parts], shift](int64_t, uint32_t g) { ++count[g >> shift]; });
    });
    if (!ran) return TAL_ERR_CANCEL;
    for (int64_t p = 0, sum = 0; p < parts; ++p) {
        for (int64_t c = 0; c < chunks; ++c) sum += std::exchange(place[c * parts + p], sum);
    }
    constexpr int64_t line = 64 / sizeof(Item); // where a part goes on soon is fetched beforehand
    ran = parallel_each(chunks, [&](uint32_t, int64_t c) {
        int64_t* const next = &place[c * parts];
        if (!shift) {
            return each_row(c, [next, from, to](int64_t i, uint32_t g) {
                const int64_t at = next[g]++;
                to[at] = Item(from[i]);
                __builtin_prefetch(to + at + line, 1);
            });
        }
        each_row(c, [next, from, shift, items = dealt.get(), group = group.get()](int64_t i, uint32_t g) {
            const int64_t at = next[g >> shift]++;
            items[at] = Item(from[i]), group[at] = g;
            __builtin_prefetch(items + at + line, 1);
            __builtin_prefetch(group + at + 16, 1);
        });
    });
    if (!ran || !shift) return ran ? TAL_OK : TAL_ERR_CANCEL;
    ran = parallel_each(parts, [&](uint32_t, int64_t p) {
        int64_t first = p << shift, last = std::min(numbers.count, (p + 1) << shift);
        buffer<int64_t> next(last - first);
        if (!next) throw std::bad_alloc();
        memcpy(next.get(), &numbers.start[first], (last - first) * sizeof(int64_t));
        for (int64_t i = numbers.start[first]; i < numbers.start[last]; ++i) to[next[group[i] - first]++] = dealt[i];
    });
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}
