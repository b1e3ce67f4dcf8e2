// Which rows of a table an operation works on: all, a stretch, those whose bits are set, or a list of row numbers in any
// order, maybe some of them twice. Loops take them block by block, so that what one step makes is still in the cache when
// the next one reads it.
#pragma once

#include <bit>
#include <cstring>
#include <memory>

#include "ops/rows/buffer.h"
#include "ops/rows/gather.h"
#include "ops/rows/pieces.h"
#include "runtime/pool.h"
#include "vec/vec.h"

inline constexpr int64_t block_rows = 2048;

// Up to block_rows rows: start ... start + n - 1, or the numbers in `rows`.
struct row_block {
    int64_t start;
    int64_t n;
    const int64_t* rows = nullptr;
    const uint64_t* marks = nullptr; // where many of the rows from `start` on are meant: a bit for each, too
};

inline int64_t count_marks(const uint64_t* marks, int64_t n) { // of n rows; the bits behind them are clear
    int64_t count = 0;
    for (int64_t w = 0; w < (n + 63) / 64; ++w) count += std::popcount(marks[w]);
    return count;
}
// Of n rows from `at` on, those that are marked. There is room for block_rows row numbers in `scratch`.
row_block marked_rows(const uint64_t* marks, int64_t at, int64_t n, int64_t* scratch);

// Bytes of 0 and 1 as the bits of a word.
inline uint64_t pack_flags(const uint8_t* bytes) {
    uint64_t word = 0;
    for (int k = 0; k < 8; ++k) {
        uint64_t eight;
        memcpy(&eight, bytes + 8 * k, 8);
        word |= (eight * 0x0102040810204080u >> 56) << (8 * k);
    }
    return word;
}
inline uint64_t pack_flags(const uint8_t* bytes, int64_t n) { // up to 64
    if (n == 64) return pack_flags(bytes);
    uint8_t all[64] = {};
    memcpy(all, bytes, size_t(n));
    return pack_flags(all);
}

class row_set {
public:
    static row_set all(int64_t rows) { return span(0, rows, rows); }
    static row_set span(int64_t start, int64_t end, int64_t of);
    static row_set list(ref long_vector, int64_t of);           // rows in the order of the list
    static row_set ascending_list(ref long_vector, int64_t of); // no row twice
    // The words hold a bit for each row; bits from `of` on are clear.
    static row_set bits(buffer<uint64_t> words, int64_t of);

    // Without memory, or interrupted: such a set has no rows, and no columns either.
    bool failed() const { return how == kind::failed; }

    int64_t count() const { return selected; }
    int64_t table_rows() const { return total; }
    bool is_all() const { return how == kind::span && selected == total; }
    bool ascending() const { return how != kind::list || in_order; }
    const tal_t* listed() const { return chosen; } // the rows where they are a list
    bool is_span(int64_t* start) const {
        *start = first;
        return how == kind::span;
    }
    const uint64_t* bitmap() const { return how == kind::bits ? marked->words.get() : nullptr; }

    // Rows number start ... start + n - 1 among these.
    row_set part(int64_t start, int64_t n) const;
    // Those of the rows, in ascending order, whose flag is set: one byte a row.
    row_set keep(const uint8_t* flags) const;
    row_set others() const; // the table's rows that are not in a set in ascending order
    row_set share() const;  // the same rows once more

    // The numbers of n of these rows, of which `place` come before them.
    void numbers(int64_t place, int64_t n, int64_t* out) const;
    // The rows at some places among these.
    struct room {
        int64_t rows[block_rows];
        uint64_t marks[block_rows / 8];
    };
    row_block at(const row_block& places, room* scratch) const;
    // The row numbers as a long vector.
    ref numbers() const;
    // These rows of a column. All rows share it, a stretch is a window into it.
    ref column(tal_t* source) const;

    // What a parallel loop counts: blocks lie in 0 ... extent() - 1.
    int64_t extent() const { return how == kind::bits ? total : selected; }
    // The block that starts there; `scratch` has room for block_rows row numbers.
    row_block block(int64_t at, int64_t end, int64_t* scratch) const;

    // f(place, block), or f(worker, place, block), for all blocks on the pool; `place` rows in force come before the
    // block's.
    template <class F>
    bool each_block(F&& f) const;

private:
    static row_set unmade(int64_t of);
    struct marks {
        buffer<uint64_t> words;
        buffer<int64_t> before; // selected rows before each stretch of 8,192 rows
    };
    enum class kind : uint8_t { span, list, bits, failed };
    kind how = kind::span;
    bool in_order = false; // a list in ascending order
    int64_t first = 0, selected = 0, total = 0;
    ref chosen;
    std::shared_ptr<const marks> marked;
};

template <class F>
bool row_set::each_block(F&& f) const {
    return parallel_range(extent(), [&](uint32_t worker, int64_t start, int64_t end) {
        int64_t scratch[block_rows];
        int64_t place = how == kind::bits ? marked->before[start / tal_task_items] : start;
        for (int64_t at = start; at < end; at += block_rows) {
            row_block b = block(at, end, scratch);
            if constexpr (std::is_invocable_v<F, uint32_t, int64_t, const row_block&>) f(worker, place, b);
            else f(place, b);
            place += b.n;
        }
    });
}

inline constexpr int64_t bytes_ahead = 2048; // of what is copied

// Takes pointers by value: what a closure refers to would be read again for every item. A block is too short for the
// processor to see that it reads on and on, so it is told what comes next. Of rows that lie far apart that is each item.
template <class Item>
void copy_rows(const Item* from, const int64_t* rows, int64_t n, Item* to) {
    constexpr int64_t ahead = bytes_ahead / sizeof(Item), line = 64 / sizeof(Item), items_ahead = 128;
    int64_t i = 0;
    if (n > items_ahead && std::abs(rows[n - 1] - rows[0]) > n * line) {
        for (; i < n - items_ahead; ++i) {
            __builtin_prefetch(from + rows[i + items_ahead]);
            to[i] = from[rows[i]];
        }
    }
    for (; i + 8 <= n; i += 8) {
        __builtin_prefetch(from + rows[i] + ahead);
        for (int64_t k = i; k < i + 8; ++k) to[k] = from[rows[k]];
    }
    for (; i < n; ++i) to[i] = from[rows[i]];
}

// The same by marks, several times as fast, where the items and the processor allow it: n items are marked.
bool can_copy_marked(uint32_t width);
void copy_marked(const void* from, uint32_t width, const uint64_t* marks, int64_t n, void* to);

const void* items_in_pieces(const tal_t* column, const row_block& block, void* scratch);

// The items of a block as they lie in the column, or copied to `scratch`, which holds block_rows of them.
inline const void* block_items(const tal_t* column, const row_block& block, void* scratch) {
    if (is_in_pieces(column)) return items_in_pieces(column, block, scratch);
    uint32_t width = tal_width(column);
    if (!block.rows) return tal_data<char>(column) + block.start * width;
    if (block.marks && can_copy_marked(width)) {
        copy_marked(tal_data<char>(column) + block.start * width, width, block.marks, block.n, scratch);
        return scratch;
    }
    with_width(width, [&]<class Item>(type_tag<Item>) {
        copy_rows(tal_data<Item>(column), block.rows, block.n, static_cast<Item*>(scratch));
    });
    return scratch;
}
