// The engine language's words that build and join values.
#pragma once

#include <string_view>

#include "vec/dict.h"

inline const char* type_name(const tal_t* x) { return tal_is_null(x) ? "null" : tal_type_name(x->type); }

// A number, a boolean or a character.
inline bool is_numeric_atom(const tal_t* x) { return x->type < 0 && x->type >= -TAL_CHARV && x->type != -TAL_GUID; }
// What an atom says as a position or a count, of a float without its fraction. The null of longs where that is none.
int64_t whole_number(const tal_t* atom);

ref tal_type_fn(tal_t* x);                  // the type's name
ref tal_enlist_fn(tal_t** args, int64_t n); // a vector where the items allow it
ref tal_dict_fn(tal_t* keys, tal_t* values);
ref tal_table_fn(tal_t* names, tal_t* columns);
ref tal_is_nil_fn(tal_t* x); // queries ask each row instead (query/words.cpp)
ref tal_where_fn(tal_t* flags);
ref tal_within_fn(tal_t* x, tal_t* range);
ref tal_ungroup_fn(tal_t* table); // a row for each item of the nested columns

ref tal_cast_fn(tal_t* type, tal_t* x); // also from and to text
ref cast_to(int8_t type, tal_t* x);

// A total as talric means it: null when there is nothing but nulls.
template <auto Total>
ref talric_total(tal_t* x) {
    ref answer = Total(x);
    const bool none = !answer.failed() && tal_is_vector(x) && tal_vec_all_null(x);
    return none ? tal_typed_null(answer->type) : std::move(answer);
}

ref tal_concat_fn(tal_t* x, tal_t* y);
ref tal_raze_fn(tal_t* list);

ref to_boxed_list(tal_t* x); // a vector's items as atoms in a list; a list is its own answer
