// Sets of whole numbers by their range: its ends, and a bit for each number in it.
#pragma once

#include <algorithm>
#include <atomic>
#include <utility>

#include "mem/extremes.h"
#include "ops/items/lanes.h"
#include "ops/rows/buffer.h"
#include "runtime/pool.h"

// The least and the greatest of some items.
template <class Item>
FOR_EACH_PROCESSOR std::pair<int64_t, int64_t> ends_of(const Item* x, int64_t n) {
    Item low = x[0], high = x[0];
    for (int64_t i = 0; i < n; ++i) low = std::min(low, x[i]), high = std::max(high, x[i]);
    return {int64_t(low), int64_t(high)};
}

// Widens low ... high to the ends of n more, which ends(from, to) answers for some of them. False when interrupted.
template <class F>
bool widen_range(int64_t n, int64_t* low, int64_t* high, F&& ends) {
    std::atomic<int64_t> least = *low, greatest = *high;
    const bool done = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) {
        const auto [a, b] = ends(start, end);
        keep_least(least, a);
        keep_greatest(greatest, b);
    });
    *low = least, *high = greatest;
    return done;
}

// A bit for each number of a range: whether it is one of some words. Smaller than a table of them unless they lie far
// apart, and asked without a branch.
class word_set {
public:
    explicit operator bool() const { return bool(bits); }

    // Marks word(0) ... word(n - 1), which lie between `low` and `high`.
    template <class Word>
    tal_err_t mark(int64_t low, int64_t high, int64_t n, Word&& word) {
        lowest = uint64_t(low);
        beyond = uint64_t(high) - lowest + 1;
        bits = buffer<uint64_t>::zeroed(int64_t(beyond / 64 + 1)); // the last bit stays clear
        if (!bits) return TAL_ERR_OOM;
        const bool alone = n <= tal_task_items || tal_pool_threads() == 1;
        const bool done = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) {
            for (int64_t i = start; i < end; ++i) {
                const uint64_t place = uint64_t(word(i)) - lowest, bit = uint64_t{1} << place % 64;
                uint64_t& here = bits[int64_t(place / 64)];
                if (alone) here |= bit;
                else if (!(__atomic_load_n(&here, __ATOMIC_RELAXED) & bit))
                    __atomic_fetch_or(&here, bit, __ATOMIC_RELAXED);
            }
        });
        return done ? TAL_OK : TAL_ERR_CANCEL;
    }

    template <class Item>
    void test(const Item* x, int64_t n, uint8_t* out) const {
        look_up(bits.get(), lowest, beyond, x, n, out);
    }

private:
    template <class Item>
    FOR_EACH_PROCESSOR static void look_up(const uint64_t* bits, uint64_t lowest, uint64_t beyond, const Item* x,
                                           int64_t n, uint8_t* out) {
        INDEPENDENT_ITEMS
        for (int64_t i = 0; i < n; ++i) {
            const uint64_t place = std::min(uint64_t(int64_t(x[i])) - lowest, beyond);
            out[i] = uint8_t(bits[place / 64] >> place % 64 & 1);
        }
    }

    buffer<uint64_t> bits;
    uint64_t lowest = 0, beyond = 0;
};
