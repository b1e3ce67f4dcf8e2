// Short texts searched and compared without a loop or a call. Most texts of a column are as short as that: 32 bytes
// are looked at together.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "mem/copy.h"

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

class few_bytes {
public:
    static constexpr size_t most = 32;
    explicit few_bytes(std::string_view text);
    uint32_t where(char c) const; // a bit for each byte that is this one

private:
#if defined(__SSE2__)
    template <class T>
    static T read(const char* from) {
        T word;
        std::memcpy(&word, from, sizeof word);
        return word;
    }
    // Two halves that overlap have all bytes, and nothing beside them is read.
    __m128i low, high{};
    uint32_t half, overlapping;
#else
    std::string_view all;
#endif
};

#if defined(__SSE2__)

inline few_bytes::few_bytes(std::string_view text) {
    const char* const t = text.data();
    const size_t n = text.size();
    if (n >= 16) {
        low = _mm_loadu_si128(reinterpret_cast<const __m128i*>(t));
        high = _mm_loadu_si128(reinterpret_cast<const __m128i*>(t + n - 16));
        half = 16;
    } else if (n >= 8) {
        low = _mm_set_epi64x(read<int64_t>(t + n - 8), read<int64_t>(t));
        half = 8;
    } else if (n >= 4) {
        low = _mm_set_epi32(0, 0, read<int32_t>(t + n - 4), read<int32_t>(t));
        half = 4;
    } else {
        uint32_t word = 0;
        for (size_t i = 0; i < n; ++i) word |= uint32_t(uint8_t(t[i])) << 8 * i;
        low = _mm_cvtsi32_si128(int32_t(word));
        half = uint32_t(n);
    }
    overlapping = uint32_t(n) - half;
}

inline uint32_t few_bytes::where(char c) const {
    const __m128i wanted = _mm_set1_epi8(c);
    const auto found = uint32_t(_mm_movemask_epi8(_mm_cmpeq_epi8(low, wanted)));
    if (half == 16) return found | uint32_t(_mm_movemask_epi8(_mm_cmpeq_epi8(high, wanted))) << overlapping;
    const uint32_t first = (uint32_t{1} << half) - 1;
    return (found & first) | (overlapping ? (found >> half & first) << overlapping : 0);
}

#else

inline few_bytes::few_bytes(std::string_view text) : all(text) {}
inline uint32_t few_bytes::where(char c) const {
    uint32_t found = 0;
    for (size_t i = 0; i < all.size(); ++i) found |= uint32_t(all[i] == c) << i;
    return found;
}

#endif

// The first place of a byte, npos for none.
inline size_t find_byte(std::string_view text, char c) {
    if (text.size() > few_bytes::most) return text.find(c);
    const uint32_t found = few_bytes(text).where(c);
    return found ? size_t(std::countr_zero(found)) : std::string_view::npos;
}
inline size_t find_last_byte(std::string_view text, char c) {
    if (text.size() > few_bytes::most) return text.rfind(c);
    const uint32_t found = few_bytes(text).where(c);
    return found ? size_t(std::bit_width(found)) - 1 : std::string_view::npos;
}

// Where a piece of one byte or more begins in a text that is as short: a bit for each place, also where two overlap.
inline uint32_t places_in_few(std::string_view text, std::string_view piece) {
    if (piece.size() > text.size()) return 0;
    const few_bytes all(text);
    const size_t behind = piece.size() - 1;
    uint32_t found = all.where(piece.front());
    if (behind) found &= all.where(piece.back()) >> behind;
    if (behind < 2) return found;
    for (uint32_t left = found; left; left &= left - 1) {
        const auto at = size_t(std::countr_zero(left));
        if (std::memcmp(text.data() + at + 1, piece.data() + 1, behind - 1)) found &= ~(left & -left);
    }
    return found;
}

inline bool same_text(std::string_view a, std::string_view b) {
    if (a.size() != b.size()) return false;
    if (a.size() > 16) return std::memcmp(a.data(), b.data(), a.size()) == 0;
    return a.empty() || both_ends(a.size(), [&]<class Word>(size_t last, Word) {
               const auto differ = [&](size_t at) {
                   Word x, y;
                   std::memcpy(&x, a.data() + at, sizeof x);
                   std::memcpy(&y, b.data() + at, sizeof y);
                   return Word(x ^ y);
               };
               return !(differ(0) | differ(last));
           });
}
