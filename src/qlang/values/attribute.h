// Attributes: what is known of a vector's order and values. `s` sorted, `u` unique, `p` parted, `g` grouped.
//
//              vector                      enumeration            list, dictionary, table
//   s          TAL_ATTR_SORTED             the letter, in the     TAL_ATTR_SORTED
//   u p g      a hash index (ops/index/index.h)  word of its domain     never
//
// Appending keeps them where they still hold (ops/rows/write.h); every other write drops them.
#pragma once

#include "qlang/values/type_letters.h"

char q_attr_letter(const tal_t* x);  // 0 for none
uint8_t q_attr_byte(const tal_t* x); // as files and messages have it: 0 none, 1 s, 2 u, 3 p, 4 g

ref q_attr_set_letter(char letter, tal_t* x); // `` `s#x ``; 0 removes. 's-fail and 'u-fail when it does not hold
// An attribute that came with a value. `s` is believed; the others are built, and left out where they do not hold.
ref q_attr_rebuild(ref x, char letter);
// One of u, p and g that is known to hold: what searches need is built when they need it.
ref q_attr_believed(ref x, char letter);
// Any attribute, for an enumeration of values that have it.
inline ref q_attr_carried(ref x, char letter) {
    return letter == 's' ? q_attr_rebuild(std::move(x), 's') : q_attr_believed(std::move(x), letter);
}
ref q_attr_stamp_byte(ref x, uint8_t byte);

ref q_attr_set_dispatch(tal_t* letter, tal_t* x); // `` `s#x ``
ref q_attr(tal_t* x);                             // `attr, -2!x`
ref q_attr_stamp_sorted(tal_t* x);
ref q_attr_stamp_parted(tal_t* x);
