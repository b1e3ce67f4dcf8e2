// How an expression is put together: each call finds the loop for the types of its inputs, once.
#include "ops/expression/expression.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "ops/items/cast.h"
#include "ops/items/compare.h"
#include "ops/rows/gather.h"
#include "vec/str.h"

namespace {

// Values that are not atoms count as equal only when they are one object; so do guids, whose value
// is not in i64.
bool same_value(const tal_t* a, const tal_t* b) {
    if (a == b) return true;
    return a && b && tal_is_atom(a) && a->type == b->type && a->type != -TAL_GUID && a->i64 == b->i64;
}

// The same comparison with its operands exchanged.
tal_op turned(tal_op op) {
    // Needed where a constant stands on the left: 5 < x is read as x > 5.
    switch (op) {
    case tal_op::lt: return tal_op::gt;
    case tal_op::gt: return tal_op::lt;
    case tal_op::le: return tal_op::ge;
    case tal_op::ge: return tal_op::le;
    default: return op;
    }
}

// Text lies outside this range, so callers that admit it ask for TAL_STR separately.
bool has_items(int8_t type) { return type > 0 && type <= TAL_TIME; }

// ---- statistics -----------------------------------------------------------------------------------------------

std::atomic<uint64_t> complete; // expressions of which every step has a loop
struct refusal_count {
    const char* reason;
    std::atomic<uint64_t> expressions = 0;
} by_text{"str"}, by_constant{"const"}, by_other{"other"};

void print_counts() {
    std::fprintf(stderr, "expr_compile ok=%llu\n", (unsigned long long)complete.load());
    for (const refusal_count* refusal : {&by_text, &by_constant, &by_other}) {
        if (const uint64_t n = refusal->expressions)
            std::fprintf(stderr, "expr_compile bail %-10s %llu\n", refusal->reason, (unsigned long long)n);
    }
}

// Setting the variable to any value, even 0, turns the counting on. It is settled once at start,
// and stays off if the exit handler cannot be registered.
const bool counts = std::getenv("TAL_EXPR_STATS") && std::atexit(print_counts) == 0;

} // namespace

expression::~expression() {
    // This relies on the order of kind, where the ways to compute follow the constant. An
    // expression of bare columns and constants is not counted.
    const auto computes = [](const step& s) { return s.how > kind::constant; };
    if (counts && !was_refused && std::ranges::any_of(steps, computes)) ++complete;
}

int expression::refuse(inputs operands) {
    if (std::exchange(was_refused, true) || !counts) return refused; // an expression is counted for its first reason
    refusal_count* why = &by_other;
    // The last operand that matches gives the reason. A text constant is kept as TAL_LIST, so it
    // counts as a constant and not as text.
    for (const int x : operands) {
        if (x < 0) continue;
        const step& s = steps[size_t(x)];
        if (s.how == kind::constant && (s.type == TAL_LIST || s.type == TAL_SYM)) why = &by_constant;
        else if (s.type == TAL_STR) why = &by_text;
    }
    ++why->expressions;
    return refused;
}

// Makes a vector for n items of what step k yields, with the id width of the step if they are
// symbols.
ref expression::vector_of(int k, int64_t n) const {
    const step& s = steps[size_t(k)];
    if (s.type == TAL_STR) {
        ref texts = tal_str_vec_new(n, 0);
        const tal_t* const from = s.column ? s.column : s.value.get();
        tal_t* const pool = from ? tal_str_pool(from) : nullptr; // the long ones are shared
        if (!texts.failed() && pool) texts->pool = share(pool).detach();
        return texts;
    }
    if (s.type != TAL_SYM) return tal_vec_of_len(s.type, n);
    // The symbol vector is asked for by the logarithm of the id width, so width 4 becomes 2. This
    // needs a width that is a power of two.
    ref out = tal_sym_vec_new(uint8_t(std::countr_zero(s.width)), n);
    if (!out.failed()) out->len = n;
    return out;
}

