// Numbers and times of any type as floats, a block at a time.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>

#include "ops/items/kernels.h"
#include "ops/rows/column.h"
#include "ops/rows/row_set.h"

inline bool is_measurable(int8_t type) {
    return is_number_or_char(type) || (type >= TAL_TIMESTAMP && type <= TAL_TIME);
}

inline constexpr int64_t part_items = 1024;

// Whether floats may not tell longs apart that became these.
bool beyond_floats(const double* x, int64_t n);

// Reads any stretch of a numeric or temporal vector as floats, nulls as NaN; of columns in pieces up to `part_items`.
class real_reader {
    const tal_t* in_pieces; // or none
    const char* items;
    uint32_t width;
    int8_t lane;
    convert_fn convert;
    double constant = 0;
    bool atom;
    int64_t base = 0; // taken off from longs

public:
    explicit real_reader(const tal_t* v) : in_pieces(is_in_pieces(v) ? v : nullptr) {
        operand x = operand::of(v);
        atom = x.atom;
        lane = x.lane;
        convert = lane_convert(TAL_F64, x.lane);
        items = atom ? static_cast<const char*>(x.atom) : tal_data<char>(v);
        width = tal_type_sizes[x.lane];
        if (atom && convert) convert(&constant, items, 1);
        else if (atom) memcpy(&constant, items, sizeof constant);
    }
    const double* read(int64_t start, int64_t n, double* block) const {
        if (atom) {
            std::fill_n(block, n, constant);
            return block;
        }
        double scratch[part_items];
        const char* const from =
            in_pieces ? static_cast<const char*>(block_items(in_pieces, {start, n}, convert ? scratch : block))
                      : items + start * width;
        if (!convert) return reinterpret_cast<const double*>(from);
        if (base) {
            using T = type_row<TAL_I64>;
            const auto* x = reinterpret_cast<const int64_t*>(from);
            for (int64_t i = 0; i < n; ++i) {
                int64_t apart;
                block[i] = T::is_null(x[i])                             ? type_row<TAL_F64>::null()
                           : __builtin_sub_overflow(x[i], base, &apart) ? double(x[i]) - double(base)
                                                                        : double(apart);
            }
            return block;
        }
        convert(block, from, n);
        return block;
    }
    // Asks memory for items that will soon be read.
    [[gnu::always_inline]] void fetch(int64_t start, int64_t n) const {
        for (int64_t at = 0; at < n * width && !in_pieces; at += 64) __builtin_prefetch(items + start * width + at);
    }
    // One of the first finite values, else 0.
    double some_value(int64_t n) const {
        double block[part_items];
        n = std::min(n, part_items);
        const double *all = read(0, n, block),
                     *found = std::find_if(all, all + n, [](double x) { return std::isfinite(x); });
        return found == all + n ? 0 : *found;
    }
    // Longs that floats cannot tell apart are read as distances from one of them, where only distances matter.
    void read_distances(int64_t n) {
        constexpr int64_t exact = int64_t{1} << 53;
        if (atom || lane != TAL_I64) return;
        const std::span all(reinterpret_cast<const int64_t*>(items), size_t(n));
        const auto known = std::ranges::find_if(all, [](int64_t x) { return !type_row<TAL_I64>::is_null(x); });
        if (known != all.end() && (*known > exact || *known < -exact)) base = *known;
    }
};
