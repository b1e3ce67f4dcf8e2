/*
 * Finds the rows of two tables that belong together: by equal keys, by the latest time that is not
 * later, or by a window of time. `number_keys` turns the keys of both sides into small numbers,
 * and the later steps compare only these. `key_runs` then lays out the right rows key by key, in
 * the order of time if one is given, and pairs, as-of matches and windows are ranges or places in
 * that layout. An as-of join can instead take both sides through `time_walk`. Times are unsigned
 * words, with 0 for null, and a failed status becomes an error object only in the join functions.
 */
#include "ops/join.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "ops/buffer.h"
#include "ops/cast.h"
#include "ops/find.h"
#include "ops/row_table.h"
#include "ops/sort.h"
#include "runtime/pool.h"

namespace {

constexpr int64_t block = 1024;
// No key and no remembered row can have this number: `number_keys` keeps the count of keys below
// INT32_MAX, and `time_walk` takes only right sides with fewer rows.
constexpr uint32_t nobody = UINT32_MAX;

ref failure(tal_err_t status) { return status == TAL_ERR_OOM ? tal_oom() : tal_error(tal_err_code_str(status), nullptr); }

// The rows of both sides by number of their key.
struct key_groups {
    // Starts at 1 for the case without key columns, where all rows share key 0.
    int64_t count = 1;
    ref right;             // an int vector
    buffer<uint32_t> left; // `nobody` where the right side has no such key
};

// The right side alone decides which keys exist. Its rows are numbered by distinct key, and the
// left rows are looked up among them.
tal_err_t number_keys(const join_keys& keys, key_groups* out) {
    out->right = tal_vec_of_len(TAL_I32, keys.right_rows);
    out->left = buffer<uint32_t>(keys.left_rows);
    if (out->right.failed() || !out->left) return TAL_ERR_OOM;
    auto* right = tal_data<uint32_t>(out->right);
    // Without key columns each left row meets all right rows. With an empty right side it meets
    // none, and there is nothing to build a table from.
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
    // The numbers are sorted later as an int vector, so they have to fit into one.
    if (groups.count >= INT32_MAX) return TAL_ERR_LIMIT;
    out->count = groups.count;
    memcpy(right, groups.group.get(), keys.right_rows * sizeof *right);
    bool ran = parallel_range(keys.left_rows, [&](uint32_t, int64_t start, int64_t end) {
        int64_t row[block];
        for (int64_t at = start; at < end; at += block) {
            int64_t n = std::min(block, end - at);
            table.find(want, at, n, row);
            // `find` answers a right row with the same key, or a negative number. The number of
            // that row is the number of the key.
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
    // Has to come first, since the type is used as an index into `type_infos` right after.
    auto known = [](int8_t type) {
        return type > 0 && type < TAL_ENUM && (is_whole(type_infos[type].cls) || is_time(type_infos[type].cls) || type_infos[type].cls == type_class::real);
    };
    if (!known(a) || !known(b)) return 0;
    if (a == b) return a;
    type_class x = type_infos[a].cls, y = type_infos[b].cls;
    // Two instants of different types meet as timestamps and two durations as timespans; an
    // instant and a duration can't be compared.
    if (is_time(x) && is_time(y)) return x != y ? int8_t{0} : int8_t(x == type_class::instant ? TAL_TIMESTAMP : TAL_TIMESPAN);
    // Beside a whole number a time is compared as a long; beside a float it has no common type.
    if (is_time(x) || is_time(y)) return x == type_class::real || y == type_class::real ? int8_t{0} : int8_t(TAL_I64);
    return is_whole(x) && is_whole(y) ? TAL_I64 : TAL_F64;
}

// Columns of times as words in one order; a null is 0.
template <size_t N>
tal_err_t open_times(tal_t* const (&columns)[N], sort_key (&times)[N]) {
    int8_t type = columns[0]->type;
    // Folds all columns into one type. A 0 stays 0, since `common_time` does not know it, so one
    // misfit is enough to fail.
    for (tal_t* column : columns) type = common_time(type, column->type);
    if (!type) return TAL_ERR_TYPE;
    for (size_t k = 0; k < N; ++k) {
        ref column = cast_items(type, columns[k]);
        if (column.failed()) return tal_err_from_obj(column);
        if (tal_err_t status = times[k].open(column, false, true)) return status;
    }
    return TAL_OK;
}

// How often a time is earlier than the one before it.
tal_err_t count_falls(const sort_key& times, int64_t n, int64_t* out) {
    std::atomic<int64_t> falls = 0;
    bool ran = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) {
        // One more than a block, for the word before it. The block from row 1024 on reads 1025
        // words from row 1023, so pairs across the borders of blocks and threads are compared too.
        // Equal times are no fall.
        uint64_t word[block + 1];
        int64_t down = 0;
        for (int64_t at = start; at < end; at += block) {
            int64_t before = at ? 1 : 0, m = std::min(block, end - at) + before;
            times.words(at - before, m, 0, word);
            for (int64_t i = 1; i < m; ++i) down += word[i] < word[i - 1];
        }
        // Each stretch adds its sum once, so the threads do not compete for the counter at every
        // row.
        falls += down;
    });
    *out = falls;
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}

// The right rows key by key, and in the order of their times where the keys agree; without times in their own.
struct key_runs {
    // The rows of key k stand at the places from start[k] up to, but not including, start[k + 1].
    buffer<int64_t> start;  // by key, one more than there are
    ref rows;               // by place
    buffer<uint64_t> times; // by place

    // Rows in the order of time need only be dealt to their keys.
    tal_err_t open(const key_groups& keys, int64_t n, sort_key* time = nullptr, bool in_order = true);

    // For up to `block` keys and times the last place that is not later, or -1.
    void search(const uint32_t* key, const uint64_t* time, int64_t n, int64_t* place) const;
};

// Sorts the right rows by key and notes where each key begins. If there are rows, `time` is moved
// from, so the caller must not read it afterwards and finds the times in `times`.
tal_err_t key_runs::open(const key_groups& keys, int64_t n, sort_key* time, bool in_order) {
    start = buffer<int64_t>::zeroed(keys.count + 1);
    rows = tal_vec_of_len(TAL_I64, n);
    if (time) times = buffer<uint64_t>(n);
    if (!start || rows.failed() || (time && !times)) return TAL_ERR_OOM;
    // The starts are zeroed, so every run is empty.
    if (n == 0) return TAL_OK;

    sort_key by[2];
    if (tal_err_t status = by[0].open(keys.right, false, true)) return status;
    if (time) by[1] = std::move(*time);
    // Rows in the order of time need only the key. This relies on the sort keeping rows with equal
    // keys in their order, as do the ascending pairs of `join_pairs`.
    if (tal_err_t status = sort_rows(by, in_order ? 1 : 2, n, tal_data<int64_t>(rows))) return status;

    const auto* row = tal_data<int64_t>(rows);
    const auto* key = tal_data<uint32_t>(keys.right);
    bool ran = parallel_range(n, [&](uint32_t, int64_t from, int64_t to) {
        // Copied in the order of the places, so that searches need not go through `rows`.
        if (time) by[1].words(row + from, to - from, 0, &times[from]);
        // Takes the key before the stretch, so a run is noted only where it begins, by one thread.
        // Keys 0 0 1 2 2 give the starts 0, 2, 3 and, from the line after the loop, 5. Key 0 needs
        // no entry, as its start is 0 already.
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
    // A binary search for each item, in step. The answer, if there is one, stays within the
    // left[i] places from place[i] on. n may be at most `block`, the size of this array.
    int64_t left[block], longest = 0;
    for (int64_t i = 0; i < n; ++i) {
        bool known = key[i] != nobody;
        place[i] = known ? start[key[i]] : 0;
        left[i] = known ? start[key[i] + 1] - place[i] : 0;
        longest = std::max(longest, left[i]);
    }
    // `longest` shrinks just as the longest run does: 5, 3, 2, 1. At 1 no shorter run has more
    // than one place left either.
    for (; longest > 1; longest -= longest / 2) {
        for (int64_t i = 0; i < n; ++i) {
            int64_t half = left[i] / 2;
            // Moves on at equal times too, so the last of several equal ones is found. A search
            // that is through has half 0 and stays where it is.
            place[i] += times[place[i] + half] <= time[i] ? half : 0;
            left[i] -= half;
        }
    }
    for (int64_t i = 0; i < n; ++i) {
        // The one place left may still be later than the time asked for, namely when the whole run
        // is.
        if (left[i] == 0 || times[place[i]] > time[i]) place[i] = -1;
    }
}

// Times in the order in which they are asked for, a block at a time.
class time_reader {
public:
    time_reader(const sort_key& times, const int64_t* rows, int64_t start, int64_t end) : times(times), rows(rows), at(start), end(end) {}

    // i may repeat or grow, but must not go back behind the block that was read last, and has to
    // stay below `end`. As `have` is 0 at first, the first call reads a block.
    uint64_t operator[](int64_t i) {
        if (i >= at + have) {
            at = i;
            have = std::min(block, end - i);
            if (rows) times.words(rows + i, have, 0, word);
            else times.words(i, have, 0, word);
        }
        return word[i - at];
    }

private:
    const sort_key& times;
    const int64_t* rows;
    int64_t at, end, have = 0;
    uint64_t word[block];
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
        // Limits the memory: the tables together have no more entries than there are rows, unless
        // one stretch is all. With 8 threads, 1,000,000 rows and 100,000 keys it is 10 stretches;
        // with 200,000 keys it is 5, too few to keep the threads busy, and the walk is declined.
        count = std::min(wanted, std::max<int64_t>(1, (n + m) / keys.count));
        worthwhile = m < nobody && count >= threads;
    }
    bool is_worthwhile() const { return worthwhile; }
    tal_err_t run(int64_t* out);

private:
    struct stretch {
        int64_t left = 0, right = 0;    // where it starts
        std::vector<int64_t> unsettled; // left places before their key's first row
    };
    void walk(const stretch& s, const stretch& next, uint32_t* last, std::vector<int64_t>* unsettled, int64_t* out) const;

    // Held by reference, so the keys and times have to outlive the walk.
    const key_groups& keys;
    const sort_key &left, &right;
    int64_t n, m, count; // rows and stretches
    bool worthwhile;
    buffer<int64_t> left_order, right_order; // none where the rows are in order already
};

// Reads one word at a time, which suits the few steps of `place_of`; `time_reader` serves long
// walks.
uint64_t time_at(const sort_key& times, const int64_t* rows, int64_t i) {
    uint64_t word;
    times.words(rows ? rows[i] : i, 1, 0, &word);
    return word;
}

// The first place whose time is not before this one; with `after` the first that is later.
int64_t place_of(const sort_key& times, const int64_t* rows, int64_t n, uint64_t time, bool after) {
    // In the times 1 3 3 5, asking for 3 gives place 1, and with `after` place 3. If all are
    // earlier, the answer is n.
    int64_t low = 0;
    while (low < n) {
        int64_t middle = low + (n - low) / 2;
        uint64_t word = time_at(times, rows, middle);
        if (word < time || (after && word == time)) low = middle + 1;
        else n = middle;
    }
    return low;
}

// Goes through the left rows of one stretch and before each lets in the right rows up to its time.
// `next` only says where the stretch ends. Answers go to the rows' own numbers, so threads write
// different ones.
void time_walk::walk(const stretch& s, const stretch& next, uint32_t* last, std::vector<int64_t>* unsettled, int64_t* out) const {
    const int64_t *left_row = left_order.get(), *right_row = right_order.get();
    const auto* right_key = tal_data<uint32_t>(keys.right);
    time_reader left_time(left, left_row, s.left, next.left), right_time(right, right_row, s.right, next.right);
    int64_t r = s.right;
    auto pass = [&](uint64_t now) {
        // Equal times are let in before the left row is answered, and a later right row replaces
        // an earlier one, so the last of equal ones wins.
        for (uint64_t time; r < next.right && (time = right_time[r]) <= now; ++r) {
            int64_t row = right_row ? right_row[r] : r;
            // A right row without a time is passed over and can't become a partner.
            if (time) last[right_key[row]] = uint32_t(row);
        }
    };
    for (int64_t i = s.left; i < next.left; ++i) {
        pass(left_time[i]);
        int64_t row = left_row ? left_row[i] : i;
        uint32_t key = keys.left[row], found = key == nobody ? nobody : last[key];
        out[row] = found == nobody ? -1 : int64_t(found);
        // Right rows before this stretch may hold the answer. If it starts at right place 0 there
        // are none, and -1 is final.
        if (found == nobody && key != nobody && s.right) unsettled->push_back(row);
    }
    // The right rows after the last left row count too, because the stretches that follow inherit
    // this table.
    pass(~uint64_t{0});
}

// The rows in the order of their times; nothing when they are in order.
tal_err_t sort_times(const sort_key& times, int64_t n, buffer<int64_t>* order) {
    // If there are no falls `order` stays empty, and readers take the place itself as the row.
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
    // One entry more than there are stretches, holding both ends, so that the last has a next one
    // as well.
    std::vector<stretch> all(count + 1);
    all[count] = {n, m, {}};
    for (int64_t s = 1; s < count; ++s) { // the longer side is cut evenly, the other at the same time
        auto& [l, r, unsettled] = all[s];
        if (n > m) {
            l = n / count * s;
            // Right rows at the same time as the left row go to the stretch before. So no left row
            // before the cut needs a right row behind it, which also holds for the cut below.
            r = place_of(right, right_row, m, time_at(left, left_row, l), true);
        } else {
            r = m / count * s;
            l = place_of(left, left_row, n, time_at(right, right_row, r), false);
        }
    }
    buffer<uint32_t> last(count * keys.count);
    if (!last) return TAL_ERR_OOM;
    bool ran = parallel_each(count, [&](uint32_t, int64_t s) {
        std::fill_n(&last[s * keys.count], keys.count, nobody);
        walk(all[s], all[s + 1], &last[s * keys.count], &all[s].unsettled, out);
    });
    // Must go in order and in one thread: the table of the stretch before has to know all of the
    // past before it can settle this one. Then its gaps are filled from there, for the next.
    for (int64_t s = 1; s < count && ran; ++s) {
        uint32_t *before = &last[(s - 1) * keys.count], *here = before + keys.count;
        for (int64_t row : all[s].unsettled) out[row] = before[keys.left[row]] == nobody ? -1 : int64_t(before[keys.left[row]]);
        for (int64_t k = 0; k < keys.count; ++k) here[k] = here[k] == nobody ? before[k] : here[k];
    }
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}

// Left rows without one of their keys have no partner.
void leave_out_nulls(tal_t* column, buffer<uint32_t>& group) {
    // Rows of these types keep the key number they have; a null is looked for only in typed
    // vectors of other types.
    if (column->type == TAL_ENUM || column->type == TAL_SYM || !tal_is_vector(column) || column->type == TAL_STR) return;
    // A slice is judged by its parent's mark for nulls.
    if (!tal_may_have_nulls(tal_is_slice(column) ? column->parent : column)) return;
    with_type(column->type, [&]<class T>(type_tag<T>) {
        const auto* x = tal_data<typename T::item>(column);
        for (int64_t i = 0; i < column->len; ++i) {
            if (T::is_null(x[i])) group[i] = nobody;
        }
    });
}

}

// Needs no key numbers: the right side is searched for each left row directly.
ref join_first(const join_keys& keys) {
    return tal_find_rows_fn(keys.right, keys.left, keys.count, keys.left_rows);
}

// Goes over the left rows twice, first to count the pairs and then to write them, so the vectors
// are made at their full size and each task knows its place. Pairs come by left row, and by right
// row within it.
ref join_pairs(const join_keys& keys, row_pairs* out) {
    key_groups groups;
    if (tal_err_t status = number_keys(keys, &groups)) return failure(status);
    // The right rows of each key together, in ascending order.
    key_runs right;
    if (tal_err_t status = right.open(groups, keys.right_rows)) return failure(status);

    const int64_t tasks = (keys.left_rows + tal_task_items - 1) / tal_task_items;
    buffer<int64_t> before(tasks + 1);
    if (!before) return tal_oom();
    // Both passes cut the rows through this, so the counts fit what is written. f gets a left row
    // and the range of places of its partners.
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
        // Turns each count into the place where its task begins: 3, 0, 2 become 0, 3, 3, with a
        // total of 5.
        if (__builtin_add_overflow(total, std::exchange(before[t], total), &total)) return failure(TAL_ERR_OOM);
    }
    if (!ran) return failure(TAL_ERR_CANCEL);
    // Keeps the sizes in bytes, at eight for each item, far from overflowing.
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
    // An empty ref means success; the rows are in `out`.
    return ran ? ref() : failure(TAL_ERR_CANCEL);
}

// Answers for each left row the right row with the same key and the latest time that is not later,
// or -1. Depending on the order of the right times and the number of keys, it walks through time
// or searches in the runs of the keys.
ref join_asof(const join_keys& keys, tal_t* left_time, tal_t* right_time) {
    sort_key times[2];
    key_groups groups;
    key_runs right;
    tal_t* columns[] = {left_time, right_time};
    int64_t falls = 0;
    tal_err_t status = open_times(columns, times);
    if (!status) status = number_keys(keys, &groups);
    if (!status) status = count_falls(times[1], keys.right_rows, &falls);
    if (status) return failure(status);
    for (int k = 0; k < keys.count; ++k) leave_out_nulls(keys.left[k], groups.left);
    ref answer = tal_vec_of_len(TAL_I64, keys.left_rows);
    if (answer.failed()) return answer;
    auto* out = tal_data<int64_t>(answer);
    // As few falls as there are keys: the table is in the order of its keys, and of time within them.
    if (falls == 0 || falls > 2 * groups.count) {
        // With 100 keys, a table in the order of keys and times has at most 99 falls and is left
        // to the search. With more than 200 it counts as mixed, and the walk sorts by time alone.
        time_walk walk(groups, times[0], times[1], keys.left_rows, keys.right_rows);
        if (walk.is_worthwhile()) {
            status = walk.run(out);
            return status ? failure(status) : std::move(answer);
        }
    }

    // Also reached when the walk is declined, which has only looked at the times by reference.
    // From here on times[1] is given away.
    status = right.open(groups, keys.right_rows, &times[1], falls == 0);
    if (status) return failure(status);
    const auto* row = tal_data<int64_t>(right.rows);
    bool ran = parallel_range(keys.left_rows, [&](uint32_t, int64_t from, int64_t to) {
        uint64_t time[block];
        int64_t place[block];
        for (int64_t at = from; at < to; at += block) {
            int64_t n = std::min(block, to - at);
            times[0].words(at, n, 0, time);
            right.search(&groups.left[at], time, n, place);
            // A word of 0 is a null on either side and gives no match. Null right times come first
            // in their run, so one is found only where no real time is early enough.
            for (int64_t i = 0; i < n; ++i) out[at + i] = time[i] && place[i] >= 0 && right.times[place[i]] ? row[place[i]] : -1;
        }
    });
    return ran ? std::move(answer) : failure(TAL_ERR_CANCEL);
}

// Gives each left row a range of places in `out->rows`, not of row numbers: from `first` up to,
// but not including, `last`. The rows between them are in the order of time.
ref join_windows(const join_keys& keys, tal_t* right_time, tal_t* from, tal_t* to, bool prevailing, row_windows* out) {
    sort_key times[3];
    key_groups groups;
    key_runs right;
    tal_t* columns[] = {right_time, from, to};
    int64_t falls = 0;
    tal_err_t status = open_times(columns, times);
    if (!status) status = number_keys(keys, &groups);
    if (!status) status = count_falls(times[0], keys.right_rows, &falls);
    if (!status) status = right.open(groups, keys.right_rows, &times[0], falls == 0);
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
                // Without a partner the range is 0 to 0, which is empty.
                first[at + i] = last[at + i] = 0;
                if (g == nobody) continue;
                const uint64_t *all = right.times.get(), *start = all + right.start[g], *stop = all + right.start[g + 1];
                // For times 10 20 30 and a window from 25 to 30, the plain range is places 2 to 3,
                // with just the 30. With `prevailing` it begins at 1, as 20 is the value that
                // still holds at 25.
                const uint64_t* open = prevailing ? std::upper_bound(start, stop, low[i]) : std::lower_bound(start, stop, low[i]);
                if (prevailing && open > start) --open;
                const uint64_t* close = std::upper_bound(start, stop, high[i]);
                first[at + i] = open - all;
                // A window that ends before it begins becomes an empty range and not a negative
                // one.
                last[at + i] = std::max(open, close) - all;
            }
        }
    });
    out->rows = std::move(right.rows);
    return ran ? ref() : failure(TAL_ERR_CANCEL);
}
