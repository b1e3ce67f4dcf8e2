// Nodes of queries, which are calls of `?` and `!` with four arguments or more.
#pragma once

#include "qlang/run/nodes.h"

namespace run {

q_out query(const q_node&, tal_t**);
q_out end_of_query(const q_node&, tal_t**); // `first select from t where id=k`: no table is made of the rows
// Whether a call of one argument is such a node, which has the end as its number.
bool is_end_of_query(const q_node& call, int64_t* end);

// The query that a node of these two kinds has the arguments of; null for other nodes.
const q_node* query_in(const q_node& n);
// What such a node answers for them.
val answer_query(const q_node& n, tal_t** args);

} // namespace run

// The same for a few rows whose columns are answered as they are, from four arguments; nothing for any other query. Installed
// by those who know tables.
enum class q_end { first, last, count };
inline val (*q_end_of_few)(tal_t* const* args, q_end end) = nullptr;

constexpr int q_most_clauses = 6;
bool q_is_query(const q_node& call); // of so many arguments
