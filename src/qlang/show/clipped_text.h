// The one growing text that display code writes into. It either takes everything, or only what a
// console of so many lines and columns can show: then it says when further work would not be seen.
#pragma once

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <string>
#include <string_view>

#include "runtime/characters.h"

// What becomes of characters beyond ASCII in quotes, and of rows in which some run from right to left.
enum class text_look : uint8_t {
    source,   // octal numbers: the text is data, and functions stand in it as they were written
    classic,  // octal numbers on a screen, which nothing may command
    screen,   // they stand as they are
    terminal, // and marks that take no room keep the columns in order
};

class text_out {
public:
    static constexpr size_t limit = 16 << 20; // no display is longer

    explicit text_out(text_look look = text_look::source) : look(look) {}
    text_out(int lines, int columns, text_look look) : look(look), lines(lines), columns(columns) {}
    text_out(size_t most, text_look look) : look(look), most(most) {} // whoever writes may stop when it is longer

    const text_look look;

    void put(char c) {
        if (!lines || (!ended && offered < columns - 3 && c != '\n')) {
            text += c;
            ++offered;
        } else {
            put_clipped({&c, 1}, 1);
        }
    }
    void put(std::string_view s) {
        if (!lines || stands_before_cut(s)) {
            text += s;
            offered += int64_t(s.size());
        } else {
            put_letters(s);
        }
    }
    void fill(char c, int64_t n) {
        if (n <= 0) return;
        if (!lines || (!ended && offered + n <= columns - 3)) {
            text.append(size_t(n), c);
            offered += n;
        } else {
            for (; n > 0; --n) put(c);
        }
    }
    void put_int(int64_t x) {
        char digits[24];
        put({digits, size_t(std::to_chars(digits, digits + sizeof digits, x).ptr - digits)});
    }
    // The text, with blanks behind it up to a width.
    void put_padded(std::string_view s, int64_t width) {
        const int64_t taken = tal_text_width(s);
        put(s);
        fill(' ', width - taken);
        if (look == text_look::terminal && size_t(taken) != s.size() && tal_has_right_to_left(s)) put(left_to_right);
    }
    // Behind text from right to left: what follows stays to the right of it.
    static constexpr std::string_view left_to_right = "\u200e";

    bool done() const { return ended || text.size() > most; }                  // nothing more would be seen
    bool line_done() const { return done() || (lines && offered >= columns); } // ... of this line
    int width() const { return columns; }                                      // 0: as wide as it takes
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
    int64_t offered = 0;   // columns of the line, also those that were not kept
    size_t line_start = 0; // in text
    size_t cut = 0;        // where ".." would stand if the line proves too long

    // Most of what comes is ASCII, and none of it can be cut.
    bool stands_before_cut(std::string_view s) const {
        if (ended || offered + int64_t(s.size()) > columns - 3) return false;
        bool plain = true;
        for (const char c : s) plain &= is_ascii(c) && c != '\n';
        return plain;
    }
    void put_letters(std::string_view s) {
        while (!s.empty() && !ended) {
            if (offered >= columns)
                s.remove_prefix(std::min(s.find('\n'), s.size())); // the rest of the line is not seen
            if (s.empty()) return;
            const tal_letter letter = tal_first_letter(s);
            put_clipped(s.substr(0, letter.bytes), letter.columns);
            s.remove_prefix(letter.bytes);
        }
    }
    void put_clipped(std::string_view letter, int64_t wide) {
        if (ended) return;
        if (letter[0] == '\n') {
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
        const int64_t room = columns - 3;
        if (offered <= room && offered + wide > room) cut = text.size();
        offered += wide;
        if (offered < columns) text += letter;
    }
    void cut_line() {
        if (offered < columns) return;
        text.resize(cut);
        text += "..";
    }
};
