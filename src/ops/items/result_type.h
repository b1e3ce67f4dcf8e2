// What comes out of two operands: one rule for each operation, from the classes of their types.
// Codes are those of vectors.
#pragma once

#include "vec/types.h"

// clang-format off
enum class tal_op : uint8_t {
    // The order carries meaning: is_compare takes the range from eq to ge, and is_choice
    // everything from min2 on. A new operation has to stand inside its own group.
    add, sub, mul, div, idiv, mod, xbar, xexp, xlog,
    eq, ne, lt, le, gt, ge,
    min2, max2, fill,
};
// clang-format on

inline constexpr bool is_compare(tal_op op) { return op >= tal_op::eq && op <= tal_op::ge; }
inline constexpr bool is_choice(tal_op op) { return op >= tal_op::min2; }

inline constexpr tal_type_t type_refused = tal_type_t(0);
// The refusals have separate values so that a caller can tell the reasons apart. A caller must
// test for all three before it uses the answer as a type.
inline constexpr tal_type_t type_needs_whole = tal_type_t(-1); // refused: a time moves by whole units only
inline constexpr tal_type_t type_from_finer = tal_type_t(-2);  // refused: a date cannot be taken from a timestamp

namespace result_type_detail {

constexpr type_class class_of(int8_t code) {
    switch (code) {
#define TAL_CLASS_CASE(code_, i_, u_, l_, letter_, name_, cls_, ...)                                                   \
    case code_: return type_class::cls_;
        TAL_TYPE_TABLE(TAL_CLASS_CASE)
#undef TAL_CLASS_CASE
    }
    // A code outside the table counts as a symbol. Symbols do not compute, so result_type refuses
    // such a code for arithmetic.
    return type_class::symbol;
}
constexpr int64_t unit_of(int8_t code) {
    switch (code) {
#define TAL_UNIT_CASE(code_, i_, u_, l_, letter_, name_, cls_, unit_)                                                  \
    case code_: return unit_;
        TAL_TYPE_TABLE(TAL_UNIT_CASE)
#undef TAL_UNIT_CASE
    }
    return 0;
}

struct kind {
    tal_type_t code;
    // Filled in from code, which must therefore be declared first; kind{TAL_I32} is enough to make
    // one.
    type_class cls = class_of(code);

