#include "ops/plan/run.h"

#include <algorithm>

#include "ops/groups/group.h"
#include "ops/groups/totals_by_key.h"
#include "ops/index/filter.h"
#include "ops/joins/join.h"
#include "ops/order/sort.h"
#include "ops/rows/collect.h"
#include "runtime/interrupt.h"

// ---- rows in force -----------------------------------------------------------------------------------------

static ref missing_column(int64_t name) {
    return tal_error("schema", "no column %s", std::string(tal_sym_text(name)).c_str());
}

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

failure plan_rows::arrange(int64_t most) {
    if (!order) return {};
    const ref by = std::exchange(order, {});
    tal_t* column = by;
    ref places = tal_topk_rows(&column, nullptr, nullptr, 1, rows, std::min(most, rows.count()));
    if (places.failed()) return places;
    rows = row_set::list(std::move(places), rows.table_rows());
    return {};
}

ref plan_rows::settled() const {
    if (failed() || rows.is_all()) return table.share();
    ref out = tal_table_new(tal_table_ncols(table));
    for (int64_t c = 0; c < tal_table_ncols(table) && !out.failed(); ++c) {
        const ref column = rows.column(tal_table_get_col_idx(table, c));
        out =
            column.failed() ? column.share() : tal_table_add_col(std::move(out), tal_table_col_name(table, c), column);
    }
    return out;
}

// ---- values ------------------------------------------------------------------------------------------------

int plan_values::add(int step) {
    constexpr int unknown = -2;
    if (known.empty()) known.resize(size_t(steps.size()), unknown);
    int& made = known[size_t(step)];
    if (made != unknown) return made;
    const plan_step& s = steps[step];
    if (s.op == plan_op::column) {
        tal_t* column = tal_table_get_col(table, s.name);
        return made = column ? e.column(column) : expression::refused;
    }
    if (s.op == plan_op::constant) return made = e.constant(s.value);
    const int x = add(s.uses[0].step);
    if (x < 0) return made = x;
    const plan_opcode& word = opcode(s.op);
    if (s.op == plan_op::choose) return made = e.choose(x, add(s.uses[1].step), add(s.uses[2].step));
    if (s.op == plan_op::in) {
        const plan_step& set = steps[s.uses[1].step];
        return made =
                   set.op == plan_op::constant && tal_is_vector(set.value) ? e.in(x, set.value) : expression::refused;
    }
    if (s.uses.size() == 1) return made = e.call(s.unary ? s.unary : word.unary, x);
    const int y = add(s.uses[1].step);
    if (y < 0) return made = y;
    return made = word.loop >= 0 ? e.apply(tal_op(word.loop), x, y) : e.call(s.binary ? s.binary : word.binary, x, y);
}

static ref repeated(tal_t* atom, int64_t n) {
    const ref one = vector_of_atoms(int8_t(-atom->type), &atom, 1);
    if (one.failed()) return one.share();
    auto zeros = buffer<int64_t>::zeroed(n + 1);
    return zeros ? gather(one, zeros.get(), n) : tal_oom();
}
static ref as_column(ref value, int64_t n) {
    return !value.failed() && tal_is_atom(value) ? repeated(value, n) : std::move(value);
}

// Items of two columns, of any one type, as the flags say.
static ref chosen_items(const ref& flags, ref yes, ref no, int64_t n) {
    if (std::abs(flags->type) != TAL_B8)
        return tal_error("type", "if: a condition must be boolean, got %s", tal_type_name(flags->type));
    const ref which = as_column(flags.share(), n);
    yes = as_column(std::move(yes), n), no = as_column(std::move(no), n);
    if (which.failed()) return which.share();
    if (yes.failed()) return yes;
    if (no.failed()) return no;
    const ref sides = tal_list_append(tal_list_append(tal_list_new(2), yes), no);
    if (sides.failed()) return sides.share();
    std::optional<ref> both;
    if (yes->type == no->type) both = join_alike(sides);
    if (!both)
        return tal_error("type", "if: both sides must be of one type, got %s and %s", tal_type_name(yes->type),
                         tal_type_name(no->type));
    if (both->failed()) return both->share();
    buffer<int64_t> at(n + 1);
    if (!at) return tal_oom();
    for (int64_t i = 0; i < n; ++i) at[i] = tal_data<uint8_t>(which)[i] ? i : n + i;
    return gather(*both, at.get(), n);
}

