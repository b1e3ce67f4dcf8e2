// `vs` takes values apart, `sv` puts them together.
#pragma once

#include "mem/ref.h"

ref q_vs_wrap(tal_t* x, tal_t* y);
ref q_sv_wrap(tal_t* x, tal_t* y);
