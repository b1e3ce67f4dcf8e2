/*
 * Answers queries of tables kept in parts, reading the columns that the query names and the parts
 * that its conditions on keys leave over. open_parts lists the rows of the parts and, unless row
 * numbers matter, has choose_parts drop those whose keys fail. read_parts joins what is left into
 * one table. group_parts instead goes through the parts run by run, finds the totals of each run
 * and merges them at the end. Where a query can't be split like that, it returns without failure
 * and leaves `done` false.
 */
#include "lang/query/parts.h"

#include <algorithm>
#include <numeric>

#include "lang/query/steps.h"
#include "ops/groups/part_totals.h"
#include "ops/rows/parts.h"
#include "vec/sym.h"

namespace {

// Whether a form names the column, quoted or within a vector too.
bool names(const tal_t* form, int64_t column) {
    // An absent `where` or `by` comes as null and names nothing. A match too many merely reads a
    // column more, while a missed one would leave out a column that the query needs.
    if (!form) return false;
    if (form->type == -TAL_SYM) {
        const int64_t* segments;
        // A dotted name counts for its first segment too: `time.hour` names the column `time`.
        const bool dotted = tal_sym_is_dotted(form->i64) && tal_sym_segs(form->i64, &segments) > 1;
        return form->i64 == column || (dotted && segments[0] == column);
    }
    if (form->type == TAL_SYM) {
        for (int64_t i = 0; i < form->len; ++i) {
            if (tal_sym_at(form, i) == column) return true;
        }
        return false;
    }
    if (form->type == TAL_DICT) return names(tal_dict_keys(form), column) || names(tal_dict_vals(form), column);
    return form->type == TAL_LIST &&
           std::any_of(tal_items(form), tal_items(form) + form->len, [&](const tal_t* x) { return names(x, column); });
}

bool is_read(const talric_query& query, int64_t column) {
    const auto read = [&](const named_form& output) { return names(output.form, column); };
    // A query without outputs gives back all columns, so each of them counts as read.
    return query.outputs.empty() || names(query.where, column) || names(query.by, column) ||
           std::any_of(query.outputs.begin(), query.outputs.end(), read) ||
           std::any_of(query.sorts.begin(), query.sorts.end(), read);
}

// Conditions on nothing but keys are asked of the keys, once for each part.
failure choose_parts(const talric_query& query, const tal_t* table, std::vector<int64_t>* parts) {
    const ref keys = part_keys_of(table);
    if (keys.failed()) return keys.share();
    // One that looks at all rows, such as (> size (avg size)), needs them.
    if (!query.where || tal_table_ncols(keys) == 0 || !looks_at_keys(table, table, query.where)) return {};
    std::vector<tal_t*> tests = {query.where};
    const tal_t* word = word_of_call(query.where);
    // The arguments of an `and` are tested one by one, so in (and (== day d) (> size 5)) the first
    // can drop parts of a table keyed by day although the second needs rows.
    if (word && std::string_view(tal_fn_name(word)) == "and")
        tests.assign(tal_items(query.where) + 1, tal_items(query.where) + query.where->len);
    query_rows left(keys);
    for (tal_t* test : tests) {
        // Skipping a condition is harmless to the choice: it keeps parts that may turn out to have
        // no matching rows, and drops none that have some.
        if (!looks_at_keys(table, keys, test)) continue;
        talric_query asked{query.word, query.place};
        asked.where = test;
        if (failure problem = left.where(asked)) return problem;
    }
    // The table of keys has a row for each part, so row numbers are part numbers: if the first of
    // three parts fails, this gives 1 and 2.
    const ref numbers = left.rows().numbers();
    if (numbers.failed()) return numbers.share();
    parts->assign(tal_data<int64_t>(numbers), tal_data<int64_t>(numbers) + numbers->len);
    return {};
}

// The parts whose keys may meet the conditions.
failure open_parts(const talric_query& query, const tal_t* table, std::vector<int64_t>* rows,
                   std::vector<int64_t>* parts) {
    if (failure problem = rows_of_parts(table, rows)) return problem;
    parts->resize(rows->size());
    std::iota(parts->begin(), parts->end(), 0);
    // The rows of an index are those of the whole table, and `i` numbers them.
    const int64_t row_number = tal_sym_intern("i");
    // Dropping a part would shift the numbers of later rows. Without a first part of 100 rows, row
    // 100 would be numbered 0, so such queries keep all parts.
    const bool numbered =
        query.nearest || names(query.where, row_number) || names(query.by, row_number) ||
        std::ranges::any_of(query.outputs, [&](const named_form& x) { return names(x.form, row_number); });
    return numbered ? failure() : choose_parts(query, table, parts);
}

// These parts with the columns that the query looks at.
ref read_table(const talric_query& query, const tal_t* table, const std::vector<int64_t>& rows,
               const std::vector<int64_t>& parts) {
    return join_parts(table, rows, parts, [&](int64_t name) { return query.nearest || is_read(query, name); });
}

// Whether each part can tell its own totals, of groups that columns name: what is asked of a row looks at no others.
bool is_merged(const talric_query& query, const tal_t* table, const outputs_of_totals& outputs) {
    // A null form passes: there may be no `where`, and a total may have no argument.
    const auto looks_at_rows = [&](tal_t* form) { return !form || looks_at_keys(table, table, form); };
    const auto is_told = [&](const engine_total& total) {
        return part_totals::admits(total.op) && looks_at_rows(total.arguments[0]);
    };
    // Groups must be named by columns, or be absent; a computed key makes the query unfit for
    // merging.
    const bool by_columns = !query.by || query.by->type == TAL_SYM || names_column(table, query.by);
    return by_columns && looks_at_rows(query.where) && outputs.are_all() && !outputs.totals.empty() &&
           std::ranges::all_of(outputs.totals, is_told);
}

} // namespace

