// Dictionaries (keys and values, position by position) and tables (names and columns).
#pragma once

#include <optional>

#include "vec/keys.h"

ref tal_dict_new(ref keys, ref values);
tal_t* tal_dict_keys(const tal_t* dict); // null for what is no dictionary
tal_t* tal_dict_vals(const tal_t* dict);
int64_t tal_dict_len(const tal_t* dict);
int64_t tal_dict_find_sym(const tal_t* dict, int64_t sym); // -1 when absent
int64_t tal_dict_find_idx(const tal_t* dict, const tal_t* key);
tal_t* tal_dict_probe_sym_borrowed(const tal_t* dict, int64_t sym); // null also when the values are typed
tal_t* tal_container_probe_sym(const tal_t* dict_or_table, int64_t sym);
std::optional<ref> tal_dict_get(const tal_t* dict, const tal_t* key); // nothing when absent

// In place where nobody else holds the dictionary. Typed values become a list.
ref tal_dict_upsert(ref&& dict, const tal_t* key, tal_t* value);
ref tal_dict_upsert_sym(ref&& dict, int64_t sym, tal_t* value);

ref tal_dict_remove(ref&& dict, const tal_t* key);

ref tal_table_new(int64_t columns);
ref tal_table_add_col(ref&& table, int64_t name, tal_t* column);
int64_t tal_table_find_col(const tal_t* table, int64_t name); // -1 when absent
tal_t* tal_table_get_col(const tal_t* table, int64_t name);   // null when absent
tal_t* tal_table_get_col_idx(const tal_t* table, int64_t i);
void tal_table_set_col_idx(tal_t* table, int64_t i, tal_t* column); // a table that nobody else holds
int64_t tal_table_col_name(const tal_t* table, int64_t i);          // -1 when absent
void tal_table_set_col_name(tal_t* table, int64_t i, int64_t name);
int64_t tal_table_ncols(const tal_t* table);
// Bytes that a row takes in a column, which may be a table or dictionary itself.
inline uint32_t tal_cell_width(const tal_t* column) {
    return is_collection(column) ? tal_width(column) : uint32_t(sizeof(tal_t*));
}
int64_t tal_row_width(const tal_t* table); // of all its columns
int64_t tal_table_nrows(const tal_t* table);
ref tal_table_names(const tal_t* table);   // as symbols
ref tal_table_to_dict(const tal_t* table); // names to columns
int64_t tal_parted_nrows(const tal_t* column);

// A table with the names of another, which has as many columns.
ref tal_table_like(const tal_t* table, ref columns);
// A table of f(column) for each column.
template <class F>
ref map_columns(const tal_t* table, F&& f) {
    const int64_t n = tal_table_ncols(table);
    ref columns = tal_list_new(n);
    for (int64_t i = 0; i < n && !columns.failed(); ++i) {
        ref column = f(tal_table_get_col_idx(table, i));
        if (column.failed()) return column;
        tal_items(columns)[columns->len++] = column.detach();
    }
    return tal_table_like(table, std::move(columns));
}
