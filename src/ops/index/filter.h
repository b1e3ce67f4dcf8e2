// Rows that meet conditions: steps of an expression that make flags. A sorted column or an index answers what it can;
// the rest is tested on one block of rows after another, each condition only where the ones before left something.
#pragma once

#include "ops/expression/expression.h"

// Those of the rows for which all of these steps are true. The rows must be in ascending order.
failure filter(const expression& e, const int* tests, int count, row_set* rows);
