// `sum`, `avg` and their kin, which give one value for a list.
#pragma once

#include "mem/ref.h"

class expression;

ref q_sum(tal_t* x);
ref q_prd(tal_t* x);
ref q_avg(tal_t* x);
ref q_first(tal_t* x);
ref q_last(tal_t* x);

// For `q_group_rule`, totals that are made of others: the columns to aggregate, and the values made from what
// comes out, group by group.
void q_truth_column(tal_t* const* x, ref* columns); // any, all: the greatest and the least of them
void q_wsum_columns(tal_t* const* args, ref* columns);
void q_wavg_columns(tal_t* const* args, ref* columns); // weights, weighted items
bool q_wsum_steps(expression* e, const int* args, int* made);
bool q_wavg_steps(expression* e, const int* args, int* made);
ref q_wavg_of(const ref* totals);
