// The words of two operands: which pairs are refused and why, and the shortest way to a loop for the rest.
#include <array>
#include <optional>
#include <utility>

#include "ops/items/compare.h"
#include "ops/items/kernels.h"
#include "ops/rows/fill.h"

namespace {

using namespace result_type_detail;

// Applies a binary operation to atoms and vectors, trying the cheapest way first. Pairs that share
// a lane go through tables of types and loops straight to a loop, and a whole-number atom may be
// converted to fit them. Symbols, guids and strings have comparisons of their own, and what
// remains is prepared by a binary_kernel, whose type is also the reason for a refusal. A variant
// writes into an operand that nobody else holds. Bucketing first turns widths with a unit into
// counts of the unit they cut, then takes the same way.
ref refuse(tal_op op, const tal_t* x, const tal_t* y, tal_type_t why) {
    const char *a = item_type_name(x), *b = item_type_name(y);
    if (why == type_needs_whole)
        return tal_error("type", "add: temporal arithmetic requires integer offsets, got %s and %s", a, b);
    // The operands are named in reverse, since y is what gets subtracted from x. The same holds
    // for the logarithm below, where x is the base.
    if (why == type_from_finer) return tal_error("type", "subtract: cannot subtract %s from %s", b, a);
    switch (op) {
    case tal_op::add: return tal_error("type", "cannot add %s and %s", a, b);
    case tal_op::sub: return tal_error("type", "cannot subtract %s and %s", a, b);
    case tal_op::mul: return tal_error("type", "cannot multiply %s and %s", a, b);
    case tal_op::div: return tal_error("type", "cannot divide %s by %s", a, b);
    case tal_op::mod: return tal_error("type", "cannot mod %s by %s", a, b);
    case tal_op::idiv: return tal_error("type", "cannot div %s by %s", a, b);
    case tal_op::xbar: return tal_error("type", "xbar: unsupported operand types, got %s and %s", a, b);
    case tal_op::xexp: return tal_error("type", "pow: expects numeric base and exponent, got %s and %s", a, b);
    case tal_op::xlog: return tal_error("type", "cannot take the logarithm of %s to base %s", b, a);
    case tal_op::eq: return tal_error("type", "=: incomparable operand types, got %s and %s", a, b);
    case tal_op::ne: return tal_error("type", "<>: incomparable operand types, got %s and %s", a, b);
    default: return tal_error("type", "cannot compare %s and %s", a, b);
    }
}

// No item decides the type of an empty result. A pair without a meaning gives an empty long vector.
ref empty_result(tal_type_t type) { return tal_vec_of_len(type > 0 ? type : TAL_I64, 0); }

// An atom is passed as a null pointer, because the kernel got its value from the operand when it
// was constructed. The pointer and width of the result are read before `out` is moved away.
ref run_vector(const binary_kernel& kernel, ref out, const tal_t* x, const tal_t* y) {
    auto at = [](const tal_t* v, int64_t i) -> const void* {
        return tal_is_atom(v) ? nullptr : tal_data<char>(v) + i * tal_width(v);
    };
    char* r = tal_data<char>(out);
    uint32_t width = tal_width(out);
    return fill_items(std::move(out), [&](int64_t start, int64_t end) {
        return kernel.run(r + start * width, at(x, start), at(y, start), end - start);
    });
}

// ---- pairs that need no preparation ------------------------------------------------------------------------
// Most operands share their lane with each other and with the result. For them the way to the loop is two
// look-ups, so that a short vector costs little more than the result it makes.

constexpr int op_count = int(tal_op::fill) + 1, type_count = TAL_TIME + 1;

struct ready_pair {
    int8_t type = 0, lane = 0; // of the result; 0 where the pair is to be prepared
};

// Decides at compile time whether a loop can read both operands as they lie in memory. Any doubt
// returns an empty pair, which costs only speed, as the kernel handles it instead.
constexpr ready_pair ready(tal_op op, int8_t a, int8_t b) {
    kind x{tal_type_t(a)}, y{tal_type_t(b)};
    int8_t lane = lane_of(a), type = result_type(op, a, b);
    // Two different temporal types may share a lane and still count in different units, as a date
    // and a time do, so their raw numbers must not meet.
    bool same_unit = a == b || !x.temporal() || !y.temporal();
    if (type <= 0 || lane != lane_of(b) || !same_unit || !x.computes() || lane == TAL_CHARV) return {};
    if (!is_compare(op) && lane != lane_of(type)) return {};
    if (!is_compare(op) && !is_choice(op) && lane == TAL_I16) return {};
    // Relies on the order of tal_op: whatever stands from idiv to xbar is meant.
    if (op >= tal_op::idiv && op <= tal_op::xbar && lane < TAL_I32) return {};
    return {type, lane};
}

struct pair_table {
    ready_pair pairs[type_count][type_count];
};
constexpr pair_table pairs_for(tal_op op) {
    pair_table table{};
    // Row and column 0 stay empty, so a type code of 0 is never ready.
    for (int8_t a = 1; a < type_count; ++a) {
        for (int8_t b = 1; b < type_count; ++b) table.pairs[a][b] = ready(op, a, b);
    }
    return table;
}
template <int Op> // one constant each: compilers count the steps to a single one
constexpr pair_table pairs_of = pairs_for(tal_op(Op));

template <int... Ops>
constexpr std::array<const pair_table*, op_count> every_table(std::integer_sequence<int, Ops...>) {
    return {&pairs_of<Ops>...};
}
constexpr auto ready_tables = every_table(std::make_integer_sequence<int, op_count>{});
ready_pair find_ready(tal_op op, int a, int b) { return ready_tables[int(op)]->pairs[a][b]; }

struct loop_table {
    // Indexed by operation, lane, the sides that are atoms, and whether nulls may occur. TAL_CHARV
    // bounds the lanes, which holds because ready() turns that lane away.
    span_fn loops[op_count][TAL_CHARV][3][2] = {};
    loop_table() {
        for (int op = 0; op < op_count; ++op) {
            for (int pair = 0; pair < type_count * type_count; ++pair) {
                int8_t lane = find_ready(tal_op(op), pair / type_count, pair % type_count).lane;
                // Many pairs of types share a lane, and the first of them fills all six entries.
                // The entry for two vectors without nulls serves as the mark.
                if (!lane || loops[op][lane][0][0]) continue;
                // The six ways encode both choices: way 5 is sides(2) with nulls, way 2 is
                // sides(1) without. The values of `sides` must therefore be 0 to 2.
                for (int way = 0; way < 6; ++way)
                    loops[op][lane][way / 2][way % 2] = find_loop(tal_op(op), lane, sides(way / 2), way % 2);
            }
        }
    }
};
// Filled during static initialization, so no initializer of another source file may rely on it.
// The tables of pairs it reads are constants and already there.
const loop_table ready_loops;

// For a vector the answer may be yes without a null in it, which only selects the slower loop; a
// wrong no would let nulls be computed as numbers.
bool holds_null(int8_t lane, const tal_t* x) {
    if (!tal_is_atom(x)) return tal_may_have_nulls(x);
    switch (lane) {
    case TAL_I64: return type_row<TAL_I64>::is_null(x->i64);
    case TAL_I32: return type_row<TAL_I32>::is_null(x->i32);
    case TAL_I16: return type_row<TAL_I16>::is_null(x->i16);
    case TAL_U8: return false;
    // A null float is NaN, the one value that differs from itself.
    default: return x->f64 != x->f64;
    }
}

// Expects a pair whose lane is not 0. `out`, if given, must have the type and length of the
// result; it may be one of the operands.
ref run_ready(tal_op op, ready_pair pair, tal_t* x, tal_t* y, ref out = {}) {
    bool nulls = holds_null(pair.lane, x) || holds_null(pair.lane, y), left = tal_is_atom(x), right = tal_is_atom(y);
    // The loops of such operations take their operands the other way round. The flags must be
    // swapped along with the pointers, or an atom would be read as a column.
    if (exchanges(op)) std::swap(x, y), std::swap(left, right);
    auto& loops = ready_loops.loops[int(op)][pair.lane];
    if (left && right) {
        uint64_t item = 0;
        // Two atoms are treated as vectors of length 1 that lie in the value fields of the atoms.
        loops[two_vectors][nulls](&item, &x->i64, &y->i64, 1);
        return atom_of_item(pair.type, &item);
    }
    span_fn loop = loops[right ? atom_right : left ? atom_left : two_vectors][nulls];
    if (!out) out = tal_vec_of_len(pair.type, left ? y->len : x->len);
    if (out.failed()) return out;
    // One width serves both inputs, as they share a lane. The result can be narrower: comparing
    // longs reads 8 bytes and writes 1.
    uint32_t in_width = tal_type_sizes[pair.lane], out_width = tal_type_sizes[pair.type];
    char* r = tal_data<char>(out);
    const char *a = left ? reinterpret_cast<char*>(&x->i64) : tal_data<char>(x),
               *b = right ? reinterpret_cast<char*>(&y->i64) : tal_data<char>(y);
    return fill_items(std::move(out), [&](int64_t start, int64_t end) {
        // An atom stays at its address for every part of the rows, while a column moves on with
        // `start`.
        return loop(r + start * out_width, a + (left ? 0 : start * in_width), b + (right ? 0 : start * in_width),
                    end - start);
    });
}

// A whole number beside a column of floats, or of narrower integers that it is compared with, as an atom of
// the column's own type. False where that would change the answer.
bool adapt(tal_op op, const tal_t* atom, int8_t column, tal_t* out) {
    // `out` gets only a type and a value, which is all that run_ready reads of an atom.
    if (atom->type != -TAL_I64 && atom->type != -TAL_I32) return false;
    int64_t v = atom->i64;
    bool null = tal_atom_is_null(atom);
    if (column == TAL_F64 && op != tal_op::idiv) {
        out->f64 = null ? type_row<TAL_F64>::null() : double(v);
    } else if (column == TAL_I32 && is_compare(op) && (null || (v > INT32_MIN && v <= INT32_MAX))) {
        out->i64 = null ? INT32_MIN : v;
    } else {
        return false;
    }
    out->type = -column;
    return true;
}

} // namespace