    constexpr bool is(int8_t other) const { return code == other; }
    constexpr bool whole() const {
        return cls == type_class::integer || cls == type_class::byte || cls == type_class::boolean;
    }
    constexpr bool number() const { return whole() || cls == type_class::real; }
    constexpr bool chr() const { return cls == type_class::character; }
    constexpr bool instant() const { return cls == type_class::instant; }
    constexpr bool duration() const { return cls == type_class::duration; }
    constexpr bool temporal() const { return instant() || duration(); }
    constexpr bool computes() const { return number() || chr() || temporal(); }
};

// Expects two numbers. The first type of the list found on either side wins, so TAL_F32 with
// TAL_I64 gives TAL_F32. Without one of the three, all but a pair of TAL_U8 widen to TAL_I32: two
// booleans add up to an integer.
constexpr tal_type_t promote(kind a, kind b) {
    for (tal_type_t wide : {TAL_F64, TAL_F32, TAL_I64}) {
        if (a.is(wide) || b.is(wide)) return wide;
    }
    return a.is(TAL_U8) && b.is(TAL_U8) ? TAL_U8 : TAL_I32;
}
// The smaller unit can express both sides without loss. With equal units the type of b is taken.
constexpr tal_type_t finer(kind a, kind b) { return unit_of(a.code) < unit_of(b.code) ? a.code : b.code; }

constexpr tal_type_t of_add(kind a, kind b) {
    if (a.number() && b.number()) return promote(a, b);
    // Puts the time on the left. It calls itself once at most, since the exchanged pair no longer
    // meets the condition.
    if (b.temporal() && !a.temporal()) return of_add(b, a);
    if (a.temporal() && !b.temporal()) {
        // A datetime takes fractions, and whole numbers leave the other times as they are. A
        // TAL_F64 turns a date into a datetime; for the remaining times it is refused with a
        // reason of its own.
        if (a.is(TAL_DATETIME) || !b.is(TAL_F64)) return a.code;
        return a.is(TAL_DATE) ? TAL_DATETIME : type_needs_whole;
    }
    if (!a.temporal()) return a.is(TAL_F64) || b.is(TAL_F64) ? TAL_F64 : type_refused; // one is a char
    // Has to come before the next line, which refuses two instants in general.
    if (a.is(TAL_TIMESTAMP) && b.is(TAL_TIMESTAMP)) return TAL_TIMESPAN;
    if (a.is(TAL_DATETIME) || b.is(TAL_DATETIME) || (a.instant() && b.instant())) return type_refused;
    // What is left besides two durations is an instant with a duration, such as a date and a time,
    // and that makes a timestamp.
    return a.duration() && b.duration() ? finer(a, b) : TAL_TIMESTAMP;
}

constexpr tal_type_t of_sub(kind a, kind b) {
    // A char on the right counts as a TAL_I32: a date less a char stays a date, and TAL_U8 less a
    // char gives TAL_I32. From here on only a can be a char.
    if (b.chr()) return of_sub(a, kind{TAL_I32});
    if (a.number() && b.number()) return promote(a, b);
    if (a.temporal() && b.number()) return a.code;
    // A number less a time keeps the type of the time, but a TAL_F64 less an instant is refused.
    if (!a.temporal() && b.temporal()) return a.is(TAL_F64) && b.instant() ? type_refused : b.code;
    if (!a.temporal()) return b.is(TAL_F64) ? TAL_F64 : type_refused;
    if (a.instant() && b.instant()) {
        if (a.is(TAL_TIMESTAMP) && b.is(TAL_DATE)) return type_from_finer;
        if (a.code != b.code) return type_refused;
        // The distance between two moments is no moment: timestamps give a timespan, datetimes a
        // TAL_F64 and the others, such as dates, a TAL_I32 count of their units.
        return a.is(TAL_TIMESTAMP) ? TAL_TIMESPAN : a.is(TAL_DATETIME) ? TAL_F64 : TAL_I32;
    }
    if (a.is(TAL_DATETIME) || b.is(TAL_DATETIME)) return type_refused;
    return a.duration() && b.duration() ? finer(a, b) : TAL_TIMESTAMP;
}

constexpr tal_type_t of_mul(kind a, kind b) {
    if (a.number() && b.number()) return promote(a, b);
    if (b.temporal()) return a.temporal() ? type_refused : of_mul(b, a);
    if (!a.temporal()) return a.is(TAL_F64) || b.is(TAL_F64) ? TAL_F64 : type_refused;
    if (!b.is(TAL_F64)) return a.code;
    // A fraction of a date or datetime can still be held as a datetime; other times fall back to a
    // plain TAL_F64.
    return a.is(TAL_DATE) || a.is(TAL_DATETIME) ? TAL_DATETIME : TAL_F64;
}

constexpr tal_type_t of_mod(kind a, kind b) {
    // The left side decides first, so a real modulo a date never reaches the test for b.temporal()
    // below.
    if (a.cls == type_class::real) return b.is(TAL_DATE) || b.is(TAL_DATETIME) ? TAL_DATETIME : TAL_F64;
    if (a.temporal()) {
        if (b.temporal()) return type_refused;
        if (a.is(TAL_DATETIME)) return TAL_F64;
        if (b.is(TAL_F64)) return a.is(TAL_DATE) ? type_refused : TAL_F64;
        if (a.is(TAL_TIMESTAMP)) return TAL_TIMESPAN;
        // A remainder of an instant is a count and no moment: a date modulo 7 gives a TAL_I32. A
        // duration stays a duration.
        return a.instant() ? TAL_I32 : a.code;
    }
    if (b.temporal()) return b.code;
    if (a.chr() || b.chr()) return b.is(TAL_F64) ? TAL_F64 : type_refused;
    tal_type_t both = promote(a, b);
    return both == TAL_U8 ? TAL_I32 : both;
}

// Only the left side decides: a TAL_I64 divided by a TAL_F64 still gives TAL_I64.
constexpr tal_type_t of_idiv(kind a) {
    if (a.temporal()) return a.code;
    if (a.cls == type_class::real) return TAL_F64;
    return a.is(TAL_I64) ? TAL_I64 : TAL_I32;
}

constexpr tal_type_t of_xbar(kind a, kind b) {
    if (a.is(TAL_DATETIME) || b.cls == type_class::instant) return type_refused; // a moment is no width
    if (a.temporal()) return b.is(TAL_F64) ? type_refused : a.code;
    if (b.temporal()) return type_refused;
    if (a.cls == type_class::real || b.cls == type_class::real) return TAL_F64;
    // Only two alike TAL_I16 or TAL_I32 keep their type. Other pairs widen, so TAL_I16 with
    // TAL_I32 gives TAL_I64.
    return a.code == b.code && (a.is(TAL_I16) || a.is(TAL_I32)) ? a.code : TAL_I64;
}

// The lesser, the greater and the filled-in take the type that holds both sides.
constexpr tal_type_t of_choice(kind a, kind b) {
    // A time wins over whatever is no time, even over a TAL_F64.
    if (b.temporal() && !a.temporal()) return b.code;
    if (a.temporal() && !b.temporal()) return a.code;
    if (!a.temporal()) {
        // Ordered by precedence, so a char wins over each number. Two booleans match nothing here
        // and stay TAL_B8.
        for (tal_type_t wide : {TAL_CHARV, TAL_F64, TAL_F32, TAL_I64, TAL_I32, TAL_I16, TAL_U8}) {
            if (a.is(wide) || b.is(wide)) return wide;
        }
        return TAL_B8;
    }
    if (a.code == b.code) return a.code;
    if (a.duration() && b.duration()) return finer(a, b);
    // Puts the instant on the left, so that the next line has one case to judge.
    if (a.duration()) return of_choice(b, a);
    if (b.duration()) return a.is(TAL_TIMESTAMP) || a.is(TAL_DATETIME) ? b.code : type_refused;
    if (a.is(TAL_TIMESTAMP) || b.is(TAL_TIMESTAMP)) return TAL_TIMESTAMP;
    if (a.is(TAL_DATETIME) || b.is(TAL_DATETIME))
        return a.is(TAL_MONTH) || b.is(TAL_MONTH) ? type_refused : TAL_DATETIME;
    return TAL_DATE;
}

} // namespace result_type_detail

