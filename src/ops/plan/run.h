// How a plan runs. Each step answers a table together with its rows in force, so that nothing is copied until somebody
// needs a column.
#pragma once

#include <algorithm>

#include "ops/expression/expression.h"
#include "ops/index/row_scan.h"
#include "ops/plan/plan.h"
#include "ops/rows/collect.h"
#include "ops/rows/named_columns.h"
#include "ops/rows/parts.h"

struct plan_rows {
    ref table; // or an error
    row_set rows;
    bool by_key = false; // groups in the order of their keys

    plan_rows() = default;
    plan_rows(ref table, row_set rows) : table(std::move(table)), rows(std::move(rows)) {}
    plan_rows(ref whole) : table(std::move(whole)) { // all rows of a table, or an error
        if (!failed()) rows = row_set::all(tal_table_nrows(table));
    }
    plan_rows(failure problem) : table(std::move(problem)) {}

    bool failed() const { return table.failed(); }
    failure lost_rows() const; // interrupted, or without memory
    plan_rows share() const { return {table.share(), rows.share()}; }
    failure choose(const ref& places);    // among the rows in force
    ref numbers(const ref& places) const; // where those places are in the table; -1 stays
    ref column(tal_t* whole) const;       // the rows in force of a column
    ref settled() const;                  // a table of them
};

class plan_run {
public:
    explicit plan_run(const plan& p, int root) : steps(p), root(root), readers(p.readers(root)) {}

    plan_rows rows(int step, int64_t most = INT64_MAX);

    // What a step gives, from now on.
    void set(int step, plan_rows rows) { known.emplace_back(step, std::move(rows)); }
    bool knows(int step) const { return std::ranges::count(known, step, &std::pair<int, plan_rows>::first) > 0; }
    bool is_shared(int step) const { return readers[size_t(step)] > 1; }

    ref read_parts(const plan_step& table); // as much as is looked at

    const plan& steps;
    const int root;
    const void* wrong = nullptr; // the origin of the value that failed

private:
    plan_rows found(int step, int64_t most);

    std::vector<int> readers;
    std::unique_ptr<columns_in_pieces> pieces;    // go after all that may hold them
    std::vector<std::pair<int, plan_rows>> known; // of steps that several read
    const plan_step* asking = nullptr;
};

// What values are at some rows. Each column is gathered, and each phrase asked, once.
class row_values {
public:
    // The rows have to live as long. At `some` of all rows a value sees the others too.
    row_values(plan_run& run, const plan_rows& of, const row_set* some = nullptr) : run(run), of(of), some(some) {}

    ref value(int step);                                                     // an item for each row, or one for all
    ref column(int step) { return column_of(value(step), of.rows.count()); } // always items
    ref by_group(int phrase, row_groups* groups);                            // an item for each group

private:
    friend class plan_values;
    ref found(int step);
    ref by_words(int root);
    ref phrase(int step);
    ref input(int step);
    ref named(int64_t name);

    plan_run& run;
    const plan_rows& of;
    const row_set* some;
    named_columns columns, arranged; // with the rows of each group together
    std::vector<std::pair<int, ref>> phrases;
};

// Adds values of a plan to an expression over a table's columns.
class plan_values {
public:
    plan_values(row_values& at, expression& e) : at(at), steps(at.run.steps), e(e) {}
    int add(int step); // `refused` where the engine has no loops for it

private:
    row_values& at;
    const plan& steps;
    expression& e;
    std::vector<int> known;
};

ref missing_column(int64_t name); // the error

// What a filter leaves. With `rest`, row by row tests may be left to do, as in `filter`; `e` has to live as long.
plan_rows filter_rows(plan_run& run, const plan_step& step, expression& e, std::unique_ptr<row_scan>* rest);

plan_runner run_table, run_filter, run_sort, run_group, run_first_rows, run_join, run_antijoin, run_window_join,
    run_project, run_window, run_pivot, run_nearest, run_head, run_tail;
