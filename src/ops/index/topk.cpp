// Rows run past a limit, the word that the k-th best row has so far; what is beyond it is never looked at again. Where a
// zone index tells the best word of each stretch, the best stretches come first, and most others are out by then. The few
// rows that remain are sorted as usual.
#include "ops/index/topk.h"

#include <algorithm>
#include <atomic>
#include <numeric>
#include <vector>

#include "mem/extremes.h"
#include "ops/index/index.h"
#include "ops/items/lanes.h"
#include "ops/keys/key_column.h"
#include "ops/order/sort.h"
#include "runtime/pool.h"

namespace {

struct candidate {
    uint64_t word; // the leading word of the row's first key
    int64_t row;
    bool operator<(const candidate& other) const { return word != other.word ? word < other.word : row < other.row; }
};

FOR_EACH_PROCESSOR bool any_within(const uint64_t* word, int64_t n, uint64_t most) {
    uint64_t found = 0;
    for (int64_t i = 0; i < n; ++i) found |= uint64_t(word[i] <= most);
    return found;
}

class first_rows {
public:
    first_rows(const sort_key& k, bool only_key, int64_t n)
        : key(k), decided(only_key && k.one_word()), wanted(size_t(n)), found(tal_pool_threads()) {}

    // Whether a row from `start` on can be among the first when its word is `word`.
    bool admits(uint32_t worker, int64_t start, uint64_t word) const { return word <= most(worker, start); }
    bool admits_any(uint32_t worker, int64_t start, int64_t n) const {
        const uint64_t within = most(worker, start);
        if (within == ~uint64_t{0}) return true;
        uint64_t word[block_rows];
        key.words(start, n, 0, word);
        return any_within(word, n, within);
    }
    void look(uint32_t worker, const row_block& b) {
        uint64_t word[block_rows];
        if (b.rows) key.words(b.rows, b.n, 0, word);
        else key.words(b.start, b.n, 0, word);
        const uint64_t within = most(worker, b.start); // of a list its place there, which no row number is below
        if (!any_within(word, b.n, within)) return;
        own_rows& own = found[worker];
        for (int64_t i = 0; i < b.n; ++i) {
            if (word[i] <= within) own.best.push_back({word[i], b.rows ? b.rows[i] : b.start + i});
        }
        if (own.best.size() <= own.room) return;
        if (cut(own.best)) {
            own.last = own.best[wanted - 1];
            keep_least(limit, own.last.word);
        }
        own.room = 2 * own.best.size() + 1024;
    }

    // The row numbers in ascending order: the first ones, and with later keys to come all that tie with the last of them.
    ref numbers() {
        std::vector<candidate> best;
        for (const own_rows& own : found) best.insert(best.end(), own.best.begin(), own.best.end());
        cut(best);
        ref rows = tal_vec_of_len(TAL_I64, int64_t(best.size()));
        if (rows.failed()) return rows;
        std::ranges::transform(best, tal_data<int64_t>(rows), &candidate::row);
        std::sort(tal_data<int64_t>(rows), tal_data<int64_t>(rows) + best.size());
        return rows;
    }

private:
    struct own_rows { // of one thread
        std::vector<candidate> best;
        size_t room = 0;                            // when it has more, what is beyond the k-th is dropped
        candidate last = {~uint64_t{0}, INT64_MAX}; // the k-th
    };

    // Equal rows keep their order, so those behind the k-th are out as well, unless other keys decide.
    uint64_t most(uint32_t worker, int64_t start) const {
        const uint64_t all = limit.load(std::memory_order_relaxed);
        const candidate& last = found[worker].last;
        return decided && all == last.word && last.word && start > last.row ? all - 1 : all;
    }
    bool cut(std::vector<candidate>& best) const { // false where there are no more than wanted
        if (best.size() <= wanted) return false;
        const auto last = best.begin() + int64_t(wanted) - 1;
        std::nth_element(best.begin(), last, best.end());
        const auto ties = [word = last->word](const candidate& c) { return c.word == word; };
        best.erase(decided ? last + 1 : std::partition(last + 1, best.end(), ties), best.end());
        return true;
    }

    const sort_key& key;
    const bool decided; // by the first word
    const size_t wanted;
    std::vector<own_rows> found;
    std::atomic<uint64_t> limit = ~uint64_t{0}; // of all threads together: a row beyond it is out
};

// Stretches of a column from the best one on, and the best word in each: known of sorted columns and of those with a zone
// index.
struct best_stretches {
    std::vector<uint64_t> word;
    std::vector<int64_t> order;
    int log2 = 0;