ref apply_binary(tal_op op, tal_t* x, tal_t* y) {
    bool left = tal_is_atom(x), right = tal_is_atom(y);
    if (!(left || tal_is_vector(x)) || !(right || tal_is_vector(y))) return refuse(op, x, y, type_refused);
    int a = std::abs(x->type), b = std::abs(y->type);
    // Comes before any look at the types, so columns of unequal length report that even if their
    // types could not be paired.
    if (!left && !right && x->len != y->len) return unequal_lengths(op, x, y);
    if (a < type_count && b < type_count) {
        ready_pair pair = find_ready(op, a, b);
        // The atom holds its value as a double, but the loop for this lane would read four bytes
        // of it as a float.
        bool real_atom = pair.lane == TAL_F32 && (left || right); // kept as a float
        if (pair.lane && !real_atom) return run_ready(op, pair, x, y);
        // Lives on the stack of this call, which is long enough since run_ready returns a finished
        // result.
        tal_t near;
        if (right && !left && adapt(op, y, x->type, &near)) return run_ready(op, find_ready(op, a, a), x, &near);
        if (left && !right && adapt(op, x, y->type, &near)) return run_ready(op, find_ready(op, b, b), &near, y);
        if (is_compare(op) && a == b && a == TAL_SYM) return compare_symbols(op, x, y);
        if (is_compare(op) && a == b && a == TAL_GUID) return compare_guids(op, x, y);
    }
    if (is_compare(op) && a == TAL_STR && b == TAL_STR) return compare_strings(op, x, y);
    binary_kernel kernel(op, operand::of(x), operand::of(y));
    if (left && right) {
        // A type of 0 or less is no type but the reason why the pair was refused.
        if (kernel.type() <= 0) return refuse(op, x, y, kernel.type());
        uint64_t item = 0;
        kernel.run(&item, nullptr, nullptr, 1);
        return atom_of_item(kernel.type(), &item);
    }
    int64_t n = left ? y->len : x->len;
    // Must precede the refusal below: an empty column gives an empty result even where the types
    // have no meaning together, while two such atoms are an error.
    if (n == 0) return empty_result(kernel.type());
    if (kernel.type() <= 0) return refuse(op, x, y, kernel.type());
    ref out = tal_vec_of_len(kernel.type(), n);
    if (out.failed()) return out;
    return run_vector(kernel, std::move(out), x, y);
}

