// The rows of a column by number, for every type of column. A row number that the column does not
// have, -1 above all, gives the null of its type.
#pragma once

#include "mem/ref.h"

// For a list, `missing` is what an absent row gives; without it an empty vector, or the null, of the
// kind that the list's first item has.
ref gather(tal_t* column, const int64_t* rows, int64_t n, tal_t* missing = nullptr);
ref gather(tal_t* column, const uint32_t* rows, int64_t n, tal_t* missing = nullptr); // -1 is UINT32_MAX

// Items of a list, most of which are taken several times, at places that an int column says; those may be worked out as they
// are read (ops/rows/pieces.h), and the list has all of them.
ref gather_often(tal_t* list, const tal_t* places);

// What a list gives for a row that it does not have.
ref missing_item(const tal_t* list);
