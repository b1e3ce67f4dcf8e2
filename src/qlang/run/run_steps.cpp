// Runs the steps of a loop or function.
#include <cmath>
#include <cstring>

#include "qlang/run/lambda.h"
#include "qlang/run/mixed_kinds.h"
#include "qlang/run/own_rows.h"
#include "qlang/run/registers.h"
#include "qlang/run/rounds.h"

namespace {

using namespace on_registers;

// What is counted, but is no long.
template <tal_op Op>
[[gnu::noinline]] bool on_counted(const q_out& x, const q_out& y, q_out& to) {
    // on_whole is asked first, and q_on_kinds only where that declines. False from both leaves the
    // step to go aside.
    return on_whole<Op>(x, y, to) || q_on_kinds<Op>(x, y, to);
}
// A long beside a float.
template <tal_op Op>
[[gnu::noinline]] bool on_both(q_out x, q_out y, q_out& to) {
    // x and y came by value, so `to` may be the register of either of them: it is written last,
    // from `out`, when neither is needed there any more.
    val out;
    if (!on_numbers<Op>(val(x), val(y), out)) return q_on_kinds<Op>(x, y, to);
    set(to, out.look().word, out.bits());
    return true;
}
// Op is known when this is compiled, so one comparison is left of the six. What is none of the
// first five is taken for `>=`, so this must not be used for a verb that does not compare.
template <tal_op Op, class T>
[[gnu::always_inline]] inline bool holds_for(T a, T b) {
    if constexpr (Op == tal_op::eq) return a == b;
    if constexpr (Op == tal_op::ne) return a != b;
    if constexpr (Op == tal_op::lt) return a < b;
    if constexpr (Op == tal_op::le) return a <= b;
    if constexpr (Op == tal_op::gt) return a > b;
    return a >= b;
}
// Only the low byte of a payload counts, and ordered_letter says how two bytes are ordered.
// Comparing the payloads as numbers could give another order.
template <tal_op Op>
[[gnu::always_inline]] inline bool compares_letters(const q_out& x, const q_out& y) {
    return holds_for<Op>(ordered_letter{uint8_t(x.payload)}, ordered_letter{uint8_t(y.payload)});
}
// The plain comparison decides only where far_apart says so; the others go to compare_near. So
// `eq` of floats is not a comparison of their bits, and other places that compare floats have to
// come through here or do the same.
template <tal_op Op>
[[gnu::always_inline]] inline bool compares_reals(double a, double b) {
    return __builtin_expect(far_apart(a, b), 1) ? holds_for<Op>(a, b) : compare_near(Op, a, b);
}
// Floats go from memory to memory without a way through the other registers, which takes as long as to add them.
template <tal_op Op>
[[gnu::always_inline]] inline bool on_reals(double a, double b, q_out& to) {
    // False means that `to` was not written, so the caller can still try another way with both
    // arguments, even where one of them lies in `to`.
    double result;
    if constexpr (is_compare(Op)) {
        return set(to, val::b8, compares_reals<Op>(a, b)), true;
    } else if constexpr (Op <= tal_op::div) {
        result = Op == tal_op::add ? a + b : Op == tal_op::sub ? a - b : Op == tal_op::mul ? a * b : a / b;
        // A NaN never gets into a register from here: 0f divided by 0f, or infinity less infinity,
        // gives false instead.
        if (result != result) return false;
    } else if constexpr (Op == tal_op::idiv || Op == tal_op::mod) {
        // With 0 < a < 2b the quotient is 0 or 1, so at most one subtraction is left: 3 mod 5 is
        // 3, and 7 mod 5 is 7 - 5 = 2. A b of 0 or below can't pass, as a is above 0, and a NaN
        // fails the comparisons.
        if (Op == tal_op::mod && a > 0 && a < b + b &&
            b < HUGE_VAL) // as an angle is that goes on, which needs no division
            return set(to, val::f64, std::bit_cast<int64_t>(a < b ? a : a - b)), true;
        // The quotient is rounded down and not towards 0, so the remainder has the sign of b: for
        // -7 mod 5 it is -2, and -7 + 10 gives 3. Floats divide by 0 without a trap, which is why
        // b can be tested afterwards.
        const double quotient = std::floor(a / b);
        result = Op == tal_op::idiv ? quotient : a - b * quotient;
        if (b == 0 || result != result) return false;
    } else {
        val out;
        if (!on_floats<Op>(a, b, out)) return false;
        result = out.as_f64();
    }
    // The empty asm has no instructions, but the compiler must assume that it changes `word`. So
    // the kind is stored from a register by itself, apart from the float.
    uintptr_t word = val::f64;
    asm("" : "+r"(word));
    to.word = word;
    std::memcpy(&to.payload, &result, sizeof result);
    return true;
}
// One comparison, without the null itself in a register. The builtin would also keep what it takes away from.
[[gnu::always_inline]] inline bool is_null(int64_t x) {
#if defined __x86_64__
    // Subtracting 1 overflows for INT64_MIN alone, which is the null of a long. So the overflow
    // flag of the comparison with 1 is the whole answer.
    bool yes;
    asm("cmpq $1, %1" : "=@cco"(yes) : "r"(x));
#else
    int64_t unused;
    const bool yes = __builtin_sub_overflow(x, int64_t(1), &unused);
#endif
    return __builtin_expect(yes, 0);
}
// Nulls have to be out of the way before, as they would be counted with like other numbers. Sums
// and products go through unsigned numbers because these wrap around, where overflow of signed
// ones is undefined. For idiv and mod, `a` is cut to 32 bits, so callers let through only what is
// from 0 to UINT32_MAX.
template <tal_op Op>
[[gnu::always_inline]] inline int64_t on_one(int64_t a, int64_t number) {
    if constexpr (Op == tal_op::add) return int64_t(uint64_t(a) + uint64_t(number));
    if constexpr (Op == tal_op::sub) return int64_t(uint64_t(a) - uint64_t(number));
    if constexpr (Op == tal_op::mul) return int64_t(uint64_t(a) * uint64_t(number));
    return Op == tal_op::idiv ? quotient_of(uint32_t(a), number) : remainder_of(uint32_t(a), number);
}
// Goes from the most frequent pair of kinds to the rarest. Two longs and two floats are settled at
// the top, a long beside a float next, then what the tables of small numbers allow, and last what
// needs a call. False is no error yet: the step then asks now->verb, and goes aside after that.
template <tal_op Op>
[[gnu::always_inline]] inline bool computes(const q_out& x, const q_out& y, q_out& to) {
    const auto done = [&to](val out) { set(to, out.look().word, out.bits()); };
    if (__builtin_expect(x.word == val::i64 && y.word == val::i64, 1)) {
        if constexpr (Op == tal_op::mod || Op == tal_op::idiv) { // most are neither large nor below 0
            const auto a = uint32_t(x.payload), b = uint32_t(y.payload);
            // One test for both numbers: a negative one has its top bit set, and so has the `|` of
            // the two. For 17 mod 5 that is 21, which is small, and the answer is 2. A b of 0 is
            // left to on_longs.
            if (__builtin_expect(uint64_t(x.payload | y.payload) <= UINT32_MAX && b, 1))
                return set(to, val::i64, Op == tal_op::mod ? a % b : a / b), true;
        }
        // Null plus 1 would become an ordinary number near the lowest one, so nulls are left to
        // on_longs.
        if constexpr (Op <= tal_op::mul)
            if (!is_null(x.payload) && !is_null(y.payload))
                return set(to, val::i64, on_one<Op>(x.payload, y.payload)), true;
        val out;
        return on_longs<Op>(x.payload, y.payload, out) && (done(std::move(out)), true);
    }
    const auto real = [](const q_out& a) { return std::bit_cast<double>(a.payload); };
    if (x.word == val::f64 && y.word == val::f64) return on_reals<Op>(real(x), real(y), to);
    // As a double the null would be an ordinary number of about -9.2e18, so a null long is kept
    // from this and goes on to the cases below.
    if (x.word == val::f64 && y.word == val::i64 && y.payload != INT64_MIN)
        return on_reals<Op>(real(x), double(y.payload), to);
    // A long idiv a float gives a long, where the other verbs go on with floats: 7 idiv 2f is
    // floor(3.5), the long 3. Below 2 to the 62nd the quotient surely fits. Infinity and NaN, as
    // from dividing by 0f, fail that comparison and go on to on_both.
    if (x.word == val::i64 && y.word == val::f64 && x.payload != INT64_MIN) {
        if constexpr (Op != tal_op::idiv) return on_reals<Op>(double(x.payload), real(y), to);
        const double quotient = std::floor(double(x.payload) / real(y)); // which is whole, as x is
        if (std::fabs(quotient) < 0x1p62) return set(to, val::i64, int64_t(quotient)), true;
    }
    if constexpr (has_small(Op)) { // `d+1`, `d mod 7`
        if (on_small<Op>(x, y, to)) return true;
    }
    // From here on both are atoms that lie wholly in their registers. Lists, tables and rows leave
    // with false.
    if (x.word >= val::boxed || y.word >= val::boxed) return false;
    if constexpr (Op == tal_op::min2 || Op == tal_op::max2) {
        if (x.word == val::b8 && y.word == val::b8)
            return set(to, val::b8, Op == tal_op::min2 ? x.payload & y.payload : x.payload | y.payload), true;
    }
    // Pairs of longs and of floats have been answered above, so equal payloads mean equal atoms
    // here. Comparing that with `Op == eq` turns it round for `ne`.
    if constexpr (Op == tal_op::eq || Op == tal_op::ne) {
        if (x.word == y.word && x.word < val::boxed) // letters, symbols, booleans
            return set(to, val::b8, (x.payload == y.payload) == (Op == tal_op::eq)), true;
    } else if constexpr (is_compare(Op)) {
        if (x.word == val::c8 && y.word == val::c8) return set(to, val::b8, compares_letters<Op>(x, y)), true;
        // The payload of a symbol tells which one it is but not how it is ordered, so for `<` and
        // the like symbols go on to on_counted.
        if (x.word == y.word && x.word < val::boxed && x.word != val::sym) {
            val out;
            return on_longs<Op>(x.payload, y.payload, out) && (done(std::move(out)), true);
        }
    }
    return x.word == val::f64 || y.word == val::f64 ? on_both<Op>(x, y, to) : on_counted<Op>(x, y, to);
}

[[gnu::always_inline]] inline bool are_longs(const q_out& x, const q_out& y) {
    return __builtin_expect(x.word == val::i64 && y.word == val::i64, 1);
}
// Two of one kind whose payloads are compared as those of longs are: ints, moments, and letters where order is not asked.
template <tal_op Op>
[[gnu::always_inline]] inline bool are_alike(const q_out& x, const q_out& y) {
    // The difference is unsigned, so one comparison tests both ends: a word below `first` wraps
    // around to a huge number. Floats must not pass, as their payloads don't compare like longs.
    constexpr uintptr_t first = Op == tal_op::eq || Op == tal_op::ne ? val::c8 : val::c8 + 1;
    return x.word == y.word && x.word - first < val::boxed - first;
}
// A comparison: 1 or 0, and -1 when it has to go aside.
template <tal_op Op>
[[gnu::always_inline]] inline int compares(const q_out& x, const q_out& y) {
    // The same order of cases as in computes, but the truth is given back as an int and needs no
    // register, which suits steps that jump on it at once. What no case here settles still goes
    // through computes.
    if (are_longs(x, y)) return holds_for<Op>(x.payload, y.payload);
    const auto real = [](const q_out& a) { return std::bit_cast<double>(a.payload); };
    if (x.word == val::f64 && y.word == val::f64) return compares_reals<Op>(real(x), real(y));
    if (x.word == val::c8 && y.word == val::c8) return compares_letters<Op>(x, y);
    if (x.word == y.word && x.word < val::boxed && x.word != val::sym) return holds_for<Op>(x.payload, y.payload);
    q_out yes;
    return computes<Op>(x, y, yes) ? int(yes.payload) : -1;
}

// The same with a long that a step has itself.
template <tal_op Op>
[[gnu::noinline]] int compares_other(const q_out& x, int64_t number) {
    q_out yes;
    return computes<Op>(x, {val::i64, number}, yes) ? int(yes.payload) : -1;
}
template <tal_op Op>
[[gnu::always_inline]] inline int compares_beside(const q_out& x, int64_t number) {
    // The number is the step's own and is not looked at for null; only x can be anything.
    if (x.word == val::f64) return compares_reals<Op>(std::bit_cast<double>(x.payload), double(number));
    const int64_t limit = x.word < val::boxed ? whole_numbers::near_longs[x.word] : 0;
    // Lets through payloads from -limit to limit - 1 with one comparison. With a limit of 100,
    // -100 becomes 0 and 99 becomes 199, both below 200, while 100 becomes 200 and fails. A limit
    // of 0 lets nothing through, so boxed values end in compares_other.
    if (uint64_t(x.payload + limit) < uint64_t(2 * limit)) return holds_for<Op>(x.payload, number);
    return compares_other<Op>(x, number);
}
template <tal_op Op>
[[gnu::noinline]] bool computes_other(const q_out& x, int64_t number, q_out& to) {
    return computes<Op>(x, {val::i64, number}, to);
}
template <tal_op Op>
[[gnu::always_inline]] inline bool computes_beside(const q_out& x, int64_t number, q_out& to) {
    // Only x is tested here. The number must be one that the verb can take as it stands, as
    // nothing below looks whether it is null or, for idiv and mod, 0.
    constexpr bool divides = Op == tal_op::idiv || Op == tal_op::mod;
    if constexpr (Op != tal_op::div) {
        if (__builtin_expect(x.word == val::i64, 1) &&
            (divides ? uint64_t(x.payload) <= UINT32_MAX : !is_null(x.payload)))
            return set(to, val::i64, on_one<Op>(x.payload, number)), true;
    } else if (x.word == val::i64 && !is_null(x.payload)) {
        return on_reals<Op>(double(x.payload), double(number), to);
    }
    if (x.word == val::f64) return on_reals<Op>(std::bit_cast<double>(x.payload), double(number), to);
    if constexpr (has_small(Op)) {
        // An entry has two things in one word: the kind of the result in kind_bits, and in the
        // rest how large the payload may be. Dates have their entry read when this is compiled. An
        // entry of 0 allows nothing, so the step goes on to computes_other.
        constexpr uint64_t of_dates = whole_numbers::small<Op>[val::date * val::boxed + val::i64];
        const uint64_t both = x.word == val::date   ? of_dates
                              : x.word < val::boxed ? whole_numbers::small<Op>[x.word * val::boxed + val::i64]
                                                    : 0;
        if constexpr (divides) {
            // on_one cuts to 32 bits, so the limit is at most UINT32_MAX whatever the table
            // allows. As the payload is compared unsigned, negative ones fail as well.
            const uint64_t most = std::min<uint64_t>(both & ~whole_numbers::kind_bits, UINT32_MAX);
            if (uint64_t(x.payload) < most)
                return set(to, both & whole_numbers::kind_bits, on_one<Op>(x.payload, number)), true;
        } else if (on_limited<Op>(both, x.payload, number, to)) {
            return true;
        }
    }
    return computes_other<Op>(x, number, to);
}

// `and` or `or` of a comparison and what else has been found.
template <tal_op Op>
[[gnu::always_inline]] inline bool adds_truth(int yes, q_out& so_far) {
    // What was found before need not be a boolean. Another atom is combined by on_counted, which
    // decides the kind of the result, and something boxed gives false. Past this both payloads are
    // 0 or 1, so the bit operators do for `and` and `or`.
    if (__builtin_expect(so_far.word != val::b8, 0))
        return so_far.word < val::boxed && on_counted<Op>({val::b8, yes}, so_far, so_far);
    so_far.payload = Op == tal_op::min2 ? so_far.payload & yes : so_far.payload | yes;
    return true;
}

// A field of a row whose column is a string vector.
[[gnu::noinline]] bool keeps_text(registers_of& now, const step& s, const q_out& row, const q_out& name) {
    // The payload of a row is its number in the table. Taken as unsigned, a negative one is beyond
    // every length, so one comparison tests both ends.
    const tal_t* const column = q_column_of(table_of(row), name);
    if (!column || column->type != TAL_STR || uint64_t(row.payload) >= uint64_t(column->len)) return false;
    const ref text = tal_charv(tal_str_view(column, row.payload));
    return !text.failed() && now.keeps_part(s, {uintptr_t(text.get()), 0});
}

// A product of floats and the next step, which adds something to it: that need not wait until it can be read again.
[[gnu::always_inline]] inline bool adds_product(const step* at, uint8_t* base) {
    // The places in a step are distances in bytes from `base`, not numbers of registers.
    const auto register_at = [base](size_t offset) -> q_out& { return *reinterpret_cast<q_out*>(base + offset); };
    const step& next = at[1];
    // The next step has the product as one operand and z as the other. Adding both places and
    // taking away that of the product leaves the place of z, on whichever side it stands: with the
    // product at 32 and operands 48 and 32, it is 48.
    const q_out &x = register_at(at->a), &y = register_at(at->b), &z = register_at(size_t(next.a + next.b - at->to));
    if (x.word != val::f64 || y.word != val::f64 || z.word != val::f64) return false;
    const double product = std::bit_cast<double>(x.payload) * std::bit_cast<double>(y.payload);
    const double sum = product + std::bit_cast<double>(z.payload);
    // A NaN in the product makes the sum one too, so this test does for both. Nothing has been
    // written by then, and mul_ can do the step from its beginning.
    if (sum != sum) return false;
    set(register_at(at->to), val::f64, std::bit_cast<int64_t>(product));
    // The product is stored before the sum, as both may have the same register, and then the sum
    // has to stay.
    return set(register_at(next.to), val::f64, std::bit_cast<int64_t>(sum)), true;
}

// clang-format off
// Nothing stays behind, also when memory ends in a function that was called.
struct own_registers {
    registers_of* first;
    const registers_of* deepest_outside = registers_of::set_deepest(first->deepest_from_here());
    // Runs on a normal end and when an exception passes. Globals are written back first, while the
    // registers still hold their values. Then every function from the innermost down to `first` is
    // ended, which are more than one when something was thrown in the middle of calls. The depth
    // that held outside comes back last.
    ~own_registers() {
        if (first->code->of_globals && !first->asked) const val unused = first->write();
        for (registers_of* last = registers_of::innermost(); last >= first; --last) last->end();
        registers_of::clear_rooms(first);
        registers_of::set_deepest(deepest_outside);
    }
};

// What a call names, and its code where that runs on registers as well; null where it has to be called properly.
[[gnu::always_inline]] inline const q_code* code_to_enter(tal_t* f, int n) {
    // f may be null, as where a name has no value or a register holds an atom; enter then goes to
    // call_properly.
    const q_code* code = f ? q_code_taking(f, n) : nullptr;
    return code && code->on_registers ? code : nullptr;
}
// On from this step of the innermost function, or from its failure there.
q_out go_on_from(int next) {
    // Each step jumps to the next by itself, which the processor foresees better than one jump for all (CMakeLists.txt).
    static const void* const places[] = {
#define STEP(name) &&name##_,
#define VERBS(name) \
    &&add_, &&sub_, &&mul_, &&div_, &&idiv_, &&mod_, &&aside_, &&aside_, &&aside_, \
    &&eq_, &&ne_, &&lt_, &&le_, &&gt_, &&ge_, &&min2_, &&max2_, &&aside_,
#define COMPARISONS(name) &&name##_eq, &&name##_ne, &&name##_lt, &&name##_le, &&name##_gt, &&name##_ge,
#define ARITHMETIC(name) &&name##_add, &&name##_sub, &&name##_mul, &&name##_div, &&name##_idiv, &&name##_mod,
#include "qlang/run/step_kinds.inc"
    };
    // numbers_ relies on these: the `|` of words from 1 to 3 is at most 3, while a word of 4 or
    // more keeps it above that.
    static_assert(val::i64 == 1 && val::f64 == 2 && val::b8 == 3);
    const void* const* table = places;
    asm("" : "+r"(table)); // so that it stays in a register, and isn't worked out before each jump
    registers_of* now;
    uint8_t* base;
#define r(offset) (*reinterpret_cast<q_out*>(base + (offset)))
    const step* at;
    // Loop turns and steps that went aside, for beside(), which may answer that the loop is better
    // turned without steps. It begins at 0 again when run_steps calls anew after an exception.
    int64_t rounds = 0;
// True for a value that was made on the way and that no local holds. The step that uses it up has
// to let go of it, and must not leave anything in a register that is only borrowed from it.
#define to_let_go(offset) now->was_made(offset)
// Registers below first_constant are locals. A boxed value gets into one by way of keeps_part and
// its like, so that the local has its own hold on it. Other registers may just look at what
// somebody else holds.
#define to_local(offset) ((offset) < now->code->first_constant)
    q_out x; // what a function answers
    const q_code* callee;
    tal_t* f;
#define GO(where)                                                                                                      \
    do {                                                                                                               \
        at = (where);                                                                                                  \
        goto* table[at->op];                                                                                           \
    } while (false)
    // Also the first time: `next` may be a failure, and after an exception the innermost function
    // need not be the one that was begun first.
    goto round;

// Three ways, each dearer than the one before: computes for atoms, now->verb, and then aside_.
// `at` must still point to this step when it goes aside, as that is how aside_ knows what to do.
#define VERB(name)                                                                                                     \
    name##_ : if (!computes<tal_op::name>(r(at->a), r(at->b), r(at->to)) && !now->verb(tal_op::name, *at)) goto aside_; \
    GO(at + 1);
    VERB(add) VERB(sub) VERB(mul) VERB(div) VERB(idiv) VERB(mod) VERB(min2) VERB(max2)
    VERB(eq) VERB(ne) VERB(lt) VERB(le) VERB(gt) VERB(ge)
#undef VERB
added_product_:
    // Both steps are done, so the sum is jumped over. Otherwise mul_ makes the product alone, and
    // the sum comes as a step of its own.
    if (adds_product(at, base)) GO(at + 2);
    goto mul_;

#define BESIDE(name) \
    by_number_##name : if (!computes_beside<tal_op::name>(r(at->a), number_in(*at), r(at->to)) && \
                        !now->verb_beside(tal_op::name, *at)) goto aside_; \
    GO(at + 1);
    BESIDE(add) BESIDE(sub) BESIDE(mul) BESIDE(div) BESIDE(idiv) BESIDE(mod)
#undef BESIDE

#define TEST(name)                                                                                                     \
    failing_##name : {                                                                                                 \
        if (are_longs(r(at->a), r(at->b)) || are_alike<tal_op::name>(r(at->a), r(at->b))) { \
            if (holds_for<tal_op::name>(r(at->a).payload, r(at->b).payload)) GO(at + 1); \
            GO(at + int16_t(at->to)); \
        } \
        const int yes = compares<tal_op::name>(r(at->a), r(at->b));                                                    \
        if (__builtin_expect(yes < 0, 0)) goto aside_;                                                                 \
        if (yes) GO(at + 1);                                                                                           \
        GO(at + int16_t(at->to));                                                                                            \
    }                                                                                                                  \
    unlike_##name : { \
        const q_out& x = r(at->a); \
        if (__builtin_expect(x.word == val::i64, 1)) { \
            if (holds_for<tal_op::name>(x.payload, number_in(*at))) GO(at + 1); \
            GO(at + int16_t(at->to)); \
        } \
        const int yes = compares_beside<tal_op::name>(x, number_in(*at)); \
        if (__builtin_expect(yes < 0, 0)) goto aside_; \
        if (yes) GO(at + 1); \
        GO(at + int16_t(at->to)); \
    } \
    holding_##name : {                                                                                                 \
        if (are_longs(r(at->a), r(at->b)) || are_alike<tal_op::name>(r(at->a), r(at->b))) {                            \
            if (!holds_for<tal_op::name>(r(at->a).payload, r(at->b).payload)) GO(at + 1);                              \
        } else {                                                                                                       \
            const int yes = compares<tal_op::name>(r(at->a), r(at->b));                                                \
            if (__builtin_expect(yes < 0, 0)) goto aside_;                                                             \
            if (!yes) GO(at + 1);                                                                                      \
        }                                                                                                              \
        ++rounds;                                                                                                      \
        if (__builtin_expect(tal_interrupted() || now->is(registers_of::gives_up), 0)) goto turn;                      \
        GO(at + int16_t(at->to));                                                                                            \
    }                                                                                                                  \
    counting_##name : {                                                                                                \
        const q_out& x = r(at->a);                                                                                     \
        if (__builtin_expect(x.word == val::i64 && !is_null(x.payload), 1))                                         \
            set(r(at->to), val::i64, int64_t(uint64_t(x.payload) + uint64_t(r(at->b).payload)));                       \
        else if (!on_small<tal_op::add>(x, r(at->b), r(at->to))) goto add_;                                            \
        ++at;                                                                                                          \
        goto holding_##name;                                                                                           \
    }                                                                                                                  \
    also_##name : {                                                                                                    \
        const int yes = compares<tal_op::name>(r(at->a), r(at->b));                                                    \
        if (__builtin_expect(yes < 0 || !adds_truth<tal_op::min2>(yes, r(at->to)), 0)) goto aside_;                    \
        GO(at + 1);                                                                                                    \
    }                                                                                                                  \
    or_else_##name : {                                                                                                 \
        const int yes = compares<tal_op::name>(r(at->a), r(at->b));                                                    \
        if (__builtin_expect(yes < 0 || !adds_truth<tal_op::max2>(yes, r(at->to)), 0)) goto aside_;                    \
        GO(at + 1);                                                                                                    \
    }
    TEST(eq) TEST(ne) TEST(lt) TEST(le) TEST(gt) TEST(ge)
