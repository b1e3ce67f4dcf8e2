// The keys of both sides become numbers, and the right rows are laid out key by key (runs.h). Then each task counts how
// many pairs its left rows make, so that all know where their pairs begin, and all write at once. Where no two right
// rows agree, or an index knows the partners, none of that is needed.
#include "ops/joins/join.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <utility>
#include <vector>

#include "mem/pages.h"
#include "ops/index/find.h"
#include "ops/index/index.h"
#include "ops/joins/runs.h"
#include "runtime/pool.h"

namespace {

failure check_count(const join_keys& keys) {
    if (keys.count >= 1 && keys.count <= key_limit) return {};
    return tal_error("domain", "join: requires 1..%d keys, got %d", key_limit, keys.count);
}

} // namespace

// The answer has one entry for each left row, in their order: the right row found for it, or a
// negative number. Left and right change places in the call because the right keys are what is
// searched.
ref join_first(const join_keys& keys) {
    if (failure problem = check_count(keys)) return problem;
    return find_partners(keys.right, keys.left, keys.count, keys.left_rows);
}

// Takes one partner for each left row and squeezes out the negative ones; the result says which
// left rows stayed. It goes through the rows twice: each task counts its partners, then writes
// them from its own place on. Where memory runs out or the work is interrupted, the set comes back
// without its words and `*right` is as it was.
row_set join_met(ref* right) {
    const std::span partner = items<int64_t>(*right);
    const int64_t n = (*right)->len, tasks = (n + tal_task_items - 1) / tal_task_items;
    auto words = buffer<uint64_t>::zeroed((n + 63) / 64 + 1);
    buffer<int64_t> place(tasks + 1);
    if (!words || !place) return row_set::bits({}, n);
    bool ran = parallel_each(tasks, [&](uint32_t, int64_t t) {
        int64_t met = 0;
        // Each task writes whole words of 64 rows, so tal_task_items has to be a multiple of 64;
        // otherwise two tasks would write the same word. Partners 5, -1, 0 give the bits 101 and a
        // count of 2.
        for (int64_t i = t * tal_task_items; i < std::min(n, (t + 1) * tal_task_items); i += 64) {
            uint64_t here = 0;
            for (int64_t k = 0; k < std::min<int64_t>(64, n - i); ++k) here |= uint64_t(partner[i + k] >= 0) << k;
            words[i / 64] = here;
            met += std::popcount(here);
        }
        place[t] = met;
    });
    int64_t kept = 0;
    // Counts become starting places: 3, 0, 2 turn into 0, 3, 3, and `kept` ends at 5.
    for (int64_t t = 0; t < tasks && ran; ++t) kept += std::exchange(place[t], kept);
    // Nothing to squeeze out: `*right` stays the same vector, without a copy. No rows at all end
    // here too.
    if (ran && kept == n) return row_set::all(n);
    place[tasks] = kept;
    ref there = tal_vec_of_len(TAL_I64, kept);
    ran = ran && !there.failed() && parallel_each(tasks, [&](uint32_t, int64_t t) {
              int64_t *to = tal_data<int64_t>(there) + place[t], *const end = tal_data<int64_t>(there) + place[t + 1];
              // The loop is bounded by the places to fill, not by the rows to read. While `to` is
              // before `end` a partner is still to come, so a negative number written there is
              // overwritten, and nothing spills into the next task's places.
              for (const int64_t* from = &partner[t * tal_task_items]; to < end; ++from) {
                  *to = *from; // written until there is a partner
                  to += *from >= 0;
              }
          });
    if (!ran) return row_set::bits({}, n);
    *right = std::move(there);
    return row_set::bits(std::move(words), n);
}

// Needs one entry in `right` for each left row. When all have partners `left` stays unset, which
// callers read as 0, 1, 2 and so on.
failure join_met(row_pairs* rows) {
    const row_set met = join_met(&rows->right);
    if (met.is_all()) return {};
    rows->left = met.numbers();
    return rows->left.failed() ? failure(rows->left.share()) : failure();
}

