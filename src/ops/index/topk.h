// The first or last k rows of a sort, found without sorting the others.
#pragma once

#include "ops/index/row_scan.h"

// The first k row numbers of the sorted order, as of sort_indices.
ref topk_indices(tal_t* const* columns, const uint8_t* descending, const uint8_t* nulls_first, int count, int64_t rows,
                 int64_t k);
// The last k, in the same order.
ref last_indices(tal_t* const* columns, const uint8_t* descending, int count, int64_t rows, int64_t k);
// Of these rows, which ascend; or of those that pass a scan, which is not to be used any more. It tests only where a row
// can be among the first.
ref topk_rows(tal_t* const* columns, const uint8_t* descending, const uint8_t* nulls_first, int count,
              const row_set& rows, int64_t k);
ref topk_rows(tal_t* const* columns, const uint8_t* descending, const uint8_t* nulls_first, int count, row_scan& scan,
              int64_t k);
