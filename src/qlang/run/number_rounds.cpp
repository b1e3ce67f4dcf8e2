/*
 * Runs an iterator over an arithmetic function in a plain loop while the values stay numbers.
 * q_iterate_numbers wraps the code in an arithmetic, which keeps the held arguments in their
 * places, and picks repeated, folded or each by the iterator and the shape of the arguments. A
 * round that gives no number ends the loop at once. The answer counts only when the result is
 * true.
 */
#include "qlang/run/number_rounds.h"

#include "qlang/behaviour/number_items.h"
#include "qlang/run/function_values.h"
#include "qlang/run/lambda.h"
#include "qlang/run/register_items.h"

namespace {

constexpr int64_t few = 64; // turns and items: more are worth what it takes to begin

// Null refuses atoms, more than 64 items, and empty lists, which have no item to begin a fold with
// or to give an answer its type.
const tal_t* few_items_of(const q_out& x) {
    const auto* const v = reinterpret_cast<const tal_t*>(x.word);
    const bool fits = x.word >= val::boxed && v->type > 0 && val::kind_of(-v->type) && v->len && v->len <= few;
    return fits ? v : nullptr;
}
q_out item_at(const q_out& list, int64_t i) { return on_registers::item_of(list, {val::i64, i}); }
// One comparison checks both ends: a word of 0 wraps to the largest unsigned value when 1 is taken
// off, and so fails just as boxed and all above it do.
bool is_number(const q_out& x) { return x.word - 1 < val::boxed - 1; }

// The function with what it holds, and room for the rest.
class arithmetic {
public:
    // Bit i of holds says that place i is given already. With 3 parameters and holds 0b101, places
    // 0 and 2 take held[0] and held[1], and open is {1} with a count of 1.
    arithmetic(const q_code& code, const q_out* held, unsigned holds) : code(code) {
        for (int place = 0; place < code.params; ++place) {
            if (holds >> place & 1) all.set(place, *held++);
            else open[count++] = uint8_t(place);
        }
    }
    q_out operator()(const q_out& x) { return all.set(open[0], x), q_compute(code, all, ~0u); }
    // y is set first because the call with x computes at once; held places keep their values from
    // round to round.
    q_out operator()(const q_out& x, const q_out& y) { return all.set(open[1], y), (*this)(x); }

    int count = 0; // of the open places

private:
    const q_code& code;
    q_bare_arguments all;
    uint8_t open[q_bare_arguments::most];
};

// `n f/x` and `condition f/x`
q_out repeated(arithmetic& f, const q_out& until, q_out x) {
    if (until.word == val::i64) {
        // As unsigned, a negative count is above 64 too and is refused; 0 passes and gives x back
        // untouched.
        if (uint64_t(until.payload) > uint64_t(few)) return {};
        for (int64_t left = until.payload; left && is_number(x); --left) x = f(x);
        return x;
    }
    const q_code* const asked =
        until.word < val::boxed ? nullptr : q_code_taking(reinterpret_cast<tal_t*>(until.word), 1);
    if (!asked || !asked->computes) return {};
    arithmetic condition(*asked, nullptr, 0);
    // The condition is asked before f runs, so x may come back unchanged. After 64 rounds without
    // an end the result is empty.
    for (int64_t left = few; left && is_number(x); --left, x = f(x)) {
        const q_out more = condition(x);
        if (more.word != val::b8) return {};
        if (!more.payload) return x;
    }
    return {};
}

// `x f/y` and `f/y`
q_out folded(arithmetic& f, const q_out* first, const q_out& list) {
    const int64_t count = reinterpret_cast<const tal_t*>(list.word)->len;
    q_out now = first ? *first : item_at(list, 0);
    // Without a first value item 0 is the start and i begins at 1: 5 6 7 gives f(f(5;6);7), and a
    // single item comes back without a call.
    for (int64_t i = !first; i < count && is_number(now); ++i) now = f(now, item_at(list, i));
    return now;
}

// `f each x`, `x f'y`, `x f/:y` ...
bool each(arithmetic& f, const q_out* given, int n, unsigned mask, val& answer) {
    const tal_t* lists[2] = {};
    int64_t count = -1;
    for (int j = 0; j < n; ++j) {
        // A number serves every round as it is. If there is no list at all, count stays -1, the
        // loop is skipped and the result is false.
        if (is_number(given[j])) continue;
        lists[j] = mask >> j & 1 ? few_items_of(given[j]) : nullptr;
        if (!lists[j] || (count >= 0 && lists[j]->len != count)) return false;
        count = lists[j]->len;
    }
    ref all;
    for (int64_t i = 0; i < count; ++i) {
        const auto item = [&](int j) { return lists[j] ? item_at(given[j], i) : given[j]; };
        const q_out x = n == 1 ? f(item(0)) : f(item(0), item(1));
        if (!is_number(x)) return false;
        // The first result settles the type of the column. A later one that does not fit drops the
        // column, and answer has not been touched by then.
        if (!all) {
            all = tal_column_new(int8_t(-val::type_of(x.word)), count);
            if (all.failed()) return false;
            all->len = 0;
        }
        if (!takes_plain(all, x)) return false;
        write_behind(all, x);
    }
    return count > 0 && (answer = val(std::move(all)), true);
}

} // namespace

bool q_iterate_numbers(q_iter_id iter, const q_code& code, const q_out* given, int n, unsigned holds, val& answer) {
    const int held = std::popcount(holds), left = n - held;
    const q_out* const x = given + held;
    if (holds >> code.params || code.params - held < 1) return false;
    arithmetic f(code, given, holds);
    if (iter == Q_OVER) {
        if (left > 2 || f.count > 2) return false;
        const q_out& list = x[left - 1];
        // With one open place and a number on the right, x[0] is a count or a condition; a fold
        // needs two open places and a list.
        const bool repeats = f.count == 1 && left == 2 && is_number(x[1]);
        if (!repeats && (f.count != 2 || !few_items_of(list) || (left == 2 && !is_number(x[0])))) return false;
        answer = repeats ? repeated(f, x[0], x[1]) : folded(f, left == 2 ? x : nullptr, list);
        return !answer.is(val::none);
    }
    // Bit j lets argument j be a list: 3 is both, 2 the right one, 1 the left one. 0 stands for
    // other iterators, which are refused.
    const unsigned mask = iter == Q_EACH ? 3 : iter == Q_EACH_RIGHT ? 2 : iter == Q_EACH_LEFT ? 1 : 0;
    return mask && left == f.count && left <= 2 && (iter == Q_EACH || left == 2) && each(f, x, left, mask, answer);
}
