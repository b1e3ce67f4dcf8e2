// The row numbers of joins beside those of two plain loops.
#include "ops/joins/join.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <vector>

#include "ops/columns.h"
#include "ops/index/index.h"
#include "ops/rows/equal.h"
#include "ops/rows/gather.h"
#include "runtime/pool.h"

namespace {

using rows = std::vector<int64_t>;
// Row numbers 0 to n - 1, the meaning of a join result whose left part is null: each left row
// once, in order.
rows every_row(int64_t n) {
    rows all(static_cast<size_t>(n));
    std::iota(all.begin(), all.end(), 0);
    return all;
}
rows as_rows(const tal_t* x) { return {tal_data<int64_t>(x), tal_data<int64_t>(x) + x->len}; }

// owned keeps the columns alive and keys holds bare pointers to the same columns in the same
// order, as join_keys wants an array of them.
struct side {
    std::vector<ref> owned;
    std::vector<tal_t*> keys;
    ref time;
};

struct tables {
    side left, right;
    int64_t n, m;
    std::string types;

    // Up to three keys of any types; few values, so that there are many matches, of which `n` gets about `m` / 3.
    tables(std::mt19937_64& random, int64_t n, int64_t m) : n(n), m(m) {
        // No keys at all is one of the cases; then every left row matches every right one, and
        // only the joins by time are run.
        int count = int(random() % 4);
        for (int k = 0; k < count; ++k) {
            int8_t type = column_types[random() % std::size(column_types)], other = type;
            // About a third of the right columns draw a type of their own, so keys of unlike types
            // meet; about half of all pairs then become symbols on both sides.
            if (random() % 3 == 0) other = column_types[random() % std::size(column_types)];
            if (random() % 2) type = other = TAL_SYM;
            add(left, random_column(type, n, 4, random));
            add(right, random_column(other, m, 4, random));
            if (random() % 3 == 0 && right.keys[size_t(k)]->type < TAL_ENUM && m) {
                ref indexed = index_attach(std::move(right.owned[size_t(k)]), index_mark::grouped);
                if (!indexed.failed()) right.owned[size_t(k)] = std::move(indexed);
                // Attaching may return another block, so the bare pointer is fetched again from
                // its owner.
                right.keys[size_t(k)] = right.owned[size_t(k)];
            }
            types += std::string(" ") + tal_type_name(type) + "/" + tal_type_name(other);
        }
        static constexpr int8_t times[] = {TAL_I64, TAL_I32, TAL_F64, TAL_I16, TAL_F32};
        left.time = times_of(times[random() % 5], n, random);
        right.time = times_of(times[random() % 5], m, random);
        types += std::string(" by ") + tal_type_name(left.time->type) + "/" + tal_type_name(right.time->type);
    }
    join_keys keys() const { return {left.keys.data(), right.keys.data(), int(left.keys.size()), n, m}; }

