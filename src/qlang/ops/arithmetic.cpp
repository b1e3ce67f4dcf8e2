// q's arithmetic, comparison and mathematical words, where they ask for more than the engine's kernels.
#include <cmath>

#include "ops/items/kernels.h"
#include "ops/items/unary.h"
#include "qlang/ops/arithmetic.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/settings.h"
#include "runtime/calendar.h"

// Each word picks out the operand types that need their own treatment and hands the rest to an
// engine kernel such as eq_fn or xbar_fn, or to an item mapper that runs a loop over the items.
// Type codes are negative for atoms, so a check on the absolute code covers atom and vector
// together. Failures travel back as the returned ref. ltime and gtime share `shifted`, which adds
// the UTC offset item by item.
ref q_not(tal_t* x) {
    ref zero = tal_i64(0);
    return zero.failed() ? std::move(zero) : eq_fn(x, zero);
}

ref q_neg(tal_t* x) {
    int8_t type = int8_t(std::abs(x->type));
    // Text and booleans are subtracted from an int zero instead of going to neg_fn: 1b becomes 0 -
    // 1.
    if (type == TAL_CHARV || type == TAL_B8) {
        ref zero = tal_i32(0);
        return zero.failed() ? std::move(zero) : sub_fn(zero, x);
    }
    // The range test relies on the temporal type codes lying side by side.
    if (type >= TAL_TIMESTAMP && type <= TAL_TIME) return negate_items(x);
    if (q_is_vl(x)) // the same provider, and nobody waits for it
        if (const int64_t name = q_handles_vl_neg(x->i64); name >= 0) return tal_sym(name);
    return neg_fn(x);
}

namespace {

template <class T>
typename T::item sign(typename T::item x) {
    // 5 gives 1 - 0, 0 gives 0 - 0 and -3 gives 0 - 1. `!(x >= 0)` is not the same as `x < 0`: a
    // NaN fails both comparisons and must come out as -1.
    return typename T::item((x > 0) - !(x >= 0)); // a null is below 0
}

template <double (*F)(double)>
ref real_word(tal_t* x) {
    // Only a type error is replaced by q's own; other failures pass through as they are.
    ref out = map_real(x, "", real_loop<F>);
    return out.failed() && tal_err_from_obj(out) == TAL_ERR_TYPE ? q_err(Q_ERR_TYPE) : std::move(out);
}

ref rounded(tal_t* x, map_fn round) {
    int8_t type = int8_t(std::abs(x->type));
    // Floats come out as longs, so 2.5 floors to 2. Integers are whole already and are returned as
    // they came.
    if (type == TAL_F32 || type == TAL_F64) return map_items(x, TAL_F64, round, TAL_I64);
    if (type == TAL_B8 || type == TAL_I16 || type == TAL_I32 || type == TAL_I64) return share(x);
    return q_err(Q_ERR_TYPE);
}

} // namespace

ref q_signum(tal_t* x) {
    // These nulls have to be answered before the type check, which would refuse them.
    if (tal_is_null(x) || (x->type == -TAL_GUID && tal_atom_is_null(x))) return tal_i32(-1);
    int8_t type = int8_t(std::abs(x->type));
    if (type == 0 || type == TAL_SYM || type == TAL_GUID || type > TAL_TIME) return q_err(Q_ERR_TYPE);
    // Types with the same storage share a loop; whatever the lane, the signs come out as 32-bit
    // ints.
    switch (lane_of(type)) {
    case TAL_I64: return map_items(x, TAL_I64, loop_of<sign<type_row<TAL_I64>>>, TAL_I32);
    case TAL_F32:
    case TAL_F64: return map_items(x, TAL_F64, loop_of<sign<type_row<TAL_F64>>>, TAL_I32);
    default: return map_items(x, TAL_I32, loop_of<sign<type_row<TAL_I32>>>, TAL_I32);
    }
}

