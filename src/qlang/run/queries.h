// Nodes of queries, which are calls of `?` and `!` with four arguments or more.
#pragma once

#include <span>

#include "qlang/run/nodes.h"

struct query_node : q_node {
    std::span<const int64_t> locals; // of the code that it stands in, by slot
    // Where its clauses are constants, a list with three places for what is known of them once it has run on few rows. Null
    // where a name may be one of a caller's.
    tal_t* known = nullptr;
    bool reads_part = false; // its table is made for it (part_for)
};

// What the locals have while it runs: borrowed, and nothing where that has no value of its own.
struct q_locals_now {
    q_out (*read)(void* self, int slot);
    void* self;
};

namespace run {

q_out query(const q_node&, tal_t**);
q_out end_of_query(const q_node&, tal_t**); // `first select from t where id=k`: no table is made of the rows
// Whether a call of one argument is such a node, which has the end as its number.
bool is_end_of_query(const q_node& call, int64_t* end);

// The table of a query that reads a part, for its other arguments, which are computed: with the columns and rows at least
// that it reads. What it reads of a join may be put into those arguments.
val part_for(const q_node& query, ref* made, tal_t** args, tal_t** locals);
// The same where it reads nothing but totals of another query's lists: `select s,a:avg each w from select w by s from t`.
std::optional<val> totals_for(const q_node& query, ref* made, tal_t** args, tal_t** locals);

// The columns of a query that wants the ends of sorted groups, for the table as it is; null where that is no help.
ref phrases_of_unsorted(const q_node& query, const tal_t* table);
// Whether it is the table of such a query within a statement, where both of its tables are variables.
bool is_joined_for_query(const q_node& join, const q_node& statement);

bool has_plain_clauses(const q_node& query); // conditions, groups and columns that are constants, and no more
// `t:update c from t`, where nothing but the table is computed. Such a query has the slot of t.
bool is_plain_update(const q_node& query);
bool updates_own(const q_node& query, tal_t* table, q_locals_now); // in its place; false where that takes more

// Whether the end of a query is a row of a table that a local has.
bool gives_row_of_local(const q_node& end_of_query);

// The query that a node of these two kinds has the arguments of; null for other nodes.
inline const q_node* query_in(const q_node& n) {
    return n.run == query ? &n : n.run == end_of_query ? n.kids[1] : nullptr;
}
// What such a node answers for few rows, and nothing for others. With `row`, that may be the number of a row of the table.
val ask_few(const q_node& n, tal_t* table, q_locals_now, int64_t* row = nullptr);
// The same for one column where another one is beside a number or name, as loops ask most: nothing for all else.
val read_few(const q_node& n, tal_t* table, q_locals_now);
// What it answers for its arguments where that said nothing.
val answer_query(const q_node& n, tal_t** args);

} // namespace run

// Installed by those who know tables: a query of few rows, or one end of what it answers.
enum class q_end { first, last, count, none };
inline val (*q_ask_few)(const query_node&, tal_t* table, q_locals_now, q_end end, int64_t* row) = nullptr;
inline val (*q_read_few)(const query_node&, tal_t* table, q_locals_now) = nullptr;
// The same for a change of a table that nobody else holds.
inline bool (*q_update_own)(const query_node&, tal_t* table, q_locals_now) = nullptr;
// They have said nothing, and need not be asked again on the general way.
inline constinit thread_local bool q_few_asked = false;

// `f each values`, all at once, where f asks a table about the rows that have its argument in a column; nothing for others.
// Installed likewise.
inline std::optional<ref> (*q_query_of_each)(const tal_t* f, tal_t* values) = nullptr;

// The rows of a table, the first of an update's arguments, that a condition on its only column, a rank by groups, may find.
// Null where there are as good as all of them, or that is not what it does. Installed likewise.
inline ref (*q_rows_of_rank)(tal_t* const* update, const tal_t* condition) = nullptr;

constexpr int q_most_clauses = 6;
bool q_is_query(const q_node& call); // of so many arguments