// Returns the number of an equal step if there is one, so x + 1 used twice is worked out once.
// Inputs are compared by number, which is enough because they went through here themselves. A new
// step goes to the end, after its inputs. Appending may move the vector, so references to steps do
// not outlive this call.
int expression::add(step&& s) {
    auto same = [&](const step& other) {
        return other.how == s.how && other.type == s.type && other.width == s.width && other.op == s.op &&
               other.from == s.from && other.column == s.column && other.unary == s.unary && other.binary == s.binary &&
               other.asks == s.asks && same_value(other.value, s.value);
    };
    const auto known = std::ranges::find_if(steps, same);
    if (known != steps.end()) return int(known - steps.begin());
    // The mark passes on from inputs to whatever uses them, so one look at a step tells whether a
    // word is called anywhere below it.
    s.calls = s.how == kind::call || std::ranges::any_of(s.from, [&](int x) { return x >= 0 && calls_words(x); });
    if (steps.empty()) steps.reserve(4);
    steps.push_back(std::move(s));
    return int(steps.size()) - 1;
}

// The column is borrowed, not shared as the value of a constant is, so the caller has to keep it
// alive as long as the expression.
int expression::column(tal_t* x) {
    if (!tal_is_vector(x) || (x->type > TAL_ENUM && x->type != TAL_STR)) return refuse();
    return add({.how = kind::column, .type = x->type, .width = uint8_t(tal_width(x)), .column = x});
}

// Reads the items of an enumeration as plain numbers. Its type differs from that of column(x), so
// add keeps the two steps apart.
int expression::positions(tal_t* x) {
    if (x->type != TAL_ENUM) return refuse();
    return add({.how = kind::column, .type = TAL_I64, .width = 8, .column = x});
}

int expression::row_number() { return add({.how = kind::row_number, .type = TAL_I64, .width = 8}); }

// What is not an atom with an item of its own stays TAL_LIST with width 0; only its value is of
// use then.
int expression::constant(tal_t* value) {
    step s{.how = kind::constant, .type = TAL_LIST, .width = 0, .value = share(value)};
    if (tal_is_atom(value) && has_items(-value->type)) {
        s.type = -value->type;
        s.width = tal_type_sizes[s.type];
        const float real = float(value->f64); // a real is kept as a float
        if (s.type == TAL_F32) memcpy(&s.item, &real, sizeof real);
        else s.item = uint64_t(value->i64);
    }
    return add(std::move(s));
}

// An empty ref, which call passes on when it had no sample, is refused just like an error.
int expression::folded(ref value) { return value && !value.failed() ? constant(value) : refuse(); }

int expression::same_symbol(tal_op op, int x, int y) {
    // Equality and inequality read the same both ways, so the operands change places without
    // turning op. Two constants do not come here, as apply has folded them.
    if (is_constant(x)) std::swap(x, y);
    const uint32_t width = steps[size_t(x)].width;
    step s{.how = kind::same_symbol, .op = op, .from = {x, y}};
    if (!is_constant(y)) {
        // The loop for two vectors takes a single id width; columns of different widths go to the
        // word instead.
        if (width != steps[size_t(y)].width) return call(word_of(op), x, y);
        s.same = symbol_loop(op, width, two_vectors);
    } else if (is_id_of_width(constant_of(y)->i64, width)) {
        s.same = symbol_loop(op, width, atom_right);
    }
    return add(std::move(s));
}

int expression::apply(tal_op op, int x, int y) {
    if (x < 0 || y < 0) return refuse({x, y});
    if (is_constant(x) && is_constant(y)) return folded(apply_binary(op, constant_of(x), constant_of(y)));
    const int8_t a = type(x), b = type(y), result = result_type(op, a, b);
    if (result <= 0) return refuse({x, y});
    if (a == TAL_SYM && (op == tal_op::eq || op == tal_op::ne)) return same_symbol(op, x, y);
    // Only equality of symbols has a loop here. Their order, and each comparison of guids, is left
    // to the word.
    if (a == TAL_SYM || a == TAL_GUID) return is_compare(op) ? call(word_of(op), x, y) : refused;
    step s{.how = kind::compute, .type = result, .width = tal_type_sizes[result], .op = op, .from = {x, y}};
    // Nobody looks for nulls among floats until somebody asks for them.
    const bool real = result == TAL_F64 && op <= tal_op::div, nulls = real || may_have_nulls(x) || may_have_nulls(y);
    auto side = [&](int k) {
        return is_constant(k) ? operand::of(constant_of(k)) : operand{.type = type(k), .nulls = nulls};
    };
    s.kernel.emplace(op, side(x), side(y));
    return add(std::move(s));
}

