/*
 * Checks the words that reduce a vector to one value, and some that work item by item, against
 * results written as text. A table drives the first test: value() reads the argument, the word is
 * called, and text_of() writes its answer for comparison. Words that take two vectors have a test
 * of their own. The last test runs six words before and after a pool is started and compares the
 * results bit by bit.
 */
#include "ops/totals/totals.h"

#include <gtest/gtest.h>

#include "ops/items/unary.h"
#include "ops/notation.h"
#include "runtime/pool.h"

namespace {

// A type letter with a colon writes a vector, without one an atom; 'type is an error. In the first
// case 9007199254740993 is 2^53+1, which a double cannot hold, so the sum must be made in
// integers. Nulls are skipped: 1 2 3 4 0N has mean 2.5 and squared deviations that add up to 5,
// and var_fn divides by 3, one less than the count. That is why stddev_fn of one item is null,
// while var_pop_fn, which divides by the count, gives 0. An empty min gives the largest value of
// its type, as 32767 for h.
struct {
    ref (*fn)(tal_t*);
    const char *x, *result;
} cases[] = {
    {sum_fn, "j: 9007199254740993 0N 1", "j 9007199254740994"},
    {sum_fn, "i: 2147483647 1", "i 0N"},
    {sum_fn, "h: 30000 30000 0N", "i 60000"},
    {sum_fn, "b: 1 0 1", "i 2"},
    {sum_fn, "x: 200 200", "j 400"},
    {sum_fn, "u: 2147483000 2147483000", "u 0N"}, // a total of times never turns negative
    {sum_fn, "n: 5 0N", "n 5"},
    {sum_fn, "e: 1.5 0N 2", "e 3.5"},
    {sum_fn, "f:", "f 0"},
    {sum_fn, "p: 1", "'type"},
    {sum_fn, "s a", "s a"},
    {avg_fn, "j: 9223372036854775807 9223372036854775807 0N", "f 9.22337203685478e+18"},
    {avg_fn, "i: 1 2 0N", "f 1.5"},
    {avg_fn, "f: 0N", "f 0N"},
    {avg_fn, "d: 1 4", "f 2.5"},
    {prd_fn, "j: 2 0N 3", "j 6"},
    {prd_fn, "c: 97 98", "i 9506"},
    {prd_fn, "f:", "f 1"},
    {min_fn, "j: 3 0N 2", "j 2"},
    {max_fn, "j: -3 0N -2", "j -2"},
    {min_fn, "f: 0N 3 -2 0N", "f -2"},
    {max_fn, "e: 0N 3 -2 0N", "e 3"},
    {max_fn, "i: 0N", "i -2147483647"},
    {min_fn, "h:", "h 32767"},
    {min_fn, "f:", "f 0W"},
    {min_fn, "t: 5 7", "t 5"},
    {max_fn, "x: 5 200", "x 200"},
    {min_fn, "s: b a aa", "s a"},
    {max_fn, "g: 1 2", "g 2"},
    {first_fn, "i: 0N 2", "i 0N"},
    {last_fn, "s: a b", "s b"},
    {first_fn, "d:", "d 0N"},
    {med_fn, "j: 4 1 0N 3 2", "f 2.5"},
    {med_fn, "f: 3 0N 1 2", "f 2"},
    {var_fn, "j: 1 2 3 4 0N", "f 1.66666666666667"},
    {dev_fn, "j: 9000000000000000001 9000000000000000001", "f 0"},
    {var_pop_fn, "f: 1000000000000.25 1000000000000.75", "f 0.0625"}, // sums of squares would say 0
    {stddev_fn, "j: 1", "f 0N"},
    {var_pop_fn, "j: 1", "f 0"},
    {var_fn, "s: a", "'type"},
    {neg_fn, "h: 5 0N -32767", "h: -5 0N 32767"},
    {neg_fn, "d 5", "'type"},
    {abs_fn, "j: -5 0N 5", "j: 5 0N 5"},
    {abs_fn, "c 97", "i 97"},
    {sqrt_fn, "i: 16 -1 0N", "f: 4 0N 0N"},
    {log_fn, "j 0", "f -0W"},
    {exp_fn, "p 1", "'type"},
    {nil_fn, "j: 1 0N", "b: 0 1"},
    {nil_fn, "c: 97 32", "b: 0 1"},
    {nil_fn, "g: 0 1", "b: 1 0"},
};

TEST(totals, values) {
    // Comes before the first value(), because some cases hold symbols.
    ASSERT_EQ(tal_sym_init(), TAL_OK);
    for (auto& c : cases) {
        ref x = value(c.x), result = c.fn(x);
        EXPECT_EQ(text_of(result), c.result) << c.x;
    }
}

TEST(totals, of_pairs) {
    ref far = tal_vec_of_len(TAL_I64, 10), near = tal_vec_of_len(TAL_I64, 10);
    for (int i = 0; i < 10; ++i) {
        tal_data<int64_t>(far)[i] = 1'000'000'000 + i;
        tal_data<int64_t>(near)[i] = -i;
    }
    // The items lie on a falling line, so the answer is -1. Squares of numbers near 1e9 are about
    // 1e18, far beyond the 53 bits of a double, while the deviations from the mean are at most
    // 4.5; sums of raw squares would lose the answer.
    ref r = pearson_corr_fn(far, near);
    EXPECT_NEAR(r->f64, -1, 1e-12);
    // The null in x takes its weight 2 out as well: 1*3/1 is 3, where counting that weight would
    // give 1. Weights that add up to 0 give null.
    ref w = value("j: 1 2"), x = value("j: 3 0N"), zero = value("j: 0 0"), wavg = wavg_fn(w, x),
        none = wavg_fn(zero, w);
    EXPECT_EQ(text_of(wavg), "f 3");
    EXPECT_EQ(text_of(none), "f 0N");
}

// The order in which workers finish shows in no bit of a sum.
TEST(totals, are_the_same_for_any_number_of_threads) {
    const int64_t n = 1'000'003;
    ref x = tal_vec_of_len(TAL_F64, n), y = tal_vec_of_len(TAL_I64, n);
    for (int64_t i = 0; i < n; ++i) {
        tal_data<double>(x)[i] = std::sin(double(i)) * 1e3;
        // n is prime, so the products modulo n run through 0 to n-1 once each in a mixed order.
        // The smallest is therefore 0 and the largest n-1.
        tal_data<int64_t>(y)[i] = (i * 7919) % n;
    }
    ref (*words[])(tal_t*) = {sum_fn, avg_fn, dev_fn, min_fn, max_fn, prd_fn};
    std::vector<uint64_t> alone;
    auto run = [&] {
        std::vector<uint64_t> bits;
        for (auto word : words) {
            for (tal_t* v : {x.get(), y.get()}) {
                ref r = word(v);
                // Reads the eight bytes of the result as they are, also for a double, so that a
                // difference in the last bit counts.
                bits.push_back(r->i64);
            }
        }
        return bits;
    };
    alone = run();
    // Results come in pairs, x before y, so index 7 is min_fn of y and index 9 is max_fn of y.
    EXPECT_EQ(alone[7], 0u);
    EXPECT_EQ(alone[9], uint64_t(n - 1));
    ASSERT_EQ(tal_pool_init(3), TAL_OK);
    EXPECT_EQ(run(), alone);
    tal_pool_destroy();
}

} // namespace
