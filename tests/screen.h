// What a terminal shows after it was sent something: as much of one as the line editor uses.
#pragma once

#include <cstdlib>
#include <string>
#include <vector>

class screen_view {
public:
    screen_view(int lines, int columns) : columns(columns), rows(size_t(lines)) {}

    void show(const std::string& sent) {
        pending += sent;
        size_t at = 0;
        while (at < pending.size()) {
            const size_t bytes = length(at);
            if (!bytes) break; // the rest comes later
            put(pending.substr(at, bytes));
            at += bytes;
        }
        pending.erase(0, at);
    }

    // The rows down to the last one in use; '|' stands where the cursor is.
    std::string text() const {
        std::string out;
        for (size_t r = 0; r < rows.size(); ++r) {
            std::string line;
            for (size_t c = 0; c <= size_t(columns); ++c) {
                if (r == row && c == column) line += '|';
                if (c < rows[r].size()) line += rows[r][c].empty() ? " " : rows[r][c] == wide ? "" : rows[r][c];
            }
            out += line.substr(0, line.find_last_not_of(' ') + 1) + '\n';
        }
        return out.substr(0, out.find_last_not_of('\n') + 1);
    }

private:
    static constexpr const char* wide = "\x01"; // the second column of a wide character
    int columns;
    std::vector<std::vector<std::string>> rows;
    size_t row = 0, column = 0;
    std::string pending;

    size_t length(size_t at) const {
        const auto byte = uint8_t(pending[at]);
        size_t n = byte < 0xc0 ? 1 : byte < 0xe0 ? 2 : byte < 0xf0 ? 3 : 4;
        if (byte == 27) {
            if (at + 1 >= pending.size()) return 0;
            for (n = 2; at + n < pending.size() && (pending[at + n] < 0x40 || pending[at + n] > 0x7e);) ++n;
            ++n;
        }
        return at + n <= pending.size() ? n : 0;
    }

    void put(const std::string& c) {
        if (c[0] == 27) return obey(c.back(), atoi(c.c_str() + 2));
        if (c == "\r") column = 0;
        else if (c == "\n") next_row();
        else if (uint8_t(c[0]) >= 32) {
            const size_t width = c.size() == 4 || (c.size() == 3 && c >= "\xe3") ? 2 : 1;
            if (column + width > size_t(columns)) next_row(), column = 0;
            rows[row].resize(std::max(rows[row].size(), column + width));
            rows[row][column] = c;
            if (width == 2) rows[row][column + 1] = wide;
            column += width;
        }
    }
    void next_row() {
        if (++row < rows.size()) return;
        --row;
        rows.erase(rows.begin());
        rows.emplace_back();
    }
    void obey(char letter, int n) {
        const size_t steps = size_t(std::max(n, 1));
        if (letter == 'A') row -= std::min(steps, row);
        else if (letter == 'C') column = std::min(column + steps, size_t(columns) - 1);
        else if (letter == 'H') row = column = 0;
        else if (letter == 'J') {
            rows[row].resize(std::min(rows[row].size(), column));
            for (size_t r = row + 1; r < rows.size(); ++r) rows[r].clear();
        }
    }
};
