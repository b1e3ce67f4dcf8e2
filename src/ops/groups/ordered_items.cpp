/*
 * Picks items by their order within groups: the one at a given place, the first few, or a total
 * without those at the ends. items_in_order() and extremes_by_group() take an arranged column,
 * where group g lies from start[g] to start[g + 1], and shuffle its items in place, so nobody else
 * may rely on their order. likely_extremes() and trimmed_totals() read rows as they come, keep
 * small tables for each chunk and group, and join them. An empty ref or nullopt from these two
 * means that this way does not suit the input; the result of likely_extremes() is itself arranged.
 */
#include "ops/groups/ordered_items.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "ops/groups/by_values.h"
#include "runtime/pool.h"

namespace {

// f(type, g, start, end) with the items of each group of an arranged column; guids, which have no order, have none.
template <class F>
bool each_stretch(const tal_t* arranged, const row_groups& numbers, F&& f) {
    // For guids `f` is not called, and the caller sees the same true as after a full pass.
    return with_type(arranged->type, [&]<class T>(type_tag<T> type) {
        if constexpr (T::cls == type_class::guid) return true;
        else {
            auto* const items = tal_data<typename T::item>(arranged);
            return each_group(numbers.count,
                              [&](int64_t g) { f(type, g, items + numbers.start[g], items + numbers.start[g + 1]); });
        }
    });
}

} // namespace

// Places count from 0, or from the end when descending: place 1 of 5 items is then index 3. A
// place outside of the group gives null. Nullopt when zeros of both signs compete for a result.
std::optional<ref> items_in_order(const tal_t* arranged, const row_groups& numbers, const int64_t* places,
                                  bool descending) {
    ref out = tal_vec_like(arranged, numbers.count);
    if (out.failed()) return out;
    std::atomic<bool> zeros_differ = false;
    const bool ran = each_stretch(arranged, numbers, [&]<class T>(type_tag<T>, int64_t g, auto* start, auto* end) {
        using item = typename T::item;
        item& found = tal_data<item>(out)[g] = T::null();
        const int64_t n = end - start, place = descending && places[g] >= 0 ? n - 1 - places[g] : places[g];
        if (place < 0 || place >= n) return;
        item* const at = start + place;
        if constexpr (T::is_float) {
            // NaN is neither less nor greater than anything, which std::nth_element cannot work
            // with. Of NaN, 2, 1 the NaN goes to the front; place 0 then keeps the null already
            // written, and place 1 finds 1.
            start = std::partition(start, end, [](item x) { return x != x; }); // nulls are the least
            if (at < start) return;
        }
        std::nth_element(start, at, end);
        found = *at;
        if constexpr (T::is_float) {
            // Both zeros compare equal, so which of them lands at the place would depend on how
            // the items lay before.
            const auto other_zero = [&](item x) { return x == 0 && std::signbit(x) != std::signbit(found); };
            if (found == 0 && std::any_of(start, end, other_zero)) zeros_differ = true;
        }
    });
    if (!ran) return tal_error("cancel", nullptr);
    if (zeros_differ) return std::nullopt;
    tal_vec_mark_nulls(out);
    return out;
}

namespace {

constexpr int64_t few_extremes = 128; // held in order while the others pass by

// Inserts x into the sorted `out`, behind its equals, so earlier items stay first. When it is full
// the last one drops out: 1, 4, 6 and a new 2 give 1, 2, 4. `wanted` must be at least 1, since a
// full table is read at kept - 1.
template <class Item, class Before>
inline void keep_first(Item x, Item* out, int64_t& kept, int64_t wanted, Before before) {
    if (kept == wanted && !before(x, out[kept - 1])) return;
    int64_t at = kept < wanted ? kept++ : kept - 1;
    for (; at && before(x, out[at - 1]); --at) out[at] = out[at - 1];
    out[at] = x;
}

// The first items in a stable order, into `out`.
template <class Item, class Before>
void take_first(Item* start, Item* end, Item* out, int64_t wanted, Before before) {
    // `wanted` may not exceed the number of items, as so many are copied out.
    if (wanted > few_extremes) { // only those that can be among them are sorted
        if (wanted < (end - start) / 4) {
            // Works on a copy because std::nth_element destroys the order of equal items, which
            // the stable sort below needs. What comes after the item at place `wanted` is removed
            // from the original; that item and its equals stay, so more than `wanted` are left to
            // sort.
            std::vector<Item> all(start, end);
            std::nth_element(all.begin(), all.begin() + wanted, all.end(), before);
            end = std::remove_if(start, end, [before, last = all[size_t(wanted)]](Item x) { return before(last, x); });
        }
        std::stable_sort(start, end, before);
        std::copy_n(start, wanted, out);
        return;
    }
    int64_t kept = 0;
    for (const Item* x = start; x < end && wanted; ++x) keep_first(*x, out, kept, wanted, before);
}

// f(before) with the order in which extremes come; nulls are the least.
template <class T, class F>
auto in_order(bool largest, F&& f) {
    using item = typename T::item;
    // A plain < is false whenever NaN takes part, so floats need the second half: a null is less
    // than a number, and two nulls are equal. For the largest the arguments are swapped, and nulls
    // come last.
    const auto less = [](item a, item b) { return a < b || (T::is_float && T::is_null(a) && !T::is_null(b)); };
    return largest ? f([=](item a, item b) { return less(b, a); }) : f(less);
}

} // namespace

