// What the parts of a query share: its table, the rows in force, and the evaluation of a phrase there.
// A phrase reads a column only when it names it, and a column is gathered once for all phrases.
#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "ops/expression/computed_column.h"
#include "ops/groups/by_values.h"
#include "ops/index/filter.h"
#include "ops/rows/named_columns.h"
#include "qlang/values/frame.h"
#include "qlang/values/tables.h"
#include "vec/sym.h"

struct q_source {
    ref value;        // a table, or a dictionary whose entries serve as columns
    int64_t keys = 0; // columns that were the key of a keyed table
    int64_t rows = 0;

    // By value, by the name of a global, by the name of a file.
    failure open(tal_t* operand);
    bool is_dict() const { return value->type == TAL_DICT; }
    std::optional<ref> column(int64_t name) const; // whole
    bool has(int64_t name) const;                  // `i` is never a column
};

inline bool q_names_rows(int64_t name) { return tal_sym_text(name) == "i"; } // their numbers, whatever the columns are

class q_scope : public q_table_scope {
public:
    q_scope(const q_source& source, row_set rows);
    q_scope(struct q_groups& groups, int64_t group); // the rows of one group

    const q_source& source;
    int64_t count();
    const row_set& rows();

    std::optional<ref> column(int64_t name); // at the rows in force; `i` is their numbers
    ref eval(tal_t* phrase);                 // a parse tree
    ref eval_column(tal_t* phrase);          // an atom is repeated for each row
    // The next phrase, before others: chosen rows of a column that none of them names are not kept once it has read them.
    void begin(const tal_t* phrase, std::span<const ref> others);

    // Keeps the rows that meet these phrases, one after another. With `later`, the last of them may be tested when the rows
    // are first read: then problem() tells in the end whether that went well.
    failure where(tal_t* phrases, bool later = false);
    row_scan* scan() { return untested.get(); } // what is left to be tested, for a pass that does so on its way
    expression& program() { return steps; }     // with the conditions, to which such a pass adds what it computes
    failure problem();
    // Whether so few rows are in force that a word is done with them before it is with so many symbols of a domain.
    bool leaves_few(int64_t symbols);

    void set_rows(row_set rows);

    // `q_add_step` of a phrase about all rows in force, which may have totals of groups beside them.
    int add_step(expression& e, tal_t* phrase);
    // What a group has beside each of its rows, as `(max;v)fby s` and `({x>avg x};v)fby s` say, as long as this scope is
    // there. `refused` for other phrases, and where the phrase is not about all rows in force.
    int add_total(expression& e, tal_t* phrase);

private:
    failure add_condition(tal_t* phrase, bool* taken);
    failure keep(ref flags);
    failure apply_waiting(); // conditions, which are tested together
    row_set in_force;
    q_groups* grouped = nullptr;
    int64_t group = 0;
    bool listed = true; // false while nobody has asked which rows those of the group are
    std::optional<ref> computed(tal_t* phrase);
    std::optional<ref> written(tal_t* phrase);
    std::optional<ref> of_computed(tal_t* phrase);
    bool wait_for(int step); // whether it is a condition that the engine tests
    bool adds_totals = false;
    std::vector<std::shared_ptr<void>> kept; // what steps read
    expression steps;
    std::vector<int> waiting;
    std::unique_ptr<row_scan> untested;
    named_columns read;             // those that phrases have named
    std::vector<int64_t> read_once; // names that are met for the last time when the phrase is run
    failure failed;                 // why a column could not be read
};

// A phrase to be evaluated, maybe for many groups: lowered once, where its tree alone does not do.
class q_phrase {
public:
    explicit q_phrase(tal_t* tree) : tree(tree) {}
    ref eval(q_scope& scope) const;

private:
    tal_t* tree;
    mutable ref code;
};
// What a phrase of columns, data and quiet words comes to, without lowering it. Absent for any other phrase, and where it
// fails: nobody has heard of the error.
ref q_phrase_of_few(tal_t* tree, q_scope& scope); // absent where the rows are many, too

bool q_is_empty_clause(const tal_t* x);    // () or ::
bool q_lacks_phrases(const tal_t* clause); // names over a single symbol, which stand for a place
using q_phrases = std::vector<ref>;
q_phrases q_phrases_of(tal_t* list); // the values of a clause: a list of trees, or a vector of names or constants
q_phrases q_phrase_alone(tal_t* tree);

// Whether a phrase's value is one cell that stands in each of so many rows: an item that was made from them, or a
// string that does not depend on them. Otherwise a list is a column.
bool q_is_cell(const tal_t* phrase, const tal_t* value, const q_source& source, int64_t rows);
// The first or last item of a column of lists that has no rows in force; nothing for other phrases.
std::optional<ref> q_item_of_none(const tal_t* phrase, const q_source& source);

// Runs every phrase and condition in the evaluator, so that tests can compare.
extern bool q_query_plain;
// Below so many rows the evaluator is done before an expression would be put together.
extern int64_t q_few_rows;

// ---- by groups ----

// The groups of the rows in force, in ascending order of their keys.
struct q_groups {
private:
    narrow_numbers narrow; // goes after the numbers that it tells

public:
    std::vector<ref> keys; // a column for each group phrase
    row_groups numbers;    // `group` may be worked out as it is read

    failure open(const q_phrases& by, q_scope& scope, bool only_count = false); // how many rows each group has
    tal_err_t open(const std::vector<tal_t*>& key_columns, int64_t rows);       // in any order, without their keys
    int64_t count() const { return numbers.count; }
    // Columns by which the rows have these groups, in the same order: the keys, where those are read anyway, else the numbers.
    std::vector<tal_t*> by() const;

    row_set rows(int64_t group);
    // The phrase with names in the place of its parts that `q_by_order` knows: they stand for what it found in each group.
    // Null where there are none.
    ref with_found(tal_t* phrase, q_scope& scope);

private:
    friend class q_scope;
    ref column(int64_t name, int64_t group);
    ref replaced(tal_t* phrase, q_scope& scope);
    tal_t* found_in(int64_t name, int64_t group) const; // null for any other name
    std::vector<std::pair<int64_t, ref>> found;         // by name: a list with an item for each group
    q_scope* scope = nullptr;
    ref row_numbers;
    named_columns columns; // with the rows of each group together
};

// The values of phrases, one item for each group: aggregates that the engine knows in one pass over the
// rows, the rest group by group.
failure q_by_columns(const q_phrases& phrases, const q_phrases& by, q_scope& scope, std::vector<ref>* keys,
                     std::vector<ref>* values);

// Phrases that consist of aggregates, all in one pass over the rows in force and without their columns. Null for what the
// evaluator does as well or has to do.
failure q_totals(const q_phrases& phrases, q_scope& scope, std::vector<ref>* values);

// An aggregate that the engine knows, as one item for each row in force: its group's value. Nothing for others. What is made
// of several, as `w-avg w`, may be worked out `later`, when it is read.
std::optional<ref> q_by_aggregate(tal_t* phrase, q_scope& scope, const q_groups& groups,
                                  computed_column* later = nullptr);

// A column for a result: a window into a far longer one would keep all of that in memory.
ref q_own_column(ref column);
// names!columns as a table; 'dup and 'length.
ref q_named_table(tal_t* names, std::vector<ref> columns);
bool q_names_collide(tal_t* names);
