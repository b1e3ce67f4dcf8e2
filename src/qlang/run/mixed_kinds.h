// Verbs on two atoms of different kinds, as loops over dates and prices meet them: `d+10:00`, `p>d`, `3i*1.5`, `t%0D01`.
#pragma once

#include "qlang/run/whole_numbers.h"

namespace mixed_kinds {

// What two moments make, and how much of the finer unit each of them counts. Up to its limit none is null or infinite, nor
// is what they make. No kind where they don't meet so.
struct in_one_unit {
    uint8_t kind = val::none;
    int64_t x = 0, y = 0;
    uint64_t most_x = 0, most_y = 0;
};
constexpr in_one_unit meet(tal_op op, int8_t x, int8_t y) { // types of vectors
    const type_info &a = type_infos[x], &b = type_infos[y];
    const bool one_lasts = (a.cls == type_class::duration) != (b.cls == type_class::duration);
    if (x == y || !a.unit_ns || !b.unit_ns) return {};
    if (is_compare(op) && one_lasts && (x == TAL_TIMESTAMP || y == TAL_TIMESTAMP))
        return {}; // by its time of day alone
    const int type = is_compare(op) ? int(TAL_B8) : result_type(op, x, y);
    const int64_t unit = is_compare(op) ? std::min(a.unit_ns, b.unit_ns) : type > 0 ? type_infos[type].unit_ns : 0;
    if (!unit || a.unit_ns % unit || b.unit_ns % unit) return {};
    const int64_t by_x = a.unit_ns / unit, by_y = b.unit_ns / unit, sign = op == tal_op::sub ? -1 : 1;
    const uintptr_t kind = val::kind_of(-type);
    const int64_t end = is_compare(op) ? INT64_MAX - 1 : whole_numbers::end_of(kind) / 2;
    const auto most = [end](int8_t of, int64_t by) {
        return uint64_t(std::min(end / by, whole_numbers::end_of(val::kind_of(-of)) - 1));
    };
    return {uint8_t(kind), by_x, sign * by_y, most(x, by_x), most(y, by_y)};
}
template <tal_op Op>
constexpr auto units = [] {
    std::array<std::array<in_one_unit, val::boxed>, val::boxed> all{};
    for (uintptr_t x = val::i64; x < val::boxed; ++x)
        for (uintptr_t y = val::i64; y < val::boxed; ++y)
            all[x][y] = meet(Op, int8_t(-val::type_of(x)), int8_t(-val::type_of(y)));
    return all;
}();

template <tal_op Op>
bool on_moments(const val_out& x, const val_out& y, val_out& out) {
    const in_one_unit& both = units<Op>[x.word][y.word];
    const auto is_near = [](int64_t a, uint64_t most) { return uint64_t(a) + most <= 2 * most; };
    if (!both.kind || !is_near(x.payload, both.most_x) || !is_near(y.payload, both.most_y)) return false;
    const int64_t a = x.payload * both.x, b = y.payload * both.y;
    out.word = both.kind;
    if constexpr (is_compare(Op)) {
        val yes;
        out.payload = (on_longs<Op>(a, b, yes), yes.bits());
    } else {
        out.payload = a + b;
    }
    return true;
}

// Whole numbers of any kind beside floats, and whatever is divided but by 0.
template <tal_op Op>
bool on_reals(const val_out& x, const val_out& y, val_out& out) {
    constexpr unsigned all = (1 << val::boxed) - 1, others = 1 << val::none | 1 << val::sym | 1 << val::c8,
                       numbers =
                           1 << val::i64 | 1 << val::f64 | 1 << val::b8 | 1 << val::i32 | 1 << val::i16 | 1 << val::u8,
                       taken = Op == tal_op::div ? all & ~others : numbers;
    const bool meet = Op == tal_op::div || x.word == val::f64 || y.word == val::f64;
    if (!meet || !(taken >> x.word & taken >> y.word & 1)) return false;
    const auto as_real = [](const val_out& a, double& to) {
        to = a.word == val::f64 ? std::bit_cast<double>(a.payload) : double(a.payload);
        return a.word == val::f64 || whole_numbers::is_finite(a.word, a.payload);
    };
    double a, b;
    val answer;
    if (!as_real(x, a) || !as_real(y, b) || (Op == tal_op::div && b == 0)) return false;
    return on_floats<Op>(a, b, answer) && (out = std::move(answer), true);
}

// Any two but letters and names, as columns of them would meet.
bool on_columns(tal_op op, const val_out& x, const val_out& y, val_out& to);

} // namespace mixed_kinds

// False when the verb has to be called.
template <tal_op Op>
bool q_on_kinds(const val_out& x, const val_out& y, val_out& to) {
    if (x.word >= val::boxed || y.word >= val::boxed) return false;
    if constexpr (Op == tal_op::add || Op == tal_op::sub || is_compare(Op))
        if (mixed_kinds::on_moments<Op>(x, y, to)) return true;
    if constexpr (Op <= tal_op::div || is_compare(Op))
        if (mixed_kinds::on_reals<Op>(x, y, to)) return true;
    return mixed_kinds::on_columns(Op, x, y, to);
}
