// Patterns with `?`, sets in brackets and stars, matched byte by byte. A pattern is read once and
// then tried on any number of texts, from any thread.
#pragma once

#include <bitset>
#include <string>
#include <string_view>
#include <vector>

// q and the engine's own language read sets differently.
enum class glob_dialect : uint8_t {
    q,             // [^...] negates; ranges run within digits, within lower case or within upper case
    engine,        // [!...] negates; ranges are of any bytes
    engine_nocase, // and letters of ASCII match in both cases
};

// Where `piece` begins in the text, from a place on; npos where it does not occur.
size_t find_bytes(std::string_view text, size_t from, std::string_view piece);

// Whether a pattern is found as it stands: without sets and stars.
constexpr bool is_plain_pattern(std::string_view pattern) {
    return pattern.find_first_of("*?[") == std::string_view::npos;
}

// What stands between two stars: one element for each byte that it matches.
class glob_piece {
public:
    size_t size() const { return bytes.size(); }
    bool at(std::string_view text, size_t position) const; // text has size() bytes there
    size_t find(std::string_view text, size_t from) const; // npos when it does not occur

private:
    friend class glob;
    std::string bytes;            // the byte to match, where there is no set
    std::vector<uint32_t> set_of; // for each element 0 or the number of its set; empty when all are bytes
    std::vector<std::bitset<256>> sets;
};

class glob {
public:
    explicit glob(std::string_view pattern, glob_dialect dialect = glob_dialect::q);
    size_t stars() const { return pieces.size() - 1; }
    const glob_piece& piece(size_t i) const { return pieces[i]; } // stars() + 1 of them, some may be empty
    bool matches(std::string_view text) const;
    // Whether `like` takes it: with one star, or two around a piece.
    bool is_like() const { return stars() < 2 || (stars() == 2 && !piece(0).size() && !piece(2).size()); }

private:
    std::vector<glob_piece> pieces;
};

// The pattern of a text, read once by a loop that asks for the same few again and again. It is there until the next call.
const glob& recent_glob(std::string_view pattern);
