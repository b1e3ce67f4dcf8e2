// One value out of a whole vector. Nulls are skipped.
#pragma once

#include <optional>

#include "vec/vec.h"

// The bodies of the words. An atom is its own sum, extreme, first and last item.
ref sum_fn(tal_t* x);
ref prd_fn(tal_t* x);
ref avg_fn(tal_t* x);
ref min_fn(tal_t* x);
ref max_fn(tal_t* x);
ref first_fn(tal_t* x);
ref last_fn(tal_t* x);
ref med_fn(tal_t* x);
ref middle_fn(tal_t* x); // with nulls as the smallest items; the untyped null for what is no vector of numbers
ref var_fn(tal_t* x);    // of a sample: divided by one less than the count
ref var_pop_fn(tal_t* x);
ref stddev_fn(tal_t* x); // of a sample
ref stddev_pop_fn(tal_t* x);
ref dev_fn(tal_t* x); // the same as stddev_pop
ref pearson_corr_fn(tal_t* x, tal_t* y);
ref cov_fn(tal_t* x, tal_t* y); // the untyped null for what are no numbers, or not equally many
ref scov_fn(tal_t* x, tal_t* y);
ref wavg_fn(tal_t* weights, tal_t* x);
// The two sums that a weighted mean is made of, before and after they are summed up: the weights that have a
// value and what they weigh, then means out of their totals. No weights where it is not about two number vectors.
std::optional<ref> weigh_items(tal_t* weights, tal_t* x, ref* weighted);
ref weighted_means(const tal_t* weights, const tal_t* weighted);
struct real_total;
real_total total_of_reals(const double* x, int64_t n);