// Few left rows may find theirs in an index of the right key; false where they cannot.
static bool pair_by_index(const join_keys& keys, bool keep_left, row_pairs* out) {
    constexpr int64_t few = 1000;
    // There is at least one key: pair_rows() calls check_count() before it comes here.
    tal_t *x = keys.left[0], *y = keys.right[0];
    if (keys.count > 1 || keys.left_rows > few || y->type == TAL_ENUM || !index_of_rows(y) || !index_admits(y, x))
        return false;
    std::vector<int64_t> left, right;
    for (int64_t i = 0; i < keys.left_rows; ++i) {
        const ref item = collection_elem(x, i);
        const std::optional<ref> rows = index_rows(y, item, keys.right_rows);
        // False is not an error to report. `out` is still untouched, and pair_rows() goes on to
        // number the keys from the beginning.
        if (item.failed() || !rows) return false;
        const std::span found = items<int64_t>(*rows);
        right.insert(right.end(), found.begin(), found.end());
        if (found.empty() && keep_left) right.push_back(-1);
        // The new places are filled with this left row: if row 7 finds 2 and 5, `right` grows by
        // two and `left` by two sevens. If nothing was added to `right`, nothing is added here.
        left.resize(right.size(), i);
    }
    const auto as_vector = [](const std::vector<int64_t>& rows) {
        return tal_vec_from_raw(TAL_I64, rows.data(), int64_t(rows.size()));
    };
    row_pairs made{as_vector(left), as_vector(right)};
    if (made.left.failed() || made.right.failed()) return false;
    *out = std::move(made);
    return true;
}

