// How rows are sorted: as many leading bits of the keys as fit beside a row number in one word are
// sorted by their bits. That settles nearly all of the order. Rows that still agree form a run, and
// each run is sorted the same way by the bits that follow. So a sort reads no more of the keys than
// it takes to tell the rows apart, whatever their number and types.
#include "ops/sort.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <vector>

#include "lang/function.h"
#include "ops/gather.h"
#include "ops/key_column.h"
#include "ops/radix.h"
#include "runtime/pool.h"

namespace {

// Also the size of the array in sort_small, so no longer run may be passed to it.
constexpr int64_t small_run = 24;
constexpr int64_t parallel_min = 1 << 16;

struct place { // in the sequence of words that all keys together have
    int key, depth;
};

// Without memory for its three buffers the object converts to false, and sort_in_place compares
// rows instead. `total` is -1 when the rows are a selection, so that no run is taken for the full
// sequence 0 ... n - 1.
class row_sorter {
public:
    // `every`: the rows are 0 ... n - 1.
    row_sorter(const sort_key* all, int count, int64_t n, bool every)
        : keys(all), count(count), total(every ? n : -1), words(n), packed(n), other(n) {}
    explicit operator bool() const { return words && packed && other; }

    // Sorts rows[start ... start + n - 1], which ascend and agree on everything before `from`.
    bool sort(int64_t* rows, int64_t start, int64_t n, place from, bool everyone);

private:
    // Where rows go on after agreeing in `word`. From {1, 0} that is {1, 1} if the key has more to
    // say after this word, else {2, 0}. A key equal to `count` means that nothing is left to
    // compare.
    place after(place at, uint64_t word) const {
        return keys[at.key].goes_on(word, at.depth) ? place{at.key, at.depth + 1} : place{at.key + 1, 0};
    }
    void sort_small(int64_t* rows, int64_t n, place from) const;
    // f(start, end) over 0 ... n - 1, on all threads or here.
    template <class F>
    static bool spread(bool everyone, int64_t n, F&& f) {
        if (everyone) return parallel_range(n, [&](uint32_t, int64_t start, int64_t end) { f(start, end); });
        f(0, n);
        return true;
    }

