// Both operands meet in a lane, a type that can hold the items of both, and times also in a unit. What is not in it
// already is converted on the way, a thousand items at a time; what is takes the loop at once. All of this is settled
// when the kernel is made, by the types and by the values of atoms: an int column meets the long 5 as an int.
#include "ops/items/kernels.h"

#include <cstring>

namespace {

using namespace result_type_detail;

constexpr int64_t block_items = 1024; // of both sides and the result, they fit the first cache

int64_t atom_int(const operand& x) {
    return with_lane(x.lane, [&]<class T>(type_tag<T>) {
        return lane_item<type_row<TAL_I64>, T>(*static_cast<const typename T::item*>(x.atom));
    });
}

// The narrowest lane that holds every item of a whole-numbered operand: an int column meets the long 5
// as an int.
int8_t whole_lane(const operand& x) {
    if (x.lane == TAL_CHARV) return TAL_I16; // a blank is a null, which a byte has not
    if (!x.atom) return x.lane;
    int64_t v = atom_int(x);
    if (type_row<TAL_I64>::is_null(v)) return TAL_I16;
    if (v >= 0 && v <= UINT8_MAX) return TAL_U8;
    if (v > INT16_MIN && v <= INT16_MAX) return TAL_I16;
    return v > INT32_MIN && v <= INT32_MAX ? TAL_I32 : TAL_I64;
}
int8_t common_whole_lane(const operand& a, const operand& b, int8_t least) {
    int8_t widest = whole_lane(a) > whole_lane(b) ? whole_lane(a) : whole_lane(b); // codes grow with the width
    return widest > least ? widest : least;
}

bool is_real(int8_t lane) { return lane == TAL_F32 || lane == TAL_F64; }

// What the two sides are computed as, and the unit that times are brought to first; 0 leaves them.
struct meeting {
    int8_t lane;
    int64_t unit = 0;
};

// A moment meets a time of day by its own time of day.
bool has_clock(kind x) { return x.is(TAL_TIMESTAMP) || x.is(TAL_DATETIME); }
bool by_clock(const operand& a, const operand& b) {
    kind x{tal_type_t(a.type)}, y{tal_type_t(b.type)};
    return (has_clock(x) && y.duration()) || (x.duration() && has_clock(y));
}

meeting meet_compare(const operand& a, const operand& b) {
    if (a.lane == TAL_CHARV && b.lane == TAL_CHARV) return {TAL_CHARV};
    kind x{tal_type_t(a.type)}, y{tal_type_t(b.type)};
    if (x.temporal() && y.temporal() && x.code != y.code) {
        if (x.duration() && y.duration()) return {TAL_I64, unit_of(finer(x, y))};
        if (by_clock(a, b)) {
            int8_t time = x.duration() ? a.type : b.type;
            return {lane_of(time), unit_of(time)};
        }
        if (x.is(TAL_DATETIME) || y.is(TAL_DATETIME)) return {TAL_F64, ns_per_day};
        return {TAL_I64, 1};
    }
    if (a.type == TAL_F32 && b.type == TAL_F32) return {TAL_F32};
    if (is_real(a.lane) || is_real(b.lane)) return {TAL_F64};
    return {common_whole_lane(a, b, TAL_U8)};
}

meeting meet(tal_op op, const operand& a, const operand& b, tal_type_t result) {
    int8_t out = lane_of(result);
    bool real = is_real(a.lane) || is_real(b.lane);
    switch (op) {
    case tal_op::add:
    case tal_op::sub:
        if (out == TAL_F32 && a.type != b.type) return {TAL_F64};
        return {out, unit_of(result)};
    case tal_op::mul:
        if (a.type == TAL_F32 && b.type == TAL_F32) return {TAL_F32};
        return {real ? int8_t(TAL_F64) : out};
    case tal_op::div:
    case tal_op::xexp:
    case tal_op::xlog: return {TAL_F64};
    case tal_op::idiv:
        if (real) return {TAL_F64};
        return {common_whole_lane(a, b, TAL_I32)};
    case tal_op::mod:
        if (is_real(out)) return {TAL_F64};
        return {real ? int8_t(TAL_I64) : common_whole_lane(a, b, TAL_I32)};
    case tal_op::xbar:
        if (out == TAL_F64) return {TAL_F64};
        return {real ? int8_t(TAL_I64) : common_whole_lane(a, b, out == TAL_I64 ? out : int8_t(TAL_I32))};
    case tal_op::min2:
    case tal_op::max2:
    case tal_op::fill: return {out, unit_of(result)};
    default: return meet_compare(a, b);
    }
}

uint8_t lane_width(int8_t lane) { return tal_type_sizes[lane]; }

} // namespace

