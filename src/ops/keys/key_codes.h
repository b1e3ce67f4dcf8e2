// Up to 16 key columns as one number a row. Each column counts from its smallest value, with 0 for the
// null, and is a digit of the number: few groups give small codes, which index arrays instead of being
// hashed. Equal keys have equal codes and unequal ones unequal codes.
//
// Keys that need more than 64 bits have hashes for codes. Then unequal keys may meet in one code, though hardly ever:
// who groups by them has to see whether that happened, and begins again with other hashes.
#pragma once

#include "ops/keys/key_column.h"
#include "ops/rows/row_set.h"

// Positions of an enumeration and symbol ids are whole numbers here.
template <class F>
auto with_key_items(const tal_t* v, F&& f) {
    if (v->type == TAL_ENUM) return f(type_tag<type_row<TAL_I64>>{});
    return with_items(v, std::forward<F>(f));
}

// A number that grows with the value; not asked for nulls, which may have 0.
template <class T>
inline uint64_t key_word(typename T::item x) {
    constexpr uint64_t top_bit = uint64_t{1} << 63;
    if constexpr (T::is_float) {
        const uint64_t bits = std::bit_cast<uint64_t>(double(x) + 0.0); // 0 and -0 are one key
        return bits & top_bit ? ~bits : bits | top_bit;
    } else {
        return uint64_t(int64_t(x)) + top_bit; // one addition together with the base
    }
}
template <class T>
inline typename T::item key_item(uint64_t word) {
    constexpr uint64_t top_bit = uint64_t{1} << 63;
    if constexpr (T::is_float) return typename T::item(std::bit_cast<double>(word & top_bit ? word ^ top_bit : ~word));
    else return typename T::item(word ^ top_bit);
}

class key_codes {
public:
    // Looks at the rows' values; where there are many it looks at some and guesses. TAL_ERR_LIMIT above 16
    // columns, TAL_ERR_TYPE for keys that are no numbers: `group_rows` takes those.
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
    // Whether the codes of rows are soon told whenever they are wanted, and few enough for a table of what belongs to them:
    // the columns are there anyway.
    bool are_at_hand() const;
    bool hashed() const { return salt != 0; }
    void hash_anew();
    uint64_t last_range() const { return digits[count - 1].range; } // of the lowest digit; 0 for 64 bits

    uint64_t range() const { return all; } // codes are below it; 0 when they need 64 bits
    // About so many codes were guessed that no row may have, and `measure` finds out; it doesn't know steps.
    double spare_range() const;
    // Whether a larger code is a later key in q's order.
    bool ordered() const { return in_order; }

    // False when a value is outside the range that was guessed. Codes of 32 bits do for a range up to 2^32.
    template <class Code>
    bool codes(const row_block& block, Code* out) const;

    // The values that column k has in rows with these codes, which are no hashes.
    ref decode(int k, const uint64_t* codes, int64_t n) const;

private:
    // digit = word - base, where the word of a value grows with it; nulls have digit 0. Where some rows say that words lie
    // steps apart, as bars of time do, the steps are counted. Floats that seem to be whole, or prices in cents, have numbers
    // of units for words: those are as close together as longs.
    struct digit {
        tal_t* column; // borrowed
        uint64_t base;
        uint64_t range; // 0: 64 bits
        uint64_t stride;
        uint64_t beyond; // bits that no digit within a guessed range has
        double met;      // at least so large is the range
        bool nulls;
        uint64_t step = 1;
        uint64_t inverse = 1; // of the step's odd factor, modulo 2^64
        double units = 0;     // in 1, where floats are counted in such units
    };
    double least_range() const;
    tal_err_t fit(bool look_at_all);
    tal_err_t fit(digit& d, bool guess, bool may_step) const; // all but the stride
    uint64_t step_from(const digit& d, uint64_t low) const;
    double units_of(const digit& d) const;
    template <class F>
    void each_sample(const digit& d, F&& f) const;

    void hash(const row_block& block, uint64_t* out) const;

    digit digits[key_limit];
    int count = 0;
    const row_set* set = nullptr;
    uint64_t all = 1;
    bool in_order = true;
    uint64_t salt = 0;      // of hashes
    uint64_t hash_bits = 0; // those that are used
};

inline uint64_t first_hash_bits = ~uint64_t{0}; // fewer of them in tests, where hashes are to meet
