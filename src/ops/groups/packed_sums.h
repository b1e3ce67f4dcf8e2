// Exact sums of a column for many groups at once, at one addition a row.
//
// Each item becomes a whole number of 128 bits. Its halves add up apart, without loss and in any order. Together with
// the number of rows they take 16 bytes a group, which one instruction adds:
//
//     high   upper half
//     low    lower half << bits | rows
//
// Before 2^bits rows have come, all of it moves on into the states of a fold, so that nothing overflows. A float is so
// many times a unit, which is chosen by the first items. Strays, which are far larger or smaller, go into the states right
// away; where most items are such, another unit is chosen.
#pragma once

#include <cmath>

#include "ops/rows/buffer.h"
#include "ops/rows/read_ahead.h"
#include "ops/rows/row_set.h"

class packed_sums {
public:
    using sum = uint64_t __attribute__((vector_size(16)));
    struct format {
        int bits = 0;
        // For floats: an item plus `unit` has lost all but its upper half, and what it lost plus `small_unit` all but the
        // lower half.
        double unit = NAN, small_unit = NAN; // not chosen yet: nothing fits
    };
    struct strays {
        int64_t n = 0;
        uint32_t group[block_rows];
        alignas(8) char items[block_rows * 8];
        alignas(8) char others[block_rows * 8]; // all items, with zeros in the place of strays
    };
    // What it takes for the items of one type and the states of one fold.
    struct packing {
        // Rows come by the dozen (`together`). False when there are strays; then they have to be taken back.
        bool (*add)(sum* sums, int64_t turn, const uint32_t* group, const void* items, int64_t n, const format& how,
                    const next_rows& next);
        bool (*take_back)(sum* sums, int64_t turn, const uint32_t* group, const void* items, int64_t n,
                          const format& how, const next_rows& next);
        // None where all items fit.
        void (*choose_unit)(const void* items, int64_t n, format* how);
        void (*set_apart)(const uint32_t* group, const void* items, int64_t n, const format& how, strays* out);
        void (*unpack)(const sum* sums, int64_t groups, const format& how, void* states, int64_t* rows);
    };

    bool open(const packing& by, int64_t groups, int64_t turn); // false without memory
    bool is_open() const { return bool(sums); }
    bool has_room(int64_t n) const { return !wants_unit && waiting + n < int64_t{1} << how.bits; }

    // For up to block_rows rows. Answers how many it took: the last ones and the strays have to go into the states.
    int64_t add(const uint32_t* group, const void* items, int64_t n, const next_rows& next, strays* apart);
    void unpack(void* states, int64_t* rows); // `rows` may be none

private:
    const packing* by = nullptr;
    format how;
    buffer<sum> sums;
    int64_t groups = 0, turn = 0, waiting = 0; // rows
    bool has_strays = false, wants_unit = false;
};

enum class fold : uint8_t;
const packed_sums::packing* packing_of(fold what, int8_t type); // none where sums of that kind are not packed
