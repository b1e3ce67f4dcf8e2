/*
 * Does the common work on short plain vectors: filling, shifting, grading, summing, joining,
 * taking and dropping. Each function tests types and lengths first and answers false for what
 * doesn't fit, so the caller has to look at the answer before the result. Results are new values
 * in `out`, or are written through `q_items_over` into `room`, which a loop can hand in again and
 * which in places may be the operand itself. Joins try vectors of one type before names; taking
 * and dropping come down to copying one run of items, and turn to lists and dictionaries last.
 */
#include "qlang/run/short_lists.h"

#include <algorithm>
#include <cstring>

#include "mem/copy.h"
#include "ops/items/few_bytes.h"
#include "ops/rows/texts.h"
#include "ops/totals/block_totals.h"
#include "ops/totals/totals.h"
#include "qlang/behaviour/entry.h"
#include "qlang/run/whole_numbers.h"

namespace {

// Takes atoms only, as the word is an index into `ends`. A float is null if it differs from
// itself; for other kinds the null lies one below the negated end, which for longs is INT64_MIN.
bool is_null(const val_out& atom) {
    const double real = std::bit_cast<double>(atom.payload);
    return atom.word == val::f64 ? real != real : atom.payload == -whole_numbers::ends[atom.word] - 1;
}

} // namespace

bool q_short_fill(val_out x, val_out y, val& out) {
    const tal_t* v = q_plain_vector(y);
    // A boxed x is given the kind `none`, so the comparison of types fails before `is_null` can
    // see it.
    const bool alike = v && v->len <= few_items && v->type == -val::type_of(x.word < val::boxed ? x.word : val::none);
    if (!alike || (v->type != TAL_I64 && v->type != TAL_F64) || is_null(x)) return false;
    // Without attributes there is no null to fill, and y itself is the answer.
    if (!v->attrs) return out = val(share(const_cast<tal_t*>(v))), true;
    ref all = tal_vec_of_len(v->type, v->len);
    if (all.failed()) return false;
    const int64_t* from = tal_data<int64_t>(v);
    // 0^1 0N 3 becomes 1 0 3. As x is no null, none is left and the result needs no mark.
    for (int64_t i = 0; i < v->len; ++i) tal_data<int64_t>(all)[i] = is_null({x.word, from[i]}) ? x.payload : from[i];
    return out = val(std::move(all)), true;
}

bool q_short_shift(int64_t by, val_out x, val& out) {
    const tal_t* v = q_plain_vector(x);
    if (!v || !v->len || v->len > few_items || (v->type != TAL_I64 && v->type != TAL_F64)) return false;
    ref all = tal_vec_of_len(v->type, v->len);
    if (all.failed()) return false;
    const int64_t *from = tal_data<int64_t>(v),
                  null = v->type == TAL_I64 ? INT64_MIN : std::bit_cast<int64_t>(type_row<TAL_F64>::null());
    int64_t* const to = tal_data<int64_t>(all);
    // As an unsigned number a place before the start is huge, so one comparison covers both ends.
    // Shifting 10 20 30 by 1 gives 0N 10 20, by -1 it gives 20 30 0N.
    for (int64_t i = 0; i < v->len; ++i) to[i] = uint64_t(i - by) < uint64_t(v->len) ? from[i - by] : null;
    all->attrs = TAL_ATTR_HAS_NULLS;
    return out = val(std::move(all)), true;
}

bool q_short_where(const val_out& x, const val_out&, ref& room) {
    const tal_t* v = q_plain_vector(x);
    if (!q_is_nothing(x) && (!v || v->type != TAL_B8 || v->len > few_items)) return false;
    int64_t places[few_items], n = 0;
    // Each place is written, but n moves on only past a nonzero item, so the next write covers a
    // place that doesn't count. 0 1 1 leaves 1 2. The places wait on the stack until all of v is
    // read.
    for (int64_t i = 0; v && i < v->len; ++i) places[n] = i, n += tal_data<uint8_t>(v)[i] != 0;
    q_items_over all(room, TAL_I64, n); // it may be v
    return !all.failed() && (std::copy_n(places, n, all.items<int64_t>()), all.done());
}