operand operand::of(const tal_t* v) {
    if (!tal_is_atom(v)) return {.type = v->type, .nulls = tal_may_have_nulls(v) || v->type == TAL_CHARV}; // blanks
    int8_t type = -v->type;
    // An atom's item begins its payload, but a real is kept there as a float.
    operand x{.type = type, .lane = type == TAL_F32 ? int8_t(TAL_F64) : lane_of(type), .atom = &v->i64};
    x.nulls = tal_atom_is_null(v);
    return x;
}

binary_kernel::side binary_kernel::prepare(const operand& from, int64_t unit, bool orders, bool clock) const {
    side s{
        .width = int8_t(lane_width(from.lane)), .atom = from.atom != nullptr, .convert = lane_convert(lane, from.lane)};
    int64_t own = unit_of(from.type);
    if (from.type == TAL_MONTH && unit != 0) {
        s.convert = months_to_days(lane);
        own = ns_per_day;
    }
    if (clock && has_clock({tal_type_t(from.type)})) {
        s.convert = clock_time(from.lane, unit);
        own = unit;
    }
    if (unit != 0 && own != 0 && own != unit) {
        s.scale = orders ? finer_unit(lane) : add_loop(tal_op::mul, lane, atom_right, true);
        with_lane(lane, [&]<class T>(type_tag<T>) {
            auto factor = typename T::item(T::is_float ? double(own) / double(unit) : own / unit);
            memcpy(&s.factor, &factor, sizeof factor);
        });
    }
    if (orders && unit != 0 && own != 0 && (s.convert || s.scale)) s.correct = keep_infinities(lane, from.lane);
    if (s.atom) {
        const void* item = load(s, from.atom, &s.value, 1);
        if (item != &s.value) memcpy(&s.value, item, lane_width(lane));
    }
    return s;
}

const void* binary_kernel::load(const side& s, const void* items, void* block, int64_t n) const {
    const void* source = items;
    if (s.convert) {
        s.convert(block, items, n);
        items = block;
    }
    if (s.scale) {
        s.scale(block, items, &s.factor, n);
        items = block;
    }
    if (s.correct) s.correct(block, source, n);
    return items;
}

span_fn find_loop(tal_op op, int8_t lane, sides s, bool nulls) {
    if (is_compare(op))
        return compare_loop(op == tal_op::gt ? tal_op::lt : op == tal_op::le ? tal_op::ge : op, lane, s, nulls);
    if (is_choice(op)) return choice_loop(op, lane, s);
    if (op >= tal_op::xexp) return power_loop(op, s);
    if (op >= tal_op::idiv) return divide_loop(op, lane, s, nulls);
    return add_loop(op, lane, s, nulls);
}

// Where one side are longs and the other floats, the loop reads both as they are.
sides binary_kernel::beside_longs(sides s) {
    auto are_longs = [](const side& x) {
        return !x.atom && x.convert == lane_convert(TAL_F64, TAL_I64) && !x.scale && !x.correct;
    };
    auto are_floats = [](const side& x) { return x.atom || (!x.convert && !x.scale); };
    if (are_longs(left) && are_floats(right)) {
        left.convert = nullptr;
        return right.atom ? longs_atom : longs_left;
    }
    if (are_longs(right) && are_floats(left)) {
        right.convert = nullptr;
        return left.atom ? atom_longs : longs_right;
    }
    return s;
}

