// Each fold has an array of states of its own, and a block of rows passes one loop after the other, each over one
// column and one array. Where a block is all of one group, the loops for whole columns add it up, and its state is
// touched once. Rows that follow each other in one group would wait for each other's state: where groups are few, each
// has several states, which take turns and are added up at the end.
#include "ops/groups/folds.h"

#include <algorithm>
#include <cstring>

#include "ops/keys/key_codes.h"
#include "ops/totals/block_totals.h"

namespace {

// A fold is a state, what it is for no row, how an item enters it, how many enter it at once, and how two meet.
template <class Count>
struct count_rows {
    using state = Count;
    static constexpr state none() { return 0; }
    // The item is of no interest, so any type will do, and update() hands over a plain 0.
    template <class Item>
    static void add(state& s, Item) {
        ++s;
    }
    static void total(state& s, const char*, int64_t n) { s += n; }
    static void merge(state& s, const state& other) { s += other; }
};

// Counts items that are not null. The start and the merging are those of count_rows.
template <class T>
struct count_values : count_rows<int64_t> {
    using item = typename T::item;
    static void add(int64_t& s, item x) { s += !T::is_null(x); }
    static void total(int64_t& s, const item* x, int64_t n) {
        for (int64_t i = 0; i < n; ++i) s += !T::is_null(x[i]);
    }
    using wide = int64_t;
    // The mark of row i is bit i % 64 of word i / 64. A null counts 0 whatever its mark is.
    static void add_block(wide& s, const item* x, int64_t n, const uint64_t* marks) {
        if (!marks) return total(s, x, n);
        for (int64_t i = 0; i < n; ++i) s += T::is_null(x[i]) ? 0 : marks[i / 64] >> (i % 64) & 1;
    }
    static void finish(int64_t& s, const wide& all) { s += all; }
};

// Adds integers, with nulls as 0. State sets how wide the sum is: with uint64_t it wraps around,
// while adding up whole columns goes through a whole_sum that is cut to the state at the end.
template <class T, class State>
struct add_whole {
    using state = State;
    static constexpr state none() { return 0; }
    // Going through int64_t keeps the sign: -1 becomes the largest uint64_t, and adding it to 5
    // wraps around to 4.
    static void add(state& s, typename T::item x) { s += T::is_null(x) ? 0 : state(int64_t(x)); }
    static void total(state& s, const typename T::item* x, int64_t n) { s += state(sum_whole<T, true>(x, n).exact()); }
    using wide = whole_sum;
    static void add_block(wide& s, const typename T::item* x, int64_t n, const uint64_t* marks) {
        s.merge(marks ? sum_whole<T, true, true>(x, n, marks) : sum_whole<T, true>(x, n));
    }
    static void finish(state& s, const wide& all) { s += state(all.exact()); }
    static void merge(state& s, const state& other) { s += other; }
};

// The product wraps around in 64 bits, which is defined for unsigned numbers only. A null is 1, so
// it changes nothing. It has no add_block, hence no stream of blocks in its step.
template <class T>
struct multiply_whole {
    using state = uint64_t;
    static constexpr state none() { return 1; }
    static void add(state& s, typename T::item x) { s *= T::is_null(x) ? 1 : state(int64_t(x)); }
    static void total(state& s, const typename T::item* x, int64_t n) {
        for (int64_t i = 0; i < n; ++i) add(s, x[i]);
    }
    static void merge(state& s, const state& other) { s *= other; }
};

template <class T>
struct add_real {
    using state = real_total;
    static constexpr state none() { return {}; }
    static void add(state& s, typename T::item x) {
        state next = s;
        // Only a NaN differs from itself, and it is added as 0.
        next.add(x == x ? x : 0);
        s.sum = next.sum;
        // Written on its own: together with what was lost it would come later, and the next row waits for it.
        asm volatile("" : : "m"(s.sum));
        s.lost = next.lost;
    }
    static void total(state& s, const typename T::item* x, int64_t n) { s.merge(sum_real<T, true>(x, n).total); }
    using wide = real_lanes;
    // The marks are a matter of the template, so the loop without them does not test for any.
    static void add_block(wide& s, const typename T::item* x, int64_t n, const uint64_t* marks) {
        if (marks) add_reals<T, true, true>(s, x, n, marks);
        else add_reals<T, true, false>(s, x, n, nullptr);
    }
    static void finish(state& s, wide& all) { s.merge(all.total()); }
    static void merge(state& s, const state& other) { s.merge(other); }
};

// The null of an integer is its smallest value, so it can only win as the least; a NaN wins nowhere.
template <class T, bool Least>
struct extreme {
    using item = typename T::item;
    using state = std::conditional_t<T::is_float, double, int64_t>;
    // What any item beats or equals. For the greatest of integers with nulls it is one above the
    // null: with 32 bits the null is -2147483648 and this is -2147483647, so a null loses without
    // a test of its own.
    static constexpr state none() {
        if constexpr (T::is_float) return Least ? INFINITY : -INFINITY;
        else if constexpr (!T::has_null) return Least ? std::numeric_limits<item>::max() : 0;
        else return Least ? std::numeric_limits<item>::max() : -std::numeric_limits<item>::max();
    }
    static void add(state& s, item x) {
        // For the least, a null would win against all others and has to be tested for.
        if constexpr (Least && !T::is_float && T::has_null) s = T::is_null(x) || x >= s ? s : x;
        else merge(s, state(x));
    }
    static void total(state& s, const item* x, int64_t n) { merge(s, state(find_extreme<T, Least, true>(x, n).value)); }
    static void merge(state& s, state other) { // by value: one instruction for floats
        const state now = s;
        // A comparison with a NaN is false, so `now` stays. With the two sides exchanged a NaN
        // would get in.
        s = (Least ? other < now : other > now) ? other : now;
    }
};

// Of items that are equal, as 0 and -0 are, those that came first stay. A null is less than the others.
template <class T>
struct keep_largest {
    using item = typename T::item;
    using state = two_largest<item>;
    static constexpr state none() {
        if constexpr (T::has_null) return {T::null(), T::null()};
        else return {std::numeric_limits<item>::lowest(), std::numeric_limits<item>::lowest()};
    }
    // A NaN counts as less than any number, so the second test lets a number replace it. For
    // integers y != y is never true, and the null is the smallest anyway.
    static bool is_larger(item x, item y) { return x > y || (y != y && x == x); }
    static void add(state& s, item x) {
        // Most items end here once a group has two large ones. With 7 and 3, a 5 gives 7 and 5, a
        // 9 gives 9 and 7, and another 7 gives 7 and 7, since equal items count one by one.
        if (!is_larger(x, s.second)) return;
        if (is_larger(x, s.first)) s = {x, s.first};
        else s.second = x;
    }
    static void total(state& s, const item* x, int64_t n) {
        for (int64_t i = 0; i < n; ++i) add(s, x[i]);
    }
    static void merge(state& s, const state& other) { add(s, other.first), add(s, other.second); }
};

// The least or greatest item together with its place. Until there is one the place is no_place,
// and the item beside it means nothing.
template <class T, bool Least>
struct place_of_extreme {
    using item = typename T::item;
    using state = placed_item<item>;
    static constexpr state none() { return {item(), no_place}; }
    static void add(state& s, item x, uint32_t place) {
        const state now = s;
        // Only a strictly better item replaces the one that is there: for the least of 4, 2, 2 at
        // places 0, 1, 2 the state ends as 2 at place 1. So rows have to come in order.
        const bool better = now.place == no_place || (Least ? x < now.item : x > now.item);
        s = better && !T::is_null(x) ? state{x, place} : now;
    }
    static void merge(state& s, const state& other) { // whose rows come later
        if (other.place != no_place) add(s, other.item, other.place);
    }
};

template <class T>
struct same_value {
    using state = bits_met<typename same_word<T>::type>;
    static constexpr state none() { return {}; }
    // An item enters as the state of a single row, whose two words are the same.
    static void add(state& s, typename T::item x) {
        const auto word = same_word<T>::of(x);
        s.merge({word, word});
    }
    static void total(state& s, const typename T::item* x, int64_t n) {
        for (int64_t i = 0; i < n; ++i) add(s, x[i]);
    }
    static void merge(state& s, const state& other) { s.merge(other); }
};

// Sums for two columns that come as one: x times pair_unit, plus y in the low 32 bits.
struct add_pair {
    using state = pair_sums;
    static constexpr state none() { return {}; }
    static void add(state& s, int64_t both) {
        // y may be negative, so it is taken with its sign and subtracted before the division,
        // which then leaves no rest: 3 * pair_unit - 2 gives y = -2 and x = 3. These enter as 1,
        // 3, -2, 9, 4 and -6.
        const int64_t y = int32_t(both), x = (both - y) / pair_unit;
        merge(s, {1, x, y, x * x, y * y, x * y});
    }
    // Adds up in a local state, so memory is written once for the run.
    static void total(state& s, const int64_t* items, int64_t n) {
        state all = {};
        for (int64_t i = 0; i < n; ++i) add(all, items[i]);
        merge(s, all);
    }
    static void merge(state& s, const state& other) {
        s = {s.n + other.n, s.x + other.x, s.y + other.y, s.xx + other.xx, s.yy + other.yy, s.xy + other.xy};
    }
};

template <bool First>
struct outer_place {
    using state = uint32_t;
    static constexpr state none() { return First ? UINT32_MAX : 0; }
    static void add(state& s, uint32_t place) { s = First ? std::min(s, place) : std::max(s, place); }
    // Places ascend within a run, so its first or last one is enough. A run has at least one row.
    static void total(state& s, const uint32_t* places, int64_t n) { add(s, places[First ? 0 : n - 1]); }
    static void merge(state& s, const state& other) { add(s, other); }
};

// Tells the folds whose add() wants the place of a row besides its item.
template <class Fold, class Item>
concept looks_at_places = requires(typename Fold::state s, Item x) {
    Fold::add(s, x, no_place);
};

// Turns a fold, whose types are known here, into functions that take plain pointers, so that
// fold_states can go over steps without knowing types. Item has to be what the column really
// holds, as the pointers are cast to it unchecked.
template <class Fold, class Item>
fold_plan::step make_step(fold what, int input) {
    using state = typename Fold::state;
    fold_plan::step::stream blocks;
    // Only folds with an add_block get a stream: it gathers a whole column in a wider state, and
    // finish() puts that into the state of the group.
    if constexpr (requires { Fold::add_block; }) {
        using wide = typename Fold::wide;
        blocks = {sizeof(wide),
                  [](void* s, const void* items, int64_t n, const uint64_t* marks) {
                      Fold::add_block(*static_cast<wide*>(s), static_cast<const Item*>(items), n, marks);
                  },
                  [](void* one, void* s) { Fold::finish(*static_cast<state*>(one), *static_cast<wide*>(s)); }};
    }
    void (*total)(void*, const void*, int64_t) = nullptr;
    if constexpr (!looks_at_places<Fold, Item>) {
        total = [](void* one, const void* items, int64_t n) {
            Fold::total(*static_cast<state*>(one), static_cast<const Item*>(items), n);
        };
    }
    return {
        what,
        input,
        sizeof(state),
        [](void* states, const uint32_t* group, const void* items, const uint32_t* places, int64_t n, int64_t turn) {
            auto* s = static_cast<state*>(states);
            auto* x = static_cast<const Item*>(items);
            const auto add = [=](state* mine, int64_t i) {
                // With char there are no items, and x may be null, so it is not touched.
                if constexpr (std::is_same_v<Item, char>) Fold::add(mine[group[i]], 0);
                else if constexpr (looks_at_places<Fold, Item>) Fold::add(mine[group[i]], x[i], places[i]);
                else Fold::add(mine[group[i]], x[i]);
            };
            int64_t i = 0;
            // Row i + k uses copy k of the states, which starts k * turn after the first. With a
            // turn of 100, group 7 of the third row in a round is at 207. A turn of 0 brings all
            // rows to the same copy. The rows left over go to the first.
            for (; i + turns <= n; i += turns) {
                for (int64_t k = 0; k < turns; ++k) add(s + k * turn, i + k);
            }
            for (; i < n; ++i) add(s, i);
        },
        total,
        blocks,
        [](void* states, int64_t from, int64_t to) {
            auto* s = static_cast<state*>(states);
            for (int64_t i = from; i < to; ++i) s[i] = Fold::none();
        },
        [](void* into, const void* from, const uint32_t* group, int64_t n) {
            auto* s = static_cast<state*>(into);
            auto* other = static_cast<const state*>(from);
            // State i of the other side enters state group[i] here: with 4 and 1 in `group`, its
            // first goes to 4 and its second to 1.
            for (int64_t i = 0; i < n; ++i) Fold::merge(s[group[i]], other[i]);
        }};
}

// Finds the step for the type of the column. The folds of rows and of their places return before
// the column is looked at, so it may be null for them. Where a fold does not suit the type, the
// step comes back empty.
fold_plan::step choose_step(fold what, int input, const tal_t* column) {
    switch (what) {
    case fold::rows: return make_step<count_rows<int64_t>, char>(what, input); // an item that nobody reads
    case fold::first: return make_step<outer_place<true>, uint32_t>(what, input);
    case fold::last: return make_step<outer_place<false>, uint32_t>(what, input);
    case fold::pair: return make_step<add_pair, int64_t>(what, input);
    case fold::same:
        return with_key_items(column, [&]<class T>(type_tag<T>) -> fold_plan::step {
            if constexpr (T::cls == type_class::guid) return {};
            else return make_step<same_value<T>, typename T::item>(what, input);
        });
    default: break;
    }
    return with_type(column->type, [&]<class T>(type_tag<T>) -> fold_plan::step {
        using item = typename T::item;
        if constexpr (T::cls != type_class::guid && T::cls != type_class::symbol) {
            switch (what) {
            case fold::values: return make_step<count_values<T>, item>(what, input);
            case fold::least: return make_step<extreme<T, true>, item>(what, input);
            case fold::greatest: return make_step<extreme<T, false>, item>(what, input);
            case fold::largest: return make_step<keep_largest<T>, item>(what, input);
            case fold::place_of_least: return make_step<place_of_extreme<T, true>, item>(what, input);
            case fold::place_of_greatest: return make_step<place_of_extreme<T, false>, item>(what, input);
            case fold::real:
                if constexpr (T::is_float) return make_step<add_real<T>, item>(what, input);
                break;
            case fold::whole:
                if constexpr (!T::is_float) return make_step<add_whole<T, uint64_t>, item>(what, input);
                break;
            case fold::product:
                if constexpr (!T::is_float) return make_step<multiply_whole<T>, item>(what, input);
                break;
            case fold::wide:
                if constexpr (!T::is_float) return make_step<add_whole<T, wide_total>, item>(what, input);
                break;
            default: break;
            }
        }
        return {};
    });
}

} // namespace

