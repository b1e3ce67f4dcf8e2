// Exact sums of a column for many groups at once, at one addition a row.
//
// Each item becomes a whole number of 128 bits. Its halves add up apart, without loss and in any order. Together with
// the number of rows they take 16 bytes a group, which one instruction adds:
//
//     high   upper half
//     low    lower half << bits | rows
//
// Before 2^bits rows have come, all of it moves on into the states of a fold, so that nothing overflows. A float is so
// many times a unit, which is chosen by the first items. Those that do not fit, far larger or smaller ones, go into the
// states right away.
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
    // What it takes for the items of one type and the states of one fold.
    struct packing {
        // Rows come by the dozen (`together`). False when an item does not fit; then they have to be taken back.
        bool (*add)(sum* sums, int64_t turn, const uint32_t* group, const void* items, int64_t n, const format& how,
                    const next_rows& next);
        bool (*take_back)(sum* sums, int64_t turn, const uint32_t* group, const void* items, int64_t n,
                          const format& how, const next_rows& next);
        void (*choose_unit)(const void* items, int64_t n, format* how); // none where all items fit
        void (*unpack)(const sum* sums, int64_t groups, const format& how, void* states, int64_t* rows);
    };

    bool open(const packing& by, int64_t groups, int64_t turn); // false without memory
    bool is_open() const { return bool(sums); }
    // How many rows to add at once: few of them once some did not fit.
    int64_t at_once() const { return picky ? 128 : block_rows; }
    bool has_room(int64_t n) const { return waiting + n < int64_t{1} << how.bits; }

    // Answers how many of the rows it took. The others have to go into the states.
    int64_t add(const uint32_t* group, const void* items, int64_t n, const next_rows& next);
    void unpack(void* states, int64_t* rows); // `rows` may be none

private:
    const packing* by = nullptr;
    format how;
    buffer<sum> sums;
    int64_t groups = 0, turn = 0, waiting = 0; // rows
    bool picky = false;
};

enum class fold : uint8_t;
const packed_sums::packing* packing_of(fold what, int8_t type); // none where sums of that kind are not packed
