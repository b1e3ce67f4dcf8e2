// Damaged messages: whatever arrives, the answer is a value that can be used, or an error.
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <string>
#include <vector>

#include "qlang/io/wire/value_bytes.h"
#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"
#include "qlang/show/value_text.h"
#include "qlang/values/match.h"
#include "vec/vec.h"

namespace {

// Texts in q, evaluated and written as messages before they are damaged: atoms, vectors with
// attributes, dictionaries and tables, functions, and a table with a nested column. run counts
// them itself, so a line can be added freely.
const char* const seeds[] = {
    "(1b;0Ng;0x01;1h;1i;1;1e;1f;\"a\";`a;2020.01.01D;2020.01m;2020.01.01;1D;12:00;12:00:01;12:00:00.001)",
    "(01b;1 2h;1 2i;1 2;`s#1 2f;\"ab\";`u#`a`b`c;`g#1 1 2;`p#2 2 1;();(1;(2;`a)))",
    "(`a`b!1 2;`s#1 2!`a`b;([]a:1 2;s:`x`y;t:(\"ab\";1));([k:`a`b]v:1 2 ;w:3 4))",
    "(+;sum;::;{x+y};{x}[1];{x+y+z}[;2];+/;,\\:;('[neg;abs]);(/))",
    "([]s:`a`b`a`b;v:4#enlist 1 2 3)",
};

// Applies one to four random changes. The input must not be empty, and no step empties it: cutting
// keeps at least one byte, and erasing stops before the last.
std::vector<uint8_t> mutated(std::vector<uint8_t> bytes, std::mt19937& random) {
    const auto pick = [&](size_t n) { return n ? random() % n : 0; };
    for (size_t steps = 1 + pick(4); steps; --steps) {
        const size_t at = pick(bytes.size());
        switch (random() % 6) {
        case 0: bytes[at] = uint8_t(random()); break;
        // Adds or subtracts one. The sum is unsigned and wraps, but the cast to a byte makes it
        // right: 0 becomes 255.
        case 1: bytes[at] = uint8_t(bytes[at] + 1 - 2 * pick(2)); break;
        case 2:
            bytes[at] = uint8_t(
                std::vector<int>{0, 1, 2, 10, 11, 98, 99, 100, 101, 103, 104, 105, 106, 127, 128, 245, 255}[pick(17)]);
            break;
        case 3: bytes.resize(at + 1); break;
        case 4:
            bytes.erase(bytes.begin() + long(at), bytes.begin() + long(std::min(bytes.size() - 1, at + pick(8))));
            break;
        case 5: bytes.insert(bytes.begin() + long(at), 1 + pick(5), bytes[pick(bytes.size())]);
        }
    }
    return bytes;
}

struct wire_mutation : testing::Test {
    static void SetUpTestSuite() {
        ASSERT_TRUE(q_runtime_create(0, nullptr));
        run(2'000, 7); // what the first use of each word makes, and keeps
    }
    static void TearDownTestSuite() { q_runtime_destroy(); }

    // Returns how many damaged messages still gave a value. Each of those is written again, shown
    // and matched with itself, so that a malformed value would come to light when it is walked.
    static int run(int64_t times, unsigned seed) {
        std::mt19937 random(seed);
        std::vector<std::vector<uint8_t>> bodies;
        for (const char* text : seeds) {
            const ref value = q_eval_text(text), body = q_wire_write_obj(value);
            EXPECT_FALSE(body.failed()) << text;
            bodies.emplace_back(tal_data<uint8_t>(body), tal_data<uint8_t>(body) + body->len);
        }
        int values = 0;
        for (; times; --times) {
            // In a block of its own size, so that a sanitizer sees a look behind the end.
            const std::vector<uint8_t> body = mutated(bodies[random() % bodies.size()], random);
            const q_wire_decoded got = q_wire_read_obj(body, random() % 8 == 0);
            // An error is a value as well, so this holds for refused messages too; failed() tells
            // them apart.
            EXPECT_TRUE(got.value);
            EXPECT_LE(got.used, body.size());
            // The result is not looked at. The call is there to run the expansion over bytes that
            // were never compressed.
            const ref expanded = q_wire_uncompress_payload(body, false);
            if (got.value.failed()) continue;
            ++values;
            const ref again = q_wire_write_obj(got.value), text = q_fmt_display_charv(got.value, text_look::screen);
            EXPECT_TRUE(again && text);
            q_match_rec(got.value, got.value);
        }
        return values;
    }
};

// To look longer: MUTATIONS=10000000 build/asan/vorlen_tests --gtest_filter='wire_mutation*'
TEST_F(wire_mutation, damaged_messages_are_safe) {
    // Without the variables it makes 20'000 rounds from seed 1. More than 100 must yield a value,
    // or hardly anything behind the reader would have been tried; so MUTATIONS must be above 100
    // as well.
    const char *wanted = std::getenv("MUTATIONS"), *seed = std::getenv("SEED");
    EXPECT_GT(run(wanted ? std::atoll(wanted) : 20'000, seed ? unsigned(std::atoi(seed)) : 1), 100);
}

} // namespace
