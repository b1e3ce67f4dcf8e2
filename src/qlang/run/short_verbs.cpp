// Verbs on vectors of a few items, and on lists of a few such vectors, as points, boards and records are.
#include <algorithm>
#include <cmath>

#include "ops/items/result_type.h"
#include "ops/rows/texts.h"
#include "qlang/run/lambda.h"
#include "qlang/run/register_items.h"
#include "qlang/run/short_lists.h"
#include "qlang/run/short_operands.h"
#include "qlang/run/whole_numbers.h"

using namespace short_items;

namespace {

// Whether the items of a vector can give way to others as wide.
bool takes_over(const tal_t* v, size_t width) { return q_gives_way(v, 0) && type_infos[v->type].width == width; }

// Writes f of each two items, and answers the marks that a vector of them has.
template <class Out, class A, class B, class F>
[[gnu::always_inline]] inline uint8_t write_all(int64_t n, const side<A>& a, const side<B>& b, typename Out::item* out,
                                                F&& f) {
    using item = typename Out::item;
    // Stays false for boolean answers, which have no null to look for, so the loop over bytes
    // carries nothing from one item to the next.
    bool nulls = false;
    // A step of 0 repeats an atom and 1 walks a vector. Both items are read before the answer is
    // stored, so `out` may be the vector that is read, as long as its items are no narrower than
    // the answer's.
    const auto write = [&](int64_t a_step, int64_t b_step) {
        const A* x = a.items;
        const B* y = b.items;
        for (item *at = out, *const end = out + n; at != end; ++at, x += a_step, y += b_step) {
            const item answer = *at = f(*x, *y);
            if constexpr (Out::code != TAL_B8) nulls |= Out::is_null(answer);
        }
    };
    // Only known widths of one byte on both sides and in the answer take the branch with constant
    // steps below.
    constexpr bool bytes = sizeof(A) == 1 && sizeof(B) == 1 && Out::code == TAL_B8;
    // Constant steps let the compiler turn the loop into one over whole registers. Under 16 items,
    // or with an atom on the left, the steps are passed as they are.
    if (bytes && n >= 16 && a.step) b.step ? write(1, 1) : write(1, 0); // many at a time
    else write(a.step, b.step);
    return nulls ? TAL_ATTR_HAS_NULLS : 0;
}

// Where an answer goes: over what was there, or into a new vector. It may be an operand, so that wider items would be written
// over those that come next.
struct target {
    ref& room;
    bool is_operand;

