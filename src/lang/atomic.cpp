/*
 * Carries functions down through nested lists, and answers truth, logic and counts for any value.
 * The two maps call themselves for each item until no list is left, and then call the function
 * itself; `map_list` builds the result and bounds depth and time. The logic words reduce a side to
 * one boolean unless it is a boolean vector, which goes through the ordinary minimum, maximum or
 * equality.
 */
#include "lang/atomic.h"
#include "lang/values.h"

#include <algorithm>

#include "ops/items/kernels.h"
#include "ops/rows/depth.h"
#include "vec/dict.h"
#include "vec/vec.h"

namespace {

bool is_list(const tal_t* x) { return x->type == TAL_LIST; }

template <class F>
ref map_list(int64_t n, F&& f) {
    // The maps recurse through `f`, so each level of the data is a level here, and data nested too
    // deeply ends in an error instead of exhausting the stack.
    nesting level;
    if (level.too_deep()) return tal_error("limit", nullptr);
    ref out = tal_list_new(n);
    for (int64_t i = 0; i < n && !out.failed(); ++i) {
        if ((i & 4095) == 4095 && tal_interrupted()) return tal_error("cancel", nullptr);
        ref item = f(i);
        if (item.failed()) return item;
        out = tal_list_push(std::move(out), std::move(item));
    }
    return out;
}

} // namespace

ref atomic_map_binary_op(tal_binary_fn fn, tal_t* x, tal_t* y) {
    if (!is_list(x) && !is_list(y)) return fn(x, y);
    // `one` and `other` mark sides that are repeated for every item. At least one side is a list
    // here, so both are never set, and the length comes from a side that has items. With 1 and (1
    // 2;3), `fn` is called on 1 and 1 2, then on 1 and 3.
    bool one = !is_list(x) && !tal_is_vector(x), other = !is_list(y) && !tal_is_vector(y);
    if (!one && !other && x->len != y->len) return unequal_lengths(operation_of(fn), x, y);
    return map_list(one ? y->len : x->len, [&](int64_t i) {
        ref a = one ? share(x) : collection_elem(x, i), b = other ? share(y) : collection_elem(y, i);
        if (a.failed()) return a;
        return b.failed() ? std::move(b) : atomic_map_binary_op(fn, a, b);
    });
}

ref atomic_map_unary(tal_unary_fn fn, tal_t* x) {
    if (!is_list(x)) return fn(x);
    return map_list(x->len, [&](int64_t i) { return atomic_map_unary(fn, tal_items(x)[i]); });
}

// ---- logic ------------------------------------------------------------------------------------------------

bool tal_truth(const tal_t* x) {
    if (tal_is_null(x)) return false;
    // Even an empty vector or list is true.
    if (!tal_is_atom(x)) return true;
    if (tal_atom_is_null(x)) return false;
    if (x->type == -TAL_B8) return x->u8 != 0;
    if (x->type == -TAL_I64) return x->i64 != 0;
    return x->type != -TAL_F64 || x->f64 != 0;
}

namespace {

ref both_sides(tal_op op, tal_t* x, tal_t* y) {
    if (x->type != TAL_B8 && y->type != TAL_B8) {
        bool a = tal_truth(x), b = tal_truth(y);
        return tal_bool(op == tal_op::min2 ? a && b : a || b);
    }
    // 1010b and 110b are compared as 101b and 110b, which gives 100b for "and".
    if (x->type == TAL_B8 && y->type == TAL_B8 && x->len != y->len) { // the longer one is cut
        int64_t n = std::min(x->len, y->len);
        ref a = tal_vec_slice(x, 0, n), b = tal_vec_slice(y, 0, n);
        return apply_binary(op, a, b);
    }
    // A side that is no boolean vector counts as a single truth: a vector of longs is one true
    // beside all the booleans, not matched item by item.
    ref a = x->type == TAL_B8 ? share(x) : tal_bool(tal_truth(x)),
        b = y->type == TAL_B8 ? share(y) : tal_bool(tal_truth(y));
    return apply_binary(op, a, b);
}

} // namespace

ref tal_and_fn(tal_t* x, tal_t* y) { return both_sides(tal_op::min2, x, y); }
ref tal_or_fn(tal_t* x, tal_t* y) { return both_sides(tal_op::max2, x, y); }
ref tal_not_fn(tal_t* x) {
    if (x->type != TAL_B8) return tal_bool(!tal_truth(x));
    ref no = tal_bool(false);
    return apply_binary(tal_op::eq, x, no);
}

ref tal_count_fn(tal_t* x) {
    if (x->type == TAL_LIST || (tal_is_vector(x) && x->type != TAL_ENUM)) return tal_i64(x->len);
    if (x->type == TAL_TABLE) return tal_i64(tal_table_nrows(x));
    if (x->type == TAL_DICT) return tal_i64(tal_dict_len(x));
    // Has to stand before the test for atoms, which would count a string as 1.
    if (x->type == -TAL_STR) return tal_i64(int64_t(tal_str_len(x)));
    if (tal_is_atom(x) || x->type >= TAL_LAMBDA) return tal_i64(1);
    return tal_error("type", "count: unsupported type %s", type_name(x));
}
