// Queries as functions: `?[t;c;b;a]` selects, `![t;c;b;a]` updates and deletes.
#pragma once

#include <optional>

#include "mem/ref.h"

ref q_select(tal_t** args, int64_t n);
// The same for few rows without groups, where conditions and columns are quiet phrases; nothing for any other.
std::optional<ref> q_select_few(tal_t* const* args, int64_t n);
// The same for a column that plain verbs change in such rows.
std::optional<ref> q_update_few(tal_t* value, tal_t* where, tal_t* by, tal_t* columns);
bool q_update_few_here(tal_t* value, tal_t* where, tal_t* by, tal_t* columns); // in a table that nobody else holds
ref q_bang_or_update(tal_t** args, int64_t n);                                 // `x!y`
