// Rows that meet conditions: steps of an expression that make flags. A sorted column or an index answers what it can;
// the rest is tested on one block of rows after another, each condition only where the ones before left something.
#pragma once

#include <memory>

#include "ops/index/row_scan.h"

// Those of the rows for which all of these steps are true. The rows must be in ascending order. With `rest`, what has to
// be tested row by row may be left to do, so that it can be done on the way of another pass; the rows stay as they were
// until it is finished.
failure filter(const expression& e, const int* tests, int count, row_set* rows,
               std::unique_ptr<row_scan>* rest = nullptr);
