// The first k rows of a sort. Rows run past a limit, the word that the k-th best row has so far; what is
// beyond it is never looked at again. The few that remain are sorted as usual.
#include <algorithm>
#include <atomic>
#include <vector>

#include "mem/extremes.h"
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

// Keeps the k best, and with later keys to come also what ties with the last of them.
uint64_t cut(std::vector<candidate>& best, size_t k, bool decided) {
    if (best.size() <= k) return ~uint64_t{0};
    std::nth_element(best.begin(), best.begin() + (k - 1), best.end());
    uint64_t limit = best[k - 1].word;
    auto keep = decided
                    ? best.begin() + k
                    : std::partition(best.begin() + k, best.end(), [=](const candidate& c) { return c.word == limit; });
    best.erase(keep, best.end());
    return limit;
}

FOR_EACH_PROCESSOR bool any_within(const uint64_t* word, int64_t n, uint64_t most) {
    uint64_t found = 0;
    for (int64_t i = 0; i < n; ++i) found |= uint64_t(word[i] <= most);
    return found;
}

ref first_rows(ref rows, int64_t k) {
    return rows.failed() || k >= rows->len ? std::move(rows) : tal_vec_slice(rows, 0, std::max<int64_t>(k, 0));
}

} // namespace

ref tal_topk_indices(tal_t* const* columns, const uint8_t* descending, const uint8_t* nulls_first, int count,
                     int64_t rows, int64_t k) {
    return tal_topk_rows(columns, descending, nulls_first, count, row_set::all(rows), k);
}

ref tal_topk_rows(tal_t* const* columns, const uint8_t* descending, const uint8_t* nulls_first, int count,
                  const row_set& rows, int64_t k) {
    if (k <= 0) return tal_vec_new(TAL_I64, 0);
    const int64_t total = rows.count();
    const bool few = k <= total / 8 && count >= 1 && count <= key_limit;
    if (!few && rows.is_all()) return first_rows(tal_sort_indices(columns, descending, nulls_first, count, total), k);
    if (count < 1 || count > key_limit) return tal_error("limit", nullptr);
    sort_key keys[key_limit];
    tal_err_t status = sort_key::open_all(keys, columns, descending, nulls_first, count);
    if (status) return failure(status);
    if (!few) {
        ref all = tal_cow(rows.numbers());
        if (!all.failed()) status = sort_some_rows(keys, count, all->len, tal_data<int64_t>(all));
        return status ? ref(failure(status)) : first_rows(std::move(all), k);
    }

    const bool decided = count == 1 && keys[0].one_word();
    struct own_rows {
        std::vector<candidate> best;
        size_t room = 0; // when it has more, what is beyond the k-th is dropped
    };
    std::vector<own_rows> found(tal_pool_threads());
    std::atomic<uint64_t> limit = ~uint64_t{0}; // of all threads together: a row beyond it is out
    const auto look = [&](uint32_t worker, int64_t, const row_block& b) {
        uint64_t word[block_rows];
        if (b.rows) keys[0].words(b.rows, b.n, 0, word);
        else keys[0].words(b.start, b.n, 0, word);
        const uint64_t most = limit.load(std::memory_order_relaxed);
        if (!any_within(word, b.n, most)) return;
        auto& [own, room] = found[worker];
        for (int64_t i = 0; i < b.n; ++i) {
            if (word[i] <= most) own.push_back({word[i], b.rows ? b.rows[i] : b.start + i});
        }
        if (own.size() <= room) return;
        const uint64_t mine = cut(own, size_t(k), decided);
        room = 2 * own.size() + 1024;
        keep_least(limit, mine);
    };
    // Where many rows are asked for, a stretch without any row as good needs no look at which ones those are.
    const bool dense = rows.bitmap() && total > rows.extent() / 4;
    const bool done = !dense ? rows.each_block(look)
                             : parallel_range(rows.extent(), [&](uint32_t worker, int64_t start, int64_t end) {
                                   int64_t scratch[block_rows];
                                   uint64_t word[block_rows];
                                   for (int64_t at = start; at < end; at += block_rows) {
                                       const int64_t n = std::min(block_rows, end - at);
                                       keys[0].words(at, n, 0, word);
                                       if (any_within(word, n, limit.load(std::memory_order_relaxed)))
                                           look(worker, 0, rows.block(at, end, scratch));
                                   }
                               });
    if (!done) return tal_error("cancel", nullptr);
    std::vector<candidate> best;
    for (const auto& own : found) best.insert(best.end(), own.best.begin(), own.best.end());
    cut(best, size_t(k), decided);
    std::sort(best.begin(), best.end(), [](const candidate& a, const candidate& b) { return a.row < b.row; });
    ref answer = tal_vec_of_len(TAL_I64, int64_t(best.size()));
    if (answer.failed()) return answer;
    for (size_t i = 0; i < best.size(); ++i) tal_data<int64_t>(answer)[i] = best[i].row;
    status = sort_some_rows(keys, count, answer->len, tal_data<int64_t>(answer));
    if (status) return failure(status);
    answer->len = k;
    return answer;
}
