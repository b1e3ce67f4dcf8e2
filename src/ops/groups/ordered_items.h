// What stands at the ends of each group's order, or at one place of it, without sorting the group.
#pragma once

#include <optional>

#include "ops/keys/row_groups.h"

// The item at a place of its own in the ascending order of each group, or null where there is none. Reorders the items of an
// arranged column. Nothing where 0 and -0 stand at one place.
std::optional<ref> items_in_order(const tal_t* arranged, const row_groups& numbers, const int64_t* places,
                                  bool descending);
// The first values of each group when they are sorted: a list of vectors. Reorders the items of an arranged column.
struct extremes {
    int64_t count;
    bool largest;               // from the largest on, else from the smallest
    bool without_nulls = false; // leaves out those of numbers
    bool repeated = false;      // begins again in groups that have fewer
};
ref extremes_by_group(const tal_t* arranged, const row_groups& numbers, const extremes& wanted);
// An arranged column of only those rows that can be among them, for `kept`, which has no numbers of rows. Null where it is
// no quicker than to arrange them all.
ref likely_extremes(const tal_t* column, const row_groups& numbers, const extremes& wanted, row_groups* kept);

// The total of each group without its least and greatest items, or their mean: the column is read once, where it lies. Nothing
// where it is no quicker than to look at the groups one by one, or they know better.
struct trimming {
    int64_t least, greatest; // so many of each
    bool mean;
};
std::optional<ref> trimmed_totals(const tal_t* column, const row_groups& numbers, const trimming& wanted);
