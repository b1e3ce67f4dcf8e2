// One value out of a whole vector. Nulls are skipped.
#pragma once

#include <optional>

#include "vec/vec.h"

// The bodies of the words. An atom is its own sum, extreme, first and last item.
ref tal_sum_fn(tal_t* x);
ref tal_prd_fn(tal_t* x);
ref tal_avg_fn(tal_t* x);
ref tal_min_fn(tal_t* x);
ref tal_max_fn(tal_t* x);
ref tal_first_fn(tal_t* x);
ref tal_last_fn(tal_t* x);
ref tal_med_fn(tal_t* x);
ref tal_middle_fn(tal_t* x); // with nulls as the smallest items; the untyped null for what is no vector of numbers
ref tal_var_fn(tal_t* x);    // of a sample: divided by one less than the count
ref tal_var_pop_fn(tal_t* x);
ref tal_stddev_fn(tal_t* x); // of a sample
ref tal_stddev_pop_fn(tal_t* x);
ref tal_dev_fn(tal_t* x); // the same as stddev_pop
ref tal_pearson_corr_fn(tal_t* x, tal_t* y);
ref tal_wavg_fn(tal_t* weights, tal_t* x);
// The two sums that a weighted mean is made of, before and after they are summed up: the weights that have a
// value and what they weigh, then means out of their totals. No weights where it is not about two number vectors.
std::optional<ref> tal_weigh(tal_t* weights, tal_t* x, ref* weighted);
ref tal_weighted_means(const tal_t* weights, const tal_t* weighted);
struct real_total;
real_total tal_total_of(const double* x, int64_t n);
