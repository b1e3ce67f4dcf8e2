// (update {from: t where: (> size 5) price: (* price 2)}), (update {from: 't by: sym total: (sum size)})
#include <algorithm>

#include "lang/evaluate.h"
#include "lang/query/columns.h"
#include "lang/query/functions.h"
#include "lang/query/groups.h"
#include "lang/values.h"
#include "vec/sym.h"

namespace {

// A value for all rows of a column. Numbers may change the column's type, but an atom does so only for floats.
ref whole_column(const tal_t* column, ref value, int64_t n) {
    // Numbers here may hand the column a new type, since every cell is replaced. An F64 vector
    // turns an I64 column into F64, while an I64 vector is fitted to an F64 column first.
    const int8_t type = column->type;
    const bool items = is_collection(value);
    // The length is checked before the types, so a vector that is wrong in both ways is reported
    // for its length. An atom passes, as it is spread over the n rows below.
    if (items && value->len != n)
        return tal_error("length", "update: %lld values for %lld rows", (long long)value->len, (long long)n);
    if (tal_is_atom(value)) {
        const bool widens = value->type == -TAL_I64 && type == TAL_F64;
        // Besides its own type, a column takes an I64 atom where it holds F64, and a list column
        // takes a symbol. An I32 atom for an I64 column is refused, though a vector of I32 would
        // pass further down.
        if (value->type != -type && !widens && !(type == TAL_LIST && value->type == -TAL_SYM))
            return tal_error("type", "update: cannot assign %s value to %s column", type_name(value),
                             tal_type_name(type));
        if (widens) value = fit_values(fit_rule::update, type, value);
        if (type != TAL_LIST || value.failed()) return column_of(std::move(value), n);
        // A list column is built cell by cell, each holding the same atom. With n = 0 the list
        // stays empty.
        ref list = tal_list_new(n);
        for (int64_t i = 0; i < n && !list.failed(); ++i) list = tal_list_append(std::move(list), value);
        return list;
    }
    const auto is_number = [](int8_t t) { return t == TAL_I32 || t == TAL_I64 || t == TAL_F64; };
    if (value->type == TAL_I64 && type == TAL_F64) return fit_values(fit_rule::update, type, value);
    // A boxed list is accepted for any column and then takes its place as a list. A value that is
    // neither atom nor collection, such as a function, ends in the error below.
    const bool fits =
        items && (value->type == TAL_LIST || value->type == type || (is_number(value->type) && is_number(type)) ||
                  (value->type == TAL_SYM && type == TAL_LIST));
    return fits ? std::move(value)
                : tal_error("type", "update: expression type %s does not match %s column", type_name(value),
                            tal_type_name(type));
}

// A value for n rows of a column, which keeps its type.
ref some_of_column(const tal_t* column, ref value, int64_t n) {
    const int8_t type = column->type;
    const bool items = is_collection(value);
    // The rows that were not chosen keep their cells, so the column cannot follow the value's type
    // as in whole_column. That is why a boxed list is refused here unless the column is a list
    // itself.
    if ((value->type == TAL_LIST && type != TAL_LIST) || (!items && !tal_is_atom(value)))
        return tal_error("type", "update: expression type %s does not match %s column", type_name(value),
                         tal_type_name(type));
    // n counts the chosen rows, not those of the table: with 3 of 10 rows chosen, a vector of 10
    // values is refused.
    if (items && value->len != n)
        return tal_error("length", "update: %lld values for %lld rows", (long long)value->len, (long long)n);
    // A list column takes a boxed list or one symbol. A vector of symbols, which whole_column lets
    // in, is refused here.
    const bool list_takes = type != TAL_LIST || value->type == TAL_LIST || value->type == -TAL_SYM;
    // Only atoms are judged by this test. Vectors of another type go on to fit_values, whose error
    // the caller passes up.
    const bool atom_fits =
        !tal_is_atom(value) || value->type == -type || type == TAL_LIST || (value->type == -TAL_I64 && type == TAL_F64);
    if (!list_takes || !atom_fits)
        return tal_error("type", "update: cannot assign %s %s to %s column", type_name(value),
                         items ? "expression" : "value", tal_type_name(type));
    return fit_values(fit_rule::update, type, value);
}

// Numbers of several types in a list become the first one's, or floats.
ref value_of_groups(int64_t name, tal_t* values) {
    // A typed vector already has one value of one type for each group, and an empty list has no
    // first cell to take a type from.
    if (values->type != TAL_LIST || !values->len) return share(values);
    tal_t** cells = tal_items(values);
    // The answer of a group is repeated in all of its rows, so a cell that is itself a vector has
    // no place here.
    if (!std::all_of(cells, cells + values->len, [](const tal_t* cell) { return tal_is_atom(cell); }))
        return tal_error("type", "update by: '%s' must give one value for each group", tal_sym_text(name).data());
    const auto is_real = [](const tal_t* cell) { return cell->type == -TAL_F64; };
    // The first cell decides, except that I64 gives way to F64 when a later cell is one: cells 1
    // and 2.5 make an F64 vector. With 2.5 first the type is F64 anyway.
    const bool real = cells[0]->type == -TAL_I64 && std::any_of(cells, cells + values->len, is_real);
    return fit_values(fit_rule::insert, real ? int8_t(TAL_F64) : int8_t(-cells[0]->type), values);
}

// The value of its group for each row: groups and rows meet by their key.
ref update_groups(const talric_query& query, tal_t* table) {
    if (query.by->type != -TAL_SYM) return tal_error("type", "update by: group key must be a column name symbol");
    plan steps;
    query_steps rows(query, steps, steps.table(table), table);
    grouped_query groups;
    if (failure problem = describe_groups(query, rows, &groups)) return problem;
    const ref found = rows.run(groups.step);
    if (found.failed()) return found.share();
    // The key gets a name of its own in both sides of the join, which leaves the name of the
    // grouping column free for an output.
    const int64_t key = tal_sym_intern("its key");
    ref values = tal_table_add_col(tal_table_new(1), key, tal_table_get_col_idx(found, 0));
    for (size_t i = 0; i < query.outputs.size() && !values.failed(); ++i) {
        const int64_t name = query.outputs[i].name;
        // Column 0 of the answer is the key, so output i lies in column i + 1.
        const ref column = value_of_groups(name, tal_table_get_col_idx(found, int64_t(i) + 1));
        values = column.failed() ? column.share() : tal_table_add_col(std::move(values), name, column);
    }
    if (values.failed()) return values;
    // The left side holds nothing but the key of each row, and the join brings the outputs to it.
    // For sym a b a and size 1 2 3, the groups hold a 4 and b 2, and the rows get 4 2 4. The
    // result must keep the table's row order, because its columns are put beside the table's
    // without another look at the key.
    const int keys = steps.project(rows.rows, {{.step = rows.column(query.by->i64), .name = key}});
    const ref spread = rows.run(steps.join(plan_join::left, keys, steps.table(values), {{.step = steps.column(key)}}));
    if (spread.failed()) return spread.share();
    ref out = share(table);
    // Starts at 1 to leave out the key. A column that exists is replaced as a whole and takes the
    // type of the group values. `out` begins as the caller's own table, so tal_cow has to come
    // before the column is set in place.
    for (int64_t c = 1; c < tal_table_ncols(spread) && !out.failed(); ++c) {
        const int64_t name = tal_table_col_name(spread, c), at = tal_table_find_col(out, name);
        tal_t* column = tal_table_get_col_idx(spread, c);
        out = at < 0 ? tal_table_add_col(std::move(out), name, column) : tal_cow(std::move(out));
        if (at >= 0 && !out.failed()) tal_table_set_col_idx(out, at, column);
    }
    return out;
}

// If two outputs share a name, the first counts. The pointer leads into query.outputs itself,
// which assigned_values::of depends on.
const named_form* assignment(const talric_query& query, int64_t column) {
    const auto found = std::find_if(query.outputs.begin(), query.outputs.end(),
                                    [column](const named_form& output) { return output.name == column; });
    return found == query.outputs.end() ? nullptr : &*found;
}

// What a query's outputs say.
class assigned_values {
public:
    assigned_values(const talric_query& query, tal_t* table)
        : query(query), rows(query, steps, steps.table(table), table), all(share(table)) {}

