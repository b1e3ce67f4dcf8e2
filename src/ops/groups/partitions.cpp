// The rows are laid out partition after partition, sorted within each, and every function walks along them.
#include "ops/groups/partitions.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <mutex>
#include <numeric>

#include "ops/items/cast.h"
#include "ops/keys/row_groups.h"
#include "ops/order/sort.h"
#include "ops/rows/gather.h"
#include "ops/totals/real_total.h"
#include "runtime/pool.h"

namespace {

// The unit of work where threads share one long partition.
constexpr int64_t rows_of_stretch = 1 << 16;

// ---- partitions --------------------------------------------------------------------------------------------

// Many tables are in the order that is asked for.
bool is_sorted(const sort_key& key, int64_t n) {
    if (!key.one_word()) return false;
    std::atomic<bool> falls = false;
    const bool all = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) {
        constexpr int64_t most = 1024;
        uint64_t words[most];
        // Each range starts one row early and each block repeats the last row of the one before: 0
        // to 1023, then 1023 to 2046. Otherwise a fall between two blocks or two threads would go
        // unseen.
        for (int64_t at = std::max<int64_t>(0, start - 1); at < end && !falls; at += most - 1) {
            const int64_t count = std::min(most, end - at);
            key.words(at, count, 0, words);
            if (!std::is_sorted(words, words + count)) falls = true;
        }
    });
    return all && !falls;
}

// Fills `rows` and `start`, so that partition g is rows[start[g]] up to rows[start[g + 1]]. With
// partitions, their number is the first sort key, which keeps the rows of each together.
failure lay_out(const window_frame& frame, int64_t n, row_groups* out) {
    const bool parts = !frame.by.empty();
    if (parts) {
        key_rows keys;
        if (failure problem = keys.open(frame.by.data(), int(frame.by.size()))) return problem;
        if (failure problem = group_rows(keys, out)) return problem;
    }
    std::vector<sort_key> keys(frame.order.size() + parts);
    tal_t* number = out->group;
    if (parts) {
        if (tal_err_t status = keys[0].open(number, false, true)) return status;
    }
    for (size_t i = 0; i < frame.order.size(); ++i) {
        const bool descends = i < frame.descends.size() && frame.descends[i];
        if (tal_err_t status = keys[i + parts].open(frame.order[i], descends, descends)) return status;
    }
    // keys.back() is the only column of the order here. Without an order it is not touched, as
    // there may be no key at all.
    const bool sorted = frame.order.empty() || (frame.order.size() == 1 && is_sorted(keys.back(), n));
    // Rows already in order need only be collected by partition, which saves the sort.
    if (parts && sorted) return collect_rows(out);

    out->rows = buffer<int64_t>(n);
    if (!parts) out->count = 1;
    out->start = buffer<int64_t>::zeroed(out->count + 1);
    if (!out->rows || !out->start) return TAL_ERR_OOM;
    if (sorted) std::iota(out->rows.get(), out->rows.get() + n, 0);
    else if (failure problem = sort_rows(keys.data(), int(keys.size()), n, out->rows.get())) return problem;
    if (!parts) out->start[1] = n;
    // Counts each partition one place further on, then adds up: the numbers 0, 1, 0 give 0, 2, 1
    // and then 0, 2, 3, where each partition starts and ends.
    for (int64_t i = 0; parts && i < n; ++i) ++out->start[out->numbers()[i] + 1];
    for (int64_t g = 0; parts && g < out->count; ++g) out->start[g + 1] += out->start[g];
    return {};
}

// f(rows, n) for each partition, many of them at once. Where one has more rows than a thread ought to take, all threads
// share it, which is what `shared` asks for.
template <class F, class Shared>
failure each_partition(const row_groups& groups, F&& f, Shared&& shared) {
    constexpr int64_t rows_of_task = 1 << 14;
    const int64_t *start = groups.start.get(), *end = start + groups.count;
    // With few rows or many threads, the bound is 262144 rows.
    const int64_t most = std::max(*end / tal_pool_threads(), 4 * rows_of_stretch);
    std::mutex guard;
    std::vector<const int64_t*> longer;
    bool done = parallel_each(*end / rows_of_task + 1, [&](uint32_t, int64_t task) {
        // A task takes the partitions that start within its 16384 rows: one that starts at 20000
        // belongs to task 1 alone, however far it reaches. So small partitions share a task and
        // none is done twice.
        const int64_t* g = std::lower_bound(start, end, task * rows_of_task);
        for (; g < end && *g < (task + 1) * rows_of_task; ++g) {
            if (g[1] - g[0] <= most) {
                f(groups.rows.get() + g[0], g[1] - g[0]);
            } else {
                // Tasks run at the same time, so the list needs the lock. Its partitions wait
                // until all tasks are over, and then come one by one, each on all threads.
                const std::lock_guard lock(guard);
                longer.push_back(g);
            }
        }
    });
    for (const int64_t* g : longer) done = done && shared(groups.rows.get() + g[0], g[1] - g[0]);
    return done ? failure() : failure(tal_error("cancel", "interrupted"));
}

