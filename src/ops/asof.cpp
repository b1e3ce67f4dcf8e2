// As-of joins: which right row was in force at the time of each left row.
#include <algorithm>
#include <vector>

#include "lang/function.h"
#include "ops/join_runs.h"
#include "runtime/pool.h"

namespace {

// Times in the order in which they are asked for, a block at a time.
class time_reader {
public:
    time_reader(const sort_key& times, const int64_t* rows, int64_t start, int64_t end) : times(times), rows(rows), at(start), end(end) {}

    uint64_t operator[](int64_t i) {
        if (i >= at + have) {
            at = i;
            have = std::min(join_block, end - i);
            if (rows) times.words(rows + i, have, 0, word);
            else times.words(i, have, 0, word);
        }
        return word[i - at];
    }

private:
    const sort_key& times;
    const int64_t* rows;
    int64_t at, end, have = 0;
    uint64_t word[join_block];
};

// As-of matches in the order of time: both sides are walked through once, and for each key the last right row
// is remembered. Several threads take a stretch of time each; what a stretch
// does not know about its past is settled when all are through.
class time_walk {
public:
    time_walk(const key_groups& keys, const sort_key& left, const sort_key& right, int64_t n, int64_t m)
        : keys(keys), left(left), right(right), n(n), m(m) {
        // The remembered rows are a table for each stretch.
        int64_t threads = n + m > 16 * tal_task_items ? tal_pool_threads() : 1, wanted = threads > 1 ? 4 * threads : 1;
        count = std::min(wanted, std::max<int64_t>(1, (n + m) / keys.count));
        worthwhile = m < no_key && count >= threads;
        known = keys.count + 1;
    }
    bool is_worthwhile() const { return worthwhile; }
    tal_err_t run(int64_t* out);

private:
    struct stretch {
        int64_t left = 0, right = 0;    // where it starts
        std::vector<int64_t> unsettled; // left places before their key's first row
    };
    void walk(const stretch& s, const stretch& next, uint32_t* last, std::vector<int64_t>* unsettled, int64_t* out) const;

