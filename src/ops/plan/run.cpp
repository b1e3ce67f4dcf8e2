// The executor: one function for each step over tables, which opcodes.cpp names.
#include "ops/plan/run.h"

#include <algorithm>

#include "ops/index/filter.h"
#include "ops/index/topk.h"
#include "ops/joins/link.h"
#include "ops/rows/collect.h"
#include "runtime/interrupt.h"
#include "runtime/progress.h"

// ---- rows in force -----------------------------------------------------------------------------------------

ref plan_rows::numbers(const ref& places) const {
    // Places count among the rows in force, numbers among all rows of the table. With rows 2, 5
    // and 7 in force, the places 2 and 0 become the numbers 7 and 2. Where all rows are in force
    // the two are the same, so nothing is gathered.
    if (places.failed() || rows.is_all()) return places.share();
    const ref all = rows.numbers();
    return all.failed() ? all.share() : gather(all, tal_data<int64_t>(places), places->len);
}

// Places may come in any order, and that order becomes the order of the rows. On failure the rows
// stay as they were.
failure plan_rows::choose(const ref& places) {
    ref chosen = numbers(places);
    if (chosen.failed()) return chosen;
    rows = row_set::list(std::move(chosen), rows.table_rows());
    return {};
}

// A row set can fail without saying why, so the reason is worked out here: an interrupt if there
// was one, otherwise memory. An error that the table itself carries is left to the caller, and is
// not reported twice.
failure plan_rows::lost_rows() const {
    if (failed() || !rows.failed()) return {};
    return tal_interrupted() ? TAL_ERR_CANCEL : TAL_ERR_OOM;
}

// Gathering some rows of a link column can give plain values, so the target is attached again, or
// the result would no longer be a link.
ref plan_rows::column(tal_t* whole) const {
    ref part = rows.column(whole);
    const bool link = is_link(whole) && !part.failed() && !is_link(part); // some of a link's rows are links still
    return link ? link_attach(std::move(part), link_target(whole)) : std::move(part);
}

// Gathers each column down to the rows in force. A failed result hands on its table, which holds
// the error.
ref plan_rows::settled() const {
    if (failed() || rows.is_all()) return table.share();
    return map_columns(table, [this](tal_t* whole) { return column(whole); });
}

// ---- steps -------------------------------------------------------------------------------------------------

plan_rows plan_run::rows(int step, int64_t most) {
    // Calls nest, since a step asks for its inputs from within its own function. The step that
    // asked is put back afterwards, and progress is told in its name; the outermost call has none.
    const plan_step* const reader = std::exchange(asking, &steps[step]);
    plan_rows out = found(step, most);
    asking = reader;
    if (reader)
        tal_progress_update(opcode(reader->op).name, "", 0, uint64_t(out.rows.count())); // which it works on now
    return out;
}

// The number in `most` is how many first rows the reader can use. It is leave to do less, not a
// limit: tables, filters and tails ignore it, so a reader that needs an exact count must cut for
// itself.
plan_rows plan_run::found(int step, int64_t most) {
    if (tal_interrupted()) return tal_error("cancel", "interrupted");
    for (const auto& [made, rows] : known) {
        if (made == step) return rows.share();
    }
    const plan_step& s = steps[step];
    if (!makes_table(s.op)) return tal_error("type", "%s is no table", opcode(s.op).name);
    // What several steps read is worked out once and kept for the others. It is made in full, as
    // another reader may want more rows than this one does.
    const bool shared = is_shared(step);
    plan_rows out = opcode(s.op).rows(*this, s, shared ? INT64_MAX : most);
    if (failure problem = out.lost_rows()) return problem;
    if (shared) set(step, out.share());
    return out;
}

plan_rows plan::rows(int step, const void** wrong) const {
    if (step < 0) return tal_error("limit", "the plan is too deep, or has too many keys");
    // Ends the progress display on each way out, after the run itself is gone.
    struct progress_ends {
        ~progress_ends() { tal_progress_end(); }
    } ends;
    plan_run run(*this, step);
    plan_rows out = run.rows(step);
    if (wrong) *wrong = run.wrong;
    return out;
}

// A refused step goes to `rows` as well, which has the error for it. A value that belongs to no
// table is worked out over one without columns.
ref plan::run(int step, const void** wrong) const {
    if (step < 0 || makes_table(steps[size_t(step)].op)) return rows(step, wrong).settled();
    plan_run run(*this, step);
    const plan_rows none(tal_table_new(0));
    return row_values(run, none).value(step);
}

plan_rows run_table(plan_run& run, const plan_step& step, int64_t) {
    // The chosen rows go along with the whole table, and no column is copied.
    if (step.rows) return {step.value.share(), step.rows->share()};
    if (step.value->type == TAL_TABLE) return has_parts(step.value) ? run.read_parts(step) : step.value.share();
    return tal_error("type", "a plan reads tables, got %s", tal_type_name(step.value->type));
}

plan_rows run_filter(plan_run& run, const plan_step& step, int64_t) {
    expression e;
    return filter_rows(run, step, e, nullptr);
}