bool q_short_not(val_out x, val& out) {
    const tal_t* v = q_plain_vector(x);
    if (!v || v->type != TAL_B8 || v->len > few_items) return false;
    ref all = tal_vec_of_len(TAL_B8, v->len);
    if (all.failed()) return false;
    const auto* const from = tal_data<uint8_t>(v);
    std::transform(from, from + v->len, tal_data<uint8_t>(all), [](uint8_t x) { return !x; });
    return out = val(std::move(all)), true;
}

bool q_short_places(const val_out& x, const val_out& y, ref& room) {
    const tal_t *all = q_plain_vector(x), *wanted = q_plain_vector(y);
    if (!all || !wanted || all->type != TAL_CHARV || wanted->type != TAL_CHARV) return false;
    // The length of x is the answer for a letter that isn't there, and it has to fit in a byte of
    // the table below. Each answer takes eight bytes, hence the limit on y.
    if (all->len > UINT8_MAX || wanted->len > most_bytes / 8) return false;
    q_items_over places(room, TAL_I64, wanted->len, uintptr_t(room.get()) == x.word ? x : y);
    if (places.failed()) return false;
    const std::string_view among = chars_of(all);
    const auto* const letters = reinterpret_cast<const uint8_t*>(wanted + 1);
    auto* const to = places.items<int64_t>();
    if (constexpr int64_t few = 8; wanted->len <= few && among.size() <= few_bytes::most) {
        const few_bytes known(among); // without a table of all letters
        for (int64_t i = 0; i < wanted->len; ++i) {
            const uint32_t found = known.where(char(letters[i]));
            // The lowest bit set is the first place of the letter: "a" in "abca" is at 0. No bit
            // gives the length.
            to[i] = found ? std::countr_zero(found) : int64_t(among.size());
        }
    } else {
        std::array<uint8_t, 256> place;
        place.fill(uint8_t(among.size()));
        // Going from the back lets the first of equal letters win: in "abca" the letter a gets 3,
        // then 0, and x keeps 4.
        for (size_t i = among.size(); i-- > 0;) place[uint8_t(among[i])] = uint8_t(i);
        for (int64_t i = 0; i < wanted->len; ++i) to[i] = place[letters[i]];
    }
    return places.done();
}

// Sorts places by insertion, which needs no second buffer. The comparison is strict, so equal
// items keep their order in both directions.
template <bool Descending>
bool q_short_grade(val_out x, val& out) {
    constexpr int64_t most = 24; // put in their places one by one
    const tal_t* v = q_plain_vector(x);
    if (!v || !v->len || v->len > most || type_infos[v->type].width < 4) return false;
    ref places = tal_vec_of_len(TAL_I64, v->len);
    if (places.failed()) return false;
    int64_t* const to = tal_data<int64_t>(places);
    const auto grade = [&](const auto* items) {
        for (int64_t i = 0; i < v->len; ++i) {
            int64_t at = i;
            const auto goes_before = [&](int64_t j) { return Descending ? items[i] > items[j] : items[i] < items[j]; };
            // Places whose items come later move up by one until i fits: for 3 1 2 ascending the
            // places go from 0 to 1 0 to 1 2 0.
            for (; at && goes_before(to[at - 1]); --at) to[at] = to[at - 1];
            to[at] = i;
        }
        return out = val(std::move(places)), true;
    };
    // Times and dates are graded as the integers they are stored as. The null of longs is the
    // lowest number, so it comes first going up without a case of its own.
    switch (v->type) {
    case TAL_I64:
    case TAL_TIMESPAN:
    case TAL_TIMESTAMP: return grade(tal_data<int64_t>(v));
    case TAL_I32:
    case TAL_DATE:
    case TAL_MONTH:
    case TAL_MINUTE:
    case TAL_SECOND:
    case TAL_TIME: return grade(tal_data<int32_t>(v));
    // NaN compares false with everything and would stop the insertion early, so floats with
    // attributes are refused.
    case TAL_F64: return !v->attrs && grade(tal_data<double>(v));
    default: return false;
    }
}
template bool q_short_grade<false>(val_out, val&);
template bool q_short_grade<true>(val_out, val&);

