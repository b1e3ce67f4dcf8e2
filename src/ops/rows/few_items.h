// Sets of a few items: looking at each pair costs less than to prepare for many. Nothing for long vectors, for lists, and
// for floats, which are equal when they nearly are.
#pragma once

#include "mem/ref.h"

ref few_members(const tal_t* x, const tal_t* y, bool wanted); // the items of x that y has, or that it lacks
ref few_distinct(const tal_t* x);
ref few_groups(const tal_t* x); // from the distinct items to the places of each
