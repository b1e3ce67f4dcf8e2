// Names that a word at the prompt could become, and what help says about the one that was typed.
#pragma once

#include <string>
#include <string_view>
#include <vector>

void q_complete(std::string_view line, std::string_view word, std::vector<std::string>* names);
std::string q_complete_hint(std::string_view line); // `\?name / what it is`; empty for anything but a documented name
