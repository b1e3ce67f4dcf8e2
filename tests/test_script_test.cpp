// ./test, with shell scripts in place of the programs that it runs: what it must never do is to call a run good
// in which tests failed, died or were not there.
#include <filesystem>
#include <fstream>
#include <vector>

#include <gtest/gtest.h>

#include "process.h"
#include "temporary_folder.h"

namespace {

// Stands in front of each fake test program, so that a case can say in short calls what Google
// Test would print. `bad` writes parameter text behind the name, which a reader of the line has to
// tell from it.
const char* fake_tests = R"sh(#!/bin/bash
running() { echo "[==========] Running $1 tests from 1 test suite."; }
begin() { echo "[ RUN      ] $1"; }
good() { echo "[       OK ] $1 (0 ms)"; }
bad() { echo "[  FAILED  ] $1, where GetParam() = 1 (0 ms)"; }
end() { echo "[==========] The tests ran. (0 ms total)"; exit $1; }
)sh";

struct test_script : testing::Test {
    const temporary_folder folder;
    std::string engine = "running 0; end 0"; // what the processes of the engine's tests do

    // The stream is a temporary, closed at the end of its statement; a file still open for writing
    // could not be executed.
    void script(const std::string& name, const std::string& text) const {
        std::filesystem::create_directories(std::filesystem::path(folder + "/" + name).parent_path());
        std::ofstream(folder + "/" + name) << text;
        std::filesystem::permissions(folder + "/" + name, std::filesystem::perms::owner_all);
    }
    // Each text is what one test process does.
    process_outcome run(const std::vector<std::string>& processes,
                        const std::string& transcripts = "transcripts: 2 passed, 0 failed",
                        const std::vector<std::string>& command = {"./test", "quick"}) const {
        std::string tests = fake_tests;
        // One file serves every shard: a text runs only where GTEST_SHARD_INDEX is its place, from
        // 0. It must not end in a semicolon, since one is added.
        for (size_t i = 0; i < processes.size(); ++i)
            tests += "[ $GTEST_SHARD_INDEX != " + std::to_string(i) + " ] || { " + processes[i] + "; }\n";
        script("build/release/vorlen_tests", tests);
        script("build/release/engine_tests", fake_tests + engine);
        script("build/release/transcript_runner", "#!/bin/sh\necho '" + transcripts + "'\n");
        script("tools/build", "#!/bin/sh\n");
        // A test may call run() again in the same folder, so the copy replaces the last one.
        std::filesystem::copy_file(REPOSITORY "/test", folder + "/test",
                                   std::filesystem::copy_options::overwrite_existing);
        const std::string cores = "OMP_NUM_THREADS=" + std::to_string(processes.size()); // nproc believes it
        return run_process(command, "", {.directory = folder, .environment = {"TEST_SECONDS=5", cores}});
    }
};

// Three tests are announced and a.c is left open for a case to finish. The printf writes no
// newline, so the OK of a.c stands behind other text.
const std::string one_good = "running 3; begin a.b; good a.b; begin a.c; ",
                  all_good = one_good + "printf text; good a.c; begin a.d; good a.d; end 0";

TEST_F(test_script, names_what_failed) {
    // Order matters: messages number the processes from 1, so the sixth case is "process 6".
    // Status 139 is 128 + 11, for SIGSEGV. "1 more" is a.d: three announced, two begun.
    const struct {
        std::string process, named;
    } cases[] = {
        {all_good, ""},
        {one_good + "bad a.c; begin a.d; good a.d; end 1", "[  FAILED  ] a.c, where"},
        {one_good + "exit 0", "a.c: the process ended with status 0; 1 more did not run"},
        {one_good + "kill -SEGV $$", "a.c: the process ended with status 139; 1 more"},
        {one_good + "sleep 20", "a.c: still running after 5 seconds; 1 more"},
        {one_good + "good a.c; exit 0", "process 6: the process ended with status 0 behind a.c; 1 more"},
        {one_good + "good a.c; begin a.d; good a.d; end 23", "process 7: the process ended with status 23 behind a.d"},
        {"exit 127", "process 8: the process ended with status 127 before its first test"},
    };
    std::vector<std::string> processes;
    for (const auto& c : cases) processes.push_back(c.process);
    const process_outcome outcome = run(processes);
    for (const auto& c : cases) EXPECT_NE(outcome.output.find(c.named), std::string::npos) << c.named;
    // Passed by case: 3 + 2 + 1 + 1 + 1 + 2 + 3 + 0 = 13, and 2 transcripts make 15. Each case but
    // the first adds one failure; tests that did not run are in neither number.
    EXPECT_TRUE(outcome.output.ends_with("\n15 passed, 7 failed\n")) << outcome.output;
    EXPECT_EQ(outcome.status, 1);
}

TEST_F(test_script, passes_only_when_all_did_and_some_ran) {
    EXPECT_EQ(run({all_good}).status, 0);
    EXPECT_EQ(run({one_good + "exit 0"}).status, 1);
    EXPECT_EQ(run({"running 0; end 0"}).status, 1);
    for (const char* transcripts : {"", "transcripts: 0 passed, 0 failed"})
        EXPECT_EQ(run({all_good}, transcripts).status, 1) << transcripts;
    engine = "exit 127";
    EXPECT_EQ(run({all_good}).status, 1);
}

TEST_F(test_script, leaves_nothing_running) {
    // Out of reach of a signal to the group, as the programs are that tests start.
    run({"running 1; begin a.b; setsid sleep 1000 & echo $! >started; wait"}, "",
        {"sh", "-c", "./test quick & until [ -s started ]; do sleep 0.1; done; kill $!; wait"});
    std::string started;
    std::ifstream(folder + "/started") >> started;
    // Without a number the path below would be /proc//cmdline, the kernel's own command line.
    ASSERT_FALSE(started.empty());
    EXPECT_EQ(std::ifstream("/proc/" + started + "/cmdline").peek(), EOF); // none, or an empty one once it is dead
}

} // namespace