// Zeros of both signs are left to the word itself.
template <bool Greatest>
static bool extreme(const val_out& x, val& out) {
    const tal_t* v = q_plain_vector(x);
    // A vector with nulls is refused: the null of longs is the lowest number and would win as the
    // smallest.
    if (!v || v->attrs || !v->len || v->len > few_items) return false;
    const auto find = [n = v->len](const auto* all) {
        return Greatest ? *std::max_element(all, all + n) : *std::min_element(all, all + n);
    };
    if (v->type == TAL_I64) return out = val::of(find(tal_data<int64_t>(v))), true;
    // 0.0 and -0.0 compare equal, so which of them is found depends on their order. `out` is
    // already written when a zero makes the answer false.
    return v->type == TAL_F64 && (out = val::of(find(tal_data<double>(v))), out.as_f64() != 0);
}
bool q_short_max(val_out x, val& out) { return extreme<true>(x, out); }
bool q_short_min(val_out x, val& out) { return extreme<false>(x, out); }

// Booleans, eight at a time: so few can't fill a byte.
static int64_t count_true(const uint8_t* all, int64_t n) {
    // Each byte of `sums` counts for itself, and the multiplication adds all eight into the top
    // byte. Ten trues leave 3 in the lowest byte and 1 in the seven others, which makes 10. Both
    // the bytes and the total have to stay below 256.
    uint64_t sums = 0, eight;
    for (; n >= 8; n -= 8, all += 8) std::memcpy(&eight, all, 8), sums += eight;
    while (n-- > 0) sums += *all++;
    return int64_t(sums * 0x0101010101010101 >> 56);
}

// Of vectors: item by item.
static bool sum_of_vectors(const tal_t* list, val& out) {
    const auto part = [list](int64_t i) { return val_out{uintptr_t(tal_items(list)[i]), 0}; };
    const auto is_plain = [](const tal_t* v) { return v && (v->type == TAL_I64 || v->type == TAL_F64) && !v->attrs; };
    if (list->len < 2 || list->len > few_items || !std::all_of(tal_items(list), tal_items(list) + list->len, is_plain))
        return false;
    // Two buffers take turns, so that a sum isn't written over while it is read. Step i fills
    // `sums[i & 1]`; of three vectors the last step is 2, and the result lies in `sums[0]`.
    ref sums[2];
    val_out sum = part(0);
    for (int64_t i = 1; i < list->len; ++i) {
        if (!q_short_verb(tal_op::add, sum, part(i), sums[i & 1])) return false;
        sum = {uintptr_t(sums[i & 1].get()), 0};
    }
    return out = val(std::move(sums[(list->len - 1) & 1])), true;
}

bool q_short_sum(val_out x, val& out) {
    if (x.word < val::boxed) return out = val(x), true; // one item is its sum
    // The list is looked at before `q_plain_vector`, since its items are vectors that are added
    // place by place.
    if (const auto* list = reinterpret_cast<const tal_t*>(x.word); list->type == TAL_LIST)
        return list->len ? sum_of_vectors(list, out)
                         : (out = val::of(int64_t{0}), true); // as each answers for no items
    const tal_t* v = q_plain_vector(x);
    if (!v || v->attrs || v->len > few_items) return false;
    const auto sum_of = [v]<class Item>(type_tag<Item>) {
        // Adding unsigned makes a sum of longs wrap around where a signed one would be undefined.
        uint64_t sum = 0;
        for (int64_t i = 0; i < v->len; ++i) sum += uint64_t(int64_t(tal_data<Item>(v)[i]));
        return int64_t(sum);
    };
    if (v->type == TAL_I64) return out = val::of(sum_of(type_tag<int64_t>{})), true;
    if (v->type == TAL_B8) return out = val(val_out{val::i32, count_true(tal_data<uint8_t>(v), v->len)}), true;
    if (v->type == TAL_I32) {
        const int64_t sum = sum_of(type_tag<int32_t>{});
        // The sum is made in 64 bits, and one outside the finite ints is left to the general way.
        return whole_numbers::is_finite(val::i32, sum) && (out = val(val_out{val::i32, sum}), true);
    }
    if (v->type != TAL_F64) return false;
    const double sum = total_of_reals(tal_data<double>(v), v->len).value();
    // A sum can be NaN without any null among the items, as when infinities of both signs meet;
    // that is refused.
    return sum == sum && (out = val::of(sum), true);
}