    // An operand is read while it is written. Longs over 4-byte items would fail: answer 0 fills
    // bytes 0 to 7 and so destroys item 1 before it is read. Booleans over longs are fine: answer
    // i goes to byte i, and long i was read from byte 8*i.
    bool serves(int64_t n, size_t width) const {
        return room && q_gives_way(room, n * int64_t(width)) && (!is_operand || type_infos[room->type].width >= width);
    }
};
template <class Out, class A, class B, class F>
bool write_items(int64_t n, const target& to, const side<A>& a, const side<B>& b, F&& f) {
    using item = typename Out::item;
    // The choice of place is handed in, as `serves` also looks at the width of an operand, which
    // the other constructor does not.
    q_items_over made(to.room, Out::code, n, to.serves(n, sizeof(item)));
    if (made.failed()) return false;
    // The items are written before `done` runs, so an operand that is written over keeps its type
    // and length until the last item was read.
    return made.done(write_all<Out>(n, a, b, made.template items<item>(), f));
}

// ---- both sides of one kind, as most are ----

// In the place of marks: floats are nearly the same, which is the same. Nothing is written.
constexpr uint8_t near = 0xff;

// An entry of the table below. Where `write` is null there is no loop for that verb and kind, and
// q_short_verb goes on to on_unlike.
struct alike_loop {
    uint8_t (*write)(int64_t n, const void* x, int64_t x_step, const void* y, int64_t y_step, void* to) = nullptr;
    int8_t type = 0; // of the answer, whose items are no wider
    // Where false, q_short_verb takes this loop only if neither side has nulls.
    bool takes_nulls = true;
};
// Lends write_alike an item type for comparing letters. It needs no code or null test, since the
// answer of a comparison is a row of booleans.
struct letters {
    using item = ordered_letter;
};
// One loop for two sides with the same item type, behind a signature without types so that the
// table can hold it. Comparisons answer booleans, division floats, and other verbs the type they
// were given.
template <tal_op Op, class T>
uint8_t write_alike(int64_t n, const void* x, int64_t x_step, const void* y, int64_t y_step, void* to) {
    using item = typename T::item;
    using out = std::conditional_t<is_compare(Op), type_row<TAL_B8>,
                                   std::conditional_t<Op == tal_op::div, type_row<TAL_F64>, T>>;
    const side<item> a(static_cast<const item*>(x), x_step), b(static_cast<const item*>(y), y_step);
    // All pairs are looked at before the first write: `to` may be an operand, and after `near` the
    // general way still has to read it whole.
    if constexpr (is_compare(Op) && std::is_floating_point_v<item>) {
        for (int64_t i = 0; i < n; ++i)
            if (a[i] != b[i] && !far_apart(a[i], b[i])) return near;
    }
    return write_all<out>(n, a, b, static_cast<typename out::item*>(to),
                          [](item p, item q) { return answer_for<Op>(p, q); });
}
// Picks the loop for one verb and one kind; an empty entry sends the pair to on_unlike.
template <tal_op Op>
constexpr alike_loop loop_for(uintptr_t kind) {
    // Kinds give the type of an atom, which is the negative of the type of a vector, so the sign
    // is turned.
    const int8_t type = int8_t(-val::type_of(kind));
    if (kind == val::none || kind == val::sym) return {};
    if constexpr (is_compare(Op)) {
        if (kind == val::f64) return {write_alike<Op, type_row<TAL_F64>>, TAL_B8, false};
        if (kind == val::c8) return {write_alike<Op, letters>, TAL_B8};
        // Other kinds are compared as the whole numbers they are stored as, so one loop for each
        // width serves them all, nulls included.
        switch (type_infos[size_t(type)].width) {
        case 1: return {write_alike<Op, type_row<TAL_U8>>, TAL_B8};
        case 2: return {write_alike<Op, type_row<TAL_I16>>, TAL_B8};
        case 4: return {write_alike<Op, type_row<TAL_I32>>, TAL_B8};
        default: return {write_alike<Op, type_row<TAL_I64>>, TAL_B8};
        }
    }
    // Division of longs answers floats, which have the same 8 bytes, so even this answer can go
    // over an operand.
    if (kind == val::i64)
        return {write_alike<Op, type_row<TAL_I64>>, int8_t(Op == tal_op::div ? int(TAL_F64) : type), false};
    // Leans on the order of tal_op, where add, sub, mul and div come first. Past the comparisons
    // that leaves min2 and max2 for the branch on booleans; on floats those two get no loop here.
    if constexpr (Op <= tal_op::div) {
        if (kind == val::f64) return {write_alike<Op, type_row<TAL_F64>>, type, false};
    } else if (kind == val::b8) {
        return {write_alike<Op, type_row<TAL_B8>>, type};
    }
    return {};
}
// Worked out when compiling, by verb and then by kind. Verbs that are not in the list given to
// `set`, such as idiv and mod, keep empty entries. The index must not go past `fill`, nor the kind
// reach val::boxed.
constexpr auto alike_loops = [] {
    std::array<std::array<alike_loop, val::boxed>, size_t(tal_op::fill) + 1> all{};
    const auto set = [&all]<tal_op... Op>(std::integer_sequence<tal_op, Op...>) {
        for (uintptr_t kind = 0; kind < val::boxed; ++kind) ((all[size_t(Op)][kind] = loop_for<Op>(kind)), ...);
    };
    using enum tal_op;
    set(std::integer_sequence<tal_op, tal_op::add, sub, mul, div, eq, ne, lt, le, gt, ge, min2, max2>{});
    return all;
}();

// ---- others ----

// f of the verb that it is, where that is one of these; else false.
template <tal_op... Op, class F>
bool with_verb(tal_op op, F&& f) {
    // The search stops at the verb that matches, whatever f says; `done` keeps what f said. So
    // false means either that the verb is none of these or that f could not do it.
    bool done = false;
    (void)((op == Op && (done = f(std::integral_constant<tal_op, Op>()), true)) || ...);
    return done;
}

// Arithmetic with both items turned into the answer's type first, so that a boolean beside a long
// counts as 0 or 1.
template <class Out, class A, class B>
bool compute(tal_op op, side<A> a, side<B> b, int64_t n, const target& room) {
    using item = typename Out::item;
    const auto by = [&]<tal_op Op>(std::integral_constant<tal_op, Op>) {
        return write_items<Out>(n, room, a, b, [](A p, B q) { return answer_for<Op>(item(p), item(q)); });
    };
    using enum tal_op;
    // Floats end here: a comparison or another verb finds no match and answers false.
    if constexpr (std::is_same_v<item, double>) return with_verb<add, sub, mul, div>(op, by);
    if (op <= mul) return with_verb<add, sub, mul>(op, by);
    if constexpr (std::is_same_v<item, int64_t> && std::is_same_v<A, B>) { // by one number above 0
        // One divisor above 0 rules out division by zero, and the overflow of the least long by
        // -1.
        if (b.step || b[0] <= 0) return false;
        // C++ cuts towards zero, while this has to round down. For -7 and 3, p / q is -2 and p % q
        // is -1, so the answer is -3.
        const auto floor = [](item p, item q) { return p / q - (p % q < 0); };
        if (op == idiv) return write_items<Out>(n, room, a, b, floor);
        // The rest takes the sign of the divisor: -7 - (-3 * 3) is 2.
        if (op == mod) return write_items<Out>(n, room, a, b, [floor](item p, item q) { return p - floor(p, q) * q; });
    }
    return false;
}

// Both items go to their common type first, so a boolean beside a long is compared as a long: 1b
// is above -1.
template <class A, class B>
bool compare(tal_op op, side<A> a, side<B> b, int64_t n, const target& room) {
    using item = std::common_type_t<A, B>;
    using enum tal_op;
    return with_verb<eq, ne, lt, le, gt, ge>(op, [&]<tal_op Op>(std::integral_constant<tal_op, Op>) {
        return write_items<type_row<TAL_B8>>(n, room, a, b, [](A p, B q) { return answer_for<Op>(item(p), item(q)); });
    });
}

// The items as longs, which narrower ones become in `room`. None where one is a null or not far enough from its type's ends.
side<int64_t> widen(const operand& x, uint64_t limit, int64_t* room) {
    // Collects item + limit of all items, without a sign. An item from -limit up to limit gives
    // less than 2 * limit; one below wraps round to a huge number. With a limit of 1 << 30, the
    // item -5 gives (1 << 30) - 5 and passes, while the least 32-bit number wraps and fails.
    uint64_t bits = 0;
    const auto look = [&](int64_t item) { return bits |= uint64_t(item) + limit, item; };
    const auto copy = [&]<class Item>(const Item* from) {
        for (int64_t i = 0; i < x.count; ++i) room[i] = look(from[i]);
        return room;
    };
    // Longs are looked at where they lie and not copied; narrower items go through `room`, which
    // must have a place for each.
    const auto all = [&]() -> const int64_t* {
        const auto* const items = static_cast<const int64_t*>(x.items);
        switch (x.count ? type_infos[-val::type_of(x.kind)].width : 0) {
        // A count of 0 is an atom, whose payload is read as a long whatever its kind.
        case 0: return look(*items), items;
        case 1: return copy(static_cast<const uint8_t*>(x.items));
        case 2: return copy(static_cast<const int16_t*>(x.items));
        case 4: return copy(static_cast<const int32_t*>(x.items));
        default: return std::for_each_n(items, x.count, look), items;
        }
    };
    const int64_t* const items = all();
    // A side without items tells the caller to give up. Joining bits by "or" can only make the sum
    // larger, so this test may refuse a fitting vector but lets no item through that is out of
    // range.
    return side(bits < 2 * limit ? items : nullptr, x.count != 0);
}

// `d mod 7` of numbers with 32 bits: they and what is left of them are floats, and nothing is divided.
bool rests(const operand& x, const operand& y, int64_t n, const target& room) {
    // Keeps the divisor small enough for the half added below to outweigh the rounding of the
    // floats.
    constexpr int64_t most = int64_t(1) << 20;
    const uintptr_t kind = whole_numbers::made<tal_op::mod>[x.kind][y.kind];
    const auto is_narrow = [](uintptr_t kind) { return type_infos[-val::type_of(kind)].width == sizeof(int32_t); };
    // A vector on the left and an atom on the right, with 4 bytes in both the items and the
    // answer, so the answer can be written over the left side.
    if (!x.count || y.count || !kind || !is_narrow(x.kind) || !is_narrow(kind)) return false;
    const int64_t by = *static_cast<const int64_t*>(y.items); // of an atom
    if (by <= 0 || by > most) return false;
    const auto* const from = static_cast<const int32_t*>(x.items);
    uint32_t far = 0;
    // The top bit gets set for any item outside -(1 << 30) up to (1 << 30): the least 32-bit
    // number gives 0xC0000000, and 1 << 30 gives 0x80000000. One test after the loop then serves
    // all items.
    for (int64_t i = 0; i < n; ++i) far |= uint32_t(from[i]) + (1U << 30);
    if (far >> 31) return false;
    const int8_t type = int8_t(-val::type_of(kind));
    q_items_over made(room.room, type, n, room.serves(n, sizeof(int32_t)));
    if (made.failed()) return false;
    auto* const to = made.items<int32_t>();
    const double part = 1 / double(by);
    // The half keeps the quotient away from whole numbers, where a rounded 1/7 could tip it to the
    // wrong side. 14 by 7: 14.5 / 7 is 2.07, floor 2, rest 0. -1 by 7: -0.5 / 7 is -0.07, floor
    // -1, rest 6.
    for (int64_t i = 0; i < n; ++i) to[i] = from[i] - int32_t(std::floor((from[i] + 0.5) * part)) * int32_t(by);
    return made.done();
}

// Whole numbers and moments of two kinds, as `d+til 7`, `d mod 7` and `1<h`.
template <tal_op Op>
bool count_both(const operand& x, const operand& y, int64_t n, const target& room) {
    using namespace whole_numbers;
    // The kind of the answer, or 0 where the verb has none for these two kinds; then neither side
    // is widened.
    const uint64_t kind = made<Op>[x.kind][y.kind];
    // Items must stay under this for the work on longs to hold. For comparisons it is half of the
    // smaller end, plus 1; for other verbs it comes from a table whose entries also carry bits of
    // a kind, which are masked out.
    const uint64_t limit = is_compare(Op) ? uint64_t(std::min(ends[x.kind], ends[y.kind])) / 2 + 1
                                          : small<Op>[x.kind * val::boxed + y.kind] & ~kind_bits;
    int64_t wide[2][few_items];
    // The right side is looked at only if the left one passed; otherwise the empty left side is
    // handed on, so one test of `b` covers both.
    const side<int64_t> a = kind ? widen(x, limit, wide[0]) : side<int64_t>(nullptr),
                        b = a.items ? widen(y, limit, wide[1]) : a;
    if (!b.items) return false;
    // The rest is taken with 32 bits below, so the limit has to keep both numbers within them. The
    // divisor must be one number above 0.
    if (Op == tal_op::mod && (y.count || b[0] <= 0 || limit > INT32_MAX)) return false;
    const auto make = [](int64_t p, int64_t q) -> int64_t {
        if constexpr (Op != tal_op::mod) return answer_for<Op>(p, q);
        // C++ gives the rest the sign of the left number: -1 by 7 leaves -1, and adding 7 makes it
        // 6.
        const int32_t rest = int32_t(p) % int32_t(q);
        return rest < 0 ? rest + q : rest;
    };
    return with_type(-val::type_of(kind), [&]<class T>(type_tag<T>) {
        using item = typename T::item;
        if constexpr (!std::is_integral_v<item>) return false;
        else return write_items<T>(n, room, a, b, [&](int64_t p, int64_t q) { return item(make(p, q)); });
    });
}
bool count_both(tal_op op, const operand& x, const operand& y, int64_t n, const target& room) {
    using enum tal_op;
    // Turns the verb into a constant for the template above; div, idiv, min2 and max2 are not
    // among these and answer false.
    return with_verb<add, sub, mul, mod, eq, ne, lt, le, gt, ge>(
        op, [&]<tal_op Op>(std::integral_constant<tal_op, Op>) { return count_both<Op>(x, y, n, room); });
}

// The same for an atom beside vectors that are all alike and lie in a list for this verb alone. The first one's answer is
// made beside it: where that is no wider, the others can't fail, and each is written over.
bool on_own_parts(tal_op op, const val_out& x, const val_out& y, ref& list) {
    const bool first = x.word >= val::boxed;
    const val_out& atom = first ? y : x;
    // The caller has made sure that the list has items and that nobody else holds it, so its first
    // item can be read and its places changed.
    tal_t** const all = tal_items(list);
    const int type = all[0] ? all[0]->type : 0;
    // Comparisons of floats are left out since one pair that is nearly the same makes a loop give
    // up, which could happen halfway through the list.
    if (atom.word >= val::boxed || type <= 0 || type > TAL_TIME || (is_compare(op) && type == TAL_F64)) return false;
    const auto is_alike = [type, width = type_infos[type].width](const tal_t* v) {
        // A length of 0 wraps round and fails the test, as does one above 64. takes_over also
        // wants a single holder, so a vector that stands at two places of the list is not changed
        // twice.
        return v && v->type == type && !v->attrs && uint64_t(v->len - 1) < uint64_t(few_items) && takes_over(v, width);
    };
    if (!std::all_of(all, all + list->len, is_alike)) return false;
    const auto answer = [&](tal_t* v, ref& to) {
        const val_out part{uintptr_t(v), 0};
        return first ? q_short_verb(op, part, atom, to) : q_short_verb(op, atom, part, to);
    };
    // Empty, so that the first answer gets a vector of its own and the list is still untouched if
    // there is none.
    ref made;
    if (!answer(all[0], made) || type_infos[made->type].width > type_infos[type].width) return false;
    owner(all[0]) = std::move(made);
    for (int64_t i = 1; i < list->len; ++i) answer(all[i], owner(all[i]));
    list->word[1] = 0; // what it knew of the kinds of its items
    return true;
}

// Each vector of a list beside an atom, a number of a vector, or the vector at its place in another list.
bool on_parts(tal_op op, const val_out& x, const val_out& y, ref& room) {
    const auto list_of = [](const val_out& a) {
        auto* const v = reinterpret_cast<tal_t*>(a.word);
        return a.word >= val::boxed && v->type == TAL_LIST && !v->attrs ? v : nullptr;
    };
    tal_t *const left = list_of(x), *const right = list_of(y);
    const int64_t n = left ? left->len : right ? right->len : 0;
    // Two lists must be equally long. No list at all gives 0 and ends here too.
    if (!n || n >= std::min(few_items, long_texts) || (left && right && right->len != n)) return false;
    const auto stands_beside = [n](const val_out& a) { // an atom, or a number for each
        const tal_t* const v = q_plain_vector(a);
        return a.word < val::boxed || (v && v->len == n);
    };
    if ((!left && !stands_beside(x)) || (!right && !stands_beside(y))) return false;
    tal_t* const own = room && held_alone(room, TAL_LIST) ? room.get() : nullptr;
    // Only a list that is itself an operand is changed in place. A false answer leaves it as it
    // was, so the loop below can still read it.
    if (own && (own == left || own == right) && on_own_parts(op, x, y, room)) return true;
    ref all = tal_list_new(n);
    for (int64_t i = 0; i < n && !all.failed(); ++i) {
        const auto item = [i](const val_out& side) { return on_registers::item_of(side, {val::i64, i}); };
        // An atom is used again for each place; otherwise the item at place i is taken, a number
        // from a vector or a vector from a list.
        const val_out a = x.word < val::boxed ? x : item(x), b = y.word < val::boxed ? y : item(y);
        ref part;
        if (!a.word || !b.word || !q_short_verb(op, a, b, part)) return false;
        // The length grows with each part put in, so a list given up halfway counts just the parts
        // that are there.
        tal_items(all)[all->len++] = part.detach();
    }
    if (all.failed()) return false;
    // Replaced last, as `room` may hold an operand that the loop reads.
    room = std::move(all);
    return true;
}

template <bool Any>
bool some(const val_out& x, val& out) {
    // `()` is a list and no plain vector, so it has to be caught first: `any` of nothing is false,
    // `all` of nothing is true.
    if (q_is_nothing(x)) return out = val::of(!Any), true;
    const tal_t* const v = q_plain_vector(x);
    if (!v || v->type != TAL_B8 || v->len > few_items) return false;
    const uint8_t *const all = reinterpret_cast<const uint8_t*>(v + 1), *const end = all + v->len;
    // Looks for the byte that settles the answer: a 1 for `any`, a 0 for `all`. For 101b, `all`
    // finds the 0, and true == false gives false. An empty vector finds nothing and answers as
    // `()` does.
    return out = val::of((std::find(all, end, uint8_t(Any)) != end) == Any), true;
}

} // namespace

