// Verbs and words on vectors of a few items, for loops that make them again and again: nothing but the loop over the items.
// Each answers false for other values, which go the general way to the same answer.
#pragma once

#include <cstring>

#include "interpreter/machine.h"

constexpr int64_t few_items = 64;
constexpr int64_t most_bytes = 4096; // of what is made by copying: a longer one is better changed where it lies

// The header's middle without the count.
inline uint32_t tal_kind(const tal_t* v) {
    uint32_t kind;
    std::memcpy(&kind, &v->order, sizeof kind);
    return kind;
}

// A vector whose items lie in it, without a mark on them but that of nulls; null for symbols and all other values.
inline const tal_t* q_plain_vector(const val_out& x) {
    constexpr auto marks = uint32_t(tal_middle_without(~TAL_ATTR_HAS_NULLS)); // not the count
    const auto* v = reinterpret_cast<const tal_t*>(x.word);
    if (x.word < val::boxed || tal_kind(v) & marks) return nullptr;
    return uint8_t(v->type - 1) < TAL_TIME && v->type != TAL_SYM ? v : nullptr;
}

inline bool q_is_nothing(const val_out& x) { // `()`
    const auto* const v = reinterpret_cast<const tal_t*>(x.word);
    return x.word >= val::boxed && v->type == TAL_LIST && !v->len;
}

// The same of symbols, whose ids have any width.
inline const tal_t* q_plain_names(const val_out& x) {
    const auto* v = reinterpret_cast<const tal_t*>(x.word);
    const bool names = x.word >= val::boxed && v->type == TAL_SYM && tal_mmod(v) == TAL_MMOD_HEAP;
    return names && !(v->attrs & ~(TAL_ATTR_HAS_NULLS | TAL_ATTR_SYM_WIDTH)) ? v : nullptr;
}

// Whether it is a vector of this type without any mark.
inline bool is_plain_of(const tal_t* v, int8_t type) {
    constexpr auto looked_at = uint32_t(tal_middle_type | tal_middle_without(~0));
    return (tal_kind(v) & looked_at) == uint32_t(uint8_t(type)) << 16;
}
// Whether so many bytes of other items can be written over those of a vector, or of one with names for names. A large one is
// no place for few.
template <bool Names = false>
bool q_gives_way(const tal_t* v, int64_t bytes) {
    constexpr auto marks = uint32_t(tal_middle_without(~TAL_ATTR_HAS_NULLS)), width = uint32_t(TAL_SYM_W32) << 8;
    const bool fits = (v->type == TAL_SYM) == Names && uint8_t(v->type - 1) < TAL_TIME;
    if (!fits || v->rc != 1 || (tal_kind(v) & marks) != (Names ? width : 0)) return false;
    const auto room = int64_t(tal_block_bytes(v));
    return room >= bytes && room <= 2 * most_bytes;
}

// What a vector is whose items were written over. Mostly it is that already; else one store says so, as who reads more at
// once than was stored has to wait.
inline void q_set_kind(tal_t* v, int8_t type, uint8_t attrs) {
    const uint32_t kind = uint32_t(uint8_t(type)) << 16 | uint32_t(attrs) << 8 | v->order;
    if (tal_kind(v) != kind) std::memcpy(&v->order, &kind, sizeof kind);
}

// Where the items of an answer go: over those of the vector in `room`, where that gives way, or into a new one that takes its
// place. Until `done` it is still what it was, but for its items.
class q_items_over {
public:
    q_items_over(ref& room, int8_t type, int64_t n, bool over)
        : room(room), made(over ? ref() : tal_vec_of_len(type, n)), v(over ? room : made), n(n), type(type) {}
    // `kept` is not written over.
    q_items_over(ref& room, int8_t type, int64_t n, const val_out& kept = {})
        : q_items_over(room, type, n,
                       room && uintptr_t(room.get()) != kept.word && q_gives_way(room, n * tal_type_sizes[type])) {}
    bool failed() const { return made.failed(); }
    template <class Item>
    Item* items() const {
        return reinterpret_cast<Item*>(v + 1);
    }
    bool done(uint8_t attrs = 0) {
        q_set_kind(v, type, attrs);
        v->len = n;
        if (made) room = std::move(made);
        return true;
    }

private:
    ref &room, made;
    tal_t* const v;
    const int64_t n;
    const int8_t type;
};

// Arithmetic on longs and floats without nulls, comparisons of any two that are alike, and both for each vector of a short
// list (short_verbs.cpp). The answer is written over `room` where that has the size; it may be one of the two.
bool q_short_verb(tal_op op, const val_out& x, const val_out& y, ref& room);

// What a word says of the answer of a verb, as `sum x*y` (short_folds.cpp): nothing for other values. Null for other words.
using q_short_fold = val_out (*)(val_out x, val_out y);
q_short_fold q_short_fold_of(std::string_view word, tal_op op);
// The same for items that lie in no value, and for any number of them.
namespace short_items {
struct operand;
}
struct q_side_folds {
    val_out (*of_sides)(const short_items::operand& x, const short_items::operand& y) = nullptr;
    // `all x=items places`, of longs, where those are there and have no nulls.
    val_out (*at_places)(int64_t x, const int64_t* items, const int64_t* places, int64_t n) = nullptr;
};
const q_side_folds* q_side_folds_of(std::string_view word, tal_op op);

bool q_short_any(val_out x, val& out);
bool q_short_all(val_out x, val& out);

bool q_short_where(const val_out& x, const val_out&, ref& room);    // of booleans
bool q_short_not(val_out x, val& out);                              // of booleans
bool q_short_places(const val_out& x, const val_out& y, ref& room); // `x?y` of letters among others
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
bool q_short_join(const val_out* const* parts, int64_t count, ref& room);
bool q_short_repeat(val_out n, val_out x, val& out); // `raze n#enlist x`
// `n#x`, `n _ x` where x has so many items, and the part of x that `n#from _ x` is.
bool q_short_take(const val_out& n, const val_out& x, ref& room);
bool q_short_drop(const val_out& n, const val_out& x, ref& room);
bool q_short_part(int64_t n, int64_t from, const val_out& x, ref& room);

// What one of these makes, as a value of its own.
template <class Maker>
bool q_make_short(Maker&& maker, const val_out& x, const val_out& y, val& out) {
    ref made;
    return maker(x, y, made) && (out = val(std::move(made)), true);
}
