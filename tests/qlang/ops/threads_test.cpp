// Words answer the same on any number of threads, in every bit, nulls and attributes included; and all threads hear Ctrl-C.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "qlang/ops/take.h"
#include "qlang/ops/til_and_fills.h"
#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"
#include "vec/vec.h"

namespace {

// -8! serialises the whole phrase to its right, so answers that differ in type, attribute or a
// single bit give different strings. A failed phrase gives a lone quote, so a phrase that does not
// suit a column passes as long as it fails on both runs.
std::string bytes_of(const std::string& text) {
    const ref answer = q_eval_text("-8!" + text);
    return answer.failed() ? "'" : std::string(tal_data<char>(answer), size_t(answer->len));
}

TEST(threads, change_no_answer) {
    ASSERT_TRUE(q_runtime_create(0, nullptr));
    ASSERT_EQ(tal_pool_init(3), TAL_OK);
    // q reads from the right, so this multiplies each index by 7919 mod 10007, which is 7919: i is
    // 0 7919 15838 and so on up to 1583815838.
    ASSERT_FALSE(q_eval_text("n:200003;i:(til n)*7919 mod 10007").failed());
    // The overflow in 4611686018427387904+i comes with adding up: each item still fits, but that
    // number is 2 to the 62nd, so the sum of the first two already passes the largest long.
    for (const char* x : {
             "i mod 1009",                    // adds up without rounding
             "(i mod 1009)%8",                // so do eighths
             "(i mod 1009)%7",                // sevenths are rounded each time
             "@[n#0N;-3?n;:;5 0W -0W]",       // what stands before a stretch lies far behind
             "(0n 1.5 -0.0 0 0w -0w)i mod 6", // zeros have a sign
             "4611686018427387904+i",         // overflows
             "(0N 3 -4h)i mod 3",             //
             "0D00:00:00.1*i mod 1009",       //
             "(`;`a;`bb)i mod 3",             //
             "\"a b\"i mod 3",                //
             "string i mod 1009",             //
         }) {
        ASSERT_FALSE(q_eval_text(std::string("x:") + x).failed()) << x;
        for (const char* phrase : {"sums x",
                                   "prds x",
                                   "maxs x",
                                   "mins x",
                                   "avgs x",
                                   "ratios x",
                                   "deltas x",
                                   "differ x",
                                   "fills x",
                                   "3 xprev x",
                                   "next x",
                                   "70000 xprev x",
                                   "5 rotate x",
                                   "reverse x",
                                   "5_x",
                                   "x,x",
                                   "(n+7)#x",
                                   "{[w]w msum x}each 1 20 70000 150000",
                                   "{[w]w mmax x}each 1 20 70000",
                                   "{[w]w mmin x}each 1 20 70000",
                                   "{[w]w mavg x}each 1 20 70000",
                                   "{[w]w mdev x}each 1 20 70000",
                                   ".1 ema x",
                                   "group x",
                                   "update a:deltas x,b:-2 xprev x,c:sums x,d:5 mavg x by i mod 7 from([]x)",
                                   "update a:3 xprev x,b:fills x by k from([]x;k:i)"}) {
            // The pool stays up while the number of threads in use changes, so both runs see the
            // same x and differ only in how the work is shared out.
            tal_pool_use(3);
            const std::string together = bytes_of(phrase);
            tal_pool_use(0);
            // Comparing inside EXPECT_TRUE keeps megabytes of raw bytes out of the message, and
            // the loop goes on to the next phrase after a mismatch.
            EXPECT_TRUE(bytes_of(phrase) == together) << phrase << " of " << x;
        }
    }
    EXPECT_TRUE(q_eval_text("1+`a").failed()); // the debugger keeps what the last failure was about
    EXPECT_FALSE(q_eval_text("delete x,i,n from `.").failed());
    tal_pool_destroy();
    q_runtime_destroy();
}

TEST(threads, copy_no_long_vector_to_its_end_after_ctrl_c) {
    ASSERT_TRUE(q_runtime_create(0, nullptr));
    ASSERT_EQ(tal_pool_init(1), TAL_OK);
    {
        // These live in an inner block so that they are released before the pool and the runtime
        // are destroyed.
        const ref x = q_eval_text("til 1000000"), one = tal_i64(1), twice = tal_i64(2000000);
        ASSERT_FALSE(x.failed());
        const auto copies = [&] {
            // tal_cow gets a second reference to x, so it cannot hand back the vector as it is and
            // has to copy like the other five.
            const ref all[] = {q_drop(one, x),  q_rotate(one, x),     q_take(twice, x),
                               q_xprev(one, x), tal_vec_concat(x, x), tal_cow(share(x))};
            return std::ranges::count_if(all, [](const ref& copy) { return !copy.failed(); });
        };
        // The flag is raised before any copy starts and must outlast the first one that notices
        // it, since all six have to fail.
        tal_interrupt();
        EXPECT_EQ(copies(), 0);
        // Once the flag is cleared the same six calls succeed, which also shows that the failed
        // attempts left x usable.
        tal_interrupt_clear();
        EXPECT_EQ(copies(), 6);
    }
    tal_pool_destroy();
    q_runtime_destroy();
}

} // namespace
