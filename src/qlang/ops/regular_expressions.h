// Regular expressions.
#pragma once

#include "mem/ref.h"

// Searches texts for a pattern, and binds the `.regexp` natives.
ref q_rlike(tal_t* x, tal_t* y);
void q_regex_register();
