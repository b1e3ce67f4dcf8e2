// Steps whose answer for a row depends on other rows: windows, pivots, and the rows that are nearest to a vector.
#include "ops/groups/pivot.h"
#include "ops/plan/run.h"

// Parts the uses into calls, partition keys and order keys, then adds a column per call to the
// settled table. A use with a word is a call; of the others the first `step.count` are partition
// keys, which holds because plan::window puts those in front.
plan_rows run_window(plan_run& run, const plan_step& step, int64_t) {
    plan_rows x = run.rows(step.tables[0]);
    if (x.failed()) return x;
    window_frame frame{.running = step.running};
    std::vector<window_call> calls;
    std::vector<int64_t> names;
    std::vector<ref> columns; // keeps them
    row_values values(run, x);
    for (size_t i = 0; i < step.uses.size(); ++i) {
        const plan_use& use = step.uses[i];
        // A call may come without a column to read, and gets an empty reference then.
        const ref& column = columns.emplace_back(use.step < 0 ? ref() : values.column(use.step));
        if (column.failed()) return column.share();
        if (use.word) {
            calls.push_back({*use.word, column, use.k});
            names.push_back(use.name);
        } else if (int64_t(i) < step.count) {
            frame.by.push_back(column);
        } else {
            frame.order.push_back(column);
            frame.descends.push_back(use.descends);
        }
    }
    ref out = x.settled();
    if (x.rows.count() == 0 || out.failed()) return out;
    std::vector<ref> answers;
    if (failure problem = window_values(frame, calls, x.rows.count(), &answers)) return problem;
    for (size_t i = 0; i < answers.size() && !out.failed(); ++i)
        out = tal_table_add_col(std::move(out), names[i], answers[i]);
    return out;
}

// The table below is the grouping that plan::pivot made: the index keys, the key that goes across,
// and one total.
plan_rows run_pivot(plan_run& run, const plan_step& step, int64_t) {
    plan_rows groups = run.rows(step.tables[0]);
    if (groups.failed()) return groups;
    const ref table = groups.settled();
    return table.failed() ? table.share() : pivot_cells(table);
}

plan_rows run_nearest(plan_run& run, const plan_step& step, int64_t) {
    plan_rows x = run.rows(step.tables[0]);
    if (x.failed()) return x;
    std::vector<neighbour> found;
    // The numbers found count rows of the whole `x.table`, not places among the rows in force, so
    // the gather below takes from the table itself.
    if (failure problem = find_nearest(*step.near, x.table, x.rows, &found)) return problem;
    std::vector<int64_t> rows;
    const ref distances = tal_vec_of_len(TAL_F64, int64_t(found.size()));
    if (distances.failed()) return distances.share();
    for (const neighbour& row : found) {
        // `rows.size()` is the place of this neighbour only until its row is pushed, so the
        // distance has to be written first.
        tal_data<double>(distances)[rows.size()] = row.distance;
        rows.push_back(row.row);
    }
    ref out = gather(x.table, rows.data(), int64_t(rows.size()));
    return out.failed() ? std::move(out) : tal_table_add_col(std::move(out), tal_sym_intern("_dist"), distances);
}
