// Totals of a stretch of typed items, wide enough that nothing overflows on the way. A whole column is folded from
// such stretches, and so are rows of one group that follow each other.
#pragma once

#include <array>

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

// The bits of a word, so that loops over items see each one's mark without a shift.
inline constexpr auto each_bit = [] {
    std::array<uint64_t, 64> bits{};
    for (int k = 0; k < 64; ++k) bits[size_t(k)] = uint64_t{1} << k;
    return bits;
}();

// With marks, a bit for each item, only those that are marked add something; `count` is not told then.
template <class T, bool Nulls, bool Marked = false>
FOR_EACH_PROCESSOR whole_sum sum_whole(const typename T::item* x, int64_t n, const uint64_t* marks = nullptr) {
    // Items of one or two bytes cannot fill an int within a block.
    using word = std::conditional_t<sizeof(typename T::item) <= 2, int32_t, int64_t>;
    word high = 0, low = 0, nulls = 0;
    auto add = [&](typename T::item item, bool counts) {
        auto v = (Nulls && T::is_null(item)) || !counts ? 0 : item;
        if constexpr (sizeof(typename T::item) == 8) {
            high += v >> 32;
            low += v & 0xffffffff;
        } else {
            low += v;
        }
        if constexpr (Nulls) nulls += T::is_null(item);
    };
    int64_t i = 0;
    if constexpr (Marked) {
        for (; i + 64 <= n; i += 64) {
            for (int k = 0; k < 64; ++k) add(x[i + k], marks[i / 64] & each_bit[size_t(k)]);
        }
    }
    for (; i < n; ++i) add(x[i], !Marked || marks[i / 64] >> (i % 64) & 1);
    return {high, low, n - nulls};
}

// Running sums of floats side by side: so many that compilers keep them in registers.
struct real_lanes {
    static constexpr int count = 32;
    double sums[count] = {}, lost[count] = {};

    real_total total() {
        for (int half = count / 2; half > 0; half /= 2) {
            for (int k = 0; k < half; ++k) {
                double x0 = sums[k], y0 = sums[k + half], next = x0 + y0, gone = next - x0;
                lost[k] += lost[k + half] + ((x0 - (next - gone)) + (y0 - gone));
                sums[k] = next;
            }
        }
        return {sums[0], lost[0]};
    }
};

// A processor adds with two of its units and computes x*y+z with two others. Where half of the additions are written as
// x*1+y, which is the same number, all four have something to do.
#if defined(__x86_64__) && !defined(__clang__)
#define FUSE_PRODUCTS __attribute__((optimize("fp-contract=fast")))
#else
#define FUSE_PRODUCTS
#endif

template <class T, bool Nulls, bool Marked>
FUSE_PRODUCTS FOR_EACH_PROCESSOR void add_reals(real_lanes& to, const typename T::item* x, int64_t n,
                                                const uint64_t* marks) {
    constexpr int count = real_lanes::count;
    double one = 1;
    asm("" : "+m"(one)); // or a compiler would leave out the products
    real_lanes all = to;
    auto item = [x](int64_t i, uint64_t mark) {
        const auto v = double(x[i]);
        return (Marked && !mark) || (Nulls && v != v) ? 0 : v;
    };
    auto marks_at = [marks](int64_t i) { return Marked ? marks[i / 64] >> (i % 64) : 0; };
    auto add = [&](int k, double v) {
        double next = all.sums[k] + v, gone = next - all.sums[k] * one;
        all.lost[k] = all.lost[k] * one + ((all.sums[k] - (next - gone * one)) + (v - gone));
        all.sums[k] = next;
    };
    int64_t i = 0;
    for (; i + count <= n; i += count) {
        const uint64_t word = marks_at(i);
        for (int k = 0; k < count; ++k) add(k, item(i + k, word & each_bit[size_t(k)]));
    }
    for (int k = 0; i < n; ++i, ++k) add(k, item(i, marks_at(i) & 1));
    to = all;
}

struct real_sum {
    real_total total;
    int64_t count = 0;
    void merge(const real_sum& other) {
        total.merge(other.total);
        count += other.count;
    }
};

template <class T>
FOR_EACH_PROCESSOR int64_t count_nulls(const typename T::item* x, int64_t n) {
    int64_t nulls = 0;
    for (int64_t k = 0; k < n; ++k) nulls += x[k] != x[k];
    return nulls;
}

template <class T, bool Nulls>
real_sum sum_real(const typename T::item* x, int64_t n) {
    if (n < real_lanes::count) {
        real_sum few{{}, n};
        for (int64_t i = 0; i < n; ++i) {
            if (Nulls && x[i] != x[i]) --few.count;
            else few.total.add(double(x[i]));
        }
        return few;
    }
    real_lanes all;
    add_reals<T, false, false>(all, x, n, nullptr);
    const real_total total = all.total();
    if (!Nulls || total.sum == total.sum) return {total, n}; // a null would show
    all = {};
    add_reals<T, true, false>(all, x, n, nullptr);
    return {all.total(), n - count_nulls<T>(x, n)};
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
