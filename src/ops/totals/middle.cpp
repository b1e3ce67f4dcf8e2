// A long column is not sorted, nor copied: a sample tells two bounds that the items in the middle, or at another place, almost
// surely lie between, and only the few numbers between them are kept. Should they lie elsewhere, all numbers are.
#include "ops/totals/middle.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "ops/totals/real_reader.h"
#include "ops/totals/reduce.h"
#include "runtime/pool.h"

namespace {

constexpr int64_t median_items = 1 << 14; // in a part of a column

struct order_counts {
    int64_t numbers = 0, below = 0, at_from = 0, above = 0;
    void add(const order_counts& more) {
        numbers += more.numbers, below += more.below, at_from += more.at_from, above += more.above;
    }
};

FOR_EACH_PROCESSOR void count_order(const double* x, int64_t n, double from, double to, order_counts* out) {
    int64_t numbers = 0, below = 0, at_from = 0, above = 0;
    for (int64_t i = 0; i < n; ++i) {
        numbers += x[i] == x[i];
        below += x[i] < from;
        at_from += x[i] == from;
        above += x[i] > to;
    }
    out->add({numbers, below, at_from, above});
}

// What is known of numbers in ascending order: | below | equal to `from` | between | equal to `to` | above |
struct order_between {
    double from = -std::numeric_limits<double>::infinity(), to = std::numeric_limits<double>::infinity();
    order_counts count;
    std::vector<double> between;

    void read(const real_reader& items, int64_t start, int64_t end) { // one part
        double block[part_items], kept[median_items], *last = kept;
        for (int64_t i = start; i < end; i += part_items) {
            const int64_t n = std::min(part_items, end - i);
            const double* x = items.read(i, n, block);
            count_order(x, n, from, to, &count);
            for (int64_t k = 0; k < n; ++k) {
                *last = x[k];
                last += (x[k] > from) & (x[k] < to);
            }
        }
        between.assign(kept, last);
    }
    void merge(const order_between& other) {
        count.add(other.count);
        between.insert(between.end(), other.between.begin(), other.between.end());
    }
    bool holds(int64_t place) const { return place >= count.below && place < count.numbers - count.above; }
    double at(int64_t place) {
        place -= count.below + count.at_from;
        if (place < 0) return from;
        if (place >= int64_t(between.size())) return to;
        std::nth_element(between.begin(), between.begin() + place, between.end());
        return between[size_t(place)];
    }
};

// places(numbers, nulls) says which are wanted of so many.
template <class Places>
void find_bounds(const tal_t* x, const real_reader& items, const Places& places, order_between* out) {
    const int64_t sample = std::min<int64_t>(x->len / 64, 1 << 14);
    const auto margin = int64_t(2.5 * std::sqrt(double(sample))); // five times what chance moves the middle
    if (sample < 256) return;
    std::vector<double> some;
    const int64_t step = x->len / sample;
    uint64_t random = 1;
    for (int64_t i = 0; i < sample; ++i) { // not at even distances, as the data may have a rhythm too
        random = random * 6364136223846793005 + 1442695040888963407;
        double block;
        const double item = *items.read(i * step + int64_t(random >> 33) % step, 1, &block);
        if (item == item) some.push_back(item);
    }
    const int64_t numbers = int64_t(some.size());
    const int64_t place = places(numbers, sample - numbers).high;
    const auto bound = [&](int64_t at, double* to) {
        if (at < 0 || at >= numbers) return;
        std::nth_element(some.begin(), some.begin() + at, some.end());
        *to = some[size_t(at)];
    };
    bound(place - margin, &out->from);
    bound(place + margin, &out->to);
}

// answer(high, low) of the numbers at these places, without `low` where they are one; null where a null stands there.
template <class Places, class F>
ref find_in_order(const tal_t* x, const Places& places, const F& answer) {
    const real_reader items(x);
    order_between found;
    find_bounds(x, items, places, &found);
    for (;;) {
        if (x->len <= median_items) {
            found.read(items, 0, x->len);
        } else {
            std::vector<order_between> parts(size_t((x->len + median_items - 1) / median_items), found);
            const bool whole = parallel_each(int64_t(parts.size()), [&](uint32_t, int64_t part) {
                parts[size_t(part)].read(items, part * median_items, std::min(x->len, (part + 1) * median_items));
            });
            if (!whole) return tal_error("cancel", "interrupted");
            for (const order_between& part : parts) found.merge(part);
        }
        const middle_places at = places(found.count.numbers, x->len - found.count.numbers);
        if (at.is_null() || found.count.numbers == 0) return ref();
        const int64_t low = at.other();
        if (found.holds(low) && found.holds(at.high)) {
            const double high = found.at(at.high);
            return low == at.high ? answer(high) : answer(high, found.at(low));
        }
        found = {};
    }
}

} // namespace

ref median(const tal_t* x, bool nulls_count) {
    const auto places = [=](int64_t numbers, int64_t nulls) { return middle_places(numbers, nulls_count ? nulls : 0); };
    ref found = find_in_order(x, places, [](double high, auto... low) {
        if constexpr (sizeof...(low)) return real_atom((low + ... + high) * 0.5);
        else return real_atom(high);
    });
    return found ? std::move(found) : tal_typed_null(-TAL_F64);
}

std::optional<ref> item_in_order(const tal_t* x, int64_t place) {
    const auto places = [=, n = double(x->len)](int64_t numbers, int64_t nulls) {
        const int64_t all = numbers + nulls;
        return middle_places::at((all == x->len ? place : int64_t(double(place) / n * double(all))) - nulls);
    };
    bool exact = true;
    ref found = find_in_order(x, places, [&](double item, auto...) {
        const bool real = x->type == TAL_F64 || x->type == TAL_F32 || x->type == TAL_DATETIME;
        exact = real ? item != 0 : std::fabs(item) < 0x1p53; // 0 may stand among -0
        return with_type(x->type, [&]<class T>(type_tag<T>) -> ref {
            if constexpr (T::cls == type_class::guid) return tal_error("type", nullptr);
            else return make_atom<T>(exact ? typename T::item(item) : typename T::item());
        });
    });
    if (!exact) return std::nullopt;
    return found ? std::move(found) : tal_typed_null(int8_t(-x->type));
}