// Word by word on whole columns: what the engine has no loops for, and what is to tell why it cannot be.
static ref value_by_words(const plan& p, int root, const plan_rows& of) {
    std::vector<ref> known(size_t(p.size()));
    auto find = [&](auto&& self, int step, bool whole) -> ref {
        ref& made = known[size_t(step)];
        if (made) return made.share();
        const plan_step& s = p[step];
        if (s.op == plan_op::constant) {
            if (whole || tal_is_atom(s.value)) return s.value.share();
            return tal_error("type", "a constant must be an atom, got %s", tal_type_name(s.value->type));
        }
        if (s.op == plan_op::column) {
            tal_t* column = tal_table_get_col(of.table, s.name);
            return (made = column ? of.rows.column(column) : missing_column(s.name)).share();
        }
        const ref x = self(self, s.uses[0].step, false);
        if (x.failed()) return x.share();
        const plan_opcode& word = opcode(s.op);
        if (s.uses.size() == 1) return (made = (s.unary ? s.unary : word.unary)(x)).share();
        ref y = self(self, s.uses[1].step, word.whole);
        if (y.failed()) return y;
        if (s.op == plan_op::choose) {
            ref no = self(self, s.uses[2].step, false);
            if (no.failed()) return no;
            return (made = chosen_items(x, std::move(y), std::move(no), of.rows.count())).share();
        }
        return (made = (s.binary ? s.binary : word.binary)(x, y)).share();
    };
    return find(find, root, false);
}

ref plan_run::value(int step, const plan_rows& of) const {
    const plan_step& s = steps[step];
    if (s.op != plan_op::column && s.op != plan_op::constant) {
        expression e;
        const int made = plan_values(steps, of.table, e).add(step);
        if (made >= 0 && e.is_constant(made)) return share(e.constant_of(made));
        if (made >= 0 && !e.column_of(made)) return evaluate(e, made, of.rows);
    }
    return value_by_words(steps, step, of);
}

ref plan_run::column(int step, const plan_rows& of) const { return as_column(value(step, of), of.rows.count()); }

// ---- steps -------------------------------------------------------------------------------------------------

plan_rows plan_run::rows(int step, int64_t most) {
    if (tal_interrupted()) return tal_error("cancel", "interrupted");
    plan_rows& made = known[size_t(step)];
    if (made.table) return made.share();
    const plan_step& s = steps[step];
    if (!makes_table(s.op)) return tal_error("type", "%s is no table", opcode(s.op).name);
    const bool shared = readers[size_t(step)] > 1;
    plan_rows out = opcode(s.op).rows(*this, s, shared ? INT64_MAX : most);
    if (shared) made = out.share();
    return out;
}

ref plan::run(int step) const {
    if (step < 0) return tal_error("limit", "the plan is too deep, or has too many keys");
    plan_run run(*this, step);
    if (!makes_table(steps[size_t(step)].op)) return run.value(step, plan_rows(tal_table_new(0)));
    plan_rows out = run.rows(step);
    if (out.failed()) return std::move(out.table);
    if (failure problem = out.arrange()) return problem;
    return out.settled();
}

plan_rows run_table(plan_run&, const plan_step& step, int64_t) {
    if (step.value->type == TAL_TABLE) return step.value.share();
    return tal_error("type", "a plan reads tables, got %s", tal_type_name(step.value->type));
}

plan_rows run_filter(plan_run& run, const plan_step& step, int64_t) {
    plan_rows x = run.rows(step.tables[0]);
    if (x.failed()) return x;
    expression e;
    plan_values values(run.steps, x.table, e);
    std::vector<int> tests, others;
    for (const plan_use& use : step.uses) {
        const int test = x.rows.ascending() ? values.add(use.step) : expression::refused;
        const bool loops = test >= 0 && !e.is_constant(test) && e.type(test) == TAL_B8;
        (loops ? tests : others).push_back(loops ? test : use.step);
    }
    if (!tests.empty()) {
        if (failure problem = filter(e, tests.data(), int(tests.size()), &x.rows)) return problem;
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
        if (x.rows.failed()) return tal_error("cancel", nullptr);
    }
    return x;
}

