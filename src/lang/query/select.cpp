// (select {from: t where: (> price 50) by: sym total: (sum size) desc: total take: 10})
#include <algorithm>

#include "lang/query/functions.h"
#include "lang/query/groups.h"
#include "lang/query/nearest.h"
#include "lang/query/select.h"
#include "lang/query/source.h"
#include "lang/query/words.h"
#include "lang/values.h"
#include "vec/sym.h"

namespace {

ref no_sort_column(int64_t name) {
    return tal_error("domain", "select: sort column '%s' not found", tal_sym_text(name).data());
}

// What names a key alone stands there already.
void drop_keys(talric_query& query) {
    // `key` is the only name in `by`, or -1. With one key an output that is just this name goes,
    // whatever it is called. With several it goes only under its own name: by a and b, `a: a` is
    // dropped and `x: a` stays.
    const tal_t* by = query.by;
    const bool one = by->type == -TAL_SYM || (by->type == TAL_SYM && by->len == 1);
    const int64_t key = one ? (by->type == -TAL_SYM ? by->i64 : tal_sym_at(by, 0)) : -1;
    std::erase_if(query.outputs, [&](const named_form& output) {
        if (output.form->type != -TAL_SYM) return false;
        if (one) return output.form->i64 == key;
        return output.form->i64 == output.name && by->type == TAL_SYM &&
               tal_keys_find(const_cast<tal_t*>(by), output.name) >= 0;
    });
}

// ---- order -------------------------------------------------------------------------------------------------

// Of a step whose columns have these names.
failure sort_by_names(query_steps& rows, const query_order& order, const std::vector<int64_t>& names, int* step) {
    // The step is already projected, so keys are looked up by name among its columns. The sort
    // comes before `take`, which therefore cuts the sorted rows.
    plan_uses keys;
    for (auto [name, descends] : order.keys) {
        if (!std::ranges::count(names, name)) return no_sort_column(name);
        keys.push_back({.step = rows.steps.column(name), .descends = descends});
    }
    if (!keys.empty()) *step = rows.steps.sort(*step, std::move(keys));
    *step = order.taken(rows.steps, *step);
    return {};
}

// Outputs that look at one row each: the rows are chosen first, and then those are worked out.
failure sort_and_project(query_steps& rows, const query_order& order, plan_uses outputs, int* step) {
    // Keys are looked for among the outputs first, so an output hides a table column of the same
    // name. Both are steps over the rows not yet projected, which is why they can sort before the
    // projection.
    plan_uses keys;
    for (auto [name, descends] : order.keys) {
        const auto output = std::ranges::find(outputs, name, &plan_use::name);
        if (output == outputs.end() && tal_table_find_col(rows.table, name) < 0) return no_sort_column(name);
        keys.push_back({.step = output == outputs.end() ? rows.column(name) : output->step, .descends = descends});
    }
    *step = keys.empty() ? rows.rows : rows.steps.sort(rows.rows, std::move(keys));
    *step = order.taken(rows.steps, *step);
    if (!outputs.empty()) *step = rows.steps.project(*step, std::move(outputs));
    return {};
}

// Others may have more or fewer items than there are rows. What the table's columns sort is then an error.
failure project_and_sort(query_steps& rows, const query_order& order, plan_uses outputs, int* step) {
    // Sort columns that are not shown are appended behind the first `shown` outputs and dropped
    // again at the end. With two outputs and a sort by another column, three are projected, 1 is
    // passed as the number of extra ones, and the last projection keeps two.
    const size_t shown = outputs.size();
    std::vector<int64_t> names;
    for (const plan_use& output : outputs) names.push_back(output.name);
    for (auto [name, descends] : order.keys) {
        // A name that is neither an output nor a column is passed over here; sort_by_names then
        // reports it.
        if (std::ranges::count(names, name) || tal_table_find_col(rows.table, name) < 0) continue;
        names.push_back(name);
        outputs.push_back({.step = rows.column(name), .name = name});
    }
    *step = rows.steps.project(rows.rows, outputs, int64_t(outputs.size() - shown));
    if (failure problem = sort_by_names(rows, order, names, step)) return problem;
    if (outputs.size() == shown) return {};
    outputs.resize(shown);
    // The outputs are columns of the projected step by now. They are read by name, since their old
    // steps stand on the rows before the sort.
    for (plan_use& output : outputs) output.step = rows.steps.column(output.name);
    *step = rows.steps.project(*step, std::move(outputs));
    return {};
}

// ---- from the rows in force on -----------------------------------------------------------------------------

failure describe_outputs(const talric_query& query, query_steps& rows, const query_order& order, int* step) {
    // With neither `by` nor outputs the list of outputs stays empty, and sort_and_project then
    // leaves out the projection, so the table's own columns remain.
    if (query.by || !query.outputs.empty()) {
        grouped_query groups;
        if (failure problem = describe_groups(query, rows, &groups)) return problem;
        *step = groups.step;
        // A negative step without a problem means that no groups were made; the outputs are then
        // described one by one below.
        if (groups.step >= 0) return sort_by_names(rows, order, groups.names, step);
    }
    plan_uses outputs;
    bool sees_all = false;
    for (const named_form& output : query.outputs) {
        int value = rows.value(output.form);
        if (value < 0) return std::move(rows.problem);
        // The phrase is made anew so that a single value becomes a column with an item for each
        // row, and the answer keeps its number of rows.
        if (rows.steps[value].sees_all && !rows.is_by_row(value) && stands_in_rows(query, rows.table, output.form))
            value = rows.phrase(output.form, nullptr, true);
        sees_all |= rows.steps[value].sees_all;
        outputs.push_back({.step = value, .name = output.name});
    }
    // To sort all rows by an output it is worked out for them anyway.
    const bool sorts_by_output = !order.takes && std::ranges::any_of(order.keys, [&](const auto& key) {
        const auto output = std::ranges::find(outputs, key.first, &plan_use::name);
        return output != outputs.end() && rows.steps[output->step].op != plan_op::column;
    });
    // An output that sees all rows has to be worked out before `take`: with `take: 10` a sum would
    // otherwise cover ten rows.
    return (sees_all || sorts_by_output ? project_and_sort : sort_and_project)(rows, order, std::move(outputs), step);
}

failure check(const talric_query& query) {
    if (query.nearest && !query.sorts.empty())
        return tal_error("domain", "select: `nearest` cannot be combined with asc/desc");
    if (query.nearest && query.by) return tal_error("domain", "select: `nearest` cannot be combined with `by`");
    if (int64_t(query.outputs.size()) > query_columns_max)
        return tal_error("limit", "select: at most 16 outputs, got %lld", (long long)query.outputs.size());
    return {};
}

bool only_counts(const talric_query& query) {
    // Whoever asked wants only the number of rows, so columns need not be built. Outputs rule this
    // out, as they may have more or fewer items than there are rows.
    return query.place.node.slot == talric_counts && query.outputs.empty() && !query.by && query.sorts.empty() &&
           (!query.take || query.nearest);
}

ref answer(const talric_query& query, const query_steps& rows, int step) {
    // The answer is a table, or for a mere count an integer in its place.
    if (!only_counts(query)) return rows.run(step);
    const plan_rows found = rows.run_rows(step);
    return found.failed() ? found.table.share() : tal_i64(found.rows.count());
}

ref select_from(talric_query& query, tal_t* table) {
    plan steps;
    query_steps rows(query, steps, steps.table(table), table);
    int step;
    if (failure problem = describe_select(query, rows, &step)) return problem;
    return answer(query, rows, step);
}

// A query of a query or a join, as one plan with it. Absent when it is to be asked step by step, which also tells best
// what is wrong.
ref select_at_once(const talric_place& place, tal_t** args) {
    talric_query query{"select", place};
    // The dictionary is read again into a query of this attempt's own, because writing out
    // functions and dropping keys change a query, and the caller still needs its own as it was
    // read.
    if (query.read(args, 1) || query.from->type != TAL_LIST || talric_query_plain ||
        rows_of_source(place, query.from) < talric_query_improved_from)
        return ref();
    // What a failed attempt notes in the trace is cut back to this length, so that the run step by
    // step reports its errors alone.
    const size_t trace = talric_trace_length();
    plan steps;
    query_source from(place, steps);
    int step;
    if (from.open(query.from)) {
        // Only steps added from here on are tested for row numbers; those of the source were
        // judged when it was opened.
        const int before = steps.size();
        const bool plain = !write_out_functions(query, from.table) && !query.calls_by_row;
        query_steps rows(query, steps, from.step, from.table);
        if (plain && !describe_select(query, rows, &step) && !steps.numbers_rows(before)) {
            ref found = answer(query, rows, step);
            if (!found.failed()) return found;
        }
    }
    talric_trace_cut(trace);
    return ref();
}

} // namespace

// The order matters: keys are dropped before outputs are described, and `where` replaces the rows
// on which `nearest`, groups and outputs then stand. drop_keys changes the query itself.
failure describe_select(talric_query& query, query_steps& rows, int* step) {
    if (failure problem = check(query)) return problem;
    if (query.by) drop_keys(query);
    if (failure problem = rows.where()) return problem;
    if (query.nearest) {
        if (failure problem = add_nearest(query, &rows)) return problem;
    }
    query_order order;
    if (failure problem = order.open(query)) return problem;
    return describe_outputs(query, rows, order, step);
}

ref tal_select(tal_t** args, int64_t n, const talric_place& place) {
    talric_query query{"select", place};
    if (failure problem = query.read(args, n)) return problem;
    // This comes before the source is evaluated, since a query that succeeds as one plan never
    // needs the inner table by itself. An absent answer is no error and leads on to the run step
    // by step.
    if (ref found = select_at_once(place, args)) return found;
    const ref table = query.source();
    if (table.failed()) return table.share();
    if (table->type != TAL_TABLE)
        return tal_error("type", "select: `from:` must evaluate to a table, got %s", type_name(table));
    return ask_written_out(query, table, [&] { return select_from(query, table); });
}