// Collects the ids of symbol atoms and vectors on the stack, then makes one vector of 32-bit ids.
// `joined` is set last, after all parts have been read.
bool q_short_names(const val_out* parts, int64_t count, ref& joined) {
    uint32_t ids[few_items], *to = ids;
    for (const val_out& x : std::span(parts, size_t(count))) {
        const tal_t* const v = q_plain_names(x);
        const int64_t more = v ? v->len : x.word == val::sym;
        // An empty vector of names passes with no ids, while an atom that is no symbol ends the
        // join. The ids of all parts together have to fit into the buffer.
        if ((!v && !more) || more > ids + few_items - to) return false;
        if (!v) {
            *to++ = uint32_t(x.payload);
        } else if ((v->attrs & TAL_ATTR_SYM_WIDTH) == TAL_SYM_W32) {
            to = std::copy_n(reinterpret_cast<const uint32_t*>(v + 1), more, to);
        } else {
            // Ids of other widths are widened one at a time.
            for (int64_t i = 0; i < more; ++i) *to++ = uint32_t(tal_sym_at(v, i));
        }
    }
    ref all = tal_column_new(TAL_SYM, to - ids);
    if (all.failed()) return false;
    std::copy(ids, to, reinterpret_cast<uint32_t*>(all.get() + 1));
    // Id 0 is the null name.
    if (std::find(ids, to, uint32_t{0}) != to) all->attrs |= TAL_ATTR_HAS_NULLS;
    return joined = std::move(all), true;
}

// Vectors and atoms of one type; `room` is none of them. They are looked at where they are: who copies what was just written
// in halves has to wait.
template <class Part>
[[gnu::always_inline]] static inline bool join_parts(Part&& part, int64_t count, ref& room) {
    const auto vector = [&](int64_t i) { return reinterpret_cast<const tal_t*>(part(i).word); };
    // The first part that isn't `()` sets the type that the others must have.
    int64_t first = 0; // beside `()` a vector or atom is a vector
    while (first < count - 1 && q_is_nothing(part(first))) ++first;
    const int type = part(first).word < val::boxed ? -val::type_of(part(first).word) : vector(first)->type;
    if (type <= 0 || type == TAL_SYM) return false;
    int64_t length = 0;
    // This pass checks and counts all parts before `room` is touched; the next one copies. For 1
    // 2,3 it finds three longs, 24 bytes.
    for (int64_t i = 0; i < count; ++i) {
        if (part(i).word < val::boxed) {
            if (val::type_of(part(i).word) != -type) return false;
            ++length;
        } else if (const tal_t* const v = q_plain_vector(part(i)); v && v->type == type) {
            length += v->len;
        } else if (!q_is_nothing(part(i))) {
            return false;
        }
    }
    const int64_t width = tal_type_sizes[type];
    if (length * width > most_bytes) return false;
    q_items_over all(room, int8_t(type), length);
    if (all.failed()) return false;
    bool nulls = false;
    char* to = all.template items<char>();
    for (int64_t i = 0; i < count; ++i) {
        const bool one = part(i).word < val::boxed;
        // An empty part has nothing to copy, and its attributes mustn't mark the result. This also
        // passes over `()`.
        if (!one && !vector(i)->len) continue;
        const int64_t bytes = (one ? 1 : vector(i)->len) * width;
        // Of an atom the first `width` bytes of its payload are copied, one byte for a char: the
        // low ones on a little-endian machine.
        tal_copy(to, one ? static_cast<const void*>(&part(i).payload) : vector(i) + 1, uint64_t(bytes));
        to += bytes;
        nulls = nulls || (one ? is_null(part(i)) : vector(i)->attrs);
    }
    return all.done(nulls ? TAL_ATTR_HAS_NULLS : 0);
}

