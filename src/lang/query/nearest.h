// The `nearest` of a query: (ann handle vector [breadth]) or (knn column vector [metric]).
#pragma once

#include "lang/query/query.h"

// A table of the rows in force that are nearest to the vector, nearest first, with their distances in the column `_dist`.
// As many as `take` says, else 10.
ref select_nearest(const talric_query& query, const query_rows& rows);
