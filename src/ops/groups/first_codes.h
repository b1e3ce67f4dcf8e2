// The codes of rows in the order in which they first occur, gathered on the way of somebody who goes over the rows for
// another purpose. Those that are new in a stretch of the rows are listed by whoever reads it; in the end those go that a
// stretch before it has.
#pragma once

#include <vector>

#include "ops/groups/grouping.h"

class first_codes {
public:
    first_codes() = default;
    first_codes(int64_t stretches, int64_t range) : range(range), stretches(size_t(stretches)) {}

    bool begin(int64_t stretch, int64_t rows);                  // so many; false without memory
    void add(int64_t stretch, const uint32_t* code, int64_t n); // of its next rows
    tal_err_t list(found_groups* out);                          // codes are places of states, too

private:
    struct stretch {
        buffer<uint64_t> met; // a bit for each code
        buffer<uint32_t> codes;
        int64_t count = 0;
    };
    int64_t range = 0;
    std::vector<stretch> stretches;
};
