// Keys as one number a row that grows with them, in the order in which answers come. Each column has some bits of it, the
// first column the highest ones; symbols and enumerations count by the order of their texts. The number is as wide as it has
// to be:
//
//     | 8 bits, where it needs them | word 0 | word 1 | ... |
#pragma once

#include <algorithm>
#include <vector>

#include "ops/keys/key_codes.h"

class ordered_codes {
public:
    // Looks at some rows and guesses. TAL_ERR_TYPE where putting symbols in order would be more work than it saves.
    tal_err_t open(const key_codes& keys, const row_set& rows);
    // After `codes` has met a value outside of the guess: looks at all.
    tal_err_t measure();

    int words() const { return count; }
    int first_bits() const { return std::min(all, 72); } // of the first word and those above
    int columns() const { return int(digits.size()); }

    // Of each word so many items, one word after the other, and the bits above, which are not written where there are none.
    // False when a value is outside of what was guessed.
    bool codes(const row_block& block, uint64_t* word, int64_t apart, uint8_t* high) const;

    // The values that column k has in rows with these codes.
    ref decode(int k, const uint64_t* word, int64_t apart, const uint8_t* high, int64_t n) const;

private:
    struct digit {
        key_codes code; // of this column alone
        int bits = 0, shift = 0;
        std::vector<uint32_t> place, code_at; // of texts: from a code to its place in their order, and back
    };
    tal_err_t fit();
    tal_err_t find_met(digit* d, buffer<uint8_t>* met) const; // by code
    tal_err_t put_in_order(digit* d) const;

    std::vector<digit> digits;
    const row_set* set = nullptr;
    int all = 0, count = 1;
};
