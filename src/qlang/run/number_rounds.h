// Iterators over functions that do nothing but arithmetic, for a few numbers.
#pragma once

#include "qlang/run/nodes.h"

// What the iterator answers for a function of this code. It is given what q_rounds::begin is, and only looks at it. False
// where that takes more: then nothing has happened, and all can begin anew.
bool q_iterate_numbers(q_iter_id iter, const q_code& code, const q_out* given, int n, unsigned holds, val& answer);
