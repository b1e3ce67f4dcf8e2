// Searching: where values of one column stand in another, by the equality of equal.h. A miss is
// the long null.
#pragma once

#include <functional>
#include <span>

#include "ops/rows/equal.h"

ref find_fn(tal_t* x, tal_t* y); // the first position in x of y, or of each item of y
ref in_fn(tal_t* x, tal_t* y);   // whether x, or each item of x, occurs in y

// The first row of `keys` that equals each row of `probes` in all columns. A column of one item
// stands for every row.
ref find_rows_fn(tal_t* const* keys, tal_t* const* probes, int columns, int64_t probe_rows, equality same = atom_eq);
// The same where any negative number will do for a miss.
ref find_partners(tal_t* const* keys, tal_t* const* probes, int columns, int64_t probe_rows, equality same = atom_eq);
// Calls f with some of the probes' rows and the partner of each, or -1, on all threads: for whoever needs no list of them.
tal_err_t each_partner(tal_t* const* keys, tal_t* const* probes, int columns, int64_t probe_rows,
                       const std::function<void(int64_t start, std::span<const int64_t> partners)>& f);
// Flags that say which rows of the probes have one.
ref have_partners(tal_t* const* keys, tal_t* const* probes, int columns, int64_t probe_rows);
// All such rows: a list with a long vector for each row of `probes`.
ref find_rows_class_fn(tal_t* const* keys, tal_t* const* probes, int columns, int64_t probe_rows);
