// What expressions cost: `\t expression` and `\ts`.
#pragma once

#include <string_view>

#include "mem/error.h"

struct q_timing {
    int64_t ms = 0, bytes = 0;
};
failure q_sys_time_expr(std::string_view text, int64_t repeats, q_timing* out);
ref q_sys_ts_apply(tal_t* x, tal_t* y);