bool q_short_join(const val_out* const* parts, int64_t count, ref& room) {
    // Symbols are refused there because their ids have several widths, and `q_short_names` gets
    // its turn after that.
    if (join_parts([parts](int64_t i) -> const val_out& { return *parts[i]; }, count, room)) return true;
    val_out names[few_items];
    if (count > few_items) return false;
    for (int64_t i = 0; i < count; ++i) names[i] = *parts[i];
    return q_short_names(names, count, room);
}
// Two vectors of one type: most texts.
static bool join_vectors(const tal_t* x, const tal_t* y, ref& room) {
    const int64_t width = tal_type_sizes[x->type], first = x->len * width, last = y->len * width;
    if (first + last > most_bytes) return false;
    q_items_over both(room, x->type, x->len + y->len);
    if (both.failed()) return false;
    tal_copy(both.items<char>(), x + 1, uint64_t(first));
    tal_copy(both.items<char>() + first, y + 1, uint64_t(last));
    return both.done((x->attrs | y->attrs) & TAL_ATTR_HAS_NULLS);
}
// The order goes from the cheapest test to the dearest. Two vectors of one type are settled at
// once, and a symbol atom on the left goes to the names early, as `join_parts` would refuse it.
bool q_short_join(const val_out& x, const val_out& y, ref& room) {
    const tal_t *const v = q_plain_vector(x), *const w = q_plain_vector(y);
    if (v && w && v->type == w->type) return join_vectors(v, w, room);
    if (x.word == val::sym) {
        const val_out names[] = {x, y};
        if (q_short_names(names, 2, room)) return true;
    }
    if (join_parts([&](int64_t i) -> const val_out& { return i ? y : x; }, 2, room)) return true;
    const auto is_list = [](const val_out& a) {
        return a.word >= val::boxed && reinterpret_cast<tal_t*>(a.word)->type == TAL_LIST;
    };
    if (is_list(x) || is_list(y)) {
        val joined;
        // Once a list is involved this answer is final; names aren't tried after it.
        return q_short_join_lists(x, y, joined) && (room = std::move(joined).box(), true);
    }
    const val_out names[] = {look_at(x), look_at(y)};
    return q_short_names(names, 2, room);
}

