// What joins are made of: the keys of both sides as numbers, times of any type in one order, and the right
// rows laid out key by key. For join.cpp and asof.cpp alone.
#pragma once

#include <vector>

#include "ops/joins/join.h"
#include "ops/keys/row_groups.h"
#include "ops/order/sort.h"

inline constexpr int64_t join_block = 1024; // rows that are worked on at a time
inline constexpr uint32_t no_key = UINT32_MAX;

// Numbers the keys that one side has, in the order in which they first occur there: the left side with `from_left`,
// which is sooner done where it is short, but only numbers from the right keep its order. Right rows with a key that
// the left side lacks have the number `count`, left rows without a partner `no_key`.
// Where no two right rows agree, `partners` gets the right row of each left one, as `join_first` has it, in place of the
// left side's numbers.
tal_err_t number_keys(const join_keys& keys, bool from_left, row_groups* left, row_groups* right,
                      ref* partners = nullptr);

// Columns of times as words in one order; a null is 0. TAL_ERR_TYPE when they have nothing in common.
tal_err_t open_times(tal_t* const* columns, int n, sort_key* times);
// How often a time is earlier than the one before it.
tal_err_t count_falls(const sort_key& times, int64_t n, int64_t* falls);

// Few left rows may meet few right ones: those with one of the left values in a key. They are joined like a table of their
// own.
struct met_rows {
    ref rows; // ascending
    join_keys keys;
    ref time;

    // False where they are not few, or finding them takes too long.
    bool open(const join_keys& all, tal_t* right_time);
    // Row numbers of that table as those of the whole one.
    ref in_whole(ref found) const;

private:
    std::vector<ref> columns;
    std::vector<tal_t*> right;
};

// The right rows key by key, and in the order of their times where the keys agree; without times in their own.
struct key_runs {
    buffer<int64_t> start;  // by key, one more than there are
    ref rows;               // by place; none where the table lies so already
    buffer<uint64_t> times; // by place

    // With `in_order` the times never fall, and the rows need only be dealt to their keys.
    tal_err_t open(const row_groups& right, int64_t n, sort_key* time = nullptr, bool in_order = true);

    // For up to `join_block` keys and times the last place that is not later, or -1. `found` is what a thread remembers:
    // where it was for each key. Rows in the order of time find theirs close behind.
    void search(const uint32_t* key, const uint64_t* time, int64_t n, int64_t* place,
                std::vector<int64_t>& found) const;

private:
    int64_t count = 0; // of keys
    tal_err_t lies_so(const row_groups& right, int64_t n, const sort_key* time, bool* yes);
};
