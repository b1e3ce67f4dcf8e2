// Chooses how the groups are found, and puts them into the order that is asked for.
#include "ops/groups/grouping.h"

#include <cmath>
#include <vector>

#include "ops/groups/group_pass.h"
#include "ops/order/radix.h"
#include "ops/order/sort.h"

outcome grouping::run(found_groups* out) {
    uint64_t range = keys.range();
    int64_t n = rows.extent();
    if (n >= int64_t(UINT32_MAX)) return outcome::limit;
    if (keys.none()) return as_one(out);
    const bool few = range && range <= std::min<uint64_t>(few_groups, 64 + 4 * uint64_t(n));
    if (scan && !few) return outcome::limit; // which other way is best depends on the rows that are left
    if (plan.in_order && (few || n <= block_rows || seem_to_ascend() || has_few_codes() || stay_near()))
        return outcome::limit; // only where rows are dealt out do they keep it
    wants_places = plan.places;
    if (!few && n > block_rows && seem_to_ascend()) {
        if (outcome o = by_runs(out); o != outcome::unordered) return o;
    }
    const bool few_codes = !few && has_few_codes();
    if (!few && !few_codes && !stay_near() && range && range <= 4 * uint64_t(n)) {
        // To look at all keys takes less than to clear the states of codes that no row has.
        const bool exact = keys.spare_range() * plan.state_bytes < double(n * int64_t(sizeof(int64_t)));
        return exact ? by_code_in_parts(out) : outcome::outside;
    }
    if (order == group_order::rows) plan.need(fold::first, nullptr); // by which they are sorted in the end
    wants_places = plan.places && !(few && are_met_soon());
    if (scan && wants_places) return outcome::limit;
    return few || stay_near() ? by_code(out) : few_codes ? by_table(out) : by_table_in_parts(out);
}

// Whether rows that follow each other have few groups, as they do in the order of their time: then what a worker needs of
// its own states stays in the cache.
bool grouping::stay_near() const {
    const int64_t n = rows.extent();
    const uint64_t range = keys.range();
    constexpr uint64_t most = 1 << 18, rows_for_each = 32;
    constexpr int64_t looks = 4, blocks = 8;
    if (!range || range > most || uint64_t(n) < rows_for_each * range || n < looks * blocks * block_rows) return false;
    for (int64_t k = 0; k < looks; ++k) {
        code_table near;
        int64_t scratch[block_rows];
        uint64_t code[block_rows];
        uint32_t number[block_rows];
        for (int64_t b = 0; b < blocks; ++b) {
            const row_block some = rows.block(n / looks * k / 64 * 64 + b * block_rows, n, scratch);
            if (!keys.codes(some, code) || !near.numbers(code, some.n, number)) return false;
        }
        if (near.count() > blocks * block_rows / 4) return false;
    }
    return true;
}

// Whether the first rows seem to have all of the few groups.
bool grouping::are_met_soon() const {
    constexpr int64_t soon = 4 * tal_task_items;
    if (rows.extent() < 16 * soon) return false;
    uint8_t met[few_groups] = {};
    int64_t scratch[block_rows], others = 0;
    uint32_t code[block_rows];
    for (int64_t at = 0; at < soon; at += block_rows) {
        const row_block b = rows.block(at, soon, scratch);
        if (!keys.codes(b, code)) return false;
        for (int64_t i = 0; i < b.n; ++i) met[code[i]] = 1;
    }
    each_sample(32, [&](const uint64_t* sample, int64_t m) {
        for (int64_t i = 0; i < m; ++i) others += !met[sample[i]];
    });
    return others == 0;
}

