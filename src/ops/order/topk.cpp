// The first k rows of a sort. Rows run past a limit, the word that the k-th best row has so far; what is
// beyond it is never looked at again. The few that remain are sorted as usual.
#include <algorithm>
#include <mutex>
#include <vector>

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

} // namespace

ref tal_topk_indices(tal_t* const* columns, const uint8_t* descending, const uint8_t* nulls_first, int count,
                     int64_t rows, int64_t k) {
    if (k >= rows || k > rows / 8 || count < 1 || count > key_limit) {
        ref all = tal_sort_indices(columns, descending, nulls_first, count, rows);
        return all.failed() || k >= all->len ? std::move(all) : tal_vec_slice(all, 0, std::max<int64_t>(k, 0));
    }
    if (k <= 0) return tal_vec_new(TAL_I64, 0);
    sort_key keys[key_limit];
    tal_err_t status = sort_key::open_all(keys, columns, descending, nulls_first, count);
    if (status) return failure(status);

    const bool decided = count == 1 && keys[0].one_word();
    std::vector<candidate> best;
    std::mutex guard;
    std::atomic<uint64_t> limit = ~uint64_t{0}; // of all threads together: a row beyond it is out
    bool done = parallel_range(rows, [&](uint32_t, int64_t start, int64_t end) {
        constexpr int64_t block = 1024;
        uint64_t word[block];
        std::vector<candidate> own;
        for (int64_t at = start; at < end; at += block) {
            int64_t n = std::min(block, end - at);
            keys[0].words(at, n, 0, word);
            uint64_t most = limit;
            for (int64_t i = 0; i < n; ++i) {
                if (word[i] <= most) own.push_back({word[i], at + i});
            }
        }
        uint64_t mine = cut(own, size_t(k), decided);
        for (uint64_t seen = limit; mine < seen && !limit.compare_exchange_weak(seen, mine);) {
        }
        std::lock_guard lock(guard);
        best.insert(best.end(), own.begin(), own.end());
        if (best.size() > size_t(2 * k + 4096)) cut(best, size_t(k), decided);
    });
    if (!done) return tal_error("cancel", nullptr);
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
