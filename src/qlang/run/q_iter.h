// The iterators: each, over, scan, each-prior, each-right, each-left.
#pragma once

#include "qlang/run/q_eval.h"

ref q_iterate(q_iter_id iter, tal_t* f, const q_op_row* row, tal_t** args, int64_t n);
ref q_each(tal_t* f, const q_op_row* row, tal_t** args, int64_t n);
