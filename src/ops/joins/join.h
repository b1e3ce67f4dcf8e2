// Joins as row numbers: which rows of a right table belong to each row of a left one. Whoever joins
// gathers the columns with them, each once.
//
// The answers are long vectors in the order of the left rows, and within one left row in the order of the
// right rows, whatever the number of threads and the sizes. No right row is a negative number.
#pragma once

#include <functional>
#include <span>

#include "mem/error.h"
#include "ops/rows/row_set.h"

// The columns that must agree, pair by pair, by the equality of equal.h: at most 16.
struct join_keys {
    tal_t* const* left;
    tal_t* const* right;
    int count;
    int64_t left_rows, right_rows;
};

// The first right row with the keys of each left row.
ref join_first(const join_keys& keys);

// Every pair of rows that agree. Where each left row has one partner, there is no list of left rows.
struct row_pairs {
    ref left, right;
};
failure join_pairs(const join_keys& keys, row_pairs* out);
// For those who need no lists of many pairs: they hear how many there are, and then of some at a time, on all threads, with
// the place of the first one.
struct pair_reader {
    std::function<failure(int64_t count)> open;
    std::function<void(int64_t place, std::span<const int64_t> left, std::span<const int64_t> right)> read;
};
// Without the lists where the reader was given all pairs.
failure join_pairs(const join_keys& keys, const pair_reader& reader, row_pairs* out);
// Whether there is memory for so many bytes of each pair, as far as a few rows all over the left side can tell.
bool has_room_for_pairs(const join_keys& keys, int64_t width);
// The same with the left rows that have none, each in its place, and in the end the right rows that have none, if they
// are asked for: -1 stands for the other side.
failure join_outer(const join_keys& keys, bool right_rows_too, row_pairs* out);
// Keeps the left rows that have a partner: `right` is the answer of `join_first` or `join_asof`.
failure join_met(row_pairs* rows);
row_set join_met(ref* right); // the same, with a bit for each left row in place of a list

// Times may be any numbers, dates or times; columns of different types are compared by what they mean.
// "type" when they have nothing in common.

// Among the right rows with the keys of each left row the last one whose time is not later; of equal times
// the last row. Null keys and times have none. Without keys every right row is looked at.
ref join_asof(const join_keys& keys, tal_t* left_time, tal_t* right_time);

// For each left row the right rows with its keys whose times lie between `from` and `to`, both included. With
// `prevailing` also the one that was in force at `from`, in place of other rows of that time.
struct row_windows {
    ref rows;        // the right rows key by key, in the order of their times; absent where they lie so
    ref first, last; // by left row: its window is the places first ... last - 1 in there
};
failure join_windows(const join_keys& keys, tal_t* right_time, tal_t* from, tal_t* to, bool prevailing,
                     row_windows* out);
