// Window functions against plain loops over each partition, and the edges of ranks and of other rows.
#include "ops/groups/partitions.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <numeric>
#include <random>

#include "runtime/pool.h"
#include "vec/sym.h"

namespace {

template <class Item>
ref column(int8_t type, std::vector<Item> x) {
    ref out = tal_vec_from_raw(type, x.data(), int64_t(x.size()));
    // Marks the nulls here, so the tests can write them as plain items.
    tal_vec_mark_nulls(out);
    return out;
}
constexpr int64_t null = INT64_MIN;
using longs = std::vector<int64_t>;

// Runs a single call over the frame and gives back its column, or the failure in place of it.
ref one(const window_frame& frame, const window_call& call, int64_t rows) {
    std::vector<ref> out;
    if (failure problem = window_values(frame, {call}, rows, &out)) return problem;
    return std::move(out[0]);
}
longs read(const ref& x) {
    // An EXPECT, since an ASSERT returns without a value and cannot stand in a function that
    // returns one.
    EXPECT_EQ(x->type, TAL_I64);
    return {tal_data<int64_t>(x), tal_data<int64_t>(x) + x->len};
}

// Row 1 is a partition of its own. The others, by their order and then by row, run 4, 5, 2, 3, 6,
// 0 with the values 10, null, 30, 40, 50, 60. Rows 4 and 5 tie, as do 2, 3 and 6. All answers
// below follow from that sequence.
TEST(partitions, ranks_and_other_rows) {
    const ref part = column<int64_t>(TAL_I64, {1, 2, 1, 1, 1, 1, 1}),
              order = column<int64_t>(TAL_I64, {3, 0, 2, 2, 1, 1, 2}),
              value = column<int32_t>(TAL_I32, {60, 9, 30, 40, 10, INT32_MIN, 50});
    const window_frame frame{{part}, {order}, {}, false};
    // Numbers below one count as one: ntile of -3 makes a single bucket and lag of 0 looks one row
    // back. A lead past the end, even by INT64_MAX, gives null, and so does the third row of a
    // partition that has one.
    struct {
        window_word word;
        int64_t number;
        longs answer;
    } cases[] = {
        {window_word::row_number, 1, {6, 1, 3, 4, 1, 2, 5}},
        {window_word::rank, 1, {6, 1, 3, 3, 1, 1, 3}},
        {window_word::dense_rank, 1, {3, 1, 2, 2, 1, 1, 2}},
        {window_word::ntile, 2, {2, 1, 1, 2, 1, 1, 2}},
        {window_word::ntile, -3, {1, 1, 1, 1, 1, 1, 1}},
        {window_word::lag, 0, {50, null, null, 30, null, 10, 40}},
        {window_word::lead, 2, {null, null, 50, 60, 30, 40, null}},
        {window_word::lead, INT64_MAX, longs(7, null)},
        {window_word::nth, 3, {30, null, 30, 30, 30, 30, 30}},
        {window_word::first, 1, {10, 9, 10, 10, 10, 10, 10}},
        {window_word::last, 1, {60, 9, 60, 60, 60, 60, 60}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(read(one(frame, {c.word, value, c.number}, 7)), c.answer) << int(c.word) << ' ' << c.number;
}

TEST(partitions, keys_that_are_null_or_zero) {
    // The sign of a NaN or a zero must not split a partition: rows 0 and 2 sum to 1 + 4 and rows 1
    // and 3 to 2 + 8.
    const double nan = std::nan("");
    const ref part = column<double>(TAL_F64, {nan, 0.0, -nan, -0.0}), v = column<float>(TAL_F32, {1, 2, 4, 8});
    const ref total = one({{part}, {}, {}, false}, {window_word::sum, v}, 4);
    ASSERT_EQ(total->type, TAL_F64);
    EXPECT_EQ(std::vector<double>(tal_data<double>(total), tal_data<double>(total) + 4),
              (std::vector<double>{5, 10, 5, 10}));
    // Nulls are last where the order ascends, first where it descends.
    const ref order = column<int64_t>(TAL_I64, {2, null, 1});
    EXPECT_EQ(read(one({{}, {order}, {}, false}, {window_word::row_number}, 3)), (longs{2, 3, 1}));
    EXPECT_EQ(read(one({{}, {order}, {true}, false}, {window_word::row_number}, 3)), (longs{2, 1, 3}));
    // Partitioned by the same column that orders it, each row stands alone, the null included, and
    // is number 1.
    EXPECT_EQ(read(one({{order}, {order, order}, {true, false}, false}, {window_word::row_number}, 3)),
              (longs{1, 1, 1}));
}

TEST(partitions, agree_with_a_plain_loop) {
    std::mt19937_64 random(31);
    for (const int64_t n : {1, 70, 40000}) {
        for (const int64_t parts : {int64_t(1), int64_t(5), n}) {
            for (const bool sorted : {false, true}) {
                longs part, order, value;
                for (int64_t i = 0; i < n; ++i) {
                    part.push_back(int64_t(random() % uint64_t(parts)));
                    // Sorted input has runs of three equal items and random input many more ties,
                    // so both depend on how ties are resolved.
                    order.push_back(sorted ? i / 3 : int64_t(random() % 100));
                    value.push_back(random() % 9 ? int64_t(random() % 1000) : null);
                }
                longs rows(size_t(n), 0), sum(size_t(n), 0), most(size_t(n), 0);
                std::iota(rows.begin(), rows.end(), 0);
                // Stable, so rows that tie keep their row order, the order in which the running
                // totals must take them in.
                std::stable_sort(rows.begin(), rows.end(),
                                 [&](int64_t a, int64_t b) { return order[size_t(a)] < order[size_t(b)]; });
                // Holds the running sum and greatest of each partition. Null is the lowest number,
                // so it serves as the start for the greatest and is also the answer expected until
                // a value has come.
                std::map<int64_t, std::pair<int64_t, int64_t>> seen;
                for (const int64_t row : rows) {
                    auto& [total, greatest] = seen.try_emplace(part[size_t(row)], 0, null).first->second;
                    const int64_t x = value[size_t(row)];
                    if (x != null) total += x, greatest = std::max(greatest, x);
                    // Written for rows with a null too: they repeat the totals reached so far.
                    sum[size_t(row)] = total, most[size_t(row)] = greatest;
                }
                const ref p = column(TAL_I64, part), o = column(TAL_I64, order), v = column(TAL_I64, value);
                // The last field makes the totals run: each row sees its partition up to itself,
                // not beyond.
                const window_frame frame{{p}, {o}, {}, true};
                EXPECT_EQ(read(one(frame, {window_word::sum, v}, n)), sum) << n << ' ' << parts << ' ' << sorted;
                EXPECT_EQ(read(one(frame, {window_word::max, v}, n)), most) << n << ' ' << parts << ' ' << sorted;
            }
        }
    }
}

// All threads share a partition that has most of the rows, and answer what one does.
TEST(partitions, one_is_very_long) {
    constexpr int64_t n = 700'000;
    std::mt19937_64 random(7);
    std::vector<double> real;
    longs part, order;
    for (int64_t i = 0; i < n; ++i) {
        // About one row in 50 goes to partition 1, so partition 0 keeps some 98 percent of the
        // rows.
        part.push_back(random() % 50 == 0);
        order.push_back(int64_t(random() % 1000));
        // Sevenths are mostly inexact, so sums depend on the order of the additions in their last
        // bits.
        real.push_back(double(random() % 1000) / 7 - 60);
    }
    const ref p = column(TAL_I64, part), o = column(TAL_I64, order), x = column(TAL_F64, real);
    for (const bool running : {true, false}) {
        const window_frame frame{{p}, {o}, {}, running};
        for (const window_word word : {window_word::row_number, window_word::rank, window_word::dense_rank,
                                       window_word::sum, window_word::avg, window_word::min, window_word::lag}) {
            ASSERT_EQ(tal_pool_init(3), TAL_OK);
            const ref many = one(frame, {word, x}, n);
            // The same call again with no helpers from the pool, as the answer that the threads
            // together must reproduce.
            tal_pool_use(0);
            const ref alone = one(frame, {word, x}, n);
            tal_pool_destroy();
            // Bytes are compared, so sums and averages must agree to the last bit. Each of these
            // words answers with eight bytes per row.
            EXPECT_EQ(memcmp(tal_raw_data(many), tal_raw_data(alone), n * 8), 0) << int(word) << ' ' << running;
        }
    }
}

} // namespace
