// Groups by their first row, and totals of them.
#include "ops/groups/totals_by_key.h"
#include "ops/keys/row_groups.h"
#include "ops/plan/run.h"

namespace {

// The columns of a group step's keys and totals.
struct group_inputs {
    std::vector<ref> columns; // keeps them
    std::vector<tal_t*> keys;
    std::vector<aggregate> totals;
    expression computed;

    // Where they lie in the table, or are computed from it row by row while the groups are found; false when there are
    // others.
    bool open_in_place(const plan_run& run, const plan_step& step, const plan_rows& x) {
        if (!x.rows.ascending()) return false;
        plan_values values(run.steps, x.table, computed);
        for (size_t i = 0; i < step.uses.size(); ++i) {
            const plan_use& use = step.uses[i];
            const plan_step* s = use.step >= 0 ? &run.steps[use.step] : nullptr;
            ref& column = columns.emplace_back();
            int made = expression::refused;
            if (s && s->op == plan_op::column) {
                column = share(tal_table_get_col(x.table, s->name));
                if (!column) return false;
            } else if (s) {
                made = use.total ? values.add(use.step) : expression::refused;
                if (made < 0 || computed.is_constant(made)) return false;
                column = computed.vector_of(made, 0); // no items: it says how they are
                if (column.failed()) return false;
                if (computed.may_have_nulls(made)) column->attrs |= TAL_ATTR_HAS_NULLS;
            }
            if (use.other >= 0) return false;
            add(use, column, nullptr, made);
        }
        return true;
    }
    // At the rows in force.
    failure open(const plan_run& run, const plan_step& step, const plan_rows& x) {
        columns.clear(), keys.clear(), totals.clear();
        for (const plan_use& use : step.uses) {
            tal_t* at[2] = {};
            for (int side = 0; side < 2; ++side) {
                const int value = side ? use.other : use.step;
                if (value < 0) continue;
                at[side] = columns.emplace_back(run.column(value, x));
                if (columns.back().failed()) return std::move(columns.back());
            }
            add(use, at[0], at[1], expression::refused);
        }
        return {};
    }

private:
    void add(const plan_use& use, tal_t* x, tal_t* other, int made) {
        if (use.total) totals.push_back({*use.total, x, use.k, other, made});
        else keys.push_back(x);
    }
};

ref not_admitted(const aggregate& a) {
    return tal_error("type", "aggregate: element type not admitted for this aggregation, got %s",
                     tal_type_name(a.column->type));
}
ref no_way_to(const std::vector<aggregate>& totals) {
    for (const aggregate& a : totals) {
        if (!aggregate_admits(a, null_rule::report)) return not_admitted(a);
    }
    return tal_error("nyi", "group: no way to find these aggregates");
}

// Keys that the engine cannot bring into numbers, such as texts and lists: each row gets the number of its group.
failure find_numbered(group_inputs& in, int64_t rows, totals_by_key* out) {
    key_rows words;
    row_groups groups;
    if (failure problem = words.open(in.keys.data(), int(in.keys.size()))) return problem;
    if (failure problem = group_rows(words, &groups)) return problem;
    tal_t* number = groups.group;
    bool done;
    if (failure problem = find_totals({&number, 1}, in.totals, row_set::all(rows), nullptr, &done, out)) return problem;
    if (!done) return no_way_to(in.totals);
    out->keys.clear();
    for (tal_t* key : in.keys) out->keys.push_back(gather(key, groups.first.get(), groups.count));
    return {};
}

// What totals of no rows are, and of which type, is seen from those of one row of nulls.
constexpr int64_t no_row = -1;
ref total_of_none(agg op, const ref& of_nulls) {
    if (of_nulls.failed() || op == agg::sum) return of_nulls.share();
    if (op != agg::count && op != agg::distinct) return gather(of_nulls, &no_row, 1);
    ref zero = tal_vec_of_len(TAL_I64, 1);
    if (!zero.failed()) *tal_data<int64_t>(zero) = 0;
    return zero;
}

ref table_of_groups(const plan_step& step, totals_by_key&& found, bool none) {
    ref out = tal_table_new(int64_t(step.uses.size()));
    size_t key = 0, total = 0;
    for (const plan_use& use : step.uses) {
        ref column = use.total ? std::move(found.values[total++]) : std::move(found.keys[key++]);
        if (none && use.total && !step.count) column = total_of_none(*use.total, column);
        out = column.failed() ? column.share() : tal_table_add_col(std::move(out), use.name, column);
        if (out.failed()) return out;
    }
    return out;
}

// A filter right below may test its rows while they are grouped. Nothing where it cannot; the run knows its rows then.
std::optional<plan_rows> group_while_testing(plan_run& run, const plan_step& step, group_order order) {
    const int below = step.tables[0];
    if (run.steps[below].op != plan_op::filter || run.is_shared(below) || run.knows(below) || !step.count) return {};
    group_inputs in;
    std::unique_ptr<row_scan> untested;
    plan_rows x = filter_rows(run, run.steps[below], in.computed, &untested);
    if (x.failed()) return x;
    if (untested) {
        const auto fits = [](const aggregate& a) {
            return adds_up(a) && !(a.column && is_refused(a.op, a.column->type));
        };
        bool done = false;
        totals_by_key found;
        if (in.open_in_place(run, step, x) && in.totals.size() <= aggregate_limit &&
            std::ranges::all_of(in.totals, fits)) {
            if (failure problem =
                    find_totals(in.keys, in.totals, x.rows, &in.computed, &done, &found, order, untested.get()))
                return problem;
        }
        if (done && found.count()) return table_of_groups(step, std::move(found), false);
        if (failure problem = untested->finish(&x.rows)) return problem;
    }
    if (failure problem = x.lost_rows()) return problem;
    run.set(below, std::move(x));
    return {};
}

} // namespace

plan_rows run_group(plan_run& run, const plan_step& step, int64_t most) {
    if (std::optional<plan_rows> merged = group_parts(run, step, most)) return std::move(*merged);
    const bool by_key = step.count && most == 0; // nobody looks at the first ones
    const group_order order = by_key ? group_order::keys : group_order::rows;
    if (std::optional<plan_rows> grouped = group_while_testing(run, step, order)) {
        grouped->by_key = by_key;
        return std::move(*grouped);
    }
    plan_rows x = run.rows(step.tables[0]);
    if (x.failed()) return x;
    const bool none = x.rows.count() == 0;
    if (none) x = gather(x.table, &no_row, 1);
    if (x.failed()) return x;
    group_inputs in;
    const bool in_place = in.open_in_place(run, step, x);
    if (!in_place) {
        if (failure problem = in.open(run, step, x)) return problem;
    }
    for (const aggregate& a : in.totals) {
        if (a.column && is_refused(a.op, a.column->type)) return not_admitted(a);
    }
    bool done;
    totals_by_key found;
    const row_set everything = row_set::all(x.rows.count());
    if (failure problem =
            find_totals(in.keys, in.totals, in_place ? x.rows : everything, &in.computed, &done, &found, order))
        return problem;
    if (!done) {
        if (in_place) {
            if (failure problem = in.open(run, step, x)) return problem;
        }
        found = {};
        if (in.keys.empty()) return no_way_to(in.totals);
        if (failure problem = find_numbered(in, everything.count(), &found)) return problem;
    }
    ref out = table_of_groups(step, std::move(found), none);
    if (out.failed()) return out;
    const int64_t groups = tal_table_nrows(out);
    if (none && step.count) return {std::move(out), row_set::span(0, 0, groups)};
    plan_rows made(std::move(out), row_set::all(groups));
    made.by_key = by_key && done;
    return made;
}