// n items of a plain vector from there on, where it has them.
[[gnu::always_inline]] static inline bool part_of(const tal_t* v, int64_t n, int64_t from, ref& room) {
    // Callers have to see to it that `from` and n lie within v; nothing is checked here.
    const int64_t width = tal_type_sizes[v->type];
    q_items_over part(room, v->type, n); // it may be v
    if (part.failed()) return false;
    char* const to = part.items<char>();
    const char *const items = reinterpret_cast<const char*>(v + 1), *const begin = items + from * width;
    // If `room` is v and was given back, source and target overlap: 1 _ "abc" moves two bytes down
    // by one. That needs `memmove`.
    if (to == items) std::memmove(to, begin, size_t(n * width));
    else tal_copy(to, begin, uint64_t(n * width));
    return part.done(v->attrs);
}
// The same of names, whose ids have any width.
static bool part_of_names(const tal_t* v, int64_t n, int64_t from, ref& room) {
    const int64_t width = tal_width(v);
    const auto copy = [&](tal_t* part) {
        tal_copy(part + 1, reinterpret_cast<const char*>(v + 1) + from * width, uint64_t(n * width));
        // The width of the ids is part of the attributes, so those of v have to come along with
        // its bytes.
        q_set_kind(part, TAL_SYM, v->attrs);
        return part->len = n, true;
    };
    if (n > few_items) return false;
    // Only 32-bit ids are written over `room`, and not where that is v itself, because `copy`
    // isn't made for overlapping bytes.
    if (width == sizeof(int32_t) && room && room.get() != v && q_gives_way<true>(room, n * width)) return copy(room);
    ref part = tal_vec_like(v, n);
    return !part.failed() && copy(part) && (room = std::move(part), true);
}
// The names in x, where there are as many as `n#x` and `n _ x` ask for.
static const tal_t* names_with(const val_out& n, const val_out& x) {
    const tal_t* const v = n.word == val::i64 ? q_plain_names(x) : nullptr;
    // Within these bounds nothing has to be repeated, and INT64_MIN is ruled out before the
    // callers take `std::abs`.
    return v && n.payload >= -v->len && n.payload <= v->len ? v : nullptr;
}
bool q_short_part(int64_t n, int64_t from, const val_out& x, ref& room) {
    const tal_t* v = q_plain_vector(x);
    // Comparing `from` with `len - n` avoids a sum that could overflow.
    return v && from >= 0 && n >= 0 && n <= v->len && from <= v->len - n && part_of(v, n, from, room);
}
namespace {

// `3#0`
bool repeat_atom(int64_t n, const val_out& x, val& out) {
    ref all = tal_column_new(int8_t(-val::type_of(x.word)), n);
    if (all.failed()) return false;
    // Items are written by width and not by type, with the payload cut down to it.
    with_width(tal_width(all), [&]<class Item>(type_tag<Item>) {
        if constexpr (std::is_integral_v<Item>) std::fill_n(tal_data<Item>(all), n, Item(x.payload));
    });
    // For a symbol the null is id 0. An empty result gets no mark.
    if (n && (x.word == val::sym ? !x.payload : is_null(x))) all->attrs |= TAL_ATTR_HAS_NULLS;
    return out = val(std::move(all)), true;
}

// `7#"ab"`
bool repeat_vector(int64_t n, const tal_t* v, val& out) {
    // Here n counts the items of the result, not the rounds. It must be at least the length of v,
    // which mustn't be empty: the first copy takes v whole, and the loop grows from there.
    ref all = tal_vec_of_len(v->type, n);
    if (all.failed()) return false;
    char* const to = tal_data<char>(all);
    const int64_t bytes = n * tal_width(v);
    int64_t done = v->len * tal_width(v);
    std::memcpy(to, v + 1, size_t(done));
    // What is done is copied behind itself, doubling each time: for 7#"ab" it grows from 2 to 4 to
    // 7 bytes. `more` is at most `done`, so the two ranges don't overlap.
    for (int64_t more; done < bytes; done += more)
        std::memcpy(to + done, to, size_t(more = std::min(done, bytes - done)));
    all->attrs = v->attrs;
    return out = val(std::move(all)), true;
}

} // namespace

// Repeats the whole vector n times, so 3 and "ab" give six chars. n is bounded before it is
// multiplied.
bool q_short_repeat(val_out n, val_out x, val& out) {
    const tal_t* v = q_plain_vector(x);
    const bool few = v && v->len && n.word == val::i64 && n.payload > 0 && n.payload <= most_bytes;
    return few && n.payload * v->len * tal_width(v) <= most_bytes && repeat_vector(n.payload * v->len, v, out);
}

