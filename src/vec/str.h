// The engine's string vectors: 16 bytes an element, texts of up to 12 bytes inside it, longer
// ones in one byte vector that all elements share.
#pragma once

#include <string_view>

#include "vec/vec.h"

//  0         4                              16
//  | len     | up to 12 bytes, zero-filled  |
//  | len     | first 4  | pool offset | 0   |   above 12 bytes
struct tal_str_t {
    uint32_t len;
    union {
        char inlined[12];
        struct {
            char prefix[4];
            uint32_t offset;
            uint32_t zero;
        };
    };
};
static_assert(sizeof(tal_str_t) == 16);

inline constexpr uint32_t tal_str_inline_max = 12;

ref tal_str_vec_append(ref vec, const char* bytes, uint64_t n);
ref tal_str_vec_from_parts(const char* const* ptrs, const uint32_t* lens, const uint8_t* mask, int64_t n);
const char* tal_str_vec_get(const tal_t* vec, int64_t i, size_t* len); // null outside the vector
ref tal_str_vec_set(ref vec, int64_t i, const char* bytes, uint64_t n);
ref tal_str_vec_insert_at(tal_t* vec, int64_t i, const char* bytes, uint64_t n);
ref tal_str_vec_compact(ref vec);

inline std::string_view tal_str_view(const tal_t* vec, int64_t i) {
    size_t n = 0;
    const char* p = tal_str_vec_get(vec, i, &n);
    return {p ? p : "", n};
}
