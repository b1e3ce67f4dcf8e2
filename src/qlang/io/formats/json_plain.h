// Which bytes of a string stand in JSON as they are: all but quotes, backslashes and control characters.
#pragma once

#include <cstdint>

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

inline bool json_is_plain(char c) { return uint8_t(c) >= 32 && c != '"' && c != '\\'; }

// How many of 16 bytes do, from the first on.
inline int json_plain_of_16(const char* bytes) {
#if defined(__SSE2__)
    const __m128i x = _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes));
    const __m128i control = _mm_cmpeq_epi8(_mm_min_epu8(x, _mm_set1_epi8(31)), x);
    const __m128i special = _mm_or_si128(_mm_cmpeq_epi8(x, _mm_set1_epi8('"')), _mm_cmpeq_epi8(x, _mm_set1_epi8('\\')));
    const int found = _mm_movemask_epi8(_mm_or_si128(control, special));
    return found ? __builtin_ctz(unsigned(found)) : 16;
#else
    int n = 0;
    while (n < 16 && json_is_plain(bytes[n])) ++n;
    return n;
#endif
}