// Reads as many bytes as the type has, so callers pass a zeroed 64-bit word that is large enough
// and aligned for each.
ref atom_of_item(int8_t type, const void* item) {
    if (type == TAL_I64) return tal_i64(*static_cast<const int64_t*>(item));
    if (type == TAL_F64) return tal_f64(*static_cast<const double*>(item));
    if (type == TAL_B8) return tal_bool(*static_cast<const uint8_t*>(item));
    return with_type(type,
                     [&]<class T>(type_tag<T>) { return make_atom<T>(*static_cast<const typename T::item*>(item)); });
}

// Names a vector by the type of its items, so that messages read the same for atoms and columns.
const char* item_type_name(const tal_t* x) {
    return tal_type_name(x->type > 0 && x->type <= TAL_STR ? int8_t(-x->type) : x->type);
}

ref unequal_lengths(std::optional<tal_op> op, const tal_t* x, const tal_t* y) {
    const char* name = op ? name_of(*op) : nullptr;
    return tal_error("length", "%s: operand lengths must match, got %lld and %lld", name ? name : "binary op",
                     (long long)x->len, (long long)y->len);
}

// Gives nothing when the ready way or the reuse of memory is not possible. Both operands are then
// still untouched, and the caller can go on with apply_binary.
std::optional<ref> apply_binary_in_place(tal_op op, ref& x, ref& y) {
    int a = std::abs(x->type), b = std::abs(y->type);
    if (a >= type_count || b >= type_count) return std::nullopt;
    // Plain pointers, because one of the refs is moved from at the end; the object itself lives on
    // as the result.
    tal_t *left = x, *right = y;
    tal_t near;
    if (!tal_is_atom(x) && tal_is_atom(y) && adapt(op, y, x->type, &near)) b = a, right = &near;
    else if (tal_is_atom(x) && !tal_is_atom(y) && adapt(op, x, y->type, &near)) a = b, left = &near;
    ready_pair pair = find_ready(op, a, b);
    if (!pair.lane || (pair.lane == TAL_F32 && (tal_is_atom(x) || tal_is_atom(y)))) return std::nullopt;
    if (!tal_is_atom(x) && !tal_is_atom(y) && x->len != y->len) return std::nullopt;
    // The operand has the type of the result, so item i is written exactly where item i was read,
    // and nothing unread is overwritten. Comparing longs fails here, as its result is bool. Atoms
    // fail too, since their type is negative.
    auto takes = [&](const tal_t* v) {
        return v->type == pair.type && v->len > 0 && !tal_is_shared(v) && !tal_is_slice(v);
    };
    ref& room = takes(x) ? x : y;
    // Needed for y, which was chosen without a test when x did not qualify.
    if (!takes(room)) return std::nullopt;
    tal_vec_touch(room);
    return run_ready(op, pair, left, right, std::move(room));
}

