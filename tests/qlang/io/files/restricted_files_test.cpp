// A client without rights reaches no file, whichever word it tries.
#include <filesystem>

#include <gtest/gtest.h>

#include "interpreter/function.h"
#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"
#include "temporary_folder.h"

namespace {

// Builds three names in a runtime inside the test process, restricts it, and evaluates each text
// in turn. Every one has to end in Q_ERR_ACCESS, and the folder has to be empty afterwards.
TEST(restricted_files, refuse_everything) {
    const temporary_folder folder;
    ASSERT_TRUE(q_runtime_create(0, nullptr));
    // Only names are made here, no file: f is a path in the folder, d the same path with a slash
    // at its end, as for a table kept as a directory.
    ASSERT_FALSE(q_eval_text("f:`$\":" + folder + "/f\";d:`$string[f],\"/\";t:([]a:1 2;s:`a`b)").failed());
    tal_eval_set_restricted(true);
    for (const char* text : {"read0 f",
                             "read1 f",
                             "read1(f;0;1)",
                             "hcount f",
                             "key f",
                             "hdel f",
                             "f 0:enlist\"ab\"",
                             "f 1:0x00",
                             "(f;17;2;6)1:0x0001",
                             "-21!f",
                             "(enlist\"I\";\",\")0:f",
                             "(enlist\"i\";enlist 4)1:f",
                             "f set 1",
                             "d set t",
                             "(f;17;2;6)set 1",
                             "get f",
                             "value d",
                             "f upsert 1",
                             "d upsert t",
                             "![d;();0b;enlist[`a]!enlist 0]",
                             "![f;();0b;0#`]",
                             ".[f;();,;1]",
                             ".[f;();:;1]",
                             ".Q.en[f;t]",
                             "-11!f",
                             "select from d",
                             "cols d",
                             "read0 0"}) {
        const ref answer = q_eval_text(text);
        // f was never written, so a read that got past the check would fail for another reason;
        // the exact code tells the two apart.
        EXPECT_TRUE(q_err_is(answer, Q_ERR_ACCESS))
            << text << ": " << (answer.failed() ? q_err_text(answer) : "no error");
    }
    tal_eval_set_restricted(false);
    // Catches a word that reports the error but has already written something.
    EXPECT_TRUE(std::filesystem::is_empty(folder.c_str()));
    q_runtime_destroy();
}

} // namespace
