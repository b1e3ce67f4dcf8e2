// Where items are in order, those that meet a condition such as `price<50` stand side by side: a search by halves finds
// where they begin and end, and none of them is looked at. It tests items with the very loops that a scan would use, so
// both always agree, also about nulls and numbers of different types.
#pragma once

#include <utility>

#include "ops/index/condition.h"
#include "ops/items/kernels.h"

class value_range {
public:
    // Whether the condition accepts such a stretch, among values in the order in which a column is sorted; or, for
    // "not equal", everything outside of it.
    static bool describes(const condition& c);
    void open(const condition& c);

    // Of the places start ... end - 1, where items ascend, the two between which the condition is met. Not for "not
    // equal". The item of a place is the one at that row, or at the row that `order` has there.
    std::pair<int64_t, int64_t> between(const int64_t* order, int64_t start, int64_t end) const;

    // For n stretches of items, none of them null: whether some and whether all can meet the condition, when these are
    // the least and the greatest of each.
    void judge(const void* least, const void* greatest, int64_t n, uint8_t* some, uint8_t* all) const;

private:
    struct end_test {
        tal_op op;
        const tal_t* value = nullptr; // none: that end is open
    };
    binary_kernel kernel(const end_test& end) const { return {end.op, operand::of(column), operand::of(end.value)}; }

    const tal_t* column = nullptr;
    end_test above, below;
    bool outside = false;
};
