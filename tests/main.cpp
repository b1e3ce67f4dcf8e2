// Runs the tests that it is linked with. A test that leaves values alive has failed.
//
// engine_tests or vorlen_tests [--quick] [options of GoogleTest]
//   --quick leaves out the files whose tests start programs: those that include process.h.
#include <cstring>

#include <gtest/gtest.h>
#include <sys/resource.h>

#include "mem/heap.h"
#include "process.h"

namespace {

bool may_start_programs(const testing::TestInfo& test) { return files_that_start_programs().contains(test.file()); }

// How much memory the programs took that we have started and seen end: not 0 after the first one.
long programs_ended() {
    rusage used;
    getrusage(RUSAGE_CHILDREN, &used);
    return used.ru_minflt;
}

struct test_rules : testing::EmptyTestEventListener {
    int64_t alive = 0;
    long ended = 0;
    void OnTestStart(const testing::TestInfo&) override {
        alive = tal_heap_alive();
        ended = programs_ended();
    }
    void OnTestEnd(const testing::TestInfo& test) override {
        EXPECT_EQ(tal_heap_alive() - alive, 0) << "values made in this test and never freed";
        EXPECT_TRUE(may_start_programs(test) || programs_ended() == ended)
            << "a program was started: include process.h, so that --quick leaves this file out";
    }
};

void leave_out_what_starts_programs() {
    std::string filter = testing::GTEST_FLAG(filter);
    filter += filter.find('-') == filter.npos ? "-" : ":";
    const testing::UnitTest& all = *testing::UnitTest::GetInstance();
    for (int s = 0; s < all.total_test_suite_count(); ++s) {
        const testing::TestSuite& suite = *all.GetTestSuite(s);
        for (int t = 0; t < suite.total_test_count(); ++t) {
            const testing::TestInfo& test = *suite.GetTestInfo(t);
            if (may_start_programs(test)) filter += std::string(suite.name()) + "." + test.name() + ":";
        }
    }
    testing::GTEST_FLAG(filter) = filter;
}

} // namespace

int main(int count, char** arguments) {
    testing::InitGoogleTest(&count, arguments);
    testing::UnitTest::GetInstance()->listeners().Append(new test_rules);
    if (count > 1 && strcmp(arguments[1], "--quick") == 0) leave_out_what_starts_programs();
    return RUN_ALL_TESTS();
}
