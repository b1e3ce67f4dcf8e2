// Keys of one word: symbols, numbers, moments. Few are looked through one by one. More than that get a table, which hangs
// on them in the place of an attached index, as a long vector; so it cannot outlive a change, since whatever writes to a
// vector drops its index. Only who adds or removes a key here, and knows which, keeps the table. There are two kinds:
//
//   without slots   each key is one more than the one before it, so its place is what it is more than the first one
//   with slots      a hash table (keys.cpp)
#pragma once

#include <optional>

#include "vec/vec.h"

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

inline tal_t* tal_keys_table(const tal_t* keys) { // null without one
    return tal_has_index(keys) && keys->index->type == TAL_I64 ? keys->index : nullptr;
}
inline constexpr int few_keys = 32;                        // looked through one by one
inline constexpr int counts_from = 8;                      // keys that come one by one and count up get a table then
inline constexpr int few_searches = 2, some_searches = 16; // before a table is made: of keys, and of any vector
int64_t tal_keys_search(tal_t* keys, int64_t word, int searches = few_searches); // any keys, also a slice
inline int64_t tal_keys_find(tal_t* keys, int64_t word) {                        // -1 when absent
    const auto among_few = [keys]<class Word>(Word wanted) -> int64_t {
        const Word* words = reinterpret_cast<const Word*>(keys + 1);
        for (int64_t i = 0, n = keys->len; i < n; ++i) {
            if (words[i] == wanted) return i;
        }
        return -1;
    };
    if (!(keys->attrs & (TAL_ATTR_SLICE | TAL_ATTR_INDEX)) && keys->len <= few_keys) {
        const uint32_t width = tal_width(keys);
        if (width == 4) return among_few(uint32_t(word));
        if (width == 8) return among_few(uint64_t(word));
    } else if (keys->type == TAL_I64 && !tal_is_slice(keys) && tal_keys_table(keys) && !keys->index->len) {
        const uint64_t at = uint64_t(word) - *reinterpret_cast<const uint64_t*>(keys + 1);
        return at < uint64_t(keys->len) ? int64_t(at) : -1;
    }
    return tal_keys_search(keys, word);
}
// By an index of another kind; absent where that can't tell. Installed by those who know them.
inline std::optional<int64_t> (*index_finds_word)(const tal_t* keys, int64_t word) = nullptr;

ref tal_keys_append(ref&& keys, int64_t word);
// The place of a long, or of a symbol among those of 4 bytes, where they have a table: behind the others if it is new.
// -1, and nothing has changed, where that takes more.
int64_t tal_keys_place(tal_t* keys, int64_t word);
bool tal_keys_extend(ref& table, const tal_t* keys); // the table takes the keys behind those that it knows
// Takes out a key of a vector that nobody else holds.
void tal_keys_remove(tal_t*& keys, int64_t at);
