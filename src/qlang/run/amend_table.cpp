// Amending tables: columns by name, rows by number, and both at once in either order.
#include <vector>

#include "ops/rows/fill.h"
#include "ops/rows/texts.h"
#include "ops/rows/write.h"
#include "qlang/behaviour/enumerate.h"
#include "qlang/behaviour/sought_rows.h"
#include "qlang/run/amend.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"
#include "qlang/values/word_row.h"

namespace {

// Takes the column out of the table, changes it and puts it back. When the change fails, the
// column returns to its place and `table` is handed back, which amend_columns counts on when it
// undoes earlier columns. A name that is not there yet makes a new column only when the whole
// column is assigned without f; otherwise it is an index error.
ref amend_column(ref&& table, int64_t name, q_path path, const q_change& c, tal_t* y) {
    int64_t at = tal_table_find_col(table, name);
    if (at < 0 && (!path.empty() || c.f)) return q_err(Q_ERR_INDEX);
    ref column = at < 0 ? ref() : share(tal_table_get_col_idx(table, at));
    const bool first = tal_table_ncols(table) == 0; // it decides how many rows there are
    int64_t rows = tal_table_nrows(table);
    ref out = tal_cow(std::move(table));
    if (out.failed()) return out;
    if (at >= 0) tal_table_set_col_idx(out, at, &__tal_null); // so that the column is held here alone
    ref fitting;
    // Symbols are fitted to the column before they are stored. y then points into `fitting`, which
    // must live until the change is done; a failed fit is caught in the next statement, before y
    // is used.
    if (at >= 0 && y && !path.empty() && !c.f && (column->type == TAL_ENUM || column->type == TAL_SYM)) {
        fitting = q_enum_fit(column, y, name);
        y = fitting;
    }
    ref changed = fitting && fitting.failed() ? std::move(fitting)
                  : path.empty()              ? c.apply(column, y)
                                              : q_amend(std::move(column), path[0], path.subspan(1), c, y);
    // Only a whole column needs these checks. In a table of three rows 5 becomes 5 5 5, while 1 2
    // is a length error; a table without columns takes a list of any length.
    if (!changed.failed() && path.empty()) {
        if (changed->type >= TAL_DICT) changed = q_err(Q_ERR_TYPE);
        else if (changed->type < 0) changed = q_table_bcast_col(changed, rows);
        else if (q_count(changed) != rows && !first) changed = q_err(Q_ERR_LENGTH);
    }
    if (changed.failed()) {
        if (at >= 0) tal_table_set_col_idx(out, at, column);
        table = std::move(out);
        return changed;
    }
    if (at < 0) return tal_table_add_col(std::move(out), name, changed);
    tal_table_set_col_idx(out, at, changed);
    return out;
}

// What a row, or a table of rows, has for a column; null when that is nothing.
ref part_for(tal_t* rows, int64_t column) {
    if (rows->type == TAL_TABLE) return share(tal_table_get_col(rows, column));
    const int64_t at = tal_dict_find_sym(rows, column);
    return at < 0 ? ref() : q_item(tal_dict_vals(rows), at);
}

// One row of values that their columns take as they are changes where it lies. False when it is another.
bool store_row(ref& table, tal_t* i, tal_t* row, ref& problem) {
    // False promises that the table was not touched, so every check comes before the first change.
    // True means that the matter is settled here, well or with `problem` set.
    const int64_t n = tal_table_ncols(table);
    int64_t p = 0;
    if (i->type >= 0 || !q_type_count_i64(i, &p) || p < 0 || p >= tal_table_nrows(table)) return false;
    if (!q_type_is_plain_dict(row) && (!is_collection(row) || row->len != n)) return false;
    std::vector<ref> cells;
    auto is_list_item = [](const tal_t* column, const tal_t* cell) {
        return column->type == TAL_LIST && is_collection(cell); // strings and other lists
    };
    for (int64_t k = 0; k < n; ++k) {
        const tal_t* column = tal_table_get_col_idx(table, k);
        if (column->type == TAL_STR) return false;
        cells.push_back(row->type == TAL_DICT ? part_for(row, tal_table_col_name(table, k)) : q_item(row, k));
        const ref& cell = cells.back();
        if (cell && !is_list_item(column, cell) && (cell->type >= 0 || !takes_items(column, cell))) return false;
    }
    ref out = tal_cow(std::move(table));
    if (out.failed()) return problem = std::move(out), true;
    // Each column that changes is made this table's own before any cell is written. A failure in
    // this loop thus leaves the values as they were, and the next loop has no failure to handle.
    for (int64_t k = 0; k < n && !problem; ++k) {
        if (!cells[size_t(k)]) continue;
        ref column = share(tal_table_get_col_idx(out, k));
        tal_table_set_col_idx(out, k, &__tal_null);
        ref own = with_room(std::move(column), 0);
        if (own.failed()) problem = std::move(own);
        tal_table_set_col_idx(out, k, problem ? column : own);
    }
    for (int64_t k = 0; k < n && !problem; ++k) {
        ref& cell = cells[size_t(k)];
        tal_t* column = tal_table_get_col_idx(out, k);
        if (cell && is_list_item(column, cell)) tal_vec_touch(column), owner(tal_items(column)[p]) = std::move(cell);
        else if (cell) store_items(column, &p, 1, cell);
    }
    table = std::move(out);
    return true;
}

// What each of several columns gets of y: the part of its name, the part in its place, or y whole. Behind a
// list of rows, or behind all of them, y has an item for each row.
ref parts_for(const tal_t* table, tal_t* names, tal_t* rows, bool rows_first, tal_t* y) {
    const int64_t n = names->len;
    q_results parts(n);
    if (y->type == TAL_DICT || y->type == TAL_TABLE) {
        for (int64_t k = 0; k < n; ++k) {
            ref part = part_for(y, tal_sym_at(names, k));
            if (!parts.add(part ? std::move(part) : q_err(Q_ERR_INDEX))) break;
        }
        return parts.done_as_list();
    }
    // With rows 0 1 first and columns a and b behind them, y as (1 2;3 4) has a row in each item:
    // a gets 1 3 and b gets 2 4. With the names first, a would get 1 2 and b 3 4.
    const bool by_row = rows_first && (q_index_elided(rows) || rows->type >= 0), each = q_iterates(y);
    const int64_t count = !by_row ? n : q_index_elided(rows) ? tal_table_nrows(table) : q_count(rows);
    if (each && y->len != count) return q_err(Q_ERR_LENGTH);
    for (int64_t k = 0; k < n; ++k) {
        // A plain vector behind several rows goes whole to every column: 5 6 for rows 0 1 puts 5
        // into row 0 and 6 into row 1 of each.
        if (!each || (by_row && y->type != TAL_LIST)) {
            if (!parts.add(share(y))) break;
            continue;
        }
        if (!by_row) {
            if (!parts.add(q_item(y, k))) break;
            continue;
        }
        q_results cells(count);
        // Under a single name an item of y may itself be the cell, such as a string for a column
        // of strings; it is then stored whole and not taken for a row of cells.
        const tal_t* only = n == 1 ? tal_table_get_col(table, tal_sym_at(names, 0)) : nullptr;
        for (tal_t* row : std::span(tal_items(y), size_t(count))) {
            const bool has_cells = q_iterates(row) && !(only && q_fits_cell(only, row));
            if (has_cells && q_count(row) != n) return q_err(Q_ERR_LENGTH);
            if (!cells.add(has_cells ? q_item(row, k) : share(row))) break;
        }
        if (!parts.add(cells.done())) break;
    }
    return parts.done_as_list();
}

// The caller's table stays whole when a column fails: it is shared meanwhile, or, where only some items of plain
// vectors change, those are put back.
ref amend_columns(ref&& table, tal_t* names, q_path path, const q_change& c, tal_t* parts) {
    // Working in place needs an index that picks rows, and plain vectors without the sorted or
    // index attribute. Otherwise `out` shares the table, so that amend_column copies before it
    // writes and the caller's table stays as it was.
    bool in_place = !path.empty() && !q_index_elided(path[0]);
    for (int64_t k = 0; k < names->len && in_place; ++k) {
        const tal_t* column = tal_table_get_col(table, tal_sym_at(names, k));
        in_place = column && tal_is_vector(column) && !(column->attrs & (TAL_ATTR_SORTED | TAL_ATTR_INDEX));
    }
    std::vector<ref> before;
    before.reserve(size_t(names->len)); // from here on nothing may be thrown
    ref out = in_place ? std::move(table) : table.share();
    for (int64_t k = 0; k < names->len; ++k) {
        const int64_t name = tal_sym_at(names, k);
        if (in_place) before.push_back(q_index_at(tal_table_get_col(out, name), path[0]));
        ref next = amend_column(std::move(out), name, path, c, parts ? tal_items(parts)[k] : nullptr);
        if (!next.failed()) {
            out = std::move(next);
            continue;
        }
        if (!in_place) return next;
        // The column that failed was put back by amend_column, so the undoing starts with the one
        // before. It runs backwards: if a name comes twice, its oldest saved items are written
        // last. `before` holds whole items at these rows, so any deeper index is left off the
        // path.
        while (k-- > 0) {
            ref restored = amend_column(std::move(out), tal_sym_at(names, k), path.first(1), {}, before[size_t(k)]);
            if (!restored.failed()) out = std::move(restored);
        }
        table = std::move(out);
        return next;
    }
    table = ref();
    return out;
}

bool works_by_item(const q_op_row* row) { return row && row->family == q_family::atomic; }

// A function that may look at a row as a whole gets each as a dictionary.
ref amend_row_by_row(ref&& table, tal_t* i, const q_change& c, tal_t* y) {
    // Several rows are taken one at a time through q_amend_each. For one row, f gets the old row
    // as a dictionary, and its answer is stored by a change without f, so that f is not applied
    // again.
    int64_t p = 0;
    if (q_index_elided(i) || i->type >= 0) {
        const ref rows = q_index_elided(i) ? first_numbers(tal_table_nrows(table)) : share(i);
        return rows.failed() ? rows.share() : q_amend_each(std::move(table), rows, {}, c, y);
    }
    if (!q_type_count_i64(i, &p) || p < 0 || p >= tal_table_nrows(table)) return q_err(Q_ERR_INDEX);
    const ref old = q_table_row_at(table, p), row = old.failed() ? old.share() : c.apply(old, y);
    return row.failed() ? row.share() : q_amend(std::move(table), i, {}, {}, row);
}

} // namespace

