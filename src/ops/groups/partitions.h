// Window functions: a value for each row, found among the rows of its partition in the order of some columns.
#pragma once

#include <vector>

#include "vec/vec.h"

enum class window_word : uint8_t {
    row_number,
    rank,       // equal rows share the number of the first of them
    dense_rank, // and the next ones have the next number
    ntile,      // which of so many parts of the partition
    // of those that are no null
    sum,
    avg,
    min,
    max,
    count, // of rows
    // of one other row
    lag,
    lead,
    first,
    last,
    nth,
};

struct window_call {
    window_word word;
    tal_t* column = nullptr; // borrowed; none for those that count rows
    int64_t number = 1;      // of `ntile`, `lag`, `lead` and `nth`; at least 1 is meant
};

struct window_frame {
    std::vector<tal_t*> by, order; // borrowed. Without `by` all rows are one partition
    std::vector<bool> descends;    // for each of `order`; ascending where there is none
    bool running = false;          // totals, and `last`, look no further than their own row
};

// One column for each call, in the order of the table's rows. Null keys are equal; in the order nulls come last where it
// ascends and first where it descends. Equal rows keep their order. Whole numbers give longs, floats doubles; times, and
// what one row gives, keep their types.
failure window_values(const window_frame& frame, const std::vector<window_call>& calls, int64_t rows,
                      std::vector<ref>* out);
