// What a request of a restricted connection may not do.
#include <gtest/gtest.h>

#include "qlang/q_eval.h"
#include "qlang/q_runtime.h"

TEST(restricted, refuses_what_reaches_the_process) {
    char name[] = "vorlen";
    char* arguments[] = {name, nullptr};
    ASSERT_TRUE(q_runtime_create(1, arguments));
    EXPECT_FALSE(q_eval_text(".z.pg:{x}").failed());
    tal_eval_set_restricted(true);
    for (const char* text : {".z.ts:{x}", ".z.exit:{x}", ".z[`ts]:{x}", "@[`.z;`ts;:;{x}]", "system\"ls\"", "exit 0",
                             "getenv`HOME", "value\"\\\\ls\""}) {
        const ref answer = q_eval_text(text);
        EXPECT_EQ(answer.failed() ? q_err_text(answer) : "", "access") << text;
    }
    EXPECT_FALSE(q_eval_text("a:1").failed());
    tal_eval_set_restricted(false);
    EXPECT_FALSE(q_eval_text(".z.ts:{x}").failed());
    q_runtime_destroy();
    EXPECT_EQ(tal_heap_alive(), 0);
}
