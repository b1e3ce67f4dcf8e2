// Names that a word at the prompt could become, and what help says about the one that was typed.
#pragma once

#include "runtime/terminal.h"

void q_complete(std::string_view line, std::string_view word, const tal_take_name& take);
std::string q_complete_hint(std::string_view line); // `\?name / what it is`; empty for anything but a documented name
