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

ref tal_fmt(tal_t* x, int mode); // 0 source, 1 display: the text as a string atom
ref tal_fmt_pp(tal_t* x);
bool tal_fmt_set_precision(int digits); // behind the point, 0 to 20; 2 at first
bool tal_fmt_set_width(int columns);    // 80 at first