// One item such as the step gives, or its value: what a word answers for it tells the type of its answers.
ref expression::sample(int x) const {
    const step& s = steps[size_t(x)];
    if (s.how == kind::constant) return s.value.share();
    ref one = vector_of(x, 1);
    // The word is tried on zero bytes instead of whatever the memory held.
    if (!one.failed()) memset(tal_raw_data(one), 0, s.width);
    return one;
}

int expression::add_call(step&& s, const ref& answer) {
    // The sample has one item, so an answer of another length shows that the word does not work
    // item by item.
    if (!answer || answer.failed() || answer->len != 1) return refuse(s.from);
    if (!has_items(answer->type) && !(s.asks && answer->type == TAL_STR)) return refuse(s.from);
    s.how = kind::call;
    s.type = answer->type;
    s.width = tal_type_sizes[s.type];
    const step& x = steps[size_t(s.from[0])];
    // Remembering answers by symbol pays when rows are many compared with symbols: with 160,000
    // symbols, a column needs more than 10,000 rows. The length of a computed input is not known
    // here, so it counts as many. The second operand must be absent or constant, or the answer
    // would not depend on the symbol alone.
    const bool many = x.how != kind::column || x.column->len > tal_sym_count() / 16;
    // A word may make symbols that the memory has no place for.
    if (x.type == TAL_SYM && !x.calls && s.type == TAL_B8 && many && (s.from[1] < 0 || is_constant(s.from[1]))) {
        s.memory = std::make_shared<const symbol_memory>();
        if (!*s.memory) return refuse(s.from);
    }
    return add(std::move(s));
}

// The word runs once right here, while the expression is being built. For a constant the sample is
// the value itself, so the answer is already the result and becomes a constant.
int expression::call(unary_word f, int x) {
    if (x < 0 || type(x) == TAL_ENUM) return refuse({x});
    const ref one = sample(x);
    ref answer = one.failed() ? ref() : f(one);
    return is_constant(x) ? folded(std::move(answer)) : add_call({.from = {x}, .unary = f}, answer);
}

// If just one operand is constant, the word sees its real value beside a zero sample of the other.
int expression::call(binary_word f, int x, int y) {
    if (x < 0 || y < 0 || type(x) == TAL_ENUM || type(y) == TAL_ENUM) return refuse({x, y});
    const ref a = sample(x), b = sample(y);
    ref answer = a.failed() || b.failed() ? ref() : f(a, b);
    if (is_constant(x) && is_constant(y)) return folded(std::move(answer));
    return add_call({.from = {x, y}, .binary = f}, answer);
}

// The question is wrapped anew in each call and add compares the pointers, so asking the same
// thing twice gives two steps.
int expression::ask(text_question f, int x) {
    if (x < 0 || is_constant(x) || type(x) != TAL_STR) return refuse({x});
    const ref one = sample(x);
    const ref answer = one.failed() ? ref() : f(one);
    return add_call({.from = {x}, .asks = std::make_shared<const text_question>(std::move(f))}, answer);
}

// Puts the question to the whole column at once. The result is empty if the step asks nothing, its
// input is not a plain column, or that column comes in pieces.
ref expression::asked_of_column(int k) const {
    const step& s = steps[size_t(k)];
    tal_t* const column = s.asks ? column_of(s.from[0]) : nullptr;
    return column && !is_in_pieces(column) ? (*s.asks)(column) : ref();
}

