// Aggregates that need all values of a group at once: medians and deviations. Each row gets the number of
// its group, and a column is laid out group after group.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "ops/groups/grouping.h"
#include "ops/keys/code_table.h"
#include "ops/keys/row_groups.h"
#include "ops/rows/pieces.h"
#include "ops/rows/read_ahead.h"
#include "ops/totals/moments.h"
#include "runtime/pool.h"

// From the code of a key to the number of its group.
class code_numbers {
public:
    bool open(const key_codes& keys, const found_groups& groups); // false without memory
    void find(const uint64_t* codes, int64_t n, uint32_t* out) const {
        if (!number) return table.find(codes, n, out);
        look_up(codes, n, out);
    }
    template <class Code>
    void look_up(const Code* codes, int64_t n, uint32_t* out) const { // where they are places
        const uint32_t* const of_code = number.get();
        for (int64_t i = 0; i < n; ++i) out[i] = of_code[codes[i]];
    }

private:
    buffer<uint32_t> number; // where the codes are small enough to be places
    code_table table;
};

// Fills in `group`, by row in force, and `start`.
tal_err_t number_rows(const key_codes& keys, found_groups& groups, const row_set& rows, row_groups* out);
// The same for many rows in less memory, where groups are few: `group` is a column that is read in blocks, as long as this is
// there. Keys that somebody has anyway tell their numbers whenever they are read, others leave one or two bytes for each row.
class narrow_numbers {
public:
    static inline int64_t many_rows = 1 << 21; // fewer in tests
    tal_err_t open(const key_codes& keys, found_groups& groups, const row_set& rows, row_groups* out);
    std::span<const ref> keys_read() const { return key_columns; }

private:
    bool read_keys(const key_codes& keys, const found_groups& groups, const row_set& rows);

    uint32_t width = 0; // of the items; 0 where the keys are read
    ref items;
    key_codes keys;
    std::vector<ref> key_columns;
    read_ahead ahead;        // of those
    buffer<uint16_t> number; // by code
    bool follow = false;     // each group's code is the one before and 1
    uint32_t first = 0;
    row_set rows;
    std::optional<column_in_pieces> column;
};
// The same for the groups of some key columns, in ascending order; `values` receives what each column has in them. Without
// `values` they are in any order. With `narrow` the numbers may take less memory.
tal_err_t number_groups(tal_t* const* columns, int n, int64_t rows, std::vector<ref>* values, row_groups* out,
                        narrow_numbers* narrow = nullptr);

// f(g) for each group on the pool: they may be few and large, or small and many.
template <class F>
bool each_group(int64_t groups, F&& f) {
    int64_t step = std::max<int64_t>(1, groups / (64 * tal_pool_threads()));
    return parallel_each((groups + step - 1) / step, [&](uint32_t, int64_t k) {
        for (int64_t g = k * step; g < std::min(groups, (k + 1) * step); ++g) f(g);
    });
}

// The items of a vector with one for each row in force, group after group; within a group they keep their order.
ref arrange(const tal_t* column, const row_groups& numbers);

// The median of each group of an arranged column, whose items it reorders. Nulls are the smallest items, or left out.
ref median_by_group(const tal_t* arranged, const row_groups& numbers, bool nulls_count);
// What a word answers for the values of each group: an atom of one type. Nothing when there is another answer.
std::optional<ref> values_by_group(ref (*word)(tal_t* x), const tal_t* arranged, const row_groups& numbers);
std::optional<ref> values_by_group(ref (*word)(tal_t* x, tal_t* y), const tal_t* left, const tal_t* right,
                                   const row_groups& numbers);
// value(m) of the moments of each group, for floats, or for pairs of them where there is a `y`.
ref measured_by_group(const tal_t* x, const tal_t* y, const row_groups& numbers,
                      const std::function<double(const moments& m)>& value);
// The texts of each group as one, with a separator between them. Nothing where groups are many beside the rows.
std::optional<ref> texts_joined_by_group(const tal_t* strings, const row_groups& numbers, std::string_view separator);
// The greatest text of each group, or the least.
ref text_extremes_by_group(tal_t* arranged, const row_groups& numbers, bool greatest);

// The first row of each group that has its most frequent value; of several such, the one that came first. TAL_ERR_TYPE where
// values are too many to be counted in every group at once.
tal_err_t find_most_frequent(tal_t* column, const row_groups& numbers, buffer<int64_t>* rows);

// Items start ... end - 1 of a column as a value for one call alone: counting a slice would make all threads
// wait for one word.
tal_t stretch_of(const tal_t* column, int64_t start, int64_t end);
// The float that a word answers for items start ... end - 1 of a column.
double value_of_stretch(ref (*word)(tal_t* x), const tal_t* column, int64_t start, int64_t end);

// How many different values of the column each group has: a long vector. Nothing when keys and values are too
// many to be told apart by one number.
std::optional<ref> distinct_by_group(const key_codes& keys, const found_groups& groups, tal_t* column,
                                     const row_set& rows);
// These values themselves, as they come: a list of vectors. Nothing where pairs of a group and a value may be many.
std::optional<ref> distinct_lists(tal_t* column, const row_groups& numbers);
// How many there are for any column, with the number of each row's group.
ref distinct_in_groups(tal_t* column, tal_t* groups, int64_t count);
