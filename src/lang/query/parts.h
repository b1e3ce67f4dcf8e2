// Queries of tables that are kept in parts.
#pragma once

#include "lang/query/groups.h"

// As much of the table as the query looks at, as a plain one: the columns that it names, and the parts whose keys may meet
// its conditions.
ref read_parts(const talric_query& query, tal_t* table);

// The query's groups, or its totals of all rows, found part by part. Not done where all rows are needed together.
failure group_parts(const talric_query& query, const tal_t* table, bool* done, grouped_values* out);
