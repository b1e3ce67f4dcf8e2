// The transcript runner, with a shell script in place of vorlen: a runner that lets faults pass would make
// every transcript worthless.
#include <filesystem>
#include <fstream>

#include <gtest/gtest.h>

#include "process.h"
#include "temporary_folder.h"

namespace {

// Reads lines as vorlen does: -1"text"; prints the text, `exit N` ends, anything else is answered by itself,
// standard error included.
const char* fake_program = R"(#!/bin/bash
while IFS= read -r line; do
    case $line in
    '-1"'*) line=${line#-1\"}; echo "${line%\";}" ;;
    exit*) exit ${line#exit } ;;
    error*) echo "'${line#error }" >&2 ;;
    silent*|'\') ;;
    trace) printf "'type\n  [0]  trace\n" ;;
    *) printf '%s\n' "$line" ;;
    esac
done
)";

struct transcript_runner : testing::Test {
    const temporary_folder folder;
    void SetUp() override {
        std::ofstream(folder + "/fake") << fake_program;
        std::filesystem::permissions(folder + "/fake", std::filesystem::perms::owner_all);
    }

    process_outcome check(const std::string& transcript, std::vector<std::string> more = {}) {
        std::ofstream(folder + "/t.txt") << transcript;
        std::vector<std::string> command = {TRANSCRIPT_RUNNER, "--program", folder + "/fake", folder + "/t.txt"};
        command.insert(command.end(), more.begin(), more.end());
        return run_process(command);
    }
    std::string text() const { // of the transcript, after that
        std::ifstream file(folder + "/t.txt");
        return {std::istreambuf_iterator<char>(file), {}};
    }
};

TEST_F(transcript_runner, passes_what_is_as_written) {
    process_outcome outcome =
        check("A title.\n\nq)1\n1\nq)silent\n\nq)error type\n'type\nq)trace\n'type\nq)trace\n'type\n  [0]  "
              "trace\nq){\n.)  x}\n{   x}\n\nq)exit 0\n");
    EXPECT_EQ(outcome.output, "transcripts: 1 passed, 0 failed\n");
    EXPECT_EQ(outcome.status, 0);
}

TEST_F(transcript_runner, fails_what_is_not) {
    for (const char* wrong :
         {"q)1\n2\n", "q)1\n", "q)silent\n1\n", "q)1\n1\n1\n", "q)exit 1\n", "q)exit 0\nq)1\n1\n", "only text\n"}) {
        EXPECT_EQ(check(wrong).status, 1) << wrong;
    }
    process_outcome outcome = check("q)1\n1\nq)2\n3\n");
    EXPECT_NE(outcome.output.find("t.txt:3\n  q)2\n  - 3\n  + 2\n"), std::string::npos) << outcome.output;
}

TEST_F(transcript_runner, rewrites_only_the_output) {
    EXPECT_EQ(check("Title\nq)1\n2\n\nq)silent\nold\nq)3\n", {"--update"}).status, 0);
    EXPECT_EQ(text(), "Title\nq)1\n1\n\nq)silent\nq)3\n3\n");
    for (const char* with_text : {"q)1\n2\n\nJoins\nq)3\n", "q)silent\n\nJoins\n\nq)3\n"}) {
        EXPECT_EQ(check(with_text, {"--update"}).status, 1);
        EXPECT_EQ(text(), with_text);
    }
}

} // namespace