// f(stretch, from, to) for stretches of n rows, on all threads.
template <class F>
bool each_stretch(int64_t n, F&& f) {
    return parallel_each((n + rows_of_stretch - 1) / rows_of_stretch, [&](uint32_t, int64_t stretch) {
        f(size_t(stretch), stretch * rows_of_stretch, std::min(n, (stretch + 1) * rows_of_stretch));
    });
}

// What was seen runs along each partition: add(seen, rows, k) takes row k in, and tell(seen, row) says what it is for a
// row: after each of them, or after all.
template <class Seen, class Add, class Tell>
failure run_along(const row_groups& groups, bool running, Add&& add, Tell&& tell) {
    const auto walk = [&](Seen seen, const int64_t* rows, int64_t from, int64_t to) {
        for (int64_t k = from; k < to; ++k) {
            add(seen, rows, k);
            if (running) tell(seen, rows[k]);
        }
        return seen;
    };
    const auto whole = [&](const int64_t* rows, int64_t n) {
        const Seen seen = walk({}, rows, 0, n);
        for (int64_t k = 0; !running && k < n; ++k) tell(seen, rows[k]);
    };
    return each_partition(groups, whole, [&](const int64_t* rows, int64_t n) {
        // before[0] stays empty and stretch i goes to i + 1. Where n is a multiple of the stretch,
        // one more empty place is left at the end, which does no harm to the total in back().
        std::vector<Seen> before(size_t(n / rows_of_stretch + 2)); // each stretch, and in the end all of them
        const auto look = [&](size_t stretch, int64_t from, int64_t to) {
            Seen seen;
            for (int64_t k = from; k < to; ++k) add(seen, rows, k);
            before[stretch + 1] = seen;
        };
        if (!each_stretch(n, look)) return false;
        // Now before[i] holds all that precedes stretch i, merged from left to right. The second
        // pass can therefore start every stretch at once, though it has to call `add` for each row
        // again when running.
        for (size_t i = 1; i < before.size(); ++i) {
            Seen all = before[i - 1];
            all.merge(before[i]);
            before[i] = all;
        }
        return each_stretch(n, [&](size_t stretch, int64_t from, int64_t to) {
            if (running) (void)walk(before[stretch], rows, from, to);
            else
                for (int64_t k = from; k < to; ++k) tell(before.back(), rows[k]);
        });
    });
}

// ---- totals ------------------------------------------------------------------------------------------------

// What has been seen of a partition; Number is the type of the answer's items.
template <class Number>
struct sum_so_far {
    std::conditional_t<std::is_floating_point_v<Number>, real_total, int64_t> total = {};
    void add(Number x) {
        // Whole numbers are added unsigned, so that a total beyond 64 bits wraps around instead of
        // being undefined.
        if constexpr (std::is_floating_point_v<Number>) total.add(x);
        else total = Number(uint64_t(total) + uint64_t(x));
    }
    void merge(const sum_so_far& other) {
        if constexpr (std::is_floating_point_v<Number>) total.merge(other.total);
        else add(other.total);
    }
    Number value(Number null) const {
        // A float total that is infinite or NaN becomes null. A whole one without any values is 0.
        if constexpr (std::is_floating_point_v<Number>) return std::isfinite(total.value()) ? total.value() : null;
        else return total;
    }
};
struct average_so_far {
    real_total total;
    int64_t count = 0;
    void add(double x) { total.add(x), ++count; }
    void merge(const average_so_far& other) { total.merge(other.total), count += other.count; }
    double value(double null) const {
        // Only values that are not null were counted, so a partition without any gets null instead
        // of a division by zero.
        return count && std::isfinite(total.value()) ? total.value() / double(count) : null;
    }
};
// `best` means nothing until `any` is set. That is why merge asks for it: the 0 of an empty
// stretch would else win as the least of 5 and 7.
template <class Number, bool Greatest>
struct extreme_so_far {
    Number best = 0;
    bool any = false;
    void add(Number x) {
        if (!any || (Greatest ? x > best : x < best)) best = x;
        any = true;
    }
    void merge(const extreme_so_far& other) {
        if (other.any) add(other.best);
    }
    Number value(Number null) const { return any ? best : null; }
};

