// Folding a vector to one state: blocks of 8,192 items are folded each by itself and then in order, so
// the result has the same bits whatever the number of threads.
#pragma once

#include <memory>

#include "ops/items/lanes.h"
#include "ops/rows/fill.h"
#include "ops/rows/stretches.h"

inline constexpr int64_t fold_items = tal_task_items;

inline ref real_atom(double x) { return tal_f64(x == x ? x : type_row<TAL_F64>::null()); } // every NaN is the null

// block(start, end) answers the state of those items; a state takes another one in by merge().
// False when there was no memory or the work was cancelled.
template <class State, class F>
bool fold_blocks(int64_t n, State* total, F&& block) {
    if (n <= fold_items) {
        *total = block(int64_t{0}, n);
        return true;
    }
    int64_t blocks = (n + fold_items - 1) / fold_items;
    auto end_of = [&](int64_t b) { return b + 1 < blocks ? (b + 1) * fold_items : n; };
    if (n < parallel_items) {
        *total = block(int64_t{0}, fold_items);
        for (int64_t b = 1; b < blocks; ++b) total->merge(block(b * fold_items, end_of(b)));
        return true;
    }
    struct release {
        void operator()(void* p) const { tal_free_raw(p); }
    };
    std::unique_ptr<State, release> states(static_cast<State*>(tal_alloc_raw(blocks * sizeof(State))));
    if (!states) return false;
    State* parts = states.get();
    bool ran = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) {
        for (int64_t b = start / fold_items; b * fold_items < end; ++b) parts[b] = block(b * fold_items, end_of(b));
    });
    if (!ran) return false;
    *total = parts[0];
    for (int64_t b = 1; b < blocks; ++b) total->merge(parts[b]);
    return true;
}

// The same for the items of a vector: block(items, n).
template <class Item, class State, class F>
bool fold_stretches(const tal_t* x, State* total, F&& block) {
    const stretches<Item> all(x);
    return fold_blocks(x->len, total,
                       [&](int64_t start, int64_t end) { return block(all.at(start, end), end - start); });
}

// f(i) for every position, summed up in many places: the same order on every processor. As a call it would not be compiled
// for the one that its caller is for.
template <class F>
[[gnu::always_inline]] inline double sum_up(int64_t n, F&& f) {
    constexpr int places = 16;
    double sums[places] = {};
    int64_t i = 0;
    for (; i + places <= n; i += places) {
        for (int k = 0; k < places; ++k) sums[k] += f(i + k);
    }
    if (i < n) { // at once, and not one place after the other
        for (int k = 0; k < places; ++k) sums[k] += i + k < n ? f(i + k) : 0.0;
    }
    for (int width = places / 2; width > 0; width /= 2) {
        for (int k = 0; k < width; ++k) sums[k] += sums[k + width];
    }
    return sums[0];
}
