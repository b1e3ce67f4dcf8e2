// Groups by their first row, and totals of them.
#include "ops/groups/totals_by_key.h"
#include "ops/keys/row_groups.h"
#include "ops/plan/run.h"
#include "ops/totals/totals.h"

namespace {

// The columns of a group step's keys and totals.
struct group_inputs {
    std::vector<ref> columns; // keeps them
    // Keys and totals point into what columns holds, so the three are cleared together and columns
    // must live as long as the others are read.
    std::vector<tal_t*> keys;
    std::vector<aggregate> totals;
    std::vector<int> phrases; // to be worked out in each group
    expression computed;

    // Where they lie in the table, or are computed from it row by row while the groups are found; false when there are
    // others.
    bool open_in_place(row_values& values, const plan& steps, const plan_step& step, const plan_rows& x) {
        // Rows in another order are left to open, which copies the columns in the order in force.
        if (!x.rows.ascending()) return false;
        plan_values row_by_row(values, computed);
        for (size_t i = 0; i < step.uses.size(); ++i) {
            const plan_use& use = step.uses[i];
            const plan_step* s = use.step >= 0 ? &steps[use.step] : nullptr;
            if (is_phrase(step, use)) return false;
            ref& column = columns.emplace_back();
            int made = expression::refused;
            if (s && s->op == plan_op::column) {
                column = share(tal_table_get_col(x.table, s->name));
                if (!column) return false;
            } else if (s) {
                // Only totals may be computed during grouping. A computed key, a constant or a
                // refused step sends the caller to open.
                made = use.total ? row_by_row.add(use.step) : expression::refused;
                if (made < 0 || computed.is_constant(made)) return false;
                column = computed.vector_of(made, 0); // no items: it says how they are
                if (column.failed()) return false;
                // The empty vector tells type and nothing of its items, so the flag has to say
                // that nulls may turn up once they are computed.
                if (computed.may_have_nulls(made)) column->attrs |= TAL_ATTR_HAS_NULLS;
            }
            // A total of two columns is not read in place either. What was gathered so far stays
            // behind, and open clears it.
            if (use.other >= 0) return false;
            add(use, column, nullptr, made);
        }
        return true;
    }
    // At the rows in force.
    failure open(row_values& values, const plan_step& step) {
        // phrases needs no clearing: open_in_place gives up before adding one, and a caller opens
        // its inputs once.
        columns.clear(), keys.clear(), totals.clear();
        for (const plan_use& use : step.uses) {
            if (is_phrase(step, use)) {
                phrases.push_back(use.step);
                continue;
            }
            tal_t* at[2] = {};
            for (int side = 0; side < 2; ++side) {
                const int value = side ? use.other : use.step;
                if (value < 0) continue;
                // These columns have one item for each row in force, so they go with row_set::all
                // of that count, not with the table's rows.
                at[side] = columns.emplace_back(values.column(value));
                if (columns.back().failed()) return std::move(columns.back());
            }
            add(use, at[0], at[1], expression::refused);
        }
        return {};
    }
    static bool is_phrase(const plan_step& step, const plan_use& use) {
        // The first step.count uses are keys, and what follows without a total is a phrase. The
        // test compares addresses, so `use` must be the element of step.uses itself and not a
        // copy.
        return !use.total && &use >= step.uses.data() + step.count;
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
    // The first total that its column's type rules out is named; the general message is for types
    // that would all do.
    for (const aggregate& a : totals) {
        if (!aggregate_admits(a, null_rule::report)) return not_admitted(a);
    }
    return tal_error("nyi", "group: no way to find these aggregates");
}

struct found_groups : totals_by_key {
    std::vector<ref> phrases; // their values
};

// Keys that the engine cannot bring into numbers, such as texts and lists, and phrases: each row gets the number of its
// group.
failure find_numbered(const group_inputs& in, row_values& values, int64_t rows, found_groups* out) {
    // Expects inputs from open, since rows counts the items of each key and not the rows of the
    // table.
    key_rows words;
    row_groups groups;
    if (failure problem = words.open(in.keys.data(), int(in.keys.size()))) return problem;
    if (failure problem = group_rows(words, &groups)) return problem;
    if (!in.totals.empty()) {
        // The group numbers stand in as a single key for the totals. Keys "b" "a" "b" become 0 1 0
        // with first rows 0 and 1.
        tal_t* number = groups.group;
        bool done;
        if (failure problem = find_totals({&number, 1}, in.totals, row_set::all(rows), nullptr, &done, out))
            return problem;
        if (!done) return no_way_to(in.totals);
    }
    // The keys found so far are group numbers, so they give way to the real keys, read at the
    // first row of each group.
    out->keys.clear();
    for (tal_t* key : in.keys) out->keys.push_back(gather(key, groups.first.get(), groups.count));
    for (const int phrase : in.phrases) {
        out->phrases.push_back(values.by_group(phrase, &groups));
        if (out->phrases.back().failed()) return std::move(out->phrases.back());
    }
    return {};
}

// A total where no row is left.
ref total_of_none(const aggregate& a) {
    // Counts are answered before the column is looked at, because a count may have none.
    if (a.op == agg::count || a.op == agg::distinct) return tal_i64(0);
    ref none = tal_vec_like(a.column, 0);
    if (none.failed() || a.op == agg::top || a.op == agg::bot) return none;
    if (a.op == agg::sum) return sum_fn(none);
    if (a.op == agg::first || a.op == agg::last) return first_fn(none);
    const int8_t type = a.op == agg::prd ? prd_fn(none)->type : int8_t(-aggregate_type(a.op, a.column->type));
    return tal_typed_null(type < 0 ? type : -TAL_F64); // what has no type yet has no product
}

// Without keys all rows are one group, also when there are none.
failure groups_of_none(const group_inputs& in, row_values& values, found_groups* out) {
    for (tal_t* key : in.keys) out->keys.push_back(share(key));
    for (const aggregate& a : in.totals) {
        ref one = column_of(total_of_none(a), 1);
        // With keys, no rows make no groups, and the slice keeps just the type of the total.
        // Without keys there is one group, so a count gives one row holding 0.
        out->values.push_back(in.keys.empty() || one.failed() ? std::move(one) : tal_vec_slice(one, 0, 0));
    }
    row_groups groups;
    for (const int phrase : in.phrases) out->phrases.push_back(values.by_group(phrase, &groups));
    return {};
}

ref table_of_groups(const plan_step& step, found_groups&& found) {
    ref out = tal_table_new(int64_t(step.uses.size()));
    size_t key = 0, total = 0, phrase = 0;
    for (const plan_use& use : step.uses) {
        // Each list is used up in the order of step.uses, the same order in which open and
        // open_in_place filled theirs. A failed column ends the table and becomes its answer.
        const ref column = use.total                            ? std::move(found.values[total++])
                           : group_inputs::is_phrase(step, use) ? std::move(found.phrases[phrase++])
                                                                : std::move(found.keys[key++]);
        out = column.failed() ? column.share() : tal_table_add_col(std::move(out), use.name, column);
        if (out.failed()) return out;
    }
    return out;
}

// A filter right below may test its rows while they are grouped. Nothing where it cannot; the run knows its rows then.
std::optional<plan_rows> group_while_testing(plan_run& run, const plan_step& step, group_order order) {
    const int below = step.tables[0];
    // A value that looks at all rows cannot be worked out while the filter is still deciding which
    // rows there are.
    const auto sees_all = [&](const plan_use& use) { return use.step >= 0 && run.steps[use.step].sees_all; };
    if (run.steps[below].op != plan_op::filter || run.is_shared(below) || run.knows(below) || !step.count ||
        std::ranges::any_of(step.uses, sees_all))
        return {};
    group_inputs in;
    std::unique_ptr<row_scan> untested;
    // The tests go into in.computed, the same expression that the totals join below, so one pass
    // can do both.
    plan_rows x = filter_rows(run, run.steps[below], in.computed, &untested);
    if (x.failed()) return x;
    if (untested) {
        const auto fits = [](const aggregate& a) {
            return adds_up(a) && !(a.column && is_refused(a.op, a.column->type));
        };
        bool done = false;
        found_groups found;
        row_values values(run, x);
        const bool is_long = x.rows.count() >= long_column; // another one is read twice out of a cache
        if (is_long && in.open_in_place(values, run.steps, step, x) && in.totals.size() <= aggregate_limit &&
            std::ranges::all_of(in.totals, fits)) {
            if (failure problem =
                    find_totals(in.keys, in.totals, x.rows, &in.computed, &done, &found, order, untested.get()))
                return problem;
        }
        // When no group was found, the rows are finished instead and run_group deals with the
        // empty case.
        if (done && found.count()) return table_of_groups(step, std::move(found));
        if (failure problem = untested->finish(&x.rows)) return problem;
    }
    if (failure problem = x.lost_rows()) return problem;
    // Once the rows are set, run.rows in run_group takes them from here and does not filter again.
    run.set(below, std::move(x));
    return {};
}

} // namespace

plan_rows run_group(plan_run& run, const plan_step& step, int64_t most) {
    const bool by_key = step.count && most == 0; // nobody looks at the first ones
    const group_order order = by_key ? group_order::keys : group_order::rows;
    if (std::optional<plan_rows> grouped = group_while_testing(run, step, order)) {
        grouped->by_key = by_key;
        return std::move(*grouped);
    }
    const plan_rows x = run.rows(step.tables[0]);
    if (x.failed()) return x.share();
    row_values values(run, x);
    group_inputs in;
    // Without rows nothing is read in place, since groups_of_none wants columns cut to the rows in
    // force, here to no items.
    const bool none = x.rows.count() == 0, in_place = !none && in.open_in_place(values, run.steps, step, x);
    if (!in_place) {
        if (failure problem = in.open(values, step)) return problem;
    }
    size_t total = 0;
    for (const plan_use& use : step.uses) {
        if (!use.total) continue;
        // totals has one entry for each use with a total, so this counter moves only past those.
        const aggregate& a = in.totals[total++];
        if (!a.column || !is_refused(a.op, a.column->type)) continue;
        run.wrong = run.steps[use.step].origin;
        return not_admitted(a);
    }
    bool done = false;
    found_groups found;
    // For opened columns, whose items are the rows in force already. With 4 of 10 rows in force,
    // in-place columns are read at x.rows and opened ones at 0 to 3.
    const row_set everything = row_set::all(x.rows.count());
    if (none) {
        // Phrases skip find_totals, leave done false and so reach find_numbered.
        if (failure problem = groups_of_none(in, values, &found)) return problem;
    } else if (in.phrases.empty()) {
        if (failure problem =
                find_totals(in.keys, in.totals, in_place ? x.rows : everything, &in.computed, &done, &found, order))
            return problem;
    }
    if (!none && !done) {
        if (in_place) {
            // The columns read in place are whole ones, and find_numbered needs them cut to the
            // rows in force.
            if (failure problem = in.open(values, step)) return problem;
        }
        found = {};
        if (in.keys.empty()) return no_way_to(in.totals);
        if (failure problem = find_numbered(in, values, everything.count(), &found)) return problem;
    }
    ref out = table_of_groups(step, std::move(found));
    if (out.failed()) return out;
    const int64_t groups = tal_table_nrows(out);
    plan_rows made(std::move(out), row_set::all(groups));
    // Groups found by number come by their first row, so they must not be marked as ordered by
    // key.
    made.by_key = by_key && done;
    return made;
}

plan_rows run_first_rows(plan_run& run, const plan_step& step, int64_t) {
    plan_rows x = run.rows(step.tables[0]);
    if (x.failed() || x.rows.count() == 0) return x;
    row_values values(run, x);
    group_inputs in;
    const bool in_place = in.open_in_place(values, run.steps, step, x);
    if (!in_place) {
        if (failure problem = in.open(values, step)) return problem;
    }
    // Asks for no column, just the place of each group's first row; x keeps its table and loses
    // the other rows.
    const aggregate first{agg::first_row, nullptr};
    const row_set everything = row_set::all(x.rows.count());
    bool done;
    totals_by_key found;
    if (failure problem = find_totals(in.keys, {&first, 1}, in_place ? x.rows : everything, nullptr, &done, &found))
        return problem;
    if (done && in_place) {
        // Read in place, the total already holds row numbers of the table, so they become the new
        // rows directly.
        x.rows = row_set::ascending_list(std::move(found.values[0]), x.rows.table_rows());
        return x;
    }
    if (!done) {
        key_rows words;
        row_groups groups;
        if (in_place) {
            if (failure problem = in.open(values, step)) return problem;
        }
        if (failure problem = words.open(in.keys.data(), int(in.keys.size()))) return problem;
        if (failure problem = find_first_rows(words, &groups)) return problem;
        found.values.push_back(tal_vec_from_raw(TAL_I64, groups.first.get(), groups.count));
    }
    // Here the values count within the rows in force. With rows 2 5 7 and keys a b a they are 0
    // and 1, which stand for rows 2 and 5.
    if (failure problem = x.choose(found.values.back())) return problem;
    return x;
}
