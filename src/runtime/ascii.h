// Kinds of characters, and their case, whatever the locale.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>

// Below '0' the difference wraps to a large unsigned byte, so one comparison checks both ends: '/'
// gives 255 and ':' gives 10.
inline constexpr bool is_digit(char c) { return uint8_t(c - '0') < 10; }
// Setting bit 32 folds upper case onto lower. Bytes from 0x80 keep their high bit and stay out of
// range.
inline constexpr bool is_letter(char c) { return uint8_t((c | 32) - 'a') < 26; }

constexpr bool is_one_of(std::string_view characters, char c) {
    for (const char one : characters)
        if (c == one) return true;
    return false;
}

// A text without the blanks at its beginning, at its end, at both.
constexpr std::string_view trim_start(std::string_view text, std::string_view blanks = " \t") {
    while (!text.empty() && is_one_of(blanks, text.front())) text.remove_prefix(1);
    return text;
}
constexpr std::string_view trim_end(std::string_view text, std::string_view blanks = " \t") {
    while (!text.empty() && is_one_of(blanks, text.back())) text.remove_suffix(1);
    return text;
}
// The result points into the caller's characters, so it must not outlive them.
constexpr std::string_view trim(std::string_view text, std::string_view blanks = " \t") {
    return trim_end(trim_start(text, blanks), blanks);
}

constexpr char in_lower_case(char c) { return is_letter(c) ? char(c | 32) : c; }
// Without the test, clearing the bit would turn '{' into '['.
constexpr char in_upper_case(char c) { return is_letter(c) ? char(c & ~32) : c; }
inline std::string in_lower_case(std::string text) {
    for (char& c : text) c = in_lower_case(c);
    return text;
}
// Lengths must agree too, so a prefix is not the same word. Bytes beyond ASCII must be identical.
inline bool is_same_word(std::string_view a, std::string_view b) { // in any case
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](char x, char y) { return in_lower_case(x) == in_lower_case(y); });
}
