// Queries of tables that are kept in parts.
#pragma once

#include "lang/query/query.h"
#include "ops/rows/parts.h"

// As much of the table as the query looks at, as a plain one: the columns that it names, and the parts whose keys may meet
// its conditions.
ref read_parts(const talric_query& query, tal_t* table, columns_in_pieces* pieces = nullptr);
