// Each chunk of the rows keeps the first of every group that it has met, in their order. As rows ascend, an item only has
// to be looked at where it stands before the last one that is kept; those of all chunks are joined in the same way.
#include "ops/groups/leading_rows.h"

#include <algorithm>

#include "ops/groups/by_values.h"
#include "ops/groups/group.h"
#include "ops/order/sort_key.h"
#include "ops/rows/gather.h"
#include "ops/rows/texts.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"

namespace {

// An entry without a row stands behind every entry that has one, whatever its word.
struct entry {
    uint64_t word; // of the sort key
    int64_t row;   // -1: none yet
};

// The order of rows by their words; texts that agree in those are compared.
class row_order {
public:
    row_order(const sort_key& key, tal_t* column, bool descending)
        : key(key), all(column), descending(descending), text(key.is_text()) {}

    // The first argument must have a row; only the second may be an empty place. Words are
    // compared without regard to `descending`, so they must already be in the wanted direction,
    // and only the comparison of whole texts is turned here.
    bool before(const entry& a, const entry& b) const {
        if (b.row < 0 || a.word != b.word) return b.row < 0 || a.word < b.word;
        return text && key.goes_on(a.word, 0) && (descending ? all[b.row] < all[a.row] : all[a.row] < all[b.row]);
    }
    // Behind those that are equal.
    void enter(entry* kept, int64_t count, const entry& mine) const {
        if (!before(mine, kept[count - 1])) return;
        int64_t at = count - 1;
        for (; at > 0 && before(mine, kept[at - 1]); --at) kept[at] = kept[at - 1];
        kept[at] = mine;
    }

private:
    const sort_key& key;
    const texts all;
    const bool descending, text;
};

} // namespace

tal_err_t leading_rows::find(tal_t* column, const row_groups& groups, buffer<int64_t>* rows) const {
    sort_key key;
    if (tal_err_t status = key.open(column, descending, nulls_first)) return status;
    // An entry has room for one word, and only texts can be compared further by their items.
    if (!key.one_word() && !key.is_text()) return TAL_ERR_TYPE;
    const row_order order(key, column, descending);
    const int64_t n = column->len, places = groups.count * count;
    // One more chunk for about every four rows per place, so all the places together stay near a
    // quarter of the rows: 1,000,000 rows and 10,000 places allow 24 chunks, if there are as many
    // threads.
    const int64_t chunks = std::clamp<int64_t>(n / (4 * places + 1), 1, tal_pool_threads());
    const int64_t chunk = (n + chunks - 1) / chunks;
    buffer<entry> kept(chunks * places);
    *rows = buffer<int64_t>(places);
    if (!kept || !*rows) return TAL_ERR_OOM;
    // Each chunk writes only to its own stretch of `kept`, so no locks are needed.
    const bool done = parallel_each(chunks, [&](uint32_t, int64_t c) {
        constexpr int64_t block = 1024;
        entry* const mine = &kept[c * places];
        std::fill_n(mine, places, entry{~uint64_t{0}, -1});
        uint64_t word[block];
        uint32_t scratch[block];
        const int64_t end = std::min(n, (c + 1) * chunk);
        for (int64_t at = c * chunk; at < end && !tal_interrupted(); at += block) {
            const int64_t some = std::min(block, end - at);
            key.words(at, some, 0, word);
            const auto* const group = groups.numbers({at, some}, scratch);
            for (int64_t i = 0; i < some; ++i) order.enter(mine + group[i] * count, count, {word[i], at + i});
        }
    });
    // A chunk that stops early tells nobody, so the interrupt is looked at again before
    // half-filled places are joined.
    if (!done || tal_interrupted()) return TAL_ERR_CANCEL;
    // Chunks are joined into the first one in ascending order, which keeps the earlier row ahead
    // among equal items.
    for (int64_t c = 1; c < chunks; ++c) {
        for (int64_t g = 0; g < groups.count; ++g) {
            for (const entry* e = &kept[c * places + g * count]; e < &kept[c * places + (g + 1) * count]; ++e) {
                if (e->row >= 0) order.enter(&kept[g * count], count, *e);
            }
        }
    }
    for (int64_t i = 0; i < places; ++i) (*rows)[i] = kept[i].row;
    return TAL_OK;
}

