// The first rows come out of the hash table as bits, one for each row that stands for its equals. Counted word by
// word they number the groups in row order without sorting.
#include "ops/keys/row_groups.h"

#include <bit>
#include <numeric>

#include "runtime/pool.h"

namespace {

class first_rows {
public:
    tal_err_t mark(const row_table& table, int64_t rows) {
        words = rows / 64 + 1;
        bits = buffer<uint64_t>::zeroed(words);
        before = buffer<int64_t>(words + 1);
        if (!bits || !before) return TAL_ERR_OOM;
        bool done = parallel_range(table.slot_count(), [&](uint32_t, int64_t start, int64_t end) {
            for (int64_t slot = start; slot < end; ++slot) {
                int64_t row = table.row_at(slot);
                if (row >= 0) __atomic_fetch_or(&bits[row / 64], uint64_t{1} << (row % 64), __ATOMIC_RELAXED);
            }
        });
        for (int64_t i = 0; i < words && done; ++i) {
            before[i] = count;
            count += std::popcount(bits[i]);
        }
        return done ? TAL_OK : TAL_ERR_CANCEL;
    }

    tal_err_t list(row_groups* out) const {
        out->count = count;
        out->first = buffer<int64_t>(count);
        if (!out->first) return TAL_ERR_OOM;
        bool done = parallel_range(words, [&](uint32_t, int64_t start, int64_t end) {
            for (int64_t i = start; i < end; ++i) {
                int64_t* next = &out->first[before[i]];
                for (uint64_t word = bits[i]; word; word &= word - 1) *next++ = i * 64 + std::countr_zero(word);
            }
        });
        return done ? TAL_OK : TAL_ERR_CANCEL;
    }

    uint32_t number(int64_t row) const {
        uint64_t earlier = bits[row / 64] & ((uint64_t{1} << (row % 64)) - 1);
        return uint32_t(before[row / 64] + std::popcount(earlier));
    }

    int64_t count = 0;

private:
    int64_t words = 0;
    buffer<uint64_t> bits;
    buffer<int64_t> before; // first rows in the words before
};

} // namespace

tal_err_t find_first_rows(const key_rows& keys, row_groups* out) {
    row_table table;
    first_rows first;
    tal_err_t status = table.build(keys);
    if (!status) status = first.mark(table, keys.len());
    return status ? status : first.list(out);
}

tal_err_t group_rows(const key_rows& keys, row_groups* out) {
    row_table table;
    tal_err_t status = table.build(keys);
    return status ? status : group_rows(table, keys, out);
}

tal_err_t group_rows(const row_table& table, const key_rows& keys, row_groups* out) {
    first_rows first;
    tal_err_t status = first.mark(table, keys.len());
    if (!status) status = first.list(out);
    if (status) return status;
    if (first.count > int64_t(UINT32_MAX)) return TAL_ERR_LIMIT;
    out->group = tal_vec_of_len(TAL_I32, keys.len());
    if (out->group.failed()) return TAL_ERR_OOM;
    uint32_t* number = out->numbers();
    bool done = parallel_range(keys.len(), [&](uint32_t, int64_t start, int64_t end) {
        constexpr int64_t block = 512;
        int64_t slot[block];
        if (first.count == keys.len()) return std::iota(number + start, number + end, uint32_t(start));
        for (int64_t at = start; at < end; at += block) {
            int64_t m = std::min(block, end - at);
            table.slots_of(at, m, slot);
            for (int64_t i = 0; i < m; ++i) number[at + i] = first.number(table.row_at(slot[i]));
        }
    });
    return done ? TAL_OK : TAL_ERR_CANCEL;
}

tal_err_t collect_rows(row_groups* groups) {
    const int64_t n = groups->group->len;
    const uint32_t* group = groups->numbers();
    groups->start = buffer<int64_t>::zeroed(groups->count + 2);
    groups->rows = buffer<int64_t>(n);
    if (!groups->start || !groups->rows) return TAL_ERR_OOM;
    // Counted two places up, the starts end one place up: the loop below moves each to its end,
    // which is where the next group starts.
    int64_t* start = groups->start.get();
    for (int64_t i = 0; i < n; ++i) ++start[group[i] + 2];
    for (int64_t g = 2; g <= groups->count + 1; ++g) start[g] += start[g - 1];
    for (int64_t i = 0; i < n; ++i) groups->rows[start[group[i] + 1]++] = i;
    return TAL_OK;
}
