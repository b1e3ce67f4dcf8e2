/*
 * Decides how a value stands for rows of a table and splits it into one sought column for each
 * column of the table. The q_probe constructor turns a table, dictionary, list of rows or single
 * row into a list of columns, puts named ones in the table's order and fills `keys` and `columns`
 * side by side. q_fits_cell is the test beneath it: it tells a cell from a column, and so one row
 * from many. After the search, `answer` unwraps the position when one row was asked for.
 */
#include "qlang/behaviour/sought_rows.h"

#include "qlang/behaviour/indexing.h"
#include "qlang/behaviour/search.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"
#include <algorithm>
#include <span>

namespace {

// A list whose items are rows, not one row with lists in it and not a list of columns.
bool is_rows(tal_t* table, tal_t* y) {
    // Only the first item is looked at: a null or an atom there means that this is no list of
    // rows.
    if (y->type != TAL_LIST || !y->len || !tal_items(y)[0] || tal_is_atom(tal_items(y)[0])) return false;
    if (q_fits_row(table, y)) return false;
    // Where the first column itself holds lists, a list as first item proves nothing, so that item
    // must fit as a whole row.
    return !q_index_is_nested(tal_table_get_col_idx(table, 0)) || q_fits_row(table, tal_items(y)[0]);
}

} // namespace

bool q_fits_cell(const tal_t* column, const tal_t* x) {
    if (!is_collection(x) && x->type != TAL_TABLE) return true;
    if (column->type == TAL_STR && column->len) return q_index_depth(x) == 1;
    if (column->type == TAL_STR || (column->type == TAL_LIST && column->len == 0)) return x->type == TAL_CHARV;
    if (column->type != TAL_LIST) return false;
    const int64_t depth = q_index_depth(x);
    // The first item speaks for all, unless it is an atom among lists.
    const std::span items(tal_items(column), size_t(column->len));
    // A nested column takes text of any kind, or a value as deep as its first item.
    if (q_index_rank(items[0])) return x->type == TAL_CHARV || q_index_depth(items[0]) == depth;
    return std::ranges::any_of(items, [depth](const tal_t* item) { return q_index_depth(item) == depth; });
}

bool q_fits_names(const tal_t* table, tal_t* rows) {
    const bool many = rows->type == TAL_TABLE;
    const tal_t* names = tal_dict_keys(rows);
    if (!many && names->type != TAL_SYM) return false;
    for (int64_t i = 0, n = many ? tal_table_ncols(rows) : names->len; i < n; ++i) {
        const int64_t name = many ? tal_table_col_name(rows, i) : tal_sym_at(names, i);
        // The same position is tried first, so the search by name runs only where the order
        // differs. Columns that `rows` lacks do not matter.
        if (name != tal_table_col_name(table, i) && tal_table_find_col(table, name) < 0) return false;
    }
    return true;
}

bool q_fits_row(const tal_t* table, tal_t* x) {
    const int64_t n = tal_table_ncols(table);
    bool fits = is_collection(x) && x->len == n;
    for (int64_t k = 0; k < n && fits; ++k) {
        const ref item = q_item(x, k);
        fits = q_fits_cell(tal_table_get_col_idx(table, k), item);
    }
    return fits;
}

ref q_as_row(const tal_t* table, tal_t* x) {
    const bool is_cell = tal_table_ncols(table) == 1 && q_fits_cell(tal_table_get_col_idx(table, 0), x);
    return is_cell ? tal_list_of(share(x)) : share(x);
}

q_probe::q_probe(tal_t* table, tal_t* y) {
    int64_t count = tal_table_ncols(table);
    if (count == 0) {
        problem = q_err(Q_ERR_TYPE);
        return;
    }
    const bool has_columns = q_type_is_table(y);
    ref probe = share(y), place; // by column of the table: where it stands in the probe
    if (has_columns) probe = tal_table_to_dict(y);
    else if (q_type_is_dict(y)) probe = share(y);
    else if (is_rows(table, y)) probe = q_flip(y);
    else probe = q_as_row(table, y);
    // An atom that q_as_row did not wrap, as with a table of two columns, ends here with 'type.
    if (!probe.failed() && !q_iterates(probe) && !q_type_is_dict(probe)) problem = q_err(Q_ERR_TYPE);
    if (problem || probe.failed()) {
        if (!problem) problem = std::move(probe);
        return;
    }
    bool named = q_type_is_dict(probe);
    if (named) {
        ref names = table_colnames(table);
        place = q_search_find(tal_dict_keys(probe), names);
        if (place.failed() || place->type != TAL_I64) {
            problem = q_err(Q_ERR_TYPE);
            return;
        }
        probe = share(tal_dict_vals(probe));
    }
    if (q_count(probe) != count) {
        problem = q_err(named ? Q_ERR_TYPE : Q_ERR_LENGTH);
        return;
    }
    for (int64_t j = 0; j < count; ++j) {
        int64_t from = named ? tal_data<int64_t>(place)[j] : j;
        // A name that the probe lacks has a position outside its keys, which becomes 'type.
        ref column = from < count ? q_item(probe, from) : q_err(Q_ERR_TYPE);
        // A cell becomes a list of one and leaves `rows` and `single` alone. Columns of a table
        // skip this test, so even a table of one row is answered with a list.
        if (!column.failed() && !has_columns && q_fits_cell(tal_table_get_col_idx(table, j), column)) {
            column = q_enlist(column);
        } else if (!column.failed()) {
            const int64_t length = q_count(column);
            // The first real column sets `rows` and later ones must match it. With a: 1 2 3 and b:
            // 5, a gives 3 rows and b stays one item for all three.
            if (!single && length != rows) column = q_err(Q_ERR_LENGTH);
            else rows = length, single = false;
        }
        if (column.failed()) {
            problem = std::move(column);
            return;
        }
        keys.push_back(share(tal_table_get_col_idx(table, j)));
        columns.push_back(std::move(column));
    }
}

ref q_probe::answer(ref positions) const {
    if (positions.failed() || !single) return positions;
    return q_item(positions, 0);
}

ref q_keys_at(tal_t* keys, tal_t* positions) { return q_typed_empty_like(q_index_at(keys, positions), keys); }