int expression::within(int x, tal_t* bounds) {
    if (x < 0 || !tal_is_vector(bounds) || bounds->len != 2) return refuse({x});
    if (type(x) == TAL_SYM || type(x) == TAL_GUID) return refuse({x});
    const ref low = collection_elem(bounds, 0), high = collection_elem(bounds, 1);
    if (low.failed() || high.failed()) return refuse({x});
    // Both bounds are included, and the smaller of two flags is their conjunction. With bounds 3
    // and 7, the item 7 gives min(1, 1) = 1 and 8 gives min(1, 0) = 0. Bounds in falling order
    // admit no number.
    return apply(tal_op::min2, apply(tal_op::ge, x, constant(low)), apply(tal_op::le, x, constant(high)));
}

int expression::in(int x, tal_t* values) {
    if (x < 0 || is_constant(x)) return refuse({x});
    // The values are first brought to the type of x, since the set compares items of one type. If
    // that does not succeed, the step is refused.
    ref wanted = values_for_column(type(x), values);
    auto set = std::make_shared<member_set>(); // filled, then only read
    if (wanted.failed() || wanted->type != type(x) || set->open(wanted)) return refuse({x});
    // The values stay with the step beside the set, because compares hands them out.
    return add({.how = kind::in, .from = {x}, .value = std::move(wanted), .set = std::move(set)});
}

// A refused step passes through unchanged, so callers check the result once, after converting.
int expression::as_number(int8_t wanted, int x) {
    if (x < 0 || type(x) == wanted) return x;
    return with_type(wanted, [&]<class T>(type_tag<T>) {
        // The lambda captures nothing and is thus one function for each target type, which lets
        // add recognise a conversion made before.
        return call([](tal_t* items) { return cast_items(T::code, items, cast_rule::cut); }, x);
    });
}

int expression::choose(int flags, int yes, int no) {
    if (flags < 0 || yes < 0 || no < 0 || is_constant(flags) || type(flags) != TAL_B8) return refuse({flags, yes, no});
    if (const int8_t both = type_of_either(type(yes), type(no)); both > 0) {
        yes = as_number(both, yes), no = as_number(both, no);
        if (yes < 0 || no < 0) return refuse({flags, yes, no});
    }
    // Taken only now, because as_number may add steps and so move the vector.
    const step &a = steps[size_t(yes)], &b = steps[size_t(no)];
    // The width comes from the side that is not constant: a constant symbol has the full width by
    // itself, yet may fit among the narrower ids of a column.
    const uint8_t width = is_constant(yes) ? b.width : a.width;
    const auto fits = [&](const step& s) { // one symbol, as narrow as those of a column
        return s.width == width ||
               (s.how == kind::constant && s.type == TAL_SYM && is_id_of_width(int64_t(s.item), width));
    };
    // The width limit keeps out guids, which have 16 bytes.
    if (a.type == TAL_LIST || a.type != b.type || !fits(a) || !fits(b) || width > 8 || a.type == TAL_ENUM)
        return refuse({flags, yes, no});
    return add({.how = kind::choose, .type = a.type, .width = width, .from = {flags, yes, no}});
}

int expression::at(tal_t* items, int positions) {
    if (positions < 0 || !tal_is_vector(items) || !items->len) return refuse({positions});
    if (!has_items(items->type) && items->type != TAL_STR) return refuse({positions});
    if (type(positions) != TAL_I64 && type(positions) != TAL_I32 && type(positions) != TAL_ENUM)
        return refuse({positions});
    return add({.how = kind::at,
                .type = items->type,
                .width = uint8_t(tal_width(items)),
                .from = {positions},
                .value = share(items)});
}

