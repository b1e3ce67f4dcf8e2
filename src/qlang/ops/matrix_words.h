// Products, inverses and least squares of matrices.
#pragma once

#include "mem/ref.h"

ref q_mmu_wrap(tal_t* x, tal_t* y);
ref q_inv_wrap(tal_t* x);
ref q_lsq_wrap(tal_t* x, tal_t* y);