#undef TEST

jump_:
    // In jumps `to` is no register but a distance in steps, and signed, so that loops can go back.
    GO(at + int16_t(at->to));
numbers_:
    // Goes on to the next step where either is more than a long, float or boolean, and jumps where
    // both are one of these.
    if ((r(at->a).word | r(at->b).word) > val::b8) GO(at + 1);
    GO(at + int16_t(at->to));
is_data_: {
    const q_out& x = r(at->a);
    // is_row has to be asked before the type is read: the word of a row is the address of its
    // table with a mark in it, and can't be followed as it is.
    const bool yes = x.word >= val::boxed && !is_row(x) && uint8_t(reinterpret_cast<tal_t*>(x.word)->type) <= TAL_DICT;
    GO(yes ? at + int16_t(at->to) : at + 1);
}
// Atoms are copied as they are. With anything boxed the question is who holds it, which moves()
// answers.
move_:
    if (r(at->a).word < val::boxed) set(r(at->to), r(at->a).word, r(at->a).payload);
    else if (!now->moves(*at)) goto aside_;
    GO(at + 1);
global_: {
    tal_t* value = now->variable(*now->code->calls[at->b].node);
    if (!value && now->reads_entry(*at)) GO(at + 1);
    // Only vectors, lists, strings, tables and plain dictionaries can be looked at from a
    // register. Functions and other values go aside, as does a name for which reads_entry finds
    // nothing either.
    if (!value || (value->type > TAL_STR && value->type != TAL_TABLE && !is_plain_dict(value))) goto aside_;
    const q_out x = look_at(value);
    if (x.word < val::boxed || !to_local(at->to)) set(r(at->to), x.word, x.payload);
    else if (!now->keeps_part(*at, x)) goto aside_;
    GO(at + 1);
}
space_: {
    tal_t* const value = now->variable(*now->code->calls[at->b].node);
    if (!value || value->type != TAL_DICT) goto aside_;
    set(r(at->to), uintptr_t(value), 0);
    GO(at + 1);
}
item_: {
    const q_out x = item_of(r(at->a), r(at->b));
    // Taking 1 away makes one test of two: it holds for atoms, while 0, which stands for nothing
    // found, wraps around and fails as boxed values do. An item that is boxed may only be looked
    // at where the target is no local. With nothing found, items() tries, and then what is indexed
    // may be a function.
    if (__builtin_expect(x.word - 1 < val::boxed - 1 || (x.word && !to_local(at->to)), 1)) set(r(at->to), x.word, x.payload);
    else if (!(x.word ? now->keeps_part(*at, x) : now->items(*at, at + 1))) goto no_data;
    GO(at + 1);
}
// For tables and what else may have rows. Lists go to nth_ at once, and so does what gives no row.
// A row that is indexed by a number goes aside.
nth_row_:
    if (r(at->a).word >= val::boxed && (is_row(r(at->a)) || reinterpret_cast<tal_t*>(r(at->a).word)->type != TAL_LIST)) {
        const q_out row = row_of(r(at->a), {val::i64, number_in(*at)});
        if (is_row(r(at->a))) goto aside_;
        if (row.word) {
            set(r(at->to), row.word, row.payload);
            GO(at + 1);
        }
    }
