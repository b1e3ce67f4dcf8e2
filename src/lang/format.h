// Values as the engine language writes them. q has its own display.
#pragma once

#include <string>

#include "mem/error.h"

enum class fmt_mode : uint8_t {
    source,  // what its reader could read back
    display, // cut to the width of a line, tables as boxes
};

std::string format_value(const tal_t* x, fmt_mode mode);
std::string format_pretty(const tal_t* x); // over several lines where one is too short
