// `fby`: a value for each group, in every row of the group.
#pragma once

#include <memory>

#include "mem/ref.h"

class expression;
class row_set;

ref q_fby(tal_t* x, tal_t* y);
// The same as a step of an expression, so that no column is made: as long as `kept` is there. `refused` for what only the
// word knows. Without `values` the rows are asked for their numbers, which f has to know. The groups are those of `rows`
// alone, which may be some of the keys'.
bool q_knows_rows(const tal_t* f); // `first`, `last`, `count`
int q_add_fby(expression* e, tal_t* f, tal_t* values, tal_t* keys, const row_set& rows, std::shared_ptr<void>* kept);