    const sort_key* keys;
    int count;
    int64_t total; // rows, when all are sorted
    buffer<uint64_t> words, packed, other; // a run uses the part that its rows have
};

// An insertion sort on one word per row. Rows move past greater words and not past equal ones, so
// rows that agree in all keys stay in ascending order.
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
        // With the words 5 5 7 9 9 the call gets the two 5s, the single 7 needs nothing, and the
        // outer loop goes on with the two 9s. Each run has its own next place, as that depends on
        // its word.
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

bool row_sorter::sort(int64_t* all, int64_t start, int64_t n, place from, bool everyone) {
    int64_t* rows = all + start;
    if (n <= small_run) {
        sort_small(rows, n, from);
        return true;
    }
    if (n < parallel_min) everyone = false;
    uint64_t *word = &words[start], *pack = &packed[start], *spare = &other[start];
    // For 1000 rows the greatest position is 999, which takes 10 bits and leaves 54 for the keys.
    const int row_bits = std::bit_width(uint64_t(n - 1)), room = 64 - row_bits;
    int used = 0;           // bits of the keys in `pack`, from the top
    bool in_order = false;  // `word` holds the rows' words in sorted order instead
    bool cut = false;       // the last field is only the upper part of its word
    struct {                // the last field, where its rows may have further words
        place at{-1, 0};
        uint64_t low = 0;
        int shift = 0;
    } open_end;

    // Adds one field per key word until the bits run out, a field had to be cut, or a key may have
    // further words. In the last case the next place differs from run to run, so no common field
    // can follow.
    while (from.key < count && used < room && !cut && open_end.at.key < 0) {
        const sort_key& key = keys[from.key];
        std::atomic<uint64_t> lowest = ~uint64_t{0}, highest = 0;
        std::atomic<bool> falls = false, rises = false;
        bool done = spread(everyone, n, [&](int64_t a, int64_t b) {
            key.words(rows + a, b - a, from.depth, word + a);
            uint64_t low = word[a], high = word[a], down = 0, up = 0;
            for (int64_t i = a + 1; i < b; ++i) {
                low = std::min(low, word[i]);
                high = std::max(high, word[i]);
                down |= word[i] < word[i - 1];
                // Equal words count as rising. So 9 9 7 both rises and falls and is sorted, since
                // reversing it would swap the two equal rows. Just a strictly falling sequence is
                // reversed below.
                up |= word[i] >= word[i - 1];
            }
            // A failed exchange loads the current value into `seen`, so the loop ends as soon as
            // another task has entered one at least as low.
            for (uint64_t seen = lowest; low < seen && !lowest.compare_exchange_weak(seen, low);) {}
            for (uint64_t seen = highest; high > seen && !highest.compare_exchange_weak(seen, high);) {}
            if (down) falls = true;
            if (up) rises = true;
        });
        if (!done) return false;
        uint64_t low = lowest, range = highest - low;
        // A word that is the same in all rows settles nothing and takes up no bits.
        if (range == 0) {
            from = after(from, low);
            continue;
        }
        if (used == 0) {
            // Each task compared neighbours within its own part, so the pairs across the borders
            // are still to be looked at.
            for (int64_t i = tal_task_items; everyone && i < n; i += tal_task_items) { // the seams of the tasks
                (word[i] < word[i - 1] ? falls : rises) = true;
            }
            in_order = !falls || !rises;
            if (!rises) {
                std::reverse(rows, rows + n);
                std::reverse(word, word + n);
            }
            // Leaves with `used` at 0 and `from` unchanged: ties are then read from `word`, which
            // is why it was reversed along with the rows.
            if (in_order) break;
        }
        // Say 1000 rows leave room for 54 bits. A first range of 255 takes 8 bits at shift 56. If
        // the next needs 50, only 46 are free, so `lost` is 4 and the shift 10, just above the row
        // positions.
        int bits = std::bit_width(range), lost = std::max(0, bits - (room - used));
        int shift = 64 - used - (bits - lost);
        spread(everyone, n, [&](int64_t a, int64_t b) {
            if (used == 0) {
                for (int64_t i = a; i < b; ++i) pack[i] = (word[i] - low) >> lost << shift | uint64_t(i);
            } else {
                for (int64_t i = a; i < b; ++i) pack[i] |= (word[i] - low) >> lost << shift;
            }
        });
        used += bits - lost;
        cut = lost > 0;
        // `from` stays at this word, so rows that tie on its upper part read it again in full.
        if (cut) break;
        if (!key.one_word()) open_end = {from, low, shift};
        else from = {from.key + 1, 0};
    }
    // The keys ran out without a difference, and the rows ascend already.
    if (!used && !in_order) return true; // all rows are equal

    if (!in_order) {
        // Sorts by the bits of the fields alone. Rows that tie have to keep their order here, as
        // nothing later restores it.
        if (!everyone) radix_sort_here(pack, spare, n, 64 - used, 64);
        else if (!radix_sort(pack, spare, n, 64 - used, 64)) return false;
        uint64_t row_mask = (uint64_t{1} << row_bits) - 1;
        // `pack` holds positions in the run, not row numbers. In the first call the two are the
        // same; otherwise they are looked up in `rows`, and the result goes through `spare` so
        // that no entry is overwritten before it is read. A run of ties is shorter than n, since
        // the lowest and highest words got different fields, so this cannot hold again further
        // down.
        bool whole = n == total; // the first call: row i was i
        bool done = spread(everyone, n, [&](int64_t a, int64_t b) {
            if (whole) {
                for (int64_t i = a; i < b; ++i) rows[i] = int64_t(pack[i] & row_mask);
            } else {
                for (int64_t i = a; i < b; ++i) spare[i] = uint64_t(rows[pack[i] & row_mask]);
            }
        });
        if (!done) return false;
        if (!whole) spread(everyone, n, [&](int64_t a, int64_t b) { memcpy(rows + a, spare + a, (b - a) * sizeof *rows); });
        // All keys went into the fields in full, so rows that still tie are equal.
        if (from.key >= count) return true;
    }

    // Runs of rows that agree so far are sorted by what follows.
    const uint64_t* sorted = in_order ? word : pack;
    const uint64_t tie_mask = in_order ? ~uint64_t{0} : ~uint64_t{0} << (64 - used);
    auto next_place = [&](uint64_t w) {
        if (in_order) return after(from, w);
        if (open_end.at.key < 0) return from;
        int bits = 64 - open_end.shift;
        uint64_t field = w << (64 - bits - open_end.shift) >> (64 - bits);
        return after(open_end.at, field + open_end.low);
    };
    if (!everyone) {
        for (int64_t i = 0, end; i < n; i = end) {
            for (end = i + 1; end < n && !((sorted[end] ^ sorted[i]) & tie_mask);) ++end;
            if (end - i == 1) continue;
            place next = next_place(sorted[i]);
            // The result can be ignored: with `everyone` false there is no step that reports a
            // failure.
            if (next.key < count) sort(all, start + i, end - i, next, false);
        }
        return true;
    }
    // Sorting a run overwrites its working memory, so where the runs start is written down before.
    auto starts = buffer<uint64_t>::zeroed(n / 64 + 1);
    if (!starts) return false;
    bool done = parallel_range(n, [&](uint32_t, int64_t a, int64_t b) {
        for (int64_t i = a; i < b; ++i) {
            bool differs = i == 0 || ((sorted[i] ^ sorted[i - 1]) & tie_mask);
            // One bit per row, or'ed in without atomics, so two tasks must not share a word: their
            // parts have to begin at multiples of 64.
            starts[i / 64] |= uint64_t{differs} << (i % 64);
        }
    });
    if (!done) return false;
    auto next_start = [&](int64_t i) {
        for (int64_t w = i / 64; w <= n / 64; ++w) {
            uint64_t bits = starts[w] & (w == i / 64 ? ~uint64_t{0} << (i % 64) : ~uint64_t{0});
            if (bits) return w * 64 + std::countr_zero(bits);
        }
        return n;
    };
    struct run {
        int64_t start, n;
        place from;
    };
    std::vector<run> long_runs; // these are left to all threads together
    std::mutex guard;
    done = parallel_range(n, [&](uint32_t, int64_t a, int64_t b) {
        // A task takes the runs that start in its part, even if they end beyond it, so each run is
        // sorted by one task.
        for (int64_t i = next_start(a), end; i < b && !tal_interrupted(); i = end) {
            end = i + 1 < n ? next_start(i + 1) : n;
            if (end - i == 1) continue;
            place next = next_place(sorted[i]);
            if (next.key >= count) continue;
            if (end - i < parallel_min) {
                sort(all, start + i, end - i, next, false);
            } else {
                std::lock_guard lock(guard);
                long_runs.push_back({start + i, end - i, next});
            }
        }
    });
    if (!done || tal_interrupted()) return false;
    // Done after the parallel pass has ended, one run after another, each with all threads at its
    // service.
    for (const run& r : long_runs) {
        if (!sort(all, r.start, r.n, r.from, true)) return false;
    }
    return true;
}

// Without working memory: slower, in place.
void sort_by_comparing(const sort_key* keys, int count, int64_t n, int64_t* rows) {
    std::sort(rows, rows + n, [=](int64_t a, int64_t b) {
        for (int k = 0; k < count; ++k) {
            for (int depth = 0;; ++depth) {
                uint64_t x, y;
                keys[k].words(&a, 1, depth, &x);
                keys[k].words(&b, 1, depth, &y);
                if (x != y) return x < y;
                if (!keys[k].goes_on(x, depth)) break;
            }
        }
        // std::sort may reorder equals, so the row number decides and gives the same order as
        // row_sorter.
        return a < b;
    });
}

ref failure(tal_err_t status) {
    return status == TAL_ERR_OOM ? tal_oom() : tal_error(tal_err_code_str(status), nullptr);
}

bool is_sortable(const tal_t* x) { return tal_is_vector(x); }

ref grade(tal_t* x, uint8_t descending, const char* name) {
    if (tal_is_error(x)) return share(x);
    if (!is_sortable(x)) return tal_error("type", "%s expects a vector", name);
    return tal_sort_indices(&x, &descending, nullptr, 1, x->len);
}

} // namespace