nth_: {
    const q_out x = item_of(r(at->a), {val::i64, number_in(*at)});
    if (__builtin_expect(x.word - 1 < val::boxed - 1 || (x.word && !to_local(at->to)), 1)) set(r(at->to), x.word, x.payload);
    else if (!(x.word ? now->keeps_part(*at, x) : now->nth(*at))) goto no_data;
    GO(at + 1);
}
// Two indices don't fit in one step, so the second is in the `a` of the next, and two steps are
// gone over. The other steps that read at[1] work the same way.
cell_: {
    const q_out x = cell_of(r(at->a), r(at->b), r(at[1].a));
    if (__builtin_expect(x.word - 1 < val::boxed - 1 || (x.word && !to_local(at->to)), 1)) set(r(at->to), x.word, x.payload);
    else if (!now->keeps_cells(*at, x)) goto no_data;
    GO(at + 2);
}
row_: {
    const bool whole = r(at->a).word >= val::boxed && !is_row(r(at->a));
    // Rows are taken only from what is a table or beyond in the order of types; this cast also
    // puts negative types behind.
    if (whole && uint8_t(reinterpret_cast<tal_t*>(r(at->a).word)->type) < TAL_TABLE) goto item_; // a list or vector
    const q_out row = row_of(r(at->a), r(at->b));
    if (!row.word) goto field_; // of a row, perhaps
    set(r(at->to), row.word, row.payload);
    GO(at + 1);
}
field_: {
    if (!is_row(r(at->a))) goto item_;
    const q_out x = field_of(r(at->a), r(at->b));
    // For a column of strings field_of has no word to give, so keeps_text makes the text and gives
    // the register its own.
    if (__builtin_expect(x.word - 1 < val::boxed - 1 || (x.word && !to_local(at->to)), 1)) set(r(at->to), x.word, x.payload);
    else if (!(x.word ? now->keeps_part(*at, x) : keeps_text(*now, *at, r(at->a), r(at->b)))) goto aside_;
    GO(at + 1);
}
field_is_:
    if (is_row(r(at->a))) {
        if (set_field_of(r(at->a), r(at->b), r(at->to))) GO(at + 1);
        // The field can't be changed within the table, so the register gets a record of its own
        // instead of the row. After that it is a dictionary like any other, and store_ below goes
        // on with it.
        if (!now->makes_record(at->a)) goto failed;
    }
