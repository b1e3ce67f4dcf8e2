// Phrases that are made of aggregates, such as `sum v` and `(max x)-min x`, as the engine sees them.
#pragma once

#include <algorithm>
#include <deque>

#include "ops/groups/aggregate.h"
#include "ops/groups/by_values.h"
#include "ops/groups/ordered_items.h"
#include "ops/keys/short_texts.h"
#include "qlang/query/once_for_each_kind.h"
#include "qlang/query/scope.h"

struct q_group_rule;
struct q_op_row;

// The word that a phrase begins with, as a function or by its name; null for none.
const q_op_row* q_word_of(const tal_t* phrase, const q_source& source);

// A phrase that is an aggregate: how the engine finds its values, and the trees of what is aggregated.
struct q_known_total {
    const q_group_rule* rule = nullptr; // null for other phrases
    std::span<tal_t* const> args;
    explicit operator bool() const { return rule != nullptr; }
};
q_known_total q_total_of(const tal_t* phrase, const q_source& source);

bool q_is_column(const tal_t* phrase, const q_source& source);

// The trees of the columns in flip(a;b) and ([]a;b), where each item depends on its row alone; none for others.
std::span<tal_t* const> q_columns_side_by_side(const tal_t* tree, const q_source& source);

// `(f;items)fby by` in a phrase; none for others.
struct q_fby_call {
    tal_t *f = nullptr, *items = nullptr, *by = nullptr;
    q_fby_call() = default;
    q_fby_call(const tal_t* phrase, const q_source& source);
    explicit operator bool() const { return f != nullptr; }
};
// The rows that a condition such as `3>(rank;v)fby s` can find, ascending: among those alone it finds the same. Null for
// others.
ref q_rows_below_rank(const tal_t* condition, q_scope& scope);
// A call of a word that works item by item.
bool q_is_itemwise_call(const tal_t* x);
// Whether the phrase gives one item for each row, which depends on that row alone: columns and constants
// combined by words that work item by item.
bool q_is_itemwise(const tal_t* x, const q_source& source, bool* reads);
bool q_is_count_each(const tal_t* x); // `count each` of something
// Whether it is one, or made of several, such as `(max x)-min x`.
bool q_is_made_of_totals(tal_t* phrase, const q_source& source);
// Whether it is the number of rows.
bool q_counts_rows(const tal_t* phrase, const q_source& source);

// The value in each row in force of a phrase with words like `prev` and `deltas`, which look at the rows of a group beside
// it. Nothing for others.
std::optional<ref> q_by_neighbours(tal_t* phrase, q_scope& scope, const q_groups& groups);

// The values, one for each group, of a phrase that wants only some of an order, such as `2#desc v`, `last asc s`,
// `(asc v)10` and `time v?max v`. Nothing for others.
std::optional<ref> q_by_order(const tal_t* phrase, q_scope& scope, q_groups& groups);
std::optional<ref> q_by_order(const tal_t* phrase, q_scope& scope); // the same for all rows in force

// The same for rows near the ends of each group, as in `3#v`, `last -1_v` and `v 5`.
std::optional<ref> q_by_place(const tal_t* phrase, q_scope& scope, const q_groups& groups);

// The same for words that look at nothing but the items of a column, as `distinct v` and `avg 1_-1_asc v`.
std::optional<ref> q_by_words(const tal_t* phrase, q_scope& scope, const q_groups& groups);

// `2#desc v` and `3 sublist asc v`: the items that are sorted, and which are wanted. Nothing for other phrases.
struct q_sorted_items {
    tal_t* items;
    extremes wanted;
};
std::optional<q_sorted_items> q_first_sorted(const tal_t* phrase, q_scope& scope);

// `time v?max v` and `time first idesc v`: what stands beside the greatest item, or the least. Nothing for other phrases.
struct q_beside_extreme {
    int64_t from, order; // columns
    bool greatest;
    bool nulls_too; // have a place in the order, as the least; else nothing stands beside them
    bool is_known_for(const tal_t* order_column, const tal_t* from_column) const;
};
std::optional<q_beside_extreme> q_extreme_beside(const tal_t* phrase, const q_source& source);

// Where aggregates read their items.
enum class reading : uint8_t {
    table,  // from the source's columns where they lie, at the rows in force; what is computed of them, on the way
    packed, // from columns that hold the rows in force alone
};

// Those of a query's phrases that the engine computes for all groups in one pass over the rows.
class engine_phrases {
public:
    bool of_new_groups = false; // whose rows nobody has numbered yet: then the largest two are better found on the way
    bool of_all_rows = false;   // which are one group: words for whole vectors are quick with those that where finds
    const q_groups* groups = nullptr; // once they are known, aggregates of `deltas v` and the like can be had
    computed_column* later = nullptr; // has the items that are spread over the rows, if those need not be laid out
    // `rows`: the results will be spread over the rows.
    failure open(const q_phrases& phrases, q_scope& rows_in_force, reading way, bool rows = false);

    bool has_all() const {
        return std::ranges::all_of(taken, [](const ref& phrase) { return bool(phrase); });
    }
    bool has(size_t phrase) const { return bool(taken[phrase]); }
    bool has_any() const { return !aggregates.empty(); }
    bool add_up() const { return std::ranges::all_of(aggregates, adds_up); }

    // Puts their values, one for each group, where the phrases stand; with `group`, each row's number, one for
    // each row. Nothing is put when the engine does not know such keys.
    failure run(tal_t* const* by, int by_count, const row_set& rows, std::vector<ref>* keys, std::vector<ref>* values,
                tal_t* group = nullptr, row_scan* scan = nullptr) const;
    // The same for groups that are known.
    failure run(q_groups& groups, std::vector<ref>* values) const;

private:
    failure put(ref* next, std::vector<ref>* values, tal_t* group) const;
    bool add(tal_t* part, bool alone, failure* problem);
    ref other_items(tal_t* tree, bool may_be_later);
    bool adds_rows(tal_t* tree);
    bool add_largest(const tal_t* phrase);
    bool add_beside(const tal_t* phrase);
    bool add_in_place(const q_known_total& known, bool alone);
    bool add_steps(const q_known_total& known);
    int step_of_kinds(tal_t* tree);
    ref items_of_step(int step) const;
    bool push(agg op, ref column, ref other = {}, int step = expression::refused);

    q_scope* scope = nullptr;
    reading from = reading::packed;
    expression own, *program = &own;
    // First those that the others read.
    std::deque<q_kinds> kinds;     // that its steps read
    std::deque<short_texts> texts; // that are told apart as numbers
    std::deque<computed_column> computed;
    std::deque<narrow_numbers> numbered; // rows of several columns
    std::vector<ref> taken;              // by phrase, null for those that the engine does not know
    std::vector<aggregate> aggregates;
    std::vector<ref> columns;
    known_distances distances;
};