// With `keep_left` a left row without a partner has -1.
static failure pair_rows(const join_keys& keys, bool keep_left, const pair_reader* reader, row_pairs* out) {
    row_groups left_keys, right_keys;
    if (failure problem = check_count(keys)) return problem;
    const tal_t* index = keys.count == 1 ? index_of_kind(keys.right[0], index_kind::hash) : nullptr;
    // As many different values as rows means that a left row has one partner at most, so a list
    // with one entry for each left row is enough and `left` can stay unset.
    if (index && index_values(index) == keys.right_rows) { // no two agree
        out->right = join_first(keys);
        if (out->right.failed()) return std::move(out->right);
        return keep_left ? failure() : join_met(out);
    }
    if (pair_by_index(keys, keep_left, out)) return {};
    const bool from_left = keys.left_rows < keys.right_rows / 4;
    if (tal_err_t status = number_keys(keys, from_left, &left_keys, &right_keys, &out->right)) return status;
    // number_keys() may already have found the partners, one entry for each left row. With
    // `keep_left` that list, -1 included, is the answer; otherwise join_met() drops the rows
    // without a partner.
    if (out->right) return keep_left ? failure() : join_met(out);
    const uint32_t* left_key = left_keys.numbers();
    key_runs right; // the right rows of each key together, in ascending order
    if (tal_err_t status = right.open(right_keys, keys.right_rows)) return status;
    // The runs are laid out and these numbers are not read again, so they go before the large
    // vectors are made.
    right_keys = {};

    const int64_t tasks = (keys.left_rows + tal_task_items - 1) / tal_task_items;
    buffer<int64_t> before(tasks + 1);
    if (!before) return tal_oom();
    // f(left row, place of its first partner, how many there are)
    auto each_left = [&](int64_t task, auto&& f) {
        for (int64_t i = task * tal_task_items; i < std::min(keys.left_rows, (task + 1) * tal_task_items); ++i) {
            // no_key is no place in `right.start` and must not be used as one; such a row counts
            // as having no partners.
            const uint32_t g = left_key[i];
            if (g == no_key) f(i, 0, 0);
            else f(i, right.start[g], right.start[g + 1] - right.start[g]);
        }
    };
    bool ran = parallel_each(tasks, [&](uint32_t, int64_t task) {
        int64_t count = 0;
        // With `keep_left` a row without partners still takes one place, for its -1. Left rows
        // with 2, 0 and 3 partners count 6 then, and 5 otherwise. The writing below must use
        // exactly as many, or tasks would run into each other's places.
        each_left(task, [&](int64_t, int64_t, int64_t n) { count += std::max<int64_t>(n, keep_left); });
        before[task] = count;
    });
    int64_t total = 0;
    for (int64_t t = 0; t < tasks && ran; ++t) {
        // Each task's count is replaced by the place of its first pair, as in join_met(). A sum
        // too large for int64_t is reported as lack of memory.
        if (__builtin_add_overflow(total, std::exchange(before[t], total), &total)) return TAL_ERR_OOM;
    }
    if (!ran) return TAL_ERR_CANCEL;
    if (total > INT64_MAX / 32) return TAL_ERR_OOM;

    constexpr int64_t many = 1 << 16;
    // Fewer than 65536 pairs are returned as lists even if there is a reader. The shorter ways
    // above do not ask the reader either.
    const bool lists = !reader || total < many;
    if (lists) {
        out->left = tal_vec_of_len(TAL_I64, total);
        out->right = tal_vec_of_len(TAL_I64, total);
        if (out->left.failed() || out->right.failed()) return tal_oom();
    } else if (failure problem = reader->open(total)) {
        return problem;
    }
    // Without `right.rows` the right rows already lie key by key, and a place is the row itself.
    const int64_t* row = right.rows ? tal_data<int64_t>(right.rows) : nullptr;
    ran = parallel_each(tasks, [&](uint32_t, int64_t task) {
        // Pairs are gathered in a block on the stack; `place` is where the block's first pair
        // belongs in the whole answer.
        int64_t left_row[join_block], right_row[join_block], place = before[task], n = 0;
        const auto pass_on = [&] {
            if (lists) {
                std::copy_n(left_row, n, tal_data<int64_t>(out->left) + place);
                std::copy_n(right_row, n, tal_data<int64_t>(out->right) + place);
            } else {
                // Several tasks may call this at once. Their places do not overlap, but blocks of
                // different tasks come in no fixed order.
                reader->read(place, {left_row, size_t(n)}, {right_row, size_t(n)});
            }
            place += std::exchange(n, 0);
        };
        each_left(task, [&](int64_t i, int64_t start, int64_t partners) {
            if (!partners && keep_left) {
                left_row[n] = i, right_row[n] = -1;
                if (++n == join_block) pass_on();
            }
            // One left row's partners may stretch over several blocks: with 3 places free, 5
            // partners go as 3 and then 2. A full block is passed on at once, so there is room
            // whenever the loop begins and `some` is at least 1.
            for (int64_t at = start, end = start + partners; at < end;) {
                const int64_t some = std::min(join_block - n, end - at);
                std::fill_n(left_row + n, some, i);
                for (int64_t k = 0; k < some; ++k) right_row[n + k] = row ? row[at + k] : at + k;
                at += some, n += some;
                if (n == join_block) pass_on();
            }
        });
        if (n) pass_on();
    });
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}

failure join_pairs(const join_keys& keys, row_pairs* out) { return pair_rows(keys, false, nullptr, out); }
// The caller must be ready for both outcomes: either `reader` was opened and given all pairs, or
// `out` holds them and the reader was not used. `out->left` may be unset there, as after
// join_met().
failure join_pairs(const join_keys& keys, const pair_reader& reader, row_pairs* out) {
    return pair_rows(keys, false, &reader, out);
}

