// Each item costs the same, however long the window: running totals carry one value along, and moving ones are put
// together from two that were kept (`each_window`).
#include "ops/totals/running.h"

#include <cmath>
#include <memory>
#include <new>

#include "ops/items/lanes.h"

namespace {

bool is_number(const tal_t* x) { return x->type == TAL_B8 || (x->type >= TAL_U8 && x->type <= TAL_F64); }
bool is_time(const tal_t* x) { return x->type >= TAL_TIMESTAMP && x->type <= TAL_TIME; }
bool is_duration(const tal_t* x) { return is_time(x) && type_infos[x->type].cls == type_class::duration; }

ref no_numbers(const char* verb, const tal_t* x) {
    return tal_error("type", "%s: expects a vector of numbers, got %s", verb, tal_type_name(x->type));
}

// A new vector of n items made by `item(i)`, which may carry something along.
template <class Item, class F>
ref make(int8_t type, int64_t n, F item) {
    ref out = tal_vec_of_len(type, n);
    if (out.failed()) return out;
    Item* to = tal_data<Item>(out);
    for (int64_t i = 0; i < n; ++i) to[i] = Item(item(i));
    tal_vec_mark_nulls(out);
    return out;
}

// ---- up to each item ----

// Integers add and multiply in 64 bits and wrap; narrow ones answer ints, durations their like.
template <class T>
ref running_sum(const tal_t* x, bool product) {
    const auto* items = tal_data<typename T::item>(x);
    auto run = [&]<class Total>(Total total) {
        return [=](int64_t i) mutable {
            if (!T::is_null(items[i])) total = product ? total * Total(items[i]) : total + Total(items[i]);
            return total;
        };
    };
    if constexpr (T::is_float) return make<typename T::item>(x->type, x->len, run(product ? 1.0 : 0.0));
    else if (is_duration(x)) return make<typename T::item>(x->type, x->len, run(uint64_t(0)));
    else if (x->type == TAL_I64 || x->type == TAL_U8) return make<int64_t>(TAL_I64, x->len, run(uint64_t(product)));
    else return make<int32_t>(TAL_I32, x->len, run(uint64_t(product)));
}

template <class T>
ref running_extreme(const tal_t* x, bool greatest) {
    using item = typename T::item;
    const item* items = tal_data<item>(x);
    item best = greatest ? extreme_start<T, false>() : extreme_start<T, true>();
    if (x->type == TAL_B8) best = !greatest;
    return make<item>(x->type, x->len, [=](int64_t i) mutable {
        const item v = items[i];
        if (!T::is_null(v) && (greatest ? v > best : v < best)) best = v;
        return best;
    });
}

template <class T>
ref running_average(const tal_t* x) {
    const auto* items = tal_data<typename T::item>(x);
    return make<double>(TAL_F64, x->len, [=, sum = 0.0, count = int64_t{0}](int64_t i) mutable {
        if (!T::is_null(items[i])) sum += double(items[i]), ++count;
        return count ? sum / double(count) : type_row<TAL_F64>::null();
    });
}

// ---- windows ----

// Cuts the items into blocks as long as the window. A window is then the end of one block and the start
// of the next: totals from each block's end backward are kept, totals from its start run along. So an
// item is merged three times whatever the window, and nothing that left a window is left in its total.
//
//   block before           this block
//   . . . [ends[j] . . .] [start . . . i] . .
template <class Total, class Load, class Merge, class Emit>
bool each_window(int64_t n, int64_t window, Total none, Load load, Merge merge, Emit emit) {
    window = std::min(window, n);
    std::unique_ptr<Total[]> ends(new (std::nothrow) Total[size_t(window)]);
    if (!ends) return false;
    for (int64_t block = 0; block < n; block += window) {
        Total start = none;
        const int64_t end = std::min(block + window, n);
        for (int64_t i = block; i < end; ++i) {
            start = merge(start, load(i));
            const int64_t j = i - block + 1;
            emit(i, block && j < window ? merge(ends[size_t(j)], start) : start);
        }
        if (end == n) break;
        Total from_end = none;
        for (int64_t j = window; j-- > 0;) ends[size_t(j)] = from_end = merge(load(block + j), from_end);
    }
    return true;
}

// Items counted, their mean, and the squares of what lies between them and it. The mean is counted from one of the items,
// near which it has all its digits.
struct deviations {
    double count, item, mean, squares;
};
deviations merge_deviations(const deviations& a, const deviations& b) {
    if (a.count == 0 || b.count == 0) return a.count == 0 ? b : a;
    const double count = a.count + b.count, apart = (b.item - a.item) + (b.mean - a.mean);
    return {count, a.item, a.mean + apart * b.count / count,
            a.squares + b.squares + apart * apart * a.count * b.count / count};
}

int8_t moving_type(moving_total what, int8_t type) {
    switch (what) {
    case moving_total::count: return TAL_I64;
    case moving_total::deviation: return TAL_F64;
    case moving_total::maximum:
    case moving_total::minimum: return type;
    case moving_total::sum: break;
    }
    switch (type) { // of a difference
    case TAL_B8:
    case TAL_U8:
    case TAL_I16:
    case TAL_MONTH:
    case TAL_DATE: return TAL_I32;
    case TAL_TIMESTAMP: return TAL_TIMESPAN;
    case TAL_DATETIME: return TAL_F64;
    default: return type;
    }
}

template <class T>
bool fill_windows(moving_total what, int64_t window, const tal_t* x, tal_t* out) {
    using item = typename T::item;
    const item* items = tal_data<item>(x);
    auto run = [&]<class Out>(type_tag<Out>, auto none, auto load, auto merge, auto finish) {
        return each_window(x->len, window, none, load, merge,
                           [&, to = tal_data<Out>(out)](int64_t i, const auto& total) { to[i] = Out(finish(total)); });
    };
    auto add = [](auto a, auto b) { return a + b; };
    auto as_it_is = [](auto total) { return total; };
    switch (what) {
    case moving_total::sum: {
        using total = std::conditional_t<T::is_float, double, uint64_t>;
        using result = std::conditional_t<T::is_float || sizeof(item) == 8, item, int32_t>;
        return run(
            type_tag<result>{}, total(0), [=](int64_t i) { return T::is_null(items[i]) ? total(0) : total(items[i]); },
            add, as_it_is);
    }
    case moving_total::count:
        return run(
            type_tag<int64_t>{}, int64_t{0}, [=](int64_t i) { return int64_t{!T::is_null(items[i])}; }, add, as_it_is);
    case moving_total::maximum:
        return run(
            type_tag<item>{}, extreme_start<T, false>(),
            [=](int64_t i) { return T::is_null(items[i]) ? extreme_start<T, false>() : items[i]; },
            [](item a, item b) { return a > b ? a : b; }, as_it_is);
    case moving_total::minimum: // an integer's null is the smallest item by itself
        return run(
            type_tag<item>{}, extreme_start<T, true>(), [=](int64_t i) { return items[i]; },
            [](item a, item b) { return a < b || T::is_null(a) ? a : b; }, as_it_is);
    case moving_total::deviation:
        return run(
            type_tag<double>{}, deviations{},
            [=](int64_t i) {
                return T::is_null(items[i]) ? deviations{} : deviations{1, double(items[i]), 0, 0};
            },
            merge_deviations,
            [](const deviations& s) { return s.count ? std::sqrt(s.squares / s.count) : type_row<TAL_F64>::null(); });
    }
    return false;
}

} // namespace

