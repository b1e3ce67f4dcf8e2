// Verbs and words on vectors of a few items, for loops that make them again and again: nothing but the loop over the items.
// Each answers false for other values, which go the general way to the same answer.
#pragma once

#include "interpreter/machine.h"

constexpr int64_t few_items = 64;
constexpr int64_t most_bytes = 4096; // of what is made by copying: a longer one is better changed where it lies

// A vector whose items lie in it, without a mark on them but that of nulls; null for symbols and all other values.
inline const tal_t* q_plain_vector(const val_out& x) {
    constexpr auto marks = uint32_t(tal_middle_without(~TAL_ATTR_HAS_NULLS)); // not the count
    const auto* v = reinterpret_cast<const tal_t*>(x.word);
    if (x.word < val::boxed || uint32_t(tal_middle(v)) & marks) return nullptr;
    return uint8_t(v->type - 1) < TAL_TIME && v->type != TAL_SYM ? v : nullptr;
}

// The same of symbols, whose ids have any width.
inline const tal_t* q_plain_names(const val_out& x) {
    const auto* v = reinterpret_cast<const tal_t*>(x.word);
    const bool names = x.word >= val::boxed && v->type == TAL_SYM && tal_mmod(v) == TAL_MMOD_HEAP;
    return names && !(v->attrs & ~(TAL_ATTR_HAS_NULLS | TAL_ATTR_SYM_WIDTH)) ? v : nullptr;
}

// Whether so many bytes of other items can be written over those of a vector.
inline bool q_gives_way(const tal_t* v, int64_t bytes) {
    constexpr uint64_t marks = tal_middle_without(~TAL_ATTR_HAS_NULLS);
    const bool plain = uint8_t(v->type - 1) < TAL_TIME && v->type != TAL_SYM;
    return plain && (tal_middle(v) & marks) == tal_held_once && int64_t(tal_block_bytes(v)) >= bytes;
}

// Arithmetic on longs and floats without nulls, comparisons of any two that are alike, and both for each vector of a short
// list (short_verbs.cpp). The answer is written over `room` where that has the size; it may be one of the two.
bool q_short_verb(tal_op op, const val_out& x, const val_out& y, ref& room);

bool q_short_any(val_out x, val& out);
bool q_short_all(val_out x, val& out);

bool q_short_where(val_out x, val& out);             // of booleans
bool q_short_not(val_out x, val& out);               // of booleans
bool q_short_places(val_out x, val_out y, val& out); // `x?y` of letters among others
template <bool Descending>
bool q_short_grade(val_out x, val& out); // `iasc x`, `idesc x` of numbers
bool q_short_max(val_out x, val& out);
bool q_short_min(val_out x, val& out);
bool q_short_sum(val_out x, val& out);
bool q_short_fill(val_out x, val_out y, val& out);   // `0^y`
bool q_short_shift(int64_t by, val_out x, val& out); // `prev x` by 1, `next x` by -1
// Symbols and vectors of them, one behind the other.
bool q_short_names(const val_out* parts, int64_t count, ref& joined);
// `x,y` and `x,y,z` of one type
bool q_short_join(const val_out& x, const val_out& y, ref& room);
bool q_short_join(const val_out* parts, int64_t count, ref& room);
inline bool q_short_join(val_out x, val_out y, val& out) {
    ref joined;
    return q_short_join(x, y, joined) && (out = val(std::move(joined)), true);
}
bool q_short_repeat(val_out n, val_out x, val& out); // `raze n#enlist x`
// `n#x`, `n _ x` where x has so many items, and the part of x that `n#from _ x` is.
bool q_short_take(val_out n, val_out x, val& out);
bool q_short_drop(val_out n, val_out x, val& out);
bool q_short_part(val_out n, val_out from, val_out x, val& out);