// An estimate from a sample, not a promise: true also comes back when there are too few left rows
// for a sample or when it cannot be made. `width` is the bytes for each pair.
bool has_room_for_pairs(const join_keys& keys, int64_t width) {
    constexpr int64_t looks = 16, at_once = 256; // of files no more is expanded than lies around so few rows
    const int64_t n = keys.left_rows;
    if (keys.count < 1 || keys.count > key_limit || n < 64 * looks * at_once || tal_vm_has_room_for(n * width))
        return true;
    std::vector<ref> some;
    std::vector<tal_t*> left;
    for (int k = 0; k < keys.count; ++k) {
        ref parts[looks];
        tal_t* all[looks];
        for (int64_t i = 0; i < looks; ++i) {
            int64_t row[at_once];
            // The 16 stretches of 256 rows are spread evenly: with 1600000 left rows they start at
            // 0, 100000, 200000 and so on. The least number of rows asked for above keeps them
            // from overlapping.
            std::iota(row, row + at_once, n / looks * i);
            parts[i] = gather(keys.left[k], row, at_once);
            if (parts[i].failed()) return true; // whoever joins says what is wrong
            all[i] = parts[i];
        }
        some.push_back(tal_vec_join(all));
        if (some.back().failed()) return true;
        // `left` only points to the columns; `some` keeps them alive until the sample is joined.
        left.push_back(some.back());
    }
    row_pairs met;
    if (failure problem = join_pairs({left.data(), keys.right, keys.count, looks * at_once, keys.right_rows}, &met))
        return tal_err_from_obj(problem.get()) != TAL_ERR_OOM;
    int64_t pairs[looks] = {};
    // The stretches were joined in order, so sample row 300 belongs to stretch 300 / 256 = 1.
    // Where `met.left` is unset, the pair's number is its left row.
    for (int64_t i = 0; i < met.right->len; ++i) ++pairs[(met.left ? tal_data<int64_t>(met.left)[i] : i) / at_once];
    // A few rows may have most of the partners. But in three of four places there are at least so many:
    std::nth_element(pairs, pairs + looks / 4, pairs + looks);
    // After the partial sort, 12 of the 16 stretches have at least pairs[4] pairs. With 1024000
    // left rows and pairs[4] = 512 that makes 512 * 4000 / 4 * 3 = 1536000 pairs.
    return tal_vm_has_room_for(pairs[looks / 4] * (n / at_once) / 4 * 3 * width);
}

// The pairs of all left rows come first, then the right rows without a partner in ascending order,
// with -1 on the left. If none are added, `out->left` may still be unset.
failure join_outer(const join_keys& keys, bool right_rows_too, row_pairs* out) {
    if (failure problem = pair_rows(keys, true, nullptr, out)) return problem;
    if (!right_rows_too) return {};
    auto alone = buffer<uint8_t>(keys.right_rows + 1);
    if (!alone) return tal_oom();
    std::fill_n(alone.get(), keys.right_rows, 1);
    // -1 stands for no right row and must not be used as a place in `alone`. A right row met
    // several times is just cleared again.
    for (const int64_t row : items<int64_t>(out->right)) {
        if (row >= 0) alone[row] = 0;
    }
    const ref right = row_set::all(keys.right_rows).keep(alone.get()).numbers();
    if (right.failed()) return right.share();
    if (!right->len) return {};
    // An unset `left` has to be written out before anything can be appended. Three left rows with
    // partners 0, -1, 0 and two right rows give left 0, 1, 2, -1 and right 0, -1, 0, 1.
    const ref none = tal_vec_of_len(TAL_I64, right->len),
              left = out->left ? out->left.share() : row_set::all(keys.left_rows).numbers();
    if (none.failed() || left.failed()) return tal_oom();
    std::ranges::fill(items<int64_t>(none), -1);
    *out = {tal_vec_concat(left, none), tal_vec_concat(out->right, right)};
    if (out->left.failed() || out->right.failed()) return tal_oom();
    return {};
}