ref running_totals(running_total what, tal_t* x) {
    const bool extreme = what == running_total::maximum || what == running_total::minimum;
    const bool takes = is_number(x) || (extreme && (x->type == TAL_CHARV || is_time(x))) ||
                       (what == running_total::sum && is_duration(x));
    if (!takes) return no_numbers("running total", x);
    return with_lane(lane_of(x->type), [&]<class T>(type_tag<T>) -> ref {
        if (extreme) return running_extreme<T>(x, what == running_total::maximum);
        if (what == running_total::average) return running_average<T>(x);
        return running_sum<T>(x, what == running_total::product);
    });
}

ref moving_totals(moving_total what, int64_t window, tal_t* x) {
    if (!is_number(x) && x->type != TAL_CHARV && !is_time(x)) return no_numbers("moving total", x);
    const int8_t type = moving_type(what, x->type);
    if (type == TAL_CHARV && what == moving_total::sum) return no_numbers("moving total", x);
    ref out = tal_vec_of_len(type, x->len);
    if (out.failed() || x->len == 0) return out;
    if (window <= 0) { // every window is empty
        const bool zeros = what == moving_total::sum || what == moving_total::count;
        with_type(type, [&]<class T>(type_tag<T>) {
            std::fill_n(tal_data<typename T::item>(out), x->len,
                        zeros || !T::has_null ? typename T::item{} : T::null());
        });
        tal_vec_mark_nulls(out);
        return out;
    }
    const bool done =
        with_lane(lane_of(x->type), [&]<class T>(type_tag<T>) { return fill_windows<T>(what, window, x, out); });
    if (!done) return tal_oom();
    tal_vec_mark_nulls(out);
    return out;
}

ref ratios_of_items(tal_t* x) {
    if (!is_number(x)) return no_numbers("ratios", x);
    return with_lane(lane_of(x->type), [&]<class T>(type_tag<T>) {
        const auto* items = tal_data<typename T::item>(x);
        return make<double>(TAL_F64, x->len, [=, before = 1.0](int64_t i) mutable {
            const double null = type_row<TAL_F64>::null(), now = T::is_null(items[i]) ? null : double(items[i]);
            const double ratio = before == 0 ? null : now / before;
            before = now;
            return ratio;
        });
    });
}

ref decaying(double weight, tal_t* x) {
    if (!is_number(x) && x->type != TAL_CHARV) return no_numbers("ema", x);
    return with_lane(lane_of(x->type), [&]<class T>(type_tag<T>) {
        const auto* items = tal_data<typename T::item>(x);
        return make<double>(TAL_F64, x->len, [=, average = 0.0](int64_t i) mutable {
            const double now = T::is_null(items[i]) ? 0 : double(items[i]);
            return average = i ? weight * now + (1 - weight) * average : now;
        });
    });
}
