// What Unicode knows of characters: how much room they take at a terminal, which of them belong together, and which a
// name may have. Text that is all ASCII is not looked up.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/utf8.h"

enum class tal_char_kind : uint8_t {
    other,
    letter,
    within_name, // marks, digits and joiners, which may follow a letter
    control,     // commands a terminal, or turns around the row that it stands in
    blank,
    quote,
};

struct tal_char_info {
    tal_char_kind kind = tal_char_kind::other;
    uint8_t columns = 1; // 0 for what is put on top of the character before it
    bool right_to_left = false;
};
tal_char_info tal_char_of(uint32_t code);

// The character that text begins with; a byte that begins none stands for itself.
struct tal_term_char {
    uint32_t code = 0;
    uint8_t bytes = 1;
    uint8_t columns = 1;
};
tal_term_char tal_term_first(std::string_view text);

// A character and what belongs to it: its marks, and others that are joined to it.
struct tal_letter {
    size_t bytes = 1;
    int64_t columns = 1;
};
tal_letter tal_combined_letter(std::string_view text);
inline tal_letter tal_first_letter(std::string_view text) {
    const bool alone = !text.empty() && is_ascii(text[0]) && (text.size() == 1 || is_ascii(text[1]));
    return alone ? tal_letter{} : tal_combined_letter(text);
}
size_t tal_letter_before(std::string_view text, size_t at); // where the letter begins that ends there

int64_t tal_width_beyond_ascii(std::string_view text);
inline int64_t tal_text_width(std::string_view text) {
    return is_ascii(text) ? int64_t(text.size()) : tal_width_beyond_ascii(text);
}
std::string_view tal_cut(std::string_view text, int64_t columns);
// As many letters as have room there. No character has more columns than bytes.
inline std::string_view tal_first_columns(std::string_view text, int64_t columns) {
    return int64_t(text.size()) <= columns ? text : tal_cut(text, columns);
}
int64_t tal_term_visual_width(std::string_view text); // colour sequences take no room
bool tal_has_right_to_left(std::string_view text);

// Bytes of the character beyond ASCII that text begins with, 0 where none begins that a screen may get.
size_t tal_shown_first(std::string_view text);

// Where the name characters end that stand from there on; only with `inside` may the first one be a mark or digit of
// another script.
size_t tal_name_end(std::string_view text, size_t from, bool inside = false);
// The same for names with points in them, where points stand anywhere.
size_t tal_dotted_end(std::string_view text, size_t from);
bool tal_is_name(std::string_view text); // a letter, then letters, digits and `_`
