/*
 * Builds a dictionary by filling two vectors in step, interned names and their values, which are
 * moved out of the caller's array.
 */
#include "vec/named_values.h"

#include "vec/sym.h"

ref named_values(std::span<named_value> all) {
    ref names = tal_vec_new(TAL_SYM, int64_t(all.size())), values = tal_list_new(int64_t(all.size()));
    for (named_value& one : all) {
        names = tal_vec_push<int64_t>(std::move(names), tal_sym_intern(one.name));
        values = tal_list_push(std::move(values), std::move(one.value));
    }
    return tal_dict_new(std::move(names), std::move(values));
}
