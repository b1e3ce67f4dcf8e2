// New rows for a table. They come as a row, a list of rows, a list of columns, a dictionary or a table, and
// are first brought into the table's own columns; then the columns grow where they lie.
//
// What can fail happens before anything changes: a table is extended whole or stays as it was.
#pragma once

#include <optional>

#include "qlang/values/type_letters.h"

inline bool q_is_any_table(const tal_t* x) { return q_type_is_table(x) || q_type_is_keyed(x); }

// A table with the columns of `table`, in their order. `fill`: missing columns become nulls, and a list whose
// first item is no atom is a list of rows; else they are 'mismatch, and it is a list of columns.
ref q_table_rows_normalize(tal_t* table, tal_t* rows, bool fill);
// Its columns in the types of the table's: int and long go into each other, symbols into enumerations.
ref q_table_rows_typed(tal_t* table, tal_t* rows);

// Behind the rows of the table. Columns that cannot take the items become lists.
ref q_table_append(ref&& table, tal_t* rows);
// One row whose cells are atoms of just the columns' types. False when the row is anything else.
bool q_table_append_atoms(tal_t* table, tal_t* row);

// Rows by key: keyed like `keyed`. A known key's row is replaced, in the columns whose bit is set in `present`
// (all without it); new keys come behind. `insert`: no key may be known.
ref q_table_put(ref&& keyed, tal_t* rows, bool insert, tal_t* present = nullptr);

// Whether a vector's items are words as keys have them, which can get a table of their own (vec/keys.h).
bool q_has_key_words(const tal_t* keys);

// One row as a list of atoms of just the columns' types, where the keys have an index. Nothing when the row or the
// table is anything else.
std::optional<ref> q_table_put_atoms(ref& keyed, tal_t* row, bool insert);

// The same for the table of a variable that alone holds it and is at hand: one row of atoms, which a key's old row may give
// way to unless it is an insertion. False where nothing has happened.
bool q_add_row_at_hand(int64_t name, tal_t* table, tal_t* row, bool insert);

// `upsert`, and `,` with a table on the left: `typed` keeps the columns' types; `join` is the join of two keyed
// tables, which must have the same keys, and in which columns that the new rows lack stay as they are.
ref q_table_upsert(ref&& table, tal_t* rows, bool typed, bool join);
