#include "runtime/random.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

// The generator written out with 64-bit words, as its definition has it.
struct by_hand {
    uint64_t high, low, increment;
    uint64_t next() {
        constexpr uint64_t m = 0xda942042e4dd58b5;
        uint64_t h = high, l = low | 1;
        h ^= h >> 32;
        h *= m;
        h ^= h >> 48;
        uint64_t carry = uint64_t((unsigned __int128)low * m >> 64);
        high = high * m + carry;
        low = low * m;
        high += low + increment < low;
        low += increment;
        return h * l;
    }
};

TEST(rand, a_seed_fixes_the_sequence) {
    for (uint64_t seed : {uint64_t{0}, uint64_t{42}, ~uint64_t{0}}) {
        by_hand peer{seed == ~uint64_t{0}, seed + 1, 1};
        EXPECT_EQ(tal_rand_seed(seed), peer.next());
        for (int i = 0; i < 1000; ++i) ASSERT_EQ(tal_rand_u64(), peer.next());
    }
}

TEST(rand, every_thread_draws_from_its_own_stream) {
    tal_rand_seed(5);
    uint64_t here = tal_rand_u64(), first = 0, second = 0;
    std::thread([&] { first = tal_rand_u64(); }).join();
    std::thread([&] { second = tal_rand_u64(); }).join();
    EXPECT_NE(first, here);
    EXPECT_NE(first, second);
}

TEST(rand, below_is_even_and_in_range) {
    EXPECT_EQ(tal_rand_below(0), 0u);
    EXPECT_EQ(tal_rand_below(1), 0u);
    int counts[3] = {};
    // A remainder of such a range would give the first third twice as often.
    uint64_t n = uint64_t{3} << 62;
    for (int i = 0; i < 30'000; ++i) ++counts[tal_rand_below(n) / (n / 3)];
    for (int count : counts) EXPECT_NEAR(count, 10'000, 500);
}

} // namespace
