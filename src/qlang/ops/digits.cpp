// Numbers as digits: `10 vs 1234`, and the way back. With a list of bases each digit has its own, as hours, minutes and
// seconds have.
#include <algorithm>
#include <atomic>

#include "mem/extremes.h"
#include "ops/rows/depth.h"
#include "qlang/ops/vs_sv.h"
#include "qlang/values/items.h"
#include "qlang/values/match.h"
#include "runtime/pool.h"

namespace {

// A base for every digit, or one for each (a mixed radix).
struct radix {
    // Only the pointer is kept, without a reference, so x must outlive the radix. A positive type
    // code, that of a vector, means one base per digit.
    explicit radix(const tal_t* x) : of(x), each(x->type > 0) {}
    // A single base ignores i, while a list of bases needs i within its length.
    int64_t at(int64_t i) const { return each ? q_type_ivec_get(of, i) : q_type_as_i64(of); }
    const tal_t* of;
    bool each;
};

// Expects the code of a list or vector. digits_needed strips the sign first, so atoms pass there;
// decode passes row codes unchanged, so an atom among the rows is refused.
bool holds_digits(int8_t type) {
    return type == TAL_LIST || type == TAL_B8 || type == TAL_U8 || type == TAL_CHARV ||
           (type >= TAL_I16 && type <= TAL_I64);
}

// What counts of an item in digits: an int has 32 bits.
template <class T>
uint64_t whole(typename T::item x) {
    // An int of -1 becomes 4294967295, its 32 bits, while a short or a long of -1 is widened with
    // its sign to 64 set bits. A boolean counts as 0 or 1.
    if constexpr (T::code == TAL_B8) return x != 0;
    else if constexpr (T::code == TAL_I16 || T::code == TAL_I64) return uint64_t(int64_t{x});
    else return std::make_unsigned_t<typename T::item>(x);
}

// The numbers of an atom, or some of a vector.
template <class F>
void each_whole(tal_t* x, int64_t start, int64_t n, F&& f) {
    with_type(x->type, [&]<class T>(type_tag<T>) {
        // For types that are not integral, f is not called at all. For an atom it is called once,
        // and start and n are ignored.
        if constexpr (std::is_integral_v<typename T::item>) {
            if (tal_is_atom(x)) return f(whole<T>(atom_item<T>(x)));
            for (auto item : items<typename T::item>(x).subspan(size_t(start), size_t(n))) f(whole<T>(item));
        }
    });
}

// Digits that the widest number in y takes; -1 when y cannot be written in digits.
int64_t digits_needed(const radix& base, tal_t* y) {
    nesting level;
    if (!y || !holds_digits(int8_t(std::abs(y->type))) || level.too_deep()) return -1;
    int64_t most = 0;
    // The widest item anywhere in the nesting sets the width for all of them, so that the digits
    // can later be lined up in rows. One item that cannot be written spoils the whole list.
    if (y->type == TAL_LIST) {
        for (tal_t* item : std::span(tal_items(y), size_t(y->len))) {
            const int64_t digits = digits_needed(base, item);
            if (digits < 0) return -1;
            most = std::max(most, digits);
        }
        return most;
    }
    if (y->type > 0 && y->len == 0) return 0;
    // With a list of bases the width is their count, however large or small the numbers are.
    if (base.each) return base.of->len;
    std::atomic<uint64_t> most_of_all = 0;
    const bool done = parallel_range(tal_is_atom(y) ? 1 : y->len, [&](uint32_t, int64_t start, int64_t end) {
        // Each worker starts from the greatest number known so far and folds its own back in at
        // the end, so the order of the workers does not matter.
        uint64_t most = most_of_all;
        each_whole(y, start, end - start, [&](uint64_t n) { most = std::max(most, n); });
        keep_greatest(most_of_all, most);
    });
    uint64_t widest = done ? most_of_all.load() : 0; // nobody gets what comes of it
    // The digit is counted before the division, so 0 still takes one. 1234 in base 10 goes 123,
    // 12, 1, 0: four digits. The loop ends only for a base above 1, which q_digits_of checks
    // beforehand.
    do ++most;
    while (widest /= uint64_t(base.at(0)));
    return most;
}

// The last digit, which n loses.
int64_t take_digit(uint64_t& n, int64_t base) {
    // 1234 in base 10 leaves 123 in n and returns 4. A base of 0 or less takes all that is left
    // and empties n, so a leading 0 collects the overflow: bases 0 24 60 turn 1500 into 1 1 0.
    const uint64_t all = std::exchange(n, base > 0 ? n / uint64_t(base) : 0);
    return int64_t(base > 0 ? all - n * uint64_t(base) : all);
}

ref digits_of(const radix& base, uint64_t n, int64_t width) {
    ref out = tal_vec_of_len(TAL_I64, width);
    // Filled from the last digit back. What does not fit in the width is dropped: bases 24 60 turn
    // 1500 into 1 0, and the full day is lost.
    for (int64_t i = width; !out.failed() && i-- > 0;) tal_data<int64_t>(out)[i] = take_digit(n, base.at(i));
    return out;
}

// The last digits of many numbers, which lose them. What has 32 bits is divided by a multiplication, whose error is too
// small to reach the next whole number.
void take_digits(uint64_t* numbers, int64_t n, int64_t base, int64_t* out) {
    // n must be above 0, as max_element's result is read at once.
    const uint64_t most = *std::max_element(numbers, numbers + n);
    // Base 0 would divide by zero below and base 1 would wrap `part` to 0; larger numbers or bases
    // are beyond what the multiplication gets right. All of these take the plain division.
    if (base < 2 || uint64_t(base) > UINT32_MAX || most > UINT32_MAX) {
        for (int64_t i = 0; i < n; ++i) out[i] = take_digit(numbers[i], base);
        return;
    }
    // This is 2^64 / base, rounded up. The upper 64 bits of number * part are then the quotient:
    // for 1234 and base 10 that is 123, and the digit is 1234 - 1230 = 4.
    const uint64_t part = UINT64_MAX / uint64_t(base) + 1;
    for (int64_t i = 0; i < n; ++i) {
        const auto rest = uint64_t((unsigned __int128)(numbers[i]) * part >> 64);
        out[i] = int64_t(numbers[i] - rest * uint64_t(base));
        numbers[i] = rest;
    }
}

// A vector with items: the same digit of all its numbers is a row.
ref digits_of_each(const radix& base, tal_t* y, int64_t width) {
    constexpr int64_t block = 512;
    ref rows = tal_vec_of_len(TAL_LIST, width);
    // All rows are allocated before the parallel part, so the workers just fill their own stretch
    // of each row and never write to the same item.
    for (int64_t digit = 0; !rows.failed() && digit < width; ++digit) {
        ref row = tal_vec_of_len(TAL_I64, y->len);
        if (row.failed()) return row;
        tal_items(rows)[digit] = row.detach();
    }
    if (rows.failed()) return rows;
    const bool done = parallel_range(y->len, [&](uint32_t, int64_t start, int64_t end) {
        uint64_t numbers[block];
        for (int64_t at = start; at < end; at += block) {
            const int64_t some = std::min(block, end - at);
            each_whole(y, at, some, [to = numbers](uint64_t n) mutable { *to++ = n; });
            // Has to run from the last digit to the first, because take_digits leaves the
            // quotients in `numbers` for the next round.
            for (int64_t digit = width; digit-- > 0;)
                take_digits(numbers, some, base.at(digit), tal_data<int64_t>(tal_items(rows)[digit]) + at);
        }
    });
    // A stopped run leaves rows partly unfilled, so they are thrown away.
    if (!done) return q_err(Q_ERR_STOP);
    for (int64_t digit = 0; digit < width; ++digit) {
        // With a base above 0 a digit lies between 0 and base - 1 and cannot be null; a leftover
        // can have any 64 bits, those of a null included.
        if (base.at(digit) <= 0) tal_vec_mark_nulls(tal_items(rows)[digit]); // what was left of the number stands there
    }
    return rows;
}

// A list gives one row for each digit, with an item for each of its own.
ref encode(const radix& base, tal_t* y, int64_t width) {
    if (y->type < 0) {
        uint64_t number = 0;
        each_whole(y, 0, 1, [&](uint64_t n) { number = n; });
        return digits_of(base, number, width);
    }
    // Empty vectors go on to the list code below, where the loops over items do not run and each
    // row comes out empty.
    if (y->len && y->type != TAL_LIST) return digits_of_each(base, y, width);
    q_results encoded(y->len);
    for (int64_t i = 0; i < y->len && encoded.add(encode(base, tal_items(y)[i], width)); ++i) {
    }
    ref numbers = encoded.done_as_list();
    if (numbers.failed()) return numbers;
    // Turns the result on its side. For 12 and 345 in base 10, `numbers` holds 0 1 2 and 3 4 5,
    // and the rows become 0 3, 1 4 and 2 5.
    q_results rows(width);
    for (int64_t digit = 0; digit < width; ++digit) {
        q_results row(y->len);
        for (int64_t i = 0; i < y->len && row.add(q_item(tal_items(numbers)[i], digit)); ++i) {
        }
        if (!rows.add(row.done_as_list())) break;
    }
    return rows.done_as_list();
}

// Accepts atoms and vectors alike, unlike holds_digits.
bool is_real(int8_t type) { return type == TAL_F32 || type == TAL_F64 || type == -TAL_F32 || type == -TAL_F64; }

template <class Number>
Number item_as(const tal_t* x, int64_t i) {
    // An atom gives the same number for every i, which is how a single base serves all digits.
    if (x->type < 0) return is_real(x->type) ? Number(x->f64) : Number(q_type_as_i64(x));
    switch (x->type) {
    case TAL_F64: return Number(tal_data<double>(x)[i]);
    case TAL_F32: return Number(tal_data<float>(x)[i]);
    case TAL_B8:
    case TAL_U8:
    case TAL_CHARV: return Number(tal_data<uint8_t>(x)[i]);
    default: return Number(q_type_ivec_get(x, i));
    }
}

// ((d0 * b1 + d1) * b2 + d2) ..., integers wrapping at 64 bits. `digit(i)` is null for a null.
template <class Number, class Digit>
ref horner(const tal_t* base, int64_t n, Digit digit) {
    Number total = 0;
    // Bases 24 60 60 with digits 1 2 3 give 1, then 1 * 60 + 2 = 62, then 62 * 60 + 3 = 3723. The
    // first base multiplies a total of 0, so a finite one has no effect.
    for (int64_t i = 0; i < n; ++i) {
        const auto [items, at] = digit(i);
        // One null digit makes the whole number null, of the type the result would have had.
        if (tal_vec_is_null(items, at)) return tal_typed_null(std::is_same_v<Number, double> ? -TAL_F64 : -TAL_I64);
        total = total * item_as<Number>(base, i) + item_as<Number>(items, at);
    }
    if constexpr (std::is_same_v<Number, double>) return tal_f64(total);
    else return tal_i64(int64_t(total));
}

template <class Digit>
ref decode_one(const tal_t* base, bool real, int64_t n, Digit digit) {
    // Integers are summed unsigned, where overflow wraps by definition; signed overflow would be
    // undefined.
    return real ? horner<double>(base, n, digit) : horner<uint64_t>(base, n, digit);
}

// Digits run from the highest down. A simple vector gives one number; a list holds one row per
// digit and gives one number per column. `real` makes the result a float and is also switched on
// by float digits.
ref decode(tal_t* base, tal_t* y, bool real) {
    nesting level;
    if (level.too_deep()) return q_err(Q_ERR_STACK);
    if (base->type > 0 && base->len != y->len) return q_err(Q_ERR_LENGTH);
    using digit = std::pair<const tal_t*, int64_t>;
    if (y->type != TAL_LIST) {
        if (!holds_digits(y->type) && !is_real(y->type)) return q_err(Q_ERR_TYPE);
        return decode_one(base, real || is_real(y->type), y->len, [&](int64_t i) { return digit(y, i); });
    }
    if (y->len == 0) return real ? tal_f64(0) : tal_i64(0);
    tal_t** rows = tal_items(y);
    // The first row decides for all: either each row is a list or none is.
    const bool nested = rows[0]->type == TAL_LIST;
    bool even = true;
    for (int64_t i = 0; i < y->len; ++i) {
        const int8_t type = rows[i]->type;
        if ((type == TAL_LIST) != nested || (!holds_digits(type) && !(is_real(type) && type > 0)))
            return q_err(Q_ERR_TYPE);
        // Uneven rows are only noted here, so a wrong type in a later row is reported before
        // 'length.
        even &= rows[i]->len == rows[0]->len;
        real |= is_real(type);
    }
    if (!even) return q_err(Q_ERR_LENGTH);
    q_results out(rows[0]->len);
    for (int64_t c = 0; c < rows[0]->len; ++c) {
        ref number;
        if (nested) {
            // Gathers item c of each row into a list of digits and decodes that in turn, so
            // nesting of any shape ends in simple vectors or an error.
            q_results column(y->len);
            for (int64_t i = 0; i < y->len && column.add(q_item(rows[i], c)); ++i) {
            }
            ref digits = column.done_as_list();
            number = digits.failed() ? std::move(digits) : decode(base, digits, real);
        } else {
            // Walks down column c: base 10 with rows 1 2 and 3 4 gives 13 and 24.
            number = decode_one(base, real, y->len, [&](int64_t i) { return digit(rows[i], c); });
        }
        if (!out.add(std::move(number))) break;
    }
    if (nested) return out.done_as_list();
    // Without columns there is no number to take the type from, so the empty vector gets it from
    // `real`.
    return rows[0]->len ? out.done() : q_type_empty(real ? TAL_F64 : TAL_I64);
}

} // namespace

