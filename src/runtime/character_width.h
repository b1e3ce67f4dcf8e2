// How many columns text takes at a terminal.
#pragma once

#include <cstdint>
#include <string_view>

// The character that text begins with; a byte that begins none stands for itself.
struct tal_term_char {
    uint32_t code = 0;
    uint8_t bytes = 1;
    uint8_t columns = 1; // 0 for what is put on top of the character before it
};
tal_term_char tal_term_first(std::string_view text);

int64_t tal_term_visual_width(std::string_view text); // colour sequences take no room
