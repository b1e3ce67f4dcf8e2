// A column whose items lie in pieces, read as if it were one vector: what a table in parts has, without a copy. Its type,
// length and attributes are those of the whole, its items belong to whoever made it. `block_items`, `gather` and row sets
// know such columns; nothing else may look at their items. Those of a column may also lie nowhere, and be worked out for
// whoever reads a block of them.
#pragma once

#include <algorithm>
#include <vector>

#include "mem/ref.h"

struct row_block;

class column_in_pieces {
public:
    // Writes the items of a block to a place; on any thread.
    using maker = void (*)(void* source, const row_block& block, void* to);

    explicit column_in_pieces(const tal_t* like);
    column_in_pieces(const column_in_pieces&) = delete;

    bool add(const tal_t* part);                             // the next rows; false when its items are of another kind
    void repeat(const tal_t* keys, int64_t i, int64_t rows); // this item in so many of them
    tal_t* close();
    tal_t* close(int64_t rows, bool nulls, maker f, void* source); // all are worked out

    struct piece {
        int64_t start; // its first row; the next piece begins where it ends
        const char* items;
        bool same; // one item for all rows
    };
    const piece* with(int64_t row) const {
        const auto from = pieces.begin() + first[size_t(row >> stretch_bits)],
                   to = pieces.begin() + first[size_t(row >> stretch_bits) + 1];
        return &*std::upper_bound(from, to + 1, row, [](int64_t r, const piece& p) { return r < p.start; }) - 1;
    }
    // Where the items from a row on lie, up to the end of their piece; null where there are none, or all are the same.
    const char* place(int64_t row, uint32_t width) const {
        const piece* p = row < head.len ? with(row) : nullptr;
        return p && !p->same ? p->items + (row - p->start) * width : nullptr;
    }
    template <class Item>
    Item item(int64_t row) const {
        if (make) {
            Item made;
            make_one(row, &made);
            return made;
        }
        const piece* p = with(row);
        return reinterpret_cast<const Item*>(p->items)[p->same ? 0 : row - p->start];
    }
    static const column_in_pieces& of(const tal_t* column) {
        return *reinterpret_cast<const column_in_pieces*>(column->word[0]);
    }

private:
    friend const void* items_in_pieces(const tal_t*, const row_block&, void*);
    static constexpr int stretch_bits = 13;
    void make_one(int64_t row, void* to) const;

    tal_t head{};
    maker make = nullptr; // none where items lie in pieces
    void* made_of = nullptr;
    std::vector<piece> pieces;
    std::vector<uint32_t> first; // by stretch of rows: the piece with its first one
};

inline bool is_in_pieces(const tal_t* column) { return tal_mmod(column) == TAL_MMOD_PIECES; }
