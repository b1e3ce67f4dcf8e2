#include "ops/join.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>

#include "ops/buffer.h"
#include "ops/cast.h"
#include "ops/find.h"
#include "ops/row_table.h"
#include "ops/sort.h"
#include "runtime/pool.h"

namespace {

constexpr int64_t block = 1024;
constexpr uint32_t nobody = UINT32_MAX;

ref failure(tal_err_t status) { return status == TAL_ERR_OOM ? tal_oom() : tal_error(tal_err_code_str(status), nullptr); }

// The rows of both sides by number of their key.
struct key_groups {
    int64_t count = 1;
    ref right;             // an int vector
    buffer<uint32_t> left; // `nobody` where the right side has no such key
};

tal_err_t number_keys(const join_keys& keys, key_groups* out) {
    out->right = tal_vec_of_len(TAL_I32, keys.right_rows);
    out->left = buffer<uint32_t>(keys.left_rows);
    if (out->right.failed() || !out->left) return TAL_ERR_OOM;
    auto* right = tal_data<uint32_t>(out->right);
    if (keys.count == 0 || keys.right_rows == 0) {
        std::fill_n(right, keys.right_rows, 0);
        std::fill_n(out->left.get(), keys.left_rows, keys.right_rows ? 0 : nobody);
        return TAL_OK;
    }
    key_rows have, want;
    row_table table;
    row_groups groups;
    tal_err_t status = key_rows::open_pair(have, keys.right, want, keys.left, keys.count, keys.left_rows);
    if (!status) status = table.build(have);
    if (!status) status = group_rows(table, have, &groups);
    if (status) return status;
    if (groups.count >= INT32_MAX) return TAL_ERR_LIMIT;
    out->count = groups.count;
    memcpy(right, groups.group.get(), keys.right_rows * sizeof *right);
    bool ran = parallel_range(keys.left_rows, [&](uint32_t, int64_t start, int64_t end) {
        int64_t row[block];
        for (int64_t at = start; at < end; at += block) {
            int64_t n = std::min(block, end - at);
            table.find(want, at, n, row);
            for (int64_t i = 0; i < n; ++i) out->left[at + i] = row[i] < 0 ? nobody : groups.group[row[i]];
        }
    });
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}

// ---- times ---------------------------------------------------------------------------------------

bool is_whole(type_class c) { return c == type_class::boolean || c == type_class::byte || c == type_class::integer; }
bool is_time(type_class c) { return c == type_class::instant || c == type_class::duration; }

// The type in which both can be compared; 0 for none.
int8_t common_time(int8_t a, int8_t b) {
    auto known = [](int8_t type) {
        return type > 0 && type < TAL_ENUM && (is_whole(type_infos[type].cls) || is_time(type_infos[type].cls) || type_infos[type].cls == type_class::real);
    };
    if (!known(a) || !known(b)) return 0;
    if (a == b) return a;
    type_class x = type_infos[a].cls, y = type_infos[b].cls;
    if (is_time(x) && is_time(y)) return x != y ? int8_t{0} : int8_t(x == type_class::instant ? TAL_TIMESTAMP : TAL_TIMESPAN);
    if (is_time(x) || is_time(y)) return x == type_class::real || y == type_class::real ? int8_t{0} : int8_t(TAL_I64);
    return is_whole(x) && is_whole(y) ? TAL_I64 : TAL_F64;
}

// Columns of times as words in one order; a null is 0.
template <size_t N>
tal_err_t open_times(tal_t* const (&columns)[N], sort_key (&times)[N]) {
    int8_t type = columns[0]->type;
    for (tal_t* column : columns) type = common_time(type, column->type);
    if (!type) return TAL_ERR_TYPE;
    for (size_t k = 0; k < N; ++k) {
        ref column = cast_items(type, columns[k]);
        if (column.failed()) return tal_err_from_obj(column);
        if (tal_err_t status = times[k].open(column, false, true)) return status;
    }
    return TAL_OK;
}

tal_err_t is_ascending(const sort_key& times, int64_t n, bool* out) {
    std::atomic<bool> falls = false;
    bool ran = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) {
        uint64_t word[block + 1];
        for (int64_t at = start; at < end && !falls.load(std::memory_order_relaxed); at += block) {
            int64_t before = at ? 1 : 0, m = std::min(block, end - at) + before;
            times.words(at - before, m, 0, word);
            bool down = false;
            for (int64_t i = 1; i < m; ++i) down |= word[i] < word[i - 1];
            if (down) falls.store(true, std::memory_order_relaxed);
        }
    });
    *out = !falls;
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}

