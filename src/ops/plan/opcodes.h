// What the steps of a plan can be. One table says of each how it is called, what it takes, and what does it; the types
// of its results, the text of a plan and its run all come from there.
#pragma once

#include "ops/items/kernels.h"

enum class plan_op : uint8_t {
    // clang-format off
    // of items, which become a column
    column, constant, call,
    neg, abs, no, sqrt, log, exp, ceil, floor, round, is_null,
    add, sub, mul, div, mod, idiv, eq, ne, lt, le, gt, ge, both, either, least, greatest,
    in, trunc, choose,
    // of tables
    table, filter, sort, group, join, antijoin, project, window, pivot, nearest, head, tail,
    // clang-format on
};
inline constexpr bool makes_table(plan_op op) { return op >= plan_op::table; }

struct plan_step;
struct plan_rows;
class plan_run;
// At most so many of the first rows will be looked at.
using plan_runner = plan_rows(plan_run& run, const plan_step& step, int64_t most);

struct plan_opcode {
    plan_op op;
    const char* name;
    int8_t inputs; // how many values, or tables, it takes
    ref (*unary)(tal_t* x) = nullptr;
    ref (*binary)(tal_t* x, tal_t* y) = nullptr;
    int8_t loop = -1;            // a tal_op
    int8_t gives = 0;            // the type of its results, where it is always the same
    bool whole = false;          // it takes the second one whole: a set, or a unit
    plan_runner* rows = nullptr; // of a step over tables

    // Of a vector with its results, from those of the inputs; 0 when there is none, or nobody can tell.
    int8_t type(int8_t x, int8_t y) const;
};
const plan_opcode& opcode(plan_op op);
