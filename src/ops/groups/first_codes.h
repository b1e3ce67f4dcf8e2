// The codes of rows in the order in which they first occur, gathered on the way of somebody who goes over the rows for
// another purpose.
#pragma once

#include <functional>

#include "ops/groups/grouping.h"

// Those that are new in a stretch of the rows.
struct code_list {
    uint64_t* met;   // a bit for each code
    uint32_t* codes; // with room for all rows of the stretch
    int64_t count = 0;

    void add(const uint32_t* code, int64_t n); // of its next rows
};

// read(first, last, list) goes over the rows of chunk `first` to before `last`, and adds their codes to the list. `room`
// has a place for each row. Codes are places of states, too.
tal_err_t list_first_codes(int64_t chunks, int64_t rows_of_chunk, int64_t range, uint32_t* room,
                           const std::function<void(int64_t first, int64_t last, code_list* list)>& read,
                           found_groups* out);