ref add_fn(tal_t* x, tal_t* y) { return apply_binary(tal_op::add, x, y); }
ref sub_fn(tal_t* x, tal_t* y) { return apply_binary(tal_op::sub, x, y); }
ref mul_fn(tal_t* x, tal_t* y) { return apply_binary(tal_op::mul, x, y); }
ref div_fn(tal_t* x, tal_t* y) { return apply_binary(tal_op::div, x, y); }
ref idiv_fn(tal_t* x, tal_t* y) { return apply_binary(tal_op::idiv, x, y); }
ref mod_fn(tal_t* x, tal_t* y) { return apply_binary(tal_op::mod, x, y); }
ref pow_fn(tal_t* x, tal_t* y) { return apply_binary(tal_op::xexp, x, y); }
ref xlog_fn(tal_t* base, tal_t* y) { return apply_binary(tal_op::xlog, base, y); }

// A width that has a unit, as 0D00:05, counts in units of what it cuts: nothing where it is no whole number of them.
static std::optional<int64_t> width_in(int64_t unit, int8_t type, int64_t width) {
    // An infinity is a mark and no length, so it must not be multiplied like one.
    const bool infinite = with_type(type, [&]<class T>(type_tag<T>) {
        if constexpr (T::cls == type_class::duration) return std::abs(width) == int64_t(T::infinity());
        return false;
    });
    int64_t ns;
    // With unit = 60000000000, a width of 300000000000 ns gives 5, while 90000000000 leaves a
    // remainder and gives nothing. A product beyond 64 bits gives nothing either.
    if (infinite || __builtin_mul_overflow(width, type_infos[type].unit_ns, &ns) || ns % unit) return std::nullopt;
    return ns / unit;
}

