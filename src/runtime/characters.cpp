/*
 * Answers from utf8proc's tables how many columns text takes, where its letters begin and end, and
 * what can be a name. tal_char_of turns a code into kind, columns and direction; tal_term_first
 * decodes a character and adds its width, and the functions for letters, cutting and widths build
 * on that. Names and direction are checked straight from the decoder, tal_utf8_first. A byte that
 * doesn't decode counts as one character of one column. Nothing is kept between calls.
 */
#include "runtime/characters.h"

#include <algorithm>
#include <utf8proc.h>

#include "runtime/ascii.h"

namespace {

constexpr uint32_t joiners[] = {0x200c, 0x200d}; // within words of Persian and Hindi

tal_char_kind kind_of(uint32_t code, int category) {
    switch (category) {
    case UTF8PROC_CATEGORY_LU:
    case UTF8PROC_CATEGORY_LL:
    case UTF8PROC_CATEGORY_LT:
    case UTF8PROC_CATEGORY_LM:
    case UTF8PROC_CATEGORY_LO:
    case UTF8PROC_CATEGORY_NL: return tal_char_kind::letter;
    case UTF8PROC_CATEGORY_MN:
    case UTF8PROC_CATEGORY_MC:
    case UTF8PROC_CATEGORY_ME:
    case UTF8PROC_CATEGORY_ND: return tal_char_kind::within_name;
    case UTF8PROC_CATEGORY_CC:
    case UTF8PROC_CATEGORY_ZL: // they end lines
    case UTF8PROC_CATEGORY_ZP: return tal_char_kind::control;
    case UTF8PROC_CATEGORY_ZS: return tal_char_kind::blank;
    case UTF8PROC_CATEGORY_PI:
    case UTF8PROC_CATEGORY_PF: return tal_char_kind::quote;
    // Unicode files these two low quotation marks under opening brackets, so they are picked out
    // by code.
    case UTF8PROC_CATEGORY_PS: return code == 0x201a || code == 0x201e ? tal_char_kind::quote : tal_char_kind::other;
    case UTF8PROC_CATEGORY_CF:
        if (code == joiners[0] || code == joiners[1]) return tal_char_kind::within_name;
        // These embed, override or isolate text direction, and could reorder the rest of a row.
        if ((code >= 0x202a && code <= 0x202e) || (code >= 0x2066 && code <= 0x2069)) return tal_char_kind::control;
    }
    return tal_char_kind::other;
}

// Terminals give a column of its own to a mark that stands beside its letter, and none to the later parts of a Korean
// syllable.
uint8_t columns_of(uint32_t code, const utf8proc_property_t& known) {
    // Both exceptions must come before the general lookup, whose answer they replace.
    if (known.category == UTF8PROC_CATEGORY_MC) return 1;
    if (known.boundclass == UTF8PROC_BOUNDCLASS_V || known.boundclass == UTF8PROC_BOUNDCLASS_T) return 0;
    return uint8_t(utf8proc_charwidth(utf8proc_int32_t(code)));
}

// Eight bytes are tested at once by their high bits. A block with one set ends that loop, and the
// bytewise loop then finds the exact place.
size_t ascii_bytes(std::string_view text) {
    size_t n = 0;
    for (uint64_t eight; n + 8 <= text.size(); n += 8) {
        std::memcpy(&eight, text.data() + n, 8);
        if (eight & 0x8080808080808080) break;
    }
    while (n < text.size() && is_ascii(text[n])) ++n;
    return n;
}

bool is_name_ascii(char c) { return is_letter(c) || is_digit(c) || c == '_'; }

} // namespace

// Arabic-Indic digits have a class of their own, AN, and count as right to left along with the
// letters.
tal_char_info tal_char_of(uint32_t code) {
    const utf8proc_property_t& known = *utf8proc_get_property(utf8proc_int32_t(code));
    const int direction = known.bidi_class;
    return {kind_of(code, known.category), columns_of(code, known),
            direction == UTF8PROC_BIDI_CLASS_R || direction == UTF8PROC_BIDI_CLASS_AL ||
                direction == UTF8PROC_BIDI_CLASS_AN};
}

tal_term_char tal_term_first(std::string_view text) {
    const tal_utf8_char c = tal_utf8_first(text);
    if (!c.valid) return {.code = text.empty() ? 0u : uint8_t(text[0])};
    return {c.code, c.bytes, c.code < 0x80 ? uint8_t(1) : tal_char_of(c.code).columns};
}

// Adds characters until utf8proc sees a break between two neighbours. `state` carries what a pair
// alone can't tell, such as whether a flag already has both its halves, so it starts at 0 for each
// letter. An "e" followed by U+0301 gives 3 bytes and 1 column.
tal_letter tal_combined_letter(std::string_view text) {
    tal_term_char c = tal_term_first(text);
    tal_letter letter{c.bytes, c.columns};
    if (!tal_utf8_first(text).valid) return letter;
    for (utf8proc_int32_t state = 0; letter.bytes < text.size(); letter.bytes += c.bytes, letter.columns += c.columns) {
        const auto before = utf8proc_int32_t(c.code);
        const std::string_view rest = text.substr(letter.bytes);
        // A byte that doesn't decode joins nothing; it becomes a letter of its own.
        if (!tal_utf8_first(rest).valid) break;
        c = tal_term_first(rest);
        if (utf8proc_grapheme_break_stateful(before, utf8proc_int32_t(c.code), &state)) break;
    }
    return letter;
}

