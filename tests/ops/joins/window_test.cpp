// Aggregates over windows beside the words applied to each window by itself.
#include "ops/joins/window.h"

#include <gtest/gtest.h>

#include "ops/columns.h"
#include "ops/totals/totals.h"

namespace {

// Pairs each aggregate with the word that must agree with it: the word runs on a slice of the same
// rows, and empty results are judged apart because the two sides may show them differently.
TEST(windows, aggregates_are_those_of_the_words) {
    const struct {
        agg what;
        ref (*word)(tal_t*);
    } cases[] = {
        {agg::sum, sum_fn},     {agg::prd, prd_fn}, {agg::min, min_fn},  {agg::max, max_fn},     {agg::avg, avg_fn},
        {agg::var, var_pop_fn}, {agg::dev, dev_fn}, {agg::svar, var_fn}, {agg::sdev, stddev_fn},
    };
    std::mt19937_64 random(13);
    const int64_t n = 20'000;
    for (int8_t type : {TAL_I64, TAL_F64, TAL_TIMESPAN}) {
        ref column = tal_vec_of_len(type, n);
        for (int64_t i = 0; i < n; ++i) {
            // One item in five is null, and rows 3001 to 3999 hold nothing else, so a short window
            // starting at row 3100 has no value at all.
            bool null = random() % 5 == 0 || (i > 3000 && i < 4000); // some windows hold nothing else
            if (type == TAL_F64)
                tal_data<double>(column)[i] = null ? type_row<TAL_F64>::null() : double(random() % 1000 + 1) / 512;
            else tal_data<int64_t>(column)[i] = null ? INT64_MIN : int64_t(random() % 1000) - 500;
        }
        tal_vec_mark_nulls(column);
        // Short windows, and long ones that share what they add up.
        for (int64_t longest : {50, 20'000}) {
            row_windows windows{ref(), tal_vec_of_len(TAL_I64, 60), tal_vec_of_len(TAL_I64, 60)};
            for (int64_t i = 0; i < 60; ++i) {
                int64_t first = int64_t(random() % n);
                // A window runs from first up to but not including last. The random length may be
                // 0, which gives an empty window, and the end is cut at n.
                tal_data<int64_t>(windows.first)[i] = first;
                tal_data<int64_t>(windows.last)[i] = std::min(n, first + int64_t(random() % longest));
            }
            for (auto& [what, word] : cases) {
                if (type == TAL_TIMESPAN && what == agg::prd) continue; // there is no such word
                ref got = total_windows(what, column, windows);
                ASSERT_FALSE(got.failed());
                for (int64_t i = 0; i < 60; ++i) {
                    int64_t first = tal_data<int64_t>(windows.first)[i], last = tal_data<int64_t>(windows.last)[i],
                            values = 0;
                    for (int64_t k = first; k < last; ++k) values += !column_view(column).is_null(k);
                    ref slice = tal_vec_slice(column, first, last - first), wanted = word(slice);
                    double mine = column_view(got).real(i),
                           theirs = wanted->type == -TAL_F64 ? wanted->f64 : double(wanted->i64);
                    // Without a value the sum must be 0, while the others must read as NaN, the
                    // one number that differs from itself.
                    if (values == 0) {
                        ASSERT_TRUE(what == agg::sum ? mine == 0 : mine != mine);
                    } else if (theirs == theirs) {
                        // The tolerance is relative, so a wanted 0, as when -3 and 3 are added,
                        // must be met exactly.
                        ASSERT_NEAR(mine, theirs, std::fabs(theirs) * 1e-11)
                            << tal_type_name(type) << " aggregate " << int(what) << ", window " << i;
                    } else {
                        // Values were there but the word has no answer for them, so the aggregate
                        // must have none either.
                        ASSERT_TRUE(mine != mine);
                    }
                }
            }
        }
    }
}

} // namespace