// A dictionary beside an atom, or beside another that has the same keys.
static bool on_values(tal_op op, const val_out& x, const val_out& y, ref& room) {
    const auto keys_of = [](const val_out& a) {
        const bool plain = a.word >= val::boxed && !reinterpret_cast<const tal_t*>(a.word)->attrs;
        return plain ? q_keys_of(a) : nullptr;
    };
    // A dictionary is a pair of keys and values, and the verb works on the values alone.
    const auto operand_of = [](tal_t* keys, const val_out& a) {
        return keys ? val_out{uintptr_t(tal_items(reinterpret_cast<tal_t*>(a.word))[1]), 0} : a;
    };
    tal_t *const left = keys_of(x), *const right = keys_of(y), *const keys = left ? left : right;
    if (!keys || keys->attrs & TAL_ATTR_SORTED) return false;
    // The same keys means the very same vector; equal ones that lie elsewhere go the general way.
    // A single dictionary takes only an atom beside it.
    if (left && right ? left != right : (left ? y : x).word >= val::boxed) return false;
    ref values;
    // Goes back through the entrance for all verbs, so the values may be a short vector or a list
    // of them.
    if (!q_short_verb(op, operand_of(left, x), operand_of(right, y), values)) return false;
    ref made = tal_dict_new(share(keys), std::move(values));
    return !made.failed() && (room = std::move(made), true);
}