ref leading_rows::rows(tal_t* column, const std::vector<tal_t*>& keys) const {
    if (count < 1 || !tal_is_vector(column) || column->type > TAL_TIME) return ref();
    narrow_numbers narrow;
    row_groups groups;
    buffer<int64_t> found;
    // The order matters: number_groups sets the count that are_few tests, and that test comes
    // before find takes memory for the places. With 1000 rows and a count of 5, 50 groups still
    // pass and 51 do not.
    if (number_groups(keys.data(), int(keys.size()), column->len, nullptr, &groups, &narrow) ||
        !are_few(column->len, groups.count) || find(column, groups, &found))
        return ref();
    // Groups with fewer rows leave -1 in their places, which must go before the sort.
    int64_t *const begin = found.get(), *const end = std::remove(begin, begin + groups.count * count, -1);
    std::sort(begin, end);
    ref rows = tal_vec_from_raw(TAL_I64, begin, end - begin);
    return rows.failed() ? ref() : std::move(rows);
}

tal_err_t find_ends(const row_groups& groups, int64_t count, bool last, buffer<int64_t>* rows) {
    const int64_t n = groups.start[groups.count];
    std::vector<int64_t> left; // rows to be found
    // The sum of `left`; once it is 0 the remaining rows need no look.
    int64_t open = 0;
    for (int64_t g = 0; g < groups.count; ++g) left.push_back(std::min(count, groups.size(g))), open += left.back();
    *rows = buffer<int64_t>(groups.count * count);
    if (!*rows) return TAL_ERR_OOM;
    std::fill_n(rows->get(), groups.count * count, -1);
    uint32_t scratch[block_rows];
    for (int64_t at = 0; at < n && open; at += block_rows) {
        if (tal_interrupted()) return TAL_ERR_CANCEL;
        const int64_t some = std::min(block_rows, n - at), from = last ? n - at - some : at;
        const auto* const group = groups.numbers({from, some}, scratch);
        for (int64_t k = 0; k < some; ++k) {
            const int64_t i = last ? some - 1 - k : k;
            int64_t& missing = left[group[i]];
            if (!missing) continue;
            // Both ways leave rows ascending and the gap at the end. For a count of 3 and a group
            // of rows 4 and 9, going forward puts 4 at 0, then 9 at 1; going backward puts 9 at 1,
            // then 4 at 0. Place 2 stays -1.
            const int64_t place = last ? missing - 1 : std::min(count, groups.size(group[i])) - missing;
            (*rows)[group[i] * count + place] = from + i;
            --missing, --open;
        }
    }
    return TAL_OK;
}

ref lists_of_rows(tal_t* column, const row_groups& groups, const buffer<int64_t>& rows,
                  const few_rows_of_groups& wanted) {
    std::vector<int64_t> found;
    std::vector<uint32_t> number;
    // Each group needs at least one row, as `there` is a divisor. With a count of 5, three rows a,
    // b, c and both flags set, `first` is 3 - 5 % 3 = 1, which gives b, c, a, b, c; without `last`
    // it is a, b, c, a, b.
    for (int64_t g = 0; g < groups.count; ++g) {
        const int64_t there = std::min(wanted.count, groups.size(g)), all = wanted.repeated ? wanted.count : there,
                      first = wanted.last ? there - all % there : 0;
        for (int64_t i = 0; i < all; ++i) {
            found.push_back(rows[g * wanted.count + (first + i) % there]);
            number.push_back(uint32_t(g));
        }
    }
    // The picked items form a grouping of their own, whose numbers already ascend because groups
    // were walked in order.
    row_groups few;
    few.count = groups.count;
    few.group = tal_vec_from_raw(TAL_I32, number.data(), std::ssize(number));
    const ref items = gather(column, found.data(), std::ssize(found));
    if (few.group.failed() || items.failed()) return items.failed() ? items.share() : few.group.share();
    if (const tal_err_t status = find_starts(&few)) return failure(status);
    return lists_by_group(items, few);
}
