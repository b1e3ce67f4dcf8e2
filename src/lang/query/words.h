// Words that mean something else among columns than elsewhere.
#pragma once

#include "mem/ref.h"

struct talric_query;

// The form with the engine's words, which work for all rows at once; absent when it stays as it is:
//   (if flags a b), (cond (flags a) ... (else b))   choose row by row
//   (let name value form), (in x set), (not-in x set), (within x (list low high))
//   (upper s), lower, trim, ilike, substr, replace, (concat a b ...)   change texts row by row
//   (prod x)   their product; (nil? x)   which of them are null
ref in_engine_words(tal_t* form);

// Whether columns stand in a form as they are, not only within totals and the like. Then it has a value for each row, also
// where that is the same for all: (if (> (max x) 5) x 0).
bool stands_in_rows(const talric_query& query, const tal_t* table, tal_t* form);

// (sum x) where the argument may turn out to be one value, which stands in every row then; absent when it stays as it is.
ref total_of_rows(const tal_t* table, tal_t* form);

// `when.month`, the moments at which the months of a column began, as a call; also year, date, hour, time (to the second).
// Absent where the dotted name ends in something else.
ref in_whole_units(const tal_t* name);
