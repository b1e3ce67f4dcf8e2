#include "ops/order/radix.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <utility>

#include "ops/rows/buffer.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"

namespace {

constexpr int64_t insertion_max = 24;
constexpr int64_t parallel_min = 1 << 16;
constexpr int64_t line = 8; // words in a cache line

// Sorts N words without a branch: each pair that stands the wrong way round moves both places by one.
template <int N>
void sort_few(const uint64_t* from, uint64_t* to) {
    uint64_t word[N];
    int place[N];
    for (int i = 0; i < N; ++i) word[i] = from[i], place[i] = i;
    for (int i = 1; i < N; ++i) {
        for (int j = 0; j < i; ++j) {
            int wrong = word[j] > word[i];
            place[j] += wrong;
            place[i] -= wrong;
        }
    }
    for (int i = 0; i < N; ++i) to[place[i]] = word[i];
}

// Sorts from `from` into `to`, which may be the same place.
void insert_into(const uint64_t* from, uint64_t* to, int64_t n) {
    switch (n) {
    case 1: *to = *from; return;
    case 2: return sort_few<2>(from, to);
    case 3: return sort_few<3>(from, to);
    case 4: return sort_few<4>(from, to);
    case 5: return sort_few<5>(from, to);
    case 6: return sort_few<6>(from, to);
    case 7: return sort_few<7>(from, to);
    case 8: return sort_few<8>(from, to);
    case 9: return sort_few<9>(from, to);
    case 10: return sort_few<10>(from, to);
    }
    for (int64_t i = 0; i < n; ++i) {
        uint64_t word = from[i];
        int64_t place = i;
        for (; place > 0 && to[place - 1] > word; --place) to[place] = to[place - 1];
        to[place] = word;
    }
}

// Digits wide enough that the next buckets can be sorted by insertion, as far as the caches allow.
int digit_bits(int64_t n, int most) { return std::clamp(int(std::bit_width(uint64_t(n))) - 3, 1, most); }

// The sorted words end in `other` when `into_other` is set, else in `words`.
template <class Count>
void sort_bucket(uint64_t* words, uint64_t* other, int64_t n, int low, int high, bool into_other) {
    constexpr int widest = 10;
    if (n <= insertion_max) return insert_into(words, into_other ? other : words, n);
    Count count[(1 << widest) + 1], next[1 << widest];
    int digit, shift;
    uint64_t mask;
    do { // a digit that all words share costs no move
        if (high == low) {
            if (into_other) memcpy(other, words, n * sizeof *words);
            return;
        }
        digit = std::min(high - low, digit_bits(n, widest));
        shift = high - digit;
        mask = (uint64_t{1} << digit) - 1;
        memset(count, 0, ((size_t{1} << digit) + 1) * sizeof *count);
        for (int64_t i = 0; i < n; ++i) ++count[(words[i] >> shift & mask) + 1];
        high = shift;
    } while (int64_t(count[(words[0] >> shift & mask) + 1]) == n);
    for (uint64_t d = 0; d < mask; ++d) count[d + 1] += count[d];
    memcpy(next, count, (size_t{1} << digit) * sizeof *next);
    for (int64_t i = 0; i < n; ++i) other[next[words[i] >> shift & mask]++] = words[i];
    if (shift == low) {
        if (!into_other) memcpy(words, other, n * sizeof *words);
        return;
    }
    for (uint64_t d = 0; d <= mask; ++d) {
        int64_t start = int64_t(count[d]), size = int64_t(next[d]) - start;
        if (size) sort_bucket<Count>(other + start, words + start, size, low, shift, !into_other);
    }
}

void sort_bucket(uint64_t* words, uint64_t* other, int64_t n, int low, int high, bool into_other) {
    if (n <= int64_t(UINT32_MAX)) sort_bucket<uint32_t>(words, other, n, low, high, into_other);
    else sort_bucket<uint64_t>(words, other, n, low, high, into_other);
}

} // namespace

void radix_sort_here(uint64_t* words, uint64_t* other, int64_t n, int low, int high) {
    sort_bucket(words, other, n, low, high, false);
}

