// Rows of two tables side by side, each column gathered once.
#include <algorithm>

#include "ops/joins/window.h"
#include "ops/plan/run.h"
#include "ops/rows/collect.h"

namespace {

// Both tables of a join with their key columns gathered. `columns` holds the references, while
// `left` and `right` are bare pointers to the same values; these stay good when `columns` grows,
// because only the references move. They must not outlive this struct.
struct join_sides {
    plan_rows x, y;
    std::vector<ref> columns;
    std::vector<tal_t*> left, right;

    // Runs the left table, then the right one, and takes both sides of the first `keys` uses. It
    // stops at the first failure and hands that back; an empty answer means that both sides are
    // ready for `keys()`.
    failure open(plan_run& run, const plan_step& step, size_t keys) {
        x = run.rows(step.tables[0]);
        if (x.failed()) return x.table.share();
        y = run.rows(step.tables[1]);
        if (y.failed()) return y.table.share();
        row_values of_left(run, x), of_right(run, y);
        for (const plan_use& use : std::span(step.uses).first(keys)) {
            left.push_back(columns.emplace_back(of_left.column(use.step)));
            if (columns.back().failed()) return std::move(columns.back());
            right.push_back(columns.emplace_back(of_right.column(use.other < 0 ? use.step : use.other)));
            if (columns.back().failed()) return std::move(columns.back());
        }
        return {};
    }
    // `count` may be less than what was opened: as-of and window joins hold back the last key and
    // pass it apart.
    join_keys keys(size_t count) const {
        return {left.data(), right.data(), int(count), x.rows.count(), y.rows.count()};
    }
};

} // namespace

// Finds first which rows go together, as two lists of places, and only then gathers the columns.
// An empty `pairs.left` stands for the left rows in force as they are, each once.
plan_rows run_join(plan_run& run, const plan_step& step, int64_t most) {
    join_sides sides;
    const size_t count = step.uses.size();
    if (failure problem = sides.open(run, step, count)) return problem;
    row_pairs pairs;
    failure problem;
    // Relies on the as-of kinds being the last in plan_join. With three keys the first two go in
    // as `keys(2)` and the third apart, so there has to be at least one; plan::join sees to that.
    if (step.kind >= plan_join::as_of) {
        pairs.right = join_asof(sides.keys(count - 1), sides.left.back(), sides.right.back());
        if (pairs.right.failed()) return std::move(pairs.right);
        if (step.kind == plan_join::inner_as_of) problem = join_met(&pairs);
    } else if (step.kind == plan_join::inner) {
        problem = join_pairs(sides.keys(count), &pairs);
    } else {
        problem = join_outer(sides.keys(count), step.kind == plan_join::full, &pairs);
    }
    if (problem) return problem;
    // Cut before the columns are gathered: with 1000 pairs and `most` at 10, each is gathered by
    // ten places. An empty left list has to be written out as the first `most` places, or all the
    // left rows would be taken.
    if (pairs.right->len > most) {
        pairs.left = pairs.left ? tal_vec_slice(pairs.left, 0, most) : row_set::all(most).numbers();
        pairs.right = tal_vec_slice(pairs.right, 0, most);
        if (pairs.left.failed() || pairs.right.failed()) return tal_oom();
    }

    ref out = tal_table_new(tal_table_ncols(sides.x.table) + tal_table_ncols(sides.y.table));
    // Places among the rows in force; without them, all of those.
    const auto add = [&](const plan_rows& side, int64_t c, const ref& places, const ref& rows) {
        tal_t* column = tal_table_get_col_idx(side.table, c);
        // What a list gives for no row depends on its first item.
        const bool first = !places || column->type == TAL_LIST;
        // Items and places must be counted the same way. With rows 4, 7 and 9 in force, place 1 is
        // either item 1 of the three taken out beforehand, or item 7 of the whole column by way of
        // `rows`, which saves a gather.
        const ref here = first ? side.rows.column(column) : share(column);
        const ref& at = first ? places : rows;
        const ref made = here.failed() || !at ? here.share() : gather(here, tal_data<int64_t>(at), at->len);
        // A failure lands in `out`, where the loops below see it and stop.
        out = made.failed() ? made.share() : tal_table_add_col(std::move(out), tal_table_col_name(side.table, c), made);
    };
    const ref left = pairs.left ? sides.x.numbers(pairs.left) : ref(), right = sides.y.numbers(pairs.right);
    if (left.failed()) return left.share();
    if (right.failed()) return right.share();
    for (int64_t c = 0; c < tal_table_ncols(sides.x.table) && !out.failed(); ++c) add(sides.x, c, pairs.left, left);
    for (int64_t c = 0; c < tal_table_ncols(sides.y.table) && !out.failed(); ++c) {
        if (!run.steps.is_right_key(step.uses, tal_table_col_name(sides.y.table, c)))
            add(sides.y, c, pairs.right, right);
    }
    return out;
}

// Keeps the left rows for which join_first gives a number below zero. Only keys are gathered; the
// answer is the left table with fewer rows in force.
plan_rows run_antijoin(plan_run& run, const plan_step& step, int64_t) {
    join_sides sides;
    if (failure problem = sides.open(run, step, step.uses.size())) return problem;
    const ref first = join_first(sides.keys(step.uses.size()));
    const ref none = tal_i64(0);
    if (none.failed()) return none.share();
    const ref alone = first.failed() ? first.share() : lt_fn(first, none);
    if (alone.failed()) return alone.share();
    // Flags serve while the rows in force ascend; in another order the rows are chosen by
    // position.
    if (sides.x.rows.ascending()) sides.x.rows = sides.x.rows.keep(tal_data<uint8_t>(alone));
    else if (failure problem = sides.x.choose(true_positions(alone))) return problem;
    return std::move(sides.x);
}

// Puts totals over windows of right rows beside the left rows. `step.count` parts the uses: keys
// before it, totals from there on.
plan_rows run_window_join(plan_run& run, const plan_step& step, int64_t) {
    join_sides sides;
    const size_t count = size_t(step.count);
    if (failure problem = sides.open(run, step, count)) return problem;
    const tal_t *low = tal_items(step.value)[0], *high = tal_items(step.value)[1];
    row_windows windows;
    if (failure problem = join_windows(sides.keys(count - 1), sides.right.back(), const_cast<tal_t*>(low),
                                       const_cast<tal_t*>(high), step.running, &windows))
        return problem;
    ref out = sides.x.settled();
    row_values values(run, sides.y);
    for (const plan_use& use : std::span(step.uses).subspan(count)) {
        if (out.failed()) return out;
        ref column = values.column(use.step);
        // Where `windows.rows` is set, the items are put in that order before they are totalled; a
        // count does without.
        if (use.total != agg::count && windows.rows && !column.failed())
            column = gather(column, tal_data<int64_t>(windows.rows), windows.rows->len);
        if (!column.failed()) column = total_windows(*use.total, column, windows);
        out = column.failed() ? std::move(column) : tal_table_add_col(std::move(out), use.name, column);
    }
    return out;
}
