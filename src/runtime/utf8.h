// Characters as bytes: read from text that may hold anything, and written.
#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

inline constexpr bool is_ascii(char c) { return !(uint8_t(c) & 0x80); }
inline bool is_ascii(std::string_view text) {
    uint64_t bytes = 0, eight;
    for (; text.size() >= 8; text.remove_prefix(8)) {
        std::memcpy(&eight, text.data(), 8);
        bytes |= eight;
    }
    for (const char c : text) bytes |= uint8_t(c);
    return !(bytes & 0x8080808080808080);
}

struct tal_utf8_char {
    uint32_t code = 0xfffd; // of a byte that begins no character
    uint8_t bytes = 1;
    bool valid = false;
    bool cut = false; // the text ends within what may be a character
};

inline tal_utf8_char tal_utf8_first(std::string_view text) {
    if (text.empty()) return {.cut = true};
    const uint8_t lead = uint8_t(text[0]);
    if (lead < 0x80) return {lead, 1, true};
    if (lead < 0xc2 || lead > 0xf4) return {};
    const uint8_t bytes = lead < 0xe0 ? 2 : lead < 0xf0 ? 3 : 4;
    uint32_t code = lead & (0x7f >> bytes);
    for (uint8_t i = 1; i < bytes; ++i) {
        if (i == text.size()) return {.cut = true};
        const uint8_t next = uint8_t(text[i]);
        // The second byte also tells of codes that fewer bytes could hold, of surrogates, and of what is beyond the last.
        const uint8_t least = i > 1 ? 0x80 : lead == 0xe0 ? 0xa0 : lead == 0xf0 ? 0x90 : 0x80;
        const uint8_t most = i > 1 ? 0xbf : lead == 0xed ? 0x9f : lead == 0xf4 ? 0x8f : 0xbf;
        if (next < least || next > most) return {};
        code = code << 6 | (next & 0x3f);
    }
    return {code, bytes, true};
}

inline bool tal_is_utf8(std::string_view text) {
    while (!text.empty()) {
        uint64_t eight; // most texts are ASCII for long stretches
        if (text.size() >= 8 && (std::memcpy(&eight, text.data(), 8), !(eight & 0x8080808080808080))) {
            text.remove_prefix(8);
            continue;
        }
        const tal_utf8_char c = tal_utf8_first(text);
        if (!c.valid) return false;
        text.remove_prefix(c.bytes);
    }
    return true;
}

inline std::string tal_utf8_text(uint32_t code) {
    if (code < 0x80) return {char(code)};
    const int n = code < 0x800 ? 2 : code < 0x10000 ? 3 : 4;
    std::string text(size_t(n), 0);
    for (int i = n - 1; i > 0; --i, code >>= 6) text[size_t(i)] = char(0x80 | (code & 0x3f));
    text[0] = char((0xf00 >> n) | code);
    return text;
}
