// String vectors: 16 bytes an element, texts of up to 12 bytes inside it, longer ones in one byte vector that all
// elements share, and that copies and selections share too. A q list of strings is kept so when it is long; see
// ops/rows/texts.h for how columns of text are read and made.
#pragma once

#include <cstring>
#include <string_view>

#include "vec/vec.h"

//  0         4         8                 16
//  | len     | up to 12 bytes, zero-filled |
//  | len     | first 4 | offset in the pool |   above 12 bytes
struct alignas(8) tal_str_t {
    uint32_t len;
    char inlined[12];

    uint64_t offset() const {
        uint64_t at;
        std::memcpy(&at, inlined + 4, sizeof at);
        return at;
    }
    void set_offset(uint64_t at) { std::memcpy(inlined + 4, &at, sizeof at); }
};
static_assert(sizeof(tal_str_t) == 16);

inline constexpr uint32_t tal_str_inline_max = 12;
inline bool tal_str_is_long(const tal_str_t& s) { return s.len > tal_str_inline_max; }

// The element of a text that lies at `offset` of the pool, if it is long.
inline tal_str_t tal_str_element(std::string_view text, uint64_t offset) {
    tal_str_t s{};
    s.len = uint32_t(text.size());
    if (!tal_str_is_long(s)) {
        if (s.len) std::memcpy(s.inlined, text.data(), s.len);
        return s;
    }
    std::memcpy(s.inlined, text.data(), 4);
    s.set_offset(offset);
    return s;
}
inline std::string_view tal_str_text(const tal_str_t& s, const char* pool) {
    return {tal_str_is_long(s) ? pool + s.offset() : s.inlined, s.len};
}

// Whether two elements are the same text, each with the bytes of its own pool.
inline bool tal_str_same(const tal_str_t& a, const char* a_pool, const tal_str_t& b, const char* b_pool) {
    if (std::memcmp(&a, &b, 8) != 0) return false;
    if (!tal_str_is_long(a)) return std::memcmp(a.inlined + 4, b.inlined + 4, 8) == 0;
    return std::memcmp(a_pool + a.offset() + 4, b_pool + b.offset() + 4, a.len - 4) == 0;
}

// The byte vector with the long texts; null where there is none.
inline tal_t* tal_str_pool(const tal_t* vec) { return (tal_is_slice(vec) ? vec->parent : vec)->pool; }
inline const char* tal_str_pool_bytes(const tal_t* vec) {
    const tal_t* pool = tal_str_pool(vec);
    return pool ? tal_data<char>(pool) : nullptr;
}

// n elements, and a pool with so many bytes, that the caller writes.
ref tal_str_vec_new(int64_t n, int64_t pool_bytes);
// `text` may be one of the same vector. An empty text is the null.
ref tal_str_vec_append(ref&& vec, std::string_view text);
ref tal_str_vec_set(ref&& vec, int64_t i, std::string_view text); // the old text stays in the pool
// May be written, with room for more items whose long texts have so many bytes: adding those cannot fail then.
ref tal_str_vec_reserve(ref&& vec, int64_t more, int64_t long_bytes);
ref tal_str_vec_compact(ref&& vec); // drops such texts
ref tal_str_vec_insert_at(tal_t* vec, int64_t i, std::string_view text);
// Where `mask` is given and not 0, an empty text.
ref tal_str_vec_from_parts(const char* const* ptrs, const uint32_t* lens, const uint8_t* mask, int64_t n);

// The element of a text that a vector with room for it shall have: a long one goes to the end of its pool.
inline tal_str_t tal_str_keep(tal_t* vec, std::string_view text) {
    if (text.size() <= tal_str_inline_max) return tal_str_element(text, 0);
    const uint64_t at = uint64_t(vec->pool->len);
    std::memcpy(tal_data<char>(vec->pool) + at, text.data(), text.size());
    vec->pool->len += int64_t(text.size());
    return tal_str_element(text, at);
}

// Text i, alive while the vector is; empty outside the vector.
inline std::string_view tal_str_view(const tal_t* vec, int64_t i) {
    if (uint64_t(i) >= uint64_t(vec->len)) return {"", 0};
    return tal_str_text(tal_data<tal_str_t>(vec)[i], tal_str_pool_bytes(vec));
}
// Gives a vector made of the parts' elements, one behind the other, the pool that they need: the shared one where there
// is one and much of it is in use.
failure tal_str_join_pools(tal_t* joined, std::span<tal_t* const> parts);
