// Moments of each of a few large groups, whose rows are measured as they come: nothing is laid out in memory.
#pragma once

#include <vector>

#include "ops/keys/row_groups.h"
#include "ops/totals/moments.h"

// Whether so many groups are few and large enough.
bool measures_by_group(int64_t rows, int64_t groups);

// The rows cut into chunks, and how many of each group lie before. The same for all columns.
struct moment_chunks {
    bool open(const row_groups& numbers, int64_t rows); // false when it was interrupted or had no memory
    int64_t before(int64_t chunk, int64_t group) const { return place[chunk * groups + group]; }

    bool is_open = false;
    int64_t size = 0, count = 0, groups = 0;
    buffer<int64_t> place;
    std::vector<int64_t> first_part = {0}; // by group
};

// By the number that each row has of its group; y may be null. Empty when it was interrupted or had no memory. The chunks
// are found when they are not known yet.
std::vector<moments> moments_by_group(const tal_t* x, const tal_t* y, const row_groups& numbers, moment_chunks* chunks);
