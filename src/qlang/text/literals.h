// Literals that begin like a number: numbers, dates, clocks, bytes, booleans, and vectors of them
// written with blanks between. The text ends where the literal does not continue.
#pragma once

#include <optional>
#include <string_view>

#include "mem/error.h"

// The longest literal at `pos`, which moves behind it. Nothing when it is malformed, an error when it is too
// long.
std::optional<ref> q_tok_literal(std::string_view text, size_t* pos);

// One element of a literal. Beside the plain forms, a form is the type code of a date or clock.
enum : uint8_t { Q_NUM_INTEGER, Q_NUM_FLOAT, Q_NUM_NULL, Q_NUM_INFINITY, Q_NUM_NEG_INFINITY };
struct q_tok_num {
    uint8_t form = Q_NUM_INTEGER;
    bool is_float = false; // floats, 0n and 0w, and months, which read as floats without their letter
    int64_t i = 0;         // a temporal value in the unit of its type
    double f = 0;          // a datetime's days too
};

// 1: an element, `pos` moved; 0: no number stands here; -1: a date or clock that does not exist.
int q_tok_magnitude(std::string_view text, size_t* pos, q_tok_num* out);
// Takes the letter behind an element where that element may carry it.
bool q_tok_type_letter(std::string_view text, size_t* pos, char* letter, const q_tok_num& element);

inline bool q_tok_byte_lit_starts(std::string_view text, size_t pos) {
    return pos + 1 < text.size() && text[pos] == '0' && text[pos + 1] == 'x';
}
