// Queries and joins that run out of memory on the way say so: never fewer rows, never fewer columns.
#include <gtest/gtest.h>

#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"

TEST(memory, that_ends_within_a_query_or_join_is_an_error) {
    ASSERT_TRUE(q_runtime_create(0, nullptr));
    ASSERT_FALSE(
        q_eval_text("n:1000000;t:([]k:n#til 1000;v:til n;w:n#1.5);r:([k:til 1000]x:til 1000;y:1000#2f)").failed());
    for (const std::string text :
         {"select from t where v>0", "select from t where v>=0,w<2,k<500", "select sum w by v from t where v>5",
          "t lj r", "ej[`k;t;0!r]", "aj[`k`v;t;([]k:til 1000;v:0;z:til 1000)]"}) {
        SCOPED_TRACE(text);
        ASSERT_FALSE(q_eval_text("whole:" + text).failed());
        int refused = 0;
        // Each round allows 2 MiB more than the last, so memory ends at a later point of the same
        // query until it succeeds.
        for (uint64_t mib = 0;; mib += 2) {
            ASSERT_LT(mib, 10'000u);
            // Dropping the previous answer and collecting before the pool is measured keeps its
            // memory from counting as room for the next round.
            ASSERT_FALSE(q_eval_text("answer:0").failed());
            tal_heap_gc();
            tal_heap_set_limit(tal_heap_pool_bytes() + (mib << 20));
            const bool failed = q_eval_text("answer:" + text).failed();
            tal_heap_set_limit(0);
            if (!failed) break;
            ++refused;
        }
        // Without a single refusal the limit would have tested nothing.
        EXPECT_GT(refused, 0);
        EXPECT_EQ(q_eval_text("answer~whole")->i64, 1);
    }
    q_runtime_destroy();
}
