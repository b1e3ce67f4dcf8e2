// Sums of whole numbers that follow from sums of their columns: `sum 2+3*a` is 3 times `sum a`, and 2 for each row.
#pragma once

#include "ops/groups/folds.h"

class linear_sums {
public:
    // Finds those among the wanted aggregates, and asks the plan for what they are made of. Where that would be more work
    // than to add them up one by one, or where an item might overflow and be a null, there are none.
    void open(std::span<const aggregate> wanted, const expression* program, const row_set& rows, fold_plan* plan);
    const std::vector<expression::term>* terms_of(const aggregate& a) const; // null for others

private:
    struct sum {
        int step;
        std::vector<expression::term> terms;
    };
    std::vector<sum> sums;
};
