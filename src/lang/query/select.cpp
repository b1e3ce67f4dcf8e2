// (select {from: t where: (> price 50) by: sym total: (sum size) desc: total take: 10})
#include <algorithm>

#include "lang/query/functions.h"
#include "lang/query/groups.h"
#include "lang/query/nearest.h"
#include "lang/query/read_parts.h"
#include "lang/values.h"
#include "ops/plan/plan.h"
#include "ops/rows/gather.h"
#include "ops/rows/parts.h"
#include "vec/sym.h"

namespace {

ref no_sort_column(int64_t name) {
    return tal_error("domain", "select: sort column '%s' not found", tal_sym_text(name).data());
}

// These rows of each column, as a table.
ref gather_all(const std::vector<int64_t>& names, const std::vector<ref>& columns, const ref& rows) {
    if (rows.failed()) return rows.share();
    std::vector<ref> gathered;
    for (const ref& column : columns) gathered.push_back(gather(column, tal_data<int64_t>(rows), rows->len));
    return table_of(names, gathered);
}

// The finished columns in their order. `more` answers a sort column that is none of them.
template <class F>
ref ordered(const query_order& order, const std::vector<int64_t>& names, const std::vector<ref>& columns, int64_t n,
            F&& more) {
    if (!order.changes()) return table_of(names, columns);
    std::vector<ref> by;
    for (auto [name, descends] : order.keys) {
        const auto at = std::find(names.begin(), names.end(), name);
        by.push_back(at == names.end() ? more(name) : columns[size_t(at - names.begin())].share());
        if (by.back().failed()) return std::move(by.back());
    }
    return gather_all(names, columns, order.rows(n, by));
}

// ---- by groups ---------------------------------------------------------------------------------------------

// What names a key alone stands there already.
void drop_keys(talric_query& query) {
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

// Outputs behind the keys, in the order that is asked for.
ref ordered_groups(const talric_query& query, grouped_values& groups, query_order& order) {
    std::vector<int64_t> names = groups.names;
    std::vector<ref> columns = std::move(groups.keys);
    for (size_t i = 0; i < query.outputs.size(); ++i) {
        names.push_back(query.outputs[i].name);
        columns.push_back(std::move(groups.values[i]));
    }
    return ordered(order, names, columns, groups.count, no_sort_column);
}

ref select_groups(talric_query& query, query_rows& rows, query_order& order) {
    grouped_values groups;
    if (failure problem = group_values(query, rows, false, &groups)) return problem;
    for (int64_t c = 0; query.outputs.empty() && c < tal_table_ncols(rows.table); ++c) { // the first row of each group
        const int64_t name = tal_table_col_name(rows.table, c);
        if (std::ranges::count(groups.names, name)) continue;
        groups.names.push_back(name);
        groups.keys.push_back(
            gather(tal_table_get_col_idx(rows.table, c), tal_data<int64_t>(groups.first), groups.first->len));
    }
    return ordered_groups(query, groups, order);
}

// ---- row by row --------------------------------------------------------------------------------------------

// Columns as they are: a plan chooses the rows first, and then reads them.
ref select_columns(const query_order& order, const query_rows& rows, const std::vector<int64_t>& names,
                   const std::vector<int64_t>& sources) {
    plan steps;
    int chosen = steps.table(rows.table, rows.rows());
    plan_uses keys, outputs;
    for (auto [name, descends] : order.keys) {
        const auto at = std::find(names.begin(), names.end(), name);
        const int64_t source = at == names.end() ? name : sources[size_t(at - names.begin())];
        if (tal_table_find_col(rows.table, source) < 0) return no_sort_column(name);
        keys.push_back({.step = steps.column(source), .descends = descends});
    }
    if (!keys.empty()) chosen = steps.sort(chosen, std::move(keys));
    if (order.takes) {
        const auto [from, to] = order.stretch(rows.count());
        chosen = steps.tail(steps.head(chosen, to), to - from);
    }
    for (size_t i = 0; i < names.size(); ++i) outputs.push_back({.step = steps.column(sources[i]), .name = names[i]});
    return steps.run(steps.project(chosen, std::move(outputs)));
}

// One row: totals of all rows in force.
failure select_totals(const talric_query& query, query_rows& rows, std::vector<ref>* values) {
    outputs_of_totals outputs;
    if (failure problem = outputs.open(query)) return problem;
    if (!outputs.are_all()) return {};
    total_arguments arguments;
    if (failure problem = arguments.open(query, rows, outputs.totals)) return problem;
    const bool whole = arguments.lie_in_table();
    if (failure problem = arguments.read(rows, whole)) return problem;
    if (!arguments.are_columns) return {};
    const row_set everything = row_set::all(rows.count());
    const row_set& read = whole ? rows.rows() : everything;
    bool done;
    totals_by_key found;
    if (failure problem = find_totals(query, outputs.totals, {}, arguments, read, &done, &found)) return problem;
    if (!done) return {};
    values->resize(query.outputs.size());
    return outputs.read(query, std::move(found.values), values);
}

ref select_values(const talric_query& query, query_rows& rows, const query_order& order) {
    std::vector<int64_t> names;
    std::vector<ref> values;
    if (failure problem = select_totals(query, rows, &values)) return problem;
    const bool totals = !values.empty();
    bool reads = false;
    int64_t n = totals ? 1 : -1;
    for (const named_form& output : query.outputs) {
        names.push_back(output.name);
        if (totals) continue;
        const phrase wanted(query, rows.table, output.form);
        reads |= wanted.reads_rows();
        values.push_back(rows.value(query, output.form));
        const ref& value = values.back();
        if (value.failed()) return value.share();
        if (!tal_is_vector(value)) continue;
        if (n >= 0 && value->len != n)
            return tal_error("length", "select: output columns have mismatched lengths (%lld vs %lld)", (long long)n,
                             (long long)value->len);
        n = value->len;
    }
    bool by_row = n == rows.count() && !totals;
    if (n < 0) {
        const bool column = std::any_of(values.begin(), values.end(), [&](const ref& value) {
            return value->type == TAL_LIST && value->len == rows.count();
        });
        by_row = column || !reads;
        n = by_row ? rows.count() : 1;
    }
    for (ref& value : values) value = column_of(std::move(value), n);
    return ordered(order, names, values, n, [&](int64_t name) {
        return by_row && tal_table_find_col(rows.table, name) >= 0 ? rows.column(name) : no_sort_column(name);
    });
}

// From the rows in force on.
ref select_rows(talric_query& query, query_rows& rows) {
    query_order order;
    if (failure problem = order.open(query)) return problem;
    if (query.place.node.slot == talric_counts && query.outputs.empty() && !query.by && !order.changes())
        return tal_i64(rows.count());
    if (query.by) return select_groups(query, rows, order);

    std::vector<int64_t> names, sources;
    for (const named_form& output : query.outputs) {
        if (!names_column(rows.table, output.form)) return select_values(query, rows, order);
        names.push_back(output.name);
        sources.push_back(output.form->i64);
    }
    if (query.outputs.empty()) {
        if (rows.rows().is_all() && !order.changes()) return share(rows.table);
        for (int64_t c = 0; c < tal_table_ncols(rows.table); ++c) names.push_back(tal_table_col_name(rows.table, c));
        sources = names;
    }
    return select_columns(order, rows, names, sources);
}

ref select_from(talric_query& query, const ref& given) {
    columns_in_pieces pieces;
    ref table = given.share(); // goes before the pieces, which its columns may be
    if (has_parts(table)) {
        // Rows that are kept as they are need whole columns; what is worked out of them reads the parts where they lie.
        const auto is_column = [&](const named_form& output) { return names_column(table, output.form); };
        const bool computes = !query.nearest && (query.by || !std::ranges::all_of(query.outputs, is_column));
        if (failure problem = replace(table, read_parts(query, table, computes ? &pieces : nullptr))) return problem;
    }
    query_rows rows(table);
    if (failure problem = rows.where(query)) return problem;
    if (!query.nearest) return select_rows(query, rows);
    const ref nearest = select_nearest(query, rows);
    if (nearest.failed()) return nearest.share();
    tal_t* const take = std::exchange(query.take, nullptr); // it said how many
    query_rows found(nearest);
    ref answer = select_rows(query, found);
    query.take = take;
    return answer;
}

} // namespace

ref tal_select(tal_t** args, int64_t n, const talric_place& place) {
    talric_query query{"select", place};
    if (failure problem = query.read(args, n)) return problem;
    const ref table = query.eval(query.from);
    if (table.failed()) return table.share();
    if (table->type != TAL_TABLE)
        return tal_error("type", "select: `from:` must evaluate to a table, got %s", type_name(table));
    if (query.nearest && !query.sorts.empty())
        return tal_error("domain", "select: `nearest` cannot be combined with asc/desc");
    if (query.nearest && query.by) return tal_error("domain", "select: `nearest` cannot be combined with `by`");
    if (int64_t(query.outputs.size()) > query_columns_max)
        return tal_error("limit", "select: at most 16 outputs, got %lld", (long long)query.outputs.size());
    if (query.by) drop_keys(query);
    return ask_written_out(query, table, [&] { return select_from(query, table); });
}