ref q_amend_table(ref&& x, tal_t* i, q_path rest, const q_change& c, tal_t* y) {
    if (y && y->type == TAL_STR) {
        const ref cells = texts_as_list(y);
        return cells.failed() ? cells.share() : q_amend_table(std::move(x), i, rest, c, cells);
    }
    if (!q_index_elided(i) && i->type == -TAL_SYM) return amend_column(std::move(x), i->i64, rest, c, y);
    const bool names_first = !q_index_elided(i) && i->type == TAL_SYM;
    if (names_first || (!rest.empty() && (q_index_elided(rest[0]) || rest[0]->type == TAL_SYM))) {
        // Several columns, before their rows or behind them.
        std::vector<tal_t*> path(rest.begin(), rest.end());
        // From here the path runs from the rows inwards, whichever came first: for rows 2 3 with
        // names behind them, 2 3 takes the place of the names, which is what amend_column expects.
        if (!names_first) path[0] = i;
        ref names = names_first ? share(i) : q_index_elided(rest[0]) ? table_colnames(x) : share(rest[0]);
        ref parts = names.failed() ? std::move(names) : y ? parts_for(x, names, i, !names_first, y) : ref();
        return parts.failed() ? std::move(parts) : amend_columns(std::move(x), names, path, c, parts);
    }
    if (!rest.empty() && rest[0] && rest[0]->type == -TAL_SYM) {
        // Rows, then a column: one column changes, at these rows.
        std::vector<tal_t*> path(rest.begin(), rest.end());
        path[0] = i;
        return amend_column(std::move(x), rest[0]->i64, path, c, y);
    }
    const bool numbers = q_index_elided(i) || ((i->type < 0 || is_collection(i)) && std::abs(i->type) != TAL_B8);
    if (!rest.empty() || !numbers) return q_err(Q_ERR_TYPE);
    if (!q_index_elided(i) && i->type == TAL_LIST) return q_amend_each(std::move(x), i, rest, c, y);
    if (c.f && !works_by_item(c.row)) return amend_row_by_row(std::move(x), i, c, y);
    // Rows, column by column.
    const bool many = q_index_elided(i) || i->type >= 0;
    const bool named = y && (y->type == TAL_DICT || y->type == TAL_TABLE);
    if (named && !q_fits_names(x, y)) return q_err(Q_ERR_INDEX);
    ref cells, parts;
    if (y && !named && !many) {
        cells = q_as_row(x, y);
        if (cells.failed()) return cells;
        y = cells;
    }
    // Tried before x is shared below, since a second holder would force a copy. When it answers
    // false, x is unchanged and the row goes in column by column.
    if (ref problem; !c.f && !q_index_elided(i) && store_row(x, i, y, problem))
        return problem ? std::move(problem) : std::move(x);
    if (y && !named && is_collection(y)) {
        const ref names = table_colnames(x);
        parts = names.failed() ? names.share() : parts_for(x, names, i, true, y);
        if (parts.failed()) return parts;
    } else if (!named && !c.f) {
        return q_err(Q_ERR_LENGTH);
    }
    // x keeps the old table until all columns are done, so a return from inside the loop leaves
    // the caller's table whole.
    ref out = x.share();
    for (int64_t k = 0; k < tal_table_ncols(x); ++k) {
        int64_t name = tal_table_col_name(x, k);
        ref cell = named ? part_for(y, name) : parts ? share(tal_items(parts)[k]) : share(y);
        if (named && !cell) continue;
        // A list under a name that fits one cell of the column, such as a string for a column of
        // strings, is repeated for each row rather than dealt out over the rows.
        if (many && named && y->type == TAL_DICT && is_collection(cell) &&
            q_fits_cell(tal_table_get_col_idx(x, k), cell))
            cell = q_table_bcast_col(cell, q_index_elided(i) ? tal_table_nrows(x) : i->len);
        if (cell.failed()) return cell;
        ref next = amend_column(std::move(out), name, {&i, 1}, c, cell);
        if (next.failed()) return next;
        out = std::move(next);
    }
    x = ref();
    return out;
}
