/*
 * Checks the pool that divides a range of items among threads, the caller included. Most tests run
 * with 0, 1, 4 and 13 workers, so each promise must also hold when the caller works alone. A
 * dispatch returns true if all of it ran and false if a cancel or an interrupt stopped it; an
 * exception in a task reaches the caller. The last tests are about memory that workers allocated
 * and about the limits on their number.
 */
#include "runtime/pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <mutex>
#include <thread>
#include <vector>

#include "patience.h"
#include "runtime/interrupt.h"
#include "vec/vec.h"

namespace {

struct pool : testing::TestWithParam<int> {
    void SetUp() override { ASSERT_EQ(tal_pool_init(uint32_t(GetParam())), TAL_OK); }
    void TearDown() override { tal_pool_destroy(); }
};
INSTANTIATE_TEST_SUITE_P(workers, pool, testing::Values(0, 1, 4, 13));

TEST_P(pool, every_item_runs_once) {
    // -1 and 0 must succeed without running anything, and the others lie around and above the size
    // of a task.
    for (int64_t n : {int64_t{-1}, int64_t{0}, int64_t{1}, int64_t{8192}, int64_t{20'000}, int64_t{3'000'000}}) {
        std::vector<std::atomic<uint8_t>> seen(size_t(std::max<int64_t>(n, 0)));
        EXPECT_TRUE(parallel_range(n, [&](uint32_t worker, int64_t start, int64_t end) {
            EXPECT_LT(worker, tal_pool_threads());
            EXPECT_EQ(start % tal_task_items, 0);
            EXPECT_LE(end - start, tal_task_items);
            // Counting instead of marking also finds repeats: an item that ran twice stands at 2
            // and is missing from the count of ones.
            for (int64_t i = start; i < end; ++i) ++seen[size_t(i)];
        }));
        EXPECT_EQ(std::count(seen.begin(), seen.end(), 1), std::max<int64_t>(n, 0));
    }
    std::atomic<int64_t> sum = 0; // more single items than any ring would hold
    EXPECT_TRUE(parallel_each(100'000, [&](uint32_t, int64_t i) { sum += i; }));
    EXPECT_EQ(sum, int64_t{100'000} * 99'999 / 2);
}

TEST_P(pool, quick_dispatches_in_a_row_lose_nothing) {
    int64_t wrong = 0;
    // Each dispatch has 1 to 9 items and starts right after the last, when workers may still be
    // leaving the one before.
    for (int round = 0; round < 3000; ++round) {
        std::atomic<int> ran = 0;
        const bool all = parallel_each(1 + round % 9, [&](uint32_t, int64_t) { ++ran; });
        wrong += !all || ran != 1 + round % 9;
        if (round % 1000 == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1)); // workers fall asleep
    }
    EXPECT_EQ(wrong, 0);
}

TEST_P(pool, a_cancel_ends_the_dispatch_and_no_later_one) {
    std::atomic<int64_t> ran = 0;
    EXPECT_FALSE(parallel_each(100'000, [&](uint32_t, int64_t) {
        if (++ran == 10) tal_cancel();
    }));
    EXPECT_LT(ran, 100'000);
    // Nothing runs at this moment, so this cancel must have no effect on the dispatch that
    // follows.
    tal_cancel();
    ran = 0;
    EXPECT_TRUE(parallel_each(1000, [&](uint32_t, int64_t) { ++ran; }));
    EXPECT_EQ(ran, 1000);
}

TEST_P(pool, while_there_is_an_interrupt_nothing_starts_but_what_must_finish) {
    // Unlike a cancel, an interrupt stays until it is cleared, so it refuses a dispatch that
    // starts later.
    tal_interrupt();
    std::atomic<int64_t> ran = 0;
    EXPECT_FALSE(parallel_range(20'000, [&](uint32_t, int64_t, int64_t) { ++ran; }));
    EXPECT_EQ(ran, 0);
    // tal_pool_finish runs in spite of the interrupt. Each task adds the length of its piece, so
    // the sum is 20'000 however the range was divided.
    tal_pool_finish([](void* sum, uint32_t, int64_t start,
                       int64_t end) { *static_cast<std::atomic<int64_t>*>(sum) += end - start; },
                    &ran, 20'000, tal_task_items);
    EXPECT_EQ(ran, 20'000);
    tal_interrupt_clear();
    EXPECT_TRUE(parallel_each(1, [](uint32_t, int64_t) {}));
}

TEST_P(pool, a_dispatch_within_a_task_runs_there) {
    std::atomic<int64_t> sum = 0;
    EXPECT_TRUE(parallel_each(20, [&](uint32_t, int64_t) {
        auto thread = std::this_thread::get_id();
        // The inner dispatch stays on the thread of its task instead of waiting for others. The
        // numbers 0 to 19 add up to 190, once for each of the 20 tasks.
        EXPECT_TRUE(parallel_each(20, [&](uint32_t, int64_t i) {
            EXPECT_EQ(std::this_thread::get_id(), thread);
            sum += i;
        }));
    }));
    EXPECT_EQ(sum, 20 * 190);
}

TEST_P(pool, no_memory_in_a_task_is_thrown_to_the_caller) {
    EXPECT_THROW((void)parallel_each(100,
                                     [](uint32_t, int64_t i) {
                                         if (i == 50) throw std::bad_alloc();
                                     }),
                 std::bad_alloc);
    // The pool must still work after the exception.
    EXPECT_TRUE(parallel_each(100, [](uint32_t, int64_t) {}));
}

TEST_P(pool, values_of_workers_outlive_the_pool) {
    std::vector<ref> made(2000);
    ref shared = tal_i64(7);
    EXPECT_TRUE(parallel_each(int64_t(made.size()), [&](uint32_t, int64_t i) {
        made[size_t(i)] = tal_list_of(tal_i64(i), share(shared), tal_vec_of_len(TAL_I64, i));
    }));
    // The lists must stay readable after the threads that made them are gone. TearDown destroys
    // the pool once more, which has to be harmless.
    tal_pool_destroy();
    // 2000 lists and the test's own reference. Threads raise this count at the same time, and none
    // of their steps may be lost.
    EXPECT_EQ(shared->rc, 2001);
    for (size_t i = 0; i < made.size(); ++i) EXPECT_EQ(tal_list_get(made[i], 0)->i64, int64_t(i));
    made.clear();
    EXPECT_EQ(shared->rc, 1);
}

#ifndef TAL_BLOCKS_FROM_MALLOC
TEST_P(pool, a_collection_reaches_workers_that_sleep) {
    tal_heap_gc();
    auto before = int64_t(tal_heap_pool_bytes());
    constexpr int64_t each = 10 << 20;
    EXPECT_TRUE(parallel_each(30, [](uint32_t, int64_t) { ref garbage = tal_vec_of_len(TAL_U8, each); }));
    // The collection is part of the condition, so each check collects again. Of the 300 MiB that
    // the tasks allocated, at most one block of 10 MiB may remain.
    EXPECT_TRUE(becomes([&] { return tal_heap_gc(), int64_t(tal_heap_pool_bytes()) <= before + each; }));

    // Their values die here. The last ones, from all over their memory, lie in this thread's stacks.
    std::vector<ref> made(60'000);
    EXPECT_TRUE(parallel_each(int64_t(made.size()),
                              [&](uint32_t, int64_t i) { made[size_t(i)] = tal_vec_of_len(TAL_U8, 1000); }));
    std::this_thread::sleep_for(std::chrono::milliseconds(20)); // until they sleep
    for (size_t i = 0; i < made.size(); ++i) {
        // Keeps every 200th value, 300 in all, for the clear below.
        if (i % 200) made[i] = {};
    }
    made.clear();
    tal_heap_gc();
    EXPECT_TRUE(becomes([&] { return int64_t(tal_heap_pool_bytes()) <= before + each; }));
}
#endif

TEST(pool_size, limits) {
    EXPECT_EQ(tal_pool_init(1024), TAL_ERR_LIMIT);
    ASSERT_EQ(tal_pool_init(1023), TAL_OK);
    // Each of them can make values.
    std::atomic<int> failed = 0;
    EXPECT_TRUE(parallel_each(5000, [&](uint32_t, int64_t) { failed += tal_vec_new(TAL_I64, 100).failed(); }));
    EXPECT_EQ(failed, 0);
    // Fewer workers take part, but none are destroyed: three threads count with the caller, while
    // 1023 workers remain made. The numbers that tasks see must then stay below 3.
    tal_pool_use(2);
    EXPECT_EQ(tal_pool_threads(), 3u);
    EXPECT_EQ(tal_pool_made(), 1023u);
    EXPECT_TRUE(parallel_each(5000, [&](uint32_t worker, int64_t) { failed += worker > 2; }));
    EXPECT_EQ(failed, 0);
    tal_pool_destroy();
    // Without a pool only the caller is left.
    EXPECT_EQ(tal_pool_threads(), 1u);
}

} // namespace