plan_rows run_sort(plan_run& run, const plan_step& step, int64_t most) {
    plan_rows x = run.rows(step.tables[0]);
    if (x.failed()) return x;
    if (step.uses.size() == size_t(key_limit)) {
        if (failure problem = x.arrange()) return problem;
    }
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
    if (x.order) { // rows that are equal keep it
        const ref order = std::exchange(x.order, {});
        columns.push_back(in_table ? order.share() : x.rows.column(order));
        descends.push_back(false);
    }
    std::vector<tal_t*> by;
    for (const ref& column : columns) {
        if (column.failed()) return column.share();
        by.push_back(column);
    }
    const int64_t n = x.rows.count();
    ref places = tal_topk_rows(by.data(), descends.data(), nullptr, int(by.size()),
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
    if (failure problem = x.arrange(wanted)) return problem;
    x.rows = x.rows.part(0, std::min(wanted, x.rows.count()));
    return x;
}

plan_rows run_tail(plan_run& run, const plan_step& step, int64_t) {
    plan_rows x = run.rows(step.tables[0]);
    if (x.failed()) return x;
    if (failure problem = x.arrange()) return problem;
    const int64_t n = std::min(step.count, x.rows.count());
    x.rows = x.rows.part(x.rows.count() - n, n);
    return x;
}

plan_rows run_project(plan_run& run, const plan_step& step, int64_t most) {
    plan_rows x = run.rows(step.tables[0], most);
    if (x.failed()) return x;
    const auto lies_there = [&](const plan_use& use) { return run.steps[use.step].op == plan_op::column; };
    const bool in_table = std::ranges::all_of(step.uses, lies_there); // then its columns are shared
    if (!in_table) {
        if (failure problem = x.arrange()) return problem;
    }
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
    if (in_table) return {std::move(out), std::move(x.rows), std::move(x.order)};
    return {std::move(out), row_set::all(x.rows.count())};
}

// ---- groups ------------------------------------------------------------------------------------------------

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
        if (!x.rows.ascending() || x.order) return false;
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

// Keys that the engine cannot bring into numbers, such as texts and lists: each row gets the number of its group.
failure find_numbered(group_inputs& in, int64_t rows, totals_by_key* out) {
    key_rows words;
    row_groups groups;
    if (failure problem = words.open(in.keys.data(), int(in.keys.size()))) return problem;
    if (failure problem = group_rows(words, &groups)) return problem;
    tal_t* number = groups.group;
    // Distinct texts and lists are counted by themselves.
    std::vector<aggregate> others;
    for (const aggregate& a : in.totals) {
        if (a.op != agg::distinct || aggregate_admits(a)) others.push_back(a);
    }
    bool done;
    totals_by_key found;
    if (failure problem = find_totals({&number, 1}, others, row_set::all(rows), nullptr, &done, &found)) return problem;
    if (!done) return tal_error("nyi", "group: no way to find these aggregates");
    size_t next = 0;
    for (const aggregate& a : in.totals) {
        if (a.op != agg::distinct || aggregate_admits(a)) {
            out->values.push_back(std::move(found.values[next++]));
            continue;
        }
        std::optional<ref> counts = tal_count_distinct_per_group(a.column, number, groups.count);
        if (!counts) return not_admitted(a);
        if (counts->failed()) return std::move(*counts);
        out->values.push_back(std::move(*counts));
    }
    for (tal_t* key : in.keys) out->keys.push_back(gather(key, groups.first.get(), groups.count));
    return {}; // they come by their first rows
}

// What totals of no rows are, and of which type, is seen from those of one row of nulls.
constexpr int64_t no_row = -1;
ref row_of_nulls(const tal_t* table) {
    ref out = tal_table_new(tal_table_ncols(table));
    for (int64_t c = 0; c < tal_table_ncols(table) && !out.failed(); ++c) {
        const ref column = gather(tal_table_get_col_idx(table, c), &no_row, 1);
        out =
            column.failed() ? column.share() : tal_table_add_col(std::move(out), tal_table_col_name(table, c), column);
    }
    return out;
}
ref total_of_none(agg op, const ref& of_nulls) {
    if (of_nulls.failed() || op == agg::sum) return of_nulls.share();
    if (op != agg::count && op != agg::distinct) return gather(of_nulls, &no_row, 1);
    const ref zero = tal_i64(0);
    return repeated(zero, 1);
}

} // namespace

plan_rows run_group(plan_run& run, const plan_step& step, int64_t) {
    plan_rows x = run.rows(step.tables[0]);
    if (x.failed()) return x;
    const bool none = x.rows.count() == 0;
    if (none) x = row_of_nulls(x.table);
    if (x.failed()) return x;
    group_inputs in;
    const bool in_place = in.open_in_place(run, step, x);
    if (!in_place) {
        if (failure problem = x.arrange()) return problem;
        if (failure problem = in.open(run, step, x)) return problem;
    }
    for (const aggregate& a : in.totals) {
        if (a.column && is_refused(a.op, a.column->type)) return not_admitted(a);
    }
    bool done;
    totals_by_key found;
    const row_set everything = row_set::all(x.rows.count());
    if (failure problem = find_totals(in.keys, in.totals, in_place ? x.rows : everything, &in.computed, &done, &found))
        return problem;
    if (!done) {
        if (in_place) {
            if (failure problem = in.open(run, step, x)) return problem;
        }
        found = {};
        if (in.keys.empty()) {
            for (const aggregate& a : in.totals) {
                if (!aggregate_admits(a, null_rule::report)) return not_admitted(a);
            }
            return tal_error("nyi", "group: no way to find these aggregates");
        }
        if (failure problem = find_numbered(in, everything.count(), &found)) return problem;
    }
    ref out = tal_table_new(int64_t(step.uses.size()));
    size_t key = 0, total = 0;
    for (const plan_use& use : step.uses) {
        ref column = use.total ? std::move(found.values[total++]) : std::move(found.keys[key++]);
        if (none && use.total && !step.count) column = total_of_none(*use.total, column);
        out = column.failed() ? column.share() : tal_table_add_col(std::move(out), use.name, column);
        if (out.failed()) return out;
    }
    const int64_t groups = tal_table_nrows(out);
    if (none && step.count) return {std::move(out), row_set::span(0, 0, groups)};
    return {std::move(out), row_set::all(groups), step.count ? std::move(found.first) : ref()};
}

