// Each chunk of the rows keeps the first of every group that it has met, in their order. As rows ascend, an item only has
// to be looked at where it stands before the last one that is kept; those of all chunks are joined in the same way.
#include "ops/groups/leading_rows.h"

#include <algorithm>

#include "ops/order/sort_key.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"

namespace {

struct entry {
    uint64_t word; // of the sort key
    int64_t row;   // -1: none yet
};

// Behind those that are equal.
void enter(entry* kept, int64_t count, entry mine) {
    int64_t at = count - 1;
    for (; at > 0 && (kept[at - 1].row < 0 || kept[at - 1].word > mine.word); --at) kept[at] = kept[at - 1];
    kept[at] = mine;
}
bool belongs(const entry& last, uint64_t word) { return word < last.word || last.row < 0; }

} // namespace

tal_err_t leading_rows::find(tal_t* column, const row_groups& groups, buffer<int64_t>* rows) const {
    sort_key key;
    if (tal_err_t status = key.open(column, descending, nulls_first)) return status;
    if (!key.one_word()) return TAL_ERR_TYPE;
    const int64_t n = column->len, places = groups.count * count;
    const int64_t chunks = std::clamp<int64_t>(n / (4 * places + 1), 1, tal_pool_threads());
    const int64_t chunk = (n + chunks - 1) / chunks;
    buffer<entry> kept(chunks * places);
    *rows = buffer<int64_t>(places);
    if (!kept || !*rows) return TAL_ERR_OOM;
    const uint32_t* group = groups.numbers();
    const bool done = parallel_each(chunks, [&](uint32_t, int64_t c) {
        constexpr int64_t block = 1024;
        entry* const mine = &kept[c * places];
        std::fill_n(mine, places, entry{~uint64_t{0}, -1});
        uint64_t word[block];
        const int64_t end = std::min(n, (c + 1) * chunk);
        for (int64_t at = c * chunk; at < end && !tal_interrupted(); at += block) {
            const int64_t some = std::min(block, end - at);
            key.words(at, some, 0, word);
            for (int64_t i = 0; i < some; ++i) {
                entry* const first = mine + group[at + i] * count;
                if (belongs(first[count - 1], word[i])) enter(first, count, {word[i], at + i});
            }
        }
    });
    if (!done || tal_interrupted()) return TAL_ERR_CANCEL;
    for (int64_t c = 1; c < chunks; ++c) {
        for (int64_t g = 0; g < groups.count; ++g) {
            entry* const first = &kept[g * count];
            for (const entry* e = &kept[c * places + g * count]; e < &kept[c * places + (g + 1) * count]; ++e) {
                if (e->row >= 0 && belongs(first[count - 1], e->word)) enter(first, count, *e);
            }
        }
    }
    for (int64_t i = 0; i < places; ++i) (*rows)[i] = kept[i].row;
    return TAL_OK;
}
