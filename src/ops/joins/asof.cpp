// As-of joins: which right row was in force at the time of each left row. Many left rows are matched in the order
// of time, in one walk through both sides that remembers the last right row of each key; a few are looked up one by
// one.
#include <algorithm>
#include <mutex>
#include <vector>

#include "ops/index/index.h"
#include "ops/joins/runs.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"

namespace {

// The rows of one side in the order of their times, a block at a time: what lies all over the memory is fetched
// for many rows at once.
class timed_rows {
public:
    timed_rows(const sort_key& times, const uint32_t* keys, const int64_t* order, int64_t start, int64_t end)
        : times(times), keys(keys), order(order), at(start), end(end) {
        load();
    }
    bool more() const { return i < have; }
    uint64_t time() const { return word[i]; }
    int64_t row() const { return order ? order[at + i] : at + i; }
    uint32_t key() const { return order ? fetched[i] : keys[at + i]; }
    void next() {
        if (++i < have) return;
        at += have;
        load();
    }

private:
    void load() {
        i = 0;
        have = std::min(join_block, end - at);
        if (!order) {
            times.words(at, have, 0, word);
            return;
        }
        times.words(order + at, have, 0, word);
        for (int64_t k = 0; k < have; ++k) fetched[k] = keys[order[at + k]];
    }

    const sort_key& times;
    const uint32_t* keys;
    const int64_t* order;
    int64_t at, end, have = 0, i = 0;
    uint64_t word[join_block];
    uint32_t fetched[join_block];
};

// As-of matches in the order of time: both sides are walked through once, and for each key the last right row
// is remembered. Several threads take a stretch of time each; what a stretch does not know about its past is
// settled when all are through.
class time_walk {
public:
    time_walk(const row_groups& left_keys, const row_groups& right_keys, const sort_key& left, const sort_key& right)
        : left_keys(left_keys), right_keys(right_keys), left(left), right(right), n(left_keys.group->len),
          m(right_keys.group->len) {
        // The remembered rows are a table for each stretch.
        int64_t threads = n + m > 16 * tal_task_items ? tal_pool_threads() : 1, wanted = threads > 1 ? 4 * threads : 1;
        count = std::min(wanted, std::max<int64_t>(1, (n + m) / left_keys.count));
        worthwhile = m < no_key && count >= threads;
        known = left_keys.count + 1;
    }
    bool is_worthwhile() const { return worthwhile; }
    tal_err_t run(int64_t* out);

private:
    struct stretch {
        int64_t left = 0, right = 0;    // where it starts
        std::vector<int64_t> unsettled; // left places before their key's first row
    };
    void walk(const stretch& s, const stretch& next, uint32_t* last, std::vector<int64_t>* unsettled,
              int64_t* out) const;

    const row_groups &left_keys, &right_keys;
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

void time_walk::walk(const stretch& s, const stretch& next, uint32_t* last, std::vector<int64_t>* unsettled,
                     int64_t* out) const {
    timed_rows l(left, left_keys.numbers(), left_order.get(), s.left, next.left);
    timed_rows r(right, right_keys.numbers(), right_order.get(), s.right, next.right);
    for (; l.more(); l.next()) {
        for (; r.more() && r.time() <= l.time(); r.next()) {
            if (r.time()) last[r.key()] = uint32_t(r.row());
        }
        uint32_t key = l.key(), found = key == no_key ? no_key : last[key];
        out[l.row()] = found == no_key ? -1 : int64_t(found);
        if (found == no_key && key != no_key && s.right) unsettled->push_back(l.row());
    }
    for (; r.more(); r.next()) {
        if (r.time()) last[r.key()] = uint32_t(r.row());
    }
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
        for (int64_t row : all[s].unsettled) {
            const uint32_t found = before[left_keys.numbers()[row]];
            out[row] = found == no_key ? -1 : int64_t(found);
        }
        for (int64_t k = 0; k < known; ++k) here[k] = here[k] == no_key ? before[k] : here[k];
    }
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}

// A few left rows are looked up one by one.
constexpr int64_t single_look_ups = 4;

class single_rows {
public:
    single_rows(const join_keys& keys, const sort_key& left, const sort_key& right)
        : keys(keys), left(left), right(right) {}
    tal_err_t open() {
        return keys.count ? key_rows::open_pair(want, keys.left, have, keys.right, keys.count, keys.right_rows)
                          : TAL_OK;
    }

    // Where times never fall: from the left row's time backwards to the first row with its keys.
    int64_t look_back(int64_t i) const {
        int64_t end = place_of(right, nullptr, keys.right_rows, time_at(left, nullptr, i), true), found = -1;
        for (int64_t start; end > 0 && found < 0 && !tal_interrupted(); end = start) {
            start = std::max<int64_t>(0, end - join_block);
            each_match(i, start, end, [&](int64_t row) { found = row; });
        }
        return found >= 0 && time_at(right, nullptr, found) ? found : -1;
    }

