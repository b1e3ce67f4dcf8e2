/*
 * Keeps what is known of each kind of plan step in one constexpr table indexed by plan_op. Rows
 * for steps over items name the function or loop that computes them, where there is one; rows for
 * steps over tables hold a runner and hints on columns and row counts. A check at compile time
 * holds the table to the order of the enum, on which `opcode()` rests. `opcode_of()` searches the
 * other way, from a loop to its step, and `type()` asks the loop or function itself what it would
 * give.
 */
#include "ops/plan/opcodes.h"

#include <algorithm>

#include "ops/index/find.h"
#include "ops/items/temporal.h"
#include "ops/items/unary.h"
#include "ops/plan/run.h"

namespace {

// Compares with false, so that a false item becomes true and a true one false.
ref negation(tal_t* x) {
    const ref no = tal_bool(false);
    return no.failed() ? no.share() : eq_fn(x, no);
}

// A row for a step with two inputs and a loop. A name is passed where that of the loop won't do:
// AND and MIN2 run the same loop, and would look alike in the text of a plan.
constexpr plan_opcode operation(plan_op op, tal_op loop, const char* name = nullptr) {
    return {.op = op, .name = name ? name : name_of(loop), .inputs = 2, .binary = word_of(loop), .loop = int8_t(loop)};
}
// All that `improve` and a plan's text ask of a step has to be said here.
constexpr plan_opcode of_tables(plan_op op, const char* name, int8_t inputs, plan_runner* rows, plan_columns columns,
                                bool lets_pass, int8_t rows_to_one) {
    // `unary`, `binary` and `loop` keep their defaults, so `type()` has 0 for such a step.
    return {.op = op,
            .name = name,
            .inputs = inputs,
            .rows = rows,
            .columns = columns,
            .lets_pass = lets_pass,
            .rows_to_one = rows_to_one};
}
using enum plan_columns;

// clang-format off
constexpr plan_opcode opcodes[] = {
    {plan_op::column, "SCAN", 0},
    {plan_op::row_number, "ROW", 0},
    {plan_op::constant, "CONST", 0},
    {plan_op::call, "CALL", 2, nullptr, nullptr, -1, 0, true},
    {plan_op::phrase, "PHRASE", 0},
    {plan_op::neg, "NEG", 1, neg_fn},
    {plan_op::abs, "ABS", 1, abs_fn},
    {plan_op::no, "NOT", 1, negation},
    {plan_op::sqrt, "SQRT", 1, sqrt_fn},
    {plan_op::log, "LOG", 1, log_fn},
    {plan_op::exp, "EXP", 1, exp_fn},
    {plan_op::ceil, "CEIL", 1, ceil_fn},
    {plan_op::floor, "FLOOR", 1, floor_fn},
    {plan_op::round, "ROUND", 1, round_fn},
    {plan_op::is_null, "ISNULL", 1, nil_fn, nullptr, -1, TAL_B8},
    operation(plan_op::add, tal_op::add),
    operation(plan_op::sub, tal_op::sub),
    operation(plan_op::mul, tal_op::mul),
    operation(plan_op::div, tal_op::div),
    operation(plan_op::mod, tal_op::mod),
    operation(plan_op::idiv, tal_op::idiv, "IDIV"),
    operation(plan_op::xbar, tal_op::xbar, "XBAR"),
    operation(plan_op::pow, tal_op::xexp, "POW"),
    operation(plan_op::eq, tal_op::eq),
    operation(plan_op::ne, tal_op::ne),
    operation(plan_op::lt, tal_op::lt),
    operation(plan_op::le, tal_op::le),
    operation(plan_op::gt, tal_op::gt),
    operation(plan_op::ge, tal_op::ge),
    operation(plan_op::both, tal_op::min2, "AND"),
    operation(plan_op::either, tal_op::max2, "OR"),
    operation(plan_op::least, tal_op::min2, "MIN2"),
    operation(plan_op::greatest, tal_op::max2, "MAX2"),
    {plan_op::in, "IN", 2, nullptr, in_fn, -1, TAL_B8, true},
    {plan_op::trunc, "DATE_TRUNC", 2, nullptr, truncate_fn, -1, TAL_TIMESTAMP, true},
    {plan_op::choose, "IF", 3},
    of_tables(plan_op::table, "CONST", 0, run_table, own, false, 1),
    of_tables(plan_op::filter, "FILTER", 1, run_filter, same, false, 2),
    of_tables(plan_op::sort, "SORT", 1, run_sort, same, true, 1),
    of_tables(plan_op::group, "GROUP", 1, run_group, made, true, 10),
    of_tables(plan_op::first_rows, "DISTINCT", 1, run_first_rows, same, false, 10),
    of_tables(plan_op::join, "JOIN", 2, run_join, more, true, 1),
    of_tables(plan_op::antijoin, "ANTIJOIN", 2, run_antijoin, same, true, 1),
    of_tables(plan_op::window_join, "WINDOWJOIN", 2, run_window_join, more, false, 1),
    of_tables(plan_op::project, "SELECT", 1, run_project, made, true, 1),
    of_tables(plan_op::window, "WINDOW", 1, run_window, more, false, 1),
    of_tables(plan_op::pivot, "PIVOT", 1, run_pivot, unknown, false, 10),
    of_tables(plan_op::nearest, "NEAREST", 1, run_nearest, more, false, 1),
    of_tables(plan_op::head, "HEAD", 1, run_head, same, false, 1),
    of_tables(plan_op::tail, "TAIL", 1, run_tail, same, false, 1),
};
// clang-format on
static_assert([] {
    for (size_t i = 0; i < std::size(opcodes); ++i) {
        const plan_opcode& row = opcodes[i];
        // `opcode()` takes the op for a position, so a row out of its place would describe another
        // step.
        if (size_t(row.op) != i) return false;
        // What else computes items has a word, by which constants are worked out too.
        const bool known = row.op <= plan_op::phrase || row.op == plan_op::choose;
        if (makes_table(row.op) ? !row.rows : !known && !row.unary && !row.binary) return false;
    }
    // The loop above would pass a table that lacks its last rows; the length catches that. An op
    // placed after `tail` in the enum has to be named here instead.
    return std::size(opcodes) == size_t(plan_op::tail) + 1;
}());

} // namespace

