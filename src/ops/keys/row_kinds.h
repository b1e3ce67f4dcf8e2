// Rows that agree in some columns, where they are of few kinds: what follows from those columns alone is worked out once for
// each kind.
#pragma once

#include <memory>
#include <optional>

#include "ops/keys/key_codes.h"

class row_kinds {
public:
    // False where the columns, of one length, have no whole numbers or symbols that lie close together, where the kinds are
    // more than `most`, and without memory. The columns have to live as long as this.
    bool find(tal_t* const* columns, int n, int64_t most);

    int64_t count() const { return found; }
    const int64_t* examples() const { return example.get(); } // by kind: a row of it
    // The kind of each row: ints that take no memory, but are worked out for whoever reads a block of them.
    tal_t* of_rows() const { return numbers; }

private:
    struct numbering { // of the codes that some row has
        const uint64_t* seen;
        const uint32_t* kinds_before;
        uint32_t operator()(uint32_t code) const {
            const uint64_t lower = (uint64_t{1} << (code & 63)) - 1;
            return kinds_before[code >> 6] + uint32_t(std::popcount(seen[code >> 6] & lower));
        }
    };
    bool open(tal_t* const* columns, int n, int64_t most); // as far as a look at some rows tells
    bool mark(tal_t* const* columns, int n, int64_t most); // then all rows
    bool open_keys(tal_t* const* columns, int n, int64_t most);
    bool are_too_many(int64_t most) const;

    row_set rows;
    key_codes keys;
    bool guesses = true;                // where the values lie, by some of them, until one lies elsewhere
    std::unique_ptr<row_kinds[]> alone; // of the columns one by one, where their values lie far apart
    buffer<uint64_t> seen;              // a bit for each code
    buffer<uint32_t> kinds_before;      // by word of them
    buffer<int64_t> example;
    int64_t found = 0;
    std::optional<column_in_pieces> column;
    tal_t* numbers = nullptr;
};
