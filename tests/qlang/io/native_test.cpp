// C functions that wait for a socket together with everything else that the process waits for.
#include <gtest/gtest.h>

#include "process.h"
#include "temporary_folder.h"

// Compiles a C library, loads it into a q process and lets its socket drive the callbacks: the
// text that say sends comes to arrived, which hangs up, and that leads to gone.
TEST(native, serves_sockets_of_c_functions_in_the_event_loop) {
    const temporary_folder folder;
    const std::string library = folder + "/sample.so", root = REPOSITORY;
    ASSERT_EQ(run_process({"cc", "-shared", "-fPIC", "-I", root + "/include", "-o", library,
                           root + "/tests/data/native/sample.c"})
                  .status,
              0);
    const std::string code = "c:{\"" + library +
                             "\"2:(x;y)};"
                             "arrived:{-1 x;c[`hang_up;1]0;};"
                             "gone:{-1\"gone\";exit 0};"
                             "c[`listen_to_pair;1]0;"
                             "c[`say;1]\"heard\"";
    const process_outcome outcome = run_process({VORLEN_PROGRAM, "-q", "-p", "0W", "-eval", code});
    // The order shows that the text was delivered before the end was noticed. Status 0 comes from
    // the exit in gone.
    EXPECT_NE(outcome.output.find("heard\ngone\n"), std::string::npos) << outcome.output;
    EXPECT_EQ(outcome.status, 0);
}