const plan_opcode& opcode(plan_op op) { return opcodes[size_t(op)]; }

// Rows without a loop hold -1 and don't match. Where two rows share a loop the first one wins:
// min2 gives `both`, not `least`. A loop that no row uses gives nothing.
std::optional<plan_op> opcode_of(tal_op loop) {
    const auto* known = std::ranges::find(opcodes, int8_t(loop), &plan_opcode::loop);
    return known == std::end(opcodes) ? std::nullopt : std::optional(known->op);
}

// A fixed type goes first, whatever the inputs are. Otherwise an input that is unknown or beyond
// TAL_TIME makes the result unknown, which is 0.
int8_t plan_opcode::type(int8_t x, int8_t y) const {
    if (gives) return gives;
    if (!x || x > TAL_TIME) return 0;
    if (loop >= 0) {
        if (!y || y > TAL_TIME) return 0;
        // The kernel is picked for the pair of types and asked for its result; no items are
        // touched, and an answer that isn't positive becomes 0.
        const int result = binary_kernel(tal_op(loop), {x}, {y}).type();
        return result > 0 ? int8_t(result) : int8_t(0);
    }
    if (!unary) return 0;
    // The function is tried on a vector of no items. If it refuses the type, the answer is no
    // vector, and the type is 0.
    const ref none = tal_vec_of_len(x, 0), answer = unary(none);
    return tal_is_vector(answer) ? answer->type : int8_t(0);
}
