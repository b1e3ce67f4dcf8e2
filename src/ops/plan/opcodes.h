// What the steps of a plan can be. One table says of each how it is called, what it takes, and what does it; the types
// of its results, the text of a plan and its run all come from there.
#pragma once

#include "ops/items/kernels.h"

enum class plan_op : uint8_t {
    // clang-format off
    // of items, which become a column
    column, row_number, constant, call, phrase,
    neg, abs, no, sqrt, log, exp, ceil, floor, round, is_null,
    add, sub, mul, div, mod, idiv, xbar, pow, eq, ne, lt, le, gt, ge, both, either, least, greatest,
    in, trunc, choose,
    // of tables
    table, filter, sort, group, first_rows, join, antijoin, window_join, project, window, pivot, nearest, head, tail,
    // clang-format on
};
inline constexpr bool makes_table(plan_op op) { return op >= plan_op::table; }

struct plan_step;
struct plan_rows;
class plan_run;
// At most so many of the first rows will be looked at.
using plan_runner = plan_rows(plan_run& run, const plan_step& step, int64_t most);

// Whose columns a step over tables has: its own, those of its first table, with or without others beside them, such as
// are made of those, or such as only its rows can tell.
enum class plan_columns : uint8_t { own, same, more, made, unknown };

struct plan_opcode {
    plan_op op;
    const char* name;
    int8_t inputs; // how many values, or tables, it takes
    ref (*unary)(tal_t* x) = nullptr;
    ref (*binary)(tal_t* x, tal_t* y) = nullptr;
    int8_t loop = -1;   // a tal_op
    int8_t gives = 0;   // the type of its results, where it is always the same
    bool whole = false; // it takes the second one whole: a set, or a unit
    // Of a step over tables:
    plan_runner* rows = nullptr;
    plan_columns columns = plan_columns::own;
    bool lets_pass = false; // a condition on columns that come from below means the same there
    int8_t rows_to_one = 1; // roughly

    // Of a vector with its results, from those of the inputs; 0 when there is none, or nobody can tell.
    int8_t type(int8_t x, int8_t y) const;
};
const plan_opcode& opcode(plan_op op);
std::optional<plan_op> opcode_of(tal_op loop);
