// An expression over columns, taken apart: words that look at one row at a time stay, and everything else in it, such as
// (avg price) or a call of a function, is evaluated once, over the rows in force, and stands there as its value. What
// is left the engine can often work out block by block.
#pragma once

#include "lang/query/query.h"
#include "ops/expression/expression.h"

class settled_form {
public:
    settled_form(const talric_query& query, query_rows& rows) : query(query), rows(rows) {}
    failure open(tal_t* form);

    // The step for it; `refused` where the engine has no loops for these types. It borrows what lies here.
    int add_to(expression& e) const { return add(e, settled); }
    int add_flags_to(expression& e) const; // as `and` takes them: numbers too
    // Whether it holds a vector with an item for each row that was in force: then it is of no use for fewer.
    bool is_bound_to_rows() const { return bound; }
    ref value() const { return query.at(form, settled_value()); } // word by word, at the rows in force now

private:
    ref settle(tal_t* form);
    ref evaluated(tal_t* form);
    int add(expression& e, tal_t* form) const;
    ref settled_value() const;

    const talric_query& query;
    query_rows& rows;
    tal_t* form = nullptr; // borrowed
    ref settled;
    bool bound = false;
};

// Whether a word answers vectors of any type item by item.
bool works_by_row(const tal_t* word);

// Whether a form says the same of a row whichever others are there, but for totals, which are those of all rows. Anything
// else, such as (reverse price) or a call of a function, has to be worked out in each group.
bool is_same_in_groups(tal_t* form);

// Whether a form compares columns of `keys` with constants, row by row, and looks at nothing else of the table.
bool looks_at_keys(const tal_t* table, const tal_t* keys, tal_t* form);
