// Long loops that run in order, on one thread.
#pragma once

#include <algorithm>

#include "runtime/interrupt.h"

// step(i) for i below n, in order, until that is to stop; false then.
template <class F>
[[nodiscard]] bool each_step(int64_t n, F&& step, int64_t between_looks = 1 << 16) {
    for (int64_t i = 0; i < n;) {
        if (tal_interrupted()) return false;
        for (const int64_t end = std::min(n, i + between_looks); i < end; ++i) step(i);
    }
    return true;
}