// Keeps the first items of each group in each chunk. What is first in the whole group is also
// first in its chunk, so nothing that counts is lost. `kept` receives the groups of the shorter
// column.
ref likely_extremes(const tal_t* column, const row_groups& numbers, const extremes& wanted, row_groups* kept) {
    const int64_t chunks = tal_pool_threads(), count = numbers.count, most = wanted.count,
                  chunk = (column->len + chunks - 1) / chunks;
    // Together the tables have at most an eighth as many items as the column: 1000000 rows, 8
    // threads and 10 wanted items allow 1562 groups. Testing `most` first keeps the divisor from
    // being 0.
    if (most < 1 || most > few_extremes || count > column->len / (8 * chunks * most)) return ref();
    return with_type(column->type, [&]<class T>(type_tag<T>) -> ref {
        using item = typename T::item;
        if constexpr (T::cls == type_class::guid) {
            return ref();
        } else {
            buffer<item> best(chunks * count * most);
            auto found = buffer<int64_t>::zeroed(chunks * count);
            kept->start = buffer<int64_t>(count + 1);
            if (!best || !found || !kept->start) return tal_oom();
            const bool ran = in_order<T>(wanted.largest, [&](auto before) {
                return parallel_each(chunks, [&, before](uint32_t, int64_t c) {
                    uint32_t scratch[block_rows];
                    for (int64_t at = c * chunk, end = std::min(column->len, at + chunk); at < end; at += block_rows) {
                        const row_block some{at, std::min(block_rows, end - at)};
                        const item* const x = tal_data<item>(column) + at;
                        const auto* const group = numbers.numbers(some, scratch);
                        for (int64_t i = 0; i < some.n; ++i) {
                            // Each chunk has its own stretch of `count` entries, so threads never
                            // write to the same table.
                            const int64_t mine = c * count + group[i];
                            keep_first(x[i], &best[mine * most], found[mine], most, before);
                        }
                    }
                });
            });
            if (!ran) return tal_error("cancel", nullptr);
            int64_t all = 0;
            for (int64_t at = 0; at < chunks * count; ++at) all += found[at];
            ref out = tal_vec_of_len(column->type, all);
            if (out.failed()) return out;
            item* to = tal_data<item>(out);
            kept->count = count;
            for (int64_t g = 0; g < count; ++g) {
                kept->start[g] = to - tal_data<item>(out);
                // Goes through the tables of group g by chunk: with 3 groups, group 1 has 1, 4, 7
                // and so on. Earlier chunks come first, which keeps equal items in the order of
                // their rows.
                for (int64_t at = g; at < chunks * count; at += count)
                    to = std::copy_n(&best[at * most], found[at], to);
            }
            kept->start[count] = all;
            return out;
        }
    });
}

