// Short texts as whole numbers, so that they are grouped as those are. They are numbered as in a dictionary that has all
// texts of the letters from the lowest to the highest that occur: `a`, `aa`, `aaa`, `aab` ... So a greater text has a
// greater number, and texts of few letters lie as close together as what they spell.
#pragma once

#include <initializer_list>
#include <optional>

#include "ops/rows/pieces.h"
#include "vec/str.h"

// The letters that texts are made of, and as what numbers those are told apart.
struct text_alphabet {
    uint64_t lowest = 0, letters = 2;
    uint32_t longest = 1; // text

    // Of string vectors. Nothing where some text is too long for so many letters.
    static std::optional<text_alphabet> of(std::initializer_list<const tal_t*> columns);
    void numbers(const tal_str_t* texts, int64_t n, int64_t* to) const; // of those it was made of
    void look_up(const tal_str_t* texts, int64_t n, int64_t* to) const; // of any, -1 for others
};

class short_texts {
public:
    bool open(tal_t* strings); // false where they have no alphabet
    // Longs that take no memory, but are worked out for whoever reads a block of them, as long as this is there.
    tal_t* numbers() const { return column; }
    ref texts_of(const tal_t* numbers) const;
    const text_alphabet& alphabet() const { return of; }

private:
    ref strings;
    text_alphabet of;
    std::optional<column_in_pieces> made;
    tal_t* column = nullptr;
};
