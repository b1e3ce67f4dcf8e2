// Grades: the order that sorts any value. Vectors and tables are sorted by the engine; lists of
// unlike values follow one total order of all q values.
#pragma once

#include <cstring>

#include "qlang/values/q_type.h"

// Two items of a type: below, at or above zero as a stands before b, with it or behind it.
template <class T>
int q_compare_items(const typename T::item& a, const typename T::item& b) {
    if constexpr (T::cls == type_class::guid) {
        return std::memcmp(&a, &b, sizeof a);
    } else if constexpr (T::cls == type_class::symbol) {
        return a == b ? 0 : tal_sym_text(int64_t(a)).compare(tal_sym_text(int64_t(b)));
    } else {
        if (T::is_float && (a != a || b != b)) return (b != b) - (a != a);
        return (a > b) - (a < b);
    }
}

// -1, 0 or 1. Unlike types order by type, atoms before vectors of theirs, lists first; nulls are the least.
int q_sort_compare(tal_t* a, tal_t* b);

// The grade of a list or table; of a dictionary its keys in the order of their values.
ref q_sort_grade(tal_t* x, bool descending);

ref q_iasc_wrap(tal_t* x);  // `iasc`
ref q_idesc_wrap(tal_t* x); // `idesc`
