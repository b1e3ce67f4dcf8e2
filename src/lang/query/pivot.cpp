// (pivot t [day] 'sym 'size sum): a row for each day, a column for each symbol, and in the cells the sums of sizes.
#include "ops/groups/pivot.h"
#include "lang/evaluate.h"
#include "lang/query/groups.h"
#include "lang/values.h"
#include "ops/plan/plan.h"
#include "ops/rows/collect.h"
#include "vec/sym.h"

// All names are checked first, so both ways below can rely on the columns. If the function is a
// total that the engine knows, one pivot step of a plan does the work; any other runs as a
// grouping select, whose groups pivot_cells then spreads out.
ref tal_pivot_fn(tal_t** args, int64_t n) {
    if (n != 5)
        return tal_error("arity",
                         "pivot: expects a table, index columns, a pivot column, a value column and a function, "
                         "got %lld args",
                         (long long)n);
    tal_t *table = args[0], *index = args[1], *across = args[2], *value = args[3];
    if (table->type != TAL_TABLE) return tal_error("type", "pivot: expected a table, got %s", type_name(table));
    // An empty collection of any type is accepted as no index columns; the loop that reads symbols
    // then never runs.
    if (index->type != TAL_SYM && index->type != -TAL_SYM && !(is_collection(index) && index->len == 0))
        return tal_error("type", "pivot: index columns must be symbols, got %s", type_name(index));
    for (const tal_t* name : {across, value}) {
        if (name->type != -TAL_SYM)
            return tal_error("type", "pivot: a column is named by a symbol, got %s", type_name(name));
    }
    std::vector<int64_t> names;
    if (index->type == -TAL_SYM) names.push_back(index->i64);
    else
        for (int64_t i = 0; i < index->len; ++i) names.push_back(tal_sym_at(index, i));
    const auto exists = [&](int64_t name) { return tal_table_find_col(table, name) >= 0; };
    if (!std::all_of(names.begin(), names.end(), exists)) return tal_error("domain", "pivot: index column not found");
    if (!exists(across->i64)) return tal_error("domain", "pivot: pivot column not found");
    if (!exists(value->i64)) return tal_error("domain", "pivot: value column not found");
    // Comes after the checks of names, so a wrong column name is an error even for an empty table.
    if (tal_table_nrows(table) == 0) return tal_table_new(0);
    // The pivot column is a key as well, so the index columns must leave room for one more.
    if (int64_t(names.size()) >= query_columns_max) return tal_error("limit", "pivot: too many index columns");

    // The form (function column) that a query would have for one cell. It serves both to recognise
    // a total and as the output of the select below.
    const ref cell = tal_list_of(share(args[4]), tal_sym(value->i64));
    if (engine_total total; as_total(cell, &total)) {
        plan steps;
        plan_uses keys;
        for (const int64_t name : names) keys.push_back({.step = steps.column(name)});
        const int wide = steps.pivot(steps.table(table), std::move(keys), steps.column(across->i64),
                                     {.step = steps.column(value->i64), .total = total.op});
        return steps.run(wide);
    }
    // For any other function the cells are groups of a query.
    const auto word = [](const char* name) { return share(tal_lang_builtin(name)); };
    // With index [day] and pivot column sym the keys are [day sym]: index columns first, the pivot
    // column last.
    std::vector<int64_t> keys = names;
    keys.push_back(across->i64);
    const int64_t clauses[] = {tal_sym_intern("from"), tal_sym_intern("by"), tal_sym_intern("cell")};
    ref by = symbol_vector(keys);
    // The forms follow the order of `clauses`. The table is quoted so that evaluation yields it as
    // it is, and `cell`, being no clause word, becomes the name of the output.
    ref forms = tal_list_of(tal_list_of(word("quote"), share(table)), std::move(by), cell.share());
    const ref query =
        tal_list_of(word("select"), tal_dict_new(tal_vec_from_raw(TAL_SYM, clauses, 3), std::move(forms)));
    const ref groups = query.failed() ? query.share() : tal_eval(query);
    if (groups.failed()) return groups.share();
    return pivot_cells(groups);
}
