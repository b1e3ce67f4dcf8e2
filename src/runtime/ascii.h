// Kinds of characters, whatever the locale.
#pragma once

#include <cstdint>

inline constexpr bool is_digit(char c) { return uint8_t(c - '0') < 10; }
inline constexpr bool is_letter(char c) { return uint8_t((c | 32) - 'a') < 26; }