    const key_groups& keys;
    const sort_key &left, &right;
    int64_t n, m, count; // rows and stretches
    int64_t known;       // what a stretch remembers
    bool worthwhile;
    buffer<int64_t> left_order, right_order; // none where the rows are in order already
};

uint64_t time_at(const sort_key& times, const int64_t* rows, int64_t i) {
    uint64_t word;
    times.words(rows ? rows[i] : i, 1, 0, &word);
    return word;
}

// The first place whose time is not before this one; with `after` the first that is later.
int64_t place_of(const sort_key& times, const int64_t* rows, int64_t n, uint64_t time, bool after) {
    int64_t low = 0;
    while (low < n) {
        int64_t middle = low + (n - low) / 2;
        uint64_t word = time_at(times, rows, middle);
        if (word < time || (after && word == time)) low = middle + 1;
        else n = middle;
    }
    return low;
}

void time_walk::walk(const stretch& s, const stretch& next, uint32_t* last, std::vector<int64_t>* unsettled, int64_t* out) const {
    const int64_t *left_row = left_order.get(), *right_row = right_order.get();
    const auto* right_key = tal_data<uint32_t>(keys.right);
    time_reader left_time(left, left_row, s.left, next.left), right_time(right, right_row, s.right, next.right);
    int64_t r = s.right;
    auto pass = [&](uint64_t now) {
        for (uint64_t time; r < next.right && (time = right_time[r]) <= now; ++r) {
            int64_t row = right_row ? right_row[r] : r;
            if (time) last[right_key[row]] = uint32_t(row);
        }
    };
    for (int64_t i = s.left; i < next.left; ++i) {
        pass(left_time[i]);
        int64_t row = left_row ? left_row[i] : i;
        uint32_t key = keys.left[row], found = key == no_key ? no_key : last[key];
        out[row] = found == no_key ? -1 : int64_t(found);
        if (found == no_key && key != no_key && s.right) unsettled->push_back(row);
    }
    pass(~uint64_t{0});
}

// The rows in the order of their times; nothing when they are in order.
tal_err_t sort_times(const sort_key& times, int64_t n, buffer<int64_t>* order) {
    int64_t falls;
    if (tal_err_t status = count_falls(times, n, &falls)) return status;
    if (!falls) return TAL_OK;
    *order = buffer<int64_t>(n);
    return *order ? sort_rows(&times, 1, n, order->get()) : TAL_ERR_OOM;
}

tal_err_t time_walk::run(int64_t* out) {
    if (tal_err_t status = sort_times(left, n, &left_order)) return status;
    if (tal_err_t status = sort_times(right, m, &right_order)) return status;
    const int64_t *left_row = left_order.get(), *right_row = right_order.get();
    std::vector<stretch> all(count + 1);
    all[count] = {n, m, {}};
    for (int64_t s = 1; s < count; ++s) { // the longer side is cut evenly, the other at the same time
        auto& [l, r, unsettled] = all[s];
        if (n > m) {
            l = n / count * s;
            r = place_of(right, right_row, m, time_at(left, left_row, l), true);
        } else {
            r = m / count * s;
            l = place_of(left, left_row, n, time_at(right, right_row, r), false);
        }
    }
    buffer<uint32_t> last(count * known);
    if (!last) return TAL_ERR_OOM;
    bool ran = parallel_each(count, [&](uint32_t, int64_t s) {
        std::fill_n(&last[s * known], known, no_key);
        walk(all[s], all[s + 1], &last[s * known], &all[s].unsettled, out);
    });
    for (int64_t s = 1; s < count && ran; ++s) {
        uint32_t *before = &last[(s - 1) * known], *here = before + known;
        for (int64_t row : all[s].unsettled) out[row] = before[keys.left[row]] == no_key ? -1 : int64_t(before[keys.left[row]]);
        for (int64_t k = 0; k < known; ++k) here[k] = here[k] == no_key ? before[k] : here[k];
    }
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}

// A few left rows on a table in the order of time: from their times backwards to the first row with their keys.
tal_err_t look_back(const join_keys& keys, const sort_key& left, const sort_key& right, int64_t* out) {
    key_rows want, have;
    if (keys.count) {
        tal_err_t status = key_rows::open_pair(want, keys.left, have, keys.right, keys.count, keys.right_rows);
        if (status) return status;
    }
    for (int64_t i = 0; i < keys.left_rows; ++i) {
        uint64_t wanted = 0, word[join_block];
        if (keys.count) want.words(i, 1, &wanted);
        out[i] = -1;
        int64_t end = place_of(right, nullptr, keys.right_rows, time_at(left, nullptr, i), true);
        while (end > 0 && out[i] < 0) {
            if (tal_interrupted()) return TAL_ERR_CANCEL;
            int64_t start = std::max<int64_t>(0, end - join_block);
            if (keys.count) have.words(start, end - start, word);
            for (int64_t j = end; j > start && out[i] < 0;) {
                --j;
                if (!keys.count || (word[j - start] == wanted && have.same(j, want, i))) out[i] = j;
            }
            end = start;
        }
        if (out[i] >= 0 && time_at(right, nullptr, out[i]) == 0) out[i] = -1;
    }
    return TAL_OK;
}

// Left rows without one of their keys were never in force.
void leave_out_nulls(const join_keys& keys, int64_t* out) {
    for (int k = 0; k < keys.count; ++k) {
        const tal_t* column = keys.left[k];
        if (!tal_is_vector(column) || column->type >= TAL_ENUM || column->type == TAL_SYM) continue; // no nulls among them
        if (!tal_may_have_nulls(tal_is_slice(column) ? column->parent : column)) continue;
        with_type(column->type, [&]<class T>(type_tag<T>) {
            const auto* x = tal_data<typename T::item>(column);
            for (int64_t i = 0; i < column->len; ++i) out[i] = T::is_null(x[i]) ? -1 : out[i];
        });
    }
}

tal_err_t find_in_force(const join_keys& keys, sort_key& left, sort_key& right, int64_t* out) {
    const int64_t n = keys.left_rows, m = keys.right_rows;
    int64_t falls;
    if (tal_err_t status = count_falls(right, m, &falls)) return status;
    if (falls == 0 && n <= 4) return look_back(keys, left, right, out);

    // A table in the order of its keys, and of time within them, falls once for each key. It is searched as it lies.
    const bool by_key = falls && falls < m / 8;
    key_groups groups;
    if (tal_err_t status = groups.open(keys, !by_key && n < m / 4)) return status;
    if (!by_key || falls > 2 * groups.count) {
        time_walk walk(groups, left, right, n, m);
        if (walk.is_worthwhile()) return walk.run(out);
    }
    key_runs runs;
    if (tal_err_t status = runs.open(groups, m, &right, falls == 0)) return status;
    const int64_t* row = runs.rows ? tal_data<int64_t>(runs.rows) : nullptr;
    bool ran = parallel_range(n, [&](uint32_t, int64_t from, int64_t to) {
        uint64_t time[join_block];
        int64_t place[join_block];
        for (int64_t at = from; at < to; at += join_block) {
            int64_t some = std::min(join_block, to - at);
            left.words(at, some, 0, time);
            runs.search(&groups.left[at], time, some, place);
            for (int64_t i = 0; i < some; ++i) {
                bool found = time[i] && place[i] >= 0 && runs.times[place[i]];
                out[at + i] = !found ? -1 : row ? row[place[i]] : place[i];
            }
        }
    });
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}

}

ref join_asof(const join_keys& keys, tal_t* left_time, tal_t* right_time) {
    sort_key times[2];
    tal_t* columns[] = {left_time, right_time};
    if (tal_err_t status = open_times(columns, 2, times)) return join_failure(status);
    ref answer = tal_vec_of_len(TAL_I64, keys.left_rows);
    if (answer.failed()) return answer;
    if (tal_err_t status = find_in_force(keys, times[0], times[1], tal_data<int64_t>(answer))) return join_failure(status);
    leave_out_nulls(keys, tal_data<int64_t>(answer));
    return answer;
}
