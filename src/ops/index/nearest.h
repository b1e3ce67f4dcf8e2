// The rows whose vectors are nearest to a given one, found by looking at all of them.
#pragma once

#include "ops/index/vector_index.h"

// The column is a list of vectors of numbers, as long as the one that is asked for; anything else in one of these rows is
// an error. The k nearest, nearest first.
failure find_nearest(const tal_t* column, const std::vector<float>& query, vector_metric metric, int64_t k,
                     const row_set& rows, std::vector<neighbour>* out);
