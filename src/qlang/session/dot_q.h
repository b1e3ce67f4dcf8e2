// The natives of the `.Q` namespace that need the inside of the interpreter.
#pragma once

#include "mem/ref.h"

ref show_fn(tal_t* x);
ref q_dotq_ops_fn(tal_t** args, int64_t n);
ref q_dotq_w_fn(tal_t** args, int64_t n);
ref q_dotq_gc_fn(tal_t** args, int64_t n);
ref q_dotq_ty_fn(tal_t* x);
ref q_dotq_qt_fn(tal_t* x);
ref q_dotq_s_fn(tal_t* x);
ref q_dotq_zblocks_fn(tal_t** args, int64_t n);
ref q_dotq_qp_fn(tal_t* x);