// The place of a step that does this for this column already, or -1. For steps without an input
// the column makes no difference.
int fold_plan::find(fold what, const tal_t* column) const {
    for (int k = 0; k < step_count(); ++k) {
        if (steps[k].what == what && (steps[k].input < 0 || inputs[steps[k].input] == column)) return k;
    }
    return -1;
}

// Makes sure that the plan has this step and returns its place. Asking twice gives the same one,
// so several results can share a state.
int fold_plan::need(fold what, tal_t* column, int by) {
    int k = find(what, column);
    if (k >= 0) return k;
    int input = -1;
    places |=
        what == fold::first || what == fold::last || what == fold::place_of_least || what == fold::place_of_greatest;
    if (what != fold::first && what != fold::last && what != fold::rows) {
        // Columns are shared as well: the least and the greatest of one column are two steps with
        // one input. `computed` grows together with `inputs`, so both have the same index.
        input = int(std::ranges::find(inputs, column) - inputs.begin());
        if (input == input_count()) inputs.push_back(column), computed.push_back(by);
    }
    steps.push_back(choose_step(what, input, column));
    state_bytes += steps.back().width;
    return step_count() - 1;
}

// Makes room but sets no state, so clear() has to follow before rows enter. The plan is kept by
// its address and has to outlive the states.
bool fold_states::open(const fold_plan& p, int64_t capacity, bool in_turns) {
    plan = &p;
    room = capacity;
    // The distance from one copy of the states to the next, or 0 if there is only one.
    turn = in_turns ? capacity : 0;
    state = std::vector<buffer<char>>(p.steps.size());
    for (int k = 0; k < p.step_count(); ++k) {
        state[k] = buffer<char>(all_places() * p.steps[k].width);
        if (!state[k]) return false;
    }
    return true;
}

