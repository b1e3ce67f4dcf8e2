// How rows are sorted: as many leading bits of the keys as fit beside a row number in one word are
// sorted by their bits. That settles nearly all of the order. Rows that still agree form a run, and
// each run is sorted the same way by the bits that follow. So a sort reads no more of the keys than
// it takes to tell the rows apart, whatever their number and types.
#include "ops/order/sort.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>
#include <numeric>
#include <vector>

#include "ops/order/radix.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"

namespace {

constexpr int64_t small_run = 24;
constexpr int64_t parallel_min = 1 << 16;

struct place { // in the sequence of words that all keys together have
    int key, depth;
};

class row_sorter {
public:
    row_sorter(const sort_key* keys, int count) : keys(keys), count(count) {}

    // Sorts row numbers that ascend and agree on everything before `from`. With `every` they are
    // 0 ... n - 1 and need not be there yet.
    tal_err_t sort(int64_t* rows, int64_t n, place from, bool every, bool everyone) const;
    void sort_by_comparing(int64_t* rows, int64_t n, place from) const;

private:
    // How far the rows are told apart after a call has sorted them by what fits into a word.
    struct outcome {
        const uint64_t* words; // in sorted order; rows agree so far when these bits do
        uint64_t mask;
        place next;         // where the rest begins
        bool whole = false; // they are the keys' own words at `next`, which say whether it goes on

        bool agree(int64_t i, int64_t j) const { return !((words[i] ^ words[j]) & mask); }
    };
    place after(place at, uint64_t word) const {
        return keys[at.key].goes_on(word, at.depth) ? place{at.key, at.depth + 1} : place{at.key + 1, 0};
    }
    place rest_of(const outcome& sorted, int64_t i) const {
        return sorted.whole ? after(sorted.next, sorted.words[i]) : sorted.next;
    }
    void sort_small(int64_t* rows, int64_t n, place from) const;
    tal_err_t sort_runs(int64_t* rows, int64_t n, const outcome& sorted, bool everyone) const;

    const sort_key* keys;
    int count;
};

// f(start, end) over 0 ... n - 1, on all threads or here.
template <class F>
bool spread(bool everyone, int64_t n, F&& f) {
    if (everyone) return parallel_range(n, [&](uint32_t, int64_t start, int64_t end) { f(start, end); });
    f(0, n);
    return true;
}

struct word_range {
    std::atomic<uint64_t> low = ~uint64_t{0}, high = 0;
    std::atomic<uint64_t> varying = 0;              // bits that differ from the first row's
    std::atomic<bool> falls = false, rises = false; // from one row to the next; equal words count as rising
    std::atomic<bool> goes_on = false;              // some row's key has a further word