// Makes a list with one vector for each group, in the order that was asked for.
ref extremes_by_group(const tal_t* arranged, const row_groups& numbers, const extremes& wanted) {
    ref out = tal_vec_of_len(TAL_LIST, numbers.count);
    if (out.failed()) return out;
    std::atomic<bool> oom = false;
    const bool ran = each_stretch(arranged, numbers, [&]<class T>(type_tag<T>, int64_t g, auto* start, auto* end) {
        using item = typename T::item;
        // Has to come before `kept` is computed, so that nulls do not count as items that are
        // there.
        if (wanted.without_nulls && T::is_number)
            end = std::remove_if(start, end, [](item x) { return T::is_null(x); });
        const int64_t kept = std::min<int64_t>(wanted.count, end - start);
        ref best = tal_vec_of_len(T::code, wanted.repeated ? wanted.count : kept);
        if (best.failed()) return oom.store(true, std::memory_order_relaxed);
        item* const to = tal_data<item>(best);
        in_order<T>(wanted.largest, [&](auto before) { take_first(start, end, to, kept, before); });
        // Repeats the items in turn: 3 kept of 7 wanted give a, b, c, a, b, c, a.
        for (int64_t i = kept; i < best->len; ++i) to[i] = to[i - kept];
        tal_vec_mark_nulls(best);
        tal_items(out)[g] = best.detach();
    });
    if (!ran) return tal_error("cancel", nullptr);
    return oom ? tal_oom() : std::move(out);
}

namespace {

// Integers and floats are added up in different types; the overloads of add() and real() let one
// template serve both.
template <class T>
using total_of = std::conditional_t<T::is_float, real_total, wide_total>;
void add(real_total& total, double x) { total.add(x); }
void add(wide_total& total, int64_t x) { total += x; }
double real(const real_total& total) { return total.value(); }
double real(const wide_total& total) { return double(total); }

// What some rows have of each group: its total, and the items at the ends of its order.
template <class T>
class trimmed_groups {
public:
    using item = typename T::item;
    using limits = std::numeric_limits<item>;

    trimmed_groups(int64_t count, const trimming& wanted)
        : least(wanted.least), greatest(wanted.greatest), total(count), low(count * least), high(count * greatest),
          nulls(buffer<int64_t>::zeroed(count)) {
        if (!*this) return;
        std::fill_n(total.get(), count, total_of<T>());
        // Fills the tables with values that no item comes behind. They can therefore be treated as
        // full from the start, and nobody has to count what is in them.
        std::fill_n(low.get(), count * least, T::is_float ? limits::infinity() : limits::max());
        std::fill_n(high.get(), count * greatest, T::is_float ? -limits::infinity() : limits::min());
    }
    explicit operator bool() const { return total && low && high && nulls; }

    // Where the column cannot have nulls, the test for them is left out at compile time.
    template <bool Nulls>
    void add_rows(const item* x, const uint32_t* group, int64_t n) {
        total_of<T>* const of_group = total.get();
        for (int64_t i = 0; i < n; ++i) {
            if (Nulls && T::is_null(x[i])) {
                ++nulls[group[i]];
                continue;
            }
            add(of_group[group[i]], x[i]);
            enter(group[i], x[i]);
        }
    }
    // Touches group g alone, so different groups can be merged at the same time. Fillers of the
    // other tables change nothing, as they come before no entry.
    void merge(const trimmed_groups& other, int64_t g) {
        if constexpr (T::is_float) total[g].merge(other.total[g]);
        else total[g] += other.total[g];
        nulls[g] += other.nulls[g];
        for (int64_t i = 0; i < least; ++i) enter_low(g, other.low[g * least + i]);
        for (int64_t i = 0; i < greatest; ++i) enter_high(g, other.high[g * greatest + i]);
    }
    // The total of the others, and how many of so many rows that are. Nothing where none are left, or floats lose too much
    // with those that are taken out.
    std::optional<total_of<T>> rest(int64_t g, int64_t* n) const {
        constexpr double most = 1024;
        // Nulls use up places at the low end. Of 10 rows with 2 nulls, 3 least and 1 greatest to
        // leave out, one number goes at the low end and 10 - (2 + 1 + 1) = 6 remain.
        const int64_t lowest = std::max<int64_t>(least - nulls[g], 0); // nulls are less than all
        *n -= nulls[g] + lowest + greatest;
        // When something remains, there are more numbers than are taken out. So the entries used
        // below are real items and no fillers, and none is subtracted at both ends.
        if (*n <= 0) return std::nullopt;
        total_of<T> left = total[g];
        double far = 0;
        const auto leave_out = [&](item x) { add(left, -x), far = std::max(far, std::fabs(double(x))); };
        std::for_each_n(&low[g * least], lowest, leave_out);
        std::for_each_n(&high[g * greatest], greatest, leave_out);
        // Subtracting a large float from the total leaves little precision: a rest of 1 after
        // taking out 1000000 is refused. The negated test also refuses NaN, which infinity minus
        // infinity gives.
        if (T::is_float && !(far <= most * std::fabs(real(left)))) return std::nullopt;
        return left;
    }

private:
    void enter(int64_t g, item x) { enter_low(g, x), enter_high(g, x); }
    void enter_low(int64_t g, item x) {
        // The table counts as full, so keep_first() always compares with its last entry, which may
        // be a filler.
        int64_t kept = least;
        if (least) keep_first(x, &low[g * least], kept, least, std::less<item>());
    }
    void enter_high(int64_t g, item x) {
        int64_t kept = greatest;
        if (greatest) keep_first(x, &high[g * greatest], kept, greatest, std::greater<item>());
    }