static tal_err_t sort_in_place(const sort_key* keys, int count, int64_t n, int64_t* rows, bool every) {
    if (n <= 1) return TAL_OK;
    row_sorter sorter(keys, count, n, every);
    if (!sorter) {
        sort_by_comparing(keys, count, n, rows);
        return TAL_OK;
    }
    return sorter.sort(rows, 0, n, {0, 0}, true) ? TAL_OK : TAL_ERR_CANCEL;
}

tal_err_t sort_rows(const sort_key* keys, int count, int64_t n, int64_t* rows) {
    for (int64_t i = 0; i < n; ++i) rows[i] = i;
    return sort_in_place(keys, count, n, rows, true);
}
// The caller's rows must ascend, as equal rows are left in the order in which they came.
tal_err_t sort_some_rows(const sort_key* keys, int count, int64_t n, int64_t* rows) {
    return sort_in_place(keys, count, n, rows, false);
}

ref tal_sort_indices(tal_t* const* columns, const uint8_t* descending, const uint8_t* nulls_first, int count, int64_t rows) {
    if (count > key_limit) return tal_error("nyi", nullptr);
    ref answer = tal_vec_of_len(TAL_I64, count < 1 || rows < 1 ? 0 : rows);
    if (answer.failed() || answer->len == 0) return answer;
    sort_key keys[key_limit];
    tal_err_t status = sort_key::open_all(keys, columns, descending, nulls_first, count);
    if (!status) status = sort_rows(keys, count, rows, tal_data<int64_t>(answer));
    if (status) return failure(status);
    return answer;
}

