// `sum x*y`, `all x=y`, `where x<y`: words on what a verb makes of a few items, without that vector.
#include <algorithm>

#include "ops/totals/block_totals.h"
#include "qlang/run/short_operands.h"

using namespace short_items;

namespace {

// Each answers what the word says of n items, which `item(i)` makes, or nothing where that takes more.

struct total {
    // Integers are added unsigned, so a sum past the range wraps around; one null among them, or a
    // total of doubles that is not a number, leaves the answer empty.
    template <class Item, class F>
    static val of(int64_t n, F&& item) {
        if constexpr (std::is_same_v<Item, double>) {
            if (n >= real_lanes::count) return {};
            real_total sum;
            for (int64_t i = 0; i < n; ++i) sum.add(item(i));
            const double all = sum.value();
            return all == all ? val::of(all) : val();
        } else {
            // A one-byte item is a truth: it has no null to look for, and its count comes out as
            // an i32 where longs give an i64.
            constexpr bool truths = sizeof(Item) == 1;
            uint64_t sum = 0;
            bool nulls = false;
            for (int64_t i = 0; i < n; ++i) {
                const Item one = item(i);
                sum += uint64_t(one);
                if constexpr (!truths) nulls |= one == INT64_MIN;
            }
            return nulls ? val() : truths ? val(val_out{val::i32, int64_t(sum)}) : val::of(int64_t(sum));
        }
    }
};
template <bool Greatest>
struct extreme {
    template <class Item, class F>
    static val of(int64_t n, F&& item) {
        // Reads item 0 before the loop, so n has to be at least 1; fold_sides turns empty operands
        // away first.
        Item best = item(0);
        bool nulls = false;
        for (int64_t i = 0; i < n; ++i) {
            const Item one = item(i);
            if constexpr (std::is_same_v<Item, double>) nulls |= one != one;
            else nulls |= one == INT64_MIN;
            if (Greatest ? one > best : one < best) best = one;
        }
        // -0.0 and 0.0 compare equal, so the loop would keep whichever sign came first.
        const bool zero = std::is_same_v<Item, double> && best == 0; // of either sign
        return nulls || zero ? val() : val::of(best);
    }
};
template <bool Any>
struct truth {
    template <class Item, class F>
    static val of(int64_t n, F&& item) {
        // Stops at the first item that settles the answer: `all` of 1 0 1 stops at i = 1, where i
        // < n is true but Any is false, so the answer is false. Running to the end gives !Any.
        int64_t i = 0;
        while (i < n && bool(item(i)) != Any) ++i;
        return val::of((i < n) == Any);
    }
};
struct places {
    template <class Item, class F>
    static val of(int64_t n, F&& item) {
        ref all = tal_vec_of_len(TAL_I64, n);
        if (all.failed()) return {};
        auto *const first = reinterpret_cast<int64_t*>(all.get() + 1), *to = first;
        // Writes each index but steps on just past those that hold, so the next index overwrites
        // the others without a branch: 0 1 1 writes 0, then 1 over it, then 2, and len becomes 2.
        // `to` is at most i slots in, so n slots suffice.
        for (int64_t i = 0; i < n; ++i) *to = i, to += item(i) != 0;
        all->len = to - first;
        return val(std::move(all));
    }
};

template <class Fold, tal_op Op, class Item>
val fold_items(int64_t n, const operand& x, const operand& y) {
    const side<Item> a(x), b(y);
    // Doubles that differ without being far_apart refuse the whole fold before it starts, so no
    // answer rests on such a pair.
    if constexpr (is_compare(Op) && std::is_same_v<Item, double>) { // nearly the same is the same
        for (int64_t i = 0; i < n; ++i)
            if (a[i] != b[i] && !far_apart(a[i], b[i])) return {};
    }
    using answer = decltype(answer_for<Op>(Item{}, Item{}));
    return Fold::template of<answer>(n, [&](int64_t i) { return answer_for<Op>(a[i], b[i]); });
}

template <class Fold, tal_op Op>
val_out fold_sides(const operand& a, const operand& b) {
    const int64_t n = count_of(a, b);
    // The side is given the other's kind and all checks start again, so that the kinds agree
    // further down.
    if (is_compare(Op) && is_one_of(a, b)) return fold_sides<Fold, Op>({a.items, b.kind, 0, false}, b);
    if (is_compare(Op) && is_one_of(b, a)) return fold_sides<Fold, Op>(a, {b.items, a.kind, 0, false});
    if (!n || a.kind == val::none || a.kind != b.kind || a.kind == val::sym) return {};
    if ((a.nulls || b.nulls) && (!is_compare(Op) || a.kind == val::f64)) return {};
    if (a.kind == val::i64) return fold_items<Fold, Op, int64_t>(n, a, b);
    if (a.kind == val::f64) return fold_items<Fold, Op, double>(n, a, b);
    if constexpr (is_compare(Op)) {
        if (a.kind == val::c8) return fold_items<Fold, Op, ordered_letter>(n, a, b);
        // Comparing the remaining kinds needs no more than the width of their items; arithmetic on
        // them falls through to the empty answer.
        switch (type_infos[size_t(-val::type_of(a.kind))].width) {
        case 1: return fold_items<Fold, Op, uint8_t>(n, a, b);
        case 2: return fold_items<Fold, Op, int16_t>(n, a, b);
        case 4: return fold_items<Fold, Op, int32_t>(n, a, b);
        default: return fold_items<Fold, Op, int64_t>(n, a, b);
        }
    }
    return {};
}

template <class Fold, tal_op Op>
val_out fold(val_out x, val_out y) {
    return fold_sides<Fold, Op>(operand(x), operand(y));
}

// Neither items nor places are checked here: each place must index into items, and n must be at
// least 1 for max and min, which read item 0.
template <class Fold, tal_op Op>
val_out fold_at(int64_t x, const int64_t* items, const int64_t* places, int64_t n) {
    if (!is_compare(Op) && x == INT64_MIN) return {};
    using answer = decltype(answer_for<Op>(x, x));
    return Fold::template of<answer>(n, [=](int64_t i) { return answer_for<Op>(x, items[places[i]]); });
}

struct fold_pair {
    q_short_fold of_values = nullptr;
    q_side_folds of_items;
};
template <class Fold, tal_op Op>
constexpr fold_pair both{fold<Fold, Op>, {fold_sides<Fold, Op>, fold_at<Fold, Op>}};

using folds = std::array<fold_pair, size_t(tal_op::ge) + 1>;
template <class Fold, bool OfNumbers, bool OfTruths>
constexpr folds folds_of() {
    using enum tal_op;
    // Verbs that are not filled in keep null pointers, which stand for no short fold.
    folds all{};
    if constexpr (OfNumbers) {
        all[size_t(add)] = both<Fold, add>, all[size_t(sub)] = both<Fold, sub>;
        all[size_t(mul)] = both<Fold, mul>, all[size_t(div)] = both<Fold, div>;
    }
    if constexpr (OfTruths) {
        all[size_t(eq)] = both<Fold, eq>, all[size_t(ne)] = both<Fold, ne>;
        all[size_t(lt)] = both<Fold, lt>, all[size_t(le)] = both<Fold, le>;
        all[size_t(gt)] = both<Fold, gt>, all[size_t(ge)] = both<Fold, ge>;
    }
    return all;
}
constexpr struct {
    std::string_view word;
    folds by_verb;
} words[] = {{"sum", folds_of<total, true, true>()},           {"max", folds_of<extreme<true>, true, false>()},
             {"min", folds_of<extreme<false>, true, false>()}, {"all", folds_of<truth<false>, false, true>()},
             {"any", folds_of<truth<true>, false, true>()},    {"where", folds_of<places, false, true>()}};

const fold_pair& fold_of(std::string_view word, tal_op op) {
    static constexpr fold_pair none;
    // The tables end at `ge`, so a later verb must not index them.
    for (const auto& [known, by_verb] : words)
        if (known == word && op <= tal_op::ge) return by_verb[size_t(op)];
    return none;
}

} // namespace

q_short_fold q_short_fold_of(std::string_view word, tal_op op) { return fold_of(word, op).of_values; }
const q_side_folds* q_side_folds_of(std::string_view word, tal_op op) {
    // `both` sets the two pointers of of_items together, so a look at one tells of the other.
    const q_side_folds& all = fold_of(word, op).of_items;
    return all.of_sides ? &all : nullptr;
}
