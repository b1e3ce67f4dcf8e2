/*
 * Answers words for atoms, short vectors and the values of variables, working on an item's kind
 * and payload directly. A quick_ function tests first whether its arguments are of the kinds that
 * it takes; then it puts the answer in `out` and gives true. False means that the call is not
 * decided here, as for a null in arithmetic. Vectors of a few numbers go through the code for
 * atoms or a plain loop. The words that change a variable find it by its symbol and write to it in
 * place, so their tests have to come before the first write.
 */
#include "qlang/run/quick_words.h"

#include <algorithm>

#include "ops/items/lanes.h"
#include "qlang/behaviour/append.h"
#include "qlang/run/in_place.h"
#include "qlang/run/short_vectors.h"
#include "qlang/run/whole_numbers.h"
#include "qlang/values/frame.h"
#include "qlang/values/function_value.h"
#include "qlang/values/globals.h"
#include "qlang/values/items.h"
#include "runtime/calendar.h"

namespace {

// A number as a float; false for nulls and for what is none.
bool as_float(q_out x, double* to) {
    // A NaN differs from itself, so a null float gives false. An infinite one passes, and callers
    // that can't use it must test for that.
    if (x.word == val::f64) return *to = std::bit_cast<double>(x.payload), *to == *to;
    *to = double(x.payload);
    return x.word == val::i64 && whole_numbers::is_finite(x.word, x.payload);
}

} // namespace

bool run::quick_type(q_out x, val& out) {
    const int type = x.word < val::boxed ? val::type_of(x.word) : q_type_num(reinterpret_cast<tal_t*>(x.word));
    return out = val(q_out{val::i16, type}), true;
}

// A few longs between two, as places on a board are.
static bool all_within(const tal_t* v, const tal_t* range, val& out) {
    if (!range || range->type != TAL_I64 || range->len != 2 || v->len > few_items) return false;
    ref all = tal_vec_of_len(TAL_B8, v->len);
    if (all.failed()) return false;
    const int64_t *from = tal_data<int64_t>(v), *limit = tal_data<int64_t>(range);
    // Both ends belong to the range: 0 7 8 within 0 7 gives true, true, false.
    for (int64_t i = 0; i < v->len; ++i) tal_data<uint8_t>(all)[i] = limit[0] <= from[i] && from[i] <= limit[1];
    return out = val(std::move(all)), true;
}

// Between two of its own kind.
bool run::quick_within(q_out x, q_out y, val& out) {
    x = look_at(x);
    if (const tal_t* v = q_plain_vector(x); v && v->type == TAL_I64) return all_within(v, q_plain_vector(y), out);
    const auto* range = reinterpret_cast<const tal_t*>(y.word);
    // y is known to be boxed before its length is read. Symbols are left out because their
    // payloads are numbers of names and say nothing about order.
    if (x.word >= val::boxed || x.word == val::sym || y.word < val::boxed || range->len != 2 ||
        range->type != -val::type_of(x.word))
        return false;
    if (x.word == val::f64) {
        const double one = std::bit_cast<double>(x.payload), *limit = tal_data<double>(range);
        // A float that is neither equal to a limit nor far from it is not decided here.
        const auto is_clear = [one](double limit) { return one == limit || far_apart(one, limit); };
        return one == one && is_clear(limit[0]) && is_clear(limit[1]) &&
               (out = val::of(limit[0] <= one && one <= limit[1]), true);
    }
    if (x.word == val::c8) {
        const ordered_letter one{uint8_t(x.payload)}, *const limit = tal_data<ordered_letter>(range);
        return out = val::of(limit[0] <= one && one <= limit[1]), true;
    }
    // Items of one byte are read as unsigned and wider ones as signed, then compared with the
    // payload as a long.
    return with_width(type_infos[range->type].width, [&]<class Item>(type_tag<Item>) {
        if constexpr (!std::is_integral_v<Item>) return false;
        else {
            using item = std::conditional_t<sizeof(Item) == 1, uint8_t, std::make_signed_t<Item>>;
            const item* limit = tal_data<item>(range);
            return out = val::of(limit[0] <= x.payload && x.payload <= limit[1]), true;
        }
    });
}

// Of a few numbers, one by one.
static bool powers(const tal_t* all, const q_out& power, val& out) {
    if ((all->type != TAL_I64 && all->type != TAL_F64) || !all->len || all->len > few_items) return false;
    ref made = tal_vec_of_len(TAL_F64, all->len);
    if (made.failed()) return false;
    for (int64_t i = 0; i < all->len; ++i) {
        val one;
        // The eight bytes of an item are taken as they are, which is the payload of a long as well
        // as of a float. The call comes back for a single atom, so it goes no deeper. One item
        // without an answer gives up all.
        if (!run::quick_power({uintptr_t(val::kind_of(-all->type)), tal_data<int64_t>(all)[i]}, power, one))
            return false;
        tal_data<double>(made)[i] = one.as_f64();
    }
    return out = val(std::move(made)), true;
}
bool run::quick_power(q_out x, q_out y, val& out) {
    if (const tal_t* const all = q_plain_vector(x); all && y.word < val::boxed) return powers(all, y, out);
    double base, power;
    if (!as_float(x, &base) || !as_float(y, &power) || std::isinf(power)) return false;
    const double result = power == 2 ? base * base : std::pow(base, power);
    // A root of a negative number, such as -1 to the power 0.5, is NaN and is not answered.
    return result == result && (out = val::of(result), true);
}

