/*
 * Compares the sort under test with a slow reference built on std::stable_sort, which settles what
 * the right row order is, including ties and nulls. Most cases make random or specially shaped
 * columns, wrap them in keys and hand both to one checking helper. The parameterized cases run
 * between starting and destroying the pool, once for each pool size. Others check sorted values
 * against sorted row numbers, sorting while memory is short, the limit on keys, and ranks.
 */
#include "ops/order/sort.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <vector>

#include "ops/columns.h"
#include "runtime/pool.h"

namespace {

// Borrows the column, so the ref that owns it must outlive the key.
struct key {
    tal_t* column;
    uint8_t descending, nulls_first;
};

// The reference order. Starting from rows 0 to n - 1 and sorting stably, rows equal in every key
// keep their order, which makes the right answer unique.
std::vector<int64_t> plain_order(const std::vector<key>& keys, int64_t n) {
    std::vector<int64_t> rows(n);
    std::iota(rows.begin(), rows.end(), 0);
    std::vector<column_view> views;
    for (const key& k : keys) views.emplace_back(k.column);
    std::stable_sort(rows.begin(), rows.end(), [&](int64_t a, int64_t b) {
        for (size_t k = 0; k < keys.size(); ++k) {
            bool x = views[k].is_null(a), y = views[k].is_null(b);
            if (x && y) continue;
            // With one null of the two, its place depends on nulls_first alone and descending
            // doesn't turn it round. If a is null and nulls_first is 1, a goes first; if it is 0,
            // b does.
            if (x || y) return x == bool(keys[k].nulls_first);
            if (int c = plain_compare(views[k], a, b)) return keys[k].descending ? c > 0 : c < 0;
        }
        return false;
    });
    return rows;
}

// Splits the keys into the parallel arrays that sort_indices takes. The row numbers must match
// exactly, so an unstable order fails even where the values are in order.
void expect_sorted(const std::vector<key>& keys, int64_t n, const std::string& what) {
    std::vector<tal_t*> columns;
    std::vector<uint8_t> descending, nulls_first;
    for (const key& k : keys) {
        columns.push_back(k.column);
        descending.push_back(k.descending);
        nulls_first.push_back(k.nulls_first);
    }
    ref order = sort_indices(columns.data(), descending.data(), nulls_first.data(), int(keys.size()), n);
    ASSERT_FALSE(order.failed()) << what;
    std::vector<int64_t> wanted = plain_order(keys, n);
    ASSERT_TRUE(std::equal(wanted.begin(), wanted.end(), tal_data<int64_t>(order))) << what;
}

class sorting : public testing::TestWithParam<int> {
protected:
    // The parameter is the count given to the pool, so each case is run with 0 and with 3.
    void SetUp() override { tal_pool_init(uint32_t(GetParam())); }
    void TearDown() override { tal_pool_destroy(); }
};

// Every type, in both directions, with the nulls at either end, on both sides of the sizes at which
// the way of sorting changes.
TEST_P(sorting, agrees_with_a_stable_sort_of_every_type) {
    std::mt19937_64 random(1);
    for (int8_t type : column_types) {
        for (int64_t n : {2, 24, 25, 3'000, 66'000}) {
            for (uint64_t distinct : {uint64_t{3}, uint64_t{1} << 40}) {
                // Keeps about one in five of the 66'000-row cases, to save time.
                if (n > 3'000 && random() % 5) continue;
                ref column = random_column(type, n, distinct, random);
                // Bit 0 is descending and bit 1 is nulls first, so way 2 sorts upwards with the
                // nulls in front.
                int way = int(random() % 4);
                expect_sorted({{column, uint8_t(way & 1), uint8_t(way >> 1)}}, n,
                              std::string(tal_type_name(type)) + " " + std::to_string(n) + " way " +
                                  std::to_string(way));
            }
        }
    }
}

TEST_P(sorting, later_keys_decide_between_equal_rows) {
    std::mt19937_64 random(2);
    for (int round = 0; round < 60; ++round) {
        // Rounds 0, 20 and 40 are the long ones.
        int64_t n = round % 20 ? 1'000 : 66'000;
        std::vector<ref> columns;
        std::vector<key> keys;
        std::string what = "round " + std::to_string(round);
        // Two to four keys. The first has about 5 distinct items, so most rows tie on it and the
        // later keys must decide.
        for (int k = 0; k < 2 + round % 3; ++k) {
            int8_t type = column_types[random() % std::size(column_types)];
            columns.push_back(random_column(type, n, k == 0 ? 5 : 300, random));
            keys.push_back({columns.back(), uint8_t(random() % 2), uint8_t(random() % 2)});
            what += std::string(" ") + tal_type_name(type);
        }
        expect_sorted(keys, n, what);
    }
}

// Shapes that tempt a sort to take a short cut. In "descending with repeats" rows 0 and 1 both
// hold 0, so merely reversing the rows would put row 1 before row 0. In "in order but for the
// last" a check for order must read to the very end.
TEST_P(sorting, ordered_and_clustered_columns) {
    int64_t n = 70'000;
    ref column = tal_vec_of_len(TAL_I64, n);
    int64_t* x = tal_data<int64_t>(column);
    const struct {
        const char* name;
        int64_t (*item)(int64_t);
    } shapes[] = {
        {"ascending with repeats", [](int64_t i) { return i / 3; }},
        {"strictly descending", [](int64_t i) { return -i; }},
        {"descending with repeats", [](int64_t i) { return -(i / 2); }},
        {"one item", [](int64_t) { return int64_t{7}; }},
        {"one far away", [](int64_t i) { return i ? i * 7919 % 1000 : INT64_MAX; }},
        {"two clusters", [](int64_t i) { return (i & 1 ? INT64_MIN + 1 : INT64_MAX) ^ (i * 31 % 977); }},
        {"in order but for the last", [](int64_t i) { return i == 69'999 ? 0 : i; }},
        {"falls at a seam", [](int64_t i) { return i % 8192; }},
    };
    for (const auto& shape : shapes) {
        for (int64_t i = 0; i < n; ++i) x[i] = shape.item(i);
        // Nulls go first upwards and last downwards, as if they were the smallest value.
        for (uint8_t descending : {0, 1}) expect_sorted({{column, descending, !descending}}, n, shape.name);
    }
}

TEST_P(sorting, values_come_out_like_their_rows) {
    std::mt19937_64 random(3);
    for (int8_t type : column_types) {
        ref column = random_column(type, 5'000, 1 << 20, random);
        // Sorting a slice shows that row numbers count from the slice's start, not from that of
        // the column beneath.
        ref slice = tal_vec_slice(column, 100, 4'000);
        tal_t* x = slice;
        ref order = sort_indices(&x, nullptr, nullptr, 1, x->len),
            sorted = sort_columns(&x, nullptr, nullptr, 1, x->len);
        ASSERT_FALSE(sorted.failed()) << tal_type_name(type);
        ASSERT_EQ(sorted->type, type);
        for (int64_t i = 0; i < x->len; ++i) {
            ref a = collection_elem(x, tal_data<int64_t>(order)[i]), b = collection_elem(sorted, i);
            ASSERT_TRUE(tal_equal(a, b)) << tal_type_name(type) << " " << i;
            if (type == TAL_F64) {
                // 0.0 and -0.0 compare equal, so the sign is compared apart.
                ASSERT_EQ(std::signbit(a->f64), std::signbit(b->f64)) << i;
            }
        }
    }
}

// What is left of the memory does for parts of the rows only.
TEST_P(sorting, needs_no_memory_for_all_rows_at_once) {
    std::mt19937_64 random(3);
    constexpr int64_t n = 200'000;
    for (auto [first, distinct] : {std::pair{TAL_I64, uint64_t{1} << 62}, {TAL_I32, uint64_t{5}}, {TAL_STR, n}}) {
        const ref column = random_column(first, n, distinct, random), second = random_column(TAL_F64, n, 1000, random);
        const std::vector<key> by{{column, 0, 1}, {second, 1, 0}};
        // The keys are opened and the rows allocated before memory is made scarce, so what runs
        // short is the sort's own working space.
        sort_key keys[2];
        for (size_t k = 0; k < 2; ++k)
            ASSERT_EQ(keys[k].open(by[k].column, by[k].descending, by[k].nulls_first), TAL_OK);
        std::vector<int64_t> rows(n);
        tal_heap_set_limit(tal_heap_pool_bytes());
        std::vector<ref> taken;
        // Takes blocks of 1'600'000 bytes, eight for each row, until none is given, then of
        // 800'000, 400'000 and 200'000. Smaller requests may still succeed, and the sort has to
        // manage with those.
        for (uint64_t bytes = n * 8; bytes >= n; bytes /= 2) {
            while (tal_t* block = tal_alloc(bytes)) taken.emplace_back(block);
        }
        const tal_err_t status = sort_rows(keys, 2, n, rows.data());
        // The limit is put back to 0 before the assertions, so that a failure doesn't leave it set
        // for later tests.
        tal_heap_set_limit(0);
        ASSERT_EQ(status, TAL_OK);
        ASSERT_EQ(rows, plain_order(by, n));
    }
}

INSTANTIATE_TEST_SUITE_P(threads, sorting, testing::Values(0, 3));

TEST(sort, limits) {
    ref column = tal_vec_of_len(TAL_I64, 0);
    tal_t* keys[17];
    std::fill(std::begin(keys), std::end(keys), column.get());
    // The number of keys is checked even when there are no rows: 17 fail and 16 give an empty
    // order.
    EXPECT_TRUE(sort_indices(keys, nullptr, nullptr, 17, 0).failed());
    EXPECT_EQ(sort_indices(keys, nullptr, nullptr, 16, 0)->len, 0);
}

TEST(sort, ranks) {
    int64_t items[] = {30, 10, 20, 10, 50, 60, 70, 80};
    // Equal items rank by row, so the 10s in rows 1 and 3 get 0 and 1. A bucket is rank * 4 / 8
    // rounded down: rank 3 falls in bucket 1 and rank 7 in bucket 3.
    ref x = tal_vec_from_raw(TAL_I64, items, 8), rank = rank_fn(x), four = tal_i64(4), bucket = xrank_fn(four, x);
    const int64_t ranks[] = {3, 0, 2, 1, 4, 5, 6, 7}, buckets[] = {1, 0, 1, 0, 2, 2, 3, 3};
    EXPECT_TRUE(std::equal(ranks, ranks + 8, tal_data<int64_t>(rank)));
    EXPECT_TRUE(std::equal(buckets, buckets + 8, tal_data<int64_t>(bucket)));
}

} // namespace
