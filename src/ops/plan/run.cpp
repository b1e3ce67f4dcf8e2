// The executor: one function for each step over tables, which opcodes.cpp names.
#include "ops/plan/run.h"

#include <algorithm>

#include "ops/index/filter.h"
#include "ops/index/topk.h"
#include "ops/rows/collect.h"
#include "ops/rows/parts.h"
#include "runtime/interrupt.h"
#include "runtime/progress.h"

// ---- rows in force -----------------------------------------------------------------------------------------

ref plan_rows::numbers(const ref& places) const {
    if (places.failed() || rows.is_all()) return places.share();
    const ref all = rows.numbers();
    return all.failed() ? all.share() : gather(all, tal_data<int64_t>(places), places->len);
}

failure plan_rows::choose(const ref& places) {
    ref chosen = numbers(places);
    if (chosen.failed()) return chosen;
    rows = row_set::list(std::move(chosen), rows.table_rows());
    return {};
}

failure plan_rows::lost_rows() const {
    if (failed() || !rows.failed()) return {};
    return tal_interrupted() ? TAL_ERR_CANCEL : TAL_ERR_OOM;
}

ref plan_rows::settled() const {
    if (failed() || rows.is_all()) return table.share();
    return map_columns(table, [this](tal_t* column) { return rows.column(column); });
}

// ---- steps -------------------------------------------------------------------------------------------------

plan_rows plan_run::rows(int step, int64_t most) {
    const plan_step* const reader = std::exchange(asking, &steps[step]);
    plan_rows out = found(step, most);
    asking = reader;
    if (reader)
        tal_progress_update(opcode(reader->op).name, "", 0, uint64_t(out.rows.count())); // which it works on now
    return out;
}

plan_rows plan_run::found(int step, int64_t most) {
    if (tal_interrupted()) return tal_error("cancel", "interrupted");
    plan_rows& made = known[size_t(step)];
    if (made.table) return made.share();
    const plan_step& s = steps[step];
    if (!makes_table(s.op)) return tal_error("type", "%s is no table", opcode(s.op).name);
    const bool shared = is_shared(step);
    plan_rows out = opcode(s.op).rows(*this, s, shared ? INT64_MAX : most);
    if (failure problem = out.lost_rows()) return problem;
    if (shared) made = out.share();
    return out;
}

ref plan::run(int step) const {
    if (step < 0) return tal_error("limit", "the plan is too deep, or has too many keys");
    struct progress_ends {
        ~progress_ends() { tal_progress_end(); }
    } ends;
    plan_run run(*this, step);
    if (!makes_table(steps[size_t(step)].op)) return run.value(step, plan_rows(tal_table_new(0)));
    plan_rows out = run.rows(step);
    return out.settled();
}

plan_rows run_table(plan_run&, const plan_step& step, int64_t) {
    if (step.rows) return {step.value.share(), step.rows->share()};
    if (step.value->type == TAL_TABLE) return without_parts(step.value);
    return tal_error("type", "a plan reads tables, got %s", tal_type_name(step.value->type));
}

plan_rows run_filter(plan_run& run, const plan_step& step, int64_t) {
    expression e;
    return filter_rows(run, step, e, nullptr);
}

plan_rows filter_rows(plan_run& run, const plan_step& step, expression& e, std::unique_ptr<row_scan>* rest) {
    plan_rows x = run.rows(step.tables[0]);
    if (x.failed()) return x;
    plan_values values(run.steps, x.table, e);
    std::vector<int> tests, others;
    for (const plan_use& use : step.uses) {
        const int test = x.rows.ascending() ? values.add(use.step) : expression::refused;
        const bool loops = test >= 0 && !e.is_constant(test) && e.type(test) == TAL_B8;
        (loops ? tests : others).push_back(loops ? test : use.step);
    }
    if (!tests.empty()) {
        if (failure problem = filter(e, tests.data(), int(tests.size()), &x.rows, others.empty() ? rest : nullptr))
            return problem;
    }
    for (const int test : others) {
        const ref flags = run.value(test, x);
        if (flags.failed()) return flags.share();
        if (flags->type == -TAL_B8) {
            if (!flags->u8) x.rows = x.rows.part(0, 0);
        } else if (flags->type != TAL_B8 || flags->len != x.rows.count()) {
            return tal_error("type", "filter: a condition must be boolean, got %s", tal_type_name(flags->type));
        } else if (x.rows.ascending()) {
            x.rows = x.rows.keep(tal_data<uint8_t>(flags));
        } else if (failure problem = x.choose(true_positions(flags))) {
            return problem;
        }
        if (x.rows.failed()) break; // our caller tells why
    }
    return x;
}