    // Of the rows that meet the query's `where`.
    failure open() {
        // where() moves rows.rows on to the filtered step, so the step of the whole table is kept
        // for later.
        const int everything = rows.rows;
        if (failure problem = rows.where()) return problem;
        if (query.where) {
            // The filtered step is run at once for its row numbers, and rows.rows goes back to the
            // whole table. The outputs are described against that, while the chosen rows are
            // handed to row_values separately.
            chosen = rows.run_rows(std::exchange(rows.rows, everything));
            if (chosen.failed()) return chosen.table.share();
        }
        for (const named_form& output : query.outputs) {
            values.push_back(rows.value(output.form));
            if (values.back() < 0) return std::move(rows.problem);
        }
        // The run is made once each output has its step in the plan. `at` is given the run and the
        // address of chosen.rows, so neither may be replaced, nor this object moved, while values
        // are still read.
        run.emplace(steps, rows.rows);
        at.emplace(*run, all, query.where ? &chosen.rows : nullptr);
        return {};
    }
    ref of(const named_form& output) {
        // The index comes from the address: the third output lies 2 past data() and reads
        // values[2]. A copy of an output would give a meaningless index, and open() must have
        // succeeded before.
        return query.at(output.form, at->value(values[size_t(&output - query.outputs.data())]));
    }
    plan_rows chosen;

private:
    const talric_query& query;
    // Members are built in the order they are declared, and `rows` needs the plan both for its
    // reference and for its first step.
    plan steps;
    query_steps rows;
    const plan_rows all;
    std::vector<int> values; // by output
    std::optional<plan_run> run;
    std::optional<row_values> at;
};

// Some rows alone make no new column.
failure find_changes(const talric_query& query, tal_t* table, written_rows* out) {
    assigned_values values(query, table);
    if (failure problem = values.open()) return problem;
    const row_set& chosen = values.chosen.rows;
    for (int64_t c = 0; c < tal_table_ncols(table); ++c) {
        // Each column of the table gets an entry, in the table's order, and it stays empty where
        // no output names the column.
        ref& value = out->changed.emplace_back();
        const named_form* assigned = assignment(query, tal_table_col_name(table, c));
        if (!assigned) continue;
        value = values.of(*assigned);
        if (value.failed()) return std::move(value);
        value =
            query.at(assigned->form, some_of_column(tal_table_get_col_idx(table, c), std::move(value), chosen.count()));
        if (value.failed()) return std::move(value);
    }
    return replace(out->places, chosen.numbers());
}

ref update_all(const talric_query& query, tal_t* table) {
    const int64_t n = tal_table_nrows(table);
    // All values are worked out from the table as it was, not from `out`. With price 10 and size
    // 3, the outputs price: (* price 2) and total: (* price size) give 20 and 30, not 60.
    assigned_values values(query, table);
    if (failure problem = values.open()) return problem;
    ref out = share(table);
    for (int64_t c = 0; c < tal_table_ncols(table); ++c) {
        const named_form* assigned = assignment(query, tal_table_col_name(table, c));
        if (!assigned) continue;
        ref value = values.of(*assigned);
        if (value.failed()) return value;
        const ref made = query.at(assigned->form, whole_column(tal_table_get_col_idx(table, c), std::move(value), n));
        if (made.failed()) return made.share();
        out = tal_cow(std::move(out));
        if (out.failed()) return out;
        tal_table_set_col_idx(out, c, made);
    }
    // New columns come after the existing ones, in the order of the outputs. They have no earlier
    // type to respect, so only the length is checked.
    for (const named_form& output : query.outputs) {
        if (tal_table_find_col(table, output.name) >= 0) continue;
        ref value = values.of(output);
        if (value.failed()) return value;
        if (is_collection(value) && value->len != n)
            return tal_error("length", "update: %lld values for %lld rows", (long long)value->len, (long long)n);
        const ref column = column_of(std::move(value), n);
        if (column.failed()) return column.share();
        out = tal_table_add_col(std::move(out), output.name, column);
    }
    return out;
}

} // namespace

