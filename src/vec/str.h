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

// `bytes` may be a text of the same vector. An empty text is the null.
ref tal_str_vec_append(ref&& vec, const char* bytes, uint64_t n);
ref tal_str_vec_set(ref&& vec, int64_t i, const char* bytes, uint64_t n); // the old text stays in the pool
ref tal_str_vec_compact(ref&& vec);                                       // drops such texts
ref tal_str_vec_insert_at(tal_t* vec, int64_t i, const char* bytes, uint64_t n);
// Where `mask` is given and not 0, an empty text.
ref tal_str_vec_from_parts(const char* const* ptrs, const uint32_t* lens, const uint8_t* mask, int64_t n);

// Text i, alive while the vector is; empty outside the vector.
inline std::string_view tal_str_view(const tal_t* vec, int64_t i) {
    if (uint64_t(i) >= uint64_t(vec->len)) return {"", 0};
    const tal_str_t& s = tal_data<tal_str_t>(vec)[i];
    if (s.len <= tal_str_inline_max) return {s.inlined, s.len};
    return {tal_data<char>((tal_is_slice(vec) ? vec->parent : vec)->pool) + s.offset, s.len};
}
const char* tal_str_vec_get(const tal_t* vec, int64_t i, size_t* len); // null outside the vector
