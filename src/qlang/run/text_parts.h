// What words make of each text of a long string vector (ops/rows/texts.h), without a value for any of them. Of a word that
// looks at letters one by one it is enough to know what it says of each of the 256. New texts are written over those of a
// `spent` vector where there is one, which may be the one that is read.
#pragma once

#include <array>
#include <initializer_list>
#include <optional>
#include <span>
#include <string_view>

#include "ops/rows/texts.h"

using letter_marks = std::array<uint8_t, 256>;

ref lengths_of(const tal_t* strings);
ref letters_kept(const tal_t* strings, const letter_marks& kept, tal_t* spent = nullptr);
enum class letters_ask : uint8_t { any, all, number, sum }; // of those that are marked; a sum is an int
ref letters_asked(letters_ask what, const tal_t* strings, const letter_marks& marks);
ref letters_added_up(const tal_t* strings, const int64_t* value); // value[c] for each c; nulls count nothing

// A text has pieces between separators, which are found from the left: the last one of "aaa" at "aa" is "a".
std::string_view last_piece(std::string_view text, std::string_view separator);
int64_t count_pieces(std::string_view text, std::string_view separator);
// One of each text, from the end where `at` is negative; an empty text where there is none.
ref piece_of_each(const tal_t* strings, std::string_view separator, int64_t at);
// All pieces, as a column for each place. Nothing where texts have more of them than others, or very many.
// The last column takes the place of the texts if they are `spent` (ops/rows/texts.h).
std::optional<ref> pieces_by_place(const tal_t* strings, std::string_view separator, tal_t* spent);
// All pieces of all texts, one behind the other.
ref pieces_of_all(const tal_t* strings, std::string_view separator);
ref pieces_counted(const tal_t* strings, std::string_view separator);

enum class matches_ask : uint8_t { first, last, number }; // the places of two, null where there is none
ref matches_asked(matches_ask what, const tal_t* strings, std::string_view wanted); // which is not empty

// `n#'texts` and `n _'texts` for one number or one for each text. Nothing for numbers that are null or very large.
std::optional<ref> taken_of_each(const tal_t* strings, const tal_t* numbers, tal_t* spent = nullptr);
std::optional<ref> dropped_of_each(const tal_t* strings, const tal_t* numbers);

// to[c] in the place of the letter c that each text has there. Nothing where one is too short.
std::optional<ref> letter_changed_of_each(const tal_t* strings, int64_t at, const char* to, tal_t* spent = nullptr);

ref reversed_texts(const tal_t* strings, tal_t* spent = nullptr);
// `x,'y` and `?[flags;x;y]`, of string vectors or of one text that stands in all rows.
ref joined_by_row(std::span<const tal_t* const> columns, std::string_view separator = {}, tal_t* spent = nullptr);
inline ref joined_by_row(std::initializer_list<const tal_t*> columns, tal_t* spent = nullptr) {
    return joined_by_row(std::span(columns.begin(), columns.size()), {}, spent);
}
ref chosen_by_row(const tal_t* flags, const tal_t* x, const tal_t* y, tal_t* spent = nullptr);
