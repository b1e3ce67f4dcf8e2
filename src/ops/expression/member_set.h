// A set of whole numbers, times or symbols, asked for every item of a column: each value compared where there are a
// few, a bit for each number of their range, or a hash table. Short texts are numbers, too.
#pragma once

#include <memory>

#include "ops/keys/short_texts.h"
#include "ops/keys/word_set.h"
#include "vec/vec.h"

// Whole numbers in the width of the column that is asked for them, without those that it cannot hold; all else as it is.
ref values_for_column(int8_t type, tal_t* values);

class member_set {
public:
    static bool admits(int8_t type); // of the values and of the column
    // TAL_ERR_TYPE for other values, and where some text is too long.
    tal_err_t open(tal_t* values);
    // Whether each of n items, `width` bytes wide, is in the set.
    void test(int8_t type, uint32_t width, const void* items, int64_t n, uint8_t* out) const;

private:
    template <class Item>
    bool fill_table(const Item* x);
    bool in_table(uint64_t word) const;

    static constexpr int64_t few = 8;
    std::unique_ptr<short_texts> texts; // whose numbers are the values
    int64_t count = 0;
    int64_t value[few] = {}; // all of them, when there are a few
    word_set bits;
    uint64_t places = 0;
    buffer<uint64_t> table;
    buffer<uint8_t> used;
};
