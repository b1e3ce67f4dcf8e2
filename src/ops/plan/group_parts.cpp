// Groups of a table in parts: conditions on their keys choose some, and the rows are read where they lie.
#include "ops/rows/parts.h"

#include <algorithm>
#include <numeric>

#include "ops/plan/run.h"

namespace {

// The table below steps that look at one row at a time.
int source_of(const plan& steps, int step) {
    while (steps[step].op == plan_op::filter || steps[step].op == plan_op::project) step = steps[step].tables[0];
    return step;
}

// All columns that a step names, or one that it stands on.
std::vector<int64_t> names_in(const plan& steps, const plan_step& root) {
    std::vector<int64_t> names;
    std::vector<uint8_t> seen(size_t(steps.size()));
    const auto walk = [&](auto&& self, const plan_step& s) -> void {
        if (s.op == plan_op::column) names.push_back(s.name);
        plan::each_input(s, [&](int input) {
            if (!std::exchange(seen[size_t(input)], 1)) self(self, steps[input]);
        });
    };
    walk(walk, root);
    return names;
}

// The parts that conditions leave which look at nothing but keys; `step` stands on the table.
failure choose_parts(plan_run& run, int step, const tal_t* table, std::vector<int64_t>* parts) {
    const ref keys = part_keys_of(table);
    if (keys.failed() || tal_table_ncols(keys) == 0) return keys.failed() ? failure(keys.share()) : failure();
    const auto is_key = [&](int64_t name) { return tal_table_find_col(keys, name) >= 0; };
    const plan_rows all(keys.share());
    row_values values(run, all);
    std::vector<ref> tests;
    for (; run.steps[step].op != plan_op::table; step = run.steps[step].tables[0]) {
        if (run.steps[step].op == plan_op::project) tests.clear(); // what stands above has other names
        for (const plan_use& use : run.steps[step].uses) {
            if (run.steps[step].op != plan_op::filter) continue;
            if (!std::ranges::all_of(names_in(run.steps, run.steps[use.step]), is_key)) continue;
            tests.push_back(values.column(use.step));
            if (tests.back().failed()) return std::move(tests.back());
        }
    }
    std::erase_if(*parts, [&](int64_t p) {
        return std::ranges::any_of(tests, [p](const ref& x) { return x->type == TAL_B8 && !tal_data<uint8_t>(x)[p]; });
    });
    return {};
}

} // namespace

std::optional<plan_rows> group_parts(plan_run& run, const plan_step& step, int64_t most) {
    const plan& steps = run.steps;
    const int source = source_of(steps, step.tables[0]);
    const tal_t* table = steps[source].value;
    if (steps[source].op != plan_op::table || steps[source].rows || run.knows(source) || !has_parts(table)) return {};
    std::vector<int64_t> rows;
    if (failure problem = rows_of_parts(table, &rows)) return problem;
    std::vector<int64_t> chosen(rows.size());
    std::iota(chosen.begin(), chosen.end(), 0);
    if (failure problem = choose_parts(run, step.tables[0], table, &chosen)) return problem;
    const std::vector<int64_t> names = names_in(steps, step);
    columns_in_pieces pieces;
    plan_run whole(steps, step.tables[0]);
    whole.set(source,
              join_parts(
                  table, rows, chosen, [&](int64_t name) { return std::ranges::count(names, name) > 0; }, &pieces));
    return run_group(whole, step, most);
}
