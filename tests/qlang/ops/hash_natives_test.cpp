// The hash functions against values that their authors publish.
#include <gtest/gtest.h>

#include "qlang/answer.h"
#include "qlang/ops/hash_natives.h"
#include "qlang/ops/rapidhash.h"
#include "qlang/session/startup.h"

// The usual check of a hash function: keys of every length below 256, each with a seed of its own,
// and the hash of all results.
TEST(hash, rapidhash_of_every_length) {
    char key[256], hashes[256 * 8];
    for (int i = 0; i < 256; ++i) {
        key[i] = char(i);
        const uint64_t hash = rapidhash({key, size_t(i)}, 256 - i);
        memcpy(hashes + 8 * i, &hash, 8);
    }
    EXPECT_EQ(uint32_t(rapidhash({hashes, sizeof hashes}, 0)), 0x1fdc65eeu);
}

TEST(hash, words) {
    ASSERT_TRUE(q_runtime_create(0, nullptr));
    q_hash_register();
    const std::pair<const char*, const char*> cases[] = {
        {"xxh32;0;\"\"", "46947589"},
        {"xxh64;0;\"\"", "-1205034819632174695"},
        {"xxh3_64;0;\"\"", "3244421341483603138"},
        {"xxh3_128;0;\"\"", "0x99aa06d3014798d86001c324468d497f"},
        {"murmur3_32;0;\"\"", "0"},
        {"murmur3_32;1;\"\"", "1364076727"},
        {"murmur3_x64_128;0;\"hello\"", "0x029bbd41b3a7d8cb191dae486a901e5b"},
        {"rapidhash;0;\"\"", "232177599295442350"},
        {"murmur3_32;-1;\"\"", "'domain"},
        {"xxh64;0f;\"\"", "'type"},
        {"xxh64;0;3", "'type"},
        {"md4;0;\"\"", "'domain"},
    };
    for (auto [arguments, expected] : cases) {
        EXPECT_EQ(answer(".hash.i.hash[`" + std::string(arguments) + "]"), expected) << arguments;
    }
    EXPECT_EQ(answer(".hash.i.hash[`xxh64;0;`a`bc]~{.hash.i.hash[`xxh64;0;x]}each(\"a\";\"bc\")"), "1b");
    EXPECT_EQ(
        answer("(value .hash.i.hash[`xxh3_128;0;`k`l!(\"a\";\"bc\")])~{.hash.i.hash[`xxh3_128;0;x]}each(\"a\";\"bc\")"),
        "1b");
    q_runtime_destroy();
}
