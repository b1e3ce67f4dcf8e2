// The codes of rows in the order in which they first occur, gathered on the way of somebody who goes over the rows for
// another purpose.
#pragma once

#include <functional>
#include <span>

#include "ops/groups/grouping.h"

// Those that are new in a stretch of the rows.
struct code_list {
    uint64_t* met;   // a bit for each code
    uint32_t* codes; // with room for all rows of the stretch
    int64_t count = 0;

    void add(const uint32_t* code, int64_t n); // of its next rows
};

class first_codes {
public:
    bool open(int64_t range); // codes are below it; false without memory
    // The next rows. read(first, last, list) goes over those of chunk `first` to before `last`, and adds their codes to the
    // list. `room` has a place for each row.
    tal_err_t add(int64_t chunks, int64_t rows_of_chunk, uint32_t* room,
                  const std::function<void(int64_t first, int64_t last, code_list* list)>& read);
    tal_err_t finish(found_groups* out); // codes are places of states, too
    std::span<const uint32_t> found() const { return {codes.get(), size_t(count)}; }

private:
    bool keep_first(std::span<code_list> lists);

    int64_t words = 0;
    buffer<uint64_t> known, met; // a bit for each code: that there is, and in each list
    buffer<uint32_t> codes;
    int64_t count = 0;
};
