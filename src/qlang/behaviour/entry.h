// Keys that are searched for one value at a time, and entries that come and go one by one, as in loops: nothing is made
// for the search, and nothing moves that stays.
#pragma once

#include "qlang/behaviour/number_items.h"
#include "qlang/values/type_letters.h"

// The first place of an atom or text in a vector of its kind or a list of texts: -1 when it is not there, and -2 where
// only a whole search can tell. After so many searches the vector gets a table.
int64_t q_place_of_one(tal_t* items, val_out wanted, int searches = some_searches);
// The same for a text in a list of a few texts and letters.
int64_t q_place_of_text(tal_t* items, const tal_t* wanted);
// Whether a list holds vectors of v's type, which is a text or a plain vector, and nothing else.
bool q_holds_only_like(tal_t* items, const tal_t* v);
// The symbol that a value is; -1 for any other.
inline int64_t q_name_of(val_out x) {
    if (x.word == val::sym) return x.payload;
    const tal_t* v = reinterpret_cast<const tal_t*>(x.word);
    return x.word >= val::boxed && v->type == -TAL_SYM ? v->i64 : -1;
}
// Among the keys of a dictionary or a keyed table: -1 without it, and -2 where only a whole search can tell.
int64_t q_far_entry_of(tal_t* keys, val_out key);
// The same for a symbol among few, or a long among few or among those that count up, without a call; -2 for all others.
template <val::kind Kind>
[[gnu::always_inline]] inline int64_t q_near_entry(const tal_t* keys, int64_t key) {
    constexpr uint32_t looked_at = 0xff0000 | (TAL_ATTR_SLICE | TAL_ATTR_INDEX | TAL_ATTR_SYM_WIDTH) << 8;
    using word = std::conditional_t<width_of_kind(Kind) == sizeof(uint32_t), uint32_t, uint64_t>;
    const word* const words = reinterpret_cast<const word*>(keys + 1);
    const int64_t n = keys->len;
    uint32_t head;
    __builtin_memcpy(&head, &keys->order, sizeof head);
    if ((head & looked_at) == uint32_t(middle_for_items[Kind])) {
        if (n > few_keys) return -2;
        for (int64_t i = 0; i < n; ++i)
            if (words[i] == word(key)) return i;
        return -1;
    }
    constexpr uint32_t counted = uint32_t(middle_for_items[val::i64]) | TAL_ATTR_INDEX << 8;
    if (Kind != val::i64 || (head & looked_at) != counted || keys->index->type != TAL_I64 || keys->index->len)
        return -2;
    const uint64_t at = uint64_t(key) - words[0];
    return at < uint64_t(n) ? int64_t(at) : -1;
}
[[gnu::always_inline]] inline int64_t q_near_entry_of(const tal_t* keys, const val_out& key) {
    if (key.word == val::sym) return q_near_entry<val::sym>(keys, key.payload);
    return key.word == val::i64 ? q_near_entry<val::i64>(keys, key.payload) : -2;
}
[[gnu::always_inline]] inline int64_t q_entry_of(tal_t* keys, const val_out& key) {
    const int64_t near = q_near_entry_of(keys, key);
    return near == -2 ? q_far_entry_of(keys, key) : near;
}
// Whether a value without its box is a word among keys of its type (vec/keys.h): floats are not, and letters are searched
// for in another way.
inline bool q_is_word_of(const tal_t* keys, val_out key) {
    constexpr unsigned others = 1 << val::none | 1 << val::f64 | 1 << val::b8 | 1 << val::c8 | 1 << val::u8;
    return key.word < val::boxed && keys->type == -val::type_of(key.word) && !(others >> key.word & 1);
}

