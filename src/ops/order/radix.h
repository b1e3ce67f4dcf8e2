// Sorts 64-bit words on all threads: the words are dealt into buckets by their highest bits until
// a bucket is small enough to be sorted by insertion.
#pragma once

#include <cstdint>

// Sorts n words by their bits from `low` up to, not including, `high`; above that they agree. Below
// `low` the words must be in ascending order where the rest is equal, as row numbers are. The result
// is in `words`; `other`, as long, is overwritten. False when it was interrupted.
bool radix_sort(uint64_t* words, uint64_t* other, int64_t n, int low, int high);

// The same on the calling thread alone.
void radix_sort_here(uint64_t* words, uint64_t* other, int64_t n, int low, int high);
