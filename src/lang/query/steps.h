// A query's forms as steps of a plan. Words that look at one row at a time are operations that the engine has loops for;
// everything else, such as (avg price) or a call of a function, is a phrase, worked out over all rows in force.
#pragma once

#include "lang/evaluate.h"
#include "lang/query/query.h"
#include "ops/plan/run.h"

class query_steps {
public:
    // `rows` is a step that has the columns of this table, which may be without rows.
    query_steps(const talric_query& query, plan& steps, int rows, tal_t* table)
        : steps(steps), rows(rows), table(share(table)), query(query) {
        steps.caller = call_fn;
    }

    // Keeps the rows that meet the query's `where`.
    failure where();
    // A form's value for each row; `refused` when it is an error, which lies in `problem`.
    int value(tal_t* form);
    int column(int64_t name);
    // What the engine does not look into. With a refusal it has to give an item for each row. One value may be meant for
    // each of them, even where nothing else says how many there are.
    int phrase(tal_t* form, const char* refusal = nullptr, bool in_each_row = false);
    int call(const tal_t* word, std::initializer_list<int> inputs); // of a word that works by row
    // Whether a value surely has an item for each row.
    bool is_by_row(int step) const;

    // Runs the plan. The trace of an error says where the form stands that was wrong.
    ref run(int step) const;
    plan_rows run_rows(int step) const;

    plan& steps;
    int rows;
    ref table;
    failure problem;

private:
    int described(tal_t* form);
    int flags(int step);
    int test(tal_t* form, bool is_part);
    int constant(const ref& value);
    int whole(tal_t* form);
    bool is_flags(int step) const;
    int fail(ref error) { return problem = std::move(error), plan::refused; }

    const talric_query& query;
    std::vector<ref> held; // forms that stand for others
    std::vector<std::pair<int64_t, int>> columns;
};

// Whether a word answers vectors of any type item by item.
bool works_by_row(const tal_t* word);

// Whether a form says the same of a row whichever others are there. Anything else, such as (avg price), (reverse price)
// or a call of a function, has to be worked out in each group.
bool is_same_in_groups(tal_t* form);
