/*
 * Computes one total of a column for each window of rows, where a window runs from its first row
 * up to, but not including, its last. `total_windows` picks the item type and the total, and
 * `each_window` spreads the windows over parallel tasks and collects the answers in a new vector.
 * Simple totals loop over the rows of each window anew, so overlapping windows cost their full
 * length; variances and deviations go through the words for whole columns.
 */
#include "ops/window.h"

#include <algorithm>
#include <atomic>

#include "ops/by_values.h"
#include "ops/cast.h"
#include "ops/real_total.h"
#include "ops/totals.h"
#include "runtime/pool.h"

namespace {

constexpr int64_t task_windows = 256; // a window may be long

// f(first, last) for each window, as a vector of T.
template <class T, class F>
ref each_window(const row_windows& windows, F&& f) {
    using item = typename T::item;
    int64_t n = windows.first->len;
    ref out = tal_vec_of_len(T::code, n);
    if (out.failed()) return out;
    auto *to = tal_data<item>(out);
    auto *first = tal_data<int64_t>(windows.first), *last = tal_data<int64_t>(windows.last);
    std::atomic<bool> nulls = false;
    // 600 windows make 3 tasks, the last with windows 512 to 599. Tasks write to separate items of
    // `to`; the one thing they share is `nulls`, set once at most by each.
    bool ran = parallel_each((n + task_windows - 1) / task_windows, [&](uint32_t, int64_t task) {
        bool null = false;
        for (int64_t i = task * task_windows; i < std::min(n, (task + 1) * task_windows); ++i) {
            to[i] = f(first[i], last[i]);
            null |= T::is_null(to[i]);
        }
        if (null) nulls = true;
    });
    if (nulls) out->attrs |= TAL_ATTR_HAS_NULLS;
    return ran ? std::move(out) : tal_error("cancel", nullptr);
}

template <class T>
struct totals {
    using item = typename T::item;
    static constexpr bool real = T::is_float;
    using wide = std::conditional_t<real, type_row<TAL_F64>, type_row<TAL_I64>>;

    static constexpr item top = real ? std::numeric_limits<item>::infinity() : std::numeric_limits<item>::max();

    const item* x;
    const row_windows& windows;

    static int64_t values(const item* x, int64_t a, int64_t b) {
        int64_t count = 0;
        for (int64_t i = a; i < b; ++i) count += !T::is_null(x[i]);
        return count;
    }

    // Integers are added modulo 2^64.
    ref sum() const {
        // Going through int64_t keeps the sign: -3 is added as 2^64 - 3, and with 5 the total
        // wraps to 2. Nulls add 0, so integers without any value sum to 0, not null.
        return each_window<wide>(windows, [x = x](int64_t a, int64_t b) {
            std::conditional_t<real, real_total, uint64_t> total{};
            for (int64_t i = a; i < b; ++i) {
                if constexpr (real) total.add(T::is_null(x[i]) ? 0 : double(x[i]));
                else total += T::is_null(x[i]) ? 0 : uint64_t(int64_t(x[i]));
            }
            if constexpr (real) return total.value();
            else return int64_t(total);
        });
    }

    ref product() const {
        return each_window<wide>(windows, [x = x](int64_t a, int64_t b) {
            std::conditional_t<real, double, uint64_t> product = 1;
            for (int64_t i = a; i < b; ++i) {
                if (!T::is_null(x[i])) product *= decltype(product)(x[i]);
            }
            // Without values the product is still 1, which would pass for a real answer, so the
            // values are counted.
            return values(x, a, b) ? typename wide::item(product) : wide::null();
        });
    }

