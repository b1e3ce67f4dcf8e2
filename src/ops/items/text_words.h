// Words of text: for one text or symbol, or for a column of them. What they make of a column of symbols are symbols
// again, and each distinct one is changed once.
#pragma once

#include "mem/error.h"

ref upper_fn(tal_t* x); // letters of ASCII; all other bytes stay as they are
ref lower_fn(tal_t* x);
// Of a string vector: to[c] in the place of each byte c. Written over it if it is `spent` (ops/rows/texts.h).
ref letters_changed(tal_t* strings, const char* to, const tal_t* spent = nullptr);
ref trim_fn(tal_t* x); // without the blanks at both ends
ref strlen_fn(tal_t* x);

ref like_fn(tal_t* x, tal_t* pattern);  // a glob of the engine's dialect
ref ilike_fn(tal_t* x, tal_t* pattern); // letters of ASCII match in both cases

// (text start length): so many bytes from the byte `start` on, which counts from 1. All that follow where the length is
// negative. Both may be columns.
ref substr_fn(tal_t** args, int64_t n);
// (text pattern new): wherever the pattern stands, byte for byte, from the left.
ref replace_text_fn(tal_t** args, int64_t n);
// Texts, symbols and columns of them joined row by row. A null makes the row empty, other values add nothing.
ref join_texts_fn(tal_t** args, int64_t n);