bool radix_sort(uint64_t* words, uint64_t* other, int64_t n, int low, int high) {
    if (n < parallel_min) {
        radix_sort_here(words, other, n, low, high);
        return true;
    }
    // Every participant counts and then moves its own slice of the words, so that it writes only
    // where its counts say. Eight words of a bucket at a time make whole cache lines.
    int digit = std::min(high - low, digit_bits(n, 11));
    int shift = high - digit;
    int64_t buckets = int64_t{1} << digit;
    uint64_t mask = uint64_t(buckets) - 1;
    int64_t participants = std::max<int64_t>(1, tal_pool_threads());
    int64_t slice = (n + participants - 1) / participants;
    auto places = buffer<int64_t>::zeroed(participants * buckets);
    auto starts = buffer<int64_t>(buckets + 1);
    if (!places || !starts) {
        radix_sort_here(words, other, n, low, high);
        return true;
    }
    auto each_slice = [&](auto&& f) {
        return parallel_each(participants, [&](uint32_t, int64_t p) {
            int64_t start = std::min(n, p * slice);
            f(&places[p * buckets], words + start, words + std::min(n, start + slice));
        });
    };
    // f(word) for the words of a slice, which may take a while.
    std::atomic<bool> cut = false;
    const auto each_word = [&](const uint64_t* at, const uint64_t* end, auto&& f) {
        constexpr int64_t between_looks = 1 << 18;
        while (at < end) {
            if (tal_interrupted()) return void(cut = true);
            for (const uint64_t* const stop = at + std::min(end - at, between_looks); at < stop; ++at) f(*at);
        }
    };
    bool done = each_slice([&](int64_t* count, const uint64_t* at, const uint64_t* end) {
                    each_word(at, end, [=](uint64_t word) { ++count[word >> shift & mask]; });
                }) &&
                !cut;
    if (!done) return false;
    int64_t sum = 0;
    for (int64_t b = 0; b < buckets; ++b) {
        starts[b] = sum;
        for (int64_t p = 0; p < participants; ++p) sum += std::exchange(places[p * buckets + b], sum);
    }
    starts[buckets] = n;
    // The staged words stand where they will stand in their cache line, so that lines are written whole.
    const int64_t phase = int64_t(reinterpret_cast<uintptr_t>(other) / sizeof *other % line);
    done = each_slice([&](int64_t* place, const uint64_t* at, const uint64_t* end) {
        auto staged = buffer<uint64_t>(buckets * line);
        auto first = buffer<int64_t>(buckets);
        if (!staged || !first)
            return each_word(at, end, [=](uint64_t word) { other[place[word >> shift & mask]++] = word; });
        memcpy(first.get(), place, buckets * sizeof *place);
        each_word(at, end, [=, staged = staged.get(), first = first.get()](uint64_t word) {
            int64_t b = int64_t(word >> shift & mask), to = place[b]++, in_line = (to + phase) % line;
            staged[b * line + in_line] = word;
            if (in_line < line - 1) return;
            if (to - in_line >= first[b]) {
                memcpy(other + to - in_line, &staged[b * line], line * sizeof *other);
            } else { // the first line of a bucket begins somewhere inside
                int64_t n = to + 1 - first[b];
                memcpy(other + first[b], &staged[b * line + line - n], n * sizeof *other);
            }
        });
        for (int64_t b = 0; b < buckets; ++b) {
            int64_t in_line = (place[b] + phase) % line, start = std::max(first[b], place[b] - in_line),
                    n = place[b] - start;
            if (n > 0) memcpy(other + start, &staged[b * line + in_line - n], n * sizeof *other);
        }
    });
    if (!done || cut) return false;

    // A bucket that holds much of the words is dealt out again by all threads.
    int64_t large = participants == 1 ? n : std::max(parallel_min, n / participants);
    for (int64_t b = 0; b < buckets; ++b) {
        int64_t start = starts[b], size = starts[b + 1] - start;
        if (size <= large) continue;
        if (shift > low && !radix_sort(other + start, words + start, size, low, shift)) return false;
        memcpy(words + start, other + start, size * sizeof *words);
    }
    done = parallel_each(buckets, [&](uint32_t, int64_t b) {
        int64_t start = starts[b], size = starts[b + 1] - start;
        if (size && size <= large && !tal_interrupted())
            sort_bucket(other + start, words + start, size, low, shift, true);
    });
    return done && !tal_interrupted();
}
