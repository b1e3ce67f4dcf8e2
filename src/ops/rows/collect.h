// Values put together into vectors, and vectors taken apart: what both languages make lists, joins and tables with.
#pragma once

#include "vec/vec.h"

int8_t common_type(tal_t* const* atoms, int64_t n); // the vector type of atoms that are all alike; 0 for others
// Atoms of one type as a vector. Longs may stand among floats, nulls of any type among all but enumerations.
ref vector_of_atoms(int8_t type, tal_t* const* atoms, int64_t n);

// A vector's items as a list, with room for as many more as the caller wants in all.
ref boxed_items(const tal_t* vector, int64_t room = 0);

// An atom n times.
ref repeat_atom(tal_t* atom, int64_t n);

// Vectors or lists of one type, one behind the other; nothing when the list holds anything else.
ref join_alike(const tal_t* list);

// The row numbers of the true items.
ref true_positions(const tal_t* flags);

// A row for each item of the lists in a table's cells; what is no list stands in each of its rows. `raze` makes one
// column of a column of lists. "length" where the lists of a row differ.
ref spread_lists(tal_t* table, ref (*raze)(tal_t* lists));