    const int64_t least, greatest;
    buffer<total_of<T>> total;
    buffer<item> low, high; // by group, each in its order; beyond all items where there are fewer
    buffer<int64_t> nulls;
};

// Each chunk fills tables of its own; then each group is merged into those of chunk 0 and its ends
// are taken out.
template <class T>
std::optional<ref> totals_without_ends(const tal_t* column, const row_groups& numbers, const trimming& wanted,
                                       int64_t chunks) {
    const int64_t chunk = (column->len + chunks - 1) / chunks;
    std::vector<std::optional<trimmed_groups<T>>> found(static_cast<size_t>(chunks));
    const bool ran = parallel_each(chunks, [&](uint32_t, int64_t c) {
        auto& mine = found[size_t(c)].emplace(numbers.count, wanted);
        uint32_t scratch[block_rows];
        for (int64_t at = c * chunk, end = std::min(column->len, at + chunk); mine && at < end; at += block_rows) {
            const row_block some{at, std::min(block_rows, end - at)};
            const auto* const x = tal_data<typename T::item>(column) + at;
            const auto* const group = numbers.numbers(some, scratch);
            if (tal_may_have_nulls(column)) mine.template add_rows<true>(x, group, some.n);
            else mine.template add_rows<false>(x, group, some.n);
        }
    });
    if (!ran) return tal_error("cancel", nullptr);
    // The optionals may be read here because all chunks have run, and each begins by filling its
    // own.
    if (!std::ranges::all_of(found, [](const auto& some) { return bool(*some); })) return tal_oom();
    const int8_t type = wanted.mean ? int8_t(TAL_F64) : column->type == TAL_I16 ? int8_t(TAL_I32) : column->type;
    ref out = tal_vec_of_len(type, numbers.count);
    if (out.failed()) return out;
    std::atomic<bool> odd = false;
    const bool joined = each_group(numbers.count, [&](int64_t g) {
        for (int64_t c = 1; c < chunks; ++c) found[0]->merge(*found[size_t(c)], g);
        // The size includes nulls, which rest() subtracts; afterwards `n` is the divisor of the
        // mean.
        int64_t n = numbers.size(g);
        const auto total = found[0]->rest(g, &n);
        if (!total) return odd.store(true, std::memory_order_relaxed);
        // A total that does not fit into 32 bits becomes null: 3000000000 changes when it is
        // converted, so the comparison fails.
        if (type == TAL_F64) tal_data<double>(out)[g] = wanted.mean ? real(*total) / double(n) : real(*total);
        else if constexpr (T::is_float) tal_data<float>(out)[g] = float(real(*total));
        else if (type == TAL_I64) tal_data<int64_t>(out)[g] = int64_t(*total);
        else tal_data<int32_t>(out)[g] = *total == int32_t(*total) ? int32_t(*total) : type_row<TAL_I32>::null();
    });
    if (!joined) return tal_error("cancel", nullptr);
    // One group without a usable rest is enough to give up the whole column.
    if (odd) return std::nullopt;
    tal_vec_mark_nulls(out);
    return out;
}

} // namespace

std::optional<ref> trimmed_totals(const tal_t* column, const row_groups& numbers, const trimming& wanted) {
    const int64_t chunks = tal_pool_threads(), ends = wanted.least + wanted.greatest;
    // Each table has `ends` items and a total, hence the + 1. With 1000000 rows, 8 threads and 3
    // ends, up to 3906 groups are taken.
    if (numbers.count > column->len / (8 * chunks * (ends + 1)) ||
        std::max(wanted.least, wanted.greatest) > few_extremes)
        return std::nullopt;
    return with_type(column->type, [&]<class T>(type_tag<T>) -> std::optional<ref> {
        if constexpr (T::cls != type_class::integer && T::cls != type_class::real) return std::nullopt;
        else return totals_without_ends<T>(column, numbers, wanted, chunks);
    });
}
