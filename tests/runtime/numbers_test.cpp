#include "runtime/numbers.h"

#include <gtest/gtest.h>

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
    for (auto [text, read, value] : cases) {
        double got = 0;
        EXPECT_EQ(tal_parse_f64(text, strlen(text), &got), read) << text;
        EXPECT_EQ(got, value) << text;
    }
    double nan = 0;
    EXPECT_EQ(tal_parse_f64("NaN", 3, &nan), 3u);
    EXPECT_TRUE(std::isnan(nan));

    std::mt19937_64 random(1);
    for (int i = 0; i < 100'000; ++i) {
        uint64_t bits = random();
        double x;
        memcpy(&x, &bits, 8);
        if (i % 2) x = double(int64_t(bits)) * 1e-12;
        if (!std::isfinite(x)) continue;
        char text[64];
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
        double x = double(int64_t(random()) >> (random() % 60)) * std::pow(10, power);
        if (i % 3 == 0) x = std::round(x) + 0.5; // ties
        if (x == 0) continue;
        char expected[64], got[64];
        snprintf(expected, sizeof expected, "%.*g", digits, x);
        *tal_write_f64(got, x, digits) = 0;
        ASSERT_STREQ(got, expected) << digits;
    }
}

TEST(num, hexadecimal) {
    uint64_t value = 7;
    EXPECT_EQ(tal_parse_u64_hex("g", 1, &value), 0u);
    EXPECT_EQ(value, 7u);
    EXPECT_EQ(tal_parse_u64_hex("ffFF:", 5, &value), 4u);
    EXPECT_EQ(value, 65535u);
    EXPECT_EQ(tal_parse_u64_hex("0123456789abcdef0", 17, &value), 16u);
    EXPECT_EQ(value, 0x0123456789abcdefu);
}

} // namespace
