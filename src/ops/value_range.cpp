/*
 * Turns a comparison or `within` into at most two tests, one for the lower end and one for the
 * upper; a missing test sets no limit. `open` has to build them before `between` finds the fitting
 * stretch of sorted items, or `judge` weighs many stretches by their least and greatest items.
 * `ne` is kept as the range of equal items with a flag, which `judge` turns round and `between`
 * does not look at.
 */
#include "ops/value_range.h"

#include <algorithm>

#include "ops/column.h"

bool value_range::describes(const condition& c) {
    const int8_t column = c.column->type, value = int8_t(std::abs(c.value->type));
    // Chars sort as bytes, but compare with a blank below all others; symbols compare by their texts.
    if (c.how == condition::in || column == TAL_CHARV || column == TAL_SYM) return false;
    // Values of two kinds of time may be compared by a part of them only.
    auto is_number = [](int8_t type) { return type >= TAL_I16 && type <= TAL_F64; };
    return column == value || (is_number(column) && is_number(value));
}

bool value_range::open(const condition& c) {
    tal_op op = c.op;
    if (c.how == condition::within) {
        for (int side = 0; side < 2; ++side) bound[side] = collection_elem(c.value, side);
    } else {
        for (ref& end : bound) end = c.value.share();
    }
    if (bound[0].failed() || bound[1].failed()) return false;
    outside = c.how == condition::compare && op == tal_op::ne;
    // Equality is a range with both ends at one value: `eq 7` becomes ge 7 and le 7.
    const bool both = c.how == condition::within || op == tal_op::eq || op == tal_op::ne;
    const operand column = operand::of(c.column);
    if (both || op == tal_op::ge || op == tal_op::gt)
        above.emplace(both ? tal_op::ge : op, column, operand::of(bound[0]));
    if (both || op == tal_op::le || op == tal_op::lt)
        below.emplace(both ? tal_op::le : op, column, operand::of(bound[1]));
    return true;
}

// Many places are looked at in one step, so that their items come from memory together.
std::pair<int64_t, int64_t> value_range::between(const tal_t* items, const int64_t* order, int64_t start,
                                                 int64_t end) const {
    return with_width(tal_width(items), [&]<class Item>(type_tag<Item>) {
        const Item* x = tal_data<Item>(items);
        // The first place from which on the answers are no longer `before`.
        auto turn = [&](const end_test& test, uint8_t before, int64_t from) {
            constexpr int64_t looks = 16;
            // The items must be in order, so that the answers change once at most. If they turn at
            // 40 between 0 and 100, the step is 6 and place 41 is the first to differ; `from`
            // becomes 36, `to` 41, and the next round, with step 1, ends at 40.
            for (int64_t to = end; from < to;) {
                const int64_t n = std::min(looks, to - from), step = (to - from) / n;
                Item item[looks];
                uint8_t answer[looks];
                for (int64_t k = 0; k < n; ++k) {
                    int64_t place = from + (k + 1) * step - 1;
                    item[k] = x[order ? order[place] : place];
                }
                test->run(answer, item, nullptr, n);
                int64_t same = std::find(answer, answer + n, !before) - answer;
                if (same < n) to = from + (same + 1) * step - 1;
                from += same * step;
            }
            return from;
        };
        int64_t a = above ? turn(above, 0, start) : start;
        return std::pair(a, below ? turn(below, 1, a) : end);
    });
}

void value_range::judge(const void* least, const void* greatest, int64_t n, uint8_t* some, uint8_t* all) const {
    auto test = [&](const end_test& end, const void* items, uint8_t* out) {
        if (end) end->run(out, items, nullptr, n);
        else std::fill(out, out + n, 1);
    };
    buffer<uint8_t> other(n);
    if (!other) { // nothing is known then
        std::fill(some, some + n, 1);
        std::fill(all, all + n, 0);
        return;
    }
    // The greatest item must reach the lower end and the least the upper one for any to fit. For
    // 10 to 20, a stretch from 5 to 12 gives some 1, all 0.
    test(above, greatest, some);
    test(below, least, other.get());
    for (int64_t i = 0; i < n; ++i) some[i] &= other[i];
    test(above, least, all);
    test(below, greatest, other.get());
    for (int64_t i = 0; i < n; ++i) all[i] &= other[i];
    if (!outside) return;
    for (int64_t i = 0; i < n; ++i) {
        // Kept because `some` is overwritten first. For `ne 7`, a stretch of 7 alone gives 0 and
        // 0, one from 8 to 9 gives 1 and 1.
        uint8_t inside = some[i];
        some[i] = !all[i];
        all[i] = !inside;
    }
}
