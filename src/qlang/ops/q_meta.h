// What tables are made of, and what values are found by.
#pragma once

#include "mem/ref.h"

ref q_key_wrap(tal_t* x);
ref q_keys_wrap(tal_t* x);
ref q_fkeys_wrap(tal_t* x);
ref q_meta_fn(tal_t* x);
ref q_cols_fn(tal_t* x);
