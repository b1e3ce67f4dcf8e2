// The memory stands idle while a block is computed on. This lets it bring what the next block will read.
#pragma once

#include <algorithm>
#include <vector>

#include "ops/rows/pieces.h"
#include "vec/vec.h"

class read_ahead {
public:
    static constexpr int64_t at_once = 128; // rows: with more requests than it keeps the processor would wait

    void add(const tal_t* column) {
        if (is_in_pieces(column)) return;
        const column_items c{tal_data<char>(column), tal_width(column)};
        if (std::ranges::find(columns, c.items, &column_items::items) == columns.end()) columns.push_back(c);
    }
    [[gnu::always_inline]] void fetch(int64_t row, int64_t n) const { // as a call it would be dropped: it has no effect
        for (const column_items& c : columns) {
            for (int64_t at = row * c.width; at < (row + n) * c.width; at += 64) __builtin_prefetch(c.items + at);
        }
    }

private:
    struct column_items {
        const char* items;
        uint32_t width;
    };
    std::vector<column_items> columns;
};

// Rows that a pass comes to next; none by default.
struct next_rows {
    const read_ahead* columns = nullptr;
    int64_t start = 0;
    [[gnu::always_inline]] void fetch(int64_t from, int64_t n) const {
        if (columns) columns->fetch(start + from, n);
    }
};