store_:
    if (!store_at(r(at->a), r(at->b), r(at->to))) goto shared;
    GO(at + 1);
put_:
    // There is nothing to index in an atom. For a value that others hold as well, store_cell gives
    // false, and part_shared copies before the step is tried again.
    if (r(at->a).word < val::boxed) goto aside_;
    if (!store_cell(reinterpret_cast<tal_t*>(r(at->a).word), r(at->b), r(at[1].a), r(at->to))) goto part_shared;
    GO(at + 2);
field_op_:
    if (is_row(r(at->a))) {
        if (change_field_of(tal_op(at[1].b), r(at->a), r(at->b), r(at->to))) GO(at + 2);
        if (!now->makes_record(at->a)) goto failed;
    }
amend_:
    // The verb is in the `b` of the next step, as this one has its three places taken by the
    // collection, the index and the operand.
    if (!amend_at(tal_op(at[1].b), r(at->a), r(at->b), r(at->to), now->adds_at(at))) goto shared;
    GO(at + 2);
alter_:
    if (r(at->a).word < val::boxed) goto aside_;
    if (!amend_cell(tal_op(at[1].b), reinterpret_cast<tal_t*>(r(at->a).word), r(at->b), r(at[1].a), r(at->to),
                    now->adds_at(at)))
        goto part_shared;
    GO(at + 2);
