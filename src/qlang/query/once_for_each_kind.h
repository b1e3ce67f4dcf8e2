// Phrases about few different values.
#pragma once

#include <deque>

#include "ops/expression/computed_column.h"
#include "ops/keys/row_kinds.h"
#include "ops/keys/short_texts.h"
#include "qlang/query/scope.h"

// The values of a phrase such as `$3#'string s`: where what it reads of a row are symbols or numbers of which there are few,
// it is worked out once for each of them, and every row takes its answer from there.
class q_kinds {
public:
    // For the rows in force. False for other phrases. With `texts`, rows may be told apart by short ones as well: that is
    // worth while for answers that are dear.
    bool open(tal_t* phrase, q_scope& scope, bool texts = false);
    // What rows take from there, as a step that lasts as long as this; `refused` where those are no items of a vector.
    int add_to(expression& e) const { return e.at(values, e.column(kinds->of_rows())); }
    ref column() const;

private:
    std::deque<computed_column> computed;
    std::deque<short_texts> texts;
    std::vector<ref> columns; // that tell rows apart
    std::unique_ptr<row_kinds> kinds;
    ref values; // of each kind
};
std::optional<ref> q_once_for_each_kind(tal_t* phrase, q_scope& scope); // their column

// Whether a phrase such as `"J"$last each"-"vs/:text` has an item for each row, which follows from that row alone.
bool q_follows_from_row(tal_t* phrase, q_scope& scope);
