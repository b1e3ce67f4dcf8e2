/*
 * Joins the parts of columns that threads have filled side by side into whole columns. `append`
 * works out where the rows of each piece begin, makes room in every typed column, and lets threads
 * copy into ranges that do not overlap. Texts and mixed values are moved instead, in the order of
 * the pieces, and mixed ones are put together only when the table is taken. `take_columns` then
 * marks the nulls, hands the columns out and leaves the builder without rows.
 */
#include "qlang/io/files/column_builder.h"

#include <algorithm>
#include <cstring>

#include "qlang/values/items.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"

namespace {

constexpr size_t few_columns = 4096; // which are made in no time

bool is_typed(char letter) { return letter != '*' && letter != '?'; }

} // namespace

// `ends[i]` is where text i stops and the next one starts: ends of 3 and 8 mean bytes 0 to 3 and 3
// to 8. The views point into `texts_waiting`, so it is cleared only after the ids are there.
void column_piece::intern_waiting() {
    std::string_view texts[together];
    for (size_t i = 0, start = 0; i < waiting; start = ends[i++])
        texts[i] = texts_waiting.view().substr(start, ends[i] - start);
    add_symbols(texts, waiting);
    waiting = 0;
    texts_waiting.clear();
}

// The 8-byte ids are narrowed to the 4 bytes that a symbol takes in a piece. More than
// `most_symbols` would overrun the array.
void column_piece::add_symbols(const std::string_view* texts, size_t n) {
    int64_t ids[most_symbols];
    if (!tal_sym_intern_many(texts, int64_t(n), ids)) throw std::bad_alloc();
    std::copy_n(ids, n, room<uint32_t>(int64_t(n)));
    grew(int64_t(n), 4);
}

// The last symbol is either an id already or still a text. With ends of 3 and 8, dropping the
// second takes 5 bytes off the waiting texts.
void column_piece::drop_last_symbol() {
    if (!waiting) return drop_last(4);
    --waiting;
    texts_waiting.wrote(texts_waiting.room(0) - (ends[waiting] - (waiting ? ends[waiting - 1] : 0)));
}

failure column_piece::loosen() {
    ref column = texts.column(), list = column.failed() ? std::move(column) : texts_as_list(column);
    if (list.failed()) return list;
    for (int64_t i = 0; i < list->len; ++i) values.push_back(share(tal_items(list)[i]));
    return {};
}

// The first value among texts turns the earlier texts into values, which keeps the order of rows;
// from then on `add_text` adds values too.
void column_piece::add_value(ref value) {
    if (values.empty() && texts.size() && loosen()) throw std::bad_alloc();
    values.push_back(std::move(value));
}

std::vector<table_piece> table_builder::pieces(int64_t n) const {
    std::vector<table_piece> out(n);
    const size_t columns = letters.size();
    for (table_piece& piece : out) {
        piece.columns.reserve(columns);
        piece.columns.resize(std::min(columns, few_columns));
        // Grows in steps so that an interrupt is noticed in between: 10000 columns become 4096,
        // 8192, 10000.
        while (piece.columns.size() < columns && !tal_interrupted())
            piece.columns.resize(std::min(columns, piece.columns.size() + few_columns));
    }
    return out;
}

failure table_builder::append(std::span<table_piece> pieces, double share) {
    int64_t more = 0;
    std::vector<int64_t> starts;
    for (const table_piece& piece : pieces) {
        // With 100 rows in the table, pieces of 30 and 20 rows start at 100 and 130, and `rows`
        // becomes 150.
        starts.push_back(count + more);
        more += piece.rows;
    }
    const int64_t rows = count + more;
    expect(rows, share);
    if (columns.empty()) columns.resize(letters.size());
    for (size_t k = 0; k < columns.size(); ++k) {
        if ((k & 1023) == 1023 && tal_interrupted()) return q_err(Q_ERR_STOP);
        ref& items = columns[k].items;
        if (!is_typed(letters[k])) {
            if (failure problem = columns[k].append(k, pieces, expected)) return problem;
            continue;
        }
        if (!items) items = tal_column_new(q_type_of_char(letters[k]), 0);
        // Reserving half as much again keeps many small appends from moving the column each time:
        // 1000 rows that do not fit ask for 1500, or for `expected` if that is more.
        const int64_t room =
            items.failed() || tal_vec_capacity(items) >= rows ? rows : std::max(expected, rows + rows / 2);
        if (failure problem = replace(items, tal_vec_reserve(std::move(items), room))) return problem;
        items->len = rows;
    }
    // The columns have their full length by now, so none moves while the threads write.
    const bool copied = parallel_each(int64_t(pieces.size()), [&](uint32_t, int64_t p) {
        for (size_t k = 0; k < columns.size(); ++k) {
            if (!is_typed(letters[k])) continue;
            column_piece& part = pieces[p].columns[k];
            if (part.waiting) part.intern_waiting();
            if (!part.items.size()) continue;
            const std::string_view bytes = part.items.view();
            const tal_t* items = columns[k].items;
            std::memcpy(tal_data<char>(items) + starts[p] * tal_width(items), bytes.data(), bytes.size());
            part.items.clear();
        }
        pieces[p].rows = 0;
    });
    if (!copied) return q_err(Q_ERR_STOP);
    count = rows;
    return {};
}

failure table_builder::column::append(size_t k, std::span<table_piece> pieces, int64_t expected) {
    const auto is_mixed = [k](const table_piece& piece) { return !piece.columns[k].values.empty(); };
    // Once a value has come, later pieces with texts alone go to `mixed` too; in `items` their
    // rows would come before those that wait there.
    if (mixed.empty() && std::ranges::none_of(pieces, is_mixed)) {
        std::vector<text_builder> parts;
        for (table_piece& piece : pieces) parts.push_back(std::move(piece.columns[k].texts));
        return replace(items, text_builder::add_to(std::move(items), parts, expected));
    }
    for (table_piece& piece : pieces) {
        if (piece.rows) mixed.push_back(std::move(piece.columns[k]));
    }
    return {};
}

ref table_builder::column::join() {
    if (mixed.empty()) return items->len < long_texts ? texts_as_list(items) : std::move(items);
    ref list = items ? texts_as_list(items) : tal_list_new(0);
    items = {};
    for (column_piece& piece : mixed) {
        if (piece.texts.size()) {
            if (failure problem = piece.loosen()) return problem;
        }
        for (ref& value : piece.values) {
            list = tal_list_push(std::move(list), std::move(value));
            if (list.failed()) return list;
        }
    }
    return q_list_collapse(std::move(list));
}

failure table_builder::take_columns(std::vector<ref>* out) {
    // Without rows there are no columns yet; appending nothing makes them, so an empty table has
    // its columns too.
    if (columns.empty()) {
        if (failure problem = append({})) return problem;
    }
    const bool marked = parallel_each(int64_t(columns.size()), [&](uint32_t, int64_t k) {
        if (is_typed(letters[k])) tal_vec_mark_nulls(columns[k].items);
    });
    if (!marked) return q_err(Q_ERR_STOP);
    for (size_t k = 0; k < columns.size(); ++k) {
        out->push_back(is_typed(letters[k]) ? std::move(columns[k].items) : columns[k].join());
        if (out->back().failed()) return std::move(out->back());
    }
    columns.clear();
    count = 0;
    return {};
}

ref table_builder::take() {
    std::vector<ref> made;
    if (failure problem = take_columns(&made)) return problem;
    ref table = tal_table_new(int64_t(made.size()));
    for (size_t k = 0; k < made.size() && !table.failed(); ++k)
        table = tal_table_add_col(std::move(table), names[k], made[k]);
    return table;
}
