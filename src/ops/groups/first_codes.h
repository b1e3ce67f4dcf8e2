// The codes of rows in the order in which they first occur, gathered on the way of somebody who goes over the rows for
// another purpose. Those that are new in a stretch of the rows are listed by whoever reads it; in the end those go that a
// stretch before it has.
#pragma once

#include <vector>

#include "ops/groups/grouping.h"

class first_codes {
public:
    // `room` has a place for each row, and stretches are as long as told.
    bool open(uint32_t* room, int64_t rows, int64_t length, int64_t range); // false without memory
    void begin(int64_t stretch);
    void add(int64_t stretch, const uint32_t* code, int64_t n); // of its next rows
    tal_err_t list(found_groups* out);                          // codes are places of states, too

private:
    struct stretch {
        uint64_t* met; // a bit for each code
        uint32_t* codes;
        int64_t count = 0;
    };
    int64_t words = 0; // of `met`
    buffer<uint64_t> marks;
    std::vector<stretch> stretches;
};
