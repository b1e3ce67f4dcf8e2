// Whatever form new rows come in, they become columns like those of the table.
#include <vector>

#include "qlang/behaviour/append.h"
#include "qlang/behaviour/dollar.h"
#include "qlang/behaviour/enumerate.h"
#include "qlang/behaviour/sought_rows.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"

namespace {

// Gives the word for a column's type in error messages. A list counts as text by its first item
// alone, so an empty list is "list", as is a type that is not positive or lies outside type_infos.
const char* type_name(tal_t* column) {
    if (column->type == TAL_STR ||
        (column->type == TAL_LIST && q_count(column) > 0 && tal_items(column)[0]->type == TAL_CHARV))
        return "text";
    return column->type > 0 && size_t(column->type) < type_infos.size() ? type_infos[size_t(column->type)].name
                                                                        : "list";
}

// Names go by position, so the columns must stand in the table's order. A failed column becomes
// the result, which lets callers push failures without looking at them.
ref table_like(const tal_t* table, std::vector<ref>& columns) {
    ref out = tal_table_new(int64_t(columns.size()));
    for (size_t k = 0; k < columns.size() && !out.failed(); ++k) {
        if (columns[k].failed()) return std::move(columns[k]);
        out = tal_table_add_col(std::move(out), tal_table_col_name(table, int64_t(k)), columns[k]);
    }
    return out;
}

// For rows that have a column which the table lacks.
ref unknown_column(const tal_t* table, tal_t* rows) {
    // Both branches must give a ref: a dictionary's keys belong to it, so they are shared here.
    const ref names = rows->type == TAL_TABLE ? table_colnames(rows) : share(tal_dict_keys(rows));
    for (int64_t i = 0; !names.failed() && i < names->len; ++i) {
        const int64_t name = tal_sym_at(names, i);
        if (tal_table_find_col(table, name) < 0)
            return tal_error("mismatch", "no column %s", std::string(tal_sym_text(name)).c_str());
    }
    // Reached when the names cannot be read or the table knows each of them, so that there is no
    // column to blame.
    return q_err(Q_ERR_MISMATCH);
}

ref from_table(tal_t* table, tal_t* rows, bool fill) {
    ref flat = q_table_flatten(rows);
    if (flat.failed()) return flat;
    if (!q_fits_names(table, flat)) return unknown_column(table, flat);
    std::vector<ref> columns;
    for (int64_t k = 0; k < tal_table_ncols(table); ++k) {
        // Columns are gathered in the table's order, whatever order the rows have, as table_like
        // needs.
        tal_t* column = q_column_near(flat, tal_table_col_name(table, k), k);
        if (!column && !fill) return q_err(Q_ERR_MISMATCH);
        if (column) {
            columns.push_back(share(column));
        } else {
            // With fill, a missing column becomes one null of the table's kind, repeated for as
            // many rows as came in.
            ref null = null_cell_like(tal_table_get_col_idx(table, k));
            columns.push_back(null.failed() ? std::move(null) : q_table_bcast_col(null, tal_table_nrows(flat)));
        }
    }
    return table_like(table, columns);
}

ref from_dict(tal_t* table, tal_t* row, bool fill) {
    tal_t* names = tal_dict_keys(row);
    if (!names || names->type != TAL_SYM) return q_err(Q_ERR_TYPE);
    if (!q_fits_names(table, row)) return unknown_column(table, row);
    std::vector<ref> columns;
    for (int64_t k = 0; k < tal_table_ncols(table); ++k) {
        int64_t at = tal_dict_find_sym(row, tal_table_col_name(table, k));
        if (at < 0 && !fill) return q_err(Q_ERR_MISMATCH);
        ref cell = at < 0 ? null_cell_like(tal_table_get_col_idx(table, k)) : q_item(tal_dict_vals(row), at);
        // One row, so each cell becomes a column of length 1.
        columns.push_back(cell.failed() ? std::move(cell) : q_table_bcast_col(cell, 1));
    }
    return table_like(table, columns);
}

// A list with an item for each column, cells repeated for all rows. Nothing when it is no such list.
std::optional<ref> from_columns(tal_t* table, tal_t* list) {
    // Stays -1 until an item is no cell of its column; that item's length is then the row count
    // for all. The caller has made sure that the first item is no cell, so it is known after the
    // first round. With (1 2 3;5), where 5 is a cell, rows is 3 and 5 is repeated three times.
    int64_t rows = -1;
    std::vector<ref> columns;
    for (int64_t k = 0; k < list->len; ++k) {
        ref item = q_item(list, k);
        if (item.failed()) return item;
        // A table or dictionary among the items means that these are no columns; the caller then
        // reads the list as rows.
        if (item->type == TAL_TABLE || item->type == TAL_DICT) return std::nullopt;
        if (!q_fits_cell(tal_table_get_col_idx(table, k), item)) {
            if (rows >= 0 && item->len != rows) return q_err(Q_ERR_LENGTH);
            rows = item->len;
        }
        columns.push_back(std::move(item));
    }
    for (int64_t k = 0; k < list->len; ++k) {
        if (q_fits_cell(tal_table_get_col_idx(table, k), columns[k])) columns[k] = q_table_bcast_col(columns[k], rows);
    }
    return table_like(table, columns);
}

// Turns rows into columns: first each row is brought to one item per column, then cell k of each
// row is gathered into column k. With single the whole list is one row. An empty list otherwise
// gives columns without cells.
ref from_rows(tal_t* table, tal_t* list, bool single) {
    int64_t count = tal_table_ncols(table), n = single ? 1 : list->len;
    std::vector<ref> rows;
    for (int64_t i = 0; i < n; ++i) {
        ref row = single ? share(list) : q_item(list, i);
        if (!row.failed()) row = q_as_row(table, row);
        if (row.failed()) return row;
        // Checked before any cell is read, so that q_item below has an item k in each row.
        if (!is_collection(row) || row->len != count) return q_err(Q_ERR_LENGTH);
        rows.push_back(std::move(row));
    }
    std::vector<ref> columns;
    for (int64_t k = 0; k < count; ++k) {
        q_results cells(n);
        for (const ref& row : rows) {
            if (!cells.add(q_item(row, k))) break;
        }
        columns.push_back(rows_col(cells.done_as_list()));
    }
    return table_like(table, columns);
}

} // namespace

