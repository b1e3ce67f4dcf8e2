#include "ops/plan/opcodes.h"

#include "ops/index/find.h"
#include "ops/items/temporal.h"
#include "ops/items/unary.h"
#include "ops/plan/run.h"

namespace {

ref negation(tal_t* x) {
    const ref no = tal_bool(false);
    return tal_eq_fn(x, no);
}

constexpr int8_t loop(tal_op op) { return int8_t(op); }

// clang-format off
constexpr plan_opcode opcodes[] = {
    {plan_op::column, "SCAN", 0},
    {plan_op::constant, "CONST", 0},
    {plan_op::call, "CALL", 2, nullptr, nullptr, -1, 0, true},
    {plan_op::neg, "NEG", 1, tal_neg_fn},
    {plan_op::abs, "ABS", 1, tal_abs_fn},
    {plan_op::no, "NOT", 1, negation},
    {plan_op::sqrt, "SQRT", 1, tal_sqrt_fn},
    {plan_op::log, "LOG", 1, tal_log_fn},
    {plan_op::exp, "EXP", 1, tal_exp_fn},
    {plan_op::ceil, "CEIL", 1, tal_ceil_fn},
    {plan_op::floor, "FLOOR", 1, tal_floor_fn},
    {plan_op::round, "ROUND", 1, tal_round_fn},
    {plan_op::is_null, "ISNULL", 1, tal_nil_fn, nullptr, -1, TAL_B8},
    {plan_op::add, "ADD", 2, nullptr, tal_add_fn, loop(tal_op::add)},
    {plan_op::sub, "SUB", 2, nullptr, tal_sub_fn, loop(tal_op::sub)},
    {plan_op::mul, "MUL", 2, nullptr, tal_mul_fn, loop(tal_op::mul)},
    {plan_op::div, "DIV", 2, nullptr, tal_div_fn, loop(tal_op::div)},
    {plan_op::mod, "MOD", 2, nullptr, tal_mod_fn, loop(tal_op::mod)},
    {plan_op::idiv, "IDIV", 2, nullptr, tal_idiv_fn, loop(tal_op::idiv)},
    {plan_op::eq, "EQ", 2, nullptr, tal_eq_fn, loop(tal_op::eq)},
    {plan_op::ne, "NE", 2, nullptr, tal_neq_fn, loop(tal_op::ne)},
    {plan_op::lt, "LT", 2, nullptr, tal_lt_fn, loop(tal_op::lt)},
    {plan_op::le, "LE", 2, nullptr, tal_lte_fn, loop(tal_op::le)},
    {plan_op::gt, "GT", 2, nullptr, tal_gt_fn, loop(tal_op::gt)},
    {plan_op::ge, "GE", 2, nullptr, tal_gte_fn, loop(tal_op::ge)},
    {plan_op::both, "AND", 2, nullptr, tal_min2_fn, loop(tal_op::min2)},
    {plan_op::either, "OR", 2, nullptr, tal_max2_fn, loop(tal_op::max2)},
    {plan_op::least, "MIN2", 2, nullptr, tal_min2_fn, loop(tal_op::min2)},
    {plan_op::greatest, "MAX2", 2, nullptr, tal_max2_fn, loop(tal_op::max2)},
    {plan_op::in, "IN", 2, nullptr, tal_in_fn, -1, TAL_B8, true},
    {plan_op::trunc, "DATE_TRUNC", 2, nullptr, tal_truncate_fn, -1, TAL_TIMESTAMP, true},
    {plan_op::choose, "IF", 3},
    {plan_op::table, "CONST", 0, nullptr, nullptr, -1, TAL_TABLE, false, run_table},
    {plan_op::filter, "FILTER", 1, nullptr, nullptr, -1, TAL_TABLE, false, run_filter},
    {plan_op::sort, "SORT", 1, nullptr, nullptr, -1, TAL_TABLE, false, run_sort},
    {plan_op::group, "GROUP", 1, nullptr, nullptr, -1, TAL_TABLE, false, run_group},
    {plan_op::join, "JOIN", 2, nullptr, nullptr, -1, TAL_TABLE, false, run_join},
    {plan_op::antijoin, "ANTIJOIN", 2, nullptr, nullptr, -1, TAL_TABLE, false, run_antijoin},
    {plan_op::project, "SELECT", 1, nullptr, nullptr, -1, TAL_TABLE, false, run_project},
    {plan_op::head, "HEAD", 1, nullptr, nullptr, -1, TAL_TABLE, false, run_head},
    {plan_op::tail, "TAIL", 1, nullptr, nullptr, -1, TAL_TABLE, false, run_tail},
};
// clang-format on
static_assert([] {
    for (size_t i = 0; i < std::size(opcodes); ++i) {
        if (size_t(opcodes[i].op) != i) return false;
    }
    return std::size(opcodes) == size_t(plan_op::tail) + 1;
}());

} // namespace

const plan_opcode& opcode(plan_op op) { return opcodes[size_t(op)]; }

int8_t plan_opcode::type(int8_t x, int8_t y) const {
    if (gives) return gives;
    if (!x || x > TAL_TIME) return 0;
    if (loop >= 0) {
        if (!y || y > TAL_TIME) return 0;
        const int result = binary_kernel(tal_op(loop), {x}, {y}).type();
        return result > 0 ? int8_t(result) : int8_t(0);
    }
    if (!unary) return 0;
    const ref none = tal_vec_of_len(x, 0), answer = unary(none);
    return tal_is_vector(answer) ? answer->type : int8_t(0);
}
