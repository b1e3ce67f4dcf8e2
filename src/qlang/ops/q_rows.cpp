/*
 * Brings a value to be looked up in a table into one column per table column, pairing them in
 * `keys` and `columns`. The constructor takes an atom, a row, a list of rows, a dictionary or a
 * table. It stores an error in `problem` and stops at the first misfit, so `problem` must be
 * checked before the columns are used. `answer` then shapes the positions found.
 */
#include "qlang/ops/q_rows.h"

#include "qlang/ops/q_fill.h"
#include "qlang/ops/q_find.h"
#include "qlang/run/q_index.h"
#include "qlang/values/q_list.h"
#include "qlang/values/q_table.h"

q_probe::q_probe(tal_t* table, tal_t* y) {
    int64_t count = tal_table_ncols(table);
    if (count == 0) {
        problem = q_err(Q_ERR_TYPE);
        return;
    }
    ref probe = share(y), place;                // by column of the table: where it stands in the probe
    if (!q_iterates(y) && !q_type_is_dict(y)) { // an atom is a row of one column
        if (count == 1) probe = q_enlist_wrap(&y, 1);
        else problem = q_err(Q_ERR_TYPE);
    } else if (y->type == TAL_LIST && y->len && tal_items(y)[0] && !tal_is_atom(tal_items(y)[0])) {
        // A list of rows, turned into columns; but a row itself where the first column holds lists.
        if (!q_index_is_nested(tal_table_get_col_idx(table, 0))) probe = q_flip_wrap(y);
    } else if (q_type_is_table(y)) {
        probe = q_table_to_dict(y);
    }
    if (problem || probe.failed()) {
        if (!problem) problem = std::move(probe);
        return;
    }
    bool named = q_type_is_dict(probe);
    if (named) {
        ref names = table_colnames(table);
        // For each table column, its position among the probe's keys: columns a b against keys b a
        // give 1 0.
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
        // A name the probe lacks is found at `count`, past its last key, and so becomes an error
        // here.
        ref column = from < count ? q_item(probe, from) : q_err(Q_ERR_TYPE);
        if (!column.failed() && !q_is_list(column)) {
            tal_t* one = column;
            column = q_enlist_wrap(&one, 1);
        } else if (!column.failed()) {
            // Once a list has set `rows`, a later list of another length is refused; a list of
            // even one item clears `single`.
            if (!single && column->len != rows) column = q_err(Q_ERR_LENGTH);
            else rows = column->len, single = false;
        }
        if (column.failed()) {
            problem = std::move(column);
            return;
        }
        keys.push_back(share(tal_table_get_col_idx(table, j)));
        columns.push_back(std::move(column));
    }
}

// A probe of atoms alone is one row, so its answer is the bare position, not a list of one; errors
// pass through.
ref q_probe::answer(ref positions) const {
    if (positions.failed() || !single) return positions;
    return q_item(positions, 0);
}

ref q_keys_at(tal_t* keys, tal_t* positions) { return q_typed_empty_like(q_index_at(keys, &positions, 1), keys); }