// What is no part of a vector is made as a value of its own.
template <class F>
static bool put_in(ref& room, F&& make) {
    // `room` is replaced only if `make` succeeds.
    val made;
    return make(made) && (room = std::move(made).box(), true);
}
bool q_short_take(const val_out& n, const val_out& x, ref& room) {
    const int64_t count = n.payload;
    const tal_t* const v = q_plain_vector(x);
    if (n.word == val::i64 && v) {
        // Unsigned, a negative count is larger than any length, so this one test means 0 to `len`.
        if (uint64_t(count) <= uint64_t(v->len)) return q_short_part(count, 0, x, room);
        // A negative count takes from the end: -2#1 2 3 is two items from place 1. More than there
        // are goes the general way.
        if (count < 0) return count >= -v->len && q_short_part(-count, v->len + count, x, room);
    }
    if (const tal_t* const names = names_with(n, x))
        return part_of_names(names, std::abs(count), count < 0 ? names->len + count : 0, room);
    return put_in(room, [&](val& out) {
        if (n.word != val::i64) return q_short_take_names(n, x, out);
        if (x.word < val::boxed) return uint64_t(count) <= few_items && repeat_atom(count, x, out);
        // A count that gets here is larger than the length, as `repeat_vector` requires.
        if (v) return v->len && count * tal_width(v) <= most_bytes && repeat_vector(count, v, out);
        auto* const list = reinterpret_cast<tal_t*>(x.word);
        if (list->type != TAL_LIST) return false;
        const bool last = count < 0 && count >= -list->len;
        return q_short_items(list, last ? list->len + count : 0, last ? -count : count, out);
    });
}
// `x _ i`: all but one.
static bool leave_out(const tal_t* v, int64_t i, ref& room) {
    // The unsigned comparison refuses negative places along with those past the end.
    if (!v || uint64_t(i) >= uint64_t(v->len) || v->len * tal_width(v) > most_bytes) return false;
    const auto width = size_t(tal_width(v));
    q_items_over rest(room, v->type, v->len - 1, {uintptr_t(v), 0});
    if (rest.failed()) return false;
    const char* const from = reinterpret_cast<const char*>(v + 1);
    // The items before i, then those after it: "abcd" without place 1 is one byte from the start
    // and two from place 2.
    std::memcpy(rest.items<char>(), from, size_t(i) * width);
    std::memcpy(rest.items<char>() + size_t(i) * width, from + size_t(i + 1) * width, size_t(v->len - 1 - i) * width);
    return rest.done(v->attrs);
}
// `places _ x`: the parts that begin there.
static bool cut(const tal_t* places, const val_out& x, ref& room) {
    const tal_t* const v = q_plain_vector(x);
    const int64_t n = places->len, *const from = tal_data<int64_t>(places);
    if (!v || !n || n >= std::min(few_items, long_texts) || v->len * tal_width(v) > most_bytes) return false;
    // As the places are in order, checking the first and the last bounds them all.
    if (from[0] < 0 || from[n - 1] > v->len || !std::is_sorted(from, from + n)) return false;
    // Each part ends where the next begins, the last at the end of v. 1 3 _ "abcde" gives "bc" and
    // "de", without what lies before the first place; equal places give an empty part.
    ref parts = q_short_list(n, [&](int64_t i) {
        ref part;
        // The error stands for any part that couldn't be made. It ends `q_short_list`, and `cut`
        // then answers false.
        return q_short_part((i + 1 < n ? from[i + 1] : v->len) - from[i], from[i], x, part) ? std::move(part)
                                                                                            : tal_oom();
    });
    return !parts.failed() && (room = std::move(parts), true);
}
bool q_short_drop(const val_out& n, const val_out& x, ref& room) {
    const int64_t count = n.payload;
    // A boxed left side with a long on the right is `x _ i`, so the operands change their roles.
    // This has to come before the count is used, as n holds none here.
    if (n.word >= val::boxed && x.word == val::i64) return leave_out(q_plain_vector(n), x.payload, room);
    if (n.word >= val::boxed && is_plain_of(reinterpret_cast<tal_t*>(n.word), TAL_I64) && x.word >= val::boxed)
        return cut(reinterpret_cast<tal_t*>(n.word), x, room);
    const tal_t* const v = q_plain_vector(x);
    if (n.word == val::i64 && v) {
        // INT64_MIN has no positive counterpart for `std::abs`.
        if (count == INT64_MIN) return false;
        // Dropping more than there is leaves an empty vector, and then `from` is 0 and not a place
        // past the end. For 1 2 3, a count of 1 leaves two from place 1, and -1 leaves two from
        // place 0.
        const int64_t left = std::max<int64_t>(v->len - std::abs(count), 0);
        return part_of(v, left, left ? std::max<int64_t>(count, 0) : 0, room);
    }
    if (const tal_t* const names = names_with(n, x))
        return part_of_names(names, names->len - std::abs(count), std::max<int64_t>(count, 0), room);
    return put_in(room, [&](val& out) {
        // With the name on the right the dictionary is n, so the two are handed over in turned
        // order.
        if (q_name_of(x) >= 0) return q_short_drop_names(x, n, out); // `d _`a`
        if (n.word != val::i64) return x.word >= val::boxed && q_short_drop_names(n, x, out);
        auto* const list = reinterpret_cast<tal_t*>(x.word);
        if (count == INT64_MIN || x.word < val::boxed || list->type != TAL_LIST) return false;
        // A list that would lose all its items goes the general way.
        return std::abs(count) < list->len &&
               q_short_items(list, std::max<int64_t>(count, 0), list->len - std::abs(count), out);
    });
}
