// Kinds of characters, and their case, whatever the locale.
#pragma once

#include <cstdint>
#include <string>

inline constexpr bool is_digit(char c) { return uint8_t(c - '0') < 10; }
inline constexpr bool is_letter(char c) { return uint8_t((c | 32) - 'a') < 26; }

inline std::string in_lower_case(std::string text) {
    for (char& c : text)
        if (is_letter(c)) c |= 32;
    return text;
}
