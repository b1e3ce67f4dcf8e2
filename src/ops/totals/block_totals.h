// Totals of a stretch of typed items, wide enough that nothing overflows on the way. A whole column is folded from
// such stretches, and so are rows of one group that follow each other.
#pragma once

#include "ops/items/lanes.h"
#include "ops/totals/real_total.h"

// A sum of whole numbers in two halves, so that it is exact also where 64 bits are not enough.
struct whole_sum {
    int64_t high = 0, low = 0, count = 0; // high counts 2^32
    void merge(const whole_sum& other) {
        high += other.high;
        low += other.low;
        count += other.count;
    }
    int64_t wrapped() const { return int64_t((uint64_t(high) << 32) + uint64_t(low)); }
    __extension__ __int128 exact() const { return (__int128(high) << 32) + low; }
    double real() const { return double(exact()); }
};

template <class T, bool Nulls>
FOR_EACH_PROCESSOR whole_sum sum_whole(const typename T::item* x, int64_t n) {
    // Items of one or two bytes cannot fill an int within a block.
    using word = std::conditional_t<sizeof(typename T::item) <= 2, int32_t, int64_t>;
    word high = 0, low = 0, nulls = 0;
    for (int64_t i = 0; i < n; ++i) {
        auto v = Nulls && T::is_null(x[i]) ? 0 : x[i];
        if constexpr (sizeof(typename T::item) == 8) {
            high += v >> 32;
            low += v & 0xffffffff;
        } else {
            low += v;
        }
        if constexpr (Nulls) nulls += T::is_null(x[i]);
    }
    return {high, low, n - nulls};
}

struct real_sum {
    real_total total;
    int64_t count = 0;
    void merge(const real_sum& other) {
        total.merge(other.total);
        count += other.count;
    }
};

// Running sums side by side: so many that compilers keep them in registers.
template <class T, bool Nulls>
FOR_EACH_PROCESSOR real_sum sum_real(const typename T::item* x, int64_t n) {
    if constexpr (Nulls) { // a null would show in the sum
        const real_sum all = sum_real<T, false>(x, n);
        if (all.total.sum == all.total.sum) return all;
    }
    constexpr int places = 32;
    double sums[places] = {}, lost[places] = {};
    int64_t i = 0, nulls = 0;
    for (; i + places <= n; i += places) {
        for (int k = 0; k < places; ++k) {
            double v = Nulls && x[i + k] != x[i + k] ? 0 : double(x[i + k]), next = sums[k] + v, gone = next - sums[k];
            lost[k] += (sums[k] - (next - gone)) + (v - gone);
            sums[k] = next;
        }
    }
    for (int half = places / 2; half > 0; half /= 2) {
        for (int k = 0; k < half; ++k) {
            double x0 = sums[k], y0 = sums[k + half], next = x0 + y0, gone = next - x0;
            lost[k] += lost[k + half] + ((x0 - (next - gone)) + (y0 - gone));
            sums[k] = next;
        }
    }
    real_sum all{{sums[0], lost[0]}};
    for (; i < n; ++i) all.total.add(Nulls && x[i] != x[i] ? 0 : double(x[i]));
    if constexpr (Nulls) {
        for (int64_t k = 0; k < n; ++k) nulls += x[k] != x[k];
    }
    all.count = n - nulls;
    return all;
}

// Starts at the infinity that every item beats. The null of an integer is its smallest value, so it can
// only win as the least; a NaN wins against nothing.
template <class T, bool Least>
struct best_item {
    using item = typename T::item;
    item value = extreme_start<T, Least>();
    void merge(const best_item& other) { value = better(other.value, value); }
    static item better(item x, item best) { return (Least ? x < best : x > best) ? x : best; }
};

template <class T, bool Least, bool Nulls>
FOR_EACH_PROCESSOR best_item<T, Least> find_extreme(const typename T::item* x, int64_t n) {
    using item = typename T::item;
    using found = best_item<T, Least>;
    item best = extreme_start<T, Least>();
    if constexpr (T::is_float) {
        // Compilers do not reorder comparisons of floats: hold places apart for them.
        item places[16];
        for (item& place : places) place = best;
        int64_t i = 0;
        for (; i + 16 <= n; i += 16) {
            for (int k = 0; k < 16; ++k) places[k] = found::better(x[i + k], places[k]);
        }
        for (; i < n; ++i) best = found::better(x[i], best);
        for (item place : places) best = found::better(place, best);
    } else if constexpr (Least && Nulls && T::has_null) {
        // Shifted so that the null, the smallest integer, is the largest.
        using word = std::make_unsigned_t<item>;
        constexpr word top = word(word{1} << (sizeof(item) * 8 - 1));
        word least = word(-1);
        for (int64_t i = 0; i < n; ++i) {
            word v = word((word(x[i]) ^ top) - 1);
            least = v < least ? v : least;
        }
        if (least != word(-1)) best = item(word(least + 1) ^ top);
    } else {
        for (int64_t i = 0; i < n; ++i) best = found::better(x[i], best);
    }
    return {best};
}
