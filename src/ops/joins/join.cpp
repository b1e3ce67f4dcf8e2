#include "ops/joins/join.h"

#include <algorithm>
#include <utility>

#include "ops/index/find.h"
#include "ops/joins/join_runs.h"
#include "runtime/pool.h"

namespace {

failure check_count(const join_keys& keys) {
    if (keys.count >= 1 && keys.count <= key_limit) return {};
    return tal_error("domain", "join: requires 1..%d keys, got %d", key_limit, keys.count);
}

} // namespace

ref join_first(const join_keys& keys) {
    if (failure problem = check_count(keys)) return problem;
    return tal_find_partners(keys.right, keys.left, keys.count, keys.left_rows);
}

failure join_pairs(const join_keys& keys, row_pairs* out) {
    row_groups left_keys, right_keys;
    if (failure problem = check_count(keys)) return problem;
    const bool from_left = keys.left_rows < keys.right_rows / 4;
    if (tal_err_t status = number_keys(keys, from_left, &left_keys, &right_keys)) return status;
    // The right rows of each key together, in ascending order. Where no two agree, a key's number is its row.
    const bool single = !from_left && right_keys.count == keys.right_rows;
    key_runs right;
    if (tal_err_t status = single ? TAL_OK : right.open(right_keys, keys.right_rows)) return status;

    const int64_t tasks = (keys.left_rows + tal_task_items - 1) / tal_task_items;
    buffer<int64_t> before(tasks + 1);
    if (!before) return tal_oom();
    const uint32_t* left_key = left_keys.numbers();
    auto each_group = [&](int64_t task, auto&& f) {
        for (int64_t i = task * tal_task_items; i < std::min(keys.left_rows, (task + 1) * tal_task_items); ++i) {
            const int64_t g = left_key[i];
            if (g == no_key) continue;
            if (single) f(i, g, g + 1);
            else f(i, right.start[g], right.start[g + 1]);
        }
    };
    bool ran = parallel_each(tasks, [&](uint32_t, int64_t task) {
        int64_t count = 0;
        each_group(task, [&](int64_t, int64_t start, int64_t end) { count += end - start; });
        before[task] = count;
    });
    int64_t total = 0;
    for (int64_t t = 0; t < tasks && ran; ++t) {
        if (__builtin_add_overflow(total, std::exchange(before[t], total), &total)) return TAL_ERR_OOM;
    }
    if (!ran) return TAL_ERR_CANCEL;
    if (total > INT64_MAX / 32) return TAL_ERR_OOM;
    out->left = tal_vec_of_len(TAL_I64, total);
    out->right = tal_vec_of_len(TAL_I64, total);
    if (out->left.failed() || out->right.failed()) return tal_oom();
    const int64_t* row = right.rows ? tal_data<int64_t>(right.rows) : nullptr;
    ran = parallel_each(tasks, [&](uint32_t, int64_t task) {
        int64_t *left_row = tal_data<int64_t>(out->left) + before[task],
                *right_row = tal_data<int64_t>(out->right) + before[task];
        each_group(task, [&](int64_t i, int64_t start, int64_t end) {
            left_row = std::fill_n(left_row, end - start, i);
            for (int64_t place = start; place < end; ++place) *right_row++ = row ? row[place] : place;
        });
    });
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}

failure join_outer(const join_keys& keys, bool right_rows_too, row_pairs* out) {
    row_pairs met;
    if (failure problem = join_pairs(keys, &met)) return problem;
    const std::span from = items<int64_t>(met.left), to = items<int64_t>(met.right);
    auto has_left = buffer<uint8_t>::zeroed(keys.left_rows + 1),
         has_right = buffer<uint8_t>::zeroed(keys.right_rows + 1);
    if (!has_left || !has_right) return tal_oom();
    for (const int64_t row : from) has_left[row] = 1;
    for (const int64_t row : to) has_right[row] = 1;
    int64_t n = int64_t(from.size()) + std::count(has_left.get(), has_left.get() + keys.left_rows, 0);
    if (right_rows_too) n += std::count(has_right.get(), has_right.get() + keys.right_rows, 0);
    out->left = tal_vec_of_len(TAL_I64, n);
    out->right = tal_vec_of_len(TAL_I64, n);
    if (out->left.failed() || out->right.failed()) return tal_oom();

    int64_t *left = tal_data<int64_t>(out->left), *right = tal_data<int64_t>(out->right);
    const auto add = [&](int64_t x, int64_t y) { *left++ = x, *right++ = y; };
    size_t k = 0;
    for (int64_t row = 0; row < keys.left_rows; ++row) {
        if (!has_left[row]) add(row, -1);
        for (; k < from.size() && from[k] == row; ++k) add(row, to[k]);
    }
    for (int64_t row = 0; right_rows_too && row < keys.right_rows; ++row) {
        if (!has_right[row]) add(-1, row);
    }
    return {};
}

failure join_windows(const join_keys& keys, tal_t* right_time, tal_t* from, tal_t* to, bool prevailing,
                     row_windows* out) {
    sort_key times[3];
    row_groups left_keys, right_keys;
    key_runs right;
    tal_t* columns[] = {right_time, from, to};
    int64_t falls = 0;
    tal_err_t status = open_times(columns, 3, times);
    if (!status) status = number_keys(keys, false, &left_keys, &right_keys);
    if (!status) status = count_falls(times[0], keys.right_rows, &falls);
    if (!status) status = right.open(right_keys, keys.right_rows, &times[0], falls == 0);
    if (status) return status;
    out->first = tal_vec_of_len(TAL_I64, keys.left_rows);
    out->last = tal_vec_of_len(TAL_I64, keys.left_rows);
    if (out->first.failed() || out->last.failed()) return tal_oom();
    const uint32_t* left_key = left_keys.numbers();
    auto *first = tal_data<int64_t>(out->first), *last = tal_data<int64_t>(out->last);
    bool ran = parallel_range(keys.left_rows, [&](uint32_t, int64_t begin, int64_t end) {
        uint64_t low[join_block], high[join_block];
        for (int64_t at = begin; at < end; at += join_block) {
            int64_t n = std::min(join_block, end - at);
            times[1].words(at, n, 0, low);
            times[2].words(at, n, 0, high);
            bool from_start[join_block];
            for (int64_t i = 0; i < n && !prevailing; ++i) { // the first row of that time follows the last earlier one
                from_start[i] = low[i] == 0;
                low[i] -= low[i] != 0;
            }
            right.search(&left_key[at], low, n, first + at);
            right.search(&left_key[at], high, n, last + at);
            for (int64_t i = at; i < at + n; ++i) {
                uint32_t key = left_key[i];
                int64_t start = key == no_key ? 0 : right.start[key];
                if (first[i] < 0 || (!prevailing && from_start[i - at])) first[i] = start;
                else if (!prevailing) ++first[i];
                last[i] = std::max(first[i], last[i] + 1);
            }
        }
    });
    out->rows = std::move(right.rows);
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}
