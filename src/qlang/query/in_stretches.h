// Phrases that make long columns on their way to their own.
#pragma once

#include "qlang/query/scope.h"

// The value of a phrase such as `text,'string s` for many rows, stretch after stretch: what its inner words make, as `string s`
// here, is there for one stretch at a time only. Nothing for other phrases, and where one fails: all rows together tell why.
std::optional<ref> q_in_stretches(tal_t* phrase, q_scope& scope);
