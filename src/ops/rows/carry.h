// Vectors in which each item follows from those before it, as in running totals, written on all threads: they look first
// at what each stretch adds, and write it when all that lies before it is known.
#pragma once

#include <vector>

#include "ops/rows/fill.h"
#include "runtime/interrupt.h"

// `write(start, end, carried)` writes those items of `out` behind what is carried, which then includes them, and answers
// whether a null is among them. `total(start, end)` is what they add, and `merge(before, added)` both together. Where
// that is not the same as to carry on item by item, they are not to be `apart`.
template <class Carried, class Total, class Merge, class Write>
ref fill_carrying(ref out, Carried first, bool apart, Total&& total, Merge&& merge, Write&& write) {
    constexpr int64_t stretch = 8 * tal_task_items;
    if (!apart || out->len < parallel_items || tal_pool_threads() == 1 || tal_parallel_flag) {
        bool nulls = false;
        for (int64_t start = 0; start < out->len; start += stretch) {
            if (tal_interrupted()) return tal_error("cancel", nullptr);
            nulls |= write(start, std::min(start + stretch, out->len), first);
        }
        out->attrs = uint8_t(nulls ? out->attrs | TAL_ATTR_HAS_NULLS : out->attrs & ~TAL_ATTR_HAS_NULLS);
        return out;
    }
    std::vector<Carried> before(size_t((out->len + stretch - 1) / stretch), first);
    const bool ran = parallel_range(
        out->len - stretch,
        [&](uint32_t, int64_t start, int64_t) { before[size_t(start / stretch + 1)] = total(start, start + stretch); },
        stretch);
    if (!ran) return tal_error("cancel", nullptr);
    for (size_t k = 1; k < before.size(); ++k) before[k] = merge(before[k - 1], before[k]);
    return fill_items(
        std::move(out), [&](int64_t start, int64_t end) { return write(start, end, before[size_t(start / stretch)]); },
        stretch);
}
