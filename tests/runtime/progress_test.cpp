// Reports of a long operation: none before their time, the last one complete.
#include "runtime/progress.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "patience.h"

namespace {

struct seen {
    std::string operation, phase;
    uint64_t done;
    bool final;
};

TEST(progress, is_told_of_long_operations_only) {
    std::vector<seen> reports;
    const auto listen = [](const progress_report& r, void* user) {
        static_cast<std::vector<seen>*>(user)->push_back({r.operation, r.phase, r.done, r.final});
    };
    constexpr int64_t hour = 3'600'000;
    tal_progress_set_callback(listen, &reports, hour, hour);
    tal_progress_update("GROUP", "scan", 1, 10);
    tal_progress_end();
    EXPECT_TRUE(reports.empty());

    tal_progress_set_callback(listen, &reports, 1, hour);
    ASSERT_TRUE(becomes([&] { return tal_progress_update("GROUP", "scan", 3, 10), !reports.empty(); }));
    tal_progress_update(nullptr, nullptr, 5, 10); // too early for another one
    tal_progress_end();
    tal_progress_end();
    ASSERT_EQ(reports.size(), 2u);
    EXPECT_EQ(reports[0].operation + reports[0].phase, "GROUPscan");
    EXPECT_FALSE(reports[0].final);
    EXPECT_EQ(reports[1].done, 10u);
    EXPECT_TRUE(reports[1].final);

    reports.clear();
    tal_progress_update("SORT", "keys", 0, 0);
    ASSERT_TRUE(becomes([&] { return tal_progress_update(nullptr, "", 0, 0), !reports.empty(); }));
    EXPECT_EQ(reports[0].operation + reports[0].phase, "SORT");
    tal_progress_end();
    tal_progress_set_callback(nullptr, nullptr, 2000, 100);
    tal_progress_update("SORT", "keys", 0, 0);
    tal_progress_end();
    EXPECT_EQ(reports.size(), 2u);
}

} // namespace
