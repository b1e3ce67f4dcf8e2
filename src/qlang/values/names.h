// Variables' names that are put together while a program runs, and what they name.
#pragma once

#include "vec/vec.h"

// Names as words are given them: one symbol, or several.
inline int64_t q_count_names(const tal_t* names) { return names->type < 0 ? 1 : names->len; }
inline int64_t q_name_at(const tal_t* names, int64_t i) { return names->type < 0 ? names->i64 : tal_sym_at(names, i); }

int64_t q_join_names(const tal_t* names); // `` ` sv names ``, a symbol
int64_t q_join_names(int64_t first, int64_t second);

// The variable that `value` gives for a name, whatever locals there are; borrowed. Null where that is not plain. The same
// names are mostly asked for again and again.
tal_t* q_value_of_name(int64_t name);
