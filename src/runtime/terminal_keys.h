// Keys, clicks and answers that a terminal sends in several bytes: Esc [ or Esc O, numbers between semicolons, and a
// letter or ~ that ends them. What they mean is the same for all terminals in use.
#pragma once

#include <string_view>

struct tal_term_sequence {
    enum held : int { shift = 1, alt = 2, ctrl = 4 };

    std::string_view key = "unknown"; // "up", "f1", "paste"; "mouse" where the numbers say what was clicked
    int mod = 0;                      // the keys that are held with it
    int numbers[4] = {}, count = 0;
    char end = 0;
    size_t bytes = 0; // of the text; 0 where more are to come
};

// Of a text that begins with Esc and [ or O.
tal_term_sequence tal_term_read_sequence(std::string_view text);