    // Elsewhere all rows are looked at.
    int64_t look_everywhere(int64_t i) const {
        const uint64_t now = time_at(left, nullptr, i);
        std::pair<uint64_t, int64_t> best{0, -1}; // time and row
        std::mutex guard;
        const bool all = parallel_range(keys.right_rows, [&](uint32_t, int64_t from, int64_t to) {
            std::pair<uint64_t, int64_t> mine{0, -1};
            for (int64_t start = from; start < to; start += join_block) {
                each_match(i, start, std::min(to, start + join_block), [&](int64_t row) {
                    uint64_t time = time_at(right, nullptr, row);
                    if (time && time <= now && time >= mine.first) mine = {time, row};
                });
            }
            if (mine.second < 0) return;
            std::lock_guard lock(guard);
            best = std::max(best, mine);
        });
        return all ? best.second : -1; // find_singly() tells why
    }

private:
    template <class F>
    void each_match(int64_t i, int64_t start, int64_t end, F&& f) const {
        uint64_t wanted = 0, word[join_block] = {};
        if (keys.count) {
            want.words(i, 1, &wanted);
            have.words(start, end - start, word);
        }
        for (int64_t row = start; row < end; ++row) {
            if (word[row - start] == wanted && (!keys.count || have.same(row, want, i))) f(row);
        }
    }

    const join_keys& keys;
    const sort_key &left, &right;
    key_rows want, have;
};

tal_err_t find_singly(const join_keys& keys, const sort_key& left, const sort_key& right, bool in_order, int64_t* out) {
    single_rows rows(keys, left, right);
    if (tal_err_t status = rows.open()) return status;
    for (int64_t i = 0; i < keys.left_rows; ++i) out[i] = in_order ? rows.look_back(i) : rows.look_everywhere(i);
    return tal_interrupted() ? TAL_ERR_CANCEL : TAL_OK;
}

// Left rows without one of their keys were never in force.
void leave_out_nulls(const join_keys& keys, int64_t* out) {
    for (int k = 0; k < keys.count; ++k) {
        const tal_t* column = keys.left[k];
        if (!tal_is_vector(column) || column->type >= TAL_ENUM || column->type == TAL_SYM)
            continue; // no nulls among them
        if (!tal_may_have_nulls(tal_is_slice(column) ? column->parent : column)) continue;
        with_type(column->type, [&]<class T>(type_tag<T>) {
            const auto* x = tal_data<typename T::item>(column);
            for (int64_t i = 0; i < column->len; ++i) out[i] = T::is_null(x[i]) ? -1 : out[i];
        });
    }
}

// `sorted`: the right times are marked as such.
tal_err_t find_in_force(const join_keys& keys, sort_key& left, sort_key& right, bool sorted, int64_t* out) {
    const int64_t n = keys.left_rows, m = keys.right_rows;
    int64_t falls;
    if (sorted && n <= single_look_ups) return find_singly(keys, left, right, true, out);
    if (tal_err_t status = count_falls(right, m, &falls)) return status;
    if (n <= single_look_ups) return find_singly(keys, left, right, falls == 0, out);

    // A table in the order of its keys, and of time within them, falls once for each key. It is searched as it lies.
    const bool by_key = falls && falls < m / 8;
    row_groups left_keys, right_keys;
    const bool from_left = !by_key && n < m / 4;
    if (tal_err_t status = number_keys(keys, from_left, &left_keys, &right_keys)) return status;
    if (!by_key || falls > 2 * left_keys.count) {
        time_walk walk(left_keys, right_keys, left, right);
        if (walk.is_worthwhile()) return walk.run(out);
    }
    key_runs runs;
    if (tal_err_t status = runs.open(right_keys, m, &right, falls == 0)) return status;
    right_keys = {};
    const int64_t* row = runs.rows ? tal_data<int64_t>(runs.rows) : nullptr;
    std::vector<std::vector<int64_t>> found(tal_pool_threads());
    bool ran = parallel_range(n, [&](uint32_t worker, int64_t from, int64_t to) {
        uint64_t time[join_block];
        int64_t place[join_block];
        for (int64_t at = from; at < to; at += join_block) {
            int64_t some = std::min(join_block, to - at);
            left.words(at, some, 0, time);
            runs.search(left_keys.numbers() + at, time, some, place, found[worker]);
            for (int64_t i = 0; i < some; ++i) {
                const bool known = time[i] && place[i] >= 0 && runs.times[place[i]];
                out[at + i] = !known ? -1 : row ? row[place[i]] : place[i];
            }
        }
    });
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}

} // namespace

ref join_asof(const join_keys& keys, tal_t* left_time, tal_t* right_time) {
    const bool sorted = !tal_is_slice(right_time) && (right_time->attrs & TAL_ATTR_SORTED);
    const bool indexed =
        std::any_of(keys.right, keys.right + keys.count, [](tal_t* key) { return index_of_rows(key); });
    met_rows met;
    if ((!sorted || indexed || keys.left_rows > single_look_ups) && met.open(keys, right_time))
        return met.in_whole(join_asof(met.keys, left_time, met.time));
    sort_key times[2];
    tal_t* columns[] = {left_time, right_time};
    if (tal_err_t status = open_times(columns, 2, times)) return failure(status);
    ref answer = tal_vec_of_len(TAL_I64, keys.left_rows);
    if (answer.failed()) return answer;
    if (tal_err_t status = find_in_force(keys, times[0], times[1], sorted, tal_data<int64_t>(answer)))
        return failure(status);
    leave_out_nulls(keys, tal_data<int64_t>(answer));
    return answer;
}