    void look_at(const uint64_t* word, int64_t n, uint64_t first) {
        uint64_t least = word[0], most = word[0], vary = word[0] ^ first, down = 0, up = 0;
        for (int64_t i = 1; i < n; ++i) {
            least = std::min(least, word[i]);
            most = std::max(most, word[i]);
            vary |= word[i] ^ first;
            down |= word[i] < word[i - 1];
            up |= word[i] >= word[i - 1];
        }
        for (uint64_t seen = low; least < seen && !low.compare_exchange_weak(seen, least);) {
        }
        for (uint64_t seen = high; most > seen && !high.compare_exchange_weak(seen, most);) {
        }
        varying |= vary;
        if (down) falls = true;
        if (up) rises = true;
    }
};

// Bits that all words share can be left out without changing the order: digits then take four bits, not
// eight. One instruction does it where the processor has it.
#ifdef __x86_64__
__attribute__((target("bmi2"))) void keep_bits(uint64_t* word, int64_t n, uint64_t bits) {
    for (int64_t i = 0; i < n; ++i) word[i] = __builtin_ia32_pext_di(word[i], bits);
}
const bool can_keep_bits = __builtin_cpu_supports("bmi2");
#else
void keep_bits(uint64_t*, int64_t, uint64_t) {}
constexpr bool can_keep_bits = false;
#endif

// Texts use few of the values that a byte may have. Byte by byte, what lies below the least that occurs
// is taken away; the 0 behind the end of a text stays 0. `flip` undoes a descending key's complement.
using bytes = uint8_t __attribute__((vector_size(8)));

bool lower_bytes(uint64_t* word, int64_t n, uint64_t flip, bool everyone) {
    std::mutex guard;
    bytes floor = ~bytes{}; // one less than the least; 255 where there is nothing but 0
    bool done = spread(everyone, n, [&](int64_t a, int64_t b) {
        bytes least = ~bytes{};
        for (int64_t i = a; i < b; ++i) {
            bytes x = std::bit_cast<bytes>(word[i] ^ flip) - 1;
            least = x < least ? x : least;
        }
        std::lock_guard lock(guard);
        floor = least < floor ? least : floor;
    });
    return done && spread(everyone, n, [&](int64_t a, int64_t b) {
               for (int64_t i = a; i < b; ++i) {
                   bytes x = std::bit_cast<bytes>(word[i] ^ flip);
                   word[i] = std::bit_cast<uint64_t>(x > floor ? x - floor : bytes{}) ^ flip;
               }
           });
}

void row_sorter::sort_small(int64_t* rows, int64_t n, place from) const {
    while (n > 1 && from.key < count) {
        uint64_t word[small_run];
        keys[from.key].words(rows, n, from.depth, word);
        for (int64_t i = 1; i < n; ++i) {
            uint64_t w = word[i];
            int64_t row = rows[i], to = i;
            for (; to > 0 && word[to - 1] > w; --to) word[to] = word[to - 1], rows[to] = rows[to - 1];
            word[to] = w;
            rows[to] = row;
        }
        // All but the last run of equal words are sorted by a call, the last by the loop.
        int64_t start = 0;
        for (int64_t i = 1; i < n; ++i) {
            if (word[i] == word[start]) continue;
            if (i - start > 1) sort_small(rows + start, i - start, after(from, word[start]));
            start = i;
        }
        from = after(from, word[start]);
        rows += start;
        n -= start;
    }
}

tal_err_t row_sorter::sort(int64_t* rows, int64_t n, place from, bool every, bool everyone) const {
    if (n < parallel_min) everyone = false;
    auto number_rows = [&] {
        if (every) spread(everyone, n, [&](int64_t a, int64_t b) { std::iota(rows + a, rows + b, a); });
    };
    if (n <= small_run) {
        number_rows();
        sort_small(rows, n, from);
        return TAL_OK;
    }
    // The row numbers' own array does as working memory until there are any.
    buffer<uint64_t> pack(n), more;
    if (!every) more = buffer<uint64_t>(n);
    uint64_t* spare = every ? reinterpret_cast<uint64_t*>(rows) : more.get();
    if (!pack || !spare) {
        number_rows();
        sort_by_comparing(rows, n, from);
        return TAL_OK;
    }
    const int row_bits = std::bit_width(uint64_t(n - 1)), room = 64 - row_bits;
    int used = 0; // bits of the keys in `pack`, from the top
    outcome sorted{pack.get(), ~uint64_t{0}, from};

    // One field after the other, each without the bits that tell no rows apart.
    bool at_hand = false; // `spare` has the next field's words already
    for (bool cut = false; !cut && from.key < count && used < room;) {
        const sort_key& key = keys[from.key];
        uint64_t *word = used ? spare : pack.get(), *following = !used && key.is_text() ? spare : nullptr;
        word_range range;
        uint64_t first;
        const int64_t first_row = every ? 0 : rows[0];
        key.words(&first_row, 1, from.depth, &first);
        bool done = spread(everyone, n, [&](int64_t a, int64_t b) {
            if (used && at_hand) {
            } else if (every) key.words(a, b - a, from.depth, word + a, following ? following + a : nullptr);
            else key.words(rows + a, b - a, from.depth, word + a, following ? following + a : nullptr);
            range.look_at(word + a, b - a, first);
            for (int64_t i = a; i < b && !key.one_word() && !range.goes_on; ++i) {
                if (key.goes_on(word[i], from.depth)) range.goes_on = true;
            }
        });
        if (!done) return TAL_ERR_CANCEL;
        at_hand = following && range.goes_on;
        const place next = range.goes_on ? place{from.key, from.depth + 1} : place{from.key + 1, 0};
        if (range.varying == 0) {
            from = next;
            continue;
        }
        if (!used) {
            for (int64_t i = tal_task_items; everyone && i < n; i += tal_task_items) { // the seams of the tasks
                (word[i] < word[i - 1] ? range.falls : range.rises) = true;
            }
            if (!range.falls || !range.rises) { // in order already, or strictly reversed
                number_rows();
                if (!range.rises) {
                    std::reverse(rows, rows + n);
                    std::reverse(word, word + n);
                }
                sorted.next = from;
                sorted.whole = true;
                return sort_runs(rows, n, sorted, everyone);
            }
        }
        if (key.is_text()) {
            if (!lower_bytes(word, n, key.complement(), everyone)) return TAL_ERR_CANCEL;
            range.low = ~uint64_t{0}, range.high = range.varying = 0;
            if (!spread(everyone, n, [&](int64_t a, int64_t b) { range.look_at(word + a, b - a, word[0]); }))
                return TAL_ERR_CANCEL;
        }
        uint64_t low = range.low;
        int bits = std::bit_width(range.high - low);
        const bool sparse = can_keep_bits && std::popcount(uint64_t(range.varying)) < bits;
        if (sparse) low = 0, bits = std::popcount(uint64_t(range.varying));
        const int lost = std::max(0, bits - (room - used)), shift = 64 - used - (bits - lost);
        done = spread(everyone, n, [&](int64_t a, int64_t b) {
            if (sparse) keep_bits(word + a, b - a, range.varying);
            if (!used) {
                for (int64_t i = a; i < b; ++i) pack[i] = (pack[i] - low) >> lost << shift | uint64_t(i);
            } else {
                for (int64_t i = a; i < b; ++i) pack[i] |= (spare[i] - low) >> lost << shift;
            }
        });
        if (!done) return TAL_ERR_CANCEL;
        used += bits - lost;
        cut = lost > 0;
        if (!cut) from = next;
    }
    if (!used) {
        number_rows();
        return TAL_OK; // all rows are equal
    }
    if (!everyone) radix_sort_here(pack.get(), spare, n, 64 - used, 64);
    else if (!radix_sort(pack.get(), spare, n, 64 - used, 64)) return TAL_ERR_CANCEL;

    const uint64_t row_mask = (uint64_t{1} << row_bits) - 1;
    bool done = spread(everyone, n, [&](int64_t a, int64_t b) {
        if (every) {
            for (int64_t i = a; i < b; ++i) rows[i] = int64_t(pack[i] & row_mask);
        } else {
            for (int64_t i = a; i < b; ++i) spare[i] = uint64_t(rows[pack[i] & row_mask]);
        }
    });
    if (!done) return TAL_ERR_CANCEL;
    if (!every) spread(everyone, n, [&](int64_t a, int64_t b) { memcpy(rows + a, spare + a, (b - a) * sizeof *rows); });
    if (from.key >= count) return TAL_OK;
    more = {};
    sorted.mask <<= 64 - used;
    sorted.next = from;
    return sort_runs(rows, n, sorted, everyone);
}

// Runs of rows that agree so far are sorted by what follows. Each belongs to the task in which it
// starts; long ones are left to all threads together.
tal_err_t row_sorter::sort_runs(int64_t* rows, int64_t n, const outcome& sorted, bool everyone) const {
    struct run {
        int64_t start, n;
    };
    std::vector<run> long_runs;
    std::mutex guard;
    std::atomic<tal_err_t> status = TAL_OK;
    bool done = spread(everyone, n, [&](int64_t a, int64_t b) {
        int64_t i = a;
        while (i > 0 && i < b && sorted.agree(i, i - 1)) ++i;
        for (int64_t end; i < b; i = end) {
            for (end = i + 1; end < n && sorted.agree(end, i);) ++end;
            if (end - i == 1) continue;
            place next = rest_of(sorted, i);
            if (next.key >= count) continue;
            if (everyone && end - i >= parallel_min) {
                std::lock_guard lock(guard);
                long_runs.push_back({i, end - i});
            } else if (tal_err_t problem =
                           tal_interrupted() ? TAL_ERR_CANCEL : sort(rows + i, end - i, next, false, false)) {
                status = problem;
                return;
            }
        }
    });
    if (!done) return TAL_ERR_CANCEL;
    for (const run& r : long_runs) {
        if (!status) status = sort(rows + r.start, r.n, rest_of(sorted, r.start), false, true);
    }
    return status;
}

// Without working memory: slower, in place.
void row_sorter::sort_by_comparing(int64_t* rows, int64_t n, place from) const {
    std::sort(rows, rows + n, [=, this](int64_t a, int64_t b) {
        for (place at = from; at.key < count;) {
            uint64_t x, y;
            keys[at.key].words(&a, 1, at.depth, &x);
            keys[at.key].words(&b, 1, at.depth, &y);
            if (x != y) return x < y;
            at = after(at, x);
        }
        return a < b;
    });
}

} // namespace

tal_err_t sort_rows(const sort_key* keys, int count, int64_t n, int64_t* rows) {
    return row_sorter(keys, count).sort(rows, n, {0, 0}, true, true);
}
tal_err_t sort_some_rows(const sort_key* keys, int count, int64_t n, int64_t* rows) {
    return row_sorter(keys, count).sort(rows, n, {0, 0}, false, true);
}
