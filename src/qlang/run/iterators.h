// The iterators: each, over, scan, each-prior, each-right, each-left.
#pragma once

#include <optional>

#include "interpreter/machine.h"
#include "qlang/run/evaluation.h"

// `spent` is one of the arguments if what is made of it may be written over it (ops/rows/texts.h).
ref q_iterate(q_iter_id iter, tal_t* f, const q_op_row* row, tal_t** args, int64_t n, tal_t* spent = nullptr);
// `f/` and `f\` of what needs no atoms. Those that are made stay in their places.
val q_over(tal_t* f, const q_op_row* row, val* args, int64_t n, bool scan);
// The same where args[text_at] is a string vector and the others stand whole beside each text. Nothing when there is no
// quicker way than one after the other.
std::optional<ref> q_each_text(tal_t* f, const q_op_row* row, tal_t* const* args, int64_t n, int64_t text_at,
                               tal_t* spent = nullptr);
std::optional<ref> q_total_of_each(const tal_t* f, const tal_t* lists); // `first each`, `sum each` and their kin
ref q_match_texts(const tal_t* x,
                  const tal_t* y); // each text of a string vector with that of another, or with one value
ref q_each(tal_t* f, const q_op_row* row, tal_t** args, int64_t n, tal_t* spent = nullptr);
