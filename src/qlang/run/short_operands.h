// The two sides of a verb on a few items, and what it answers for each two of them.
#pragma once

#include <cmath>

#include "ops/items/result_type.h"
#include "qlang/run/short_vectors.h"
#include "qlang/run/whole_numbers.h"

namespace short_items {

// By type, the kind of the items of a vector; none for symbols.
inline constexpr auto kinds_of_items = [] {
    std::array<uint8_t, 256> all{};
    for (int type = TAL_B8; type <= TAL_TIME; ++type)
        if (type != TAL_SYM) all[size_t(type)] = uint8_t(val::kind_of(-type));
    return all;
}();

// One side of a verb: an atom has no step from item to item.
struct operand {
    const void* items;
    uintptr_t kind = val::none; // of what is no short vector and no number
    int64_t count = 0;          // of an atom
    bool nulls;                 // there may be some

    operand(const void* items, uintptr_t kind, int64_t count, bool nulls)
        : items(items), kind(kind), count(count), nulls(nulls) {}
    [[gnu::always_inline]] explicit operand(const val_out& x) {
        if (x.word < val::boxed) {
            items = &x.payload;
            kind = x.word;
            nulls = x.payload == INT64_MIN;
            if (kind == val::f64) nulls = std::isnan(std::bit_cast<double>(x.payload));
        } else {
            constexpr auto marks = uint32_t(tal_middle_without(~TAL_ATTR_HAS_NULLS));
            const auto* v = reinterpret_cast<const tal_t*>(x.word);
            const uint32_t head = tal_kind(v);
            items = v + 1;
            nulls = head & TAL_ATTR_HAS_NULLS << 8;
            if (head & marks || uint64_t(v->len) - 1 >= uint64_t(few_items)) return;
            kind = kinds_of_items[uint8_t(head >> 16)];
            count = v->len;
        }
    }
};
// How many items there are: 0 where the two don't fit, or are both atoms.
[[gnu::always_inline]] inline int64_t count_of(const operand& a, const operand& b) {
    const int64_t n = a.count ? a.count : b.count;
    return b.count && b.count != n ? 0 : n;
}
// Whether a long that is compared with narrower items says the same as one of them.
inline bool is_one_of(const operand& atom, const operand& items) {
    if (atom.kind != val::i64 || atom.count || !items.count) return false;
    const int64_t limit = whole_numbers::near_longs[items.kind], number = *static_cast<const int64_t*>(atom.items);
    return limit && limit <= INT32_MAX && type_infos[-val::type_of(items.kind)].width == 4 &&
           uint64_t(number) + uint64_t(limit) < 2 * uint64_t(limit);
}
template <class Item>
struct side {
    const Item* items;
    int64_t step;

    explicit side(const operand& x) : items(static_cast<const Item*>(x.items)), step(x.count != 0) {}
    explicit side(const Item* items, int64_t step = 1) : items(items), step(step) {}
    Item operator[](int64_t i) const { return items[i * step]; }
};

template <tal_op Op, class Item>
[[gnu::always_inline]] inline auto answer_for(Item a, Item b) {
    using wide = std::conditional_t<std::is_integral_v<Item>, uint64_t, double>;
    if constexpr (Op == tal_op::add) return Item(wide(a) + wide(b));
    else if constexpr (Op == tal_op::sub) return Item(wide(a) - wide(b));
    else if constexpr (Op == tal_op::mul) return Item(wide(a) * wide(b));
    else if constexpr (Op == tal_op::div) return double(a) / double(b);
    else if constexpr (Op == tal_op::min2) return std::min(a, b);
    else if constexpr (Op == tal_op::max2) return std::max(a, b);
    else if constexpr (Op == tal_op::eq) return uint8_t(a == b);
    else if constexpr (Op == tal_op::ne) return uint8_t(a != b);
    else if constexpr (Op == tal_op::lt) return uint8_t(a < b);
    else if constexpr (Op == tal_op::le) return uint8_t(a <= b);
    else if constexpr (Op == tal_op::gt) return uint8_t(a > b);
    else return uint8_t(a >= b);
}

} // namespace short_items
