// Distinct rows and values, and what is computed of rows that are in groups already.
#include "ops/groups/group.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "ops/groups/aggregate.h"
#include "vec/dict.h"
#include "vec/sym.h"

namespace {

template <class Item>
ref column(int8_t type, std::vector<Item> x) {
    return tal_vec_from_raw(type, x.data(), int64_t(x.size()));
}
ref longs(std::vector<int64_t> x) { return column(TAL_I64, std::move(x)); }
std::vector<int64_t> read(const ref& x) { return {tal_data<int64_t>(x), tal_data<int64_t>(x) + x->len}; }

const double nan_ = std::nan("");

TEST(distinct, counts_values) {
    ref floats = column<double>(TAL_F64, {0.0, -0.0, nan_, -nan_, 1.5}), empty = longs({}),
        nulls = longs({INT64_MIN, INT64_MIN});
    EXPECT_EQ(exec_count_distinct(floats)->i64, 3);
    EXPECT_EQ(exec_count_distinct(empty)->i64, 0);
    EXPECT_EQ(exec_count_distinct(nulls)->i64, 1);
    ref atom = tal_i64(1);
    EXPECT_TRUE(exec_count_distinct(atom).failed());
}

TEST(distinct, counts_values_of_groups) {
    ref group = longs({1, -1, 1, 3, 0, 1, 1}), value = longs({5, 5, 6, 7, INT64_MIN, 5, INT64_MIN});
    EXPECT_EQ(read(tal_count_distinct_per_group(value, group, 3).value()), (std::vector<int64_t>{0, 2, 0}));
    ref floats = column<double>(TAL_F64, {0.0, 1, -0.0, 1, nan_, nan_, 2});
    EXPECT_EQ(read(tal_count_distinct_per_group(floats, group, 4).value()), (std::vector<int64_t>{0, 2, 0, 1}));
    EXPECT_TRUE(tal_count_distinct_per_group(value, group, -1).value().failed());
    ref few = longs({1});
    EXPECT_TRUE(tal_count_distinct_per_group(few, group, 3).value().failed());
}

TEST(distinct, selects_first_rows) {
    ASSERT_EQ(tal_sym_init(), TAL_OK);
    const int64_t a = tal_sym_intern("a"), b = tal_sym_intern("b"), c = tal_sym_intern("c");
    ref x = longs({2, 1, 2, 3, 1}), y = longs({10, 11, 12, 13, 14}), z = longs({20, 21, 22, 23, 24});
    ref table = tal_table_new(3);
    table = tal_table_add_col(std::move(table), b, y);
    table = tal_table_add_col(std::move(table), a, x);
    table = tal_table_add_col(std::move(table), c, z);
    ref name = tal_vec_from_raw(TAL_SYM, &a, 1), kept = tal_vec_from_raw(TAL_SYM, &c, 1),
        none = tal_vec_new(TAL_SYM, 0);
    tal_t* key = x;
    ref all = agg_select_distinct(table, &key, name), some = agg_select_distinct(table, &key, name, kept);
    ASSERT_EQ(tal_table_ncols(all), 3);
    EXPECT_EQ(tal_table_col_name(all, 0), a);
    EXPECT_EQ(read(share(tal_table_get_col_idx(all, 0))), (std::vector<int64_t>{2, 1, 3}));
    EXPECT_EQ(read(share(tal_table_get_col(all, b))), (std::vector<int64_t>{10, 11, 13}));
    ASSERT_EQ(tal_table_ncols(some), 2);
    EXPECT_EQ(read(share(tal_table_get_col(some, c))), (std::vector<int64_t>{20, 21, 23}));
    ref one = agg_select_distinct(table, nullptr, none);
    EXPECT_EQ(tal_table_nrows(one), 1);
}

TEST(groups, have_medians_and_outermost_values) {
    row_groups rows{.count = 3, .start = buffer<int64_t>(4), .rows = buffer<int64_t>(6)};
    std::copy_n(std::vector<int64_t>{0, 5, 5, 6}.data(), 4, rows.start.get()); // the second has no rows
    std::copy_n(std::vector<int64_t>{0, 1, 2, 3, 5, 4}.data(), 6, rows.rows.get());
    ref value = column<int32_t>(TAL_I32, {4, 9, INT32_MIN, 9, INT32_MIN, 1});
    ref median = tal_median_per_group_buf(value, rows).value();
    EXPECT_EQ(tal_data<double>(median)[0], 6.5);
    EXPECT_TRUE(std::isnan(tal_data<double>(median)[1]) && std::isnan(tal_data<double>(median)[2]));

    auto cell = [](const ref& list, int64_t g) {
        const tal_t* v = tal_items(list)[g];
        return std::vector<int32_t>(tal_data<int32_t>(v), tal_data<int32_t>(v) + v->len);
    };
    ref top = tal_topk_per_group_buf(value, 3, true, rows).value(),
        bottom = tal_topk_per_group_buf(value, 9, false, rows).value();
    EXPECT_EQ(cell(top, 0), (std::vector<int32_t>{9, 9, 4}));
    EXPECT_EQ(cell(bottom, 0), (std::vector<int32_t>{1, 4, 9, 9}));
    EXPECT_EQ(tal_items(bottom)[1]->len + tal_items(bottom)[2]->len, 0);
    ref days = column<int32_t>(TAL_DATE, {4, 9, INT32_MIN, 9, INT32_MIN, 1}); // a date that is missing is the earliest
    EXPECT_EQ(cell(tal_topk_per_group_buf(days, 2, false, rows).value(), 0), (std::vector<int32_t>{INT32_MIN, 1}));
    ref moments = column<double>(TAL_DATETIME, {4, nan_, 9, nan_, 0, 1}); // and so is a datetime
    ref latest = tal_topk_per_group_buf(moments, 3, true, rows).value();
    for (int64_t i = 0; i < 3; ++i)
        EXPECT_EQ(tal_data<double>(tal_items(latest)[0])[i], (std::vector<double>{9, 4, 1})[i]);
    for (int64_t k : {0, 1025}) {
        EXPECT_FALSE(tal_topk_per_group_buf(value, k, true, rows)) << k;
    }
}

// Words answer for a group without values as they do for a vector of nulls; in a report there is a null.
TEST(groups, without_values_follow_the_rule_for_nulls) {
    ref key = longs({1, 1, 2, 2}), value = longs({INT64_MIN, INT64_MIN, 3, INT64_MIN}),
        real = column<double>(TAL_F64, {nan_, nan_, 3, nan_});
    tal_t* keys[] = {key};
    const aggregate wanted[] = {
        {agg::min, value}, {agg::max, value}, {agg::prd, value}, {agg::sum, value}, {agg::distinct, value}};
    auto first = [](const ref& got) {
        std::vector<int64_t> row;
        for (int64_t k = 1; k < got->len; ++k) row.push_back(tal_data<int64_t>(tal_items(got)[k])[0]);
        return row;
    };
    row_set rows = row_set::all(4);
    EXPECT_EQ(first(aggregate_by(keys, 1, wanted, 5, rows).value()),
              (std::vector<int64_t>{INT64_MAX, -INT64_MAX, 1, 0, 1}));
    const int64_t null = INT64_MIN;
    EXPECT_EQ(first(aggregate_by(keys, 1, wanted, 5, rows, null_rule::report).value()),
              (std::vector<int64_t>{null, null, null, 0, 0}));

    const aggregate floats[] = {{agg::min, real}, {agg::prd, real}, {agg::med, real}};
    ref got = aggregate_by(keys, 1, floats, 3, rows, null_rule::report).value();
    for (int64_t k = 1; k <= 3; ++k) {
        EXPECT_TRUE(std::isnan(tal_data<double>(tal_items(got)[k])[0])) << k;
        EXPECT_EQ(tal_data<double>(tal_items(got)[k])[1], 3) << k;
    }
}

} // namespace