// The flags of a condition for n rows. An atom counts for all of them.
static ref flags_of(ref value, int64_t n) {
    if (value.failed() || (value->type == TAL_B8 && value->len == n)) return value;
    if (value->type == -TAL_B8) return repeat_atom(value, n);
    // An empty list has no type that could be checked, so for no rows it passes as no flags.
    if (n == 0 && is_collection(value) && value->len == 0) return tal_vec_new(TAL_B8, 0); // of no type yet
    if (value->type == TAL_B8)
        return tal_error("length", "filter: predicate length must match input, got %lld and %lld", (long long)n,
                         (long long)value->len);
    return tal_error("type", "filter: a condition must be boolean, got %s", tal_type_name(value->type));
}

// Needs one flag for each row in force. Rows out of order go by place, which keeps their order:
// rows 7, 2, 5 with flags 1, 0, 1 leave 7, 5.
static failure keep(const ref& flags, plan_rows* x) {
    if (flags.failed()) return flags.share();
    if (!x->rows.ascending()) return x->choose(true_positions(flags));
    x->rows = x->rows.keep(tal_data<uint8_t>(flags));
    return x->lost_rows();
}

// Conditions are applied in three turns: those that see all rows, then those that run row by row
// in one expression, then whatever is left. `rest` is handed on only when the expression does all
// the work, because a scan put off until later would miss the other conditions.
plan_rows filter_rows(plan_run& run, const plan_step& step, expression& e, std::unique_ptr<row_scan>* rest) {
    plan_rows x = run.rows(step.tables[0]);
    if (x.failed()) return x;
    const bool sees_all =
        std::ranges::any_of(step.uses, [&](const plan_use& use) { return run.steps[use.step].sees_all; });
    // What looks at other rows than its own sees all of them, so it is worked out before any row is gone.
    const plan_rows before = sees_all ? x.share() : plan_rows();
    row_values values(run, sees_all ? before : x);
    plan_values row_by_row(values, e);
    std::vector<int> tests, others;
    ref flags; // of those that are there already
    for (const plan_use& use : step.uses) {
        // The expression is used only for rows in ascending order. Constants, and results that are
        // not boolean, go the other way too, where `flags_of` repeats an atom or reports the type.
        const int test = x.rows.ascending() ? row_by_row.add(use.step) : expression::refused;
        if (test >= 0 && !e.is_constant(test) && e.type(test) == TAL_B8) {
            tests.push_back(test);
        } else if (!run.steps[use.step].sees_all) {
            others.push_back(use.step);
        } else {
            ref mine = flags_of(values.value(use.step), x.rows.count());
            // The smaller of two booleans is their "and". A failure takes the place of the flags,
            // so that the next line returns it.
            flags = flags && !mine.failed() ? min2_fn(flags, mine) : std::move(mine);
            if (flags.failed()) return flags;
        }
    }
    if (flags) { // one for each of the rows as they were before any other condition
        if (failure problem = keep(flags, &x)) return problem;
    }
    if (!tests.empty()) {
        const bool alone = others.empty() && !sees_all;
        if (failure problem = filter(e, tests.data(), int(tests.size()), &x.rows, alone ? rest : nullptr))
            return problem;
    }
    for (const int test : others) {
        if (x.rows.failed()) break; // our caller tells why
        // The values are made anew for each test, because `x` has fewer rows after the one before,
        // and the flags must match the rows that are left.
        if (failure problem = keep(flags_of(row_values(run, x).value(test), x.rows.count()), &x)) return problem;
    }
    return x;
}

// Whether groups are sorted by their keys.
static bool sorts_by_keys(const plan& steps, const plan_step& step) {
    // The sort must name all keys of the group, in the same order and ascending. Over groups by
    // `a` and `b`, a sort by `a`, `b` passes; `b`, `a` does not, nor does `a`, `a`, whose second
    // key is found at place 0 instead of 1.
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
    // The mark is checked, not assumed: a shared group is asked for all its rows instead of 0, and
    // may come in another order. Then the sort below is done as usual.
    if (x.failed() || (by_keys && x.by_key)) return x;
    const auto lies_there = [&](const plan_use& use) {
        const plan_step& key = run.steps[use.step];
        const tal_t* column = key.op == plan_op::column ? tal_table_get_col(x.table, key.name) : nullptr;
        return column && !is_in_pieces(column);
    };
    const bool in_table = x.rows.ascending() && std::ranges::all_of(step.uses, lies_there);
    std::vector<ref> columns;
    std::vector<uint8_t> descends;
    row_values values(run, x);
    for (const plan_use& use : step.uses) {
        columns.push_back(in_table ? share(tal_table_get_col(x.table, run.steps[use.step].name))
                                   : values.column(use.step));
        descends.push_back(use.descends);
    }
    // These only borrow from `columns`, which must outlive the call of `topk_rows`.
    std::vector<tal_t*> by;
    for (const ref& column : columns) {
        if (column.failed()) return column.share();
        by.push_back(column);
    }
    const int64_t n = x.rows.count();
    // Under a `head` only as many rows as it wants are picked, and without one all of them are
    // sorted.
    ref places = topk_rows(by.data(), descends.data(), nullptr, int(by.size()),
                           in_table ? x.rows.share() : row_set::all(n), std::min(most, n));
    if (places.failed()) return places;
    // Sorting whole table columns gives row numbers, sorting gathered ones gives places. With rows
    // 2, 5 and 7 in force, the last one is 7 in the first case and 2 in the second, which `choose`
    // still has to translate.
    if (in_table) x.rows = row_set::list(std::move(places), x.rows.table_rows());
    else if (failure problem = x.choose(places)) return problem;
    return x;
}

