// Nodes of queries, which are calls of `?` and `!` with four arguments or more.
#pragma once

#include "qlang/run/nodes.h"

namespace run {

q_out query(const q_node&, tal_t**);
q_out end_of_query(const q_node&, tal_t**); // `first select from t where id=k`: no table is made of the rows
// Whether a call of one argument is such a node, which has the end as its number.
bool is_end_of_query(const q_node& call, int64_t* end);

// `t:update c from t`, where nothing but the table is computed. Such a query has the slot of t.
bool is_plain_update(const q_node& query);
bool updates_own(const q_node& query, tal_t* table); // in its place; false where that takes more

// Whether the end of a query is a row of a table that a local has.
bool gives_row_of_local(const q_node& end_of_query);

// The query that a node of these two kinds has the arguments of; null for other nodes.
const q_node* query_in(const q_node& n);
// What such a node answers for them.
val answer_query(const q_node& n, tal_t** args);

} // namespace run

// The same for a few rows whose columns are answered as they are, from four arguments; nothing for any other query. Installed
// by those who know tables.
enum class q_end { first, last, count };
inline val (*q_end_of_few)(tal_t* const* args, q_end end) = nullptr;
// The number of the first or last row where that is one of the table's own; -1 for all else.
inline int64_t (*q_end_row_of_few)(tal_t* const* args, q_end end) = nullptr;

// The same for few rows of a table that nobody else holds. Installed likewise.
inline bool (*q_update_own)(tal_t* table, tal_t* where, tal_t* by, tal_t* columns) = nullptr;

constexpr int q_most_clauses = 6;
bool q_is_query(const q_node& call); // of so many arguments
