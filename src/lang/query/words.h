// Words that mean something else among columns than elsewhere.
#pragma once

#include "mem/ref.h"

// The form with the engine's words, which work for all rows at once; absent when it stays as it is:
//   (if flags a b), (cond (flags a) ... (else b))   choose row by row
//   (let name value form), (in x set), (not-in x set), (within x (list low high))
//   (upper s), lower, trim, ilike, substr, replace, (concat a b ...)   change texts row by row
//   (prod x)   their product; (nil? x)   which of them are null
ref in_engine_words(tal_t* form);

// `when.month`, the moments at which the months of a column began, as a call; also year, date, hour, time (to the second).
// Absent where the dotted name ends in something else.
ref in_whole_units(const tal_t* name);
