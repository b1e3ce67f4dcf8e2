// Tables that are kept in parts, as a database with a part for each day is. A column has a vector for each part, or one
// value for each: the key of the parts.
//
//   price  TAL_PARTED + TAL_F64   |  1.5 2.5 2  |      |  7 8  |     a part without rows may have no vector
//   day    TAL_MAPCOMMON          |  keys: d0 d1 d2    |  rows: 3 0 2  |
#pragma once

#include <deque>
#include <vector>

#include "ops/rows/pieces.h"
#include "vec/dict.h"

inline bool is_in_parts(const tal_t* column) { return column->type >= TAL_PARTED && column->type <= TAL_MAPCOMMON; }
inline bool is_part_key(const tal_t* column) { return column->type == TAL_MAPCOMMON; }
bool has_parts(const tal_t* table);

// How many rows each part has; "schema" when columns disagree.
failure rows_of_parts(const tal_t* table, std::vector<int64_t>* rows);

// The keys themselves, one for each part.
inline tal_t* part_keys(const tal_t* key_column) { return tal_items(key_column)[0]; }
ref part_keys_of(const tal_t* table); // as a table with a row for each part; without columns when it has none

inline int8_t type_of_items(const tal_t* column) {
    return is_part_key(column)   ? part_keys(column)->type
           : is_in_parts(column) ? int8_t(column->type - TAL_PARTED)
                                 : column->type;
}

// Columns that are read where they lie. Nobody may read them longer than that.
using columns_in_pieces = std::deque<column_in_pieces>;

// A column's rows in these parts, which ascend, as one vector; without a copy where `pieces` can have them.
ref join_parts(tal_t* column, const std::vector<int64_t>& rows, const std::vector<int64_t>& parts,
               columns_in_pieces* pieces = nullptr);

// These parts as a plain table of the columns that are read(name), or of one that tells how many rows there are.
template <class F>
ref join_parts(const tal_t* table, const std::vector<int64_t>& rows, const std::vector<int64_t>& parts, F&& read,
               columns_in_pieces* pieces = nullptr) {
    const int64_t n = tal_table_ncols(table);
    ref out = tal_table_new(n);
    for (int64_t c = 0; c < n && !out.failed(); ++c) {
        const int64_t name = tal_table_col_name(table, c);
        const bool last_chance = c + 1 == n && tal_table_ncols(out) == 0;
        if (!read(name) && !last_chance) continue;
        const ref column = join_parts(tal_table_get_col_idx(table, c), rows, parts, pieces);
        out = column.failed() ? column.share() : tal_table_add_col(std::move(out), name, column);
    }
    return out;
}

// The whole table without parts; any other value as it is.
ref without_parts(tal_t* table);
ref without_parts(const tal_t* table, tal_t* column); // one of its columns
