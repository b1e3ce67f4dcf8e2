// Sorting rows by up to 16 columns. Every sort of the program comes here: grades, `xasc`, indexes,
// ordered queries. Rows that are equal keep their order, in both directions.
#pragma once

#include "ops/order/sort_key.h"

// The row numbers in sorted order, a long vector. Without `descending` all keys ascend; without
// `nulls_first` nulls come first where a key ascends and last where it descends.
ref sort_indices(tal_t* const* columns, const uint8_t* descending, const uint8_t* nulls_first, int count, int64_t rows);
// The same of a column whose index knows it (ops/index/index.h), else null.
inline const tal_t* (*known_order)(const tal_t* column) = nullptr;
// The first column's items in sorted order.
ref sort_columns(tal_t* const* columns, const uint8_t* descending, const uint8_t* nulls_first, int count, int64_t rows);

// The same over keys that are open already, into an array of n.
tal_err_t sort_rows(const sort_key* keys, int count, int64_t n, int64_t* rows);
// Only these row numbers, which ascend.
tal_err_t sort_some_rows(const sort_key* keys, int count, int64_t n, int64_t* rows);

ref asc_fn(tal_t* x);
ref desc_fn(tal_t* x);
ref iasc_fn(tal_t* x);
ref idesc_fn(tal_t* x);
ref rank_fn(tal_t* x);
ref xrank_fn(tal_t* n, tal_t* x);
ref asc_vec_eager(tal_t* x);
ref desc_vec_eager(tal_t* x);
