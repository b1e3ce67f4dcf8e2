// Joins of tables: by key, and by the last or the surrounding moments.
#pragma once

#include "mem/ref.h"

ref q_lj(tal_t* x, tal_t* y);
ref q_ljf(tal_t* x, tal_t* y);
ref q_ij(tal_t* x, tal_t* y);
ref q_ijf(tal_t* x, tal_t* y);
ref q_uj(tal_t* x, tal_t* y);
ref q_ujf(tal_t* x, tal_t* y);
ref q_unite_spent(tal_t* x, tal_t* y); // both for plain tables; what the caller alone has of them is left empty
ref q_pj(tal_t* x, tal_t* y);
ref q_asof(tal_t* x, tal_t* y);
ref q_ej(tal_t** args, int64_t n);
ref q_aj(tal_t** args, int64_t n);
ref q_aj0(tal_t** args, int64_t n);
ref q_ajf(tal_t** args, int64_t n);
ref q_ajf0(tal_t** args, int64_t n);
ref q_wj(tal_t** args, int64_t n);
ref q_wj1(tal_t** args, int64_t n);
