// Colours for the line that is typed. `.vl.hl` may change them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

std::string q_highlight(std::string_view line, int64_t mark, int64_t other_mark); // positions of brackets, -1 for none
