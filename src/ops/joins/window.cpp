// An aggregate is a state that takes in items and other states. Each window is folded on its own; where windows overlap
// much, the states of every 64 items are worked out once, and of every 64 of these, and a window is put together from
// them.
#include "ops/joins/window.h"

#include <algorithm>
#include <atomic>

#include "ops/groups/by_values.h"
#include "ops/items/cast.h"
#include "ops/items/lanes.h"
#include "ops/rows/buffer.h"
#include "ops/totals/real_total.h"
#include "ops/totals/totals.h"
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
    auto* to = tal_data<item>(out);
    auto *first = tal_data<int64_t>(windows.first), *last = tal_data<int64_t>(windows.last);
    std::atomic<bool> nulls = false;
    // Tasks write separate stretches of `to`, so the flag for nulls is all they share: 600 windows
    // make the tasks 0 to 255, 256 to 511 and 512 to 599. Each gathers its nulls in a local first
    // and touches the atomic once at most.
    bool ran = parallel_each((n + task_windows - 1) / task_windows, [&](uint32_t, int64_t task) {
        bool null = false;
        for (int64_t i = task * task_windows; i < std::min(n, (task + 1) * task_windows); ++i) {
            to[i] = f(first[i], last[i]);
            null |= T::is_null(to[i]);
        }
        if (null) nulls = true;
    });
    if (nulls) out->attrs |= TAL_ATTR_HAS_NULLS;
    // A run that was cut short leaves items unwritten, so the vector is dropped and not handed
    // out.
    return ran ? std::move(out) : tal_error("cancel", nullptr);
}

// An aggregate as a state that takes in items and other states.
template <class T>
using wide = std::conditional_t<T::is_float, type_row<TAL_F64>, type_row<TAL_I64>>;

template <class T>
struct sum_of { // integers modulo 2^64
    using result = wide<T>;
    std::conditional_t<T::is_float, real_total, uint64_t> total{};
    void add(typename T::item x) {
        if constexpr (T::is_float) total.add(T::is_null(x) ? 0 : double(x));
        else total += T::is_null(x) ? 0 : uint64_t(int64_t(x));
    }
    void merge(const sum_of& other) {
        if constexpr (T::is_float) total.merge(other.total);
        else total += other.total;
    }
    typename result::item value() const {
        if constexpr (T::is_float) return total.value();
        else return int64_t(total);
    }
};

template <class T>
struct average_of {
    using result = type_row<TAL_F64>;
    // 2^63 items of the size 2^63 come to 2^126, so a whole column of 64-bit integers cannot
    // overflow this total.
    __extension__ using whole = __int128;
    std::conditional_t<T::is_float, real_total, whole> total{};
    int64_t count = 0;
    void add(typename T::item x) {
        bool null = T::is_null(x);
        // Nulls count neither above nor below the line: 2, null and 4 give 6 / 2 = 3. A window
        // with nothing but nulls keeps a count of 0, and value() answers null before it would
        // divide.
        count += !null;
        if constexpr (T::is_float) total.add(null ? 0 : double(x));
        else total += null ? 0 : whole(x);
    }
    void merge(const average_of& other) {
        count += other.count;
        if constexpr (T::is_float) total.merge(other.total);
        else total += other.total;
    }
    double value() const {
        if (!count) return result::null();
        if constexpr (T::is_float) return total.value() / double(count);
        else return double(total) / double(count);
    }
};

template <class T>
struct product_of {
    using result = wide<T>;
    std::conditional_t<T::is_float, double, uint64_t> product = 1;
    // Tells a window without values, whose answer is null, from one whose values multiply to 1.
    bool any = false;
    void add(typename T::item x) {
        if (T::is_null(x)) return;
        any = true;
        product *= decltype(product)(x);
    }
    void merge(const product_of& other) {
        any |= other.any;
        product *= other.product;
    }
    typename result::item value() const { return any ? typename result::item(product) : result::null(); }
};

template <class T, bool Greatest>
struct extreme_of {
    using result = T;
    using item = typename T::item;
    item most = extreme_start<T, !Greatest>();
    // `most` holds a start value from the beginning, which could pass for an item; only this flag
    // says whether a value came.
    bool any = false;
    void add(item x) {
        bool null = T::is_null(x);
        any |= !null;
        // Always assigns, so that there is no branch for each item. A null must lose explicitly,
        // as its bits may compare as smaller than every value.
        most = !null && (Greatest ? x > most : x < most) ? x : most;
    }
    void merge(const extreme_of& other) {
        any |= other.any;
        most = (Greatest ? other.most > most : other.most < most) ? other.most : most;
    }
    item value() const { return any ? most : T::null(); }
};

// Where windows overlap much, what they share is added up once: a state for every 64 items, and for every 64 of these.
template <class State, class Item>
class state_levels {
public:
    static constexpr int64_t fan = 64;

    explicit state_levels(const Item* items) : x(items) {}

    bool open(int64_t n) {
        // Division rounds down, so only full blocks get a state. The items behind the last full
        // block are read one by one in over().
        level[0] = buffer<State>(n / fan);
        level[1] = buffer<State>(n / fan / fan);
        if (!level[0] || !level[1]) return false;
        bool ran = parallel_range(n / fan, [&](uint32_t, int64_t start, int64_t end) {
            for (int64_t i = start; i < end; ++i) level[0][i] = plain(i * fan, (i + 1) * fan);
        });
        // The second level is merged from the first, so it can start only when the first is
        // complete.
        return ran && parallel_range(n / fan / fan, [&](uint32_t, int64_t start, int64_t end) {
                   for (int64_t i = start; i < end; ++i) level[1][i] = merged(0, i * fan, (i + 1) * fan);
               });
    }

