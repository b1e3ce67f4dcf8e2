// `vs` takes values apart, `sv` puts them together.
#pragma once

#include "mem/ref.h"

ref q_vs(tal_t* x, tal_t* y);
ref q_sv(tal_t* x, tal_t* y);

// The same where x is the base of digits, or a base for each of them.
ref q_digits_of(tal_t* x, tal_t* y);
ref q_from_digits(tal_t* x, tal_t* y);
