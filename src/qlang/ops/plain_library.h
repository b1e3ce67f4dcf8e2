// Words that are written in q, for plain atoms and vectors: the same answer without running their text. Nothing where the
// text has to run.
#pragma once

#include "mem/ref.h"

ref plain_any(tal_t* x);
ref plain_all(tal_t* x);
ref plain_asc(tal_t* x);
ref plain_desc(tal_t* x);
ref plain_differ(tal_t* x);
ref plain_med(tal_t* x);
ref plain_rand(tal_t* x);
ref plain_rank(tal_t* x);
ref plain_sublist(tal_t* x, tal_t* y);
ref plain_wsum(tal_t* x, tal_t* y);
ref plain_xrank(tal_t* x, tal_t* y);

// Of few rows.
ref plain_xasc(tal_t* names, tal_t* table);
ref plain_xdesc(tal_t* names, tal_t* table);
