// Whether a comma stands between items depends on all the text before it: on the quotes, and on the brackets outside
// strings. So each part is first summed up for both cases, that it begins outside a string and within one. Then it is
// known how each begins, and the first comma between items is looked for from there.
#include "qlang/io/formats/json_cut.h"

#include <algorithm>
#include <bit>

#include "qlang/values/error_kinds.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

namespace {

struct marks { // a bit for each of 64 bytes
    uint64_t quotes = 0, backslashes = 0, open = 0, close = 0;
};

marks look(const char* at) {
    marks m;
    constexpr char lower = 0x20; // makes square brackets curly ones
#if defined(__SSE2__)
    for (int i = 0; i < 4; ++i) {
        const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at) + i),
                      curly = _mm_or_si128(bytes, _mm_set1_epi8(lower));
        const auto where = [i](__m128i x, char c) {
            return uint64_t(uint16_t(_mm_movemask_epi8(_mm_cmpeq_epi8(x, _mm_set1_epi8(c))))) << 16 * i;
        };
        m.quotes |= where(bytes, '"');
        m.backslashes |= where(bytes, '\\');
        m.open |= where(curly, '{');
        m.close |= where(curly, '}');
    }
#else
    for (int i = 0; i < 64; ++i) {
        m.quotes |= uint64_t(at[i] == '"') << i;
        m.backslashes |= uint64_t(at[i] == '\\') << i;
        m.open |= uint64_t((at[i] | lower) == '{') << i;
        m.close |= uint64_t((at[i] | lower) == '}') << i;
    }
#endif
    return m;
}

// The bytes behind a backslash that is not itself behind one. `carry`: the first byte of a block is one.
uint64_t escaped_bytes(uint64_t backslashes, bool* carry) {
    uint64_t escaped = *carry;
    *carry = false;
    for (uint64_t left = backslashes & ~escaped; left;) {
        const int at = std::countr_zero(left);
        if (at == 63) {
            *carry = true;
            break;
        }
        escaped |= uint64_t(2) << at;
        left &= ~(uint64_t(3) << at);
    }
    return escaped;
}

struct summary {
    bool turns = false;         // from the outside of strings to the inside, or back
    int64_t deeper[2] = {0, 0}; // by how many brackets, when it begins outside, and inside
};

summary sum_up(std::string_view text) {
    summary s;
    uint64_t before = 0; // all bits set within a string
    bool carry = false;
    for (; !text.empty(); text.remove_prefix(std::min<size_t>(64, text.size()))) {
        char rest[64] = {};
        if (text.size() < 64) std::copy(text.begin(), text.end(), rest);
        const marks m = look(text.size() < 64 ? rest : text.data());
        uint64_t inside = m.quotes;
        if (m.backslashes || carry) inside &= ~escaped_bytes(m.backslashes, &carry);
        for (int step = 1; step < 64; step *= 2) inside ^= inside << step;
        inside ^= before;
        before = uint64_t(int64_t(inside) >> 63);
        s.deeper[0] += std::popcount(m.open & ~inside) - std::popcount(m.close & ~inside);
        s.deeper[1] += std::popcount(m.open & inside) - std::popcount(m.close & inside);
    }
    s.turns = before;
    return s;
}

// The place behind the first comma that is in no string and no bracket; 0 without one.
size_t behind_comma(std::string_view text, bool in_string, int64_t depth) {
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (in_string) {
            i += c == '\\';
            in_string = c != '"';
        } else if (c == '"') {
            in_string = true;
        } else if (c == '{' || c == '[') {
            ++depth;
        } else if (c == '}' || c == ']') {
            --depth;
        } else if (c == ',' && depth == 0) {
            return i + 1;
        }
    }
    return 0;
}

} // namespace

failure json_cut_items(const q_text_source& source, size_t first, std::vector<size_t>* starts) {
    // No part begins with an escaped byte.
    std::vector<size_t> rough;
    if (failure problem = source.cut(
            first, [](char c) { return c != '\\'; }, &rough))
        return problem;
    const size_t n = rough.size() - 1;
    *starts = {first};
    if (n > 1) {
        std::vector<text_buffer> memories(tal_pool_made() + 1);
        std::vector<summary> sums(n);
        std::vector<bool> in_string(n, false);
        std::vector<int64_t> depth(n, 0);
        std::vector<size_t> found(n, 0);
        std::vector<failure> problems(n);
        bool done = parallel_each(int64_t(n), [&](uint32_t worker, int64_t part) {
            const size_t i = size_t(part);
            std::string_view text;
            problems[i] = source.read(rough[i], rough[i + 1] - rough[i], memories[worker], &text);
            if (!problems[i]) sums[i] = sum_up(text);
        });
        for (size_t i = 1; i < n; ++i) {
            in_string[i] = in_string[i - 1] != sums[i - 1].turns;
            depth[i] = depth[i - 1] + sums[i - 1].deeper[in_string[i - 1]];
        }
        done = done && parallel_each(int64_t(n) - 1, [&](uint32_t worker, int64_t before) {
                   const size_t i = size_t(before) + 1, all = rough[i + 1] - rough[i];
                   std::string_view text;
                   for (size_t some = std::min<size_t>(1 << 13, all); !found[i] && !problems[i]; some = all) {
                       problems[i] = source.read(rough[i], some, memories[worker], &text);
                       if (const size_t at = behind_comma(text, in_string[i], depth[i])) found[i] = rough[i] + at;
                       if (some == all) break;
                   }
               });
        if (!done || tal_interrupted()) return q_err(Q_ERR_STOP);
        for (size_t i = 0; i < n; ++i) {
            if (problems[i]) return std::move(problems[i]);
            if (found[i]) starts->push_back(found[i]);
        }
    }
    starts->push_back(source.size());
    return {};
}