// The different codes in looks at rows from all over. They may have to be expanded for it, so nobody looks twice.
const grouping::met_codes& grouping::look_at_codes() const {
    met_codes& met = looked;
    if (met.rows) return met;
    code_table table;
    uint32_t number[block_rows];
    constexpr int64_t looks = 32, most = looks * block_rows / 2;
    buffer<int64_t> last_look(most);
    int64_t look = 0, known = 0;
    if (!last_look || !table.reserve(most)) return met;
    met.rows = each_sample(looks, [&](const uint64_t* code, int64_t n) {
        if (!table.numbers(code, n, number)) return; // whoever goes on finds out
        while (known < table.count()) last_look[known++] = 0;
        ++look;
        for (int64_t i = 0; i < n; ++i) met.in_looks += std::exchange(last_look[number[i]], look) != look;
    });
    met.all = table.count();
    return met;
}

// Whether a worker's own table would stay small. Codes that come in runs are few in each look, yet the next look
// has others.
bool grouping::has_few_codes() {
    if (rows.extent() < 32 * block_rows) return true;
    const met_codes& met = look_at_codes();
    likely = met.all + met.all / 8;
    if (met.all > met.in_looks / 2)
        return met.all * (rows.extent() / std::max<int64_t>(met.rows, 1)) < int64_t(few_groups);
    return met.all <= met.rows / 2;
}

// As many as let so many different codes be met, if all groups are equally large. Those with many rows are met first, so
// there may be more.
int64_t grouping::expected_groups() const {
    const met_codes& met = look_at_codes();
    int64_t low = met.all, high = rows.count();
    while (low < high) {
        const int64_t groups = low + (high - low) / 2;
        if (-std::expm1(-double(met.in_looks) / double(groups)) * double(groups) < double(met.all)) low = groups + 1;
        else high = groups;
    }
    return low;
}

// There are hardly fewer: in so many that are equally large, the looks would have met some more than once. Rows that are near
// may often be of one group.
int64_t grouping::surely_groups() const {
    const met_codes& met = look_at_codes();
    const double seen = double(met.in_looks), again = seen - double(met.all);
    const double most = double(rows.count()) * seen / double(std::max<int64_t>(met.rows, 1));
    return int64_t(std::min(most, seen * seen / 2 / (again + 3 * std::sqrt(again + 1) + 3)));
}

namespace {

// Moves group order(k) to place k.
template <class F>
tal_err_t arrange_groups(found_groups& groups, F&& order) {
    const int64_t n = groups.count;
    buffer<uint32_t> state(n);
    buffer<uint64_t> code(n);
    if (!state || !code) return TAL_ERR_OOM;
    const bool ran = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) {
        for (int64_t k = start; k < end; ++k) {
            const int64_t soon = order(std::min(k + 32, end - 1)), from = order(k);
            __builtin_prefetch(&groups.state[soon]), __builtin_prefetch(&groups.code[soon]);
            state[k] = groups.state[from], code[k] = groups.code[from];
        }
    });
    if (!ran) return TAL_ERR_CANCEL;
    groups.state = std::move(state);
    groups.code = std::move(code);
    groups.in_runs = false;
    return TAL_OK;
}

// By what their first places are.
tal_err_t sort_by_rows(found_groups& groups, const uint32_t* first) {
    const int64_t n = groups.count;
    buffer<uint64_t> word(n), other(n);
    if (!word || !other) return TAL_ERR_OOM;
    std::atomic<uint64_t> bits = uint64_t{1} << 32; // that any of them has
    const bool ran = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) {
        uint64_t mine = 0;
        for (int64_t g = start; g < end; ++g) mine |= word[g] = uint64_t{first[groups.state[g]]} << 32 | uint64_t(g);
        bits |= mine;
    });
    if (!ran || !radix_sort(word.get(), other.get(), n, 32, std::bit_width(bits.load()))) return TAL_ERR_CANCEL;
    return arrange_groups(groups, [&](int64_t k) { return uint32_t(word[k]); });
}

