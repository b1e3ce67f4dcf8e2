// Making results: atoms out of items, and vectors written on the pool when they are long.
#pragma once

#include <atomic>

#include "mem/error.h"
#include "runtime/pool.h"
#include "vec/vec.h"

ref atom_of_item(int8_t vector_type, const void* item); // an item as it lies in a vector

inline constexpr int64_t parallel_items = 1 << 17; // from here on the pool pays

// part(start, end) writes those items of `out` and answers whether a null is among them. Each part begins at a multiple of
// `in_part`.
template <class F>
ref fill_items(ref out, F&& part, int64_t in_part = tal_task_items) {
    bool nulls = false;
    if (out->len < parallel_items) {
        nulls = part(int64_t{0}, out->len);
    } else {
        std::atomic<bool> found = false;
        bool ran = parallel_range(
            out->len,
            [&](uint32_t, int64_t start, int64_t end) {
                if (part(start, end)) found.store(true, std::memory_order_relaxed);
            },
            in_part);
        if (!ran) return tal_error("cancel", nullptr);
        nulls = found;
    }
    out->attrs = uint8_t(nulls ? out->attrs | TAL_ATTR_HAS_NULLS : out->attrs & ~TAL_ATTR_HAS_NULLS);
    return out;
}

// A new vector written so.
template <class F>
ref make_items(int8_t type, int64_t n, F&& part) {
    ref out = tal_vec_of_len(type, n);
    if (out.failed()) return out;
    char* items = tal_data<char>(out);
    return fill_items(std::move(out), [&](int64_t start, int64_t end) { return part(items, start, end); });
}

// 0 1 2 ... n - 1
inline ref first_numbers(int64_t n) {
    return make_items(TAL_I64, n, [](char* out, int64_t start, int64_t end) {
        for (int64_t i = start; i < end; ++i) reinterpret_cast<int64_t*>(out)[i] = i;
        return false;
    });
}
