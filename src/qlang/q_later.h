// What is still to come. A function declared here is a weak symbol: while nobody defines it, it is null and its
// word answers 'nyi. To write one, take its line away here, and declare it in the header beside its source.
#pragma once

#include "mem/ref.h"

#define Q_LATER __attribute__((weak))

Q_LATER ref q_dotq_hg_fn(tal_t* x);                // `.Q.hg`
Q_LATER ref q_dotq_hp_fn(tal_t** args, int64_t n); // `.Q.hp`
