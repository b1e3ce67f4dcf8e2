// What is computed of all values of a group, and of groups without any.
#include "ops/groups/aggregate.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace {

template <class Item>
ref column(int8_t type, std::vector<Item> x) {
    // Only a pointer and a count are passed on, so Item must have the width of the items that type
    // stands for.
    return tal_vec_from_raw(type, x.data(), int64_t(x.size()));
}
ref longs(std::vector<int64_t> x) { return column(TAL_I64, std::move(x)); }

const double nan_ = std::nan("");

// Group 0 has the values 4, 9, null, 9, 1 and group 1 a single null. The median of 1, 4, 9, 9 is
// 6.5, halfway between the middle two.
TEST(groups, have_medians_and_outermost_values) {
    ref key = longs({0, 0, 0, 0, 1, 0}), value = column<int32_t>(TAL_I32, {4, 9, INT32_MIN, 9, INT32_MIN, 1}),
        // a date or datetime that is missing is the earliest
        days = column<int32_t>(TAL_DATE, {4, 9, INT32_MIN, 9, INT32_MIN, 1}),
        moments = column<double>(TAL_DATETIME, {4, nan_, 9, nan_, 0, 1});
    tal_t* keys[] = {key};
    const aggregate wanted[] = {
        {agg::med, value}, {agg::top, value, 3}, {agg::bot, value, 9}, {agg::bot, days, 2}, {agg::top, moments, 3}};
    ref got = aggregate_by(keys, 1, wanted, 5, row_set::all(6), null_rule::report).value();
    const double* median = tal_data<double>(tal_items(got)[1]);
    EXPECT_EQ(median[0], 6.5);
    EXPECT_TRUE(std::isnan(median[1]));
    // The first argument is there for its type alone: 0 reads int32_t items and 0.0 reads doubles.
    auto cell = [&]<class Item>(Item, int64_t k, int64_t g) {
        const tal_t* v = tal_items(tal_items(got)[k])[g];
        return std::vector<Item>(tal_data<Item>(v), tal_data<Item>(v) + v->len);
    };
    EXPECT_EQ(cell(0, 2, 0), (std::vector<int32_t>{9, 9, 4}));
    // Nine were asked for, but only the four that are not null come back.
    EXPECT_EQ(cell(0, 3, 0), (std::vector<int32_t>{1, 4, 9, 9}));
    EXPECT_EQ(cell(0, 2, 1).size() + cell(0, 3, 1).size(), 0);
    EXPECT_EQ(cell(0, 4, 0), (std::vector<int32_t>{INT32_MIN, 1}));
    // The two missing moments rank below 1, so the top three do not reach them.
    EXPECT_EQ(cell(0.0, 5, 0), (std::vector<double>{9, 4, 1}));
    // A negative number is refused outright: the result has no value at all.
    const aggregate less_than_none = {agg::top, value, -1};
    EXPECT_FALSE(aggregate_by(keys, 1, &less_than_none, 1, row_set::all(6)));
}

// Words answer for a group without values as they do for a vector of nulls; in a report there is a null.
TEST(groups, without_values_follow_the_rule_for_nulls) {
    ref key = longs({1, 1, 2, 2}), value = longs({INT64_MIN, INT64_MIN, 3, INT64_MIN}),
        real = column<double>(TAL_F64, {nan_, nan_, 3, nan_});
    tal_t* keys[] = {key};
    const aggregate wanted[] = {
        {agg::min, value}, {agg::max, value}, {agg::prd, value}, {agg::sum, value}, {agg::distinct, value}};
    // Reads the first group, key 1, whose values are both null. Column 0 is the key and is
    // skipped.
    auto first = [](const ref& got) {
        std::vector<int64_t> row;
        for (int64_t k = 1; k < got->len; ++k) row.push_back(tal_data<int64_t>(tal_items(got)[k])[0]);
        return row;
    };
    row_set rows = row_set::all(4);
    EXPECT_EQ(first(aggregate_by(keys, 1, wanted, 5, rows).value()),
              (std::vector<int64_t>{INT64_MAX, -INT64_MAX, 1, 0, 1}));
    const int64_t null = INT64_MIN;
    // The report turns least, greatest and product into nulls, but the sum stays 0 and distinct
    // still counts the null as one value.
    EXPECT_EQ(first(aggregate_by(keys, 1, wanted, 5, rows, null_rule::report).value()),
              (std::vector<int64_t>{null, null, null, 0, 1}));

    const aggregate floats[] = {{agg::min, real}, {agg::prd, real}, {agg::med, real}};
    ref got = aggregate_by(keys, 1, floats, 3, rows, null_rule::report).value();
    for (int64_t k = 1; k <= 3; ++k) {
        EXPECT_TRUE(std::isnan(tal_data<double>(tal_items(got)[k])[0])) << k;
        // Group 2 has one null beside its 3, and the null must not spoil the answer.
        EXPECT_EQ(tal_data<double>(tal_items(got)[k])[1], 3) << k;
    }
}

} // namespace
