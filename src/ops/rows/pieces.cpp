/*
 * Builds a column header over items that stay where they are, and reads blocks of rows through it.
 * add() and repeat() append pieces in row order, then close() is called once and yields the
 * header; from then on the object must stay in place, as the header points back to it.
 * items_in_pieces() returns the items themselves if one piece holds the whole block, and otherwise
 * fills the scratch memory, so callers must use the pointer that it returns.
 */
#include "ops/rows/pieces.h"

#include "ops/rows/row_set.h"
#include "vec/vec.h"

column_in_pieces::column_in_pieces(const tal_t* like) {
    head.order = TAL_MMOD_PIECES << 6;
    head.attrs = TAL_ATTR_NOREF;
    head.type = like->type;
    if (like->type == TAL_SYM) head.attrs |= like->attrs & TAL_ATTR_SYM_WIDTH;
    if (like->type == TAL_ENUM) head.word[1] = uint64_t(tal_enum_domain(like));
}

// Refuses before it changes anything, so the pieces added so far remain consistent.
bool column_in_pieces::add(const tal_t* part) {
    if (part->type != head.type || tal_width(part) != tal_width(&head)) return false;
    if (part->type == TAL_ENUM && tal_enum_domain(part) != tal_enum_domain(&head)) return false;
    if (part->type != TAL_SYM) head.attrs |= part->attrs & TAL_ATTR_HAS_NULLS;
    pieces.push_back({head.len, tal_data<char>(part), false});
    head.len += part->len;
    return true;
}

void column_in_pieces::repeat(const tal_t* keys, int64_t i, int64_t rows) {
    if (keys->type != TAL_SYM) head.attrs |= keys->attrs & TAL_ATTR_HAS_NULLS;
    pieces.push_back({head.len, tal_data<char>(keys) + i * tal_width(keys), true});
    head.len += rows;
}

tal_t* column_in_pieces::close() {
    uint32_t piece = 0;
    // An end mark: the last real piece also finds its end in the next one's start. Pieces from
    // rows 0 and 10000 with 20000 rows in all give `first` = 0 0 1 for the stretches from rows 0,
    // 8192 and 16384, and then 2, the end mark, as the bound for the last stretch.
    pieces.push_back({head.len, nullptr, true});
    for (int64_t row = 0; row < head.len; row += int64_t{1} << stretch_bits) {
        while (pieces[piece + 1].start <= row) ++piece;
        first.push_back(piece);
    }
    first.push_back(uint32_t(pieces.size()) - 1);
    head.word[0] = reinterpret_cast<uint64_t>(this);
    return &head;
}

tal_t* column_in_pieces::close(int64_t rows, bool nulls, maker f, void* source) {
    if (nulls) head.attrs |= TAL_ATTR_HAS_NULLS;
    // close() also needs one piece before its end mark, or its search would look beyond the
    // vector.
    pieces.push_back({0, nullptr, true}); // nothing to fetch ahead
    head.len = rows, make = f, made_of = source;
    return close();
}

void column_in_pieces::make_one(int64_t row, void* to) const { make(made_of, {row, 1}, to); }

const void* items_in_pieces(const tal_t* column, const row_block& block, void* scratch) {
    if (!block.n) return scratch;
    const column_in_pieces& all = column_in_pieces::of(column);
    if (all.make) return all.make(all.made_of, block, scratch), scratch;
    const auto* p = all.with(block.rows ? block.rows[0] : block.start);
    const uint32_t width = tal_width(column);
    const auto holds = [&p](int64_t row) { return p->start <= row && row < p[1].start; };
    // With marks, n counts the marked rows only, so the whole stretch that a block may span is
    // tested. Near the end of the column this can fail needlessly; the loop below then does the
    // work.
    const int64_t last = block.start + (block.rows ? block_rows : block.n) - 1;
    if (!p->same && (!block.rows || block.marks) && holds(block.start) && holds(last)) {
        const char* const from = p->items - p->start * width; // as if the whole column lay there
        if (!block.rows) return from + block.start * width;
        if (can_copy_marked(width)) {
            copy_marked(from + block.start * width, width, block.marks, block.n, scratch);
            return scratch;
        }
    }
    with_width(width, [&]<class Item>(type_tag<Item>) {
        auto* to = static_cast<Item*>(scratch);
        const auto items = [&p] { return reinterpret_cast<const Item*>(p->items); };
        if (block.rows) {
            for (int64_t i = 0; i < block.n; ++i) {
                const int64_t row = block.rows[i];
                // Searches anew only when a row leaves the piece at hand.
                if (!holds(row)) p = all.with(row);
                to[i] = items()[p->same ? 0 : row - p->start];
            }
            return;
        }
        for (int64_t row = block.start, end = row + block.n; row < end; ++p) {
            // Rows 2 to 4 over pieces from rows 0 and 3 take one item from the first and two from
            // the second.
            const int64_t n = std::min(end, p[1].start) - row;
            if (p->same) std::fill_n(to, n, *items());
            else std::copy_n(items() + row - p->start, n, to);
            to += n, row += n;
        }
    });
    return scratch;
}
