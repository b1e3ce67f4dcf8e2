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
        const uint32_t width = tal_width(column);
        if (is_in_pieces(column)) add_once(pieces, {&column_in_pieces::of(column), width});
        else add_once(columns, {tal_data<char>(column), width});
    }
    [[gnu::always_inline]] void fetch(int64_t row, int64_t n) const { // as a call it would be dropped: it has no effect
        for (const auto& [items, width] : columns) fetch_bytes(items + row * width, n * width);
        for (const auto& [column, width] : pieces) {
            if (const char* from = column->place(row, width)) fetch_bytes(from, n * width);
        }
    }

private:
    [[gnu::always_inline]] static void fetch_bytes(const char* from, int64_t n) {
        for (int64_t at = 0; at < n; at += 64) __builtin_prefetch(from + at);
    }

    template <class Items>
    using with_widths = std::vector<std::pair<Items, uint32_t>>;
    template <class Items>
    static void add_once(with_widths<Items>& all, std::pair<Items, uint32_t> one) {
        if (std::ranges::find(all, one) == all.end()) all.push_back(one);
    }
    with_widths<const char*> columns;
    with_widths<const column_in_pieces*> pieces;
};

// Rows that a pass comes to next; none by default.
struct next_rows {
    const read_ahead* columns = nullptr;
    int64_t start = 0;
    [[gnu::always_inline]] void fetch(int64_t from, int64_t n) const {
        if (columns) columns->fetch(start + from, n);
    }
    next_rows from(int64_t row) const { return {columns, start + row}; }
};

// The same for loops over blocks that are so short that a processor loses sight of a column between them, and would begin
// each block by waiting for memory.
class lines_ahead {
public:
    // How many lines of the cache a block reads of its columns, and how many loops share the work of asking for the next
    // ones. A single loop over several columns does better without: the processor sees these coming.
    void open(int64_t lines, int64_t loops) { share = loops == 1 && lines > 64 ? 0 : (lines + loops - 1) / loops; }
    // What follows the items that a block reads of a column.
    void add(const char* from, int64_t lines) {
        if (!share || count == int(std::size(parts))) return;
        parts[count++] = {from, lines};
    }
    void fetch() { fetch(share); }
    void fetch_all() { fetch(INT64_MAX); }

private:
    void fetch(int64_t n) {
        while (count && n > 0) {
            part& p = parts[count - 1];
            const int64_t now = std::min(n, p.lines);
            for (const char* x = p.from; x < p.from + now * 64; x += 64) __builtin_prefetch(x);
            p = {p.from + now * 64, p.lines - now};
            count -= !p.lines;
            n -= now;
        }
    }
    struct part {
        const char* from;
        int64_t lines;
    } parts[4];
    int count = 0;
    int64_t share = 0;
};