tal_err_t sort_by_keys(found_groups& groups, const key_codes& keys, int key_count) {
    int64_t n = groups.count;
    std::vector<ref> columns;
    if (keys.ordered()) {
        columns.push_back(tal_vec_of_len(TAL_I64, n));
        if (columns[0].failed()) return TAL_ERR_OOM;
        auto* words = tal_data<uint64_t>(columns[0]);
        for (int64_t g = 0; g < n; ++g) words[g] = groups.code[g] ^ (uint64_t{1} << 63);
    } else {
        for (int k = 0; k < key_count; ++k) {
            columns.push_back(groups.key(keys, k));
            if (columns[k].failed()) return tal_err_from_obj(columns[k]);
        }
    }
    tal_t* by[key_limit];
    uint8_t none[key_limit] = {}, first[key_limit];
    for (size_t k = 0; k < columns.size(); ++k) by[k] = columns[k], first[k] = 1;
    ref order = sort_indices(by, none, first, int(columns.size()), n);
    if (order.failed()) return tal_err_from_obj(order);
    const int64_t* from = tal_data<int64_t>(order);
    for (ref& column : groups.values) {
        column = gather(column, from, n);
        if (column.failed()) return tal_err_from_obj(column);
    }
    return arrange_groups(groups, [&](int64_t k) { return from[k]; });
}

// What each key is in each group. TAL_ERR_DOMAIN where a group has rows of different keys.
tal_err_t read_keys(const key_codes& keys, const fold_plan& plan, found_groups* groups) {
    std::atomic<bool> differ = false;
    tal_err_t status = TAL_OK;
    keys.each_column([&](const tal_t* column) {
        ref& out = groups->values.emplace_back(tal_vec_like(column, groups->count));
        if (out.failed()) return void(status = TAL_ERR_OOM);
        const int step = plan.find(fold::same, column);
        const bool ran = parallel_range(groups->count, [&](uint32_t, int64_t start, int64_t end) {
            with_key_items(column, [&]<class T>(type_tag<T>) {
                if constexpr (T::cls != type_class::guid) {
                    using word_type = typename same_word<T>::type;
                    const auto* const met = groups->states.of<bits_met<word_type>>(step);
                    auto* to = tal_data<typename T::item>(out);
                    word_type apart = 0;
                    for (int64_t g = start; g < end; ++g) {
                        __builtin_prefetch(&met[groups->state[std::min(g + 32, end - 1)]]);
                        const auto word = met[groups->state[g]];
                        apart |= word.any ^ word.all;
                        to[g] = T::has_null && !word.any ? T::null() : same_word<T>::item(word.any);
                    }
                    if (apart) differ = true;
                }
            });
        });
        if (!ran) status = TAL_ERR_CANCEL;
        if (column->type != TAL_SYM && tal_may_have_nulls(column)) tal_vec_mark_nulls(out);
    });
    return status || !differ ? status : TAL_ERR_DOMAIN;
}

} // namespace

tal_err_t find_groups(key_codes& keys, int key_count, group_order order, const fold_plan& wanted, const row_set& rows,
                      const expression* computed, found_groups* out, row_scan* scan) {
    std::optional<fold_plan> with_keys;
    if (keys.hashed()) {
        with_keys = wanted;
        keys.each_column([&](tal_t* column) { with_keys->need(fold::same, column); });
    }
    const fold_plan& plan = with_keys ? *with_keys : wanted;
    grouping way(keys, order, plan, rows, computed, scan);
    outcome o = way.run(out);
    if (o == outcome::outside && !scan) {
        if (tal_err_t status = keys.measure()) return status;
        *out = {};
        o = way.run(out);
    }
    if (o == outcome::oom) return TAL_ERR_OOM;
    if (o != outcome::ok) return o == outcome::cancel ? TAL_ERR_CANCEL : TAL_ERR_TYPE;
    if (keys.hashed()) {
        const tal_err_t status = read_keys(keys, plan, out);
        if (status == TAL_ERR_DOMAIN) {
            keys.hash_anew();
            *out = {};
            return find_groups(keys, key_count, order, wanted, rows, computed, out, scan);
        }
        if (status) return status;
    }
    if (order == group_order::any || out->in_order) return TAL_OK;
    if (order == group_order::rows) return sort_by_rows(*out, way.first_places(out->states));
    const uint64_t* code = out->code.get();
    return keys.ordered() && std::is_sorted(code, code + out->count) ? TAL_OK : sort_by_keys(*out, keys, key_count);
}
