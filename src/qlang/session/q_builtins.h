// The words and natives that every program starts with, and two facts about values that the whole
// front end asks for.
#pragma once

#include "qlang/run/q_eval.h"

int q_builtins_type_num(const tal_t* x); // what `type` answers
char q_ty_char(const tal_t* x);          // the type's letter, as `.Q.ty` and `meta` show it

ref q_count_fn(tal_t* x); // `count`
ref type_fn(tal_t* x);    // `type`
ref id_fn(tal_t* x);      // `::`
void q_builtins_register(); // binds them and the natives of the dotted namespaces
