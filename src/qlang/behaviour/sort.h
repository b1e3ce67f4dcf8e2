// Grades: the order that sorts any value. Vectors and tables are sorted by the engine; lists of
// unlike values follow one total order of all q values.
#pragma once

#include "qlang/values/type_letters.h"

// -1, 0 or 1. Unlike types order by type, atoms before vectors of theirs, lists first; nulls are the least.
int q_sort_compare(tal_t* a, tal_t* b);

// The grade of a list or table; of a dictionary its keys in the order of their values.
ref q_sort_grade(tal_t* x, bool descending);

ref q_iasc(tal_t* x);           // `iasc`
ref q_idesc(tal_t* x);          // `idesc`
ref q_sort_with_room(tal_t* x); // the table itself, or 'oom when there is no room for another with its rows in order
// The row numbers of a table in memory in the order of one or more of its columns, which are plain vectors; absent for any
// other, and for many rows.
ref q_order_of_few(tal_t* names, tal_t* table, bool descending);