// Whether groups are sorted by their keys.
static bool sorts_by_keys(const plan& steps, const plan_step& step) {
    const plan_uses& groups = steps[step.tables[0]].uses;
    if (steps[step.tables[0]].op != plan_op::group || int64_t(step.uses.size()) != steps[step.tables[0]].count)
        return false;
    for (size_t k = 0; k < step.uses.size(); ++k) {
        const plan_step& key = steps[step.uses[k].step];
        if (step.uses[k].descends || key.op != plan_op::column) return false;
        if (std::ranges::find(groups, key.name, &plan_use::name) != groups.begin() + int64_t(k)) return false;
    }
    return true;
}

plan_rows run_sort(plan_run& run, const plan_step& step, int64_t most) {
    const bool by_keys = sorts_by_keys(run.steps, step);
    plan_rows x = run.rows(step.tables[0], by_keys ? 0 : INT64_MAX); // none of the first rows, but all of them
    if (x.failed() || (by_keys && x.by_key)) return x;
    const bool in_table = x.rows.ascending() && std::ranges::all_of(step.uses, [&](const plan_use& use) {
                              return run.steps[use.step].op == plan_op::column &&
                                     tal_table_find_col(x.table, run.steps[use.step].name) >= 0;
                          });
    std::vector<ref> columns;
    std::vector<uint8_t> descends;
    for (const plan_use& use : step.uses) {
        columns.push_back(in_table ? share(tal_table_get_col(x.table, run.steps[use.step].name))
                                   : run.column(use.step, x));
        descends.push_back(use.descends);
    }
    std::vector<tal_t*> by;
    for (const ref& column : columns) {
        if (column.failed()) return column.share();
        by.push_back(column);
    }
    const int64_t n = x.rows.count();
    ref places = topk_rows(by.data(), descends.data(), nullptr, int(by.size()),
                           in_table ? x.rows.share() : row_set::all(n), std::min(most, n));
    if (places.failed()) return places;
    if (in_table) x.rows = row_set::list(std::move(places), x.rows.table_rows());
    else if (failure problem = x.choose(places)) return problem;
    return x;
}

plan_rows run_head(plan_run& run, const plan_step& step, int64_t most) {
    const int64_t wanted = std::min(most, step.count);
    plan_rows x = run.rows(step.tables[0], wanted);
    if (x.failed()) return x;
    x.rows = x.rows.part(0, std::min(wanted, x.rows.count()));
    return x;
}

plan_rows run_tail(plan_run& run, const plan_step& step, int64_t) {
    plan_rows x = run.rows(step.tables[0]);
    if (x.failed()) return x;
    const int64_t n = std::min(step.count, x.rows.count());
    x.rows = x.rows.part(x.rows.count() - n, n);
    return x;
}

plan_rows run_project(plan_run& run, const plan_step& step, int64_t most) {
    plan_rows x = run.rows(step.tables[0], most);
    if (x.failed()) return x;
    const auto lies_there = [&](const plan_use& use) { return run.steps[use.step].op == plan_op::column; };
    const bool in_table = std::ranges::all_of(step.uses, lies_there); // then its columns are shared
    ref out = tal_table_new(int64_t(step.uses.size()));
    for (const plan_use& use : step.uses) {
        ref column;
        if (in_table) {
            column = share(tal_table_get_col(x.table, run.steps[use.step].name));
            if (!column) column = missing_column(run.steps[use.step].name);
        } else {
            column = run.column(use.step, x);
        }
        if (column.failed()) return column;
        out = tal_table_add_col(std::move(out), use.name, column);
        if (out.failed()) return out;
    }
    if (in_table) return {std::move(out), std::move(x.rows)};
    return {std::move(out), row_set::all(x.rows.count())};
}
