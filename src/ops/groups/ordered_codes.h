// Keys as one number a row that grows with them, in the order in which answers come. Each column has some bits of it, the
// first column the highest ones; symbols and enumerations count by the order of their texts.
#pragma once

#include <vector>

#include "ops/keys/key_codes.h"

class ordered_codes {
public:
    static constexpr int most_bits = 72;

    // Looks at some rows and guesses. TAL_ERR_TYPE where so many bits don't do, or where putting symbols in order would be
    // more work than it saves.
    tal_err_t open(const key_codes& keys, const row_set& rows);
    // After `codes` has met a value outside of the guess: looks at all.
    tal_err_t measure();

    int bits() const { return all; }
    int columns() const { return int(digits.size()); }

    // The lower 64 bits and those above, which are not written where there are none. False when a value is outside of what
    // was guessed.
    bool codes(const row_block& block, uint64_t* low, uint8_t* high) const;

    // The values that column k has in rows with these codes.
    ref decode(int k, const uint64_t* low, const uint8_t* high, int64_t n) const;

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
    int all = 0;
};
