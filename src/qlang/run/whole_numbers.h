// Verbs on two atoms that are counted and compared by the bits of their items: whole numbers, moments, letters, symbols.
// What they make, and whether they can do it here at all, stands in one table for each verb.
#pragma once

#include <bit>
#include <cmath>

#include "interpreter/machine.h"
#include "ops/items/compare.h"

// An atom without its box, where it has one; anything else as it is, borrowed.
inline val_out look_at(tal_t* v) {
    if (v->type == -TAL_SYM) return {val::sym, v->i64};
    if (const val::kind kind = v->attrs & ~TAL_ATTR_NOREF ? val::none : val::kind_of(v->type); kind != val::none) {
        const int width = type_infos[-v->type].width;
        if (width == 8) return {kind, v->i64};
        if (width < 4) return {kind, width == 1 ? v->u8 : int16_t(v->i64)};
        if (v->i64 == int32_t(v->i64)) return {kind, v->i64};
    }
    return {uintptr_t(v), 0};
}
inline val_out look_at(val_out x) { return x.word < val::boxed ? x : look_at(reinterpret_cast<tal_t*>(x.word)); }

namespace whole_numbers {

// What has no null and no infinity is never at its end.
constexpr int64_t end_of(uintptr_t kind) {
    const type_info& type = type_infos[-val::type_of(kind)];
    if (type.width == 1) return INT16_MAX;
    return type.width == 2 ? INT16_MAX : type.width == 4 ? INT32_MAX : INT64_MAX;
}
inline constexpr auto ends = [] {
    std::array<int64_t, val::boxed> all{};
    for (int kind = val::i64; kind < int(val::boxed); ++kind) all[size_t(kind)] = end_of(uintptr_t(kind));
    return all;
}();
inline bool is_finite(uintptr_t kind, int64_t x) { // between both ends
    const auto end = uint64_t(ends[kind]);
    return uint64_t(x) + end - 1 < 2 * end - 1;
}

constexpr uint8_t made_by(tal_op op, int8_t x, int8_t y) { // types of vectors
    const auto is_number = [](int8_t type) {
        const type_class of = type_infos[type].cls;
        return of == type_class::integer || of == type_class::byte || of == type_class::boolean;
    };
    const auto counts = [&](int8_t type) { return type != TAL_SYM && type != TAL_CHARV; };
    const auto is_real = [](int8_t type) { return type_infos[type].cls == type_class::real; };
    const bool numbers = is_number(x) && is_number(y), alike = x == y;
    if (is_real(x) || is_real(y) || op == tal_op::div) return val::none;
    if (is_compare(op)) return alike || numbers ? val::b8 : val::none;
    if (!counts(x) || !counts(y)) return val::none;
    if (!is_number(x) && !is_number(y)) { // two moments, in one unit
        const auto lasts = [](int8_t type) { return type_infos[type].cls == type_class::duration; };
        const bool later = op == tal_op::add && (lasts(x) || lasts(y)), earlier = op == tal_op::sub && lasts(y);
        const bool in_units = type_infos[x].unit_ns && type_infos[x].unit_ns == type_infos[y].unit_ns;
        const bool either = op == tal_op::sub || op == tal_op::min2 || op == tal_op::max2;
        if (!(alike && either) && !(in_units && (later || earlier))) return val::none;
    } else if (!numbers && (op == tal_op::min2 || op == tal_op::max2)) {
        return val::none;
    }
    const int type = result_type(op, x, y);
    return type > 0 && type != TAL_U8 && !is_real(int8_t(type)) ? val::kind_of(-type) : val::none;
}
template <tal_op Op>
constexpr auto made = [] {
    std::array<std::array<uint8_t, val::boxed>, val::boxed> all{};
    for (int x = val::i64; x < int(val::boxed); ++x)
        for (int y = val::i64; y < int(val::boxed); ++y)
            all[size_t(x)][size_t(y)] =
                made_by(Op, int8_t(-val::type_of(uintptr_t(x))), int8_t(-val::type_of(uintptr_t(y))));
    return all;
}();

// Numbers below a limit are at no end, nor is what they make. For each two kinds there is that limit, a power of two,
// and in its low bits the kind that they make; 0 where there is none.
constexpr uint64_t kind_bits = val::boxed - 1;
static_assert((val::boxed & kind_bits) == 0);
template <tal_op Op>
constexpr auto small = [] {
    std::array<uint64_t, val::boxed * val::boxed> all{};
    for (uint64_t x = val::i64; x < val::boxed; ++x) {
        for (uint64_t y = val::i64; y < val::boxed; ++y) {
            const uint64_t kind = made<Op>[x][y];
            const auto bits = [](uint64_t of) { return int(std::bit_width(uint64_t(end_of(of)))); };
            const auto given = [&](uint64_t of) {
                return type_infos[-val::type_of(of)].width == 1 ? 63 : bits(of);
            }; // a byte has no end
            const int least = int(std::min({bits(kind), given(x), given(y)})) - 2;
            if (kind)
                all[x * val::boxed + y] =
                    kind | 1ULL << (Op == tal_op::mul ? std::min(int(bits(kind)) / 2, least) : least);
        }
    }
    return all;
}();

// The same limit for what is compared with longs.
inline constexpr auto near_longs = [] {
    std::array<int64_t, val::boxed> all{};
    for (uint64_t x = val::i64; x < val::boxed; ++x)
        if (made<tal_op::lt>[x][val::i64]) all[x] = int64_t(1) << (std::bit_width(uint64_t(end_of(x))) - 2);
    return all;
}();

} // namespace whole_numbers

