// Numbers in text, fast enough for loading files: no terminating zero, no locale, nothing allocated.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

// Each answers how many characters it read; 0 when there is no number or it does not fit, and then
// nothing is written. What follows the number is the caller's.
size_t tal_parse_i64(const char* text, size_t n, int64_t* value);      // [+-]digits
size_t tal_parse_f64(const char* text, size_t n, double* value);       // also nan, inf and 0w, in either case
size_t tal_parse_u64_hex(const char* text, size_t n, uint64_t* value); // at most 16 digits, no 0x

bool tal_parse_guid(const char* text, size_t n, uint8_t bytes[16]); // exactly 8-4-4-4-12 hex digits

inline int tal_hex_digit(char c) { // -1 for none
    if (c >= '0' && c <= '9') return c - '0';
    c |= 0x20;
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

// Eight characters at once.
inline uint64_t tal_load_8(const char* text) {
    uint64_t word;
    std::memcpy(&word, text, 8);
    return word;
}
inline bool tal_is_8_digits(uint64_t word) {
    return !(((word - 0x3030303030303030) | (word + 0x4646464646464646)) & 0x8080808080808080);
}
inline uint32_t tal_parse_8_digits(uint64_t word) {
    word -= 0x3030303030303030;
    // Neighbours join: digits to pairs, pairs to fours, fours to the whole.
    word = (word & 0x000f000f000f000f) * 10 + (word >> 8 & 0x000f000f000f000f);
    word = (word & 0x000000ff000000ff) * 100 + (word >> 16 & 0x000000ff000000ff);
    return uint32_t(word) * 10'000 + uint32_t(word >> 32);
}

// A finite float with so many significant digits, 1 to 17, as printf's %g writes it: at most 24 characters.
// Answers where they end.
char* tal_write_f64(char* to, double x, int digits);

// The fewest digits that are read back as the same finite number. A point or an exponent shows that it is a float: 2 is
// 2.0. At most 25 characters.
char* tal_write_shortest(char* to, double x);
char* tal_write_shortest(char* to, float x);

// A number that is not huge with a few decimals, at the end of `text`. Nothing where rounding is a close thing.
std::string_view tal_few_decimals(int64_t decimals, double x, std::span<char, 32> text);