// The same of an atom or of a column of widths; those that need it only.
static ref widths_for(const tal_t* x, tal_t* y) {
    const int8_t cut = int8_t(std::abs(x->type)), type = int8_t(std::abs(y->type));
    const bool has_unit = type < type_count && cut < type_count && type_infos[type].cls == type_class::duration;
    if (has_unit && cut == TAL_MONTH) return tal_error("type", "xbar: months have no fixed length");
    // Plain numbers already count in units of x, and so do widths of x's own type. A type without
    // a unit must leave here too, as width_in divides by it.
    if (!has_unit || type == cut || !type_infos[cut].unit_ns) return share(y);
    const int64_t unit = type_infos[cut].unit_ns;
    const auto refuse = [&] {
        return tal_error("domain", "xbar: the bucket size is no whole number of %ss", type_infos[cut].name);
    };
    if (tal_is_atom(y)) {
        if (tal_atom_is_null(y)) return tal_typed_null(-TAL_I64);
        const std::optional<int64_t> width = width_in(unit, type, y->i64);
        return width ? tal_i64(*width) : refuse();
    }
    ref widths = tal_vec_of_len(TAL_I64, y->len);
    if (widths.failed()) return widths;
    // The nulls are carried over one by one below, and without this flag later loops could take
    // INT64_MIN for a number.
    widths->attrs |= y->attrs & TAL_ATTR_HAS_NULLS;
    return with_items(y, [&]<class T>(type_tag<T>) -> ref {
        if constexpr (T::cls == type_class::duration) {
            for (int64_t i = 0; i < y->len; ++i) {
                const auto width = tal_data<typename T::item>(y)[i];
                // Nulls are set apart before width_in, which would multiply them like any other
                // number. A single width that does not fit refuses the whole column.
                const std::optional<int64_t> own = T::is_null(width) ? INT64_MIN : width_in(unit, type, width);
                if (!own) return refuse();
                tal_data<int64_t>(widths)[i] = *own;
            }
        }
        return std::move(widths);
    });
}

// A null among the values stays one, and a null bucket leaves nothing else; none may be 0.
ref xbar_fn(tal_t* x, tal_t* y) {
    const int type = result_type(tal_op::xbar, std::abs(x->type), std::abs(y->type));
    // A pair without a meaning goes on unchanged, so that the error names the types the caller
    // gave and not the converted width.
    if (type <= 0) return apply_binary(tal_op::xbar, x, y);
    const ref widths = widths_for(x, y);
    if (widths.failed()) return widths.share();
    if (tal_is_atom(y)) {
        // Tests the width as it was given; a null passes, since neither NaN nor the null of whole
        // numbers equals 0.
        const bool zero = y->type == -TAL_F64 || y->type == -TAL_F32 ? y->f64 == 0 : y->i64 == 0;
        if (zero) return tal_error("domain", "xbar: bucket size must be non-zero");
    }
    return apply_binary(tal_op::xbar, x, widths);
}