// For states that do not take turns, as the new size has room for one copy. States that are added
// here have no value until clear() sets them.
bool fold_states::grow(int64_t capacity) {
    // Packed sums are laid out for the old capacity, so they are emptied into the states first and
    // opened anew afterwards.
    const bool packs = !packed.empty();
    unpack();
    for (int k = 0; k < plan->step_count(); ++k) {
        if (!state[k].resize(capacity * plan->steps[k].width)) return false;
    }
    room = capacity;
    return !packs || pack();
}

void fold_states::clear(int64_t from, int64_t to) {
    for (int k = 0; k < plan->step_count(); ++k) {
        const fold_plan::step& s = plan->steps[k];
        // If the plan does not count rows, nothing reads this state, and updating and merging pass
        // it over, too.
        if (s.what == fold::rows && !plan->counted) continue;
        // Sets the same groups in each copy: with room for 64, groups 0 to 9 are also at 64 to 73,
        // and so on.
        for (int64_t at = 0; at < all_places(); at += room) s.clear(state[k].get(), at + from, at + to);
    }
}

void fold_states::fetch(int64_t from, int64_t to) const {
    for (int k = 0; k < plan->step_count(); ++k) {
        const fold_plan::step& s = plan->steps[k];
        if (s.what == fold::rows && !plan->counted) continue;
        const char *at = state[k].get() + from * s.width, *end = state[k].get() + to * s.width;
        // One fetch for each cache line of 64 bytes: 16 states of 8 bytes take two.
        for (; at < end; at += 64) fetch_to_write(at);
    }
}

