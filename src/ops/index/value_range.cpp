/*
 * Turns a condition on a sorted column into at most two end tests and answers from these alone.
 * describes tells whether a condition has such a form, and open stores its ends, which between and
 * judge then read. between finds both places in ascending items by halving; judge looks just at
 * the least and greatest item of each stretch.
 */
#include "ops/index/value_range.h"

#include <algorithm>

bool value_range::describes(const condition& c) {
    if (c.how == condition::in || c.how == condition::other) return false;
    const int8_t column = c.column->type, value = int8_t(std::abs(c.value->type));
    if (c.highest && c.highest->type != c.value->type) return false;
    // Chars sort as bytes, but compare with a blank below all others; symbols compare by their texts.
    if (column == TAL_CHARV || column == TAL_SYM) return false;
    // Values of two kinds of time may be compared by a part of them only.
    auto is_number = [](int8_t type) { return type >= TAL_I16 && type <= TAL_F64; };
    return column == value || (is_number(column) && is_number(value));
}

void value_range::open(const condition& c) {
    const bool within = c.how == condition::within, equal = !within && (c.op == tal_op::eq || c.op == tal_op::ne);
    const bool both = within || equal;
    column = c.column;
    outside = !within && c.op == tal_op::ne;
    // `x=5` becomes >=5 and <=5, while `x<5` sets `below` alone. An end that is not set stays as
    // it was, open in a new object.
    if (both || c.op == tal_op::ge || c.op == tal_op::gt) above = {both ? tal_op::ge : c.op, c.value};
    if (both || c.op == tal_op::le || c.op == tal_op::lt)
        below = {both ? tal_op::le : c.op, within ? c.highest : c.value};
}

std::pair<int64_t, int64_t> value_range::between(const int64_t* order, int64_t start, int64_t end) const {
    return with_items(column, [&]<class T>(type_tag<T>) {
        using item = typename T::item;
        const item* x = tal_data<item>(column);
        auto turn = [&](int64_t from, auto&& is_before) {
            // `is_before` must hold for a first part of the places and for none after it; the
            // first place where it fails is the result, or `end`.
            for (int64_t to = end; from < to;) {
                int64_t middle = from + (to - from) / 2;
                if (is_before(x[order ? order[middle] : middle])) from = middle + 1;
                else to = middle;
            }
            return from;
        };
        auto find = [&](const end_test& test, bool passes_before, int64_t from) {
            if constexpr (!T::is_float && T::cls != type_class::guid) {
                if (test.value->type == -T::code) { // the usual case
                    const item value = atom_item<T>(test.value);
                    // In 10 20 20 30, >=20 and <20 both turn at place 1, >20 and <=20 both at
                    // place 3.
                    if (test.op == tal_op::ge || test.op == tal_op::lt)
                        return turn(from, [=](item i) { return i < value; });
                    return turn(from, [=](item i) { return i <= value; });
                }
            }
            const binary_kernel compare = kernel(test);
            return turn(from, [&](item i) {
                uint8_t passes;
                compare.run(&passes, &i, nullptr, 1);
                return passes == passes_before;
            });
        };
        int64_t a = above.value ? find(above, false, start) : start;
        // Searching on from `a` makes a `within` from 9 to 3 an empty stretch, not a reversed one.
        return std::pair(a, below.value ? find(below, true, a) : end);
    });
}

void value_range::judge(const void* least, const void* greatest, int64_t n, uint8_t* some, uint8_t* all) const {
    auto test = [&](const end_test& end, const void* items, uint8_t* out) {
        if (end.value) kernel(end).run(out, items, nullptr, n);
        else std::fill(out, out + n, 1);
    };
    buffer<uint8_t> other(n);
    if (!other) { // nothing is known then
        std::fill(some, some + n, 1);
        std::fill(all, all + n, 0);
        return;
    }
    // For `within` 10 and 20, a stretch from 5 to 12 may have some inside, as 12>=10 and 5<=20,
    // but not all, as 5<10.
    test(above, greatest, some);
    test(below, least, other.get());
    for (int64_t i = 0; i < n; ++i) some[i] &= other[i];
    test(above, least, all);
    test(below, greatest, other.get());
    for (int64_t i = 0; i < n; ++i) all[i] &= other[i];
    if (!outside) return;
    for (int64_t i = 0; i < n; ++i) {
        // Some differ unless all are equal; all differ if none can be equal. The old `some` is
        // needed after it is overwritten.
        uint8_t inside = some[i];
        some[i] = !all[i];
        all[i] = !inside;
    }
}