    // Cuts a window into loose items at both ends, states of 64 items further in, and states of
    // 4096 in the middle. For 100 to 10000, first is 2, last 156, high 1 and top 2: items 100 to
    // 127, small states 2 to 63, the large state 1, small states 128 to 155, and items 9984 to
    // 9999.
    State over(int64_t a, int64_t b) const {
        // Without open() there are no levels and every window is folded plainly. A length of at
        // least 256 also makes sure that first lies before last below, so that no item is taken
        // twice.
        if (!level[0] || b - a < 4 * fan) return plain(a, b);
        int64_t first = (a + fan - 1) / fan, last = b / fan, high = (first + fan - 1) / fan, top = last / fan;
        State state = plain(a, first * fan);
        if (high < top) {
            state.merge(merged(0, first, high * fan));
            state.merge(merged(1, high, top));
            // The large states reach up to here; the small ones go on from this place. Where no
            // large state fits, first stays and the small ones cover the whole middle.
            first = top * fan;
        }
        state.merge(merged(0, first, last));
        state.merge(plain(last * fan, b));
        return state;
    }

private:
    State plain(int64_t a, int64_t b) const {
        State state;
        for (int64_t i = a; i < b; ++i) state.add(x[i]);
        return state;
    }
    State merged(int which, int64_t a, int64_t b) const {
        State state;
        for (int64_t i = a; i < b; ++i) state.merge(level[which][i]);
        return state;
    }
    const Item* x;
    buffer<State> level[2];
};

template <class T, class State>
ref fold_windows(const tal_t* column, const row_windows& windows) {
    state_levels<State, typename T::item> items(tal_data<typename T::item>(column));
    auto *first = tal_data<int64_t>(windows.first), *last = tal_data<int64_t>(windows.last);
    double rows = 0;
    for (int64_t i = 0; i < windows.first->len; ++i) rows += double(last[i] - first[i]);
    // Levels pay when items are read more than four times on average. For a million rows, 100,000
    // windows of 50 rows read 5 million items and get them; windows of 30 rows read 3 million and
    // do not.
    if (rows > 4.0 * double(column->len) && !items.open(column->len)) return tal_oom();
    return each_window<typename State::result>(windows, [&](int64_t a, int64_t b) { return items.over(a, b).value(); });
}

// The first or last value, past nulls.
template <class T, bool First>
ref outermost(const tal_t* column, const row_windows& windows) {
    // Walks inwards from one end until it meets a value, so the cost is the run of nulls at that
    // end. Empty windows and those with only nulls end with a == b and give null.
    return each_window<T>(windows, [x = tal_data<typename T::item>(column)](int64_t a, int64_t b) {
        while (a < b && T::is_null(x[First ? a : b - 1])) First ? ++a : --b;
        return a < b ? x[First ? a : b - 1] : T::null();
    });
}

// What needs all values at once is left to the word that computes it for a whole column.
ref by_word(ref (*word)(tal_t*), const tal_t* column, const row_windows& windows) {
    // Each window is computed from its items alone, so overlapping windows share no work here, and
    // the answer is a float whatever the column's type.
    return each_window<type_row<TAL_F64>>(windows,
                                          [=](int64_t a, int64_t b) { return value_of_stretch(word, column, a, b); });
}

} // namespace

ref total_windows(agg op, tal_t* column, const row_windows& windows) {
    // Comes before the type is looked at, as the column plays no part. The count is the number of
    // rows, nulls among them.
    if (op == agg::count) {
        return each_window<type_row<TAL_I64>>(windows, [](int64_t a, int64_t b) { return b - a; });
    }
    return with_type(column->type, [&]<class T>(type_tag<T>) -> ref {
        if constexpr (T::cls == type_class::guid || T::cls == type_class::symbol || T::cls == type_class::character) {
            return tal_error("type", "window-join: aggregation source must be numeric, got %s",
                             tal_type_name(column->type));
        } else {
            switch (op) {
            case agg::sum: {
                ref sums = fold_windows<T, sum_of<T>>(column, windows);
                // sum_of widens to 64-bit integers and so loses the type of a duration; the cast
                // gives it back. A failed sum is passed on as it is.
                return sums.failed() || T::cls != type_class::duration ? std::move(sums) : cast_items(T::code, sums);
            }
            case agg::prd: return fold_windows<T, product_of<T>>(column, windows);
            case agg::avg: return fold_windows<T, average_of<T>>(column, windows);
            case agg::min: return fold_windows<T, extreme_of<T, false>>(column, windows);
            case agg::max: return fold_windows<T, extreme_of<T, true>>(column, windows);
            case agg::first: return outermost<T, true>(column, windows);
            case agg::last: return outermost<T, false>(column, windows);
            case agg::med: return by_word(med_fn, column, windows);
            case agg::var: return by_word(var_pop_fn, column, windows);
            case agg::dev: return by_word(dev_fn, column, windows);
            case agg::svar: return by_word(var_fn, column, windows);
            // Whatever has no case of its own ends up here, so callers should ask has_windows()
            // first.
            default: return by_word(stddev_fn, column, windows);
            }
        }
    });
}