// Steps of places are passed over if the caller has no places; grouping finds them later from the
// rows.
bool fold_states::is_skipped(const fold_plan::step& s, const uint32_t* places) const {
    return s.what == fold::rows ? !plan->counted : !places && s.of_places();
}

const void* fold_states::items_from(const fold_plan::step& s, const void* const* items, const uint32_t* places,
                                    int64_t i) const {
    // A step without a column gets the places as its items, or null if there are none.
    if (s.input < 0) return places ? places + i : nullptr;
    return static_cast<const char*>(items[s.input]) + i * tal_width(plan->inputs[s.input]);
}

bool fold_states::pack() {
    for (int k = 0; k < plan->step_count(); ++k) {
        const fold_plan::step& s = plan->steps[k];
        const auto* by = s.input < 0 ? nullptr : packing_of(s.what, plan->inputs[s.input]->type);
        if (!by) continue;
        // The first step that is packed counts the rows of each group along with its sum, which
        // saves the loop for the count. This has to be asked before the next line, after which
        // `packed` is no longer empty.
        if (packed.empty() && plan->counted) counting = k;
        packed.resize(size_t(plan->step_count()));
        if (!packed[size_t(k)].open(*by, all_places(), turn)) return false;
    }
    return true;
}

// Adds what is packed to the plain states, and the rows counted on the way to state 0. Needed
// before anybody reads or merges states. A second call finds nothing left to do.
void fold_states::unpack() {
    for (int k = 0; k < int(packed.size()); ++k) {
        if (packed[size_t(k)].is_open())
            packed[size_t(k)].unpack(state[k].get(), k == counting ? of<int64_t>(0) : nullptr);
    }
    packed.clear();
    counting = -1;
}

