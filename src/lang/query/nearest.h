// The `nearest` of a query: (ann handle vector [breadth]) or (knn column vector [metric]).
#pragma once

#include "lang/query/steps.h"

// Keeps the rows that are nearest to the vector, nearest first, with their distances in the column `_dist`. As many as
// `take` says, else 10.
failure add_nearest(const talric_query& query, query_steps* rows);
