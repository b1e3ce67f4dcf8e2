// The items of a vector by their rows, written to a place that is there: for those who may take no memory.
#pragma once

#include <cstring>

#include "mem/ref.h"

class item_source {
public:
    explicit item_source(tal_t* column); // any vector but one in pieces

    void pick(const int64_t* rows, int64_t n, void* to) const; // -1 gives the null of its type, as gather() does
    void give_zeros() { std::memset(null, 0, sizeof null); }   // or from now on zero
    int64_t width() const { return bytes; }
    // Says of a vector of picked items whether there may be nulls among them; `absent`: some rows were missing.
    void note_nulls(tal_t* picked, bool absent) const;

private:
    ref column;
    int64_t bytes;
    alignas(16) char null[16] = {};
};
