// Numbers and times of any type as floats, a block at a time.
#pragma once

#include <algorithm>
#include <cstring>

#include "ops/items/kernels.h"
#include "ops/rows/column.h"

inline bool is_measurable(int8_t type) {
    return is_number_or_char(type) || (type >= TAL_TIMESTAMP && type <= TAL_TIME);
}

inline constexpr int64_t part_items = 1024;

// Reads any stretch of a numeric or temporal vector as floats, nulls as NaN.
class real_reader {
    const char* items;
    uint32_t width;
    convert_fn convert;
    double constant = 0;
    bool atom;

public:
    explicit real_reader(const tal_t* v) {
        operand x = operand::of(v);
        atom = x.atom;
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
        const char* from = items + start * width;
        if (!convert) return reinterpret_cast<const double*>(from);
        convert(block, from, n);
        return block;
    }
};
