// Sums of floats for many groups at once, exact, at one addition a row.
//
// Items become whole numbers: so many times a unit, and what is left as so many times a far smaller one. Those add up
// without loss in any order. Both sums of a group and the number of its rows lie in 16 bytes that one instruction adds:
//
//     high   units, raised so that none is negative
//     low    small units << bits | rows
//
// Before more than 2^bits rows have come, all of it moves on into the states of a fold, so that nothing overflows.
// Items that do not fit, far larger or smaller than the first ones, are added there right away.
#pragma once

#include <cmath>

#include "ops/rows/buffer.h"
#include "ops/rows/read_ahead.h"
#include "ops/totals/real_total.h"

class packed_sums {
public:
    // Sums and, if asked for, numbers of rows of groups 0 ... groups - 1 move on to there. False without memory.
    bool open(int64_t groups, real_total* totals, int64_t* rows);

    template <class Item>
    void add(const uint32_t* group, const Item* x, int64_t n, const next_rows& next); // nulls as 0
    void move_on();

    using packed = uint64_t __attribute__((vector_size(16)));
    struct format {
        int bits = 0;
        // An item plus `whole` has lost all but its units, the rest plus `small` all but its small units.
        double whole = NAN, small = NAN;
    };

private:
    template <class Item>
    void add_each(const uint32_t* group, const Item* x, int64_t n);

    buffer<packed> sums;
    int64_t groups = 0, waiting = 0; // rows
    format how;
    real_total* totals = nullptr;
    int64_t* rows = nullptr;
};
