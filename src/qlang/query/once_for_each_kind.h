// Phrases about few different values.
#pragma once

#include "qlang/query/scope.h"

// The value of a phrase such as `$3#'string s: where what it reads of a row are symbols or numbers of which there are few, it
// is worked out once for each of them, and every row takes its answer from there. Nothing for other phrases.
std::optional<ref> q_once_for_each_kind(tal_t* phrase, q_scope& scope);