// `s=`a` and `s<>t` of symbols.
static bool compare_names(tal_op op, const val_out& x, const val_out& y, ref& made) {
    const tal_t *const v = q_plain_names(x), *const w = q_plain_names(y), *const some = v ? v : w;
    // Two vectors must be equally long; beside one vector the other side must be a symbol that has
    // an id.
    const bool likes = op == tal_op::eq || op == tal_op::ne,
               alike = v && w ? v->len == w->len : q_name_of(v ? y : x) >= 0;
    if (!some || !likes || !alike || uint64_t(some->len) - 1 >= uint64_t(few_items)) return false;
    // Vectors of symbols don't give way to other items here, so the ids being compared are not
    // written over even if `made` holds them.
    q_items_over all(made, TAL_B8, some->len, x);
    if (all.failed()) return false;
    const int64_t name = v && w ? 0 : q_name_of(v ? y : x);
    auto* const to = all.items<uint8_t>();
    // Ids are compared, not letters. The outer comparison turns the result round for `ne`.
    for (int64_t i = 0; i < some->len; ++i)
        to[i] = ((v ? tal_sym_at(v, i) : name) == (w ? tal_sym_at(w, i) : name)) == (op == tal_op::eq);
    return all.done();
}

// A long that is a float, too, as in `price>100`.
static bool is_small_atom(const operand& x) {
    // Below 1 << 53 each long has an exact float, so comparing as floats gives the same answer.
    return x.kind == val::i64 && !x.count && std::abs(*static_cast<const int64_t*>(x.items)) < int64_t(1) << 53;
}
static val_out as_real(const operand& x) { return val::of(double(*static_cast<const int64_t*>(x.items))); }

