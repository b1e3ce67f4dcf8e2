// What the files behind `aggregate_by` ask of an aggregate, for use inside src/ops/groups: aggregate.cpp makes the plan,
// result_column.cpp reads the states of the groups, and group_values.cpp looks at all values of a group.
#pragma once

#include <deque>

#include "ops/expression/computed_column.h"
#include "ops/groups/aggregate.h"
#include "ops/groups/folds.h"
#include "ops/totals/moments.h"

// Not made of running states: these look at all values of a group.
inline bool needs_values(const aggregate& a) {
    switch (a.op) {
    case agg::min:
    case agg::max: return a.column->type == TAL_STR || a.column->type == TAL_SYM || a.column->type == TAL_GUID;
    case agg::prd: return type_infos[a.column->type].cls == type_class::real; // which depends on their order
    case agg::beside_least:
    case agg::beside_greatest: return false;
    default: return a.op >= agg::med && !a.adds_products() && !a.keeps_two;
    }
}

inline bool reads_alike(const aggregate& a, const aggregate& b) {
    return needs_values(b) && b.op != agg::distinct && a.op != agg::distinct && a.column == b.column &&
           a.other == b.other && a.step == b.step;
}

// Whether the plan counts the values, so that a group without any can be told.
inline bool may_lack_values(const aggregate& a, null_rule nulls) {
    bool asks = a.op == agg::min || a.op == agg::max || a.op == agg::prd;
    return asks && nulls == null_rule::report && tal_may_have_nulls(a.column);
}

inline fold sum_of_products(const aggregate& a) { return a.long_sums ? fold::whole : fold::wide; }

inline bool takes_moments(agg op) {
    return takes_pairs(op) || op == agg::dev || op == agg::var || op == agg::sdev || op == agg::svar;
}

inline double measure_of(agg op, const moments& m) {
    switch (op) {
    case agg::cor: return m.correlation();
    case agg::cov:
    case agg::scov: return m.covariance(op == agg::scov);
    default: return m.variance(op == agg::sdev || op == agg::svar, op == agg::sdev || op == agg::dev);
    }
}

// A column of an aggregate at rows of the table, or the items that are computed for them.
class aggregate_source {
public:
    explicit aggregate_source(const expression* e) : program(e) {}
    ref at(const aggregate& a, const row_set& rows) const {
        return a.step >= 0 ? evaluate(*program, a.step, rows) : rows.column(a.column);
    }
    // The same, made when they are read in blocks, if nothing can go wrong then.
    ref when_read(const aggregate& a, const row_set& rows, std::deque<computed_column>* computed) const {
        if (a.step < 0) return when_read(a.column, rows, computed);
        const bool later = a.column->type != TAL_SYM && !program->calls_words(a.step) &&
                           computed_column::suits(*program, a.step, rows.count());
        tal_t* const column = later ? computed->emplace_back().open(*program, a.step, rows) : nullptr;
        return column ? share(column) : at(a, rows);
    }
    static ref when_read(tal_t* column, const row_set& rows, std::deque<computed_column>* computed) {
        int64_t start;
        const bool later = !rows.is_span(&start) && rows.count() >= computed_column::many_rows &&
                           tal_is_vector(column) && column->type <= TAL_TIME && column->type != TAL_SYM;
        tal_t* const some = later ? computed->emplace_back().open(column, rows) : nullptr;
        return some ? share(some) : rows.column(column);
    }

private:
    const expression* program;
};
