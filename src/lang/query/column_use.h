// How a word looks at the columns of a query. The table of words says it (builtins/registry.cpp), beside what holds
// everywhere, such as that a word is atomic.
#pragma once

#include "interpreter/function.h"

enum class column_use : uint8_t {
    unknown,
    by_item, // it answers each row by that row alone
    whole,   // it asks for whole columns
    total,   // it makes one value of a column
    at_once, // its effect or answer is that of one call, so it is called for each row
};

inline column_use use_of_columns(const tal_t* f) {
    return f->type >= TAL_UNARY && f->type <= TAL_VARY ? column_use(f->spare) : column_use::unknown;
}
inline bool answers_by_item(const tal_t* f) {
    return use_of_columns(f) == column_use::by_item || (f->type != TAL_LAMBDA && (f->attrs & TAL_FN_ATOMIC));
}
inline bool asks_for_columns(const tal_t* f) {
    const column_use use = use_of_columns(f);
    return use == column_use::whole || use == column_use::total;
}
inline ref in_queries(column_use use, ref f) {
    if (!f.failed()) f->spare = uint8_t(use);
    return f;
}