put_all_:
    if (!now->stores_column(*at)) goto aside_;
    GO(at + 1);
own_item_:
    if (!now->takes_item(*at)) goto aside_;
    GO(at + 1);
put_back_:
    if (!now->puts_back(*at)) goto failed;
    GO(at + 2);
inner_:
    if (!now->opens(*at)) goto aside_;
    GO(at + 1);
lengthen_:
    if (!now->lengthens(*at)) goto aside_;
    GO(at + 1);
add_to_:
    if (!now->adds_to(*at)) goto aside_;
    GO(at + 1);
// Where one of the two has done all the work, the step goes on at at[1].b, which is counted from
// the start of the code, unlike the distances of jumps. Otherwise the ordinary steps follow at at
// + 2. Several steps below are such short cuts.
enter_:
    if (!q_counts_on(r(at->a), r(at->b), r(at->to)) && !enters_one(r(at->a), r(at->b), r(at->to))) GO(at + 2);
    GO(now->code->steps + at[1].b);
insert_: {
    // The `b` places that belong to this step lie behind it, two in each step, and `on` is the one
    // after them: with 3 or 4 places that is at + 3. Its own `b` says where to go when all is
    // done; behind it begin the steps that do the same slowly.
    const step* const on = at + 1 + (at->b + 1) / 2;
    if (!now->inserts(*at)) GO(on + 1);
    GO(now->code->steps + on->b);
}
put_record_: {
    const step* const on = at + 1 + (at->b + 1) / 2;
    if (!now->puts_record(*at, on->b)) GO(on + 1);
    GO(now->code->steps + on->b);
}
table_: {
    const step* const on = at + 1 + (at->b + 1) / 2;
    if (!now->makes_table(*at)) GO(on + 1);
    GO(now->code->steps + on->b);
}
push_: {
    tal_t* const list = reinterpret_cast<tal_t*>(r(at->to).word);
    // A list or vector that has room and suits the item takes it without a call. A row must be
    // ruled out first, as its word is no plain address.
    if (r(at->to).word >= val::boxed && !is_row(r(at->to)) && takes_behind(list, r(at->a))) {
        write_behind(list, r(at->a));
        GO(at + 1);
    }
    if (!now->push(*at, false)) goto aside_;
    GO(at + 1);
}
add_one_:
    if (!now->push(*at, true)) goto aside_;
    GO(at + 1);
upserted_:
    if (!now->upserts(*at)) goto aside_;
    GO(at + 1);
drop_: {
    tal_t* const dict = reinterpret_cast<tal_t*>(r(at->to).word);
    // Changing the dictionary where it lies is right only while nobody else holds it, so
    // held_alone comes before q_drop_near.
    const bool near = r(at->to).word >= val::boxed && held_alone(dict, TAL_DICT) && q_drop_near(dict, r(at->a), at->b);
    if (!near && !now->drop(*at)) goto aside_;
    GO(at + 1);
}
part_:
    if (!now->part(*at)) goto no_data;
    GO(at + 1);
length_: {
    const q_out x = r(at->a);
    // The length is read before the value is let go of, as it may be gone after that.
    if (x.word < val::boxed || !is_collection(reinterpret_cast<tal_t*>(x.word))) goto word_;
    set(r(at->to), val::i64, reinterpret_cast<tal_t*>(x.word)->len);
    if (to_let_go(at->a)) now->let_go_of(at->a);
    GO(at + 1);
}
head_: {
    const q_out x = r(at->a);
    auto* const list = reinterpret_cast<tal_t*>(x.word);
    // An empty list has no first item to read, so it takes the way of word_. Longs and floats are
    // both 8 bytes wide, so one read of the bits serves for either kind.
    const bool quick = x.word >= val::boxed && list->len > 0 && (lies_whole(list, TAL_I64) || lies_whole(list, TAL_F64));
    if (!quick) goto word_;
    set(r(at->to), list->type == TAL_I64 ? val::i64 : val::f64, *whole<int64_t>(list));
    if (to_let_go(at->a)) now->let_go_of(at->a);
    GO(at + 1);
}
keys_: {
    // The keys are only looked at and belong to the dictionary. Those of one made on the way would
    // go with it, so word_ has to answer there.
    tal_t* const keys = to_let_go(at->a) ? nullptr : q_keys_of(r(at->a));
    if (!keys) goto word_;
    set(r(at->to), uintptr_t(keys), 0);
    GO(at + 1);
}
of_two_: {
    const q_out x = item_under_two(r(at->a), r(at->b), r(at[1].to));
    if (x.word - 1 >= val::boxed - 1) GO(at + 2);
    set(r(at->to), x.word, x.payload);
    GO(now->code->steps + at[1].b);
}
has_two_: {
    const int yes = has_key_of_two(r(at->a), r(at->b), r(at[1].to));
    if (yes < 0) GO(at + 2);
    set(r(at->to), val::b8, yes);
    GO(now->code->steps + at[1].b);
}
cell_of_two_: {
    const q_node& name = *now->code->calls[at[2].b].node;
    const uintptr_t keyed = name.kind == Q_RUN_LOCAL ? r(at->a).word : uintptr_t(now->variable(name));
    const q_out x = cell_under_two(keyed, r(at->b), r(at[1].to), r(at[1].a), r(at[2].to));
    if (x.word - 1 >= val::boxed - 1) GO(at + 3);
    set(r(at->to), x.word, x.payload);
    GO(now->code->steps + at[1].b);
}
change_found_:
    GO(now->changes_found(*at) ? at + 8 : at + 2);
change_of_two_:
    GO(now->changes_under_two(*at) ? at + 6 : at + 2);
one_key_:
    if (r(at->to).word >= val::boxed || !is_one_key(r(at->b), r(at->a))) goto aside_;
    GO(at + 1);
make_:
    // The same entry of calls has the quick `make` and the ordinary `word`, so when the first
    // declines, word_ can go on with this step unchanged.
    if (!now->makes(*at, now->code->calls[at->b].make, at->a)) goto word_;
    GO(at + 1);
make_of_two_:
    if (!now->makes(*at, now->code->calls[at[1].b].make, at->b)) goto pair_;
    GO(at + 2);
by_name_: {
    const q_quick_word quick = now->quick_by_name(*now->code->calls[at->b].node);
    const q_out out = quick ? quick(r(at->a)) : q_out{};
    // No quick word for the name, and one that can't answer, look the same here: a word of 0,
    // which wraps around and goes to word_.
    if (out.word - 1 >= val::boxed - 1) goto word_;
    if (r(at->a).word >= val::boxed && to_let_go(at->a)) now->let_go_of(at->a);
    set(r(at->to), out.word, out.payload);
    GO(at + 1);
}
word_: {
    const q_out x = r(at->a), out = now->code->calls[at->b].word(x);
    // The short way needs an atom as the answer and an argument that nobody has to let go of. All
    // else is given to now->word together with the answer that is there already, so the function
    // isn't called twice.
    if (__builtin_expect(out.word - 1 < val::boxed - 1 && (x.word < val::boxed || !to_let_go(at->a)), 1))
        set(r(at->to), out.word, out.payload);
    else if (!now->word(*at, out)) goto aside_;
    GO(at + 1);
}
folded_:
    // With two atoms there is nothing to attempt, so the three steps of attempt_ are passed over.
    // Anything else falls into them.
    if ((r(at->a).word | r(at->b).word) < val::boxed) GO(at + 3);
