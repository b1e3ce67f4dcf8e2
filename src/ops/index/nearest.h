// The rows whose vectors are nearest to a given one.
#pragma once

#include "ops/index/vector_index.h"

struct nearest_query {
    std::vector<float> vector;
    int64_t k;
    // Found through an index, by a search of this breadth; without one by a look at each row of the column.
    std::shared_ptr<const vector_index> index = {};
    int64_t breadth = 0;
    int64_t column = -1; // its name
    vector_metric metric = vector_metric::cosine;
};

// Nearest first. The column is a list of vectors of numbers, as long as the one that is asked for; anything else in one
// of these rows is an error.
failure find_nearest(const nearest_query& wanted, const tal_t* table, const row_set& rows, std::vector<neighbour>* out);