// ---- joins -------------------------------------------------------------------------------------------------

namespace {

struct join_sides {
    plan_rows x, y;
    std::vector<ref> columns;
    std::vector<tal_t*> left, right;

    failure open(plan_run& run, const plan_step& step) {
        x = run.rows(step.tables[0]);
        if (x.failed()) return x.table.share();
        y = run.rows(step.tables[1]);
        if (y.failed()) return y.table.share();
        for (plan_rows* side : {&x, &y}) {
            if (failure problem = side->arrange()) return problem;
        }
        for (const plan_use& use : step.uses) {
            left.push_back(columns.emplace_back(run.column(use.step, x)));
            if (columns.back().failed()) return std::move(columns.back());
            right.push_back(columns.emplace_back(run.column(use.other < 0 ? use.step : use.other, y)));
            if (columns.back().failed()) return std::move(columns.back());
        }
        return {};
    }
    join_keys keys(size_t count) const {
        return {left.data(), right.data(), int(count), x.rows.count(), y.rows.count()};
    }
};

} // namespace

plan_rows run_join(plan_run& run, const plan_step& step, int64_t) {
    join_sides sides;
    if (failure problem = sides.open(run, step)) return problem;
    const size_t count = step.uses.size();
    row_pairs pairs;
    failure problem;
    if (step.kind == plan_join::as_of) {
        pairs.right = join_asof(sides.keys(count - 1), sides.left.back(), sides.right.back());
        if (pairs.right.failed()) return std::move(pairs.right);
    } else if (step.kind == plan_join::inner) {
        problem = join_pairs(sides.keys(count), &pairs);
    } else {
        problem = join_outer(sides.keys(count), step.kind == plan_join::full, &pairs);
    }
    if (problem) return problem;

    ref out = tal_table_new(tal_table_ncols(sides.x.table) + tal_table_ncols(sides.y.table));
    // Places among the rows in force; without them, all of those.
    const auto add = [&](const plan_rows& side, int64_t c, const ref& places, const ref& rows) {
        tal_t* column = tal_table_get_col_idx(side.table, c);
        // What a list gives for no row depends on its first item.
        const bool first = !places || column->type == TAL_LIST;
        const ref here = first ? side.rows.column(column) : share(column);
        const ref& at = first ? places : rows;
        const ref made = here.failed() || !at ? here.share() : gather(here, tal_data<int64_t>(at), at->len);
        out = made.failed() ? made.share() : tal_table_add_col(std::move(out), tal_table_col_name(side.table, c), made);
    };
    const auto is_key = [&](int64_t name) {
        return std::ranges::any_of(step.uses, [&](const plan_use& use) {
            const plan_step& key = run.steps[use.other < 0 ? use.step : use.other];
            return key.op == plan_op::column && key.name == name;
        });
    };
    const ref left = pairs.left ? sides.x.numbers(pairs.left) : ref(), right = sides.y.numbers(pairs.right);
    if (left.failed()) return left.share();
    if (right.failed()) return right.share();
    for (int64_t c = 0; c < tal_table_ncols(sides.x.table) && !out.failed(); ++c) add(sides.x, c, pairs.left, left);
    for (int64_t c = 0; c < tal_table_ncols(sides.y.table) && !out.failed(); ++c) {
        if (!is_key(tal_table_col_name(sides.y.table, c))) add(sides.y, c, pairs.right, right);
    }
    return out;
}

plan_rows run_antijoin(plan_run& run, const plan_step& step, int64_t) {
    join_sides sides;
    if (failure problem = sides.open(run, step)) return problem;
    const ref first = join_first(sides.keys(step.uses.size()));
    const ref none = tal_i64(0), alone = first.failed() ? first.share() : tal_lt_fn(first, none);
    if (alone.failed()) return alone.share();
    if (sides.x.rows.ascending()) sides.x.rows = sides.x.rows.keep(tal_data<uint8_t>(alone));
    else if (failure problem = sides.x.choose(true_positions(alone))) return problem;
    return std::move(sides.x);
}