// The right rows key by key, and in the order of their times where the keys agree; without times in their own.
struct key_runs {
    buffer<int64_t> start;  // by key, one more than there are
    ref rows;               // by place
    buffer<uint64_t> times; // by place

    tal_err_t open(const key_groups& keys, int64_t n, sort_key* time = nullptr);

    // For up to `block` keys and times the last place that is not later, or -1.
    void search(const uint32_t* key, const uint64_t* time, int64_t n, int64_t* place) const;
};

tal_err_t key_runs::open(const key_groups& keys, int64_t n, sort_key* time) {
    start = buffer<int64_t>::zeroed(keys.count + 1);
    rows = tal_vec_of_len(TAL_I64, n);
    if (time) times = buffer<uint64_t>(n);
    if (!start || rows.failed() || (time && !times)) return TAL_ERR_OOM;
    if (n == 0) return TAL_OK;

    // Rows in the order of time need only be dealt to their keys.
    bool in_order = true;
    if (tal_err_t status = time ? is_ascending(*time, n, &in_order) : TAL_OK) return status;
    sort_key by[2];
    if (tal_err_t status = by[0].open(keys.right, false, true)) return status;
    if (time) by[1] = std::move(*time);
    if (tal_err_t status = sort_rows(by, in_order ? 1 : 2, n, tal_data<int64_t>(rows))) return status;

    const auto* row = tal_data<int64_t>(rows);
    const auto* key = tal_data<uint32_t>(keys.right);
    bool ran = parallel_range(n, [&](uint32_t, int64_t from, int64_t to) {
        if (time) by[1].words(row + from, to - from, 0, &times[from]);
        uint32_t last = from ? key[row[from - 1]] : 0;
        for (int64_t i = from; i < to; ++i) {
            if (uint32_t k = key[row[i]]; k != last) start[last = k] = i;
        }
    });
    start[keys.count] = n;
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}

// All searches take a step before any takes the next: then the memory serves many of them at once.
void key_runs::search(const uint32_t* key, const uint64_t* time, int64_t n, int64_t* place) const {
    int64_t left[block], longest = 0;
    for (int64_t i = 0; i < n; ++i) {
        bool known = key[i] != nobody;
        place[i] = known ? start[key[i]] : 0;
        left[i] = known ? start[key[i] + 1] - place[i] : 0;
        longest = std::max(longest, left[i]);
    }
    for (; longest > 1; longest -= longest / 2) {
        for (int64_t i = 0; i < n; ++i) {
            int64_t half = left[i] / 2;
            place[i] += times[place[i] + half] <= time[i] ? half : 0;
            left[i] -= half;
        }
    }
    for (int64_t i = 0; i < n; ++i) {
        if (left[i] == 0 || times[place[i]] > time[i]) place[i] = -1;
    }
}

// Left rows without one of their keys have no partner.
void leave_out_nulls(tal_t* column, buffer<uint32_t>& group) {
    if (column->type == TAL_ENUM || column->type == TAL_SYM || !tal_is_vector(column) || column->type == TAL_STR) return;
    if (!tal_may_have_nulls(tal_is_slice(column) ? column->parent : column)) return;
    with_type(column->type, [&]<class T>(type_tag<T>) {
        const auto* x = tal_data<typename T::item>(column);
        for (int64_t i = 0; i < column->len; ++i) {
            if (T::is_null(x[i])) group[i] = nobody;
        }
    });
}

}

ref join_first(const join_keys& keys) {
    return tal_find_rows_fn(keys.right, keys.left, keys.count, keys.left_rows);
}