binary_kernel::binary_kernel(tal_op op, operand a, operand b) : result(result_type(op, a.type, b.type)) {
    if (result <= 0) return;
    // Remainders, quotients and what is taken away read a char as its code, a blank included.
    bool codes = op == tal_op::mod || op == tal_op::idiv;
    if (a.lane == TAL_CHARV && codes) a.lane = TAL_U8;
    if (b.lane == TAL_CHARV && (codes || op == tal_op::sub)) b.lane = TAL_U8;

    meeting at = meet(op, a, b, result);
    lane = at.lane;
    bool orders = is_compare(op) || is_choice(op), clock = orders && by_clock(a, b);
    left = prepare(a, at.unit, orders, clock);
    right = prepare(b, at.unit, orders, clock);
    swapped = exchanges(op);
    if (swapped) std::swap(left, right);
    sides s = left.atom == right.atom ? two_vectors : right.atom ? atom_right : atom_left;
    // A float that no integer can hold becomes a null on its way.
    bool nulls = a.nulls || b.nulls || (!is_real(lane) && (is_real(a.lane) || is_real(b.lane)));
    // Nothing but a null is equal to a null, or below any other value.
    const operand &x = swapped ? b : a, &y = swapped ? a : b;
    const bool same = op == tal_op::eq || op == tal_op::ne;
    if (is_compare(op) && ((x.atom && !x.nulls) || (same && y.atom && !y.nulls))) nulls = false;
    if (lane == TAL_F64 && (op <= tal_op::div || is_compare(op))) s = beside_longs(s);
    loop = find_loop(op, lane, s, nulls);
    out_lane = lane_of(result);
    out_width = int8_t(lane_width(out_lane));
    if (!is_compare(op)) finish = lane_convert(out_lane, lane);
}

binary_kernel::bare_loop binary_kernel::bare() const {
    auto moves = [](const side& s) { return !s.atom && (s.convert || s.scale); };
    if (moves(left) || moves(right) || finish) return {};
    bare_loop all{.run = loop};
    const side* from[] = {&left, &right};
    for (int k = 0; k < 2; ++k) {
        if (from[k]->atom) all.sides[k].atom = from[k]->value;
        else all.sides[k].operand = swapped ? 1 - k : k;
    }
    return all;
}

bool binary_kernel::run(void* out, const void* a, const void* b, int64_t n) const {
    if (swapped) std::swap(a, b);
    if (left.atom) a = &left.value;
    if (right.atom) b = &right.value;
    bool moves_left = !left.atom && (left.convert || left.scale),
         moves_right = !right.atom && (right.convert || right.scale);
    if (!moves_left && !moves_right && !finish) return loop(out, a, b, n);

    alignas(64) uint64_t left_block[block_items], right_block[block_items], out_block[block_items];
    bool nulls = false;
    for (int64_t i = 0; i < n; i += block_items) {
        int64_t count = n - i < block_items ? n - i : block_items;
        auto at = [&](const void* items, const side& s) {
            return s.atom ? items : static_cast<const char*>(items) + i * s.width;
        };
        const void* x = moves_left ? load(left, at(a, left), left_block, count) : at(a, left);
        const void* y = moves_right ? load(right, at(b, right), right_block, count) : at(b, right);
        char* r = static_cast<char*>(out) + i * out_width;
        if (finish) {
            loop(out_block, x, y, count);
            finish(r, out_block, count);
            nulls = nulls || lane_has_null(out_lane, r, count);
        } else {
            nulls |= loop(r, x, y, count);
        }
    }
    return nulls;
}
