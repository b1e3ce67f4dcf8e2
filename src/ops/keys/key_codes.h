// Up to 16 key columns as one number a row. Each column counts from its smallest value, with 0 for the
// null, and is a digit of the number: few groups give small codes, which index arrays instead of being
// hashed. Equal keys have equal codes and unequal ones unequal codes.
#pragma once

#include "ops/keys/key_column.h"
#include "ops/rows/row_set.h"

class key_codes {
public:
    // Looks at the rows' values; where there are many it looks at some and guesses. TAL_ERR_LIMIT above 16
    // columns, TAL_ERR_TYPE for keys that do not fit into a number: `group_rows` takes those.
    tal_err_t open(tal_t* const* columns, int n, const row_set& rows);
    // The same keys and one more column, which becomes the lowest digit.
    tal_err_t open(const key_codes& keys, tal_t* column);
    // After `codes` has met a value outside the guess: looks at all.
    tal_err_t measure() { return fit(true); }

    template <class F>
    void each_column(F&& f) const {
        for (int k = 0; k < count; ++k) f(digits[k].column);
    }
    bool none() const { return count == 0; }
    uint64_t last_range() const { return digits[count - 1].range; } // of the lowest digit; 0 for 64 bits

    uint64_t range() const { return all; } // codes are below it; 0 when they need 64 bits
    // Whether a larger code is a later key in q's order.
    bool ordered() const { return in_order; }

    // False when a value is outside the range that was guessed. Codes of 32 bits do for a range up to 2^32.
    template <class Code>
    bool codes(const row_block& block, Code* out) const;

    // The values that column k has in rows with these codes.
    ref decode(int k, const uint64_t* codes, int64_t n) const;

private:
    // digit = word - base, where the word of a value grows with it; nulls have digit 0
    struct digit {
        tal_t* column; // borrowed
        uint64_t base;
        uint64_t range; // 0: 64 bits
        uint64_t stride;
        uint64_t beyond; // bits that no digit within a guessed range has
        bool nulls;
    };
    tal_err_t fit(bool look_at_all);
    tal_err_t fit(digit& d, bool guess) const; // all but the stride

    digit digits[key_limit];
    int count = 0;
    const row_set* set = nullptr;
    uint64_t all = 1;
    bool in_order = true;
};