    explicit operator bool() const { return !word.empty(); }

    best_stretches(const sort_key& key, const tal_t* column, bool descending, bool nulls_first, int64_t k) {
        const zones known = index_zones(column);
        log2 = known.count ? known.log2 : std::countr_zero(uint64_t(tal_task_items));
        const int64_t count = (column->len + (int64_t{1} << log2) - 1) >> log2;
        if (count < 16 * k) return;
        if (known.count) {
            sort_key best;
            if (best.open(const_cast<tal_t*>(descending ? known.greatest : known.least), descending, nulls_first))
                return;
            word.resize(size_t(count));
            for (int64_t z = 0; z < count; z += block_rows)
                best.words(z, std::min(block_rows, count - z), 0, &word[size_t(z)]);
            for (int64_t z = 0; nulls_first && z < count; ++z) {
                if (known.nulls[z]) word[size_t(z)] = 0;
            }
        } else if ((column->attrs & TAL_ATTR_SORTED) && nulls_first != descending) {
            std::vector<int64_t> best(static_cast<size_t>(count));
            for (int64_t z = 0; z < count; ++z)
                best[size_t(z)] = descending ? std::min(column->len, (z + 1) << log2) - 1 : z << log2;
            word.resize(size_t(count));
            for (int64_t z = 0; z < count; z += block_rows)
                key.words(&best[size_t(z)], std::min(block_rows, count - z), 0, &word[size_t(z)]);
        } else {
            return;
        }
        order.resize(word.size());
        std::iota(order.begin(), order.end(), 0);
        std::ranges::stable_sort(order, {}, [&](int64_t z) { return word[size_t(z)]; });
    }
};

// Goes through the rows start ... end - 1 of a column, which f(worker, from, to) looks at in parallel. False when it was
// interrupted.
template <class F>
bool each_stretch(const first_rows& first, const best_stretches& best, int64_t start, int64_t end, F&& f) {
    if (!best) {
        return parallel_range(end - start,
                              [&](uint32_t worker, int64_t from, int64_t to) { f(worker, start + from, start + to); });
    }
    const auto is_out = [&](uint32_t worker, int64_t z) {
        return !first.admits(worker, z << best.log2, best.word[size_t(z)]);
    };
    const auto count = int64_t(best.order.size());
    for (int64_t done = 0, some = tal_pool_threads(); done < count; done += some, some *= 2) {
        const int64_t* next = &best.order[size_t(done)];
        if (is_out(0, *next)) return true; // and so are all that follow
        some = std::min(some, count - done);
        const bool ran = parallel_each(some, [&](uint32_t worker, int64_t i) {
            if (is_out(worker, next[i])) return;
            const int64_t from = std::max(start, next[i] << best.log2), to = std::min(end, (next[i] + 1) << best.log2);
            if (from < to) f(worker, from, to);
        });
        if (!ran) return false;
    }
    return true;
}

// All rows, or those of a bitmap.
bool look_through(first_rows& first, const best_stretches& best, const row_set& rows) {
    // Where many rows are asked for, a block without any row as good needs no look at which ones those are.
    const bool dense = !rows.is_all() && rows.count() > rows.extent() / 4;
    return each_stretch(first, best, 0, rows.extent(), [&](uint32_t worker, int64_t from, int64_t to) {
        int64_t scratch[block_rows];
        for (int64_t at = from; at < to; at += block_rows) {
            if (!dense || first.admits_any(worker, at, std::min(block_rows, to - at)))
                first.look(worker, rows.block(at, to, scratch));
        }
    });
}

best_stretches stretches_of(const sort_key& key, tal_t* column, const uint8_t* descending, const uint8_t* nulls_first,
                            int64_t k) {
    if (column->len >= 16 * k * tal_task_items) index_on_first(column);
    const bool down = descending && descending[0];
    return best_stretches(key, column, down, nulls_first ? nulls_first[0] : !down, k);
}

ref in_order(const sort_key* keys, int count, ref rows, int64_t k) {
    if (rows.failed()) return rows;
    rows = tal_cow(std::move(rows));
    if (rows.failed()) return rows;
    if (tal_err_t status = sort_some_rows(keys, count, rows->len, tal_data<int64_t>(rows))) return failure(status);
    return k >= rows->len ? std::move(rows) : tal_vec_slice(rows, 0, k);
}

} // namespace

