// The engine's one notion of equal values, and the hash that goes with it: values that are equal
// hash alike whatever holds them. Numbers compare across types, nulls of all types are equal,
// lists and vectors compare by their items.
#pragma once

#include <cstring>

#include "ops/rows/column.h"
#include "ops/rows/hash.h"

bool atom_eq(const tal_t* a, const tal_t* b);
uint64_t atom_hash(const tal_t* x);

// Another notion of equal items, for which those that are equal hash alike too: q's `~` tells 1 from 1f.
using equality = bool (*)(const tal_t* a, const tal_t* b);

inline constexpr uint64_t null_hash = 0x9e3779b97f4a7c15;

// The bits of a double such that equal numbers, also 0 and -0, have equal bits.
inline uint64_t real_word(double x) {
    return x != x ? std::bit_cast<uint64_t>(type_row<TAL_F64>::null()) : std::bit_cast<uint64_t>(x + 0.0);
}

// Types whose items compare with each other by value.
template <class T>
inline constexpr bool compares_as_number =
    T::is_number || T::cls == type_class::boolean || T::cls == type_class::byte || T::cls == type_class::character;

// The hash of one typed item, the same in a vector and in an atom.
template <class T>
uint64_t item_hash(const typename T::item& x) {
    if (T::is_null(x)) return null_hash;
    if constexpr (T::cls == type_class::guid) return hash_mix(x.half[0], x.half[1]);
    else if constexpr (compares_as_number<T> || T::is_float) return hash_u64(real_word(double(x)));
    else return hash_u64(uint64_t(int64_t(x)));
}