void fold_states::update(const uint32_t* group, const void* const* items, const uint32_t* places, int64_t n,
                         const next_rows& next) {
    // States that take turns are few. Others push a block out of the first cache, so all steps look at a part of it.
    const int64_t some = turn || !next.columns ? n : read_ahead::at_once;
    for (int64_t at = 0; at < n; at += some) {
        next_rows to_fetch = next.from(at);
        for (int k = 0; k < plan->step_count(); ++k) {
            const fold_plan::step& s = plan->steps[k];
            // When a packed sum counts the rows, counting them here would count them twice.
            if (is_skipped(s, places) || (s.what == fold::rows && counting >= 0)) continue;
            // What comes next is fetched once for each part of the block: the first step that runs
            // takes to_fetch and leaves an empty one to the others.
            update_step(k, group + at, items_from(s, items, places, at), places ? places + at : nullptr,
                        std::min(n - at, some), std::exchange(to_fetch, {}));
        }
    }
}

void fold_states::update_step(int k, const uint32_t* group, const void* items, const uint32_t* places, int64_t n,
                              const next_rows& next) {
    const fold_plan::step& s = plan->steps[k];
    const int64_t width = s.input < 0 ? sizeof(uint32_t) : tal_width(plan->inputs[s.input]);
    const auto items_at = [=](int64_t i) { return items ? static_cast<const char*>(items) + i * width : nullptr; };
    if (k >= int(packed.size()) || !packed[size_t(k)].is_open()) {
        // Without packing, rows go in short parts so that fetching keeps pace with them. If there
        // is nothing to fetch, one part has all n.
        for (int64_t at = 0, m; at < n; at += m) {
            m = std::min(n - at, next.columns ? read_ahead::at_once : n);
            next.fetch(at, m);
            s.update(state[k].get(), group + at, items_at(at), places ? places + at : nullptr, m, turn);
        }
        return;
    }
    packed_sums& sums = packed[size_t(k)];
    // The packed fields are narrow. If n more rows might not fit, they are emptied into the states
    // first.
    if (!sums.has_room(n)) sums.unpack(state[k].get(), k == counting ? of<int64_t>(0) : nullptr);
    packed_sums::strays apart;
    const int64_t done = sums.add(group, items, n, next, &apart);
    // Rows that the packed sum set apart, and those after `done` that it did not get to, enter the
    // plain states. unpack() adds the rest to them later.
    s.update(state[k].get(), apart.group, apart.items, nullptr, apart.n, turn); // no sum looks at places
    s.update(state[k].get(), group + done, items_at(done), nullptr, n - done, turn);
    // The packed sum counts the first `done` rows, with those it set apart among them, so only the
    // rows after these are counted here.
    if (k == counting) plan->steps[0].update(state[0].get(), group + done, nullptr, nullptr, n - done, turn);
}

