// Records of a few names, which loops put together again and again.
#pragma once

#include "interpreter/machine.h"

// `a,b`: the entries of the second over those of the first. False for all but plain dictionaries with few symbols as keys,
// which go the general way to the same answer.
bool q_join_records(val_out a, val_out b, val& out);

// `k _ d` and `d _ k` for one entry of a dictionary with few.
bool q_without_entry(val_out x, val_out y, val& out);
