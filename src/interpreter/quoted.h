// Symbols of a language whose names are symbols too.
#pragma once

#include "mem/error.h"

// On a symbol atom: it stands for itself ('abc, :abc) and is no name to look up.
inline constexpr uint8_t TAL_ATTR_QUOTED = 0x20;
inline bool is_name(const tal_t* x) { return x->type == -TAL_SYM && !(x->attrs & TAL_ATTR_QUOTED); }
