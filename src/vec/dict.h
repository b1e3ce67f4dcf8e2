// Dictionaries (keys and values, position by position) and tables (names and columns).
//
// Symbol keys beyond 32 are found through a hash table. It hangs on the keys in the place of an
// attached index, as a long vector, so it cannot outlive a change: whatever writes to a vector
// drops its index. Only the upsert here, which knows what it adds, keeps the table and extends it.
// A repeated search makes it, an upsert that needs it does too.
#pragma once

#include <optional>

#include "vec/vec.h"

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
// Symbols that may have a hash table, which is extended: a symbol vector, or the names of a table's columns,
// which are longs.
template <class F>
[[gnu::always_inline]] inline auto with_key_ids(const tal_t* keys, F&& f) {
    return keys->type == TAL_SYM ? with_ids(keys, f) : f(type_tag<int64_t>{});
}
int64_t tal_keys_search(tal_t* keys, int64_t sym);       // for many keys, or a slice
inline int64_t tal_keys_find(tal_t* keys, int64_t sym) { // -1 when absent
    if (keys->len > 32 || tal_is_slice(keys)) return tal_keys_search(keys, sym);
    return with_key_ids(keys, [&]<class Id>(type_tag<Id>) -> int64_t {
        const Id* ids = reinterpret_cast<const Id*>(keys + 1);
        for (int64_t i = 0, n = keys->len; i < n; ++i) {
            if (int64_t(ids[i]) == sym) return i;
        }
        return -1;
    });
}
ref tal_keys_append(ref&& keys, int64_t sym);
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
int64_t tal_table_nrows(const tal_t* table);
ref tal_table_names(const tal_t* table);   // as symbols
ref tal_table_to_dict(const tal_t* table); // names to columns
int64_t tal_parted_nrows(const tal_t* column);

// A table of f(column) for each column.
template <class F>
ref map_columns(const tal_t* table, F&& f) {
    const int64_t n = tal_table_ncols(table);
    ref out = tal_table_new(n);
    for (int64_t i = 0; i < n && !out.failed(); ++i) {
        const ref column = f(tal_table_get_col_idx(table, i));
        if (column.failed()) return column.share();
        out = tal_table_add_col(std::move(out), tal_table_col_name(table, i), column);
    }
    return out;
}
