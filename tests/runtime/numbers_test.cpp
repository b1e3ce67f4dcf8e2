/*
 * Checks the reading and writing of numbers as text. Readers return how many bytes they used, with
 * 0 for a refusal, and may stop before the end. Writers return the end of what they wrote and
 * leave the terminating zero to the caller. Beside tables of edge cases, random numbers are
 * compared with strtod, printf and to_chars. The generators have fixed seeds, so a failure can be
 * repeated.
 */
#include "runtime/numbers.h"

#include <gtest/gtest.h>

#include <bit>
#include <charconv>
#include <cmath>
#include <random>
#include <string>

namespace {

TEST(num, integers) {
    struct {
        const char* text;
        size_t read;
        int64_t value;
    } cases[] = {{"-0012", 5, -12},
                 {"123abc", 3, 123},
                 {"+", 0, 0},
                 {"", 0, 0},
                 {"x", 0, 0},
                 {"12345678", 8, 12345678},
                 {"1234567890123456", 16, 1234567890123456},
                 {"00000000000000000000000000000000042", 35, 42},
                 {"9223372036854775807", 19, INT64_MAX},
                 {"-9223372036854775808", 20, INT64_MIN},
                 {"9223372036854775808", 0, 0},
                 {"99999999999999999999", 0, 0},
                 {"1234567a", 7, 1234567}};
    // A number that is too large is refused whole, not read up to the digit that overflows:
    // 9223372036854775808 uses 0 bytes. Leading zeros do not count towards the limit, so 35
    // characters can still give 42.
    for (auto [text, read, value] : cases) {
        int64_t got = 0;
        EXPECT_EQ(tal_parse_i64(text, strlen(text), &got), read) << text;
        EXPECT_EQ(got, value) << text;
    }
}

TEST(num, floats_are_rounded_correctly) {
    struct {
        const char* text;
        size_t read;
        double value;
    } cases[] = {{"1.5", 3, 1.5},
                 {"-inf", 4, -INFINITY},
                 {"0W ", 2, INFINITY},
                 {"1e400", 5, INFINITY},
                 {"-1e-400", 7, 0},
                 {"0.000000000000000000000000000000000000000000001e60", 50, 1e15},
                 {".5x", 2, 0.5},
                 {"5.", 2, 5},
                 {"1e", 1, 1},
                 {"2e+3", 4, 2000},
                 {".", 0, 0},
                 {"-", 0, 0},
                 {"e5", 0, 0},
                 {"4.9e-324", 8, 5e-324},
                 {"1e99999999999", 13, INFINITY}};
    // An exponent without digits is left unread, so "1e" uses one byte. Overflow is no refusal:
    // "1e400" is read to its end and gives infinity. The long fraction is 1e-45, which its
    // exponent of 60 brings to 1e15.
    for (auto [text, read, value] : cases) {
        double got = 0;
        EXPECT_EQ(tal_parse_f64(text, strlen(text), &got), read) << text;
        EXPECT_EQ(got, value) << text;
    }
    double nan = 0;
    EXPECT_EQ(tal_parse_f64("NaN", 3, &nan), 3u);
    // NaN differs from itself, so it cannot stand in the table.
    EXPECT_TRUE(std::isnan(nan));

    std::mt19937_64 random(1);
    for (int i = 0; i < 100'000; ++i) {
        uint64_t bits = random();
        double x;
        memcpy(&x, &bits, 8);
        // Even rounds take any bit pattern, which covers the whole range of exponents. Odd ones
        // are scaled integers of more ordinary size.
        if (i % 2) x = double(int64_t(bits)) * 1e-12;
        if (!std::isfinite(x)) continue;
        char text[64];
        // The precision goes from 1 to 17 digits, and 17 are enough to tell any two doubles apart.
        int n = snprintf(text, sizeof text, "%.*g", 1 + i % 17, x);
        double got = 0;
        ASSERT_EQ(tal_parse_f64(text, size_t(n), &got), size_t(n)) << text;
        ASSERT_EQ(got, strtod(text, nullptr)) << text;
    }
}

TEST(num, floats_are_written_as_printf_does) {
    std::mt19937_64 random(2);
    for (int i = 0; i < 100'000; ++i) {
        const int digits = 1 + i % 17, power = int(random() % 40) - 20;
        // The random shift varies the size of the integer; without it nearly all would have about
        // 19 digits.
        double x = double(int64_t(random()) >> (random() % 60)) * std::pow(10, power);
        // A half lies exactly between two shorter texts, so these show whether ties are rounded as
        // printf rounds them.
        if (i % 3 == 0) x = std::round(x) + 0.5; // ties
        if (x == 0) continue;
        char expected[64], got[64];
        snprintf(expected, sizeof expected, "%.*g", digits, x);
        *tal_write_f64(got, x, digits) = 0;
        ASSERT_STREQ(got, expected) << digits;
    }
}

TEST(num, the_shortest_text_reads_back) {
    const struct {
        double value;
        const char* text;
    } cases[] = {{2, "2.0"},
                 {-0.0, "-0.0"},
                 {1234567.89, "1234567.89"},
                 {0.1, "0.1"},
                 {1e15, "1e+15"},
                 {1e-5, "1e-05"},
                 {0.00012, "0.00012"},
                 {5e-324, "5e-324"},
                 {-1e100, "-1e+100"},
                 {0.1 + 0.2, "0.30000000000000004"},
                 {123456789012345.5, "123456789012345.5"}};
    char text[64], least[64];
    for (const auto& c : cases) {
        *tal_write_shortest(text, c.value) = 0;
        EXPECT_STREQ(text, c.text);
    }
    // Leaves only the significant digits, so that different notations can be compared: "0.00012"
    // and "1.2e-04" both give "12". If nothing but zeros was there, the text is empty, the search
    // finds nothing, and adding 1 to its result wraps to 0.
    const auto digits = [](const char* s) {
        std::string all;
        for (; *s && *s != 'e'; ++s)
            if (*s >= '0' && *s <= '9') all += *s;
        all.erase(0, all.find_first_not_of('0'));
        return all.erase(all.find_last_not_of('0') + 1);
    };
    // Two demands: as many digits as the shortest text of to_chars, and the same number when read
    // back. For a float the result of strtod is narrowed first, since its short text names a
    // different double.
    const auto check = [&](auto x) {
        *tal_write_shortest(text, x) = 0;
        *std::to_chars(least, least + sizeof least, x, std::chars_format::scientific).ptr = 0;
        EXPECT_EQ(digits(text), digits(least)) << text;
        EXPECT_EQ(decltype(x)(std::strtod(text, nullptr)), x) << text;
    };
    std::mt19937_64 random(3);
    for (int i = 0; i < 100'000; ++i) {
        const double x = std::bit_cast<double>(random());
        if (std::isfinite(x)) check(x);
        // Random bits seldom make a number with a short decimal text, so these are built as an
        // integer divided by a power of ten.
        check(std::round(double(int64_t(random()) >> (random() % 60)) * 1e3) / std::pow(10, random() % 12));
        if (const float y = std::bit_cast<float>(uint32_t(random())); std::isfinite(y)) check(y);
    }
}

TEST(num, hexadecimal) {
    uint64_t value = 7;
    EXPECT_EQ(tal_parse_u64_hex("g", 1, &value), 0u);
    // A refusal leaves the output as it was.
    EXPECT_EQ(value, 7u);
    EXPECT_EQ(tal_parse_u64_hex("ffFF:", 5, &value), 4u);
    EXPECT_EQ(value, 65535u);
    // Sixteen digits fill 64 bits, so the seventeenth character stays unread.
    EXPECT_EQ(tal_parse_u64_hex("0123456789abcdef0", 17, &value), 16u);
    EXPECT_EQ(value, 0x0123456789abcdefu);
}

} // namespace