// A table's column; null without one.
inline tal_t* q_column_of(const tal_t* table, val_out name) {
    tal_t* const* const parts = reinterpret_cast<tal_t* const*>(table + 1);
    const tal_t *names = parts[0], *columns = parts[1];
    if (name.word == val::sym && names->len <= few_keys && !tal_is_slice(names) && !tal_is_slice(columns)) {
        const auto* words = reinterpret_cast<const int64_t*>(names + 1);
        for (int64_t i = 0, n = names->len; i < n; ++i)
            if (words[i] == name.payload) return reinterpret_cast<tal_t* const*>(columns + 1)[i];
        return nullptr;
    }
    return tal_table_get_col(table, q_name_of(name));
}

// `key d` of a plain dictionary, which is no namespace; null for any other value.
inline tal_t* q_keys_of(val_out x) {
    const auto* d = reinterpret_cast<const tal_t*>(x.word);
    if (x.word < val::boxed || d->type != TAL_DICT || !is_collection(tal_items(d)[1])) return nullptr;
    tal_t* keys = tal_items(d)[0];
    const bool plain = keys->type == TAL_SYM ? keys->len && tal_sym_at(keys, 0) != 0 : is_collection(keys);
    return plain ? keys : nullptr;
}
// Whether `x in key d`: 1 or 0, and -1 where only the words themselves can tell.
int q_has_key(const val_out& d, const val_out& x);
// What a vector answers beside its items; nothing for a list, or where that takes a value of its own.
val_out q_null_of(const tal_t* items);
// What a dictionary answers for a key that it lacks; nothing where that takes a value of its own.
val_out q_missing_of(const tal_t* dict);
// `d[k]:y` for a symbol or long as the key and a value without a box; the dictionary is held once. False where that takes
// more than to write it into its place or behind the others.
template <val::kind Key>
bool q_store_near(tal_t* dict, int64_t key, const val_out& y);
// The same for a key that it lacks.
template <val::kind Key>
bool q_enter_near(tal_t* dict, int64_t key, const val_out& y);
// The same for a long under the next key of those that count up, and for nothing else: any values may be given.
bool q_counts_on(const val_out& dict, const val_out& key, const val_out& y);
// `d[k]:y` for a key that the dictionary lacks; false when it has to be done properly.
bool q_add_entry(tal_t* dict, val_out key, val_out y);
// A value behind those of a column: an atom of its type, or a text among texts. Makes room for it; false for all others.
bool q_makes_room(tal_t*& column, const val_out& y);
inline bool q_takes_cell(tal_t*& column, const val_out& y) {
    return takes_behind(column, y) || q_makes_room(column, y);
}
inline void q_write_cell(tal_t* column, const val_out& y) {
    if (y.word < val::boxed) write_behind(column, y);
    else tal_items(column)[column->len++] = share(reinterpret_cast<tal_t*>(y.word)).detach();
}
// A record of these names and values behind the rows of a table, where it is that easy. Without names there is a value
// for each column.
bool q_add_row(tal_t* table, const tal_t* names, const val_out* cells);
// The same under a key that a keyed table lacks, or a dictionary that has records under its keys.
bool q_add_keyed_row(tal_t* dict, val_out key, const tal_t* names, const val_out* cells);

// The same for leaving: `d:k _ d`, or with `behind` `d:d _ k`.
bool q_drop_near(tal_t* dict, val_out y, bool behind);

// `x:y _ x`, or with `behind` `x:x _ y`, without moving what stays; false, and nothing has changed, when that takes a
// value of its own.
bool q_drop_in_place(tal_t*& x, val_out y, bool behind);

// Where `x i` lies: in the list itself, or among the values of a dictionary that has the key.
struct item_place {
    tal_t* list; // null, or none at all, where it has to be found out properly
    int64_t at;
};
inline item_place q_place(tal_t* x, val_out i) {
    if (x->type == TAL_DICT) return {tal_items(x)[1], q_entry_of(tal_items(x)[0], i)};
    const bool number = i.word == val::i64 || i.word == val::i32 || i.word == val::i16; // null is below all places
    return {x, number ? i.payload : -1};
}
// The same for `x[i;j]`: a row of a matrix, an entry of an entry, a column of a table or of records under keys.
item_place q_place(tal_t* x, val_out i, val_out j);
