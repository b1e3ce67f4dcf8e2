// Each item costs the same, however long the window: running totals carry one value along, and moving ones are put
// together from two that were kept (`each_window`).
#include "ops/totals/running.h"

#include <cmath>
#include <cstring>
#include <functional>
#include <vector>

#include "ops/items/lanes.h"
#include "ops/rows/carry.h"
#include "ops/totals/reduce.h"

namespace {

bool is_number(const tal_t* x) { return x->type == TAL_B8 || (x->type >= TAL_U8 && x->type <= TAL_F64); }
bool is_time(const tal_t* x) { return x->type >= TAL_TIMESTAMP && x->type <= TAL_TIME; }
bool is_duration(const tal_t* x) { return is_time(x) && type_infos[x->type].cls == type_class::duration; }

ref no_numbers(const char* verb, const tal_t* x) {
    return tal_error("type", "%s: expects a vector of numbers, got %s", verb, tal_type_name(x->type));
}

// How far the items lie from 0, all together, in units so small that halves, eighths and their like are whole; infinite
// when one is not.
template <class T>
FOR_EACH_PROCESSOR double units_in(const typename T::item* items, int64_t n) {
    constexpr double units = T::is_float ? 1024 : 1;
    return sum_up(n, [=](int64_t i) {
        const double v = T::is_null(items[i]) ? 0 : double(items[i]) * units;
        return v == std::trunc(v) ? std::fabs(v) : INFINITY;
    });
}

// Whether the items add up to the same bits in any order, because no sum of them is ever rounded. So do whole numbers,
// and prices in eighths, but not those in cents. Asked only where several threads would gain from it.
template <class T>
bool adds_up_exactly(const tal_t* x) {
    if (x->len < parallel_items || tal_pool_threads() == 1) return false;
    constexpr double limit = 0x1p52;
    const auto* items = tal_data<typename T::item>(x);
    if (!(units_in<T>(items, 1000) < limit)) return false;
    struct sum {
        double units;
        void merge(const sum& other) { units += other.units; }
    } all;
    const auto block = [=](int64_t start, int64_t end) { return sum{units_in<T>(items + start, end - start)}; };
    return fold_blocks(x->len, &all, block) && all.units < limit;
}

template <class Item>
bool has_null(int8_t type, const Item* items, int64_t n) {
    constexpr int64_t few = 64; // not worth the loop that suits the processor
    if constexpr (sizeof(Item) == 1) return false;
    else if (n > few) return lane_has_null(lane_of(type), items, n);
    else if constexpr (std::is_floating_point_v<Item>)
        return std::any_of(items, items + n, [](Item x) { return x != x; });
    else return std::find(items, items + n, std::numeric_limits<Item>::min()) != items + n;
}

// A function of its own: beside other calls, g++ would keep a float that is carried along in memory.
template <class Item, class Carried, class Next, class Shown>
[[gnu::noinline]] Carried write_carrying(Item* to, int64_t start, int64_t end, Carried carried, Next next,
                                         Shown shown) {
    for (int64_t i = start; i < end; ++i) {
        carried = next(carried, i);
        to[i] = Item(shown(carried));
    }
    return carried;
}

// A new vector. What is carried along becomes next(carried, i) with each item, and shown(carried) stands in its place;
// the rest is as `fill_carrying` wants it.
template <class Item, class Carried, class Merge, class Next, class Shown>
ref make_carrying(int8_t type, int64_t n, Carried first, bool apart, Merge merge, Next next, Shown shown) {
    ref out = tal_vec_of_len(type, n);
    if (out.failed()) return out;
    Item* const to = tal_data<Item>(out);
    if (n < parallel_items) {
        write_carrying(to, 0, n, first, next, shown);
        if (has_null(type, to, n)) out->attrs |= TAL_ATTR_HAS_NULLS;
        return out;
    }
    const auto total = [=](int64_t start, int64_t end) {
        Carried carried = first;
        for (int64_t i = start; i < end; ++i) carried = next(carried, i);
        return carried;
    };
    const auto write = [=](int64_t start, int64_t end, Carried& carried) {
        carried = write_carrying(to, start, end, carried, next, shown);
        return has_null(type, to + start, end - start);
    };
    return fill_carrying(std::move(out), first, apart, total, merge, write);
}
const auto as_it_is = [](auto carried) { return carried; };

constexpr int64_t fading_part = 1 << 15; // items

// The same for floats of which nothing is left after so many items: each part begins that many before its own, with any
// value. Where it did not come to the bits that the part before it ends with, it is written again until it does.
template <class Next>
ref make_fading(int64_t n, int64_t memory, Next next) {
    const int64_t parts = (n + fading_part - 1) / fading_part;
    std::vector<double> assumed(size_t(parts), 0.0);
    ref out = tal_vec_of_len(TAL_F64, n);
    if (out.failed()) return out;
    double* const to = tal_data<double>(out);
    const bool done = parallel_each(parts, [&](uint32_t, int64_t part) {
        const int64_t start = part * fading_part;
        double carried = 0;
        for (int64_t i = part ? start - memory : 0; i < start; ++i) carried = next(carried, i);
        assumed[size_t(part)] = carried;
        write_carrying(to, start, std::min(n, start + fading_part), carried, next, as_it_is);
    });
    if (!done) return tal_error("cancel", nullptr);
    const auto same = [](double a, double b) { return std::memcmp(&a, &b, sizeof a) == 0; };
    for (int64_t part = 1; part < parts; ++part) {
        const int64_t start = part * fading_part, end = std::min(n, start + fading_part);
        double carried = to[start - 1];
        if (same(carried, assumed[size_t(part)])) continue;
        for (int64_t i = start; i < end; ++i) {
            carried = next(carried, i);
            if (same(carried, std::exchange(to[i], carried))) break;
        }
    }
    tal_vec_mark_nulls(out);
    return out;
}

// ---- up to each item ----

// Integers add and multiply in 64 bits and wrap; narrow ones answer ints, durations their like.
template <class T>
ref running_sum(const tal_t* x, bool product) {
    const auto* items = tal_data<typename T::item>(x);
    const auto run = [&]<class Item, class Total>(int8_t type, Item, Total) {
        const auto make = [&](Total first, bool apart, auto merge) {
            const auto next = [=](Total total, int64_t i) {
                return T::is_null(items[i]) ? total : merge(total, Total(items[i]));
            };
            return make_carrying<Item>(type, x->len, first, apart, merge, next, as_it_is);
        };
        if (product) return make(1, !T::is_float, [](Total a, Total b) { return a * b; });
        return make(0, !T::is_float || adds_up_exactly<T>(x), [](Total a, Total b) { return a + b; });
    };
    if constexpr (T::is_float) return run(x->type, typename T::item(), double());
    else if (is_duration(x)) return run(x->type, typename T::item(), uint64_t());
    else if (x->type == TAL_I64 || x->type == TAL_U8) return run(TAL_I64, int64_t(), uint64_t());
    else return run(TAL_I32, int32_t(), uint64_t());
}

template <class T>
ref running_extreme(const tal_t* x, bool greatest) {
    using item = typename T::item;
    const item* items = tal_data<item>(x);
    const auto run = [&](item first, auto is_beyond) {
        const auto better = [=](item best, item v) { return is_beyond(v, best) ? v : best; };
        const auto next = [=](item best, int64_t i) { return T::is_null(items[i]) ? best : better(best, items[i]); };
        return make_carrying<item>(x->type, x->len, first, true, better, next, as_it_is);
    };
    if (greatest) return run(extreme_start<T, false>(), [](item v, item best) { return v > best; });
    return run(x->type == TAL_B8 ? item(1) : extreme_start<T, true>(), [](item v, item best) { return v < best; });
}

template <class T>
ref running_average(const tal_t* x) {
    const auto* items = tal_data<typename T::item>(x);
    struct average {
        double sum = 0;
        int64_t count = 0;
    };
    const auto merge = [](average a, average b) { return average{a.sum + b.sum, a.count + b.count}; };
    const auto next = [=](average a, int64_t i) {
        return T::is_null(items[i]) ? a : average{a.sum + double(items[i]), a.count + 1};
    };
    const auto shown = [](average a) { return a.count ? a.sum / double(a.count) : type_row<TAL_F64>::null(); };
    return make_carrying<double>(TAL_F64, x->len, average(), adds_up_exactly<T>(x), merge, next, shown);
}

// ---- windows ----

// Cuts the items into blocks as long as the window. A window is then the end of one block and the start
// of the next: totals from each block's end backward are kept, totals from its start run along. So an
// item is merged three times whatever the window, and nothing that left a window is left in its total.
//
//   block before           this block
//   . . . [ends[j] . . .] [start . . . i] . .
//
// The blocks from `from` to `to`.
template <class Total, class Load, class Merge, class Emit>
[[gnu::noinline]] void each_window(int64_t from, int64_t to, int64_t window, Total none, Load load, Merge merge,
                                   Emit emit) {
    constexpr int64_t at_hand = 16;
    Total few[at_hand];
    std::vector<Total> many(window > at_hand && (from || window < to) ? size_t(window) : 0);
    Total* const ends = many.empty() ? few : many.data();
    for (int64_t block = from; block < to; block += window) {
        Total total = none;
        for (int64_t j = window; block && j-- > 1;) ends[j] = total = merge(load(block - window + j), total);
        total = none;
        const int64_t end = std::min(block + window, to);
        for (int64_t i = block; i < end; ++i) {
            total = merge(total, load(i));
            const int64_t j = i - block + 1;
            emit(i, block && j < window ? merge(ends[j], total) : total);
        }
    }
}

// Items counted, their mean, and the squares of what lies between them and it. The mean is counted from one of the items,
// near which it has all its digits.
struct deviations {
    double count, item, mean, squares;
};
constexpr auto merge_deviations = [](deviations a, deviations b) {
    if (a.count == 0) return b;
    if (b.count == 0) return a;
    const double count = a.count + b.count, apart = (b.item - a.item) + (b.mean - a.mean);
    return deviations{count, a.item, a.mean + apart * b.count / count,
                      a.squares + b.squares + apart * apart * a.count * b.count / count};
};

int8_t moving_type(moving_total what, int8_t type) {
    switch (what) {
    case moving_total::count: return TAL_I64;
    case moving_total::average:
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

// On all threads, some blocks on each.
template <class T>
ref fill_windows(moving_total what, int64_t window, const tal_t* x, ref out) {
    using item = typename T::item;
    const item* items = tal_data<item>(x);
    window = std::min(window, x->len);
    const int64_t in_part = window * std::max<int64_t>(1, 4 * tal_task_items / window);
    auto run = [&]<class Out>(type_tag<Out>, auto none, auto load, auto merge, auto finish) {
        Out* const to = tal_data<Out>(out);
        const int8_t type = out->type;
        const auto part = [=](int64_t start, int64_t end) {
            each_window(start, end, window, none, load, merge,
                        [=](int64_t i, const auto& total) { to[i] = Out(finish(total)); });
            return has_null(type, to + start, end - start);
        };
        return fill_items(std::move(out), part, in_part);
    };
    auto add = [](auto a, auto b) { return a + b; };
    using total = std::conditional_t<T::is_float, double, uint64_t>;
    using result = std::conditional_t<T::is_float || sizeof(item) == 8, item, int32_t>; // of a sum
    switch (what) {
    case moving_total::sum:
        return run(
            type_tag<result>{}, total(0), [=](int64_t i) { return T::is_null(items[i]) ? total(0) : total(items[i]); },
            add, as_it_is);
    case moving_total::average: { // a sum that its type doesn't hold has no average either
        struct sum {
            total value = 0;
            int64_t count = 0;
        };
        return run(
            type_tag<double>{}, sum(),
            [=](int64_t i) {
                return T::is_null(items[i]) ? sum() : sum{total(items[i]), 1};
            },
            [](sum a, sum b) {
                return sum{a.value + b.value, a.count + b.count};
            },
            [](sum s) {
                const auto whole = result(s.value);
                const bool null = !T::is_float && whole == std::numeric_limits<result>::min();
                return null ? type_row<TAL_F64>::null() : double(whole) / double(s.count);
            });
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
    return tal_error("type", nullptr);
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
    if (x->type == TAL_CHARV && (what == moving_total::sum || what == moving_total::average))
        return no_numbers("moving total", x);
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
    return with_lane(lane_of(x->type),
                     [&]<class T>(type_tag<T>) { return fill_windows<T>(what, window, x, std::move(out)); });
}

ref ratios_of_items(tal_t* x) {
    if (!is_number(x)) return no_numbers("ratios", x);
    return with_lane(lane_of(x->type), [&]<class T>(type_tag<T>) {
        const auto* items = tal_data<typename T::item>(x);
        constexpr double null = type_row<TAL_F64>::null();
        return make_items(TAL_F64, x->len, [=](char* out, int64_t start, int64_t end) {
            const auto value = [=](int64_t i) { return T::is_null(items[i]) ? null : double(items[i]); };
            double before = start ? value(start - 1) : 1;
            bool nulls = false;
            for (int64_t i = start; i < end; ++i) {
                const double now = value(i), ratio = before == 0 ? null : now / before;
                reinterpret_cast<double*>(out)[i] = ratio;
                nulls |= ratio != ratio;
                before = now;
            }
            return nulls;
        });
    });
}

ref decaying(double weight, tal_t* x) {
    if (!is_number(x) && x->type != TAL_CHARV) return no_numbers("ema", x);
    return with_lane(lane_of(x->type), [&]<class T>(type_tag<T>) {
        const auto* items = tal_data<typename T::item>(x);
        const auto next = [=](double average, int64_t i) {
            const double now = T::is_null(items[i]) ? 0 : double(items[i]);
            return i ? weight * now + (1 - weight) * average : now;
        };
        const double forgets = 1 - weight, bits = 64;
        const auto memory = forgets > 0 && forgets < 1 ? int64_t(std::min(-bits / std::log2(forgets), 1e9)) + 1 : 0;
        if (memory && memory <= fading_part / 4 && x->len >= parallel_items && tal_pool_threads() > 1)
            return make_fading(x->len, memory, next);
        return make_carrying<double>(TAL_F64, x->len, 0.0, false, std::plus<>(), next, as_it_is);
    });
}
