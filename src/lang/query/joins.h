// Joins of rows that agree, as steps of a plan.
#pragma once

#include "lang/query/query.h"

// (left-join left right [sym]): the tables and the names of their keys.
struct read_join {
    std::optional<plan_join> kind; // none: left rows that agree with no right one
    tal_t *left = nullptr, *right = nullptr;
    std::vector<int64_t> names;

    failure open(tal_t* const* args, int64_t n);
    int describe(plan& steps, int left, int right) const;
};
// What a word joins; absent when it is none.
std::optional<read_join> join_of(const tal_t* word);