inline bool is_null_atom(const val_out& x) { // of one without its box
    if (x.word == val::f64) return std::isnan(std::bit_cast<double>(x.payload));
    if (x.word == val::sym) return x.payload == 0;
    if (x.word == val::c8) return x.payload == ' ';
    return x.payload == -whole_numbers::ends[x.word] - 1; // which no byte or boolean is
}

// Dividing numbers of 32 bits by a small one that is known before takes no division.
constexpr int most_divisor = 4095;
inline constexpr auto reciprocals = [] {
    std::array<uint64_t, most_divisor + 1> all{};
    for (uint64_t by = 2; by <= most_divisor; ++by) all[by] = ~uint64_t(0) / by + 1;
    return all;
}();
inline int64_t upper_half(uint64_t x, uint64_t y) {
    __extension__ using wide = unsigned __int128;
    asm("" : "+r"(y)); // else the compiler multiplies three times, as it knows that y is no negative number either
    return int64_t(wide(x) * y >> 64);
}
inline int64_t quotient_of(uint32_t x, int64_t by) { return upper_half(reciprocals[size_t(by)], x); }
inline int64_t remainder_of(uint32_t x, int64_t by) { return upper_half(reciprocals[size_t(by)] * x, uint64_t(by)); }

constexpr bool has_small(tal_op op) {
    return op == tal_op::add || op == tal_op::sub || op == tal_op::mul || op == tal_op::idiv || op == tal_op::mod;
}
// `both` is what the table says of the two kinds. Its low bits do no harm beside the limit, which is far from any end.
template <tal_op Op>
[[gnu::always_inline]] inline bool on_limited(uint64_t both, int64_t a, int64_t b, val_out& out) {
    using namespace whole_numbers;
    constexpr bool divides = Op == tal_op::idiv || Op == tal_op::mod;
    int64_t result = 0;
    if (divides && __builtin_expect(uint64_t(a) < std::min<uint64_t>(both, UINT32_MAX), 1) &&
        __builtin_expect(uint64_t(b) - 2 <= most_divisor - 2, 1))
        result = Op == tal_op::mod ? remainder_of(uint32_t(a), b) : quotient_of(uint32_t(a), b);
    else if (__builtin_expect(((uint64_t(a) + both) | (uint64_t(b) + both)) >= 2 * both, 0)) return false;
    else if constexpr (Op == tal_op::add) result = a + b;
    else if constexpr (Op == tal_op::sub) result = a - b;
    else if constexpr (Op == tal_op::mul) result = a * b;
    else if (b <= 0) return false;
    else result = Op == tal_op::mod ? a % b + (a % b < 0 ? b : 0) : a / b - (a % b < 0);
    // Most often it has that kind already. Then the next one to read it need not wait for the table's answer.
    const uint64_t kind = both & kind_bits;
    if (__builtin_constant_p(kind) || __builtin_expect(out.word != kind, 0)) out.word = kind;
    out.payload = result;
    return true;
}
// Ints, and days from a date on, need no table, as the compiler knows what it says of them.
template <tal_op Op>
[[gnu::always_inline]] inline bool on_small(const val_out& x, const val_out& y, val_out& out) {
    using whole_numbers::small;
    constexpr uint64_t of_ints = small<Op>[val::i32 * val::boxed + val::i32];
    constexpr uint64_t of_days = small<Op>[val::date * val::boxed + val::i64];
    if (__builtin_expect(x.word == val::i32, 1) && __builtin_expect(y.word == val::i32, 1))
        return on_limited<Op>(of_ints, x.payload, y.payload, out);
    if (of_days && __builtin_expect(x.word == val::date, 0) && y.word == val::i64)
        return on_limited<Op>(of_days, x.payload, y.payload, out);
    return __builtin_expect((x.word | y.word) < val::boxed, 1) &&
           on_limited<Op>(small<Op>[x.word * val::boxed + y.word], x.payload, y.payload, out);
}

// False when the verb has to be called: for nulls, infinities, other units and whatever has a box.
template <tal_op Op>
[[gnu::always_inline]] inline bool on_whole(const val_out& x, const val_out& y, val_out& out) {
    using namespace whole_numbers;
    if (x.word >= val::boxed || y.word >= val::boxed) return false;
    const uintptr_t kind = made<Op>[x.word][y.word];
    if (!kind) return false;
    if constexpr (is_compare(Op)) {
        if (x.word == val::sym && Op != tal_op::eq && Op != tal_op::ne) { // in the order of their texts
            val below;
            on_longs<Op>(sym_order(x.payload, y.payload), 0, below);
            out.word = val::b8;
            return out.payload = below.bits(), true;
        }
        if (x.word != y.word && (!is_finite(x.word, x.payload) || !is_finite(y.word, y.payload))) return false;
    } else if (!is_finite(x.word, x.payload) || !is_finite(y.word, y.payload)) {
        return false;
    }
    int64_t result = 0;
    if constexpr (Op == tal_op::add || Op == tal_op::sub || Op == tal_op::mul) {
        const bool over = Op == tal_op::add   ? __builtin_add_overflow(x.payload, y.payload, &result)
                          : Op == tal_op::sub ? __builtin_sub_overflow(x.payload, y.payload, &result)
                                              : __builtin_mul_overflow(x.payload, y.payload, &result);
        if (over) return false;
    } else {
        val answer;
        const bool letters = is_compare(Op) && x.word == val::c8;
        const auto number = [&](int64_t a) { return letters ? ordered_letter{uint8_t(a)}.place() : a; };
        if (!on_longs<Op>(number(x.payload), number(y.payload), answer) || answer.is(val::f64)) return false;
        result = answer.bits();
    }
    if (!is_compare(Op) && !is_finite(kind, result)) return false;
    out.word = kind;
    out.payload = result;
    return true;
}
