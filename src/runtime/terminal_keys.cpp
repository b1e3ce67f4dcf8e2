/*
 * Splits one escape sequence into its final byte, at most four numbers, and a key name with the
 * modifiers held. The end is found first, then the numbers are read, and the final byte decides
 * how the key is named. A complete sequence without a known name stays "unknown" but still reports
 * its length, so that it can be skipped.
 */
#include "runtime/terminal_keys.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr size_t longest = 32; // of a sequence; what goes on is none

constexpr std::string_view letters = "ABCDFHPQRS";
constexpr std::string_view by_letter[] = {"up", "down", "right", "left", "end", "home", "f1", "f2", "f3", "f4"};
constexpr std::string_view by_number[] = {"",   "home", "insert", "delete", "end", "pgup", "pgdn", "home", "end",
                                          "",   "",     "f1",     "f2",     "f3",  "f4",   "f5",   "",     "f6",
                                          "f7", "f8",   "f9",     "f10",    "",    "f11",  "f12"};

std::string_view key_of_number(int number) {
    if (number == 200) return "paste";
    if (number == 201) return "paste_end";
    const bool known = size_t(number) < std::size(by_number) && !by_number[number].empty();
    return known ? by_number[number] : "unknown";
}

} // namespace

tal_term_sequence tal_term_read_sequence(std::string_view text) {
    tal_term_sequence out;
    // Starts behind the Esc and the [ or O, since both of these would count as an end themselves.
    size_t end = 2;
    while (end < text.size() && (text[end] < 0x40 || text[end] > 0x7e)) ++end;
    if (end >= text.size() || end >= longest) {
        // Less than 32 bytes without an end ask for more with 0; from 32 on, that many are given
        // up as unknown.
        out.bytes = text.size() < longest ? 0 : longest;
        return out;
    }
    out.end = text[end];
    out.bytes = end + 1;
    const bool mouse = text[2] == '<';
    out.count = end > 2;
    for (size_t i = mouse ? 3 : 2; i < end; ++i) {
        const char c = text[i];
        int& number = out.numbers[out.count - 1];
        // The cap prevents overflow however many digits come: at most 99999 * 10 + 9 = 999999.
        if (c >= '0' && c <= '9') number = std::min(number, 99999) * 10 + (c - '0');
        else if (out.count == 4) break;
        else ++out.count;
    }
    if (mouse) {
        if (out.end == 'M' || out.end == 'm') out.key = "mouse";
        return out;
    }
    // The number behind the key's own, or where a letter names the key the only one.
    const auto held = [&](int at) { return out.count > at ? std::max(out.numbers[at] - 1, 0) : 0; };
    if (out.end == '~') {
        out.key = key_of_number(out.numbers[0]);
        // Esc [ 3 ; 5 ~ has the numbers 3 and 5: "delete", with 5 - 1 = 4, which is ctrl.
        out.mod = held(1);
    } else if (const size_t at = letters.find(out.end);
               at != letters.npos && (out.count < 2 || out.numbers[0] == 1)) { // behind the 1 stands what is held
        out.key = by_letter[at];
        out.mod = held(out.count > 1);
    } else if (out.end >= 'a' && out.end <= 'd' && text[1] == 'O') {
        out.key = by_letter[out.end - 'a'];
        out.mod = tal_term_sequence::ctrl;
    } else if (out.end == 'Z') {
        out.key = "tab";
        out.mod = held(1) | tal_term_sequence::shift;
    }
    return out;
}
