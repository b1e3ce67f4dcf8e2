// Joins of tables: by key, and by the last or the surrounding moments.
#pragma once

#include "mem/ref.h"

ref q_lj_wrap(tal_t* x, tal_t* y);
ref q_ljf_wrap(tal_t* x, tal_t* y);
ref q_ij_wrap(tal_t* x, tal_t* y);
ref q_ijf_wrap(tal_t* x, tal_t* y);
ref q_uj_wrap(tal_t* x, tal_t* y);
ref q_ujf_wrap(tal_t* x, tal_t* y);
ref q_pj_wrap(tal_t* x, tal_t* y);
ref q_asof_wrap(tal_t* x, tal_t* y);
ref q_ej_wrap(tal_t** args, int64_t n);
ref q_aj_wrap(tal_t** args, int64_t n);
ref q_aj0_wrap(tal_t** args, int64_t n);
ref q_ajf_wrap(tal_t** args, int64_t n);
ref q_ajf0_wrap(tal_t** args, int64_t n);
ref q_wj_wrap(tal_t** args, int64_t n);
ref q_wj1_wrap(tal_t** args, int64_t n);
