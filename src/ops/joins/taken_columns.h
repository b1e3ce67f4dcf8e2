// Columns of a join that are written as soon as their rows are found: a list of those rows would need as much memory as a
// column.
#pragma once

#include <atomic>
#include <span>
#include <vector>

#include "mem/error.h"
#include "ops/rows/item_source.h"

class taken_columns {
public:
    // What stands where a left row has no partner.
    enum class missing : uint8_t { null, zero, own };

    // A column of the answer, and the one that it is taken from. False where that one's items are lists, or lie in a file or
    // in pieces. `own` is a column of the left table, whose rows are all there in their order.
    bool add(int64_t name, tal_t* column, bool of_right, missing = missing::null, tal_t* own = nullptr);
    failure open(int64_t n); // rows of the answer
    // The rows of both tables that stand together from this place on; -1 for none on the right. On any thread.
    void take(int64_t place, std::span<const int64_t> left, std::span<const int64_t> right);
    ref column(int64_t name); // the caller's from now on; null where there is none
    ref behind(ref table);    // the table with these columns behind its own, but for those that are gone

    // Whether so few right rows stand beside so many left ones that this is the quicker way, too.
    static bool suits(int64_t left_rows, int64_t right_rows) {
        constexpr int64_t many = 1 << 20;
        return left_rows >= many && right_rows <= left_rows / 16;
    }

private:
    struct taken {
        int64_t name;
        bool of_right;
        missing otherwise;
        item_source from;
        ref column, own;
    };
    ref finished(taken& t) const;
    std::vector<taken> all;
    std::atomic<bool> absent = false;
};

// For each probe the value beside the first key that equals it. Null where that needs the numbers of the keys.
ref values_beside(tal_t* keys, tal_t* values, tal_t* probes);
