// Search: `x?y`, `in`, `within`, and the binary searches `bin` and `binr`.
#pragma once

#include <span>
#include <vector>

#include "qlang/values/type_letters.h"

// The positions of y in a list, of rows in a table; the keys of a dictionary whose values are y. A
// miss is the count of x, for a dictionary the null of its keys.
ref q_search_find(tal_t* x, tal_t* y);

// Where each item of a list stands among the items of another, as it is. In a list of texts and other things a letter is
// also found as the text of that letter.
ref q_find_items(tal_t* x, tal_t* wanted);

// The same for rows, column by column: longs, null where there is none.
ref q_find_rows(const std::vector<tal_t*>& keys, const std::vector<tal_t*>& columns, int64_t rows);
// Its second half: rows that were not found are looked for again, a letter as the text of that letter.
ref q_find_letters(ref found, std::span<tal_t* const> keys, std::span<tal_t* const> columns);
bool q_has_letters(std::span<tal_t* const> keys, std::span<tal_t* const> columns); // that it would look for

// Whether a list is looked for as one item of another, and not item by item.
bool q_search_is_one(tal_t* x, tal_t* y);

ref q_roll(tal_t* x, tal_t* y); // `x?y`, whatever x is

// Whether a typed vector may be searched for values of the probe's type.
bool q_search_admits(const tal_t* x, const tal_t* probe);

ref q_in(tal_t* x, tal_t* y);             // `in`
inline constexpr int64_t q_few_texts = 8; // among which texts are looked for without a table of them
ref q_packed(tal_t* list);                // a list of texts as a string vector; null for others
ref q_within(tal_t* x, tal_t* y);         // `within`