// For each left row `first` and `last` bound a stretch of places in `out->rows`, `last` not
// included; without `out->rows` the places are right rows. With `prevailing` the stretch also
// takes in the row in force when the window opens.
failure join_windows(const join_keys& keys, tal_t* right_time, tal_t* from, tal_t* to, bool prevailing,
                     row_windows* out) {
    met_rows met;
    if (met.open(keys, right_time)) {
        if (failure problem = join_windows(met.keys, met.time, from, to, prevailing, out)) return problem;
        // Places stay valid, since only what they lead to is translated into rows of the whole
        // table. If the inner call left `rows` unset, its places are numbers of met rows, and
        // `met.rows` is itself that translation.
        out->rows = out->rows ? met.in_whole(std::move(out->rows)) : std::move(met.rows);
        return out->rows.failed() ? failure(out->rows.share()) : failure();
    }
    sort_key times[3];
    row_groups left_keys, right_keys;
    key_runs right;
    tal_t* columns[] = {right_time, from, to};
    int64_t falls = 0;
    // Opened together, because the words of `from` and `to` are searched among those of the right
    // times.
    tal_err_t status = open_times(columns, 3, times);
    if (!status) status = number_keys(keys, false, &left_keys, &right_keys);
    if (!status) status = count_falls(times[0], keys.right_rows, &falls);
    if (!status) status = right.open(right_keys, keys.right_rows, &times[0], falls == 0);
    if (status) return status;
    right_keys = {};
    out->first = tal_vec_of_len(TAL_I64, keys.left_rows);
    out->last = tal_vec_of_len(TAL_I64, keys.left_rows);
    if (out->first.failed() || out->last.failed()) return tal_oom();
    const uint32_t* left_key = left_keys.numbers();
    auto *first = tal_data<int64_t>(out->first), *last = tal_data<int64_t>(out->last);
    // Each worker has its own vectors, one for each of the three searches below, so threads share
    // none.
    std::vector<std::array<std::vector<int64_t>, 3>> found(tal_pool_threads());
    // Rows without a time come first among those of a key, and none of them is the one before a window.
    const bool unknown_times = prevailing && tal_may_have_nulls(right_time);
    bool ran = parallel_range(keys.left_rows, [&](uint32_t worker, int64_t begin, int64_t end) {
        uint64_t low[join_block], high[join_block];
        for (int64_t at = begin; at < end; at += join_block) {
            int64_t n = std::min(join_block, end - at);
            times[1].words(at, n, 0, low);
            times[2].words(at, n, 0, high);
            bool from_start[join_block];
            // The search gives the last row at or before a time. For times 10, 20, 20, 30 and a
            // window from 20, it looks for 19, finds place 0, and the step below makes it 1. A
            // word of 0 cannot be lowered without wrapping round, so it is remembered in
            // `from_start`.
            for (int64_t i = 0; i < n && !prevailing; ++i) { // the first row of that time follows the last earlier one
                from_start[i] = low[i] == 0;
                low[i] -= low[i] != 0;
            }
            right.search(&left_key[at], low, n, first + at, found[worker][0]);
            right.search(&left_key[at], high, n, last + at, found[worker][1]);
            if (unknown_times) {
                constexpr uint64_t no_time[join_block] = {};
                int64_t last_unknown[join_block];
                right.search(&left_key[at], no_time, n, last_unknown, found[worker][2]);
                // If the row before the window is the last one without a time, the window starts
                // one later. The test for a negative place is needed: two searches without a
                // result are equal too, and must stay negative for the step below.
                for (int64_t i = 0; i < n; ++i) first[at + i] += first[at + i] >= 0 && first[at + i] == last_unknown[i];
            }
            for (int64_t i = at; i < at + n; ++i) {
                uint32_t key = left_key[i];
                int64_t start = key == no_key ? 0 : right.start[key];
                // Nothing lies before the window, so it starts at the first row of its key.
                if (first[i] < 0 || (!prevailing && from_start[i - at])) first[i] = start;
                else if (!prevailing) ++first[i];
                // The last place found becomes the end after it. A window that ends before it
                // starts, or has no rows, is made empty: first 3 and last 1 give 3 and 3.
                last[i] = std::max(first[i], last[i] + 1);
            }
        }
    });
    // Moved only now, when the searches are through with `right`.
    out->rows = std::move(right.rows);
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}