attempt_:
    if (!now->tries(*at)) GO(at + 3);
    GO(now->code->steps + at[2].b);
pair_: {
    const q_out x = r(at->a), y = r(at->b), out = now->code->calls[at[1].b].pair(x, y);
    // Both arguments must need no letting go; otherwise now->pair has to look after them along
    // with the answer.
    const bool plain = (x.word < val::boxed || !to_let_go(at->a)) && (y.word < val::boxed || !to_let_go(at->b));
    if (__builtin_expect(out.word - 1 < val::boxed - 1 && plain, 1)) set(r(at->to), out.word, out.payload);
    else if (!now->pair(*at, out)) goto aside_;
    GO(at + 2);
}
join_:
    if (!now->joins_few(*at)) goto pair_;
    GO(at + 2);
among_few_: {
    const q_out &x = r(at->a), &y = r(at->b);
    const bool plain = x.word < val::boxed && y.word >= val::boxed && !is_row(y) && !to_let_go(at->b);
    // -2 means that this can't be told here, and pair_ answers instead. Other numbers below 0 say
    // that x isn't among them, and from 0 on it is the place.
    const int64_t place = plain ? near_place(reinterpret_cast<tal_t*>(y.word), x) : -2;
    if (place == -2) goto pair_;
    set(r(at->to), val::b8, place >= 0);
    GO(at + 2);
}
number_of_: { // most atoms are what they count
    const q_out& x = r(at->b);
    // Lets through the kinds from c8 up to the last atom, and of these what is neither null nor
    // infinite, as those can't keep their payload when they become longs.
    if (x.word - val::c8 >= val::boxed - val::c8 || !whole_numbers::is_finite(x.word, x.payload)) goto pair_;
    set(r(at->to), val::i64, x.payload);
    GO(at + 2);
}
bucket_: {
    const q_out &by = r(at->a), &x = r(at->b);
    // Divisors from 2 to most_divisor are allowed, and 0, 1 and negative ones wrap around and
    // fail. For 17 in steps of 5 the remainder is 2 and the answer 15.
    if (!are_longs(by, x) || uint64_t(x.payload) > UINT32_MAX || uint64_t(by.payload) - 2 > most_divisor - 2) goto pair_;
    set(r(at->to), val::i64, x.payload - remainder_of(uint32_t(x.payload), by.payload));
    GO(at + 2);
}
same_: {
    const uintptr_t x = r(at->a).word, y = r(at->b).word;
    // Different lengths settle it without a look at the items, and so does one and the same value
    // on both sides. Two rows of one table have the same word but may be different rows, so they
    // are kept out. `x == y` is the right answer in both cases, and compares addresses only, so it
    // may come after the letting go.
    if (differ_in_length(r(at->a), r(at->b)) || (x == y && x >= val::boxed && !is_row(r(at->a)))) {
        if (to_let_go(at->a)) now->let_go_of(at->a);
        if (to_let_go(at->b)) now->let_go_of(at->b);
        set(r(at->to), val::b8, x == y);
        GO(at + 2);
    }
    // Floats are left to pair_, as comparing payloads would ask for equal bits.
    if (x >= val::boxed || y >= val::boxed || x == val::f64 || y == val::f64) goto pair_;
    set(r(at->to), val::b8, x == y && r(at->a).payload == r(at->b).payload);
    GO(at + 2);
}
among_: {
    const q_out &a = r(at->a), &b = r(at->b), &c = r(at[1].a);
    // With all three of one kind, and that not floats, comparing payloads is enough. Mixed kinds,
    // floats and anything boxed go to find.
    if (__builtin_expect(a.word == b.word && a.word == c.word && a.word < val::boxed && a.word != val::f64, 1)) {
        set(r(at->to), val::b8, a.payload == b.payload || a.payload == c.payload);
        GO(at + 2);
    }
    goto find;
}
has_: {
    // A collection that has to be let go of after this is not asked here. -1 stands for no answer
    // yet, and find goes on.
    const int yes = to_let_go(at->b) ? -1 : q_has_key(r(at->b), r(at->a));
    if (__builtin_expect(yes >= 0 && !to_let_go(at->a), 1)) set(r(at->to), val::b8, yes);
    else goto find;
    GO(at + 2);
}
find:
    next = now->finds(*at);
    if (next == registers_of::failed) goto failed;
    if (next == registers_of::nowhere) goto aside_;
    GO(at + 2);
fused_:
    if (!now->code->calls[at[1].b].fused(*now, *at)) goto aside_;
    GO(at + 2);
at_once_:
    if (!now->at_once(*at)) GO(at + 2);
    GO(now->code->steps + at[1].b);
collect_:
    if (!now->collect(*at)) goto aside_;
    GO(at + 1 + (at->b + 1) / 2);
answer_:
    // Short cut from an inner function to its caller: answers_over has put the answer there, so
    // what remains is to end this function and step back to the caller.
    if (!now->is_quiet_call() || !now->answers_over(*at)) goto collect_;
    now->end();
    --now;
    base = reinterpret_cast<uint8_t*>(now->r);
    at = now->waits;
    // `a` of a call is how many steps it takes with its arguments, so this goes on right behind
    // the call that was waiting.
    GO(at + at->a);
rebuild_: {
    const step* const on = at + 1 + rebuilt_of(*at);
    if (!now->rebuilds(*at)) GO(on + 1);
    GO(now->code->steps + on->b);
}
row_of_answers_:
    if (now->is(registers_of::in_rounds) && now->gives_row(*at)) goto kept_there;
    GO(at + 1 + (at->b + 1) / 2);
chain_:
    next = now->joins_all(*at);
    if (next == registers_of::failed) goto failed;
    GO(now->code->steps + next);
call_:
    f = now->variable(*call_at(at).head);
    goto enter;
call_row_: {
    const q_out row = to_let_go(at[2].to) ? q_out{} : row_of(r(at[1].to), r(at[2].to));
    if (!row.word) goto call_field_;
    set(r(at->to), row.word, row.payload);
    GO(at + at->a);
}
call_word_:
    if (now->acts(*at)) GO(at + at->a);
    goto call_held_;
call_field_:
    if (is_row(r(at[1].to))) {
        if (now->takes_field(*at)) GO(at + at->a);
        // It is still a row, so takes_field has failed. Otherwise the register holds something
        // that can be called or indexed, and call_held_ goes on.
        if (is_row(r(at[1].to))) goto failed;
    }
call_held_:
    f = r(at[1].to).word < val::boxed ? nullptr : reinterpret_cast<tal_t*>(r(at[1].to).word);
    // Data with one argument is indexed in place of a call. What gives no item here still comes to
    // enter, and from there to call_properly.
    if (arguments_of(*at) == 1 && f && f->type <= TAL_DICT) { // it is data
        x = item_of(r(at[1].to), r(at[2].to));
        if (x.word - 1 < val::boxed - 1 && !to_let_go(at[2].to)) {
            set(r(at->to), x.word, x.payload);
            GO(at + at->a);
        }
        if (x.word ? now->takes_part(*at, x) : now->few_items_at(*at, at[1].to, at[2].to)) GO(at + at->a);
    }
    goto enter;
call_itself_:
    f = now->lambda;