ref tal_sort(tal_t* const* columns, const uint8_t* descending, const uint8_t* nulls_first, int count, int64_t rows) {
    if (count == 1 && rows > 0) {
        sort_key key;
        if (tal_err_t status = sort_key::open_all(&key, columns, descending, nulls_first, 1)) return failure(status);
        buffer<uint64_t> words, other;
        if (key.can_decode()) {
            words = buffer<uint64_t>(rows);
            other = buffer<uint64_t>(rows);
        }
        // Equal words decode to equal items, so their order among each other does not matter. The
        // sort covers as many low bits as an item has, 32 for a width of 4. Without memory for the
        // words, the way by row numbers below is taken.
        if (words && other) { // the words say all that there is: no row numbers
            ref answer = tal_vec_like(columns[0], rows);
            if (answer.failed()) return answer;
            bool done = parallel_range(rows, [&](uint32_t, int64_t a, int64_t b) { key.words(a, b - a, 0, &words[a]); });
            done = done && radix_sort(words.get(), other.get(), rows, 0, int(tal_width(columns[0]) * 8));
            done = done && parallel_range(rows, [&](uint32_t, int64_t a, int64_t b) {
                key.decode(&words[a], b - a, tal_data<char>(answer) + a * tal_width(columns[0]));
            });
            if (!done) return failure(TAL_ERR_CANCEL);
            if (tal_may_have_nulls(columns[0])) tal_vec_mark_nulls(answer);
            return answer;
        }
    }
    ref order = tal_sort_indices(columns, descending, nulls_first, count, rows);
    if (order.failed()) return order;
    return gather(columns[0], tal_data<int64_t>(order), order->len);
}

static ref ordered(tal_t* x, const char* name, ref (*sort)(tal_t*)) {
    // An atom's negative type becomes a large number as uint8_t, for instance 251 for -5, so atoms
    // come back as they are instead of failing.
    if (tal_is_error(x) || uint8_t(x->type) > TAL_DICT) return share(x);
    if (!is_sortable(x)) return tal_error("type", "%s expects a vector", name);
    return x->len > 1 ? sort(x) : share(x);
}
ref tal_asc_fn(tal_t* x) { return ordered(x, "asc", asc_vec_eager); }
ref tal_desc_fn(tal_t* x) { return ordered(x, "desc", desc_vec_eager); }
ref tal_iasc_fn(tal_t* x) { return grade(x, 0, "iasc"); }
ref tal_idesc_fn(tal_t* x) { return grade(x, 1, "idesc"); }

ref tal_rank_fn(tal_t* x) {
    ref order = grade(x, 0, "rank");
    if (order.failed()) return order;
    ref answer = tal_vec_of_len(TAL_I64, order->len);
    if (answer.failed()) return answer;
    // Turns the order around: 20 30 10 has the order 2 0 1, which gives the ranks 1 2 0. Equal
    // items get different ranks, the earlier row the lower one.
    for (int64_t i = 0; i < order->len; ++i) tal_data<int64_t>(answer)[tal_data<int64_t>(order)[i]] = i;
    return answer;
}

ref tal_xrank_fn(tal_t* n, tal_t* x) {
    int64_t buckets = 0;
    bool number = tal_is_atom(n) && with_type(n->type, [&]<class T>(type_tag<T>) {
        if constexpr (compares_as_number<T>) {
            auto value = atom_item<T>(n);
            // A fraction is cut off, so 2.7 gives 2. NaN fails both comparisons and becomes 0,
            // like anything below 1 or too large for int64_t; 0 buckets lead to an empty answer.
            if constexpr (T::is_float) buckets = value >= 1 && value < 0x1p63 ? int64_t(value) : 0;
            else buckets = int64_t(value);
        }
        return compares_as_number<T>;
    });
    if (!number) return tal_error("type", "xrank: first arg must be integer");
    if (!is_sortable(x)) return tal_error("type", "xrank: second arg must be a vector");
    if (buckets <= 0 || x->len == 0) return tal_vec_new(TAL_I64, 0);
    ref order = tal_iasc_fn(x);
    if (order.failed()) return order;
    ref answer = tal_vec_of_len(TAL_I64, x->len);
    if (answer.failed()) return answer;
    for (int64_t i = 0; i < x->len; ++i) {
        __extension__ using wide = __int128;
        // The product may exceed 64 bits, hence the wide type. For 10 items and 4 buckets, the
        // sorted positions 0 to 2 go to bucket 0, 3 and 4 to 1, 5 to 7 to 2, and 8 and 9 to 3.
        // With more buckets than items some numbers are left out.
        tal_data<int64_t>(answer)[tal_data<int64_t>(order)[i]] = int64_t(wide(i) * buckets / x->len);
    }
    return answer;
}

// Has no checks of its own: `x` must be a vector, which tal_asc_fn makes sure of.
ref asc_vec_eager(tal_t* x) {
    uint8_t descending = 0;
    return tal_sort(&x, &descending, nullptr, 1, x->len);
}
ref desc_vec_eager(tal_t* x) {
    uint8_t descending = 1;
    return tal_sort(&x, &descending, nullptr, 1, x->len);
}