// Two sides of no items, or one beside an atom: `()` again, or none of what the verb answers.
static bool on_none(tal_op op, const val_out& x, const val_out& y, ref& room) {
    // An atom gives its own kind and an empty vector that of its items; everything else, `()`
    // included, gives none.
    const auto kind_of = [](const val_out& a) -> uintptr_t {
        if (a.word < val::boxed) return a.word;
        const tal_t* const v = q_plain_vector(a);
        return v && !v->len ? kinds_of_items[uint8_t(v->type)] : uint8_t(val::none);
    };
    const uintptr_t a = kind_of(x), b = kind_of(y);
    // `()` wins beside an atom, an empty vector or another `()`, whatever the verb.
    if (q_is_nothing(x) ? b || q_is_nothing(y) : a && q_is_nothing(y)) return room = share(&q_empty_list), true;
    const alike_loop& loop = alike_loops[size_t(op)][a];
    // Two atoms would have an atom for an answer, which is not made here.
    if (a != b || !loop.write || (x.word < val::boxed && y.word < val::boxed)) return false;
    q_items_over none(room, loop.type, 0);
    return !none.failed() && none.done();
}

// Kept out of line so that q_short_verb stays small for the common case. The order of the cases
// matters: each relies on what those before it have ruled out.
[[gnu::noinline]] static bool on_unlike(tal_op op, const val_out& x, const val_out& y, ref& made) {
    const operand a(x), b(y);
    // A side that is no short operand may still be symbols, a list, a dictionary or empty. Each of
    // these answers false for what is not its own, and the next one is tried.
    if (!a.kind || !b.kind)
        return compare_names(op, x, y, made) || on_parts(op, x, y, made) || on_values(op, x, y, made) ||
               on_none(op, x, y, made);
    const target room{made, made && (uintptr_t(made.get()) == x.word || uintptr_t(made.get()) == y.word)};
    const int64_t n = count_of(a, b);
    if (!n) return false;
    const bool longs = a.kind == val::i64 && b.kind == val::i64;
    using real = type_row<TAL_F64>;
    if (a.nulls || b.nulls) return false;
    // For 101b+5 the flags count as 1 0 1, and the answer is the longs 6 5 6.
    if (a.kind == val::b8 && b.kind == val::i64) { // booleans are counted
        const side<uint8_t> flags(a);
        const side<int64_t> numbers(b);
        return is_compare(op) ? compare(op, flags, numbers, n, room)
                              : compute<type_row<TAL_I64>>(op, flags, numbers, n, room);
    }
    if (a.kind == val::i64 && b.kind == val::b8) {
        const side<int64_t> numbers(a);
        const side<uint8_t> flags(b);
        return is_compare(op) ? compare(op, numbers, flags, n, room)
                              : compute<type_row<TAL_I64>>(op, numbers, flags, n, room);
    }
    // Two sides of longs get here for verbs without a loop in the table, such as idiv and mod.
    if (longs) return compute<type_row<TAL_I64>>(op, side<int64_t>(a), side<int64_t>(b), n, room);
    // The atom takes on the kind of the other side with its payload unchanged, so the second call
    // finds both alike.
    if (is_compare(op) && is_one_of(a, b)) return q_short_verb(op, {b.kind, x.payload}, y, made);
    if (is_compare(op) && is_one_of(b, a)) return q_short_verb(op, x, {a.kind, y.payload}, made);
    if (is_compare(op) && a.kind == val::f64 && is_small_atom(b)) return q_short_verb(op, x, as_real(b), made);
    if (is_compare(op) && b.kind == val::f64 && is_small_atom(a)) return q_short_verb(op, as_real(a), y, made);
    // Comparisons that the float cases above did not take find no match in `compute` and go the
    // general way.
    if (a.kind == val::f64 && b.kind == val::i64) return compute<real>(op, side<double>(a), side<int64_t>(b), n, room);
    if (a.kind == val::i64 && b.kind == val::f64) return compute<real>(op, side<int64_t>(a), side<double>(b), n, room);
    // The quick way for the rest comes first; what it refuses, such as a divisor above 1 << 20,
    // count_both can still try.
    return (op == tal_op::mod && rests(a, b, n, room)) || count_both(op, a, b, n, room);
}

