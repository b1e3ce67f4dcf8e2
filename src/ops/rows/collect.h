// Values put together into vectors, and vectors taken apart: what both languages make lists, joins and tables with.
#pragma once

#include "vec/sym.h"
#include "vec/vec.h"

int8_t common_type(tal_t* const* atoms, int64_t n); // the vector type of atoms that are all alike; 0 for others
// Atoms of one type as a vector. Longs may stand among floats, nulls of any type among all but enumerations.
ref vector_of_atoms(int8_t type, tal_t* const* atoms, int64_t n);

// A vector of symbols, from their ids or from their texts.
template <class Names = std::initializer_list<std::string_view>>
ref symbol_vector(const Names& names) {
    ref out = tal_vec_of_len(TAL_SYM, int64_t(std::size(names)));
    if (out.failed()) return out;
    int64_t* to = tal_data<int64_t>(out);
    for (const auto& name : names) {
        if constexpr (std::is_integral_v<std::decay_t<decltype(name)>>) *to++ = name;
        else *to++ = tal_sym_intern(name);
    }
    return out;
}

// A vector's items as a list, with room for as many more as the caller wants in all.
ref boxed_items(const tal_t* vector, int64_t room = 0);

// An atom n times.
ref repeat_atom(tal_t* atom, int64_t n);
// A value as a column of n rows: what is not as long stands in each of them.
ref column_of(ref value, int64_t n);

// Vectors or lists of one type, one behind the other; nothing when the list holds anything else.
ref join_alike(const tal_t* list);

// The row numbers of the true items.
ref true_positions(const tal_t* flags);

// A row for each item of the lists in a table's cells; what is no list stands in each of its rows. `raze` makes one
// column of a column of lists. "length" where the lists of a row differ.
// The first `whole` columns are repeated, lists or not.
ref spread_lists(tal_t* table, ref (*raze)(tal_t* lists), int64_t whole = 0);