ref read_parts(const talric_query& query, tal_t* table) {
    std::vector<int64_t> rows, parts;
    if (failure problem = open_parts(query, table, &rows, &parts)) return problem;
    return read_table(query, table, rows, parts);
}

// `out` is to be read only when `done` is true, since names are filled in before it is known
// whether the parts can be merged.
failure group_parts(const talric_query& query, const tal_t* table, bool* done, grouped_values* out) {
    *done = false;
    outputs_of_totals outputs;
    if (failure problem = outputs.open(query)) return problem;
    if (!is_merged(query, table, outputs)) return {};
    if (query.by && query.by->type == -TAL_SYM) out->names.push_back(query.by->i64);
    for (int64_t i = 0; query.by && query.by->type == TAL_SYM && i < query.by->len; ++i)
        out->names.push_back(tal_sym_at(query.by, i));
    std::vector<int64_t> rows, parts;
    if (failure problem = open_parts(query, table, &rows, &parts)) return problem;
    std::vector<agg> ops;
    for (const engine_total& total : outputs.totals) ops.push_back(total.op);
    part_totals merged(ops);
    // Reused by each run: the exchange below hands its content to `merged` and leaves it empty for
    // the next.
    totals_by_key found;
    // The joined table of a run lives for one turn of the loop, so the columns of all runs need
    // not be held together.
    for (const std::vector<int64_t>& run : runs_of_parts(rows, parts)) {
        const ref part = read_table(query, table, rows, run);
        if (part.failed()) return part.share();
        query_rows in_force(part);
        if (failure problem = in_force.where(query)) return problem;
        // Runs without matching rows add nothing. If no run has any, `merged` stays empty and the
        // query is left to the caller as not done.
        if (in_force.count() == 0) continue;
        total_arguments arguments;
        if (failure problem = arguments.open(query, in_force, outputs.totals)) return problem;
        std::vector<tal_t*> keys;
        for (const int64_t name : out->names) keys.push_back(tal_table_get_col(part, name));
        // A key that is no column of the part gives a null pointer here, and then the whole query
        // is given up as not done, whatever earlier runs have found.
        if (!arguments.lie_in_table() || std::ranges::count(keys, nullptr)) return {};
        if (failure problem = arguments.read(in_force, true)) return problem;
        std::vector<aggregate> wanted, asked;
        if (failure problem = as_aggregates(query, outputs.totals, arguments, &wanted)) return problem;
        // Each ask pairs the position of a total with the operation to run on the parts, which may
        // differ from the one in the query. The argument is copied from the wanted total and only
        // the operation replaced.
        for (auto [total, op] : merged.asks) {
            asked.push_back(wanted[total]);
            asked.back().op = op;
        }
        bool told;
        if (failure problem = find_totals(keys, asked, in_force.rows(), &arguments.computed, &told, &found))
            return problem;
        if (!told || !merged.add(std::exchange(found, {}))) return {};
    }
    if (merged.empty()) return {};
    // merge itself decides on `done`; it may still decline after all runs have been read.
    if (failure problem = merged.merge(done, &found)) return problem;
    if (!*done) return {};
    out->keys = std::move(found.keys);
    out->count = found.count();
    out->values.resize(query.outputs.size());
    return outputs.read(query, std::move(found.values), &out->values);
}
