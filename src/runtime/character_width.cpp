/*
 * Measures text in terminal columns from a small built-in table. The width loop drops escape
 * sequences, decodes the rest one character at a time and adds up the columns that the table
 * gives.
 */
#include "runtime/character_width.h"

#include <algorithm>
#include <iterator>

namespace {

// Unicode's wide characters, and those that combine with the one before.
constexpr struct {
    uint32_t first, last;
    uint8_t columns;
} unusual[] = {
    {0x0300, 0x036f, 0},   {0x1100, 0x115f, 2},   {0x1ab0, 0x1aff, 0}, {0x200b, 0x200f, 0}, {0x20d0, 0x20ff, 0},
    {0x2e80, 0x303e, 2},   {0x3041, 0xa4cf, 2},   {0xac00, 0xd7a3, 2}, {0xf900, 0xfaff, 2}, {0xfe00, 0xfe0f, 0},
    {0xfe20, 0xfe2f, 0},   {0xfe30, 0xfe6f, 2},   {0xff00, 0xff60, 2}, {0xffe0, 0xffe6, 2}, {0x1f000, 0x1faff, 2},
    {0x20000, 0x3fffd, 2}, {0xe0100, 0xe01ef, 0},
};

// The binary search needs ranges that are sorted and don't overlap. It finds the first range that
// ends at or after the code: 0x0370 lands on 0x1100 to 0x115f, which begins later, so it gets 1.
uint8_t columns_of(uint32_t code) {
    const auto* range = std::lower_bound(std::begin(unusual), std::end(unusual), code,
                                         [](const auto& r, uint32_t c) { return r.last < c; });
    return range != std::end(unusual) && range->first <= code ? range->columns : 1;
}

} // namespace

tal_term_char tal_term_first(std::string_view text) {
    const uint8_t lead = text.empty() ? 0 : uint8_t(text[0]);
    const uint8_t bytes = lead < 0xc0 ? 1 : lead < 0xe0 ? 2 : lead < 0xf0 ? 3 : lead < 0xf8 ? 4 : 1;
    // A stray continuation byte takes no column, a lead byte whose sequence is cut short takes
    // one. Empty text also reports one byte, so callers test for it before they advance.
    if (bytes == 1 || bytes > text.size()) return {lead, 1, uint8_t(lead < 0x80 || lead >= 0xc0)};
    // The mask keeps the lead byte's payload: 0x0f for three bytes.
    uint32_t code = lead & (0x7f >> bytes);
    for (int i = 1; i < bytes; ++i) code = code << 6 | (uint8_t(text[i]) & 0x3f);
    return {code, bytes, columns_of(code)};
}

int64_t tal_term_visual_width(std::string_view text) {
    int64_t width = 0;
    while (!text.empty()) {
        if (text[0] == '\033') { // ESC [ or ESC O, then parameters, then a letter
            size_t end = std::min<size_t>(1, text.size());
            if (text.size() > 1 && (text[1] == '[' || text[1] == 'O'))
                for (end = 2; end < text.size() && (text[end] < 0x40 || text[end] > 0x7e);) ++end;
            text.remove_prefix(std::min(end + 1, text.size()));
            continue;
        }
        const tal_term_char c = tal_term_first(text);
        width += c.columns;
        text.remove_prefix(c.bytes);
    }
    return width;
}
