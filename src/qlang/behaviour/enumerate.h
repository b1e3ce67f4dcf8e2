// Values become positions in a domain.
#pragma once

#include "qlang/values/enumeration.h"

ref q_enum_ref(int64_t domain, tal_t* integers); // `d!0 1 2`
ref q_enum_dollar(tal_t* domain, tal_t* y);      // `d$y`
std::optional<ref> q_enum_extend_try(tal_t* domain,
                                     tal_t* y); // `d?y`: adds what the domain lacks; nothing when it is no such call
ref q_enum_from_indices(int64_t domain, const void* positions, int64_t n, int width); // 4 or 8 bytes each, -1 a null
// Values as an enumeration over the same domain; 'cast for one that the domain lacks.
ref q_enum_coerce(tal_t* enumeration, tal_t* values);
// Values as a column of a table takes them. Where its list of symbols lacks one, the column becomes plain symbols, and so
// do they; a key that its table lacks is 'cast, which names it.
ref q_enum_fit(ref& column, tal_t* values, int64_t column_name);