    bool match(int64_t i, int64_t j) const {
        for (size_t k = 0; k < left.keys.size(); ++k) {
            ref a = collection_elem(left.keys[k], i), b = collection_elem(right.keys[k], j);
            if (!atom_eq(a, b)) return false;
        }
        return true;
    }
    // A null in a symbol or string column does not count here. Only the expected rows of join_asof
    // use this; elsewhere match alone decides.
    bool null_key(int64_t i) const {
        for (const tal_t* key : left.keys) {
            if (key->type != TAL_SYM && key->type != TAL_STR && column_view(key).is_null(i)) return true;
        }
        return false;
    }

private:
    static void add(side& to, ref column) {
        to.keys.push_back(column);
        to.owned.push_back(std::move(column));
    }
    // Small numbers, some of them null, often in order.
    static ref times_of(int8_t type, int64_t n, std::mt19937_64& random) {
        ref out = tal_vec_of_len(type, n);
        bool ordered = random() % 2;
        with_type(type, [&]<class T>(type_tag<T>) {
            if constexpr (T::is_number) {
                for (int64_t i = 0; i < n; ++i) {
                    auto& x = tal_data<typename T::item>(out)[i];
                    // In order, each number comes twice and the first lie below zero: for n of 40
                    // they run -5 -5 -4 -4 and so on. Otherwise they fall in -10 to 29, with about
                    // one in sixteen null.
                    x = typename T::item(ordered ? i / 2 - n / 8 : int64_t(random() % 40) - 10);
                    if (!ordered && random() % 16 == 0) x = T::null();
                }
            }
        });
        // Nulls were written straight into the items, so the vector has to be told of them
        // afterwards.
        tal_vec_mark_nulls(out);
        return out;
    }
};

class joining : public testing::TestWithParam<int> {
protected:
    void SetUp() override { tal_pool_init(uint32_t(GetParam())); }
    void TearDown() override { tal_pool_destroy(); }
};

TEST_P(joining, finds_what_two_loops_find) {
    std::mt19937_64 random(10);
    for (int round = 0; round < 400; ++round) {
        tables t(random, int64_t(random() % 60), int64_t(random() % 60));
        column_view left(t.left.time), right(t.right.time);
        rows first, left_rows, right_rows, in_force;
        for (int64_t i = 0; i < t.n; ++i) {
            int64_t earliest = -1, last = -1;
            for (int64_t j = 0; j < t.m; ++j) {
                if (!t.match(i, j)) continue;
                if (earliest < 0) earliest = j;
                left_rows.push_back(i);
                right_rows.push_back(j);
                // Picks the latest right time that is not after the left one. With >= a tie goes
                // to the later row: times 3 5 5 against 6 give row 2.
                if (right.real(j) <= left.real(i) && (last < 0 || right.real(j) >= right.real(last))) last = j;
            }
            first.push_back(earliest);
            // By time, a null key finds nothing, though the same row may have matches in the lists
            // above.
            in_force.push_back(t.null_key(i) ? -1 : last);
        }
        auto found = [](ref x) {
            EXPECT_FALSE(x.failed());
            rows all = as_rows(x);
            // Any negative row number means no match, so they are all brought to -1 for the
            // comparison.
            for (int64_t& row : all) row = std::max<int64_t>(row, -1);
            return all;
        };
        if (t.keys().count) {
            ASSERT_EQ(found(join_first(t.keys())), first) << t.types;
            row_pairs pairs;
            ASSERT_FALSE(join_pairs(t.keys(), &pairs));
            ASSERT_EQ(pairs.left ? as_rows(pairs.left) : every_row(t.n), left_rows) << t.types;
            ASSERT_EQ(as_rows(pairs.right), right_rows) << t.types;
            for (int64_t i = 0, at = 0; i < t.n; ++i) { // now each left row has a place
                const bool met = at < int64_t(left_rows.size()) && left_rows[at] == i;
                // Puts -1 beside a left row without a match, at its place in the order. With
                // left_rows 0 0 2 and i of 1, at is 2 and finds a 2 there, so 1 goes in before it:
                // 0 0 1 2.
                if (!met) left_rows.insert(left_rows.begin() + at, i), right_rows.insert(right_rows.begin() + at, -1);
                while (at < int64_t(left_rows.size()) && left_rows[at] == i) ++at;
            }
            // false has to come first, since the pass for true appends the unmatched right rows to
            // the same lists and nothing takes them off again.
            for (bool full : {false, true}) {
                for (int64_t j = 0; full && j < t.m; ++j) {
                    if (std::ranges::find(right_rows, j) == right_rows.end())
                        left_rows.push_back(-1), right_rows.push_back(j);
                }
                row_pairs outer;
                ASSERT_FALSE(join_outer(t.keys(), full, &outer));
                ASSERT_EQ(outer.left ? as_rows(outer.left) : every_row(t.n), left_rows) << t.types;
                ASSERT_EQ(as_rows(outer.right), right_rows) << t.types;
            }
        }
        ASSERT_EQ(found(join_asof(t.keys(), t.left.time, t.right.time)), in_force) << t.types;
    }
}

TEST_P(joining, keys_that_ascend) {
    const int64_t n = 6000, m = 500;
    for (const int64_t gap : {1, 1'000'003}) {
        for (const bool repeats : {false, true}) {
            const ref x = tal_vec_of_len(TAL_I64, n), y = tal_vec_of_len(TAL_I64, m);
            for (int64_t i = 0; i < n; ++i) tal_data<int64_t>(x)[i] = i / 10 * gap;
            // Right keys are the even multiples of gap, and with repeats row 7 takes the key of
            // row 6, so 12 occurs twice and 14 not at all. Left keys come in tens from 0 to 599,
            // so the odd ones match nothing.
            for (int64_t j = 0; j < m; ++j) tal_data<int64_t>(y)[j] = (repeats && j == 7 ? 6 : j) * 2 * gap;
            rows left, right;
            for (int64_t i = 0; i < n; ++i) {
                for (int64_t j = 0; j < m; ++j) {
                    if (tal_data<int64_t>(x)[i] == tal_data<int64_t>(y)[j]) left.push_back(i), right.push_back(j);
                }
            }
            tal_t *a = x, *b = y;
            row_pairs pairs;
            ASSERT_FALSE(join_pairs({&a, &b, 1, n, m}, &pairs));
            EXPECT_EQ(as_rows(pairs.left), left) << gap << repeats;
            EXPECT_EQ(as_rows(pairs.right), right) << gap << repeats;
        }
    }
}

TEST_P(joining, windows_hold_what_two_loops_find) {
    std::mt19937_64 random(11);
    for (int round = 0; round < 200; ++round) {
        tables t(random, int64_t(random() % 40), int64_t(random() % 60));
        ref from = tal_vec_of_len(TAL_I64, t.n), to = tal_vec_of_len(TAL_I64, t.n);
        for (int64_t i = 0; i < t.n; ++i) {
            tal_data<int64_t>(from)[i] = int64_t(random() % 40) - 10;
            // The width runs from -1 to 10, so some windows end before they begin.
            tal_data<int64_t>(to)[i] = tal_data<int64_t>(from)[i] + int64_t(random() % 12) - 1;
        }
        column_view right(t.right.time);
        for (bool prevailing : {false, true}) {
            row_windows got;
            ASSERT_FALSE(join_windows(t.keys(), t.right.time, from, to, prevailing, &got));
            for (int64_t i = 0; i < t.n; ++i) {
                int64_t low = tal_data<int64_t>(from)[i], high = tal_data<int64_t>(to)[i];
                rows all;
                for (int64_t j = 0; j < t.m; ++j) {
                    if (t.match(i, j)) all.push_back(j);
                }
                auto time = [&](int64_t j) { return right.is_null(j) ? -1e99 : right.real(j); };
                std::stable_sort(all.begin(), all.end(), [&](int64_t a, int64_t b) { return time(a) < time(b); });
                int64_t start = std::count_if(all.begin(), all.end(),
                                              [&](int64_t j) { return prevailing ? time(j) <= low : time(j) < low; });
                // Steps back to the row in force when the window opens. For times 1 4 6 and a
                // window from 5 to 7, start goes from 2 to 1 and the row at 4 joins the one at 6.
                // Of several rows exactly at low only the last is taken, as the count above has
                // passed them all.
                if (prevailing && start > 0 && !right.is_null(all[size_t(start) - 1])) --start;
                int64_t end = std::count_if(all.begin(), all.end(), [&](int64_t j) { return time(j) <= high; });
                // With two rows at low and high below it, end falls before start, and a range
                // built from them would be invalid.
                rows wanted = start < end ? rows(all.begin() + start, all.begin() + end) : rows();
                rows window;
                for (int64_t k = tal_data<int64_t>(got.first)[i]; k < tal_data<int64_t>(got.last)[i]; ++k) {
                    // Without rows the positions are the right row numbers themselves.
                    window.push_back(got.rows ? tal_data<int64_t>(got.rows)[k] : k);
                }
                ASSERT_EQ(window, wanted) << t.types << " at " << i;
            }
        }
    }
}

// Long enough for all threads: one key holds most of the right rows, and the order does not depend on who finds it.
TEST_P(joining, long_tables_with_one_frequent_key) {
    const int64_t n = 30'000, m = 200'000;
    ref left = tal_vec_of_len(TAL_I64, n), right = tal_vec_of_len(TAL_I64, m), left_time = tal_vec_of_len(TAL_I64, n),
        right_time = tal_vec_of_len(TAL_I64, m);
    for (int64_t i = 0; i < n; ++i) {
        // Key 0 falls to row 0 and to 15 others, 7, 2007 and so on; each remaining row has its own
        // number as key.
        tal_data<int64_t>(left)[i] = i % 2000 == 7 ? 0 : i;
        tal_data<int64_t>(left_time)[i] = i * 7919 % m;
    }
    for (int64_t j = 0; j < m; ++j) {
        // Even rows and row 1 have key 0, 100001 in all. Any other key k stands only in row 2k +
        // 1.
        tal_data<int64_t>(right)[j] = j % 2 ? j / 2 : 0;
        tal_data<int64_t>(right_time)[j] = j;
    }
    tal_t *x = left, *y = right;
    join_keys keys{&x, &y, 1, n, m};
    row_pairs pairs;
    ASSERT_FALSE(join_pairs(keys, &pairs));
    int64_t at = 0;
    for (int64_t i = 0; i < n; ++i) {
        int64_t key = tal_data<int64_t>(left)[i];
        // Walks the expected right rows: for key 0 these are 0, 1, 2, 4, 6 and on, for another key
        // the one row, after which adding m ends the loop.
        for (int64_t j = key ? 2 * key + 1 : 0; j < m; j += key ? m : j < 2 ? 1 : 2, ++at) {
            ASSERT_EQ(tal_data<int64_t>(pairs.left)[at], i);
            ASSERT_EQ(tal_data<int64_t>(pairs.right)[at], j);
        }
    }
    ASSERT_EQ(pairs.left->len, at);

    // The right rows in the order of time, by key and time, and in none.
    rows layout(m);
    std::iota(layout.begin(), layout.end(), 0);
    for (const char* order : {"by time", "by key", "in none"}) {
        if (!strcmp(order, "by key")) {
            std::stable_sort(layout.begin(), layout.end(), [&](int64_t a, int64_t b) {
                return tal_data<int64_t>(right)[a] < tal_data<int64_t>(right)[b];
            });
        } else if (!strcmp(order, "in none")) {
            std::shuffle(layout.begin(), layout.end(), std::mt19937_64(12));
        }
        ref key = gather(right, layout.data(), m), time = gather(right_time, layout.data(), m);
        // keys holds the address of y, so the join sees the new column without a new keys.
        y = key;
        ref in_force = join_asof(keys, left_time, time);
        ASSERT_FALSE(in_force.failed());
        for (int64_t i = 0; i < n; ++i) {
            int64_t k = tal_data<int64_t>(left)[i], now = tal_data<int64_t>(left_time)[i],
                    row = tal_data<int64_t>(in_force)[i];
            // Key k has its one row from time 2k + 1 on. For key 0 the latest even row counts, 6
            // at time 7, except at time 1, when row 1 itself is in force.
            int64_t wanted = k ? (2 * k + 1 <= now ? 2 * k + 1 : -1) : now == 1 ? 1 : now / 2 * 2;
            // layout turns the place found into the original row, so one expectation serves all
            // three orders.
            ASSERT_EQ(row < 0 ? -1 : layout[row], wanted) << order << " at " << i;
        }
    }
}

INSTANTIATE_TEST_SUITE_P(threads, joining, testing::Values(0, 3));

} // namespace
