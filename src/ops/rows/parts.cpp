/*
 * Turns the columns of a table in parts into plain ones. rows_of_parts() first settles how many
 * rows each part has and that the columns agree; these counts and the ascending numbers of the
 * wanted parts then steer join_parts(). That hands out a column which reads the parts where they
 * lie, if the caller gave `pieces` and the type allows it, or else repeats keys, slices a plain
 * column or joins the vectors of the parts. without_parts() takes all parts and passes no
 * `pieces`.
 */
#include "ops/rows/parts.h"

#include <algorithm>
#include <numeric>

#include "ops/rows/collect.h"
#include "ops/rows/gather.h"
#include "vec/dict.h"

bool has_parts(const tal_t* table) {
    for (int64_t c = 0; c < tal_table_ncols(table); ++c) {
        if (is_in_parts(tal_table_get_col_idx(table, c))) return true;
    }
    return false;
}

// The first column in parts sets the counts and the others must match them part by part: 3 0 2 and
// 3 2 0 disagree although both add up to 5. Where no column is in parts, `rows` stays as it came
// in; if that is empty, a plain column with rows fails the last check.
failure rows_of_parts(const tal_t* table, std::vector<int64_t>* rows) {
    bool first = true;
    for (int64_t c = 0; c < tal_table_ncols(table); ++c) {
        const tal_t* column = tal_table_get_col_idx(table, c);
        if (!is_in_parts(column)) continue;
        std::vector<int64_t> mine;
        if (is_part_key(column)) {
            const tal_t* counts = tal_items(column)[1];
            mine.assign(tal_data<int64_t>(counts), tal_data<int64_t>(counts) + counts->len);
            if (part_keys(column)->len != counts->len) return tal_error("schema", "a key for each part is missing");
        } else {
            for (int64_t p = 0; p < column->len; ++p)
                mine.push_back(tal_items(column)[p] ? tal_items(column)[p]->len : 0);
        }
        if (!first && mine != *rows) return tal_error("schema", "columns have different parts");
        *rows = std::move(mine);
        first = false;
    }
    const int64_t total = std::accumulate(rows->begin(), rows->end(), int64_t{0});
    for (int64_t c = 0; c < tal_table_ncols(table); ++c) {
        const tal_t* column = tal_table_get_col_idx(table, c);
        if (!is_in_parts(column) && column->len != total) return tal_error("schema", "columns have different rows");
    }
    return {};
}

ref part_keys_of(const tal_t* table) {
    ref keys = tal_table_new(1);
    for (int64_t c = 0; c < tal_table_ncols(table) && !keys.failed(); ++c) {
        const tal_t* column = tal_table_get_col_idx(table, c);
        if (!is_part_key(column)) continue;
        const ref values = share(part_keys(column));
        keys = tal_table_add_col(std::move(keys), tal_table_col_name(table, c), values);
    }
    return keys;
}

// The key of each part in its rows.
static ref repeat_keys(tal_t* keys, const std::vector<int64_t>& rows, const std::vector<int64_t>& parts) {
    int64_t n = 0;
    for (const int64_t p : parts) n += rows[size_t(p)];
    // A list's items are pointers, so they are not filled in as raw bytes. gather() gets the
    // part's number once for each row instead: rows 3 0 2 with parts 0 2 give 0 0 0 2 2.
    if (keys->type == TAL_LIST || keys->type > TAL_ENUM) {
        std::vector<int64_t> from;
        for (const int64_t p : parts) from.insert(from.end(), size_t(rows[size_t(p)]), p);
        return gather(keys, from.data(), n);
    }
    ref out = tal_vec_like(keys, n);
    if (out.failed()) return out;
    with_width(tal_width(keys), [&]<class Item>(type_tag<Item>) {
        Item* to = tal_data<Item>(out);
        for (const int64_t p : parts) to = std::fill_n(to, rows[size_t(p)], tal_data<Item>(keys)[p]);
    });
    // Taken from all keys, so it may be set although no key of the chosen parts is null.
    out->attrs |= keys->attrs & TAL_ATTR_HAS_NULLS;
    return out;
}

// The same columns in pieces, where their items are all that there is to them.
static tal_t* in_pieces(tal_t* column, const std::vector<int64_t>& rows, const std::vector<int64_t>& parts,
                        columns_in_pieces* pieces) {
    const int8_t type = type_of_items(column);
    const auto first = std::ranges::find_if(parts, [&](int64_t p) { return rows[size_t(p)] > 0; });
    if (first == parts.end() || type <= TAL_LIST || type > TAL_ENUM) return nullptr;
    const bool keys = is_part_key(column);
    // A deque leaves its elements in place as it grows, which matters because close() stores the
    // column's own address in its header. The model is the first part that has rows, since one
    // without may have no vector.
    column_in_pieces& made = pieces->emplace_back(keys ? part_keys(column) : tal_items(column)[*first]);
    for (const int64_t p : parts) {
        if (rows[size_t(p)] == 0) continue;
        if (keys) made.repeat(part_keys(column), p, rows[size_t(p)]);
        else if (!made.add(tal_items(column)[p])) return nullptr;
    }
    return made.close();
}

ref join_parts(tal_t* column, const std::vector<int64_t>& rows, const std::vector<int64_t>& parts,
               columns_in_pieces* pieces) {
    if (pieces && is_in_parts(column)) {
        // Null means that the type or the parts do not allow pieces; then the column is joined
        // below.
        if (tal_t* made = in_pieces(column, rows, parts, pieces)) return share(made);
    }
    if (is_part_key(column)) return repeat_keys(part_keys(column), rows, parts);
    const bool plain = !is_in_parts(column);
    // The parts ascend, so as many parts as there are means all of them, and the column is already
    // the answer.
    if (plain && parts.size() == rows.size()) return share(column);
    std::vector<int64_t> start(rows.size() + 1);
    // Rows 3 0 2 make the starts 0 3 3 5: part 2 of a plain column is the slice of 2 rows from row
    // 3.
    std::partial_sum(rows.begin(), rows.end(), start.begin() + 1);
    ref some = tal_list_new(int64_t(parts.size()));
    for (const int64_t p : parts) {
        const int64_t n = rows[size_t(p)];
        if (n)
            some = tal_list_push(std::move(some),
                                 plain ? tal_vec_slice(column, start[size_t(p)], n) : share(tal_items(column)[p]));
    }
    if (some.failed()) return some;
    if (some->len == 1) return share(tal_items(some)[0]);
    const int8_t type = type_of_items(column);
    // No part gave a vector to join, so the type comes from the column itself.
    if (some->len == 0) return type == TAL_LIST ? tal_list_new(0) : tal_vec_new(type, 0);
    ref joined = join_alike(some);
    return joined ? std::move(joined) : tal_error("schema", "parts of a column have different types");
}

// The columns' rows in all parts.
static failure every_part(const tal_t* table, std::vector<int64_t>* rows, std::vector<int64_t>* parts) {
    if (failure problem = rows_of_parts(table, rows)) return problem;
    parts->resize(rows->size());
    std::iota(parts->begin(), parts->end(), 0);
    return {};
}

ref without_parts(tal_t* table) {
    if (!has_parts(table)) return share(table);
    std::vector<int64_t> rows, all;
    if (failure problem = every_part(table, &rows, &all)) return problem;
    return map_columns(table, [&](tal_t* column) { return join_parts(column, rows, all); });
}

ref without_parts(const tal_t* table, tal_t* column) {
    if (!is_in_parts(column)) return share(column);
    std::vector<int64_t> rows, all;
    if (failure problem = every_part(table, &rows, &all)) return problem;
    return join_parts(column, rows, all);
}
