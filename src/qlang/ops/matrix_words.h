// Products, inverses and least squares of matrices.
#pragma once

#include "mem/ref.h"

ref q_mmu(tal_t* x, tal_t* y);
ref q_inv(tal_t* x);
ref q_lsq(tal_t* x, tal_t* y);
