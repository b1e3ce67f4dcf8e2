/*
 * Compares two values by recursion: q_match_rec takes identical pointers as equal, sorts the rest
 * by type, and hands vectors, enumerations and functions to helpers, which come back to it for
 * what lies inside. Values nested too deeply end as false, and the nesting remembers it. q_match
 * goes through q_unless_too_deep, which asks for that memory and answers an error in place of the
 * false; who calls q_match_rec directly sees just the false.
 */
#include "qlang/values/match.h"

#include <algorithm>

#include "ops/items/compare.h"
#include "ops/rows/equal.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/function_value.h"

namespace {

template <class T>
bool close(const typename T::item& a, const typename T::item& b) {
    // A NaN differs from itself, so the first test pairs two NaNs, which tolerant_equal is not
    // asked about.
    if constexpr (T::is_float) return (a != a && b != b) || tolerant_equal(a, b);
    else return a == b;
}

bool match_vectors(tal_t* x, tal_t* y) {
    if (x->len != y->len) return false;
    // Symbol vectors of different widths store the same ids in items of different sizes, so memcmp
    // over x's byte length would compare unlike layouts.
    if (x->type == TAL_STR || (x->type == TAL_SYM && tal_width(x) != tal_width(y))) return atom_eq(x, y);
    if (!memcmp(tal_raw_data(x), tal_raw_data(y), x->len * tal_width(x))) return true;
    return with_type(x->type, [&]<class T>(type_tag<T>) {
        using item = typename T::item;
        // Unequal bytes settle it for other types, but floats may still match within the tolerance
        // or as NaNs of different bits.
        if constexpr (!T::is_float) return false;
        else return std::equal(tal_data<item>(x), tal_data<item>(x) + x->len, tal_data<item>(y), close<T>);
    });
}

bool match_enums(tal_t* x, tal_t* y) {
    if (x->type == y->type && q_enum_domain(x) == q_enum_domain(y)) return atom_eq(x, y);
    // An enumerated atom never matches an enumerated vector. An enumeration and a plain value go
    // on, and are compared by what the enumeration stands for.
    if (q_enum_is(x) && q_enum_is(y) && x->type != y->type) return false;
    nesting level;
    if (level.too_deep()) return false;
    ref a = q_enum_is(x) ? q_enum_val_image(x) : share(x), b = q_enum_is(y) ? q_enum_val_image(y) : share(y);
    return a && b && !a.failed() && !b.failed() && q_match_rec(a, b);
}

bool match_slots(tal_t* x, tal_t* y, std::initializer_list<int> slots) {
    return std::all_of(slots.begin(), slots.end(), [&](int i) { return q_match_rec(q_slot(x, i), q_slot(y, i)); });
}

// An argument left out and one not yet given are the same: open.
bool match_projections(tal_t* x, tal_t* y) {
    if (x->len != y->len || !match_slots(x, y, {Q_PROJ_FN})) return false;
    // A hole becomes null, and q_match_rec takes two nulls as the same and a null and a value as
    // different.
    auto argument = [](tal_t* f, int i) { return q_is_hole(q_slot(f, i)) ? nullptr : q_slot(f, i); };
    for (int i = Q_PROJ_ARGS; i < x->len; ++i) {
        if (!q_match_rec(argument(x, i), argument(y, i))) return false;
    }
    return true;
}

bool match_functions(tal_t* x, tal_t* y) {
    if (q_carrier(x) != q_carrier(y)) return false;
    switch (q_carrier(x)) {
    case Q_LAMBDA: // the text says what it does, the namespace where it looks names up
        if (!match_slots(x, y, {Q_LAM_NS})) return false;
        if (q_slot(x, Q_LAM_SOURCE) && q_slot(y, Q_LAM_SOURCE)) return match_slots(x, y, {Q_LAM_SOURCE});
        // Without a source text on both sides, the parameters and the body decide.
        return match_slots(x, y, {Q_LAM_PARAMS, Q_LAM_BODY});
    case Q_PROJECTION: return match_projections(x, y);
    case Q_NATIVE:
    case Q_FOREIGN:
        if (x->len != y->len) return false;
        for (int i = 0; i < x->len; ++i) {
            if (!match_slots(x, y, {i})) return false;
        }
        return true;
    case Q_DERIVED: return q_fn_iter(x) == q_fn_iter(y) && match_slots(x, y, {Q_DERIV_FN});
    case Q_COMPOSITION: return match_slots(x, y, {0, 1});
    case Q_ITERATOR: return q_fn_iter(x) == q_fn_iter(y);
    default: return false;
    }
}

} // namespace

bool q_match_rec(tal_t* x, tal_t* y) {
    if (x == y) return true;
    if (!x || !y) return false;
    if (q_enum_is(x) || q_enum_is(y)) return match_enums(x, y);
    if (x->type != y->type) return (x->type == TAL_STR || y->type == TAL_STR) && atom_eq(x, y);
    if (tal_is_vector(x)) return match_vectors(x, y);
    if (x->type == -TAL_STR) return atom_eq(x, y);
    if (tal_is_atom(x)) {
        return with_type(x->type, [&]<class T>(type_tag<T>) { return close<T>(atom_item<T>(x), atom_item<T>(y)); });
    }
    // Atoms and vectors have returned by now, so a level is counted just for values that hold
    // others.
    nesting level;
    if (level.too_deep()) return false;
    switch (x->type) {
    case TAL_LIST:
        return x->len == y->len &&
               std::equal(tal_items(x), tal_items(x) + x->len, tal_items(y),
                          [&](tal_t* a, tal_t* b) { return q_match_rec(a, b) && !level.too_deep(); });
    case TAL_DICT:
        return q_match_rec(tal_dict_keys(x), tal_dict_keys(y)) && q_match_rec(tal_dict_vals(x), tal_dict_vals(y));
    case TAL_TABLE: {
        int64_t columns = tal_table_ncols(x);
        if (columns != tal_table_ncols(y)) return false;
        // Columns are compared by position: the same columns in another order do not match.
        for (int64_t i = 0; i < columns; ++i) {
            if (tal_table_col_name(x, i) != tal_table_col_name(y, i)) return false;
            if (!q_match_rec(tal_table_get_col_idx(x, i), tal_table_get_col_idx(y, i))) return false;
        }
        return true;
    }
    case TAL_QFN: return match_functions(x, y);
    }
    return false;
}

bool q_matches(const tal_t* x, const tal_t* y) { return q_match_rec(const_cast<tal_t*>(x), const_cast<tal_t*>(y)); }

ref q_match(tal_t* x, tal_t* y) {
    return q_unless_too_deep([&] { return tal_bool(q_match_rec(x, y)); });
}