// Nulls are left out before they reach `seen`, yet their rows get an answer too. Every row is in
// one partition, so threads write to different places of `out`.
template <class Seen, class To, class From>
ref total_along(const row_groups& groups, const tal_t* column, bool running) {
    ref out = tal_vec_of_len(To::code, column->len);
    if (out.failed()) return out;
    const auto* from = tal_data<typename From::item>(column);
    auto* to = tal_data<typename To::item>(out);
    const auto add = [from](Seen& seen, const int64_t* rows, int64_t k) {
        const auto x = from[rows[k]];
        if (!From::is_null(x)) seen.add(x);
    };
    const auto tell = [to](const Seen& seen, int64_t row) { to[row] = seen.value(To::null()); };
    if (failure problem = run_along<Seen>(groups, running, add, tell)) return problem;
    tal_vec_mark_nulls(out);
    return out;
}

// Sums of whole numbers, flags and times come as 64-bit integers and those of floats as doubles.
// Least and greatest keep a temporal type but widen other items in the same way. Words other than
// sum, avg and min are taken for the greatest.
ref total(const row_groups& groups, window_word word, const tal_t* column, bool running) {
    const auto no_numbers = [column] {
        return tal_error("type", "window: expected numbers, got %s", tal_type_name(column->type));
    };
    if (!tal_is_vector(column) || column->type > TAL_TIME) return no_numbers();
    return with_type(column->type, [&]<class T>(type_tag<T>) -> ref {
        constexpr bool is_counted =
            T::is_number || T::is_temporal || T::cls == type_class::boolean || T::cls == type_class::byte;
        if constexpr (!is_counted) {
            return no_numbers();
        } else {
            using number = type_row<T::is_float ? TAL_F64 : TAL_I64>;
            using same = std::conditional_t<T::is_temporal, T, number>;
            using item = typename same::item;
            switch (word) {
            case window_word::sum:
                return total_along<sum_so_far<typename number::item>, number, T>(groups, column, running);
            case window_word::avg: return total_along<average_so_far, type_row<TAL_F64>, T>(groups, column, running);
            case window_word::min: return total_along<extreme_so_far<item, false>, same, T>(groups, column, running);
            default: return total_along<extreme_so_far<item, true>, same, T>(groups, column, running);
            }
        }
    });
}

// ---- places of rows, and other rows ------------------------------------------------------------------------

// number(rows, k, n) for row k of n in its partition.
template <class F>
ref number_along(const row_groups& groups, int64_t n, F&& number) {
    ref out = tal_vec_of_len(TAL_I64, n);
    if (out.failed()) return out;
    int64_t* to = tal_data<int64_t>(out);
    const auto write = [&](const int64_t* rows, int64_t from, int64_t end, int64_t count) {
        for (int64_t k = from; k < end; ++k) to[rows[k]] = number(rows, k, count);
    };
    failure problem = each_partition(
        groups, [&](const int64_t* rows, int64_t count) { write(rows, 0, count, count); },
        [&](const int64_t* rows, int64_t count) {
            return each_stretch(count, [&](size_t, int64_t from, int64_t end) { write(rows, from, end, count); });
        });
    return problem ? ref(std::move(problem)) : std::move(out);
}

// Where the order's columns changed.
struct changes_so_far {
    int64_t count = 0, last = 0;
    void merge(const changes_so_far& later) { count += later.count, last = std::max(last, later.last); }
};

// Rows of a partition that agree in the order's columns have one rank.
ref rank(const row_groups& groups, const window_frame& frame, int64_t n, bool dense) {
    // Without an order, all rows of a partition are equal.
    if (frame.order.empty()) return number_along(groups, n, [](const int64_t*, int64_t, int64_t) { return 1; });
    key_rows keys;
    row_groups equal;
    if (failure problem = keys.open(frame.order.data(), int(frame.order.size()))) return problem;
    // Rows get the same number here when they agree in all columns of the order, so comparing two
    // numbers replaces comparing the columns.
    if (failure problem = group_rows(keys, &equal)) return problem;
    const uint32_t* number = equal.numbers();
    ref out = tal_vec_of_len(TAL_I64, n);
    if (out.failed()) return out;
    int64_t* to = tal_data<int64_t>(out);
    failure problem = run_along<changes_so_far>(
        groups, true,
        [number](changes_so_far& seen, const int64_t* rows, int64_t k) {
            // The first row of a partition has none before it. At the start of a later stretch, k
            // is not 0, and the row before is the last of the stretch before.
            if (k && number[rows[k]] != number[rows[k - 1]]) ++seen.count, seen.last = k;
        },
        [to, dense](const changes_so_far& seen, int64_t row) { to[row] = 1 + (dense ? seen.count : seen.last); });
    return problem ? ref(std::move(problem)) : std::move(out);
}