// Turns pairs of key and value into a table indexed by key minus lowest key, so that looking up x
// is a plain access by position. It suits keys that lie close together.
int expression::beside(tal_t* keys, tal_t* values, int x) {
    constexpr uint64_t few = 1 << 20, places_of_a_key = 16;
    if (x < 0 || is_constant(x) || keys->type != type(x) || !member_set::admits(type(x)) || !keys->len ||
        !has_items(values->type) || values->len != keys->len)
        return refuse({x});
    return with_items(keys, [&]<class T>(type_tag<T>) {
        using item = typename T::item;
        if constexpr (!std::is_integral_v<item>) return refuse({x});
        else {
            const std::span<const item> all(tal_data<item>(keys), size_t(keys->len));
            auto [low, high] = std::ranges::minmax(all);
            if (T::cls == type_class::symbol) low = 0; // columns have ids of different widths
            // Subtracting as unsigned numbers keeps the range right even between the lowest and
            // the highest 64-bit key, where a signed difference would overflow.
            const uint64_t range = uint64_t(high) - uint64_t(low);
            // With 1,000 keys the range has to stay below 1,048,576 + 16,000 = 1,064,576. This
            // bounds the memory of the table, and keeps the addition of 2 below from wrapping.
            if (range >= few + places_of_a_key * all.size()) return refuse({x});
            const ref rows = tal_vec_of_len(TAL_I64, int64_t(range) + 2); // the last one stands for all other positions
            if (rows.failed()) return refuse({x});
            std::ranges::fill(items<int64_t>(rows), -1);
            // Going backwards lets the first of equal keys win. Keys 10, 12, 10 have low 10 and
            // range 2, and give the rows 0, -1, 1, -1: key 10 finds row 0, 11 finds none, 12 finds
            // row 1.
            for (size_t i = all.size(); i-- > 0;)
                tal_data<int64_t>(rows)[uint64_t(all[i]) - uint64_t(low)] = int64_t(i);
            const ref list = gather(values, tal_data<int64_t>(rows), rows->len);
            if (list.failed()) return refuse({x});
            // The lowest key goes into item, since the table alone does not tell which key its
            // first place stands for.
            return add({.how = kind::at,
                        .type = list->type,
                        .width = uint8_t(tal_width(list)),
                        .from = {x},
                        .value = list.share(),
                        .item = uint64_t(low)});
        }
    });
}

// The first step that reads this column counts. For an enumeration that may be the one made by
// positions, if it was added before.
int expression::step_of(const tal_t* column) const {
    const auto at = std::ranges::find(steps, column, &step::column);
    return at == steps.end() ? refused : int(at - steps.begin());
}

bool expression::may_have_nulls(int k) const {
    const step& s = steps[size_t(k)];
    if (s.how == kind::constant) return false; // the loops know it
    if (s.how == kind::column) return tal_may_have_nulls(s.column) || s.type == TAL_CHARV;
    // Flags, symbols and row numbers are taken to have none. Other computed steps are assumed to
    // have some, without a look at their inputs.
    return s.type != TAL_B8 && s.type != TAL_SYM && s.how != kind::row_number;
}

// A call weighs 16, a constant nothing and other steps 1, plus their inputs. For (x + 1) * x the
// sum is 2 and x again 1, so 4 in all: a step used twice is counted twice.
int expression::cost(int k) const {
    const step& s = steps[size_t(k)];
    int sum = s.how == kind::call ? 16 : s.how != kind::constant;
    for (int input : s.from) sum += input >= 0 ? cost(input) : 0;
    return sum;
}

// True if the inputs are columns or constants, so that no other step has to be worked out first.
bool expression::is_one_loop(int k) const {
    return std::ranges::all_of(steps[size_t(k)].from, [&](int x) { return x < 0 || is_constant(x) || column_of(x); });
}

// Puts a comparison into the form of column, operator, value, whichever side the column was on.
// For membership the flag is true and the value holds the whole list. Other steps give an empty
// answer.
expression::comparison expression::compares(int k) const {
    const step& s = steps[size_t(k)];
    if (s.how == kind::in) {
        const step& x = steps[size_t(s.from[0])];
        return x.how == kind::column ? comparison{x.column, tal_op::eq, true, s.value} : comparison{};
    }
    if (s.how != kind::same_symbol && !(s.how == kind::compute && is_compare(s.op))) return {};
    const step &x = steps[size_t(s.from[0])], &y = steps[size_t(s.from[1])];
    if (x.how == kind::column && y.how == kind::constant) return {x.column, s.op, false, y.value};
    if (x.how == kind::constant && y.how == kind::column) return {y.column, turned(s.op), false, x.value};
    return {};
}

