// The first rows come out of the hash table as bits, one for each row that stands for its equals. Counted word by
// word they number the groups in row order without sorting.
#include "ops/keys/row_groups.h"

#include <bit>
#include <numeric>

#include "runtime/pool.h"

namespace {

// 0, 1, 2 ...
template <class Number>
bool count_up(Number* to, int64_t n) {
    return parallel_range(
        n, [to](uint32_t, int64_t start, int64_t end) { std::iota(to + start, to + end, Number(start)); });
}

class first_rows {
public:
    tal_err_t list(const row_table& table, int64_t rows, row_groups* out) {
        if (tal_err_t status = table.all_differ() ? TAL_OK : mark(table, rows)) return status;
        out->count = table.all_differ() ? rows : count;
        out->first = buffer<int64_t>(out->count);
        if (!out->first) return TAL_ERR_OOM;
        if (table.all_differ()) return count_up(out->first.get(), rows) ? TAL_OK : TAL_ERR_CANCEL;
        bool done = parallel_range(words, [&](uint32_t, int64_t start, int64_t end) {
            for (int64_t i = start; i < end; ++i) {
                int64_t* next = &out->first[before[i]];
                for (uint64_t word = bits[i]; word; word &= word - 1) *next++ = i * 64 + std::countr_zero(word);
            }
        });
        return done ? TAL_OK : TAL_ERR_CANCEL;
    }

private:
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

    int64_t count = 0, words = 0;
    buffer<uint64_t> bits;
    buffer<int64_t> before; // first rows in the words before
};

} // namespace

tal_err_t find_first_rows(const key_rows& keys, row_groups* out) {
    row_table table;
    const tal_err_t status = table.build(keys);
    return status ? status : first_rows().list(table, keys.len(), out);
}

tal_err_t group_rows(const key_rows& keys, row_groups* out) {
    row_table table;
    return group_rows(keys, &table, 0, out);
}

namespace {

// How often each number below `places` occurs. `numbers(start, end)` gives those of some rows.
template <class Count, class F>
bool count_numbers(int64_t n, int64_t places, F&& numbers, Count* count) {
    constexpr int64_t block = 1024, few = 1 << 17;
    const bool alone = tal_pool_threads() == 1;
    // Few are counted by each thread aside, so that they do not wait for each other at the frequent ones.
    std::vector<buffer<Count>> own(!alone && places <= few ? tal_pool_threads() : 0);
    bool done = parallel_range(n, [&](uint32_t worker, int64_t start, int64_t end) {
        Count* mine = alone ? count : nullptr;
        if (!own.empty()) {
            if (!own[worker]) own[worker] = buffer<Count>::zeroed(places);
            mine = own[worker].get();
        }
        for (int64_t at = start; at < end; at += block) {
            const int64_t stop = std::min(end, at + block);
            const uint32_t* number = numbers(at, stop);
            for (int64_t i = 0; i < stop - at; ++i) {
                if (mine) ++mine[number[i]];
                else __atomic_fetch_add(&count[number[i]], 1, __ATOMIC_RELAXED);
            }
        }
    });
    return done && parallel_range(own.empty() ? 0 : places, [&](uint32_t, int64_t start, int64_t end) {
               for (const buffer<Count>& mine : own) {
                   for (int64_t k = start; mine && k < end; ++k) count[k] += mine[k];
               }
           });
}

// Rows know their slots at first; a second look, once all groups are known, gives them their numbers.
class row_numbering {
public:
    tal_err_t open(const key_rows& keys, row_table* rows, int64_t searches, row_groups* groups) {
        table = rows, out = groups, n = keys.len();
        out->group = tal_vec_of_len(TAL_I32, n);
        if (out->group.failed()) return TAL_ERR_OOM;
        tal_err_t status = table->build(keys, searches, out->numbers());
        if (!status) status = first_rows().list(*table, n, out);
        return !status && out->count > int64_t(UINT32_MAX) ? TAL_ERR_LIMIT : status;
    }

    tal_err_t number() {
        uint32_t* group = out->numbers();
        buffer<uint32_t> of_slot(table->slot_count());
        if (!of_slot) return TAL_ERR_OOM;
        const bool done = each_group([&](int64_t g, uint32_t slot) { of_slot[slot] = uint32_t(g); }) &&
                          parallel_range(n, [group, number = of_slot.get()](uint32_t, int64_t start, int64_t end) {
                              for (int64_t i = start; i < end; ++i) group[i] = number[group[i]];
                          });
        return done ? TAL_OK : TAL_ERR_CANCEL;
    }

    // Gives the groups other numbers, and counts their rows.
    tal_err_t rank(const uint32_t* rank) {
        uint32_t* group = out->numbers();
        const auto ranked = [=](int64_t start, int64_t end) {
            for (int64_t i = start; i < end; ++i) group[i] = rank[group[i]];
            return group + start;
        };
        return count_numbers(n, out->count, ranked, &out->start[1]) ? TAL_OK : TAL_ERR_CANCEL;
    }

    // Only counts them: that needs no numbers. There are fewer than 2^32 rows.
    tal_err_t count(const uint32_t* rank) {
        auto rows = buffer<uint32_t>::zeroed(table->slot_count());
        if (!rows) return TAL_ERR_OOM;
        const uint32_t* slots = out->numbers();
        const bool done =
            count_numbers(
                n, table->slot_count(), [=](int64_t start, int64_t) { return slots + start; }, rows.get()) &&
            each_group([&](int64_t g, uint32_t slot) { out->start[rank[g] + int64_t{1}] = rows[slot]; });
        out->group = ref();
        return done ? TAL_OK : TAL_ERR_CANCEL;
    }

private:
    template <class F>
    bool each_group(F&& f) const { // with the slot of its rows
        return parallel_range(out->count, [&, slots = out->numbers()](uint32_t, int64_t start, int64_t end) {
            for (int64_t g = start; g < end; ++g) f(g, slots[out->first[g]]);
        });
    }

    row_table* table = nullptr;
    row_groups* out = nullptr;
    int64_t n = 0;
};

} // namespace

tal_err_t group_rows(const key_rows& keys, row_table* table, int64_t searches, row_groups* out) {
    row_numbering rows;
    const tal_err_t status = rows.open(keys, table, searches, out);
    if (status || !table->all_differ()) return status ? status : rows.number();
    return count_up(out->numbers(), keys.len()) ? TAL_OK : TAL_ERR_CANCEL;
}

failure group_rows_in_order(const key_rows& keys, const group_ranks& rank, bool only_count, row_groups* out) {
    row_table table;
    row_numbering rows;
    if (tal_err_t status = rows.open(keys, &table, 0, out)) return status;
    buffer<uint32_t> ranks(out->count);
    out->start = buffer<int64_t>::zeroed(out->count + 1);
    if (!ranks || !out->start) return TAL_ERR_OOM;
    if (failure problem = rank(*out, ranks.get())) return problem;
    only_count = only_count && keys.len() <= int64_t(UINT32_MAX);
    tal_err_t status = only_count ? rows.count(ranks.get()) : rows.number();
    if (!status && !only_count) status = rows.rank(ranks.get());
    if (status) return status;
    for (int64_t g = 0; g < out->count; ++g) out->start[g + 1] += out->start[g];
    return {};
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
