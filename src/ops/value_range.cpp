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
    const bool both = c.how == condition::within || op == tal_op::eq || op == tal_op::ne;
    const operand column = operand::of(c.column);
    if (both || op == tal_op::ge || op == tal_op::gt)
        above.emplace(both ? tal_op::ge : op, column, operand::of(bound[0]));
    if (both || op == tal_op::le || op == tal_op::lt)
        below.emplace(both ? tal_op::le : op, column, operand::of(bound[1]));
    return true;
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
    test(above, greatest, some);
    test(below, least, other.get());
    for (int64_t i = 0; i < n; ++i) some[i] &= other[i];
    test(above, least, all);
    test(below, greatest, other.get());
    for (int64_t i = 0; i < n; ++i) all[i] &= other[i];
    if (!outside) return;
    for (int64_t i = 0; i < n; ++i) {
        uint8_t inside = some[i];
        some[i] = !all[i];
        all[i] = !inside;
    }
}
