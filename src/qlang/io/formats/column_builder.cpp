/*
 * Puts rows that were gathered in separate pieces together as one table. pieces() hands out empty
 * pieces with a column for each letter, append() places them behind the rows so far in the order
 * of the span, and take() makes the table and leaves the builder empty. Columns of fixed width are
 * copied at each append, while lists are only collected and built in take(). `count` is the number
 * of rows that have arrived completely.
 */
#include "qlang/io/formats/column_builder.h"

#include <algorithm>
#include <cstring>

#include "qlang/values/q_list.h"
#include "runtime/pool.h"

namespace {

// Both letters are gathered as lists; they part only in take(), where '?' gets one more step.
int8_t type_of(char letter) { return letter == '*' || letter == '?' ? int8_t(TAL_LIST) : q_type_of_char(letter); }

} // namespace

// The waiting texts lie end to end in one buffer, and ends[i] is where text i stops: with ends 3
// and 5 the texts are bytes 0 to 2 and 3 to 4. They are interned in one call, and their ids go
// behind the items as four bytes each. At most `together` may wait, the length of the arrays here.
void column_piece::intern_waiting() {
    std::string_view texts[together];
    int64_t ids[together];
    for (size_t i = 0, start = 0; i < waiting; start = ends[i++])
        texts[i] = texts_waiting.view().substr(start, ends[i] - start);
    if (!tal_sym_intern_many(texts, int64_t(waiting), ids)) throw std::bad_alloc();
    std::copy_n(ids, waiting, room<uint32_t>(int64_t(waiting)));
    grew(int64_t(waiting), 4);
    waiting = 0;
    texts_waiting.clear();
}

// The last symbol is either still a waiting text or already an id of four bytes. With ends 3 and 5
// and two waiting, the end of the buffer moves back by 5 - 3 = 2 bytes.
void column_piece::drop_last_symbol() {
    if (!waiting) return drop_last(4);
    --waiting;
    texts_waiting.wrote(texts_waiting.room(0) - (ends[waiting] - (waiting ? ends[waiting - 1] : 0)));
}

// The first value that is no text turns the texts before it into values as well, so that the rows
// keep their order.
void column_piece::add_value(ref value) {
    if (values.empty() && texts.size()) {
        const ref column = texts.column();
        for (int64_t i = 0; i < q_count(column); ++i) values.push_back(q_item(column, i));
    }
    values.push_back(std::move(value));
}

// Texts stay together; with anything else among them it is a list of values.
ref table_builder::list_column(list_parts& parts) const {
    if (std::ranges::all_of(parts.values, &std::vector<ref>::empty)) return text_builder::join(parts.texts);
    ref out = tal_vec_of_len(TAL_LIST, count);
    if (out.failed()) return out;
    tal_t** to = tal_items(out);
    for (size_t p = 0; p < parts.values.size(); ++p) {
        for (ref& value : parts.values[p]) *to++ = value.detach();
        const ref texts = parts.texts[p].column();
        for (int64_t i = 0; i < q_count(texts); ++i) *to++ = q_item(texts, i).detach();
    }
    // Items that could not be made are stored like the others and looked for once, here.
    const bool whole =
        std::all_of(tal_items(out), tal_items(out) + count, [](const tal_t* x) { return x && !tal_is_error(x); });
    return whole ? std::move(out) : q_err(Q_ERR_WSFULL);
}

std::vector<table_piece> table_builder::pieces(int64_t n) const {
    std::vector<table_piece> out(n);
    for (table_piece& piece : out) piece.columns.resize(letters.size());
    return out;
}

failure table_builder::append(std::span<table_piece> pieces) {
    int64_t more = 0;
    std::vector<int64_t> starts;
    for (const table_piece& piece : pieces) {
        // With 10 rows so far and pieces of 3, 0 and 5, the starts are 10, 13 and 13, and there
        // will be 18 rows.
        starts.push_back(count + more);
        more += piece.rows;
    }
    const int64_t rows = count + more;
    if (columns.empty()) {
        for (char letter : letters) {
            columns.push_back(tal_column_new(type_of(letter), 0));
            // The columns are emptied on failure, or a later call would take the incomplete set
            // for a finished one.
            if (columns.back().failed()) return std::exchange(columns, {}).back().share();
        }
    }
    for (ref& column : columns) {
        if (column->type == TAL_LIST) continue; // made at the end
        // Growing by half as much again keeps many small batches from copying the column each
        // time; `expected` can spare even that.
        const int64_t room = tal_vec_capacity(column) >= rows ? rows : std::max(expected, rows + rows / 2);
        ref grown = tal_vec_reserve(std::move(column), room);
        if (grown.failed()) return grown;
        column = std::move(grown);
        // The length is set before the bytes are there: the loop below fills exactly the new rows.
        column->len = rows;
    }
    lists.resize(columns.size());
    for (size_t k = 0; k < columns.size(); ++k) {
        if (columns[k]->type != TAL_LIST) continue;
        for (table_piece& piece : pieces) {
            // This is done outside the parallel part, in the order of the pieces, which is the
            // order of the rows.
            lists[k].texts.push_back(std::exchange(piece.columns[k].texts, {}));
            lists[k].values.push_back(std::exchange(piece.columns[k].values, {}));
        }
    }
    const bool copied = parallel_each(int64_t(pieces.size()), [&](uint32_t, int64_t p) {
        for (size_t k = 0; k < columns.size(); ++k) {
            column_piece& part = pieces[p].columns[k];
            // This must come before the items are looked at, since it adds the last symbols to
            // them.
            if (part.waiting) part.intern_waiting();
            tal_t* column = columns[k];
            if (column->type != TAL_LIST && part.items.size()) {
                const std::string_view bytes = part.items.view();
                // No lock is needed, as each piece writes only to its own rows from starts[p] on.
                std::memcpy(tal_data<char>(column) + starts[p] * tal_width(column), bytes.data(), bytes.size());
                part.items.clear();
            }
        }
        pieces[p].rows = 0;
    });
    if (!copied) return q_err(Q_ERR_STOP);
    count = rows;
    return {};
}

ref table_builder::take() {
    // Without any batch this still makes the columns, so that the table has its names and types
    // with no rows.
    if (columns.empty()) {
        if (failure problem = append({})) return problem;
    }
    for (size_t k = 0; k < columns.size(); ++k) {
        if (columns[k]->type == TAL_LIST) columns[k] = list_column(lists[k]);
        if (columns[k].failed()) return std::move(columns[k]);
    }
    lists.clear();
    parallel_each(int64_t(columns.size()), [&](uint32_t, int64_t k) {
        // Nulls are marked once for the finished column, not with each batch.
        if (!q_type_is_general(columns[k])) tal_vec_mark_nulls(columns[k]);
    });
    ref table = tal_table_new(int64_t(columns.size()));
    for (size_t k = 0; k < columns.size() && !table.failed(); ++k) {
        if (letters[k] == '?') columns[k] = q_list_collapse(std::move(columns[k]));
        if (columns[k].failed()) return std::move(columns[k]);
        table = tal_table_add_col(std::move(table), names[k], columns[k]);
    }
    columns.clear();
    count = 0;
    return table;
}