// Narrows the rows from start up to, but not including, end to those for which the comparison
// holds. Inequality is left out because it would leave two ranges. When the answer is false, both
// bounds are untouched.
bool expression::bounds_rows(int k, int64_t* start, int64_t* end) const {
    const step& s = steps[size_t(k)];
    if (s.how != kind::compute || !is_compare(s.op) || s.op == tal_op::ne) return false;
    const bool left = steps[size_t(s.from[0])].how == kind::row_number;
    // The flag serves as an index: in row < 10 it is 1 and picks the right operand, in 10 > row it
    // is 0 and picks the left.
    const int other = s.from[left];
    if (!left && steps[size_t(s.from[1])].how != kind::row_number) return false;
    if (!is_constant(other) || type(other) < TAL_I16 || type(other) > TAL_I64 || tal_atom_is_null(constant_of(other)))
        return false;
    const tal_op op = left ? s.op : turned(s.op);
    // Clamping to just outside the range keeps row + 1 from overflowing and changes no outcome.
    // For rows 0 to 100, row > 10 gives 11 to 100, and row == 10 gives 10 to 11. For row == 200
    // the clamped value is 100, so both bounds become 100 and nothing is left.
    const int64_t row = std::clamp(constant_of(other)->i64, *start - 1, *end);
    const int64_t before = *end;
    if (op == tal_op::eq || op == tal_op::le || op == tal_op::lt) *end = std::min(before, row + (op != tal_op::lt));
    if (op == tal_op::eq || op == tal_op::ge || op == tal_op::gt)
        *start = std::min(before, std::max(*start, row + (op == tal_op::gt)));
    *end = std::max(*start, *end);
    return true;
}

// Takes a step apart into a sum of columns, each with a factor; a term without a column is a
// constant. For 3 * (a - 2) the terms are a with 3 and a constant of -6. A column that occurs
// twice gives two terms. After a false answer, terms may hold part of the sum and is not to be
// used.
bool expression::is_linear(int k, std::vector<term>* terms, int64_t times) const {
    const step& s = steps[size_t(k)];
    const type_class cls = s.type > 0 && s.type <= TAL_TIME ? type_infos[size_t(s.type)].cls : type_class::symbol;
    const bool whole = cls == type_class::integer || cls == type_class::boolean || cls == type_class::byte;
    auto whole_constant = [&](int x) {
        return is_constant(x) && type(x) >= TAL_I16 && type(x) <= TAL_I64 && !tal_atom_is_null(constant_of(x));
    };
    if (s.how == kind::column) {
        // A null is no number that could be multiplied and added, so such a column ends the
        // attempt.
        if (!whole || tal_may_have_nulls(s.column)) return false;
        terms->push_back({s.column, times});
        return true;
    }
    if (whole_constant(k)) {
        terms->push_back({nullptr, times});
        return !__builtin_mul_overflow(times, constant_of(k)->i64, &terms->back().times);
    }
    if (s.how != kind::compute || s.type != TAL_I64) return false; // others wrap around earlier
    const int x = s.from[0], y = s.from[1];
    switch (s.op) {
    case tal_op::add: return is_linear(x, terms, times) && is_linear(y, terms, times);
    case tal_op::sub: return is_linear(x, terms, times) && is_linear(y, terms, -times);
    case tal_op::mul: {
        const bool left = whole_constant(x);
        if (!left && !whole_constant(y)) return false;
        // The lowest number is excluded because a subtraction further down negates the factor,
        // which would overflow.
        return !__builtin_mul_overflow(times, constant_of(left ? x : y)->i64, &times) && times > INT64_MIN &&
               is_linear(left ? y : x, terms, times);
    }
    default: return false;
    }
}

// Splits a conjunction of flags, such as within builds, so that its halves can be treated one by
// one. The parts may be written even when the answer is false.
bool expression::joins(int k, int parts[2]) const {
    const step& s = steps[size_t(k)];
    if (s.how != kind::compute || s.op != tal_op::min2 || s.type != TAL_B8) return false;
    parts[0] = s.from[0], parts[1] = s.from[1];
    return !is_constant(parts[0]) && !is_constant(parts[1]);
}
