// `fby`: a value for each group, in every row of the group.
#pragma once

#include <memory>

#include "mem/ref.h"

class expression;

ref q_fby(tal_t* x, tal_t* y);
// The same as a step of an expression, so that no column is made: as long as `kept` is there. `refused` for what only the word
// knows.
int q_add_fby(expression* e, tal_t* f, tal_t* values, tal_t* keys, std::shared_ptr<void>* kept);
