// A pattern is cut at its stars. The piece before the first star has to stand at the start of the text, the one behind
// the last star at its end, and each of those between them takes the first place that is left: a later place could only
// leave less for the others, so nothing is ever tried twice.
#include "ops/items/glob.h"

#include <array>
#include <bit>
#include <cstring>

#include "ops/items/few_bytes.h"

namespace {

bool is_lower(uint8_t c) { return c >= 'a' && c <= 'z'; }
bool is_upper(uint8_t c) { return c >= 'A' && c <= 'Z'; }
bool is_digit(uint8_t c) { return c >= '0' && c <= '9'; }

bool is_range(uint8_t low, uint8_t high, glob_dialect dialect) {
    if (dialect != glob_dialect::q) return high != ']';
    return low <= high && ((is_lower(low) && is_lower(high)) || (is_upper(low) && is_upper(high)) ||
                           (is_digit(low) && is_digit(high)));
}

using byte_set = std::bitset<256>;

// Without regard to case, members are read in lower case and stand for both.
uint8_t lower(uint8_t c) { return is_upper(c) ? uint8_t(c + 32) : c; }
void add_upper_case(byte_set& set) {
    for (size_t c = 'a'; c <= 'z'; ++c) set[c - 32] = set[c];
}

// Reads a set from behind its bracket and leaves `i` behind its end. The first member is always one,
// also a closing bracket; a set that is not closed takes the rest of the pattern.
byte_set read_set(std::string_view pattern, size_t& i, glob_dialect dialect) {
    byte_set set;
    if (i == pattern.size()) return set;
    const bool nocase = dialect == glob_dialect::engine_nocase;
    auto member = [&](size_t at) { return nocase ? lower(uint8_t(pattern[at])) : uint8_t(pattern[at]); };
    const bool negated = pattern[i] == (dialect == glob_dialect::q ? '^' : '!');
    if (negated) ++i;
    while (i < pattern.size()) {
        const uint8_t low = member(i);
        if (i + 2 < pattern.size() && pattern[i + 1] == '-' && is_range(low, member(i + 2), dialect)) {
            for (int c = int8_t(low); c <= int8_t(member(i + 2)); ++c) set.set(uint8_t(c));
            i += 3;
        } else {
            set.set(low);
            ++i;
        }
        if (i < pattern.size() && pattern[i] == ']') {
            ++i;
            break;
        }
    }
    if (nocase) add_upper_case(set);
    return negated ? ~set : set;
}

// In texts of a line or less most of memmem's time goes into its beginning. Here 16 places are looked at together,
// whether the first and the last byte stand there; `piece` has two bytes or more.
size_t find_in_short(std::string_view text, size_t from, std::string_view piece) {
    using sixteen = uint8_t __attribute__((vector_size(16)));
    if (text.size() < from + piece.size()) return std::string_view::npos;
    const char* t = text.data();
    const size_t behind = piece.size() - 1, places = text.size() - behind; // those from `from` on
    const auto is_here = [&](size_t i) {
        return t[i + 1] == piece[1] && std::memcmp(t + i + 1, piece.data() + 1, behind - 1) == 0;
    };
    if (text.size() - from <= few_bytes::most) {
        const uint32_t found = places_in_few(text.substr(from), piece);
        return found ? from + size_t(std::countr_zero(found)) : std::string_view::npos;
    }
    const sixteen first = sixteen{} + uint8_t(piece.front()), last = sixteen{} + uint8_t(piece.back());
    const auto look = [&](size_t at) {
        sixteen a, b;
        std::memcpy(&a, t + at, 16);
        std::memcpy(&b, t + at + behind, 16);
        const auto both = (a == first) & (b == last);
        uint64_t half[2];
        std::memcpy(half, &both, 16);
        for (size_t h = 0; h < 2; ++h) {
            for (uint64_t left = half[h]; left;) {
                const int byte = std::countr_zero(left) / 8;
                if (is_here(at + 8 * h + size_t(byte))) return at + 8 * h + size_t(byte);
                left &= ~(uint64_t{0xff} << 8 * byte);
            }
        }
        return std::string_view::npos;
    };
    const size_t begin = from;
    for (; from + 16 <= places; from += 16) {
        if (const size_t found = look(from); found != std::string_view::npos) return found;
    }
    if (from < places && from > begin) return look(places - 16); // some of them once more
    for (; from < places; ++from) {
        if (t[from] == piece.front() && t[from + behind] == piece.back() && is_here(from)) return from;
    }
    return std::string_view::npos;
}

} // namespace

