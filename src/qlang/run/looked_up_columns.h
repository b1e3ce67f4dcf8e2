// Columns of a join that a query reads without having them: `select sum v by region from t lj shops` is the same as
// `select sum v by(d shop)from t`, where d has the region of each shop. What looks dictionaries up on the way to totals and
// groups then does so here.
#pragma once

#include <span>
#include <vector>

#include "mem/error.h"

class looked_up_columns {
public:
    // For a query with these clauses: conditions, groups and columns, of which the last two are dictionaries.
    explicit looked_up_columns(std::span<tal_t* const> clauses) : clauses(clauses) {}

    // Whether the left table can stand for `x lj y`, or for `x ij y`.
    bool add(tal_t* x, tal_t* y, bool inner);
    // Conditions that come before the query's own; false where it has none in the usual form.
    bool add_conditions(const tal_t* list);
    // A clause with what it reads in the place of the joined columns' names; null where it stays as it is.
    ref conditions() const;
    ref changed(tal_t* clause) const;
    bool any() const { return !phrases.empty() || !met.empty(); }
    // The table that stood for the joins as these make it, for another join that has to see that. Nothing is left to replace.
    ref settled(const ref& x);

private:
    struct phrase {
        int64_t name;
        ref tree;
    };
    const phrase* of(int64_t name) const;
    bool can_replace(const tal_t* x, int64_t name) const;

    std::span<tal_t* const> clauses;
    std::vector<phrase> phrases;
    std::vector<ref> met; // conditions of inner joins
};
