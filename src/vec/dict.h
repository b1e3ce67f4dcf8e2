// Dictionaries (keys and values, position by position) and tables (names and columns).
//
// Keys of one word (symbols, numbers, moments) beyond 32 are found through a hash table. It hangs on the keys in the
// place of an attached index, as a long vector, so it cannot outlive a change: whatever writes to a vector drops its
// index. Only who adds or removes a key here, and knows which, keeps the table.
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

// A key's word is its item's bits, with the sign where it is narrow; the names of a table's columns are longs. Floats
// are equal by their bits but for zero and null, which nobody may ask for here.
template <class F>
[[gnu::always_inline]] inline auto with_key_words(const tal_t* keys, F&& f) {
    if (keys->type == TAL_SYM) return with_ids(keys, f);
    const uint8_t width = tal_type_sizes[keys->type];
    return width == 8   ? f(type_tag<int64_t>{})
           : width == 4 ? f(type_tag<int32_t>{})
           : width == 2 ? f(type_tag<int16_t>{})
                        : f(type_tag<uint8_t>{});
}
inline int64_t tal_key_word(const tal_t* atom) { // among keys of its type
    const uint8_t width = tal_type_sizes[-atom->type];
    return width == 8 ? atom->i64 : width == 4 ? atom->i32 : atom->i16;
}
inline constexpr int few_searches = 2, some_searches = 16; // before a table is made: of keys, and of any vector
int64_t tal_keys_search(tal_t* keys, int64_t word, int searches = few_searches); // for many keys, or a slice
inline int64_t tal_keys_find(tal_t* keys, int64_t word) {                        // -1 when absent
    if (keys->len > 32 || tal_is_slice(keys)) return tal_keys_search(keys, word);
    return with_key_words(keys, [&]<class Word>(type_tag<Word>) -> int64_t {
        const Word* words = reinterpret_cast<const Word*>(keys + 1);
        for (int64_t i = 0, n = keys->len; i < n; ++i) {
            if (int64_t(words[i]) == word) return i;
        }
        return -1;
    });
}
inline tal_t* tal_keys_table(const tal_t* keys) { // null without one
    return tal_has_index(keys) && keys->index->type == TAL_I64 ? keys->index : nullptr;
}
// By an index of another kind; absent where that can't tell. Installed by those who know them.
inline std::optional<int64_t> (*index_finds_word)(const tal_t* keys, int64_t word) = nullptr;
ref tal_keys_append(ref&& keys, int64_t word);
bool tal_keys_extend(ref& table, const tal_t* keys); // the table takes the keys behind those that it knows
// Takes out a key of a vector that nobody else holds.
void tal_keys_remove(tal_t* keys, int64_t at);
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
