// What a request of a restricted connection may not do.
#include <gtest/gtest.h>

#include "qlang/q_eval.h"
#include "qlang/q_runtime.h"
#include "vec/vec.h"

#include <filesystem>
#include <fstream>

// The switch is turned on only once the runtime exists. `.z.ts:{x}` is refused while it is on and
// accepted after it is off, so the refusal comes from the switch and not from the text.
TEST(restricted, refuses_what_reaches_the_process) {
    char name[] = "vorlen";
    char* arguments[] = {name, nullptr};
    ASSERT_TRUE(q_runtime_create(1, arguments));
    EXPECT_FALSE(q_eval_text(".z.pg:{x}").failed());
    tal_eval_set_restricted(true);
    for (const char* text : {".z.ts:{x}", ".z.exit:{x}", ".z[`ts]:{x}", "@[`.z;`ts;:;{x}]", ".h.HOME:\"/\"", "{.h.HOME::x}\"/\"", "@[`.h;`HOME;:;\"/\"]", ".h.ty[`q]:\"x\"", ".Q.s:{x}", "system\"ls\"", "exit 0",
                             "getenv`HOME", "value\"\\\\ls\""}) {
        const ref answer = q_eval_text(text);
        // A text that succeeds yields the empty string here, so it fails the comparison just as an
        // error other than "access" does.
        EXPECT_EQ(answer.failed() ? q_err_text(answer) : "", "access") << text;
    }
    EXPECT_FALSE(q_eval_text("a:1").failed());
    tal_eval_set_restricted(false);
    EXPECT_FALSE(q_eval_text(".z.ts:{x}").failed());
    q_runtime_destroy();
    EXPECT_EQ(tal_heap_alive(), 0);
}

// A library's name may load what is stored in the program, and nothing that lies on a disk.
TEST(restricted, loads_only_stored_libraries) {
    std::string folder = testing::TempDir() + "restrictedXXXXXX";
    ASSERT_TRUE(mkdtemp(folder.data()));
    const auto before = std::filesystem::current_path();
    std::filesystem::current_path(folder);
    std::filesystem::create_directory("vl");
    // One file takes the name of a stored library, the other has a name found only on the disk.
    std::ofstream("vl/str.q") << ".str.strip:{`disk}";
    std::ofstream("vl/own.q") << ".own.x:1";
    ASSERT_TRUE(q_runtime_create(0, nullptr));
    tal_eval_set_restricted(true);
    // The disk's version would return the symbol `disk, so a char vector proves that the stored
    // one ran.
    EXPECT_EQ(q_eval_text(".str.strip\" a \"")->type, TAL_CHARV);
    EXPECT_TRUE(q_eval_text(".own.x").failed());
    tal_eval_set_restricted(false);
    EXPECT_FALSE(q_eval_text(".own.x").failed());
    q_runtime_destroy();
    std::filesystem::current_path(before);
    std::filesystem::remove_all(folder);
}