    ref average() const {
        return each_window<type_row<TAL_F64>>(windows, [x = x](int64_t a, int64_t b) {
            // 128 bits hold sums that 64 cannot: two items of 9e18 add up to 1.8e19, and their
            // average is 9e18 again.
            __extension__ using whole = __int128;
            std::conditional_t<real, real_total, whole> total{};
            for (int64_t i = a; i < b; ++i) {
                if constexpr (real) total.add(T::is_null(x[i]) ? 0 : double(x[i]));
                else total += T::is_null(x[i]) ? 0 : whole(x[i]);
            }
            int64_t n = values(x, a, b);
            if (n == 0) return type_row<TAL_F64>::null();
            if constexpr (real) return total.value() / double(n);
            else return double(total) / double(n);
        });
    }

    // The null is the smallest item, so the greatest one needs no test; a NaN is not greater than anything.
    ref greatest() const {
        return each_window<T>(windows, [x = x](int64_t a, int64_t b) {
            item most = real ? -top : T::null();
            for (int64_t i = a; i < b; ++i) most = x[i] > most ? x[i] : most;
            // Integers start from the null and keep it when nothing is greater. Reals start from
            // minus infinity, which may also be a value, so only then are the values counted.
            return real && most == -top && !values(x, a, b) ? T::null() : most;
        });
    }

    ref least() const {
        return each_window<T>(windows, [x = x](int64_t a, int64_t b) {
            item least = top;
            // Here nulls need a test, since the null of integers would win as the smallest item.
            for (int64_t i = a; i < b; ++i) least = !T::is_null(x[i]) && x[i] < least ? x[i] : least;
            return least == top && !values(x, a, b) ? T::null() : least;
        });
    }

    ref first() const {
        return each_window<T>(windows, [x = x](int64_t a, int64_t b) {
            while (a < b && T::is_null(x[a])) ++a;
            return a < b ? x[a] : T::null();
        });
    }
    ref last() const {
        return each_window<T>(windows, [x = x](int64_t a, int64_t b) {
            while (a < b && T::is_null(x[b - 1])) --b;
            return a < b ? x[b - 1] : T::null();
        });
    }
};

// What needs all values at once is left to the word that computes it for a whole column.
ref by_word(ref (*word)(tal_t*), const tal_t* column, const row_windows& windows) {
    return each_window<type_row<TAL_F64>>(windows, [=](int64_t a, int64_t b) { return value_of_stretch(word, column, a, b); });
}

}

ref total_windows(window_total what, tal_t* column, const row_windows& windows) {
    if (what == window_total::count) {
        // Rows are counted, nulls included, and before the type is looked at, so any column will
        // do.
        return each_window<type_row<TAL_I64>>(windows, [](int64_t a, int64_t b) { return b - a; });
    }
    return with_type(column->type, [&]<class T>(type_tag<T>) -> ref {
        if constexpr (T::cls == type_class::guid || T::cls == type_class::symbol || T::cls == type_class::character) {
            return tal_error("type", "window-join: aggregation source must be numeric, got %s", tal_type_name(column->type));
        } else {
            totals<T> all{tal_data<typename T::item>(column), windows};
            switch (what) {
            case window_total::sum: {
                // Sums come as longs or doubles; those of durations are cast back to the column's
                // own type.
                ref sums = all.sum();
                return sums.failed() || T::cls != type_class::duration ? std::move(sums) : cast_items(T::code, sums);
            }
            case window_total::prd: return all.product();
            case window_total::avg: return all.average();
            case window_total::min: return all.least();
            case window_total::max: return all.greatest();
            case window_total::first: return all.first();
            case window_total::last: return all.last();
            // `var` and `dev` are of a population, `svar` and the default of a sample: 1 2 3 4 has
            // the variance 1.25 as the first and about 1.67 as the second. A new kind without a
            // case of its own would end in the default.
            case window_total::var: return by_word(tal_var_pop_fn, column, windows);
            case window_total::dev: return by_word(tal_dev_fn, column, windows);
            case window_total::svar: return by_word(tal_var_fn, column, windows);
            default: return by_word(tal_stddev_fn, column, windows);
            }
        }
    });
}