ref q_digits_of(tal_t* x, tal_t* y) {
    if (!q_type_is_int_atom(x) && !q_type_is_int_vec(x)) return q_err(Q_ERR_TYPE);
    const radix base(x);
    // A single base of 1 or less, a null included, would keep digits_needed from ending. A list of
    // bases is exempt because its width is fixed.
    if (!base.each && base.at(0) <= 1) return q_err(Q_ERR_DOMAIN);
    const bool below_zero = y->type == -TAL_I64 && y->i64 < 0 && !tal_atom_is_null(y);
    // A negative long in base 2 is written as its lower 63 bits, without the sign bit: -2 gives 62
    // ones and a 0.
    if (!base.each && base.at(0) == 2 && below_zero) return digits_of(base, uint64_t(y->i64) & INT64_MAX, 63);
    return q_unless_too_deep([&] {
        const int64_t width = digits_needed(base, y);
        return width < 0 ? q_err(Q_ERR_TYPE) : encode(base, y, width);
    });
}

ref q_from_digits(tal_t* x, tal_t* y) {
    const bool base = q_type_is_int_atom(x) || q_type_is_int_vec(x) || is_real(x->type);
    // Refusing atoms here lets decode read y->len at once. Unlike q_digits_of, this way back also
    // takes float bases.
    return base && y->type >= 0 && y->type <= TAL_SYM ? decode(x, y, is_real(x->type)) : q_err(Q_ERR_TYPE);
}
