// Short texts as whole numbers, so that they are grouped as those are. They are numbered as in a dictionary that has all texts of
// the letters from the lowest to the highest that occur: `a`, `aa`, `aaa`, `aab` ... So a greater text has a greater number, and
// texts of few letters lie as close together as what they spell.
#pragma once

#include <optional>

#include "ops/rows/pieces.h"
#include "vec/str.h"

class short_texts {
public:
    // Of a string vector. False where some text is too long for so many letters.
    bool open(tal_t* strings);
    // Longs that take no memory, but are worked out for whoever reads a block of them, as long as this is there.
    tal_t* numbers() const { return column; }
    ref texts_of(const tal_t* numbers) const;
    // The numbers of any texts, -1 where one is longer or has other letters.
    void look_up(const tal_str_t* texts, int64_t n, int64_t* to) const;

    struct alphabet {
        uint64_t lowest = 0, letters = 2;
        uint32_t longest = 1; // text
    };

private:
    ref strings;
    alphabet of;
    std::optional<column_in_pieces> made;
    tal_t* column = nullptr;
};
