// The most frequent value of each group. Rows are counted by group and value at once, where there are few such pairs; then
// the first row that has one of its group's leading values tells which of them came first.
#include <algorithm>
#include <atomic>
#include <vector>

#include "ops/groups/aggregate.h"
#include "ops/groups/by_values.h"
#include "ops/keys/key_codes.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"

static constexpr uint64_t most_pairs = 1 << 18; // each thread counts all of them, in its cache

// Where pairs are more than that, they are groups like others.
static tal_err_t find_among_many(tal_t* const* both, const row_groups& numbers, const row_set& rows,
                                 buffer<int64_t>* out) {
    const aggregate wanted[] = {{agg::count, nullptr}, {agg::first_row, nullptr}};
    const std::optional<ref> pairs = aggregate_by(both, 2, wanted, 2, rows, null_rule::word, nullptr, group_order::any);
    if (!pairs || pairs->failed()) return pairs ? tal_err_from_obj(*pairs) : TAL_ERR_TYPE;
    tal_t* const* const found = tal_items(*pairs);
    const auto* const group = tal_data<uint32_t>(found[0]);
    const int64_t *const count = tal_data<int64_t>(found[2]), *const first = tal_data<int64_t>(found[3]);
    auto most = buffer<int64_t>::zeroed(numbers.count);
    *out = buffer<int64_t>(numbers.count);
    if (!most || !*out) return TAL_ERR_OOM;
    for (int64_t i = 0; i < found[0]->len; ++i) {
        int64_t &best = most[group[i]], &row = (*out)[group[i]];
        // A pair counts at least 1, so the first one of a group beats the zero in `most` and sets
        // `row` before it is compared. Of two pairs that both count 3, with first rows 10 and 4,
        // row 4 wins in whichever order they come.
        if (count[i] > best || (count[i] == best && first[i] < row)) best = count[i], row = first[i];
    }
    return TAL_OK;
}

// Leaves in `out`, by group number, the first row with the group's most frequent value.
// TAL_ERR_TYPE also tells that a table of counters does not suit the keys, as with 251 pairs in
// 1000 rows.
tal_err_t find_most_frequent(tal_t* column, const row_groups& numbers, buffer<int64_t>* out) {
    const int64_t n = column->len;
    tal_t* const both[] = {numbers.group, column};
    const row_set rows = row_set::all(n);
    key_codes keys;
    if (const tal_err_t status = keys.open(both, 2, rows)) return status;
    std::vector<buffer<uint32_t>> own;
    for (bool met = false; !met;) {
        const uint64_t pairs = keys.range();
        // Tested again after measure(), which may change the range. With at most UINT32_MAX rows
        // no 32-bit counter can overflow.
        if (keys.hashed() || pairs == 0 || pairs > uint64_t(n) / 4 || n > UINT32_MAX) return TAL_ERR_TYPE;
        if (pairs > most_pairs) return find_among_many(both, numbers, rows, out);
        // New tables in each round drop what was counted before a value fell outside.
        own = std::vector<buffer<uint32_t>>(tal_pool_threads());
        std::atomic<bool> outside = false, full = false;
        const bool ran = rows.each_block([&](uint32_t worker, int64_t, const row_block& b) {
            buffer<uint32_t>& mine = own[worker];
            if (!mine) mine = buffer<uint32_t>::zeroed(int64_t(pairs));
            uint32_t code[block_rows];
            if (!mine) return full.store(true);
            if (!keys.codes(b, code)) return outside.store(true);
            uint32_t* const count = mine.get();
            for (int64_t i = 0; i < b.n; ++i) ++count[code[i]];
        });
        if (!ran) return TAL_ERR_CANCEL;
        if (full) return TAL_ERR_OOM;
        met = !outside;
        if (!met) {
            if (const tal_err_t status = keys.measure()) return status;
        }
    }
    // The value is the last key, so the codes of a group lie side by side: with 3 values, 0 to 2
    // are one group and 3 to 5 the next.
    const auto pairs = int64_t(keys.range()), values = int64_t(keys.last_range());
    auto count = buffer<uint32_t>::zeroed(pairs);
    *out = buffer<int64_t>(numbers.count);
    if (!count || !*out) return TAL_ERR_OOM;
    for (const buffer<uint32_t>& mine : own) {
        for (int64_t p = 0; mine && p < pairs; ++p) count[p] += mine[p];
    }
    for (int64_t from = 0; from < pairs; from += values) { // the pairs of one group: what leads keeps a mark
        uint32_t* const mine = &count[from];
        // Counts 2, 5, 5 become 0, 1, 1. A stretch without rows becomes all ones, but no row has
        // its codes.
        const uint32_t most = *std::max_element(mine, mine + values);
        for (int64_t v = 0; v < values; ++v) mine[v] = mine[v] == most;
    }
    std::fill_n(out->get(), numbers.count, -1);
    int64_t scratch[block_rows];
    uint32_t number_scratch[block_rows];
    // One thread goes through the rows in ascending order, so the first marked row of a group is
    // its earliest and decides between equal counts.
    for (int64_t at = 0, open = numbers.count; at < n && open; at += block_rows) {
        if (tal_interrupted()) return TAL_ERR_CANCEL;
        const row_block b = rows.block(at, n, scratch);
        uint32_t code[block_rows];
        if (!keys.codes(b, code)) return TAL_ERR_TYPE;
        const auto* const group = numbers.numbers(b, number_scratch);
        for (int64_t i = 0; i < b.n; ++i) {
            int64_t& row = (*out)[group[i]];
            if (!count[code[i]] || row >= 0) continue;
            row = at + i;
            --open;
        }
    }
    return TAL_OK;
}