// Finds out which form the rows have, and the order of the tests decides where a list could be
// read in two ways: one row first, then columns, then a list of rows.
ref q_table_rows_normalize(tal_t* table, tal_t* rows, bool fill) {
    int64_t count = tal_table_ncols(table);
    if (!rows) return q_err(Q_ERR_TYPE);
    if (count == 0) { // the first rows bring the columns
        // A dictionary is one record, and its keys become the column names.
        if (q_type_is_plain_dict(rows) && tal_dict_keys(rows)->type == TAL_SYM) return q_collect(&rows, 1);
        return q_is_any_table(rows) ? q_table_flatten(rows) : q_err(Q_ERR_TYPE);
    }
    if (q_is_any_table(rows)) return from_table(table, rows, fill);
    if (rows->type == TAL_DICT) return from_dict(table, rows, fill);
    if (!is_collection(rows)) {
        // An atom can only be a whole row where the table has one column.
        if (count != 1) return q_err(Q_ERR_TYPE);
        std::vector<ref> columns;
        columns.push_back(q_table_bcast_col(rows, 1));
        return table_like(table, columns);
    }
    if (rows->type == TAL_ENUM) return q_err(Q_ERR_TYPE);
    if (count == 1 && q_fits_cell(tal_table_get_col_idx(table, 0), rows)) return from_rows(table, rows, true);
    // An empty list has no first item; it passes the tests below and ends in from_rows with no
    // rows.
    ref first = rows->len ? q_item(rows, 0) : ref();
    if (first && first.failed()) return first;
    // When the first item is a cell of the first column, the list is a single row: 1 2 for two
    // columns of longs.
    if (first && q_fits_cell(tal_table_get_col_idx(table, 0), first)) return from_rows(table, rows, true);
    // A square list is ambiguous: (1 2;3 4) for two columns of longs gives the columns 1 2 and 3
    // 4. With fill it is read as the rows 1 2 and 3 4 instead.
    if (!fill && rows->len == count) {
        if (std::optional<ref> out = from_columns(table, rows)) return std::move(*out);
    }
    return from_rows(table, rows, false);
}

// Brings columns to the types of the table's. They are matched by position, so the rows must
// already be in the table's order, as q_table_rows_normalize leaves them.
ref q_table_rows_typed(tal_t* table, tal_t* rows) {
    if (tal_table_ncols(table) == 0) return share(rows);
    std::vector<ref> columns;
    for (int64_t k = 0; k < tal_table_ncols(rows); ++k) {
        tal_t *to = tal_table_get_col_idx(table, k), *from = tal_table_get_col_idx(rows, k);
        // Enumerations come first: the next branch shares columns of equal type and would let one
        // pass without q_enum_fit.
        if (to && to->type == TAL_ENUM && q_count(from) > 0) {
            ref column = share(to);
            columns.push_back(q_enum_fit(column, from, tal_table_col_name(table, k)));
        } else if (!to || q_count(from) <= 0 || to->type == from->type || !tal_is_vector(to) || to->type == TAL_STR) {
            // Nothing to convert: no items, the same type already, or a table column that is text
            // or no typed vector.
            columns.push_back(share(from));
        } else if (to->type == TAL_SYM && from->type == TAL_ENUM) {
            columns.push_back(q_enum_decay(from));
        } else if (q_cast_on_store(to->type, from->type)) {
            columns.push_back(q_dollar_cast(to->type, from));
        } else {
            const std::string name(tal_sym_text(tal_table_col_name(table, k)));
            // The table's type is named first, then that of the new rows. Columns converted so far
            // go with the vector, and the table has not been touched.
            return tal_error("type", "column %s is %s, not %s", name.c_str(), type_name(to), type_name(from));
        }
    }
    return table_like(table, columns);
}