bool q_short_verb(tal_op op, const val_out& x, const val_out& y, ref& made) {
    const operand a(x), b(y);
    const alike_loop& loop = alike_loops[size_t(op)][a.kind];
    const int64_t n = count_of(a, b);
    // count_of gives 0 where the two sides do not go together, and then no loop may run.
    const bool alike = a.kind == b.kind && loop.write && n && (loop.takes_nulls || !(a.nulls | b.nulls));
    if (__builtin_expect(!alike, 0)) return on_unlike(op, x, y, made);
    const auto write = [&](void* to) { return loop.write(n, a.items, a.count != 0, b.items, b.count != 0, to); };
    // Type, length and lack of marks are already those of the answer, so only items need storing.
    // An operand may be written over here, as it then has the answer's width.
    if (tal_t* const v = made; v && v->len == n && v->rc == 1 && is_plain_of(v, loop.type)) { // as in most loops
        const uint8_t marks = write(v + 1);
        // After `near` nothing was written, so the general way finds its operands whole. Other
        // marks say that nulls came in, which the header must tell.
        if (__builtin_expect(marks, 0)) return marks != near && (q_set_kind(v, loop.type, marks), true);
        return true;
    }
    // May also choose an operand: the answer's items are no wider, so each place was read before
    // it is written.
    q_items_over all(made, loop.type, n);
    if (all.failed()) return false;
    const uint8_t marks = write(all.items<void>());
    // Without `done`, `made` keeps the type and length it had, as the general way needs after
    // `near`.
    return marks != near && all.done(marks);
}

// Here and in the next one `out` is set only where the answer is true; otherwise it stays as it
// was.
bool q_short_any(val_out x, val& out) { return some<true>(x, out); }
bool q_short_all(val_out x, val& out) { return some<false>(x, out); }