enter: {
    callee = code_to_enter(f, arguments_of(*at));
    // Where the function has no steps, or may_call says no, it is called properly, which needs no
    // further registers laid out here.
    if (__builtin_expect(!callee || !now->may_call(), 0)) goto call_properly;
    if (callee->only_verbs && now->computes_call(*at, *callee)) GO(at + at->a);
    const called& site = call_at(at);
    const step_code* last = site.last;
    if (__builtin_expect(last != callee->on_registers, 0)) {
        site.last = last = callee->on_registers;
        asm("" : "+r"(last)); // else the compiler waits for what has been found, as both are the same
    }
    const step_code& code = *last;
    // The registers of the called function begin where those of the caller end. Arguments are read
    // through `base`, so `now` and `base` stay the caller's until all of them have been copied.
    q_out* const inner_r = reinterpret_cast<q_out*>(base + now->code->behind);
    registers_of* const inner = registers_of::behind(now, code, inner_r);
    inner->lambda = f;
    now->waits = at;
    const q_out& first = r(at[2].to);
    int values = first.word >= val::boxed; // a bit for each argument that is no number
    set(inner_r[0], first.word, first.payload);
    if (arguments_of(*at) > 1) {
        const q_out& second = r(at[2].a);
        values |= (second.word >= val::boxed) << 1;
        set(inner_r[1], second.word, second.payload);
        // The arguments lie two in a step from at[2] on, the even ones in `to` and the odd ones in
        // `a`: number 2 is at[3].to and number 5 is at[4].a.
        for (int i = 2; i < arguments_of(*at); ++i) {
            const q_out& x = r(i & 1 ? at[2 + (i >> 1)].a : at[2 + (i >> 1)].to);
            values |= (x.word >= val::boxed) << i;
            set(inner_r[i], x.word, x.payload);
        }
    }
    // What the caller has in its own registers is lent to those who only look at it.
    const int takes = values & (code.wants | temporary_arguments(*at));
    now = inner;
    base = reinterpret_cast<uint8_t*>(inner_r);
    // The common case: all are atoms, or boxed ones that stay with the caller while the function
    // only reads them.
    if (__builtin_expect(!takes, 1)) GO(first_step(code));
    if (takes == site.handed_on && inner->changes_lent(takes)) GO(first_step(code));
    // No argument is wanted by the function, and each is one that was made on the way and may be a
    // row. Where has_rows then finds none, nothing has to be taken over and the function can begin
    // as with lent ones.
    const bool only_lent = !(takes & (code.wants | ~may_be_rows(*at)));
    if (only_lent && (!(takes & ~int(code.takes_rows)) || !now->has_rows(takes))) GO(first_step(code));
    now->takes_arguments(takes);
    // From the very first step, while the ways out above begin at first_step().
    GO(now->code->steps);
}
// From the cheapest to the dearest: a builtin that answers at once, a projection that can be
// computed, a function that gets registers after all, and at last a real call. Only enters_inner
// changes which function is running, so `now` and `base` are set there.
call_properly:
    if ((q_is_builtin(f) || q_draws(f)) && now->answers_word(*at, f)) GO(at + at->a);
    if (now->computes_projection(*at, f)) GO(at + at->a);
    if (registers_of* const inner = now->enters_inner(*at, f)) {
        now = inner;
        base = reinterpret_cast<uint8_t*>(now->r);
        GO(now->code->steps);
    }
    next = now->calls(*at, f);
    if (next == registers_of::failed) goto failed;
    GO(now->code->steps + next);
guarded_:
    next = now->guards(*at);
    goto round;
ask_:
    next = now->asks(*at);
    if (next == registers_of::failed) goto failed;
    GO(now->code->steps + next);
iterate_:
    next = now->iterates(*at);
round: // in the function that it calls, or behind the step
    // Who comes here may have begun a function, ended one, or failed, so nothing that was known
    // about the registers holds any more and all three are read anew. After a failure `at` is the
    // step at which that function was waiting.
    now = registers_of::innermost();
    base = reinterpret_cast<uint8_t*>(now->r);
    at = now->code->steps + next;
    if (next != registers_of::failed) GO(at);
    at = now->waits;
    goto failed;
outside_:
    if (!now->counts(*at) && !now->changes_global(*at)) goto failed;
    GO(at + 2);
signals_:
    if (now->signals(*at) == registers_of::left) goto left;
    goto failed;
leave_long_:
    set(x, val::i64, number_in(*at));
    goto leave_number;
leave_truth_:
    set(x, val::b8, number_in(*at));
    goto leave_number;
leave_:
    x = get(r(at->a));
leave_number:
    // A bare call has no frame, round or guard to look after, and an atom needs no owner, so the
    // answer goes straight to the caller. `base` has to be the caller's before the register is
    // set, or the answer would land in the function that just ended.
    if (__builtin_expect(x.word < val::boxed && now->is_bare_call(), 1)) { // a number for another step
        const q_out number = x;
        now->end();
        --now;
        base = reinterpret_cast<uint8_t*>(now->r);
        at = now->waits;
        set(r(at->to), number.word, number.payload);
        GO(at + at->a);
    }
    // The rounds belong to the function below this one. next_item has kept the answer and put the
    // next item into the registers here, so the same function begins again without being left.
    if (now->is_plain_round() && x.word < val::boxed && now[-1].rounds().next_item(x, now->r)) {
        now->begin_plain_round();
        GO(now->code->steps);
    }
    if (x.word >= val::boxed) {
        // A row of the table that is being gone through stays where it is, so nothing is taken out
        // of the register for it.
        if (is_row(x) && now->is(registers_of::in_rounds) && now[-1].rounds().keeps_row(x)) goto kept_there;
        if (now->is_bare_call() && !is_row(x)) {
            now->hand_over(at->a);
            --now;
            base = reinterpret_cast<uint8_t*>(now->r);
            at = now->waits;
            GO(at + at->a);
        }
        // Takes the value out of its register, so that it outlives the registers when they are
        // ended or begun again.
        x = now->last_value(at->a);
        if (const int place = now->is_plain_round() ? now[-1].rounds().next_after_value(x, now->r) : -1; place >= 0) {
            now->begin_plain_round();
            // Comes after the registers were begun anew, and gives the last answer as the argument
            // of the next call, with this register as its owner.
            now->give(place, x);
            GO(now->code->steps);
        }
    }
    if (now->is(registers_of::in_rounds) && now[-1].rounds().collects(x)) goto kept_there;
    goto leave;
kept_there: // the answer, by an iterator
    // The answer is looked after already, so only the items of the next round are missing. Where
    // next_plain can't bring them, the frame is left and goes_on decides.
    if (now->is_plain_round() && now[-1].rounds().next_plain(now->r)) {
        now->begin_plain_round();
        GO(now->code->steps);
    }
    if (now->is(registers_of::framed)) now->leave_frame();
    next = now->goes_on();
    goto round;
left:
    x = now->answer;
leave:
    // Marked as called and nothing else is the common case, and has none of what follows to do.
    if (__builtin_expect(now->marks != registers_of::called, 0)) {
        // Nobody among these registers has called it, so it is the first one and the answer goes
        // to run_steps.
        if (!(now->marks & registers_of::called)) return x;
        // The frame is left before anything else is run. An error is told which function it came
        // from before an iterator or a guard gets to see it.
        if (now->marks & registers_of::framed) now->leave_frame();
        if (q_is_error(x)) x = q_failed_call(x, now->lambda);
        if (now->marks & registers_of::in_rounds) {
            next = now->goes_on(x);
            goto round;
        }
        if (now->marks & registers_of::guarded) {
            next = now->leaves_guard(x);
            goto round;
        }
    }
    now->end();
    --now;
    base = reinterpret_cast<uint8_t*>(now->r);
    at = now->waits;
    // An atom can be written at once. A boxed answer needs an owner, and someone who has asked
    // wants more done with it, so takes_answer says where to go on.
    if (__builtin_expect(x.word >= val::boxed || now->asked, 0)) {
        next = now->takes_answer(*at, x);
        if (next == registers_of::failed) goto failed;
        GO(now->code->steps + next);
    }
    set(r(at->to), x.word, x.payload);
    GO(at + at->a);
own_:
    now->keep_own(at->a);
    GO(at + 1);
turns_:
    // A null is the lowest long and fails this as other negative numbers do. The number is copied
    // to a register of its own, where again_ counts it down.
    if (r(at->a).word != val::i64 || r(at->a).payload < 0) goto aside_;
    set(r(at->to), r(at->a).word, r(at->a).payload);
    GO(at + 1);
fails_:
    if (r(at->a).word != val::b8 && r(at->a).word != val::i64) goto aside_;
    if (r(at->a).payload) GO(at + 1);
    GO(at + int16_t(at->to));
skips_:
    // The null of a long is neither true nor false for this step and goes aside.
    if (r(at->a).word != val::b8 && (r(at->a).word != val::i64 || r(at->a).payload == INT64_MIN)) goto aside_;
    if (!r(at->a).payload) GO(at + 1);
    GO(at + int16_t(at->to));
