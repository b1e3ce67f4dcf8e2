// Queries of queries and joins, described as steps of one plan, so that conditions find their way below a join.
#pragma once

#include <memory>

#include "lang/query/joins.h"
#include "lang/query/steps.h"

// The rows of the tables that a form reads, when it is a name, a query or a join of such: anything else may do more than
// answer a table, and is evaluated by itself. Else -1.
int64_t rows_of_source(const talric_place& place, tal_t* form);

// A form as a step. What it stands on lives as long as this does.
class query_source {
public:
    query_source(const talric_place& place, plan& steps);
    ~query_source();

    // False when it has to be evaluated after all: it is wrong, or only its rows tell which columns there are.
    bool open(tal_t* form);

    int step = plan::refused;
    ref table; // with its columns

private:
    struct inner_query;
    bool open_join(tal_t* form, read_join join);

    const talric_place& place;
    plan& steps;
    std::vector<std::unique_ptr<query_source>> sides; // of a join
    std::unique_ptr<inner_query> inner;
};
