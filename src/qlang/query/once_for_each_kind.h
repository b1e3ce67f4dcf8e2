// Phrases about few different values.
#pragma once

#include "qlang/query/scope.h"

// The value of a phrase such as `$3#'string s: where what it reads of a row are symbols or numbers of which there are few, it
// is worked out once for each of them, and every row takes its answer from there. Nothing for other phrases.
std::optional<ref> q_once_for_each_kind(tal_t* phrase, q_scope& scope);
// The same, not yet taken to the rows: a value for each kind, and the kind of each row.
struct q_kinds {
    ref values, of_row;
};
std::optional<q_kinds> q_values_of_kinds(tal_t* phrase, q_scope& scope);

// Whether a phrase such as `"J"$last each"-"vs/:text` has an item for each row, which follows from that row alone.
bool q_follows_from_row(tal_t* phrase, q_scope& scope);