// Brings small whole numbers and flags to 64-bit integers and small floats to doubles; other types
// pass as they are.
ref widened(ref x) {
    if (x.failed()) return x;
    const bool whole = x->type == TAL_B8 || x->type == TAL_U8 || x->type == TAL_I16 || x->type == TAL_I32;
    return whole ? cast_items(TAL_I64, x) : x->type == TAL_F32 ? cast_items(TAL_F64, x) : std::move(x);
}

// place(k, n): which row of the partition gives its item to row k; outside of it, none does.
template <class F>
ref item_along(const row_groups& groups, tal_t* column, F&& place) {
    // First finds the row to take from, or -1 for none, and then gathers all items in one go.
    const ref from = number_along(groups, column->len, [&](const int64_t* rows, int64_t k, int64_t n) {
        const int64_t at = place(k, n);
        return at >= 0 && at < n ? rows[at] : -1;
    });
    if (from.failed()) return from.share();
    // Flags and bytes have no null of their own.
    const ref source = column->type == TAL_B8 || column->type == TAL_U8 ? widened(share(column)) : share(column);
    // Types with a null of their own are widened only after gathering. For flags and bytes the
    // second call changes nothing.
    return source.failed() ? source.share() : widened(gather(source, tal_data<int64_t>(from), from->len));
}

// Rests on the order of window_word: whatever stands up to ntile does without a column.
bool counts_rows(window_word word) { return word <= window_word::ntile || word == window_word::count; }

ref values_of(const window_frame& frame, const row_groups& groups, const window_call& call, int64_t n) {
    // A missing or negative number counts as 1.
    const int64_t p = std::max<int64_t>(1, call.number);
    const bool running = frame.running;
    // A word that needs a column but has none gives nulls in every row.
    if (!call.column && !counts_rows(call.word)) {
        ref none = number_along(groups, n, [](const int64_t*, int64_t, int64_t) { return type_row<TAL_I64>::null(); });
        if (!none.failed()) tal_vec_mark_nulls(none);
        return none;
    }
    switch (call.word) {
    case window_word::row_number:
        return number_along(groups, n, [](const int64_t*, int64_t k, int64_t) { return k + 1; });
    case window_word::count:
        return number_along(groups, n,
                            [&](const int64_t*, int64_t k, int64_t count) { return running ? k + 1 : count; });
    case window_word::ntile:
        return number_along(groups, n, [&](const int64_t*, int64_t k, int64_t count) {
            // The product may exceed 64 bits. Five rows in two parts give 0, 0, 0, 1, 1 before the
            // 1 is added.
            return int64_t(static_cast<__int128>(k) * p / count) + 1;
        });
    case window_word::rank: return rank(groups, frame, n, false);
    case window_word::dense_rank: return rank(groups, frame, n, true);
    case window_word::lag: return item_along(groups, call.column, [&](int64_t k, int64_t) { return k - p; });
    case window_word::lead:
        // Compares p with the rows that are left, as k + p could overflow for a huge p.
        return item_along(groups, call.column, [&](int64_t k, int64_t count) { return p < count - k ? k + p : -1; });
    case window_word::first: return item_along(groups, call.column, [](int64_t, int64_t) { return 0; });
    case window_word::last:
        // When running, the last row so far is the row itself.
        return item_along(groups, call.column, [&](int64_t k, int64_t count) { return running ? k : count - 1; });
    case window_word::nth: return item_along(groups, call.column, [&](int64_t, int64_t) { return p - 1; });
    default: return total(groups, call.word, call.column, running);
    }
}

} // namespace

// The rows are laid out once for all calls. The first failure ends the work, and the failed answer
// stays at the end of `out`.
failure window_values(const window_frame& frame, const std::vector<window_call>& calls, int64_t rows,
                      std::vector<ref>* out) {
    row_groups groups;
    if (failure problem = lay_out(frame, rows, &groups)) return problem;
    for (const window_call& call : calls) {
        out->push_back(values_of(frame, groups, call, rows));
        if (out->back().failed()) return out->back().share();
    }
    return {};
}
