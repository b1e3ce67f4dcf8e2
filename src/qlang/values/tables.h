// Tables as q sees them: the engine's table, and a keyed table as a dictionary of two. Rows, cells
// and whole-table steps that every table verb, join and qSQL form stands on.
#pragma once

#include <optional>
#include <vector>

#include "ops/rows/gather.h"
#include "qlang/values/type_letters.h"

// A table or keyed table given as a value or by its variable's name; null for anything else, which
// verbs answer with 'type. `name` is -1 when it was a value.
tal_t* q_table_operand(tal_t* x, int64_t* name);
ref q_table_open(tal_t* x, int64_t* name = nullptr); // the same, flattened; 'type for anything else

ref q_table_of(std::initializer_list<const char*> names, ref* columns); // made of columns that are taken over
ref q_table_flatten(tal_t* table);                                      // key columns first; a plain table as it is
ref q_table_from_dict(tal_t* dict);                // from names and columns; 'length for columns of unequal length
ref table_colnames(tal_t* table);                  // of a keyed table too
ref q_lacks_column(q_err_kind kind, int64_t name); // the error
std::vector<tal_t*> q_table_columns(const tal_t* table); // borrowed
// The column of that name, or null: most likely it stands at place i, since tables that meet are mostly alike.
inline tal_t* q_column_near(const tal_t* table, int64_t name, int64_t i) {
    return tal_table_col_name(table, i) == name ? tal_table_get_col_idx(table, i) : tal_table_get_col(table, name);
}
int sym_ids(const tal_t* x, int64_t ids[64]); // up to 64 names; -1 when x is no list of names

ref q_table_row_at(tal_t* table, int64_t i); // a dictionary; nulls for a row that is not there
// The same written over another record, where nobody holds that and it has the same fields; false for all others.
bool q_table_row_over(tal_t* record, const tal_t* table, int64_t i);
// The rows of a table one after the other. What nobody has kept of the last one serves again.
class q_row_reader {
public:
    explicit q_row_reader(tal_t* table); // or null, of which no row is asked for
    ref at(int64_t i);

private:
    bool refill(int64_t i);

    tal_t* table;
    enum : uint8_t { any, atoms, one_type } kind = any; // of what a row has in it
    ref last;
};
std::optional<ref> q_table_at(tal_t* table, tal_t* index); // rows by number; nothing when index is of another kind
ref q_table_bcast_col(tal_t* x, int64_t n);                // a column of one value
ref rows_col(ref cells);                                   // a list of cells as a column; dictionaries stay a list
ref null_cell_like(tal_t* column);

// Atoms of one type that a list is left with are a vector.
ref q_column_settled(ref column);

// A table of f(column) for each column; 'type where f has no answer.
template <class F>
ref q_table_map_cols(tal_t* table, F&& f) {
    return map_columns(table, [&](tal_t* column) {
        ref made = f(column);
        return made ? q_column_settled(std::move(made)) : q_err(Q_ERR_TYPE);
    });
}

// One item of anything, the null of its type for a place that it does not have.
ref q_join_item(tal_t* x, int64_t i);

ref q_flip(tal_t* x);                        // `flip`
ref q_key_by(int64_t columns, tal_t* table); // the first ones are keys, also where no other is left

// A table that lies elsewhere, from the names of its columns and of its place; installed by stored tables.
inline ref (*q_flip_stored)(tal_t* names, tal_t* place) = nullptr;
