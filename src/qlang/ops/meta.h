// What tables are made of, and what values are found by.
#pragma once

#include "mem/ref.h"

ref q_key(tal_t* x);
ref q_keys(tal_t* x);
ref q_fkeys(tal_t* x);
ref q_meta_fn(tal_t* x);
ref q_cols_fn(tal_t* x);

ref type_fn(tal_t* x);          // `type`
char q_ty_char(const tal_t* x); // the type's letter, as `.Q.ty` and `meta` show it
ref q_count_fn(tal_t* x);       // `count`
ref id_fn(tal_t* x);            // `.Q.id`: names that are fit to be columns
