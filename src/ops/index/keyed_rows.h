// A hash table for the rows of several key columns together, as keyed tables have them, or of a single one whose items
// have no other index: texts, GUIDs and lists. One value hangs on all of the columns in the place of an index: a column
// that is written loses it, and then it counts for none.
#pragma once

#include <optional>

#include "vec/vec.h"

// The first equal row of the keys for each row of the probes, or -1. False when there is no such table, or the
// columns do not match in their types. Keys that are searched for few rows again and again get one.
bool keyed_rows_find(tal_t* const* keys, tal_t* const* probes, int columns, int64_t probe_rows, int64_t* rows);

// Around an append to all of the columns: takes the table from them, and enters the rows that are new.
ref keyed_rows_take(tal_t* const* keys, int columns); // null when they have none
void keyed_rows_give(tal_t* const* keys, int columns, ref table);

// The table of a single column takes the items that are appended. False for others, and without memory.
bool keyed_rows_extend(ref& table, tal_t* column);
// As keyed_rows_find for a column of texts, GUIDs or lists; absent where it does not do.
bool keyed_rows_may_serve(const tal_t* column, int64_t items); // known without making them a column
std::optional<ref> keyed_rows_find_items(tal_t* column, tal_t* items);
// One text or other vector among its like, in the table that is there already: -1 when it is none of them, -2 without a
// table.
int64_t keyed_rows_find_one(tal_t* column, const tal_t* wanted);
// Puts such a one behind them, and into the table. False for a column that others hold, or that has no room.
bool keyed_rows_add(ref& column, tal_t* item);