ref tal_update(tal_t** args, int64_t n, const talric_place& place) {
    talric_query query{"update", place};
    if (failure problem = query.read(args, n)) return problem;
    query_target target;
    if (failure problem = target.open(query.word, query.source())) return problem;
    if (target.value->type != TAL_TABLE)
        return tal_error("type", "update: `from:` must be a table, got %s", type_name(target.value));
    // Refused before any work, so update_groups need not look at `where`.
    if (query.where && query.by) return tal_error("nyi", "update does not support `by:` together with `where:`");
    if (query.by) {
        return target.finish(ask_written_out(query, target.value, [&] { return update_groups(query, target.value); }));
    }
    if (!query.where)
        return target.finish(ask_written_out(query, target.value, [&] { return update_all(query, target.value); }));
    written_rows rows;
    const ref found = ask_written_out(query, target.value, [&] {
        // find_changes appends to `changed`. If the function is run again, entries left from
        // before would shift values to the wrong columns.
        rows = {};
        failure problem = find_changes(query, target.value, &rows);
        // An empty ref means success here, as the changes themselves lie in `rows`.
        return problem ? ref(std::move(problem)) : ref();
    });
    if (found.failed()) return found.share();
    // The target is taken and written only after every assigned column has its fitted value, so an
    // error in a later column leaves no earlier one half done.
    target.take();
    return target.finish(write_rows(std::move(target.value), rows));
}
