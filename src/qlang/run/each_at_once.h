// Functions that `each` gives the items of a long vector or list of strings.
#pragma once

#include <optional>

#include "qlang/run/text_parts.h"

// What f answers for n items at once. Bit i of `mask` says that argument i has one for each call; the others stand beside
// all of them. Nothing where the function has to be called item by item, as for its effects or for an error.
// Texts may be written over a `spent` argument (ops/rows/texts.h).
std::optional<ref> q_each_at_once(tal_t* f, tal_t* const* args, int64_t n, uint64_t mask, tal_t* spent = nullptr);

// `f each x g\:y` and `f each x g/:y`, where `inner` is g\: or g/:, for many texts on the side that is taken apart; with a
// long in the place of f, that item of each. Nothing for others.
std::optional<ref> q_each_of_each(tal_t* f, tal_t* inner, tal_t* x, tal_t* y);

// What these ask of each text, or `f each texts` where there is no `inner`: a function of the texts alone, for any thread.
// Nothing for others.
std::optional<text_question> q_question_of_each(tal_t* f, tal_t* inner, tal_t* beside);

// `f each flip columns` for many rows, where f is made of such words, `raze`, or a projection such as `(","sv)`.
std::optional<ref> q_each_of_flipped(tal_t* f, const tal_t* columns, tal_t* spent = nullptr);

// What a word makes of texts that end with the call, written over those that are `spent`. Nothing for other words.
std::optional<ref> q_over_texts(tal_t* f, tal_t* const* args, int64_t n, tal_t* spent);

// `"0"^texts`: what a verb makes of letters, in long lists of strings beside one; without a y what `upper` and its kin do.
// Nothing where that is no letter.
std::optional<ref> q_letter_by_letter(tal_t* f, tal_t* x, tal_t* y, tal_t* spent = nullptr);