ref topk_indices(tal_t* const* columns, const uint8_t* descending, const uint8_t* nulls_first, int count, int64_t rows,
                 int64_t k) {
    return topk_rows(columns, descending, nulls_first, count, row_set::all(rows), k);
}

ref last_indices(tal_t* const* columns, const uint8_t* descending, int count, int64_t rows, int64_t k) {
    k = std::min(k, rows);
    if (k > rows / 8 || count < 1 || count > key_limit) {
        const ref all = sort_indices(columns, descending, nullptr, count, rows);
        return all.failed() ? all.share() : tal_vec_slice(all, rows - k, k);
    }
    uint8_t other_way[key_limit];
    std::transform(descending, descending + count, other_way, [](uint8_t down) { return !down; });
    sort_key keys[key_limit], from_end[1];
    tal_err_t status = sort_key::open_all(keys, columns, descending, nullptr, count);
    if (!status) status = sort_key::open_all(from_end, columns, other_way, nullptr, 1);
    if (status) return failure(status);
    first_rows last(from_end[0], false, k); // and all that tie with one of them: of those the last rows count
    if (!look_through(last, stretches_of(from_end[0], columns[0], other_way, nullptr, k), row_set::all(rows)))
        return tal_error("cancel", nullptr);
    const ref some = in_order(keys, count, last.numbers(), rows);
    return some.failed() ? some.share() : tal_vec_slice(some, some->len - k, k);
}

ref topk_rows(tal_t* const* columns, const uint8_t* descending, const uint8_t* nulls_first, int count,
              const row_set& rows, int64_t k) {
    if (k <= 0) return tal_vec_new(TAL_I64, 0);
    const int64_t total = rows.count();
    const bool few = k <= total / 8 && count >= 1 && count <= key_limit;
    if (!few && rows.is_all()) {
        ref all = sort_indices(columns, descending, nulls_first, count, total);
        return all.failed() || k >= total ? std::move(all) : tal_vec_slice(all, 0, k);
    }
    if (count < 1 || count > key_limit) return tal_error("limit", nullptr);
    sort_key keys[key_limit];
    if (tal_err_t status = sort_key::open_all(keys, columns, descending, nulls_first, count)) return failure(status);
    if (!few) return in_order(keys, count, rows.numbers(), k);

    first_rows first(keys[0], count == 1, k);
    const bool done =
        rows.is_all() || rows.bitmap()
            ? look_through(first, stretches_of(keys[0], columns[0], descending, nulls_first, k), rows)
            : rows.each_block([&](uint32_t worker, int64_t, const row_block& b) { first.look(worker, b); });
    return done ? in_order(keys, count, first.numbers(), k) : tal_error("cancel", nullptr);
}

ref topk_rows(tal_t* const* columns, const uint8_t* descending, const uint8_t* nulls_first, int count, row_scan& scan,
              int64_t k) {
    if (k <= 0) return tal_vec_new(TAL_I64, 0);
    if (count < 1 || count > key_limit) return tal_error("limit", nullptr);
    sort_key keys[key_limit];
    if (tal_err_t status = sort_key::open_all(keys, columns, descending, nulls_first, count)) return failure(status);
    first_rows first(keys[0], count == 1, k);
    const best_stretches best = stretches_of(keys[0], columns[0], descending, nulls_first, k);
    std::atomic<bool> failed = false;
    const bool done =
        each_stretch(first, best, scan.first(), scan.end(), [&](uint32_t worker, int64_t from, int64_t to) {
            int64_t scratch[block_rows];
            for (int64_t at = from; at < to && !failed.load(std::memory_order_relaxed); at += block_rows) {
                const int64_t n = std::min(block_rows, to - at);
                if (!first.admits_any(worker, at, n)) continue;
                const uint64_t* marks = scan.test(worker, at, n);
                if (marks) first.look(worker, marked_rows(marks, at, n, scratch));
                else failed = true;
            }
        });
    if (failed) {
        row_set rest;
        failure problem = scan.finish(&rest); // tells why
        return problem ? ref(std::move(problem)) : tal_oom();
    }
    return done ? in_order(keys, count, first.numbers(), k) : tal_error("cancel", nullptr);
}
