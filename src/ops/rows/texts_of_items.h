// A text for each item of a long column, whose items may be worked out as they are read (ops/rows/pieces.h).
#pragma once

#include "ops/rows/row_set.h"
#include "ops/rows/texts.h"

// add(builder, items, n) adds the texts of n items, on any thread.
template <class F>
ref texts_of_items(const tal_t* column, F&& add) {
    return build_texts_in_parts(column->len, 2 * block_rows, [&](text_builder& to, int64_t at, int64_t end) {
        alignas(16) char scratch[block_rows * 16];
        for (; at < end; at += block_rows) {
            const row_block some{at, std::min(block_rows, end - at)};
            add(to, block_items(column, some, scratch), some.n);
        }
    });
}
