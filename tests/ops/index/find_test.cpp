/*
 * Holds searching, grouping, set operations and gathering to what comparing items one by one
 * gives. The first tests settle what atom_eq and atom_hash call equal; the later random tests then
 * use atom_eq as the yardstick for find_fn, for group_rows and for gathered rows. The searching
 * suite runs with two pool settings, as work may be split among threads. Random engines have fixed
 * seeds, so a failing round comes back on the next run.
 */
#include "ops/index/find.h"
#include "ops/index/sets.h"

#include <gtest/gtest.h>

#include <vector>

#include "ops/columns.h"
#include "ops/keys/row_groups.h"
#include "ops/rows/depth.h"
#include "ops/rows/gather.h"
#include "runtime/pool.h"
#include "vec/dict.h"

namespace {

ref longs(std::initializer_list<int64_t> x) { return tal_vec_from_raw(TAL_I64, x.begin(), int64_t(x.size())); }
ref floats(std::initializer_list<double> x) { return tal_vec_from_raw(TAL_F64, x.begin(), int64_t(x.size())); }

// Copies the items out as a std::vector, which gtest can compare and print. The type is not
// checked, so x has to hold 64-bit integers.
std::vector<int64_t> as_longs(const tal_t* x) { return {tal_data<int64_t>(x), tal_data<int64_t>(x) + x->len}; }

// Equal values are equal both ways and hash alike, whatever holds them.
TEST(equal, values_of_any_kind) {
    const double nan = std::nan("");
    const guid_t no_guid{};
    struct {
        const char* what;
        ref a, b;
        bool equal;
    } cases[] = {
        {"numbers of two types", tal_i64(1), tal_f64(1), true},
        {"a char and its code", tal_char('a'), tal_i64(97), true},
        {"a date and a number", tal_date(0), tal_i32(0), false},
        {"times of two types", tal_timestamp(5), tal_timespan(5), false},
        {"nulls of two types", tal_i64(INT64_MIN), tal_f64(nan), true},
        {"the untyped null", tal_null(), tal_i16(INT16_MIN), true},
        {"a null guid", tal_guid(&no_guid), tal_null(), true},
        {"a blank is no null", tal_char(' '), tal_null(), false},
        {"both zeros", tal_f64(-0.0), tal_f64(0.0), true},
        {"an atom and a list", tal_i64(1), longs({1}), false},
        {"lists of equal numbers", tal_list_of(tal_i64(1), tal_char('a')), tal_list_of(tal_f64(1), tal_i64(97)), true},
        {"nested floats", tal_list_of(floats({-0.0, nan})), tal_list_of(floats({0.0, -nan})), true},
        {"vectors of two types", longs({1}), floats({1}), false},
        {"long strings", tal_charv("a string of more than twelve"), tal_charv("a string of more than twelve"), true},
    };
    // Each pair is compared both ways round, since an answer may depend on which type comes first.
    // Hashes are compared for equal pairs only: unequal values may share a hash.
    for (const auto& c : cases) {
        EXPECT_EQ(atom_eq(c.a, c.b), c.equal) << c.what;
        EXPECT_EQ(atom_eq(c.b, c.a), c.equal) << c.what;
        if (c.equal) {
            EXPECT_EQ(atom_hash(c.a), atom_hash(c.b)) << c.what;
        }
    }
}

TEST(equal, deep_values_end) {
    ref a = tal_i64(1), b = tal_i64(1);
    // A hundred thousand lists, one within the other. Moving a and b into their new list hands
    // over the reference instead of keeping a second one.
    for (int i = 0; i < 100'000; ++i) {
        a = tal_list_of(std::move(a));
        b = tal_list_of(std::move(b));
    }
    // The answer is dropped: this call clears a mark left by earlier work, so that the last line
    // speaks of this comparison alone.
    nesting::was_exceeded();
    // The two values hold the same things, yet the answer is false, because the comparison stops
    // at the depth limit. Only the mark tells this false from a real difference.
    EXPECT_FALSE(atom_eq(a, b));
    EXPECT_TRUE(nesting::was_exceeded());
}

// The parameter goes to tal_pool_init. The pool is made and destroyed around each test, so no test
// inherits the pool of the one before.
class searching : public testing::TestWithParam<int> {
protected:
    void SetUp() override { tal_pool_init(uint32_t(GetParam())); }
    void TearDown() override { tal_pool_destroy(); }
};

// Any column searched for the items of any other, on both sides of each way of searching.
TEST_P(searching, finds_what_comparing_each_pair_finds) {
    std::mt19937_64 random(4);
    for (int8_t x_type : column_types) {
        for (int8_t y_type : column_types) {
            // x has 0 to 119 items. In about one of four rounds y has only 0 to 4, so that few
            // probes against many items are tried as well as many against many, and empty columns
            // on either side.
            int64_t n = random() % 120, m = random() % 4 ? random() % 120 : random() % 5;
            ref x = random_column(x_type, n, 60, random), y = random_column(y_type, m, 60, random);
            ref found = find_fn(x, y);
            ASSERT_FALSE(found.failed());
            for (int64_t j = 0; j < m; ++j) {
                ref probe = collection_elem(y, j);
                // INT64_MIN, the null long, stands for not found. The loop stops at the first
                // match, so of several equal items the lowest row is wanted.
                int64_t wanted = INT64_MIN;
                for (int64_t i = 0; i < n && wanted < 0; ++i) {
                    ref item = collection_elem(x, i);
                    if (atom_eq(item, probe)) wanted = i;
                }
                ASSERT_EQ(tal_data<int64_t>(found)[j], wanted)
                    << tal_type_name(x_type) << " ? " << tal_type_name(y_type) << " at " << j;
            }
        }
    }
}

TEST_P(searching, first_rows_of_long_columns) {
    const int64_t n = 300'000;
    for (int64_t step : {int64_t{1}, int64_t{1} << 40}) { // a small range of values, and one that needs hashes
        ref x = tal_vec_of_len(TAL_I64, n), y = tal_vec_of_len(TAL_I64, 2'000);
        // 7919 and 1000 share no factor, so the first 1000 rows hold each of 0 to 999 once, times
        // step, and every later 1000 rows repeat them in the same order. Row 1 holds 919, and so
        // does row 1001.
        for (int64_t i = 0; i < n; ++i) tal_data<int64_t>(x)[i] = i * 7919 % 1'000 * step;
        // Twice as many values as x has: those from row 1000 on occur nowhere in x.
        for (int64_t i = 0; i < 2'000; ++i) tal_data<int64_t>(y)[i] = i * step;
        ref found = find_fn(x, y), found_back = find_fn(y, x);
        key_rows keys;
        row_groups groups;
        tal_t* column = x;
        ASSERT_EQ(keys.open(&column, 1), TAL_OK);
        ASSERT_EQ(group_rows(keys, &groups), TAL_OK);
        ASSERT_EQ(groups.count, 1'000);
        for (int64_t i = 0; i < 1'000; ++i) {
            // Each of the first 1000 rows brings a new value, so group i begins at row i.
            ASSERT_EQ(groups.first[i], i);
            // In y a value stands at the row of its own number, before step. Value 919 is thus
            // asked at row 919 and found in x at row 1.
            ASSERT_EQ(tal_data<int64_t>(found)[i * 7919 % 1'000], i);
            ASSERT_EQ(tal_data<int64_t>(found)[i + 1'000], INT64_MIN);
        }
        for (int64_t i = 0; i < n; ++i) {
            ASSERT_EQ(groups.numbers()[i], i % 1'000);
            // The same relation read backwards: the row in y is the value in x without its step.
            ASSERT_EQ(tal_data<int64_t>(found_back)[i], i * 7919 % 1'000);
        }
    }
}

TEST_P(searching, groups_rows_of_several_columns) {
    std::mt19937_64 random(5);
    for (int round = 0; round < 40; ++round) {
        const int64_t n = 400;
        // Keeps the columns alive; the vector of pointers below only borrows them.
        std::vector<ref> owned;
        std::vector<tal_t*> columns;
        std::string types;
        for (int k = 0; k < 1 + round % 4; ++k) {
            owned.push_back(random_column(column_types[random() % std::size(column_types)], n, 4, random));
            columns.push_back(owned.back());
            types += std::string(" ") + tal_type_name(columns.back()->type);
        }
        key_rows keys;
        row_groups groups;
        ASSERT_EQ(keys.open(columns.data(), int(columns.size())), TAL_OK);
        ASSERT_EQ(group_rows(keys, &groups), TAL_OK);
        // Has to follow group_rows. The test of long columns reads first and numbers without this
        // call, while start and rows are read only after it.
        ASSERT_EQ(collect_rows(&groups), TAL_OK);
        auto equal = [&](int64_t i, int64_t j) {
            for (tal_t* c : columns) {
                ref a = collection_elem(c, i), b = collection_elem(c, j);
                if (!atom_eq(a, b)) return false;
            }
            return true;
        };
        int64_t seen = 0;
        for (int64_t i = 0; i < n; ++i) {
            // The search for the first equal row needs no bound: it ends at i at the latest, as a
            // row equals itself, nulls included.
            int64_t first = 0;
            while (!equal(first, i)) ++first;
            ASSERT_EQ(groups.first[groups.numbers()[i]], first) << types;
            if (first == i) {
                // Groups are numbered in the order in which their first rows appear, without gaps.
                ASSERT_EQ(groups.numbers()[i], seen++);
            }
        }
        ASSERT_EQ(groups.count, seen);
        for (int64_t g = 0; g < groups.count; ++g) {
            // The rows of group g lie in groups.rows from start[g] up to, but not including,
            // start[g + 1], in ascending order. So start has one entry more than there are groups.
            for (int64_t i = groups.start[g]; i < groups.start[g + 1]; ++i) {
                ASSERT_EQ(groups.numbers()[groups.rows[i]], g);
                if (i > groups.start[g]) {
                    ASSERT_LT(groups.rows[i - 1], groups.rows[i]);
                }
            }
        }
        ASSERT_EQ(groups.start[groups.count], n);
    }
}

INSTANTIATE_TEST_SUITE_P(threads, searching, testing::Values(0, 3));

TEST(find, rows_by_several_columns) {
    // The rows are (1, 0), (1, 5), (2, 5), (1, 5). The single item of one serves all three probes,
    // which are (1, 5), (1, 7) and (1, -0.0): the first is found at row 1, the second nowhere, the
    // third at row 0, since both zeros are equal.
    ref a = longs({1, 1, 2, 1}), b = floats({0, 5, 5, 5}), one = longs({1}), want = floats({5, 7, -0.0});
    tal_t *keys[] = {a, b}, *probes[] = {one, want};
    ref found = find_rows_fn(keys, probes, 2, 3), all = find_rows_class_fn(keys, probes, 2, 3);
    EXPECT_EQ(as_longs(found), (std::vector<int64_t>{1, INT64_MIN, 0}));
    EXPECT_EQ(as_longs(tal_items(all)[0]), (std::vector<int64_t>{1, 3}));
    EXPECT_EQ(tal_items(all)[1]->len, 0);
}

TEST(sets, keep_order_and_repeats_of_the_first) {
    ref x = longs({1, 2, 2, 3}), y = longs({2, 3, 4, 4}), three = tal_f64(3);
    // Sect keeps both 2s of x, and union adds what x lacks with its repeats, hence 4 twice. A
    // single atom is taken as a set of one, and the float 3 removes the long 3.
    ref except = except_fn(x, y), sect = sect_fn(x, y), both = union_fn(x, y), without = except_fn(x, three);
    EXPECT_EQ(as_longs(except), (std::vector<int64_t>{1}));
    EXPECT_EQ(as_longs(sect), (std::vector<int64_t>{2, 2, 3}));
    EXPECT_EQ(as_longs(both), (std::vector<int64_t>{1, 2, 2, 3, 4, 4}));
    EXPECT_EQ(as_longs(without), (std::vector<int64_t>{1, 2, 2}));
    ref dict = tal_dict_new(longs({1}), longs({1}));
    EXPECT_TRUE(except_fn(x, dict).failed());
}

// Row -1 gives the null of any column, and a slice is read where it begins.
TEST(gather, rows_that_are_not_there) {
    std::mt19937_64 random(6);
    const int64_t rows[] = {3, -1, 0, 99, 3};
    // The same rows as 32-bit numbers, where UINT32_MAX takes the place of -1. Row 99 lies beyond
    // the ten items of the slice, and row 3 is asked for twice.
    const uint32_t narrow[] = {3, UINT32_MAX, 0, 99, 3};
    for (int8_t type : column_types) {
        // Row 3 of the slice is row 13 of the column, so a gather that forgot the offset would
        // fetch other items.
        ref column = random_column(type, 30, 1000, random), slice = tal_vec_slice(column, 10, 10);
        for (const ref& picked : {gather(slice, rows, 5), gather(slice, narrow, 5)}) {
            ASSERT_EQ(picked->type, type);
            ASSERT_EQ(picked->len, 5);
            for (int i : {0, 2, 4}) {
                ref a = collection_elem(slice, rows[i]), b = collection_elem(picked, i);
                EXPECT_TRUE(atom_eq(a, b)) << tal_type_name(type) << " " << i;
            }
            column_view view(picked);
            for (int i : {1, 3}) {
                // The types left out here have no null that the view reports; for them a missing
                // row reads as empty text.
                bool has_null = type < TAL_STR && type != TAL_LIST && type != TAL_B8 && type != TAL_U8 &&
                                type != TAL_CHARV && type != TAL_SYM;
                // Both must hold: the item is null, and the vector admits that it may have nulls.
                // Code that asks tal_may_have_nulls first would otherwise pass over the null.
                EXPECT_EQ(view.is_null(i) && tal_may_have_nulls(picked), has_null) << tal_type_name(type);
                if (!has_null) {
                    EXPECT_TRUE(view.text(i).empty());
                }
            }
        }
    }
}

} // namespace
