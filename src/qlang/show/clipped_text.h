// The one growing text that display code writes into. It either takes everything, or only what a
// console of so many lines and columns can show: then it says when further work would not be seen.
#pragma once

#include <charconv>
#include <cstdint>
#include <string>
#include <string_view>

// Bytes that begin a character: continuation bytes of UTF-8 take no room on the screen.
inline bool starts_character(char c) { return (uint8_t(c) & 0xc0) != 0x80; }
inline int64_t text_width(std::string_view s) {
    int64_t n = 0;
    for (char c : s) n += starts_character(c);
    return n;
}

class text_out {
public:
    static constexpr size_t limit = 16 << 20; // no display is longer

    text_out() = default;
    text_out(int lines, int columns) : lines(lines), columns(columns) {}
    explicit text_out(size_t most) : most(most) {} // whoever writes may stop when it is longer

    void put(char c) {
        if (!lines) text += c;
        else put_clipped(c);
    }
    void put(std::string_view s) {
        if (!lines) text += s;
        else
            for (char c : s) put_clipped(c);
    }
    void fill(char c, int64_t n) {
        for (; n > 0; --n) put(c);
    }
    void put_int(int64_t x) {
        char digits[24];
        put({digits, size_t(std::to_chars(digits, digits + sizeof digits, x).ptr - digits)});
    }
    // The text, with blanks behind it up to a width.
    void put_padded(std::string_view s, int64_t width) {
        put(s);
        fill(' ', width - text_width(s));
    }

    bool done() const { return ended || text.size() > most; }                  // nothing more would be seen
    bool line_done() const { return done() || (lines && offered >= columns); } // ... of this line
    bool clipped() const { return lines != 0; }
    int width() const { return columns; } // 0: as wide as it takes
    int64_t rows_seen(int64_t n) const { return lines && n > lines ? lines : n; }

    std::string finish() {
        if (lines && !ended) cut_line();
        return std::move(text);
    }
    std::string_view view() const { return text; }

private:
    std::string text;
    size_t most = limit;
    int lines = 0, columns = 0;
    bool ended = false;
    int complete = 0;      // lines ended so far
    int offered = 0;       // characters of the line, also those that were not kept
    size_t line_start = 0; // in text
    size_t cut = 0;        // where ".." would stand if the line proves too long

    void put_clipped(char c) {
        if (ended) return;
        if (c == '\n') {
            if (complete + 1 < lines - 2) {
                cut_line();
                text += '\n';
                ++complete;
                offered = 0;
                line_start = text.size();
            } else {
                text.resize(line_start);
                text += "..";
                ended = true;
            }
            return;
        }
        if (starts_character(c)) {
            if (offered == columns - 3) cut = text.size();
            if (offered < columns) ++offered;
        }
        if (offered < columns) text += c;
    }
    void cut_line() {
        if (offered < columns) return;
        text.resize(cut);
        text += "..";
    }
};