size_t tal_letter_before(std::string_view text, size_t at) {
    if (at && is_ascii(text[at - 1])) return at - 1;
    // What belongs together is only known from its beginning. That is at an ASCII character, or not this far away.
    constexpr size_t longest = 64;
    // Goes back over what is not ASCII, then skips continuation bytes in case the limit fell
    // inside a character.
    size_t from = at;
    while (from && !is_ascii(text[from - 1]) && at - from < longest) --from;
    while (from < at && (uint8_t(text[from]) & 0xc0) == 0x80) ++from;
    // The ASCII character may carry the marks that follow, so the search begins with it.
    if (from && is_ascii(text[from - 1])) --from;
    // Walks forward letter by letter and keeps the start of the last one. In "a", "e", U+0301 with
    // `at` 4, going back stops at 2, the step above makes that 1, and the letter there reaches 4,
    // so the answer is 1.
    for (size_t next = from; next < at; next += tal_first_letter(text.substr(next, at - next)).bytes) from = next;
    return from;
}

int64_t tal_width_beyond_ascii(std::string_view text) {
    int64_t width = 0;
    while (!text.empty()) {
        const size_t plain = ascii_bytes(text);
        width += int64_t(plain);
        text.remove_prefix(plain);
        // Stays in this loop through a run of other scripts, so the scan for ASCII isn't started
        // again for each character.
        while (!text.empty() && !is_ascii(text[0])) {
            const tal_term_char c = tal_term_first(text);
            width += c.columns;
            text.remove_prefix(c.bytes);
        }
    }
    return width;
}

std::string_view tal_cut(std::string_view text, int64_t columns) {
    // Looks one byte further than is cut, as a mark there would belong to the last letter. With
    // one column, "e" and U+0301 take the slow way and stay together.
    if (is_ascii(text.substr(0, size_t(columns) + 1))) return text.substr(0, size_t(columns));
    size_t n = 0;
    while (n < text.size()) {
        const tal_letter letter = tal_first_letter(text.substr(n));
        // A wide letter with one column left is dropped whole, while letters of no width still fit
        // when nothing is left.
        if ((columns -= letter.columns) < 0) break;
        n += letter.bytes;
    }
    return text.substr(0, n);
}

int64_t tal_term_visual_width(std::string_view text) {
    int64_t width = 0;
    // Text before each escape is measured and the sequence is dropped: for ESC [31m `end` stops at
    // the m, index 4, and 5 bytes go. A lone ESC at the end is clipped to the text's size.
    for (size_t escape; (escape = text.find('\033')) != text.npos;) {
        width += tal_text_width(text.substr(0, escape));
        text.remove_prefix(escape);
        size_t end = 1; // ESC [ or ESC O, then parameters, then a letter
        if (text.size() > 1 && (text[1] == '[' || text[1] == 'O'))
            for (end = 2; end < text.size() && (text[end] < 0x40 || text[end] > 0x7e);) ++end;
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return width + tal_text_width(text);
}

bool tal_has_right_to_left(std::string_view text) {
    // ASCII has no right-to-left characters, so its runs are skipped before each lookup.
    for (text.remove_prefix(ascii_bytes(text)); !text.empty(); text.remove_prefix(ascii_bytes(text))) {
        const tal_utf8_char c = tal_utf8_first(text);
        if (c.valid && tal_char_of(c.code).right_to_left) return true;
        text.remove_prefix(c.bytes);
    }
    return false;
}

size_t tal_shown_first(std::string_view text) {
    const tal_utf8_char c = tal_utf8_first(text);
    return c.valid && c.code >= 0x80 && tal_char_of(c.code).kind != tal_char_kind::control ? c.bytes : 0;
}

size_t tal_name_end(std::string_view text, size_t from, bool inside) {
    for (size_t i = from;;) {
        // ASCII digits and `_` pass even at the start, whatever `inside` says; it holds back marks
        // and digits of other scripts.
        for (; i < text.size() && is_name_ascii(text[i]); ++i) inside = true;
        if (i == text.size() || is_ascii(text[i])) return i;
        const tal_utf8_char c = tal_utf8_first(text.substr(i));
        const tal_char_kind kind = c.valid ? tal_char_of(c.code).kind : tal_char_kind::other;
        if (kind != tal_char_kind::letter && !(inside && kind == tal_char_kind::within_name)) return i;
        inside = true;
        i += c.bytes;
    }
}

// Each part resumes with `inside` set, so a mark or digit may follow a point, and points in a row
// are passed too.
size_t tal_dotted_end(std::string_view text, size_t from) {
    while ((from = tal_name_end(text, from, true)) < text.size() && text[from] == '.') ++from;
    return from;
}

// The first character is tested here because tal_name_end would let an ASCII digit or `_` begin a
// name. Marks at the start are refused there, as `inside` is false by default.
bool tal_is_name(std::string_view text) {
    return !text.empty() && !is_digit(text[0]) && text[0] != '_' && tal_name_end(text, 0) == text.size();
}
