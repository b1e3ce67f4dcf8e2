/*
 * Puts the heap under load and checks that it neither mixes up blocks nor loses count of them.
 * Threads stamp blocks with a mark and look for it again later, while other tests follow vectors,
 * lists and raw memory through growth, cutting, copying and death. The limit on the pool and the
 * resident memory belong to the whole process, so the tests that use them collect first to start
 * from a steady figure, and set the limit back to 0 when they are done.
 */
#include "mem/heap.h"

#include <gtest/gtest.h>

#include <optional>
#include <random>
#include <thread>

#include "mem/limits.h"
#include "vec/dict.h"
#include "vec/str.h"
#include "vec/vec.h"

#if defined(__has_feature)
#if __has_feature(thread_sanitizer)
#define TAL_UNDER_TSAN 1
#endif
#endif

namespace {

// A block filled with what it must still hold when it is freed.
struct filled {
    tal_t* v = nullptr;
    // Kept outside the block, so that a length overwritten in the header is noticed.
    uint64_t bytes = 0;

    // The mark goes into the header as well as the items, so damage to either one shows in
    // intact(). A failed ASSERT leaves only this function, not the test that called it.
    void make(uint64_t n, uint8_t mark) {
        v = tal_alloc(n);
        ASSERT_TRUE(v);
        ASSERT_EQ(v->rc, 1);
        ASSERT_EQ(v->len, 0);
        ASSERT_GE(tal_block_bytes(v), n);
        v->type = TAL_U8;
        v->spare = mark;
        fill(n);
    }
    void fill(uint64_t n) {
        v->len = int64_t(n);
        bytes = n;
        // Both ends and a byte in each page: blocks that overlap show.
        for (uint64_t i = 0; i < n; i += 4096) tal_data<uint8_t>(v)[i] = v->spare;
        // The loop stops at the last multiple of 4096: of 5000 bytes it marks 0 and 4096, and this
        // marks 4999.
        if (n) tal_data<uint8_t>(v)[n - 1] = v->spare;
    }
    // Compares with the size and mark of the last fill(), so it must run before a grown block is
    // filled again. An empty block has only its length to compare.
    bool intact() const {
        if (v->len != int64_t(bytes)) return false;
        for (uint64_t i = 0; i < bytes; i += 4096) {
            if (tal_data<uint8_t>(v)[i] != v->spare) return false;
        }
        // Without the test for 0, bytes - 1 would wrap around to a huge index.
        return !bytes || tal_data<uint8_t>(v)[bytes - 1] == v->spare;
    }
};

// Sizes of every kind of block, small ones more often.
uint64_t any_size(std::mt19937& random) {
    // The order is drawn first and then a size below that power of two: order 3 gives 0 to 7,
    // order 19 up to 512 KiB. One draw in 500 takes an order of 20 to 26, so up to 64 MiB. Size 0
    // occurs too.
    int order = int(random() % 20);
    if (random() % 500 == 0) order = 20 + int(random() % 7);
    return random() % (uint64_t{1} << order);
}

TEST(heap, blocks_of_any_size_on_any_thread_stay_apart) {
    constexpr int threads = 4, steps = 20'000, slots = 400;
    // Every slot is shared: what one thread made another frees.
    struct slot {
        // Held from the look at the block to its replacement, so one thread never checks a block
        // that another is filling or freeing.
        std::mutex lock;
        filled block;
    };
    // Made at its full size, since a mutex cannot be moved and the vector could not grow.
    std::vector<slot> all(slots);
    std::atomic<int> damaged = 0;
    std::vector<std::thread> running;
    for (int t = 0; t < threads; ++t) {
        running.emplace_back([&, t] {
            std::mt19937 random(unsigned(t + 1));
            for (int step = 0; step < steps; ++step) {
                slot& s = all[random() % slots];
                std::lock_guard hold(s.lock);
                if (s.block.v) {
                    // Checked before the block is freed, as its bytes may belong to another one
                    // right after.
                    damaged += !s.block.intact();
                    tal_free(s.block.v);
                    // Null marks the slot as empty; the next visitor would free the block again
                    // without it.
                    s.block.v = nullptr;
                } else {
                    s.block.make(any_size(random), uint8_t(random()));
                }
                // Each thread collects four times, at steps 0, 5000, 10000 and 15000, while the
                // others go on making and freeing blocks.
                if (step % 5000 == 0) tal_heap_gc();
            }
        });
    }
    for (auto& thread : running) thread.join();
    // The threads are joined, so the slots need no locks any more.
    for (auto& s : all) {
        if (!s.block.v) continue;
        damaged += !s.block.intact();
        tal_free(s.block.v); // its maker has ended
    }
    EXPECT_EQ(damaged, 0);
}

// The addresses that one leaves may be another one's at once.
#if !defined(TAL_BLOCKS_FROM_MALLOC) // else there are no mappings of ours
TEST(heap, large_values_grow_on_several_threads) {
    std::vector<std::thread> running;
    for (int t = 0; t < 4; ++t)
        running.emplace_back([] {
            for (int i = 0; i < 500; ++i) {
                ref v = tal_vec_new(TAL_U8, int64_t{40} << 20);
                // Each growth doubles the value, from 40 MiB up to 320. Nothing is written to the
                // items: what counts is that no growth fails while other threads take and leave
                // addresses.
                for (int megabytes : {80, 160, 320}) v = tal_vec_reserve(std::move(v), int64_t{megabytes} << 20);
                ASSERT_FALSE(v.failed());
            }
        });
    for (auto& thread : running) thread.join();
}
#endif

// Pages of what died go to what is made and what grows next.
TEST(heap, large_values_keep_what_is_theirs) {
#ifdef TAL_UNDER_TSAN
    constexpr int steps = 30; // it looks at every page that moves
#else
    constexpr int steps = 400;
#endif
    std::atomic<int> damaged = 0;
    std::vector<std::thread> running;
    for (int t = 0; t < 4; ++t)
        running.emplace_back([&damaged, t] {
            std::mt19937 random(unsigned(t + 1));
            // Not shared, so no locks are needed here; threads meet only inside the heap.
            filled own[3];
            for (int step = 0; step < steps; ++step) {
                filled& it = own[random() % std::size(own)];
                // From 20 MiB to just below 80.
                const uint64_t bytes = (20 << 20) + random() % (60 << 20);
                if (it.v) damaged += !it.intact();
                // Only a larger size can grow the value, and then half the time; otherwise it is
                // replaced, so that freed pages keep coming back for others to use.
                if (it.v && bytes > it.bytes && random() % 2) {
                    it.v = tal_scratch_realloc(it.v, bytes);
                    ASSERT_TRUE(it.v);
                    // Length and marks are still those from before the move, so this shows whether
                    // the old items came along.
                    damaged += !it.intact();
                    tal_data<uint8_t>(it.v)[tal_block_bytes(it.v) - 1] = 0; // it may fill all of its room
                    // Comes after the write to the last byte of the room, which would wipe out the
                    // last mark if the room were exactly as large as asked.
                    it.fill(bytes);
                } else {
                    tal_free(std::exchange(it.v, nullptr));
                    // One time in four the entry stays empty, and a later step starts there with a
                    // new block.
                    if (random() % 4) it.make(bytes, uint8_t(random()));
                }
            }
            for (filled& it : own) tal_free(it.v);
        });
    for (auto& thread : running) thread.join();
    EXPECT_EQ(damaged, 0);
}

TEST(heap, resizing_keeps_the_items) {
    // The second round makes another vector after each growth, which may take the room that v
    // would grow into.
    for (bool keep_neighbour : {false, true}) {
        ref v = tal_vec_new(TAL_I64, 1), neighbour;
        for (int64_t n = 1; n <= int64_t{1} << 23; n *= 2) {
            v = tal_vec_reserve(std::move(v), n);
            ASSERT_FALSE(v.failed());
            // Only the new items are written: at n = 8 these are 4 to 7, and 0 to 3 must have
            // survived the earlier moves. The last size is 2^23 items, or 64 MiB.
            for (int64_t i = v->len; i < n; ++i) tal_data<int64_t>(v)[i] = i;
            v->len = n;
            if (keep_neighbour) neighbour = tal_vec_new(TAL_I64, n);
        }
        // Counted first, so that a damaged vector gives one message and not millions.
        int64_t wrong = 0;
        for (int64_t i = 0; i < v->len; ++i) wrong += tal_data<int64_t>(v)[i] != i;
        EXPECT_EQ(wrong, 0);
    }
}

// The header moves up behind items that go, at any size, and neighbours don't notice.
TEST(heap, what_loses_its_first_items_keeps_the_others) {
    std::mt19937 random(1);
    for (int64_t most : {5, 300, 20'000, 3'000'000, 12'000'000}) {
        for (int step = 0; step < 50; ++step) {
            ref v = tal_vec_new(TAL_I64, 1 + int64_t(random()) % most), neighbour;
            int64_t first = 0, last = 0; // the items are the numbers between them
            for (int turn = 0; turn < 30 && last < 2 * most; ++turn) {
                // For most = 5 this adds 0 to 2 items, so turns that add nothing are tried as
                // well.
                const int64_t more = int64_t(random()) % (most / 4 + 2);
                v = tal_vec_reserve(std::move(v), v->len + more);
                ASSERT_FALSE(v.failed());
                ASSERT_GE(tal_vec_capacity(v), v->len + more);
                for (int64_t i = 0; i < more; ++i) tal_data<int64_t>(v)[v->len++] = last++;
                neighbour = tal_vec_of_len(TAL_I64, v->len);
                // Items of v that were overlapped by the neighbour would read -1, a number that v
                // never holds.
                std::ranges::fill(items<int64_t>(neighbour), -1);
                // Can be the whole length, which leaves an empty vector to grow again in the next
                // turn.
                const int64_t gone = int64_t(random()) % (v->len + 1);
                // The cut works on the bare pointer, so v gives it up first and takes own over
                // afterwards.
                tal_t* own = v.detach();
                tal_vec_cut_front(own, gone);
                v = ref(own);
                first += gone;
                // With the numbers 0 to 9 in v and 4 of them cut, first is 4 and last is 10: six
                // items stay, from 4 to 9.
                ASSERT_EQ(v->len, last - first);
                ASSERT_TRUE(v->len == 0 ||
                            (tal_data<int64_t>(v)[0] == first && tal_data<int64_t>(v)[v->len - 1] == last - 1));
            }
            // The two largest sizes get four rounds instead of 50, to save time.
            if (most > 100'000 && step == 3) break;
        }
    }
}

TEST(heap, a_deep_list_is_freed_without_a_deep_stack) {
    ref nested = tal_list_new(0);
    // Each turn wraps the list in another one, a million levels deep. Freeing by plain recursion
    // would need a stack frame for every level.
    for (int i = 0; i < 1'000'000; ++i) nested = tal_list_of(std::move(nested));
    ASSERT_FALSE(nested.failed());
    std::thread([&] { nested = ref(); }).join(); // a worker's stack is smaller still
}

// A copy has a header of its own but shares the values inside, so the count of living values rises
// by one, however much the original owns.
TEST(heap, what_a_value_owns_dies_and_is_shared_with_it) {
    auto strings = [] {
        ref v = tal_vec_new(TAL_STR, 2);
        return tal_str_vec_append(std::move(v), "a text above twelve bytes");
    };
    auto dict = [&] {
        ref keys = tal_vec_new(TAL_SYM, 0), values = tal_list_of(tal_i64(1), strings());
        for (int64_t id : {1, 2}) keys = tal_vec_append(std::move(keys), &id);
        return tal_dict_new(std::move(keys), std::move(values));
    };
    // The last example is a slice of this vector, one item long.
    ref window = tal_vec_from_raw(TAL_I64, "0123456789abcdef", 2);
    ref each[] = {tal_list_of(tal_i64(1), tal_guid("0123456789abcdef"), strings()),
                  strings(),
                  dict(),
                  tal_str("longer than the header"),
                  tal_error("type", "with a text"),
                  tal_vec_slice(window, 1, 1)};
    for (ref& v : each) {
        ASSERT_TRUE(v);
        int64_t alive = tal_heap_alive();
        {
            // A window moves like a vector: what comes is one.
            ref moved(tal_scratch_realloc(tal_alloc_copy(v), 5000));
            // The resize used up the copy it was given, so one value is left and not two.
            EXPECT_EQ(tal_heap_alive(), alive + 1) << tal_type_name(v->type);
        }
        {
            ref copy(tal_alloc_copy(v));
            ASSERT_TRUE(copy);
            EXPECT_EQ(copy->rc, 1);
            EXPECT_EQ(copy->type, v->type);
            EXPECT_EQ(tal_heap_alive(), alive + 1) << tal_type_name(v->type);
        }
        // The shared values still belong to v, so the count is back to exactly what it was.
        EXPECT_EQ(tal_heap_alive(), alive) << tal_type_name(v->type);
    }
}

TEST(heap, raw_memory_grows_and_keeps_its_bytes) {
    auto* p = static_cast<uint8_t*>(tal_calloc_raw(40'000'000));
    ASSERT_TRUE(p);
    EXPECT_EQ(std::count(p, p + 40'000'000, 0), 40'000'000);
    // Anything but 0, so that reused pages can be told from new ones below.
    memset(p, 7, 40'000'000);
    p = static_cast<uint8_t*>(tal_realloc_raw(p, 90'000'000));
    ASSERT_TRUE(p);
    EXPECT_EQ(std::count(p, p + 40'000'000, 7), 40'000'000);
    tal_free_raw(p);
    // The same size again: pages that held something are not taken for new ones.
    p = static_cast<uint8_t*>(tal_calloc_raw(90'000'000));
    EXPECT_EQ(std::count(p, p + 90'000'000, 0), 90'000'000);
    tal_free_raw(p);
}

TEST(heap, too_much_is_refused_and_the_rest_stays_usable) {
    // Close to UINT64_MAX, adding room for a header would wrap around to a small size that could
    // be granted.
    for (uint64_t bytes :
         {UINT64_MAX, UINT64_MAX - 32, uint64_t{1} << 62, uint64_t{1} << 46, tal_physical_memory() * 8}) {
        EXPECT_EQ(tal_alloc(bytes), nullptr) << bytes;
    }
    ref kept = tal_vec_of_len(TAL_I64, 1000);
    // Free memory still counted in the pool would otherwise shift the limit set next.
    tal_heap_gc();
    tal_heap_set_limit(tal_heap_pool_bytes() + (100 << 20));
    std::vector<ref> all;
    // The bound ends the loop even if the limit is never enforced.
    while (all.size() < 1000) {
        ref v = tal_vec_new(TAL_U8, 3 << 20);
        if (v.failed()) break;
        all.push_back(std::move(v));
    }
    // 100 MiB hold at most 33 values of 3 MiB, and fewer where blocks are rounded up.
    EXPECT_GT(all.size(), 10u);
    EXPECT_LT(all.size(), 40u);
    tal_t* same = kept;
    EXPECT_TRUE(tal_vec_reserve(std::move(kept), 100'000'000).failed());
    // A refused growth leaves the vector with its owner, although it was passed with std::move.
    EXPECT_EQ(kept.get(), same);
    all.clear();
    EXPECT_FALSE(tal_vec_new(TAL_U8, 3 << 20).failed());
    tal_heap_set_limit(0);
}

#ifndef TAL_BLOCKS_FROM_MALLOC
TEST(heap, free_memory_is_collected_before_more_is_refused) {
    constexpr int64_t mib = 1 << 20;
    tal_heap_gc();
    tal_heap_set_limit(tal_heap_pool_bytes() + 40 * mib);
    {
        std::vector<ref> all;
        // About 30 of the 40 MiB, which go back to the heap as free blocks at the end of this
        // scope.
        for (int i = 0; i < 30; ++i) all.push_back(tal_vec_new(TAL_U8, mib - 64));
        EXPECT_FALSE(all.back().failed());
    }
    // 30 MiB of free blocks and these 35 together exceed the limit, so this succeeds only if the
    // free ones are given up first.
    EXPECT_FALSE(tal_vec_new(TAL_U8, 35 * mib).failed()); // a mapping of its own, no part of the free blocks
    tal_heap_set_limit(0);
}
#endif

#if !defined(TAL_BLOCKS_FROM_MALLOC) && !defined(TAL_UNDER_TSAN) // which count their own memory

int64_t resident_bytes() {
    FILE* file = fopen("/proc/self/statm", "r");
    long pages = 0, resident = 0;
    // The second number in statm is the resident size in pages; the first is read only to get past
    // it.
    EXPECT_EQ(fscanf(file, "%ld %ld", &pages, &resident), 2);
    fclose(file);
    return int64_t(resident) * 4096;
}

TEST(heap, a_collection_gives_memory_back) {
    constexpr int64_t mib = 1 << 20;
    tal_heap_gc();
    int64_t before = resident_bytes(), held = int64_t(tal_heap_pool_bytes());
    for (int64_t each : {int64_t{900}, 7 * mib, 65 * mib}) {
        std::vector<ref> all;
        // Passes 200 MiB by up to one value: 7 MiB each make 203, 65 MiB each make 260, hence the
        // wide upper bound below.
        for (int64_t bytes = 0; bytes < 200 * mib; bytes += each) {
            all.push_back(tal_vec_of_len(TAL_U8, each));
            // Pages count as resident only once they are written.
            memset(tal_raw_data(all.back()), 1, size_t(each));
        }
        EXPECT_GT(resident_bytes(), before + 190 * mib);
        EXPECT_LT(resident_bytes(), before + 300 * mib); // what a block has above its need is not touched
        all.clear();
        tal_heap_gc();
        // Compared with the figures from before the first size, so leftovers cannot add up from
        // one size to the next.
        EXPECT_LT(resident_bytes(), before + 20 * mib);
        EXPECT_LT(int64_t(tal_heap_pool_bytes()), held + 8 * mib);
    }
}

TEST(heap, what_died_serves_values_of_any_size) {
    constexpr int64_t mib = 1 << 20;
    const auto written = [](ref v, int64_t bytes) {
        v = tal_vec_reserve(std::move(v), bytes);
        memset(tal_raw_data(v), 1, size_t(bytes));
        // The length tells the next growth how many items to carry over.
        v->len = bytes;
        return v;
    };
    tal_heap_gc();
    // In an optional, so that both values die at reset() and not at the end of the test.
    std::optional<std::pair<ref, ref>> first{
        {written(tal_vec_new(TAL_U8, 0), 90 * mib), written(tal_vec_new(TAL_U8, 0), 70 * mib)}};
    first.reset();
    // No collection before this: the test wants the pages of the dead values still at hand.
    const int64_t before = resident_bytes();
    ref a = written(tal_vec_new(TAL_U8, 0), 25 * mib), b = written(tal_vec_new(TAL_U8, 0), 50 * mib),
        c = written(tal_vec_new(TAL_U8, 0), 20 * mib);
    // Now 80, 50 and 20 MiB are in use, 150 in all, which fit into the 160 that died.
    a = written(std::move(a), 80 * mib);
    EXPECT_LT(resident_bytes(), before + 8 * mib);
}

TEST(heap, statistics_follow_the_values) {
    tal_mem_stats_t before, with, after;
    tal_mem_stats(&before);
    {
        ref small = tal_vec_new(TAL_U8, 1000), large = tal_vec_new(TAL_U8, 50 << 20);
        tal_mem_stats(&with);
    }
    tal_mem_stats(&after);
    // The small vector takes a block of 2048 bytes, the large one its 50 MiB and a page of 4096.
    EXPECT_EQ(with.bytes_in_use - before.bytes_in_use, 2048 + (50 << 20) + 4096);
    EXPECT_EQ(with.direct_count - before.direct_count, 1);
    EXPECT_EQ(with.allocs - before.allocs, 2);
    EXPECT_EQ(after.frees - before.frees, 2);
    EXPECT_EQ(after.bytes_in_use, before.bytes_in_use);
    // Not an equality, since earlier tests may have reached a higher peak.
    EXPECT_GE(after.peak_bytes, with.bytes_in_use);
}

#endif

} // namespace
