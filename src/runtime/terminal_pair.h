// The brackets or quotes that belong together where the cursor stands.
#pragma once

#include <cstdint>
#include <string_view>

struct tal_term_pair {
    int64_t first = -1, second = -1;
};
tal_term_pair tal_term_match_pair(std::string_view line, size_t cursor);
