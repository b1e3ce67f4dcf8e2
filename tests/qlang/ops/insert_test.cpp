// Inserts that run out of memory at every point on the way: the table is then as it was, whole and with its
// attributes, and takes the rows when there is memory again.
#include <gtest/gtest.h>

#include "qlang/answer.h"
#include "qlang/session/startup.h"

namespace {

TEST(insert, a_table_without_memory_stays_whole) {
    q_runtime_create(0, nullptr);
    // So many longs fill a block of 8 MiB: one more, and each column needs another.
    answer("n:1048572;make:{t::([]a:`s#til n;b:n#1.5;s:`g#n#`a`b;c:n#7);k::([k:til n]v:til n;w:til n);}");
    for (const char* rows :
         {"`t insert (n+til 10;10#1f;10#`c;til 10)", "`t upsert ([]a:n+til 10)", "t,:([]a:n+til 10;b:1f;s:`c;c:1)",
          "`k insert (n+til 10;til 10;til 10)", "`k upsert ([k:5,n+til 9]v:til 10)"}) {
        SCOPED_TRACE(rows);
        int refused = 0;
        for (uint64_t mib = 0;; mib += 16) {
            answer("make[]");
            std::string before = answer("(count t;count k;exec a from meta t;-2#t;k 5;sum t`a;sum t`c;sum k[;`v])");
            tal_heap_gc();
            tal_heap_set_limit(tal_heap_pool_bytes() + (mib << 20));
            const bool failed = q_eval_text(rows).failed();
            tal_heap_set_limit(0);
            if (!failed) break;
            ++refused;
            ASSERT_EQ(answer("(count t;count k;exec a from meta t;-2#t;k 5;sum t`a;sum t`c;sum k[;`v])"), before);
            ASSERT_EQ(answer("count each flip t"), answer("n+0*count each flip t"));
        }
        EXPECT_GT(refused, 0);
    }
    // Too little memory to find out is not the answer that values repeat.
    answer("x:til 20000000;");
    tal_heap_gc();
    tal_heap_set_limit(tal_heap_pool_bytes() + (200 << 20));
    std::string unique = answer("`u#x"), grouped = answer("`g#x");
    tal_heap_set_limit(0);
    EXPECT_EQ(unique, "'oom");
    EXPECT_EQ(grouped, "'oom");
    q_runtime_destroy();
}

} // namespace