bool run::quick_signum(q_out x, val& out) {
    // The difference of the two comparisons is 1, 0 or -1, and the answer is a 32-bit number
    // whatever came in.
    const auto sign = [&](auto y) { return out = val(q_out{val::i32, (y > 0) - (y < 0)}), true; };
    const double real = std::bit_cast<double>(x.payload);
    if (x.word == val::f64) return real == real && sign(real);
    return x.word == val::i64 && whole_numbers::is_finite(x.word, x.payload) && sign(x.payload);
}

// A width that has a unit counts in units of what it cuts.
static int64_t width_for(q_out x, uintptr_t width_of) {
    // How many units of x one unit of the width makes: 60 for minutes that cut seconds, 1 for a
    // plain number or the same type. 0 refuses, as when the width's unit is no multiple of the
    // other.
    const type_info &cut = type_infos[-val::type_of(x.word)], &width = type_infos[-val::type_of(width_of)];
    if (width.cls != type_class::duration || x.word == width_of) return 1;
    return cut.unit_ns && width.unit_ns % cut.unit_ns == 0 ? width.unit_ns / cut.unit_ns : 0;
}
q_out run::only_bucket(q_out x, q_out y) {
    // The shift finds a high bit in either number, so both lie from 0 to 2^32 - 1 and 32-bit
    // division will do: 17 in buckets of 5 is 17 - 2 = 15. A width of 0 must not get to that
    // division and takes the other way.
    const bool small = x.word == val::i64 && y.word == val::i64 && !(uint64_t(x.payload | y.payload) >> 32);
    if (small && x.payload) return {val::i64, y.payload - uint32_t(y.payload) % uint32_t(x.payload)};
    return only_pair<quick_bucket>(x, y);
}
bool run::quick_bucket(q_out x, q_out y, val& out) {
    using whole_numbers::is_finite;
    x = look_at(x), y = look_at(y);
    double width, real;
    if (as_float(x, &width) && as_float(y, &real) && (x.word == val::f64 || y.word == val::f64)) {
        // A width of zero or less is made NaN and so refused by the next line.
        const double result = width > 0 ? bucket_of(real, width) : NAN;
        return result == result && (out = val::of(result), true);
    }
    const auto is_whole = [](q_out a) {
        return a.word < val::boxed && a.word != val::f64 && is_finite(a.word, a.payload);
    };
    if (!is_whole(x) || !is_whole(y) || x.word == val::c8) return false;
    const int type = result_type(tal_op::xbar, int8_t(-val::type_of(y.word)), int8_t(-val::type_of(x.word)));
    // Only where the result has y's own type may the start be put back under y's kind, as the last
    // line does.
    const int64_t unit = type > 0 && val::kind_of(-type) == y.word ? width_for(y, x.word) : 0;
    int64_t units;
    if (unit <= 0 || x.payload <= 0 || __builtin_mul_overflow(x.payload, unit, &units)) return false;
    int64_t start;
    // The remainder is never negative, so the start lies at or below y: -7 in buckets of 5 has
    // remainder 3 and gives -10. Close to the lowest long the subtraction can overflow, which is
    // refused.
    if (__builtin_sub_overflow(y.payload, floor_mod(y.payload, units), &start)) return false;
    return is_finite(y.word, start) && (out = val(q_out{y.word, start}), true);
}

// The table of a variable, with one more row or another one under a key.
static tal_t* with_row(const q_out& name, const q_out& row, bool insert) {
    // Tables are changed only through a symbol and not while evaluation is restricted. Null means
    // that no row was added.
    if (name.word != val::sym || row.word < val::boxed || tal_eval_get_restricted()) return nullptr;
    tal_t* const table = q_env_handle_at_hand(name.payload) ? q_env_handle_get(name.payload) : nullptr;
    const bool added = table && q_add_row_at_hand(name.payload, table, reinterpret_cast<tal_t*>(row.word), insert);
    return added ? table : nullptr;
}
bool run::quick_insert(q_out x, q_out y, val& out) {
    // Made before the table is changed: if memory fails here, no row has been inserted yet.
    ref number = tal_vec_of_len(TAL_I64, 1);
    const tal_t* const table = number.failed() ? nullptr : with_row(look_at(x), y, true);
    if (!table) return false;
    *tal_data<int64_t>(number) = q_count(table) - 1;
    return out = val(std::move(number)), true;
}
bool run::quick_upsert(q_out x, q_out y, val& out) {
    // The answer is the name itself, not the number of a row.
    return with_row(x = look_at(x), y, false) && (out = val(x), true);
}
bool run::quick_set(q_out x, q_out y, val& out) {
    // Below 0 is no symbol and 0 is the empty one; neither names a variable to set.
    const int64_t name = q_name_of(x);
    tal_t** const place = name > 0 ? q_env_handle_quiet(name) : nullptr;
    auto* const value = y.word < val::boxed ? nullptr : reinterpret_cast<tal_t*>(y.word);
    // The variable must have its place already, and both the old value and the new one must be
    // plain; nothing has been written up to here.
    if (!place || !is_plain(*place) || (value && !is_plain(value))) return false;
    out = val::of_sym(name);
    // The slot gets its own share of a boxed value. What q_set_slot gives back is held only to see
    // whether it failed.
    return !val(q_set_slot(*place, value ? val(share(value)) : val(y))).failed();
}
