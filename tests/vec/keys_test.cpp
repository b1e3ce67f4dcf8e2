/*
 * Takes key vectors through 9,000 random steps for each type and key pattern, adding at the end or
 * removing at some place, and repeats every step on a plain std::vector. A second handle keeps an
 * older state with its own plain copy. After each step both are searched for the same key, so a
 * write that reaches the older holder can be seen.
 */
#include "vec/keys.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

namespace {

// Keys that come and go are found where they stand, whatever table they have and whoever else holds them.
TEST(keys, agree_with_a_plain_list) {
    for (int8_t type : {TAL_I64, TAL_I32, TAL_SYM}) {
        for (unsigned counting : {100, 95, 0}) { // how many of a hundred new keys are one more than the last
            std::mt19937 random(counting + 1);
            const auto chance = [&random](unsigned percent) { return random() % 100 < percent; };
            ref keys = type == TAL_SYM ? tal_sym_vec_new(TAL_SYM_W16, 0) : tal_vec_new(type, 0), held;
            std::vector<int64_t> plain, then;
            int64_t next = 1;
            for (int step = 0; step < 9'000; ++step) {
                if (step % 700 == 0) held = keys.share(), then = plain;
                // The odds swing every 900 steps, 55 in 100 for growing and then 45, so the vector
                // both fills and drains.
                const bool grows = plain.empty() || chance(step / 900 % 2 ? 45 : 55);
                if (grows) {
                    next = chance(counting) ? next + 1 : next + 2 + int64_t(random() % 50);
                    keys = tal_keys_append(std::move(keys), next);
                    plain.push_back(next);
                } else {
                    // Of a hundred removals about 80 take the first key, 19 the last and 1 a
                    // random place.
                    const size_t n = plain.size(), at = chance(80) ? 0 : chance(95) ? n - 1 : random() % n;
                    keys = tal_cow(std::move(keys));
                    tal_t* own = keys.detach();
                    tal_keys_remove(own, int64_t(at));
                    keys = ref(own);
                    plain.erase(plain.begin() + int64_t(at));
                }
                ASSERT_FALSE(keys.failed());
                ASSERT_EQ(keys->len, int64_t(plain.size()));
                const auto place = [](const std::vector<int64_t>& all, int64_t key) {
                    const auto at = std::ranges::find(all, key);
                    return at == all.end() ? -1 : at - all.begin();
                };
                // Keys 4, 5, 6 with 6 added last give a search between 2 and 6, so misses below
                // the first key are tried too.
                const int64_t wanted = next - int64_t(random() % (plain.size() + 2));
                ASSERT_EQ(tal_keys_find(keys, wanted), place(plain, wanted)) << type << " " << counting << " " << step;
                ASSERT_EQ(tal_keys_find(held, wanted), place(then, wanted));
            }
        }
    }
}

} // namespace