glob::glob(std::string_view pattern, glob_dialect dialect) : pieces(1) {
    for (size_t i = 0; i < pattern.size();) {
        const uint8_t c = uint8_t(pattern[i++]);
        if (c == '*') {
            pieces.emplace_back();
            continue;
        }
        glob_piece& piece = pieces.back();
        byte_set set;
        bool is_set = true;
        if (c == '?') set.set();
        else if (c == '[') set = read_set(pattern, i, dialect);
        else if (dialect == glob_dialect::engine_nocase && is_lower(lower(c))) set.set(lower(c)), add_upper_case(set);
        else is_set = false;
        if (is_set) {
            piece.set_of.resize(piece.size() + 1);
            piece.sets.push_back(set);
            piece.set_of.back() = uint32_t(piece.sets.size());
        } else if (!piece.set_of.empty()) {
            piece.set_of.push_back(0);
        }
        piece.bytes.push_back(char(c));
    }
}

bool glob_piece::at(std::string_view text, size_t position) const {
    if (set_of.empty()) return bytes.empty() || std::memcmp(text.data() + position, bytes.data(), size()) == 0;
    for (size_t i = 0; i < size(); ++i) {
        const uint8_t c = uint8_t(text[position + i]);
        if (set_of[i] ? !sets[set_of[i] - 1][c] : c != uint8_t(bytes[i])) return false;
    }
    return true;
}

size_t find_bytes(std::string_view text, size_t from, std::string_view piece) {
    if (from > text.size()) return std::string_view::npos;
    if (piece.size() == 1) {
        const size_t found = find_byte(text.substr(from), piece.front());
        return found == std::string_view::npos ? found : from + found;
    }
    if (piece.size() > 1 && text.size() - from < 256) return find_in_short(text, from, piece);
    const void* found = memmem(text.data() + from, text.size() - from, piece.data(), piece.size());
    return found ? size_t(static_cast<const char*>(found) - text.data()) : std::string_view::npos;
}

size_t glob_piece::find(std::string_view text, size_t from) const {
    if (set_of.empty()) return find_bytes(text, from, bytes);
    for (; from + size() <= text.size(); ++from) {
        if (at(text, from)) return from;
    }
    return std::string_view::npos;
}

const glob& recent_glob(std::string_view pattern) {
    struct known {
        std::string text;
        glob pattern{text};
    };
    thread_local std::array<known, 16> all;
    const auto letter = [pattern](size_t i) { return i < pattern.size() ? size_t(uint8_t(pattern[i])) : 0; };
    const size_t some =
        pattern.size() << 16 | letter(1) << 8 | letter(pattern.size() / 2); // most begin and end with a star
    known& one = all[uint32_t(some * 0x9e3779b1) >> 28];
    if (one.text != pattern) {
        glob now(pattern); // memory may end here: both stay what they were, or neither
        one.text = pattern;
        one.pattern = std::move(now);
    }
    return one.pattern;
}

// The first piece holds the start and the last one the end; the others take the first place that is left.
bool glob::matches(std::string_view text) const {
    const glob_piece &first = pieces.front(), &last = pieces.back();
    if (pieces.size() == 1) return text.size() == first.size() && first.at(text, 0);
    if (text.size() < first.size() + last.size() || !first.at(text, 0) || !last.at(text, text.size() - last.size())) {
        return false;
    }
    const std::string_view middle = text.substr(0, text.size() - last.size());
    size_t from = first.size();
    for (size_t i = 1; i + 1 < pieces.size(); ++i) {
        const size_t found = pieces[i].find(middle, from);
        if (found == std::string_view::npos) return false;
        from = found + pieces[i].size();
    }
    return true;
}
