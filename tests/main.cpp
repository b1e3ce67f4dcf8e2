// Runs the engine's tests. A test that leaves values alive has failed.
#include <gtest/gtest.h>

#include "mem/heap.h"

namespace {

struct leak_check : testing::EmptyTestEventListener {
    int64_t alive = 0;
    void OnTestStart(const testing::TestInfo&) override { alive = tal_heap_alive(); }
    void OnTestEnd(const testing::TestInfo&) override {
        EXPECT_EQ(tal_heap_alive() - alive, 0) << "values made in this test and never freed";
    }
};

} // namespace

int main(int count, char** arguments) {
    testing::InitGoogleTest(&count, arguments);
    testing::UnitTest::GetInstance()->listeners().Append(new leak_check);
    return RUN_ALL_TESTS();
}
