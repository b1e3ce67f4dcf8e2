// Aggregates by group against a plain loop over an ordered map, for each way of grouping.
#include "ops/groups/aggregate.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <tuple>

#include "ops/groups/group_parts.h"
#include "ops/groups/grouping.h"
#include "ops/groups/ordered_codes.h"
#include "ops/keys/key_codes.h"
#include "ops/totals/totals.h"
#include "runtime/pool.h"
#include "vec/sym.h"

namespace {

// One case of the comparison below. The name only labels the case in the test's output; the other
// fields decide what the filling loop writes, and so what the ordered map expects.
struct shape {
    const char* name;
    // An upper bound for the ordinary keys, not a count of them: some of the numbers below groups
    // may not be drawn, and nulls and a lone key may be added. The checks therefore go by the size
    // of the map.
    int64_t rows, groups;
    uint64_t factor; // spreads the keys
    // Puts nulls among keys and values, and also decides which of two lone keys is planted: the
    // one at row 30'000 without nulls, the one at row 40'000 with them.
    bool nulls;
};

class aggregates : public testing::TestWithParam<shape> {
protected:
    // The smaller share per thread has to be in place before the body runs, because aggregate_by
    // reads it as a global.
    void SetUp() override {
        tal_pool_init(3);
        bytes_dealt_by_thread = 1 << 18;
    }
    void TearDown() override {
        tal_pool_destroy();
        bytes_dealt_by_thread = usual;
    }
    // Initialised when the fixture is constructed, which is before SetUp changes the global, so it
    // holds the value that TearDown puts back.
    const int64_t usual = bytes_dealt_by_thread;
};

// What the plain loop knows of one group. The field rows counts chosen rows, values only those
// whose x is not null. least and greatest start at the ends of the range so that the first value
// replaces both, and first is -1 until a row has been seen.
struct expected {
    int64_t rows = 0, values = 0, sum = 0, least = INT64_MAX, greatest = -INT64_MAX, first = -1, last = -1;
    long double real = 0;
};

TEST_P(aggregates, agree_with_a_loop) {
    const shape& s = GetParam();
    std::mt19937_64 random(7);
    ref key = tal_vec_of_len(TAL_I64, s.rows), x = tal_vec_of_len(TAL_I32, s.rows), y = tal_vec_of_len(TAL_F64, s.rows);
    std::map<int64_t, expected> want;
    // One word more than the whole words of the rows, so a remainder has room and no rows still
    // give a buffer of one word.
    auto bits = buffer<uint64_t>::zeroed(s.rows / 64 + 1);
    for (int64_t i = 0; i < s.rows; ++i) {
        // The key is computed without sign and wraps around 2^64, so with a large factor it may
        // turn out negative. The values lie from -500 to 499: even 2'200'000 rows in one group sum
        // to at most 1.1e9 in size, which fits the 32 bits in which the sum comes back.
        int64_t k = int64_t(random() % s.groups * s.factor), v = int64_t(random() % 1000) - 500;
        if (s.nulls && random() % 10 == 0) k = INT64_MIN;
        if (i == 30'000 && !s.nulls) k = 1'000'000'000; // alone, where nobody looks for the range of the keys
        // Ordinary keys are at most groups - 1 times the factor, so this one belongs to no other
        // row. It replaces a null drawn just above. The shape with 20'000 rows does not get this
        // far.
        if (i == 40'000 && s.nulls) k = int64_t(s.groups * s.factor); // its first row is its last
        if (s.nulls && random() % 10 == 0) v = INT32_MIN;
        // A third of a 24-bit number is mostly not exact in binary, so the order of additions
        // shows in the last bits of a sum.
        double r = double(random() >> 40) / 3;
        tal_data<int64_t>(key)[i] = k;
        tal_data<int32_t>(x)[i] = int32_t(v);
        tal_data<double>(y)[i] = r;
        // About a quarter of the rows is left out, but only after their items were written: an
        // answer that ignored the row set would count them and differ from the map.
        if (random() % 4 == 0) continue;
        // Row 70, for example, is bit 6 of word 1.
        bits[i / 64] |= uint64_t{1} << (i % 64);
        expected& e = want[k];
        ++e.rows;
        if (e.first < 0) e.first = i;
        e.last = i;
        e.real += r;
        // A null in x still counts as a row, can be the first or last, and adds its y. Only the
        // totals of x pass it by, so this test must stay behind those lines and before the ones
        // that follow.
        if (v == INT32_MIN) continue;
        ++e.values;
        e.sum += v;
        e.least = std::min(e.least, v);
        e.greatest = std::max(e.greatest, v);
    }
    // The items were written straight into the storage, so the nulls are marked once all are there
    // and before anything is asked of the columns.
    tal_vec_mark_nulls(key);
    tal_vec_mark_nulls(x);
    row_set rows = row_set::bits(std::move(bits), s.rows);

    // The answer has the key in column 0 and then these in their order, so the aggregate at index
    // i is read from column i + 1.
    const aggregate wanted[] = {{agg::count, nullptr}, {agg::sum, x},   {agg::avg, x},  {agg::min, x},
                                {agg::max, x},         {agg::first, y}, {agg::last, y}, {agg::sum, y}};
    tal_t* keys[] = {key};
    ref got = aggregate_by(keys, 1, wanted, 8, rows).value();
    ASSERT_FALSE(got.failed());
    ASSERT_EQ(tal_items(got)[0]->len, int64_t(want.size()));
    int64_t g = 0;
    // The map ascends by key, with INT64_MIN for null at its front. Walking it in step with g also
    // checks that the groups come in that order.
    for (auto& [k, e] : want) {
        auto whole = [&](int column) { return tal_data<int64_t>(tal_items(got)[column])[g]; };
        auto narrow = [&](int column) { return tal_data<int32_t>(tal_items(got)[column])[g]; };
        auto real = [&](int column) { return tal_data<double>(tal_items(got)[column])[g]; };
        ASSERT_EQ(whole(0), k) << g;
        ASSERT_EQ(whole(1), e.rows) << k;
        ASSERT_EQ(narrow(2), e.sum) << k;
        // Both sides divide the same whole numbers once, so the average can be compared exactly. A
        // group whose values are all null has NaN, which equals nothing and needs a test of its
        // own.
        if (e.values) ASSERT_EQ(real(3), double(e.sum) / double(e.values)) << k;
        else ASSERT_TRUE(std::isnan(real(3)));
        // Without values the least is the largest number and the greatest is its negative. That is
        // one above INT32_MIN, which stands for null.
        ASSERT_EQ(narrow(4), e.values ? e.least : INT32_MAX) << k;
        ASSERT_EQ(narrow(5), e.values ? e.greatest : -INT32_MAX) << k;
        ASSERT_EQ(real(6), tal_data<double>(y)[e.first]) << k;
        ASSERT_EQ(real(7), tal_data<double>(y)[e.last]) << k;
        // The loop adds in row order and in long double, the aggregate may add in another order,
        // so a few units in the last place are allowed here and nowhere above.
        ASSERT_DOUBLE_EQ(real(8), double(e.real)) << k;
        ++g;
    }

    // As their first rows come, with and without aggregates that look for rows themselves.
    std::vector<std::pair<int64_t, int64_t>> in_order; // first row, sum
    // No two groups share a first row, so the sort is decided by the row and the sum merely
    // travels along.
    for (auto& [k, e] : want) in_order.emplace_back(e.first, e.sum);
    std::ranges::sort(in_order);
    for (const int count : {1, 2}) {
        // With a count of 1 only the sum is asked for; with 2 the last y joins it, which has to be
        // looked up by row.
        const aggregate some[] = {{agg::sum, x}, {agg::last, y}};
        got = aggregate_by(keys, 1, some, count, rows, null_rule::word, nullptr, group_order::rows).value();
        ASSERT_EQ(tal_items(got)[0]->len, int64_t(want.size()));
        for (g = 0; g < int64_t(want.size()); ++g) {
            const int64_t k = tal_data<int64_t>(tal_items(got)[0])[g];
            ASSERT_EQ(k, tal_data<int64_t>(key)[in_order[size_t(g)].first]) << g;
            ASSERT_EQ(tal_data<int32_t>(tal_items(got)[1])[g], in_order[size_t(g)].second) << k;
            if (count == 1) continue;
            // The key was just found equal to that of a known group's first row, so this lookup
            // adds nothing to the map.
            ASSERT_EQ(tal_data<double>(tal_items(got)[2])[g], tal_data<double>(y)[want[k].last]) << k;
        }
    }
}

// The first shape leaves the map empty and expects columns of length zero. The long hexadecimal
// factor is odd, so multiplying modulo 2^64 keeps different numbers different while scattering
// them over the whole word. A factor of 2^50 leaves the low 50 bits of every ordinary key zero.
INSTANTIATE_TEST_SUITE_P(ways, aggregates,
                         testing::Values(shape{"no_rows", 0, 1, 1, false},
                                         shape{"one_state_taken_in_turns", 20'000, 3, 1, true},
                                         shape{"first_and_last_rows_found_afterwards", 900'000, 20, 1, true},
                                         shape{"codes", 50'000, 5'000, 1, true},
                                         shape{"codes_in_parts", 500'000, 300'000, 1, true},
                                         shape{"table", 200'000, 1'000, 0x9e3779b97f4a7c15, true},
                                         shape{"keys_that_share_low_bits", 200'000, 1'000, uint64_t{1} << 50, false},
                                         shape{"table_in_parts", 300'000, 200'000, 0x9e3779b97f4a7c15, true},
                                         shape{"a_guess_that_fails", 2'200'000, 50'000, 1, false}),
                         [](auto& info) { return info.param.name; });

ref longs(std::initializer_list<int64_t> items) {
    return tal_vec_from_raw(TAL_I64, items.begin(), int64_t(items.size()));
}

// Keys that together need more than 64 bits, among few rows and many, also where the first hashes of different keys meet.
TEST(aggregate, groups_by_keys_of_any_width) {
    tal_pool_init(3);
    for (const int64_t rows : {3'000, 200'000}) {
        std::mt19937_64 random(7);
        ref a = tal_vec_of_len(TAL_I64, rows), b = tal_vec_of_len(TAL_F64, rows);
        std::map<std::pair<int64_t, double>, int64_t> want; // with the lowest number for a null
        for (int64_t i = 0; i < rows; ++i) {
            const int64_t x = int64_t(random() % 7 * 0x9e3779b97f4a7c15);
            // There are rows / 10 different numbers, from -3 upwards: 300 for the few rows and
            // 20'000 for the many. Three of them are turned into special items below.
            const double y = double(random() % uint64_t(rows / 10)) - 3;
            tal_data<int64_t>(a)[i] = x % 3 ? x : INT64_MIN;
            tal_data<double>(b)[i] = y == -3 ? NAN : y == 0 && i % 2 ? -0.0 : y == 9 ? INFINITY : y;
            // NaN cannot be a key of a std::map, since it compares false with everything;
            // -INFINITY takes its place, does not occur in the data, and sorts first as the null
            // should. Both zeros are counted under one key, so 0.0 and -0.0 must form one group.
            ++want[{x % 3 ? x : INT64_MIN, y == -3 ? -INFINITY : y == 9 ? INFINITY : y}];
        }
        tal_vec_mark_nulls(a);
        tal_vec_mark_nulls(b);
        tal_t* keys[] = {a, b};
        const aggregate wanted[] = {{agg::count, nullptr}};
        // With 0xff at most 256 different first hashes remain, far fewer than the keys of the
        // longer run, so different keys must be told apart by more than that hash.
        for (const uint64_t bits : {~uint64_t{0}, uint64_t{0xff}}) {
            first_hash_bits = bits;
            const ref got = aggregate_by(keys, 2, wanted, 1, row_set::all(rows)).value();
            // Put back before the checks, because a failing ASSERT leaves the test at once and
            // later tests read the same global.
            first_hash_bits = ~uint64_t{0};
            ASSERT_EQ(tal_items(got)[0]->len, int64_t(want.size()));
            int64_t g = 0;
            for (const auto& [key, count] : want) {
                const double y = tal_data<double>(tal_items(got)[1])[g];
                ASSERT_EQ(tal_data<int64_t>(tal_items(got)[0])[g], key.first);
                ASSERT_EQ(std::isnan(y) ? -INFINITY : y, key.second);
                // The step to the next group belongs in this last read, after the other columns
                // were read at g.
                ASSERT_EQ(tal_data<int64_t>(tal_items(got)[2])[g++], count);
            }
        }
    }
    tal_pool_destroy();
}

// Nearly every row is a group of its own: the answer is made part after part, in the order of symbols' texts. The codes have
// few bits, more than 64, and more than one word; in the last case rows that agree in the first may differ in the next.
TEST(aggregate, answers_nearly_as_many_groups_as_rows) {
    ASSERT_EQ(tal_sym_init(), TAL_OK);
    constexpr int64_t rows = 300'000;
    // Lowered so that 300'000 rows are well above it. The old value is kept for the end of the
    // test.
    const int64_t usual = std::exchange(rows_answered_in_parts, 1000);
    std::vector<int64_t> ids;
    // 1009 is prime and does not divide 7919, so the 300 texts all differ, and they are interned
    // out of their order: s0, s856, s703 and so on. An answer sorted by ids instead of texts would
    // not match the map.
    for (int k = 0; k < 300; ++k) ids.push_back(tal_sym_intern("s" + std::to_string(k * 7919 % 1009)));
    // The third key is a random number below range times factor. The largest product stays below
    // 2^62, so it does not overflow. In the last shape it is 0, 2^60 or 2^61, and as 0 is a
    // multiple of 13 it becomes null: three items spread over a very wide range.
    struct {
        uint64_t range;
        int64_t factor;
        double last; // from which the items of the last key lie so far apart
    } shapes[] = {{5000, 1, 0},
                  {uint64_t{1} << 48, 1, 0},
                  {uint64_t{1} << 40, 1 << 22, 0},
                  {uint64_t{1} << 40, 1 << 22, 0.3},
                  {3, int64_t{1} << 60, 0.3}};
    for (const auto& [range, factor, last] : shapes) {
        std::mt19937_64 random(7);
        ref a = tal_column_new(TAL_SYM, rows), b = tal_vec_of_len(TAL_I32, rows), c = tal_vec_of_len(TAL_I64, rows),
            d = tal_vec_of_len(TAL_F64, rows), value = tal_vec_of_len(TAL_F64, rows),
            name = tal_column_new(TAL_SYM, rows);
        struct group {
            int64_t count = 0, first = 0;
            double sum = 0;
        };
        // Ordered by text first and then by the other keys, with the lowest number for a null,
        // which is the order the answer is held to.
        std::map<std::tuple<std::string_view, int32_t, int64_t, double>, group> want;
        auto bits = buffer<uint64_t>::zeroed(rows / 64 + 1);
        for (int64_t i = 0; i < rows; ++i) {
            const int64_t id = ids[random() % ids.size()], y = int64_t(random() % 500) - 100,
                          z = int64_t(random() % range) * factor;
            const std::tuple key{tal_sym_text(id), y == 9 ? INT32_MIN : int32_t(y), z % 13 ? z : INT64_MIN,
                                 last * double(random() % 4)};
            tal_data<uint32_t>(a)[i] = uint32_t(id);
            tal_data<int32_t>(b)[i] = std::get<1>(key);
            tal_data<int64_t>(c)[i] = std::get<2>(key);
            tal_data<double>(d)[i] = std::get<3>(key);
            // Whole numbers this small add up exactly in a double, so the sums can be compared for
            // equality whatever the order of the additions.
            tal_data<double>(value)[i] = double(i % 1000);
            // The name changes from row to row independently of the keys, so agg::first is only
            // right if it takes the group's lowest chosen row.
            tal_data<uint32_t>(name)[i] = uint32_t(ids[size_t(i) % ids.size()]);
            if (i % 5 == 0) continue;
            bits[i / 64] |= uint64_t{1} << (i % 64);
            group& g = want[key];
            // The count is still zero only at the group's first chosen row, and i ascends, so
            // first is the lowest.
            if (!g.count++) g.first = i;
            g.sum += double(i % 1000);
        }
        tal_vec_mark_nulls(b);
        tal_vec_mark_nulls(c);
        const row_set some = row_set::bits(std::move(bits), rows);
        tal_t* keys[] = {a, b, c, d};
        const aggregate wanted[] = {{agg::sum, value}, {agg::count, nullptr}, {agg::first, name}};
        for (const int workers : {0, 3}) {
            tal_pool_init(uint32_t(workers));
            const ref got = aggregate_by(keys, 4, wanted, 3, some).value();
            tal_pool_destroy();
            // Four keys and three aggregates.
            ASSERT_EQ(got->len, 7);
            ASSERT_EQ(tal_items(got)[0]->len, int64_t(want.size()));
            // The loop below compares the raw numbers only and would not notice if the key columns
            // came back without their mark for nulls.
            EXPECT_TRUE(tal_may_have_nulls(tal_items(got)[1]) && tal_may_have_nulls(tal_items(got)[2]));
            int64_t at = 0;
            for (const auto& [key, g] : want) {
                const std::tuple found{
                    tal_sym_text(tal_sym_at(tal_items(got)[0], at)), tal_data<int32_t>(tal_items(got)[1])[at],
                    tal_data<int64_t>(tal_items(got)[2])[at], tal_data<double>(tal_items(got)[3])[at]};
                ASSERT_EQ(found, key) << at;
                ASSERT_EQ(tal_data<double>(tal_items(got)[4])[at], g.sum) << at;
                ASSERT_EQ(tal_data<int64_t>(tal_items(got)[5])[at], g.count) << at;
                ASSERT_EQ(tal_sym_at(tal_items(got)[6], at), tal_sym_at(name, g.first)) << at;
                ++at;
            }
        }
    }
    rows_answered_in_parts = usual;
}

// Names that came between those of a column, in whatever order threads met them, take no bits of its keys.
TEST(aggregate, orders_only_the_symbols_that_occur) {
    ASSERT_EQ(tal_sym_init(), TAL_OK);
    constexpr int64_t rows = 1000, apart = 1000, names = 40;
    ref column = tal_column_new(TAL_SYM, rows);
    std::vector<int64_t> ids;
    for (int64_t i = 0; i < names * apart; ++i) ids.push_back(tal_sym_intern("between " + std::to_string(i)));
    // Takes every thousandth name, so 40 different symbols occur, 25 times each, with 999 others
    // interned between neighbours.
    for (int64_t i = 0; i < rows; ++i) tal_data<uint32_t>(column)[i] = uint32_t(ids[size_t((i % names) * apart)]);
    const row_set all = row_set::all(rows);
    tal_t* keys[] = {column};
    key_codes plain;
    ordered_codes ordered;
    // The plain codes come first, since the ordered ones are opened from them.
    ASSERT_EQ(plain.open(keys, 1, all), TAL_OK);
    ASSERT_EQ(ordered.open(plain, all), TAL_OK);
    // Six bits tell 64 codes apart and five only 32, too few for 40 names. Numbering the whole
    // stretch of 39'001 names from the first to the last would take 16.
    EXPECT_EQ(ordered.first_bits(), 6);
}

// At whatever point memory ends, that is the answer.
TEST(aggregate, says_where_memory_ends_among_many_groups) {
    constexpr int64_t rows = 2'100'000;
    ref key = tal_vec_of_len(TAL_I64, rows);
    // Every row has a key of its own, which the length checked after success relies on. The shift
    // clears the top four bits, so no key is negative or null.
    for (int64_t i = 0; i < rows; ++i) tal_data<int64_t>(key)[i] = int64_t(uint64_t(i) * 0x9e3779b97f4a7c15 >> 4);
    tal_t* keys[] = {key};
    const aggregate wanted[] = {{agg::sum, key}, {agg::avg, key}, {agg::max, key}};
    tal_pool_init(3);
    int refused = 0;
    // Each try gets 8 MiB more than the one before, beginning with none beyond what the pool
    // holds. The loop ends at the first success, or at a failure of another kind than lack of
    // memory.
    for (uint64_t mib = 0;; mib += 8) {
        tal_heap_gc();
        tal_heap_set_limit(tal_heap_pool_bytes() + (mib << 20));
        const ref got = aggregate_by(keys, 1, wanted, 3, row_set::all(rows)).value();
        // Lifted straight after the call, so that the checks and the next round do not run under
        // the limit.
        tal_heap_set_limit(0);
        if (!got.failed()) {
            EXPECT_EQ(tal_items(got)[0]->len, rows);
            break;
        }
        ASSERT_EQ(tal_err_from_obj(got), TAL_ERR_OOM);
        ++refused;
    }
    // At least six limits, from 0 to 40 MiB, must have been refused. Otherwise memory would have
    // run out at too few different points for the test to mean much.
    EXPECT_GT(refused, 5);
    tal_pool_destroy();
}

TEST(aggregate, keeps_the_largest_and_smallest_of_a_group) {
    ref key = longs({1, 2, 1, 1, 2, 1}), value = longs({5, 4, 9, INT64_MIN, 2, 9});
    tal_t* keys[] = {key};
    // The number after the column says how many items to keep. Group 1 holds 5, 9, null, 9 and
    // group 2 holds 4, 2. Equal items are kept each for itself, nulls are passed over, and group 2
    // gives just two items although three are asked for.
    const aggregate wanted[] = {{agg::top, value, 2}, {agg::bot, value, 3}, {agg::distinct, value}};
    ref got = aggregate_by(keys, 1, wanted, 3, row_set::all(6)).value();
    // These columns hold one vector per group, whose length may be less than the number asked for.
    auto cell = [&](int column, int64_t group) {
        const tal_t* v = tal_items(tal_items(got)[column])[group];
        return std::vector<int64_t>(tal_data<int64_t>(v), tal_data<int64_t>(v) + v->len);
    };
    EXPECT_EQ(cell(1, 0), (std::vector<int64_t>{9, 9}));
    EXPECT_EQ(cell(1, 1), (std::vector<int64_t>{4, 2}));
    EXPECT_EQ(cell(2, 0), (std::vector<int64_t>{5, 9, 9}));
    EXPECT_EQ(cell(2, 1), (std::vector<int64_t>{2, 4}));
    EXPECT_EQ(tal_data<int64_t>(tal_items(got)[3])[0], 3); // a null is a value of its own
}

TEST(aggregate, without_keys_is_of_all_rows) {
    ref value = longs({5, 4, 9});
    const aggregate wanted[] = {{agg::sum, value}, {agg::med, value}, {agg::dev, value}, {agg::sdev, value}};
    // The span takes rows 1 and 2 of 3, the values 4 and 9. Their mean is 6.5 and the squared
    // distances add up to 12.5: divided by 2 that gives dev as 2.5, divided by 1 it gives sdev as
    // the root of 12.5. Without keys the aggregates begin at column 0.
    ref got = aggregate_by(nullptr, 0, wanted, 4, row_set::span(1, 3, 3)).value();
    ASSERT_EQ(got->len, 4);
    EXPECT_EQ(tal_data<int64_t>(tal_items(got)[0])[0], 13);
    EXPECT_EQ(tal_data<double>(tal_items(got)[1])[0], 6.5);
    EXPECT_EQ(tal_data<double>(tal_items(got)[2])[0], 2.5);
    EXPECT_EQ(tal_data<double>(tal_items(got)[3])[0], std::sqrt(12.5));
}

// A few, many with small codes, and many whose codes are far apart.
TEST(aggregate, takes_memory_for_groups_not_for_rows) {
    constexpr int64_t rows = 8'000'000;
    const int64_t bytes = std::exchange(bytes_dealt_by_thread, 1 << 18);
    tal_pool_init(3);
    for (const auto& [groups, factor] : {std::pair{10, int64_t{1}}, {40'000, int64_t{1}}, {40'000, int64_t{1} << 40}}) {
        // Made before the limit is set from the memory then in use, so the columns themselves do
        // not count against the 64 MiB.
        ref key = tal_vec_of_len(TAL_I64, rows), value = tal_vec_of_len(TAL_I64, rows);
        for (int64_t i = 0; i < rows; ++i) {
            tal_data<int64_t>(key)[i] = int64_t(uint64_t(i) * 0x9e3779b97f4a7c15 >> 32) % groups * factor;
            tal_data<int64_t>(value)[i] = i;
        }
        tal_heap_gc();
        tal_mem_stats_t now;
        tal_mem_stats(&now);
        // Both columns take 128'000'000 bytes and the allowance is 67'108'864, so a copy of keys
        // and values together would not fit.
        tal_heap_set_limit(uint64_t(now.sys_bytes) + (64 << 20)); // the rows take more than that
        tal_t* keys[] = {key};
        const aggregate wanted[] = {{agg::sum, value}, {agg::avg, value}, {agg::max, value}};
        const ref got = aggregate_by(keys, 1, wanted, 3, row_set::all(rows)).value();
        tal_heap_set_limit(0);
        ASSERT_FALSE(got.failed()) << groups;
        ASSERT_EQ(tal_items(got)[0]->len, groups);
    }
    tal_pool_destroy();
    bytes_dealt_by_thread = bytes;
}

// One key has few groups, two have many that are far apart; each way of dealing the rows out answers the same.
TEST(aggregate, answers_alike_in_rounds_and_by_any_number_of_threads) {
    constexpr int64_t rows = 300'000;
    ref key = tal_vec_of_len(TAL_I64, rows), other = tal_vec_of_len(TAL_I64, rows),
        value = tal_vec_of_len(TAL_F64, rows);
    for (int64_t i = 0; i < rows; ++i) {
        const uint64_t word = uint64_t(i) * 0x9e3779b97f4a7c15 >> 20;
        tal_data<int64_t>(key)[i] = int64_t(word % 100);
        // 100 divides 3000, so the remainder by 3000 already fixes the one by 100. Both keys
        // together therefore have 3000 groups, not 300'000.
        tal_data<int64_t>(other)[i] = int64_t(word % 3000 * 1'000'003);
        tal_data<double>(value)[i] = i % 97 ? double(word % 1009) / 7 : std::nan("");
    }
    tal_vec_mark_nulls(value);
    const aggregate wanted[] = {{agg::med, value}, {agg::var, value}};
    tal_t* keys[] = {key, other};
    for (const int key_count : {1, 2}) {
        // Computed before the pool is started, as the answer the other two are held to.
        const ref once = aggregate_by(keys, key_count, wanted, 2, row_set::all(rows)).value();
        ASSERT_EQ(tal_items(once)[0]->len, key_count == 1 ? 100 : 3000);
        tal_pool_init(3);
        // A fifth of the rows, so that one round cannot take them all.
        const int64_t most = std::exchange(rows_laid_out_at_once, rows / 5);
        const ref in_rounds = aggregate_by(keys, key_count, wanted, 2, row_set::all(rows)).value();
        rows_laid_out_at_once = most;
        const ref by_all_threads = aggregate_by(keys, key_count, wanted, 2, row_set::all(rows)).value();
        tal_pool_destroy();
        // Begins behind the key columns and compares only the aggregates.
        for (int64_t k = key_count; k < once->len; ++k) {
            const tal_t* const expected = tal_items(once)[k];
            for (const ref& got : {in_rounds.share(), by_all_threads.share()}) {
                const auto* const found = tal_data<char>(tal_items(got)[k]);
                // Compares bytes, so a difference in the last bit fails and a NaN equals itself.
                // Both aggregates answer with eight bytes per group.
                EXPECT_EQ(memcmp(tal_data<char>(expected), found, size_t(expected->len) * 8), 0) << key_count;
            }
        }
    }
}

// Few rows stay where they are, more are dealt out: a group of its own behind the others makes more of them.
// Groups of all sizes, one of them all at once, go over from one thread to another within a block.
TEST(aggregate, multiplies_each_group_in_its_order) {
    constexpr int64_t rows = 400'000, groups = 6;
    ref key = tal_vec_of_len(TAL_I64, rows), value = tal_vec_of_len(TAL_F64, rows);
    std::vector<std::vector<double>> alone(groups);
    for (int64_t i = 0; i < rows; ++i) {
        const uint64_t word = uint64_t(i) * 0x9e3779b97f4a7c15 >> 20;
        // Group 5 has 39'999 rows in one run, group 4 about one row in 4001, and the others share
        // the rest evenly.
        const int64_t g = i > 150'000 && i < 190'000 ? 5 : word % 4001 == 0 ? 4 : int64_t(word % 4);
        tal_data<int64_t>(key)[i] = g;
        // Factors between 0.999496 and 1.000504 keep long products in range, while their rounding
        // still depends on the order of multiplication.
        tal_data<double>(value)[i] = 1 + (double(word % 1009) - 504) * 1e-6;
        alone[size_t(g)].push_back(tal_data<double>(value)[i]);
    }
    const aggregate wanted{agg::prd, value};
    tal_t* keys[] = {key};
    for (const int threads : {0, 1, 3}) {
        if (threads) tal_pool_init(uint32_t(threads));
        const ref got = aggregate_by(keys, 1, &wanted, 1, row_set::all(rows)).value();
        for (int64_t g = 0; g < groups; ++g) {
            // Each group's values were gathered in row order, so prd_fn multiplies them alone in
            // that order. The grouped product must equal it exactly, not nearly.
            const ref own = tal_vec_from_raw(TAL_F64, alone[size_t(g)].data(), std::ssize(alone[size_t(g)])),
                      product = prd_fn(own);
            EXPECT_EQ(tal_data<double>(tal_items(got)[1])[g], product->f64) << g << " by " << threads;
        }
        if (threads) tal_pool_destroy();
    }
}

TEST(aggregate, answers_alike_for_few_rows_and_for_more) {
    constexpr int64_t few = 60'000, rows = 70'000, groups = 400;
    ref key = tal_vec_of_len(TAL_I64, rows), whole = tal_vec_of_len(TAL_I64, rows),
        real = tal_vec_of_len(TAL_F64, rows);
    for (int64_t i = 0; i < rows; ++i) {
        const uint64_t word = uint64_t(i) * 0x9e3779b97f4a7c15 >> 20;
        // The last 10'000 rows form group 400, which sorts behind the others. Groups 0 to 399 thus
        // have the same rows in both calls, and only the number of rows around them differs.
        tal_data<int64_t>(key)[i] = i < few ? int64_t(word % groups) : groups;
        tal_data<int64_t>(whole)[i] = int64_t(word % 5003);
        tal_data<double>(real)[i] = i % 97 ? double(word % 1009) / 7 : std::nan("");
    }
    tal_vec_mark_nulls(real);
    // The correlation takes its second column from the last field.
    const aggregate wanted[] = {{agg::med, real}, {agg::dev, real}, {agg::med, whole}, {agg::cor, real, 1, whole}};
    tal_t* keys[] = {key};
    const ref alone = aggregate_by(keys, 1, wanted, 4, row_set::span(0, few, rows)).value(),
              with_more = aggregate_by(keys, 1, wanted, 4, row_set::all(rows)).value();
    ASSERT_EQ(tal_items(alone)[0]->len, groups);
    ASSERT_EQ(tal_items(with_more)[0]->len, groups + 1);
    for (int64_t k = 0; k < alone->len; ++k) {
        const auto *a = tal_data<char>(tal_items(alone)[k]), *b = tal_data<char>(tal_items(with_more)[k]);
        // Compares the first 400 items of each column, the key included, and leaves out the
        // additional group at the end of the longer answer.
        EXPECT_EQ(memcmp(a, b, groups * 8), 0) << k;
    }
}

} // namespace
