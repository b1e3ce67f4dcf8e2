// Totals of a table in parts: those of each part are found by themselves, and then merged.
#pragma once

#include "ops/groups/totals_by_key.h"

class part_totals {
public:
    // What each part can tell for itself; not a median, nor how many values differ.
    static bool admits(agg op);

    // The groups of the next part, with the same keys and totals each time. As for `find_totals`, it may not be done; nor
    // where a part's total is beyond its type. Then another way has to do all parts.
    failure add(std::span<tal_t* const> keys, std::span<const aggregate> totals, const row_set& rows,
                const expression* computed, bool* done);
    bool empty() const { return parts.empty(); }
    // Groups in any order, and `first`, which tells theirs; that is absent when there are no keys.
    failure merge(bool* done, totals_by_key* out);

private:
    template <class F>
    ref joined(F&& column) const;
    ref moments(agg op, size_t column, const uint32_t* group, int64_t count) const;

    std::vector<agg> wanted;
    std::vector<totals_by_key> parts;
    int64_t rows_before = 0;
};