ref q_floor(tal_t* x) { return rounded(x, real_loop<std::floor>); }
ref q_ceiling(tal_t* x) {
    if (std::abs(x->type) == TAL_CHARV) return abs_fn(x); // its code
    return rounded(x, real_loop<std::ceil>);
}

ref q_null(tal_t* x) {
    if (std::abs(x->type) == TAL_SYM) {
        ref empty = tal_sym(0);
        return empty.failed() ? std::move(empty) : eq_fn(x, empty);
    }
    return nil_fn(x);
}

ref q_sin(tal_t* x) { return real_word<std::sin>(x); }
ref q_cos(tal_t* x) { return real_word<std::cos>(x); }
ref q_tan(tal_t* x) { return real_word<std::tan>(x); }
ref q_asin(tal_t* x) { return real_word<std::asin>(x); }
ref q_acos(tal_t* x) { return real_word<std::acos>(x); }
ref q_atan(tal_t* x) { return real_word<std::atan>(x); }

// The bucket comes first. Between atoms a null on either side gives the null of what comes out.
ref q_xbar(tal_t* x, tal_t* y) {
    if (tal_is_atom(x) && tal_is_atom(y) && (tal_atom_is_null(x) || tal_atom_is_null(y))) {
        // The atom codes are negated because result_type is asked with positive ones; the null is
        // then built with the negative code of an atom.
        int8_t type = result_type(tal_op::xbar, -y->type, -x->type);
        if (type > 0) return tal_typed_null(-type);
    }
    // The kernel takes the value first and the bucket second.
    return xbar_fn(y, x);
}

// ---- local time -------------------------------------------------------------------------------------------

namespace {

// Seconds that lead from UTC to local time, or back. The way back takes the offset of the moment that the
// local time would be with its own offset: one step of correction.
int64_t shift_seconds(int64_t ns, bool to_local) {
    // Rounding down keeps moments before the epoch in their own second: -1 ns belongs to second
    // -1, not 0.
    int64_t moment = floor_div(ns, ns_per_second);
    if (to_local) return q_utc_offset_at(moment);
    return -q_utc_offset_at(moment - q_utc_offset_at(moment));
}

ref shifted(tal_t* x, bool to_local) {
    bool atom = tal_is_atom(x);
    int8_t type = int8_t(std::abs(x->type));
    auto timestamp = [&](int64_t t) {
        constexpr int64_t infinity = INT64_MAX;
        // Null and both infinities stay as they are; an offset would turn them into ordinary
        // times.
        return t == INT64_MIN || t == infinity || t == -infinity ? t : t + shift_seconds(t, to_local) * ns_per_second;
    };
    auto datetime = [&](double d) {
        // NaN is the null here. A datetime counts days, hence the division: an hour is 3600 /
        // 86400.
        return d != d ? d : d + double(shift_seconds(datetime_to_timestamp(d), to_local)) / 86400;
    };
    if (type == TAL_TIMESTAMP && atom) return tal_timestamp(timestamp(x->i64));
    if (type == TAL_DATETIME && atom) return tal_datetime(datetime(x->f64));
    // Past this line x is a vector of one of the two types, so its length and data can be read.
    if (type != TAL_TIMESTAMP && type != TAL_DATETIME) return q_err(Q_ERR_TYPE);
    ref out = tal_vec_of_len(type, x->len);
    if (out.failed()) return out;
    for (int64_t i = 0; i < x->len; ++i) {
        if (type == TAL_TIMESTAMP) tal_data<int64_t>(out)[i] = timestamp(tal_data<int64_t>(x)[i]);
        else tal_data<double>(out)[i] = datetime(tal_data<double>(x)[i]);
    }
    out->attrs |= x->attrs & TAL_ATTR_HAS_NULLS;
    return out;
}

} // namespace

ref q_ltime(tal_t* x) { return shifted(x, true); }
ref q_gtime(tal_t* x) { return shifted(x, false); }
