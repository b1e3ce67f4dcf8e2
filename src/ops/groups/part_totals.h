// Totals of a table in parts: those of each part are found by themselves, and then merged.
//
//     part_totals merged({agg::avg});
//     for (each part) merged.add(..., with a value for each of merged.asks ...);
//     merged.merge(&all);
#pragma once

#include "ops/groups/totals_by_key.h"
#include "ops/keys/row_groups.h"

class part_totals {
public:
    // What each part can tell for itself; not a median or a deviation, nor how many values differ.
    static bool admits(agg op);

    explicit part_totals(const std::vector<agg>& wanted);
    // What to ask of each part; `total` says for which of those wanted.
    struct question {
        size_t total;
        agg op;
    };
    std::vector<question> asks;

    // The groups of the next part, as their first rows come. False where parts do not tell enough: a sum is beyond its type,
    // or rounded. Then another way has to do all of them.
    bool add(totals_by_key part);
    bool empty() const { return parts.empty(); }
    // In the same order.
    failure merge(bool* done, totals_by_key* out);

private:
    template <class F>
    ref joined(F&& column) const;
    ref merged(agg op, size_t column, const row_groups& groups, bool* done) const;
    ref averages(size_t column, const row_groups& groups) const;

    std::vector<agg> wanted;
    std::vector<totals_by_key> parts;
};