plan_rows run_head(plan_run& run, const plan_step& step, int64_t most) {
    const int64_t wanted = std::min(most, step.count);
    // To keep 10 rows from the 20th on, 30 are asked for. A sum that would overflow asks for all.
    plan_rows x = run.rows(step.tables[0], wanted > INT64_MAX - step.from ? INT64_MAX : wanted + step.from);
    if (x.failed()) return x;
    // A start beyond the end leaves no rows.
    const int64_t from = std::min(step.from, x.rows.count());
    x.rows = x.rows.part(from, std::min(wanted, x.rows.count() - from));
    return x;
}

plan_rows run_tail(plan_run& run, const plan_step& step, int64_t) {
    // The last rows are known only once all are there, so `most` is not passed down.
    plan_rows x = run.rows(step.tables[0]);
    if (x.failed()) return x;
    const int64_t n = std::min(step.count, x.rows.count());
    x.rows = x.rows.part(x.rows.count() - n, n);
    return x;
}

// Whether a value looks at rows at all.
static bool reads_rows(const plan& steps, int step) {
    const plan_op op = steps[step].op;
    return op == plan_op::column || op == plan_op::row_number ||
           std::ranges::any_of(steps[step].uses, [&](const plan_use& use) { return reads_rows(steps, use.step); });
}

// How many rows the columns have: as many as their vectors have items. Without any, values that look at rows are one row.
static failure find_length(const plan& steps, const plan_step& step, const std::vector<ref>& columns, int64_t* n,
                           bool* by_row) {
    // `n` comes in as the number of rows of the table and leaves as that of the result. Over 5
    // rows, a vector of 3 items gives 3 rows, and two vectors of 3 and 4 items are an error.
    int64_t length = -1;
    *by_row = false;
    bool reads = false;
    // The last `step.count` columns serve a sort alone and have no say in the length.
    for (size_t i = 0; i < columns.size() - size_t(step.count); ++i) {
        const ref& column = columns[i];
        reads = reads || reads_rows(steps, step.uses[i].step);
        *by_row = *by_row || (column->type == TAL_LIST && column->len == *n);
        if (!tal_is_vector(column)) continue;
        if (length >= 0 && column->len != length)
            return tal_error("length", "select: output columns have mismatched lengths (%lld vs %lld)",
                             (long long)length, (long long)column->len);
        length = column->len;
    }
    // Without vectors, constants alone still stand in each row, while a total such as a sum makes
    // one row.
    if (length >= 0) *by_row = length == *n;
    else *by_row = *by_row || !reads;
    if (!*by_row) *n = length >= 0 ? length : 1;
    return {};
}

plan_rows run_project(plan_run& run, const plan_step& step, int64_t most) {
    const auto is = [&](auto&& test) { return [&](const plan_use& use) { return test(run.steps[use.step]); }; };
    const bool sees_all = std::ranges::any_of(step.uses, is([](const plan_step& s) { return s.sees_all; }));
    // A phrase needs all rows even if the reader wants few, or its result would change with the
    // `head` above it.
    const plan_rows x = run.rows(step.tables[0], sees_all ? INT64_MAX : most);
    if (x.failed()) return x.share();
    // Where all columns lie in the table they are shared.
    const bool in_table =
        std::ranges::all_of(step.uses, is([](const plan_step& s) { return s.op == plan_op::column; }));
    row_values values(run, x);
    std::vector<ref> columns;
    for (const plan_use& use : step.uses) {
        const int64_t name = run.steps[use.step].name;
        ref& column = columns.emplace_back(in_table ? share(tal_table_get_col(x.table, name)) : values.value(use.step));
        if (!column) column = missing_column(name);
        if (column.failed()) return std::move(column);
    }
    int64_t n = x.rows.count();
    bool by_row = true;
    if (sees_all) {
        if (failure problem = find_length(run.steps, step, columns, &n, &by_row)) return problem;
    }
    // Columns for a sort have one item per row of the table, which no longer fits. They are the
    // last ones, so the names of the others keep their places.
    if (!by_row) columns.resize(columns.size() - size_t(step.count));
    ref out = tal_table_new(int64_t(columns.size()));
    for (size_t i = 0; i < columns.size(); ++i) {
        const ref column = in_table ? std::move(columns[i]) : column_of(std::move(columns[i]), n);
        out = column.failed() ? column.share() : tal_table_add_col(std::move(out), step.uses[i].name, column);
        if (out.failed()) return out;
    }
    // Shared columns have their full length, so the rows in force must go with them. Computed ones
    // hold items for just those rows, and there all count.
    if (in_table) return {std::move(out), x.rows.share()};
    return {std::move(out), row_set::all(n)};
}