// Enters n rows that are all of one group, from row `from` on. n is at least 1, as the fold of
// last places looks at row n - 1. Where states take turns this uses the first copy.
void fold_states::total(uint32_t group, const void* const* items, const uint32_t* places, int64_t from, int64_t n) {
    for (int k = 0; k < plan->step_count(); ++k) {
        const fold_plan::step& s = plan->steps[k];
        if (is_skipped(s, places)) continue;
        s.total(state[k].get() + group * int64_t(s.width), items_from(s, items, places, from), n);
    }
}

bool fold_states::in_long_runs(const uint32_t* group, int64_t n) {
    constexpr int64_t long_run = 32;
    int64_t changes = 0;
    for (int64_t i = 1; i < n; ++i) {
        changes += group[i] != group[i - 1];
        // Looks every 32 rows whether it is worth going on, with two changes to spare: after row
        // 32 three changes are let pass (96 is not above 96), and four end it.
        if (i % long_run == 0 && changes * long_run > i + 2 * long_run) return false; // most often at once
    }
    // True if there is at most one change in 32 rows, so 1024 rows may have 32 of them. A block
    // with no change passes at any length, even an empty one.
    return changes * long_run <= n;
}

void fold_states::update_runs(const uint32_t* group, const void* const* items, const uint32_t* places, int64_t n) {
    for (int64_t start = 0, end; start < n; start = end) {
        // Groups 5 5 5 2 2 make two calls: three rows for group 5 from row 0, and two for group 2
        // from row 3.
        for (end = start + 1; end < n && group[end] == group[start];) ++end;
        total(group[start], items, places, start, end - start);
    }
}

// Adds n states of the other side, from place `from` on, to those that `group` names. Both need
// the same plan, the states here have to be cleared or filled before, and the other side has to be
// unpacked.
void fold_states::merge(const fold_states& other, const uint32_t* group, int64_t n, int64_t from) {
    for (int k = 0; k < plan->step_count(); ++k) {
        const fold_plan::step& s = plan->steps[k];
        if (s.what == fold::rows && !plan->counted) continue;
        // Goes through the copies of the other side, so turns are added up here: with room for 64,
        // states 0 to 2 are followed by 64 to 66.
        for (int64_t at = from; at < other.all_places(); at += other.room)
            s.merge(state[k].get(), other.state[k].get() + at * s.width, group, n);
    }
}