ref join_pairs(const join_keys& keys, row_pairs* out) {
    key_groups groups;
    if (tal_err_t status = number_keys(keys, &groups)) return failure(status);
    // The right rows of each key together, in ascending order.
    key_runs right;
    if (tal_err_t status = right.open(groups, keys.right_rows)) return failure(status);

    const int64_t tasks = (keys.left_rows + tal_task_items - 1) / tal_task_items;
    buffer<int64_t> before(tasks + 1);
    if (!before) return tal_oom();
    auto each_group = [&](int64_t task, auto&& f) {
        for (int64_t i = task * tal_task_items; i < std::min(keys.left_rows, (task + 1) * tal_task_items); ++i) {
            if (uint32_t g = groups.left[i]; g != nobody) f(i, right.start[g], right.start[g + 1]);
        }
    };
    bool ran = parallel_each(tasks, [&](uint32_t, int64_t task) {
        int64_t count = 0;
        each_group(task, [&](int64_t, int64_t start, int64_t end) { count += end - start; });
        before[task] = count;
    });
    int64_t total = 0;
    for (int64_t t = 0; t < tasks && ran; ++t) {
        if (__builtin_add_overflow(total, std::exchange(before[t], total), &total)) return failure(TAL_ERR_OOM);
    }
    if (!ran) return failure(TAL_ERR_CANCEL);
    if (total > INT64_MAX / 32) return failure(TAL_ERR_OOM);
    out->left = tal_vec_of_len(TAL_I64, total);
    out->right = tal_vec_of_len(TAL_I64, total);
    if (out->left.failed() || out->right.failed()) return tal_oom();
    const auto* row = tal_data<int64_t>(right.rows);
    ran = parallel_each(tasks, [&](uint32_t, int64_t task) {
        int64_t *left_row = tal_data<int64_t>(out->left) + before[task], *right_row = tal_data<int64_t>(out->right) + before[task];
        each_group(task, [&](int64_t i, int64_t start, int64_t end) {
            left_row = std::fill_n(left_row, end - start, i);
            right_row = std::copy(row + start, row + end, right_row);
        });
    });
    return ran ? ref() : failure(TAL_ERR_CANCEL);
}

ref join_asof(const join_keys& keys, tal_t* left_time, tal_t* right_time) {
    sort_key times[2];
    key_groups groups;
    key_runs right;
    tal_t* columns[] = {left_time, right_time};
    tal_err_t status = open_times(columns, times);
    if (!status) status = number_keys(keys, &groups);
    if (!status) status = right.open(groups, keys.right_rows, &times[1]);
    if (status) return failure(status);
    for (int k = 0; k < keys.count; ++k) leave_out_nulls(keys.left[k], groups.left);

    ref answer = tal_vec_of_len(TAL_I64, keys.left_rows);
    if (answer.failed()) return answer;
    auto *out = tal_data<int64_t>(answer), *row = tal_data<int64_t>(right.rows);
    bool ran = parallel_range(keys.left_rows, [&](uint32_t, int64_t from, int64_t to) {
        uint64_t time[block];
        int64_t place[block];
        for (int64_t at = from; at < to; at += block) {
            int64_t n = std::min(block, to - at);
            times[0].words(at, n, 0, time);
            right.search(&groups.left[at], time, n, place);
            for (int64_t i = 0; i < n; ++i) out[at + i] = time[i] && place[i] >= 0 && right.times[place[i]] ? row[place[i]] : -1;
        }
    });
    return ran ? std::move(answer) : failure(TAL_ERR_CANCEL);
}

ref join_windows(const join_keys& keys, tal_t* right_time, tal_t* from, tal_t* to, bool prevailing, row_windows* out) {
    sort_key times[3];
    key_groups groups;
    key_runs right;
    tal_t* columns[] = {right_time, from, to};
    tal_err_t status = open_times(columns, times);
    if (!status) status = number_keys(keys, &groups);
    if (!status) status = right.open(groups, keys.right_rows, &times[0]);
    if (status) return failure(status);
    out->first = tal_vec_of_len(TAL_I64, keys.left_rows);
    out->last = tal_vec_of_len(TAL_I64, keys.left_rows);
    if (out->first.failed() || out->last.failed()) return tal_oom();
    auto *first = tal_data<int64_t>(out->first), *last = tal_data<int64_t>(out->last);
    bool ran = parallel_range(keys.left_rows, [&](uint32_t, int64_t begin, int64_t end) {
        uint64_t low[block], high[block];
        for (int64_t at = begin; at < end; at += block) {
            int64_t n = std::min(block, end - at);
            times[1].words(at, n, 0, low);
            times[2].words(at, n, 0, high);
            for (int64_t i = 0; i < n; ++i) {
                uint32_t g = groups.left[at + i];
                first[at + i] = last[at + i] = 0;
                if (g == nobody) continue;
                const uint64_t *all = right.times.get(), *start = all + right.start[g], *stop = all + right.start[g + 1];
                const uint64_t* open = prevailing ? std::upper_bound(start, stop, low[i]) : std::lower_bound(start, stop, low[i]);
                if (prevailing && open > start) --open;
                const uint64_t* close = std::upper_bound(start, stop, high[i]);
                first[at + i] = open - all;
                last[at + i] = std::max(open, close) - all;
            }
        }
    });
    out->rows = std::move(right.rows);
    return ran ? ref() : failure(TAL_ERR_CANCEL);
}
