// Longs by one divisor, rounded down, for loops in which a processor takes many at a time: it has no whole division for
// that, but one of floats, whose quotient is at most one away from the right one.
#pragma once

#include <bit>
#include <cstdint>

struct floor_by {
    int64_t by; // from 2 to most_divisor
    double inverse;

    static constexpr int64_t most_divisor = int64_t{1} << 61, most_quotient = int64_t{1} << 50;
    static constexpr int64_t any_item = int64_t{1} << 13; // from this divisor on no quotient is larger

    explicit constexpr floor_by(int64_t divisor) : by(divisor), inverse(1 / double(divisor)) {}

    int64_t operator()(int64_t x) const {
        constexpr double whole = 0x1.8p52; // with it a float has no room for digits behind the point
        const auto bits = [](double digits) { return std::bit_cast<uint64_t>(digits); };
        const auto near = int64_t(bits(double(x) * inverse + whole) - bits(whole));
        const int64_t left = rest(x, near);
        return near + (left >= by) - (left < 0);
    }
    int64_t rest(int64_t x, int64_t quotient) const { return int64_t(uint64_t(x) - uint64_t(quotient) * uint64_t(by)); }
    int64_t rest(int64_t x) const { return rest(x, (*this)(x)); }
};
