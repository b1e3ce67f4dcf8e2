// Groups of the rows in force, and the values of forms in each of them.
#pragma once

#include <deque>

#include "lang/query/steps.h"
#include "ops/groups/totals_by_key.h"
#include "ops/keys/row_groups.h"

// An output that is an aggregate of the engine: (sum price), (top price 3), (count (distinct sym)).
struct engine_total {
    agg op;
    tal_t* arguments[2] = {}; // borrowed
    int64_t k = 1;
};
bool as_total(tal_t* form, engine_total* out);

// Those of a query's outputs that the engine's totals answer, and what is worked out from totals alone, such as
// (/ (sum (* price size)) (sum size)).
class outputs_of_totals {
public:
    failure open(const talric_query& query);
    std::vector<engine_total> totals;
    bool are_all() const; // of the outputs
    // The outputs from the totals' values, an item for each group. Other ones stay absent.
    failure read(const talric_query& query, std::vector<ref>&& found, std::vector<ref>* values) const;

private:
    ref part(const talric_query& query, tal_t* form);
    std::vector<ref> forms; // by output: the number of its total, or a form over columns that are totals
};

// The columns that totals look at. Each form is evaluated once, whoever reads it then.
class total_arguments {
public:
    failure open(const talric_query& query, query_rows& rows, const std::vector<engine_total>& totals);

    // Whether all of them are columns of the table, or computed from those row by row: then `read` makes no columns.
    bool lie_in_table() const { return in_table; }
    failure read(query_rows& rows, bool from_table);

    bool are_columns = true;  // once read; else one has no item for each row
    std::vector<ref> columns; // two for each total
    std::vector<int> steps;   // of `computed`, for those that are no column
    expression computed;

private:
    struct argument {
        tal_t* form = nullptr; // borrowed
        settled_form* part = nullptr;
        int step = expression::refused;
    };
    std::vector<argument> arguments;
    std::deque<settled_form> parts;
    bool in_table = true;
};

// The same for the engine, from columns that were read.
failure as_aggregates(const talric_query& query, const std::vector<engine_total>& totals,
                      const total_arguments& arguments, std::vector<aggregate>* out);
// Many totals in one pass over the rows, for the groups of these key columns, or over all rows without any. Not done
// where the engine cannot; then another way has to do it.
failure find_totals(const talric_query& query, const std::vector<engine_total>& totals, const std::vector<tal_t*>& keys,
                    const total_arguments& arguments, const row_set& rows, bool* done, totals_by_key* out);

struct grouped_values {
    std::vector<int64_t> names; // of the key columns
    std::vector<ref> keys;      // their values, by group
    std::vector<ref> values;    // of each output
    ref first;                  // by group: where its first row is. Only without outputs.
    ref number;                 // by row in force: its group. Only where it was asked for.
    int64_t count = 0;
};
// Groups as the query's `by` says, in the order of their first rows.
failure group_values(const talric_query& query, query_rows& rows, bool with_numbers, grouped_values* out);
