// Reads items of a column of any type: typed vectors, enumerations (their positions), strings and
// lists, slices included. For loops over many rows take `with_items` and the typed data instead.
#pragma once

#include "vec/str.h"
#include "vec/sym.h"

struct column_view {
    const tal_t* source;
    const void* data;
    int64_t len;
    int8_t type;
    uint8_t width; // bytes of an item

    explicit column_view(const tal_t* v)
        : source(v), data(tal_raw_data(v)), len(v->len), type(v->type), width(uint8_t(tal_width(v))) {}

    // The item as a whole number: integers, times, symbol ids, positions. A null of any width is
    // INT64_MIN, and so is a float that has no whole number in range.
    int64_t integer(int64_t i) const;
    // The item as a double; NaN for nulls and for what is no number.
    double real(int64_t i) const;
    bool is_null(int64_t i) const;
    // A string of a string vector, a symbol, or an item of a list that is text; else empty.
    std::string_view text(int64_t i) const;
    // A value of its own: a list's item shared, everything else boxed.
    ref item(int64_t i) const { return collection_elem(source, i); }
};

// True when every item of a list is a char vector: a q column of strings.
bool is_text_list(const tal_t* v);

// What an enumeration stands for: symbols, else positions. Installed by the language that has the
// globals; without one, positions.
extern ref (*tal_enum_image)(tal_t* enumeration);
// What stands in an enumeration where there is nothing: the place of the empty symbol, where its list has one, so that
// there are not two kinds of nulls; else the null of longs.
extern int64_t (*tal_enum_missing)(const tal_t* enumeration);
ref null_like(const tal_t* x); // the null of an atom's or a column's type