missing_: {
    const q_out& x = r(at->a);
    if (__builtin_expect(x.word >= val::boxed, 0)) goto aside_;
    // Goes on where the value is null and jumps where it is not; present_ does the reverse.
    if (!(x.word == val::i64 ? is_null(x.payload) : is_null_atom(x))) GO(at + 1);
    GO(at + int16_t(at->to));
}
present_: {
    const q_out& x = r(at->a);
    if (__builtin_expect(x.word >= val::boxed, 0)) goto aside_;
    if (x.word == val::i64 ? is_null(x.payload) : is_null_atom(x)) GO(at + 1);
    GO(at + int16_t(at->to));
}
holds_:
    if (r(at->a).word != val::b8 && r(at->a).word != val::i64) goto aside_;
    // By way of turn and not by a jump from here, so that a loop without end can still be
    // interrupted.
    if (r(at->a).payload) goto turn;
    GO(at + 1);
again_:
    // Tests the number before it is lowered: from 3 it turns at 3, 2 and 1 and leaves the loop at
    // 0, which makes three turns.
    if (r(at->a).payload-- > 0) goto turn;
    GO(at + 1);

set_name_:
    if (!store_named(r(at->a), r(at->b), r(at->to))) goto store_;
    GO(at + 1);
as_calls_:
    GO(at + int16_t(at->to));
no_data: // but perhaps a function
    // Gives the step where the same is done as calls, or 0 where there is none.
    next = now->begins_as_calls(*at);
    if (!next) goto aside_;
    GO(now->code->steps + next);

part_shared:
    // The step is tried again from its start, now with a copy that nobody else holds. Where only a
    // part is shared, copying that part is tried before the whole.
    if (now->copies_part(at->a, r(at->b))) GO(at);
shared:
    if (now->copies(at->a)) GO(at);
aside_:
    // The step behind the last one is an aside too, and reaching it means that the loop has come
    // to its end.
    if (at == now->code->steps + now->code->count) goto done;
    // Does this one step the slow way and tells where to go on. Having gone aside often, it may
    // answer loop_turns instead, and then without_steps takes over the loop.
    next = now->beside(at, rounds);
    if (next == registers_of::loop_turns) next = now->without_steps(at);
    if (next == registers_of::failed) goto failed;
    if (next == registers_of::left) goto left;
    ++rounds;
    GO(now->code->steps + next);
turn: // a loop begins anew
    // The one place where a loop looks for an interruption before it goes back, besides the
    // holding_ steps, which come here when they find one.
    if (__builtin_expect(!tal_interrupted() && !now->is(registers_of::gives_up), 1)) {
        ++rounds;
        GO(at + int16_t(at->to));
    }
    next = now->without_steps(at);
    if (next == registers_of::failed) goto failed;
    GO(now->code->steps + next);
failed:
    // A loop outside of any function of these registers has nobody here to tell, so its error is
    // the answer. Otherwise after_failure finds who goes on with it.
    if (!now->code->function && !(now->marks & registers_of::called)) return now->answer;
    next = now->after_failure(at);
    if (next == registers_of::left) goto left;
    GO(now->code->steps + next);
#undef GO
#undef r
#undef to_let_go
#undef to_local
done:
    // The locals or globals get their values only now, and writing them can fail too. A loop that
    // ends well answers null.
    if (val problem = now->write(); problem.failed()) return problem;
    return val(tal_null());
}
// clang-format on

q_out run_steps(registers_of* first) {
    // Declared first and so destroyed last, after `before`. It also does its work when the
    // exception is thrown on.
    const own_registers at_end{first};
    const registers_of::outside before;
    for (int next = 0;;) {
        try {
            return go_on_from(next);
        } catch (const std::exception&) { // memory has ended, and perhaps a handler waits for that
            // Only a guard that waits among these registers can go on after this. `before` was
            // taken ahead of the first step, so without_memory can go back to how things were
            // outside, and its answer is the step from which the steps run again.
            if (!registers_of::in_guarded(first)) throw;
            next = registers_of::without_memory(first, before);
        }
    }
}

// The frame of a loop that calls something: its locals have no names meanwhile.
class without_names {
public:
    without_names(q_frame* frame, registers_of& all) : frame(frame) {
        if (!frame) return;
        values = frame->values;
        count = frame->count;
        // Who looks at the frame during a call finds the values in the registers. The count is
        // made negative, whatever its sign was, to show that these have no names; the destructor
        // puts back both as they were.
        frame->values = all.as_frame();
        frame->count = -std::abs(count);
    }
    ~without_names() {
        if (frame) frame->values = values, frame->count = count;
    }
    without_names(const without_names&) = delete;

private:
    q_frame* frame;
    tal_t** values = nullptr;
    int32_t count = 0;
};

} // namespace

namespace run {

q_out number_loop(const q_node& self, tal_t** locals) {
    const auto& loop = static_cast<const on_registers::number_loop&>(self);
    tal_t* const lambda = q_frame_top()->lambda;
    const step_code* const code = loop.steps(lambda, locals);
    // Null at each of three points leads to the plain loop: no steps for these locals, steps that
    // have been given up, or no registers to be had. Nothing has been changed by then.
    registers_of* const all = code && !code->given_up ? registers_of::begin(*code) : nullptr;
    if (!all) return loop.plain(self, locals);
    all->slots = locals;
    all->names = &registers_of::by_slot;
    all->lambda = lambda;
    // read() fetches the locals by way of slots and names, so those are set before it.
    all->read();
    // A loop that calls nothing has nobody to look at its frame, which then stays as it is. This
    // must outlive run_steps, as calls happen in there.
    const without_names frame(code->may_call ? q_frame_top() : nullptr, *all);
    return run_steps(all);
}

std::optional<q_out> run_on_globals(const step_code& code, loop_globals& globals) {
    // With no registers nothing has been read or changed, so the caller can run the loop in
    // another way.
    registers_of* const all = registers_of::begin(code);
    if (!all) return std::nullopt;
    all->marks &= ~uint32_t(registers_of::framed); // who looks at the globals has to be noticed
    all->globals = &globals;
    all->read();
    return run_steps(all);
}

} // namespace run

// The call is a step like any other, of a function that does nothing else.
bool q_run_rounds(q_iter_id iter, tal_t* lambda, std::span<q_out> given, unsigned held, q_out* answer) {
    static constexpr called unnamed{};
    // The iterator leaves its answer in register 0, and the last step answers with that. The aside
    // between is where the step goes when it can't go on by itself.
    static step steps[] = {{iterate, 0, 2, 0}, {aside, 0, 0, 0}, {leave, 0, 0, 0}};
    constexpr uint16_t one = sizeof(q_out);
    static const step_code outside{
        .steps = steps, .count = 3, .calls = &unnamed, .end = one, .behind = one + room_for_rounds};
    failure problem;
    const q_code* const code = q_lambda_code(lambda, &problem);
    registers_of* const all = code && code->on_registers ? registers_of::begin(outside) : nullptr;
    if (!all) return false;
    all->lambda = nullptr;
    // The registers are given back but the arguments are still with the caller. `answer` is
    // written only where this returns true.
    if (!all->begins_rounds(iter, lambda, *code, given.data(), int(given.size()), held)) return all->end(), false;
    return *answer = run_steps(all), true;
}

q_out q_enter_on_registers(tal_t* lambda, const q_code& code, q_bare_arguments& given) {
    registers_of* const all = registers_of::begin(*code.on_registers);
    // No argument has been handed over yet, so the slower way finds them all in `given`.
    if (!all) return q_enter_slowly(lambda, code, given);
    for (int i = 0; i < code.params; ++i) all->give(i, given.all[i]);
    all->lambda = lambda;
    all->enter_frame();
    const q_out answer = run_steps(all);
    // The first function is not marked as called, so go_on_from returns before it would leave the
    // frame or say where an error came from. Both are done here.
    all->leave_frame();
    return q_is_error(answer) ? q_failed_call(answer, lambda) : answer;
}