constexpr tal_type_t result_type(tal_op op, int8_t x, int8_t y) {
    using namespace result_type_detail;
    kind a{tal_type_t(x)}, b{tal_type_t(y)};
    bool alike = x == y && (x == TAL_SYM || x == TAL_GUID);
    // Symbols and guids are settled before the test of computes(), and only against their own
    // type: both compare, but only guids can be filled here.
    if (alike && (is_compare(op) || (op == tal_op::fill && x == TAL_GUID)))
        return is_compare(op) ? TAL_B8 : tal_type_t(x);
    if (!a.computes() || !b.computes()) return type_refused;
    switch (op) {
    case tal_op::add: return of_add(a, b);
    case tal_op::sub: return of_sub(a, b);
    case tal_op::mul: return of_mul(a, b);
    case tal_op::div: return TAL_F64;
    case tal_op::idiv: return of_idiv(a);
    case tal_op::mod: return of_mod(a, b);
    case tal_op::xbar: return of_xbar(a, b);
    case tal_op::xexp: return a.number() && b.number() ? TAL_F64 : type_refused;
    case tal_op::xlog: return a.is(TAL_DATETIME) || b.is(TAL_DATETIME) ? type_refused : TAL_F64;
    case tal_op::min2:
    case tal_op::max2:
    case tal_op::fill: return of_choice(a, b);
    // Only the six comparisons are left, and they answer booleans.
    default: return TAL_B8;
    }
}

// What holds the items of either side of a choice; refused where they have nothing in common.
constexpr tal_type_t type_of_either(int8_t x, int8_t y) {
    using namespace result_type_detail;
    if (x == y) return tal_type_t(x);
    if (!kind{tal_type_t(x)}.number() || !kind{tal_type_t(y)}.number()) return type_refused;
    // Relies on the codes of numbers rising with their width. Two equal types have returned above,
    // so TAL_F32 here is mixed with another number and goes to TAL_F64, unlike in promote.
    const tal_type_t wider = tal_type_t(x > y ? x : y);
    return wider == TAL_F32 ? TAL_F64 : wider;
}
