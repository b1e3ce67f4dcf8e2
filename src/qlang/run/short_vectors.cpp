#include "qlang/run/short_lists.h"

#include <cstring>

#include "ops/totals/block_totals.h"
#include "ops/totals/totals.h"
#include "qlang/run/whole_numbers.h"

namespace {

bool is_null(const val_out& atom) {
    const double real = std::bit_cast<double>(atom.payload);
    return atom.word == val::f64 ? real != real : atom.payload == -whole_numbers::ends[atom.word] - 1;
}

// One side of a verb: an atom has no step from item to item. Booleans beside longs are counted.
template <class T>
struct side {
    using item = typename T::item;
    const item* items = nullptr;
    int64_t count = -1; // of an atom
    bool counted = false;

    side(const val_out& x, val::kind kind) {
        if (x.word == kind) {
            items = reinterpret_cast<const item*>(&x.payload);
            if (T::is_null(*items)) items = nullptr;
        } else if (const tal_t* v = q_plain_vector(x); v && !v->attrs) {
            if (v->type == T::code) items = tal_data<item>(v);
            else if (T::code == TAL_I64 && v->type == TAL_B8 && v->len <= few_items) count_bits(v);
            count = v->len;
        }
    }

private:
    item widened[few_items];
    void count_bits(const tal_t* v) {
        std::copy_n(tal_data<uint8_t>(v), v->len, widened);
        items = widened;
        counted = true;
    }
};

// The answer lies in `room`, or in what takes its place: either side may be what was there.
template <class To, class T, class F>
bool each_item(const side<T>& a, const side<T>& b, ref& room, F&& f) {
    using item = typename To::item;
    const int64_t n = std::max(a.count, b.count);
    if (n < 1 || n > few_items || (a.count >= 0 && b.count >= 0 && a.count != b.count)) return false;
    const bool fits = room && held_alone(room, To::code) && room->len == n;
    ref made = fits ? ref() : tal_vec_of_len(To::code, n);
    if (made.failed()) return false;
    tal_t* const all = fits ? room.get() : made.get();
    item* const out = tal_data<item>(all);
    bool nulls = false;
    const auto* const p = a.items;
    const auto* const q = b.items;
    const auto each = [&](auto&& x, auto&& y) { // both sides known to the loop
        for (int64_t i = 0; i < n; ++i) {
            out[i] = item(f(x(i), y(i)));
            nulls |= To::is_null(out[i]);
        }
    };
    const auto of = [](auto* items) { return [items](int64_t i) { return items[i]; }; };
    const auto same = [](auto atom) { return [atom](int64_t) { return atom; }; };
    if (a.count < 0) each(same(*p), of(q));
    else if (b.count < 0) each(of(p), same(*q));
    else each(of(p), of(q));
    all->attrs = nulls ? TAL_ATTR_HAS_NULLS : 0;
    if (made) room = std::move(made);
    return true;
}

template <class T, class Wide>
bool compute(tal_op op, const val_out& x, const val_out& y, val::kind kind, ref& room) {
    using item = typename T::item;
    using bits = type_row<TAL_B8>;
    const side<T> a(x, kind), b(y, kind);
    if (!a.items || !b.items || (a.counted && b.counted)) return false;
    if constexpr (T::code != TAL_B8) {
        switch (op) {
        case tal_op::add: return each_item<T>(a, b, room, [](item p, item q) { return Wide(p) + Wide(q); });
        case tal_op::sub: return each_item<T>(a, b, room, [](item p, item q) { return Wide(p) - Wide(q); });
        case tal_op::mul: return each_item<T>(a, b, room, [](item p, item q) { return Wide(p) * Wide(q); });
        default: break;
        }
    }
    if constexpr (T::code == TAL_I64) {
        if (b.count < 0 && *b.items > 0 && !a.counted) { // by one number above 0
            const auto floor = [](item p, item q) { return p / q - (p % q < 0); };
            if (op == tal_op::idiv) return each_item<T>(a, b, room, floor);
            if (op == tal_op::mod) return each_item<T>(a, b, room, [&](item p, item q) { return p - floor(p, q) * q; });
        }
    }
    if constexpr (T::code != TAL_F64) { // which may be nearly equal
        switch (op) {
        case tal_op::eq: return each_item<bits>(a, b, room, std::ranges::equal_to());
        case tal_op::ne: return each_item<bits>(a, b, room, std::ranges::not_equal_to());
        case tal_op::lt: return each_item<bits>(a, b, room, std::ranges::less());
        case tal_op::le: return each_item<bits>(a, b, room, std::ranges::less_equal());
        case tal_op::gt: return each_item<bits>(a, b, room, std::ranges::greater());
        case tal_op::ge: return each_item<bits>(a, b, room, std::ranges::greater_equal());
        case tal_op::min2:
            return !a.counted && !b.counted && each_item<T>(a, b, room, [](item p, item q) { return std::min(p, q); });
        case tal_op::max2:
            return !a.counted && !b.counted && each_item<T>(a, b, room, [](item p, item q) { return std::max(p, q); });
        default: break;
        }
    }
    return false;
}

} // namespace

bool q_short_verb(tal_op op, const val_out& x, const val_out& y, ref& room) {
    const auto type_of = [](const val_out& a) {
        return a.word < val::boxed ? -val::type_of(a.word) : reinterpret_cast<const tal_t*>(a.word)->type;
    };
    const int type = std::max(type_of(x), type_of(y)); // a boolean beside a long is the lesser
    switch (type) {
    case TAL_B8: return compute<type_row<TAL_B8>, uint8_t>(op, x, y, val::b8, room);
    case TAL_I64: return compute<type_row<TAL_I64>, uint64_t>(op, x, y, val::i64, room);
    case TAL_F64: return compute<type_row<TAL_F64>, double>(op, x, y, val::f64, room);
    default: return false;
    }
}

bool q_short_fill(val_out x, val_out y, val& out) {
    const tal_t* v = q_plain_vector(y);
    const bool alike = v && v->len <= few_items && v->type == -val::type_of(x.word < val::boxed ? x.word : val::none);
    if (!alike || (v->type != TAL_I64 && v->type != TAL_F64) || is_null(x)) return false;
    if (!v->attrs) return out = val(share(const_cast<tal_t*>(v))), true;
    ref all = tal_vec_of_len(v->type, v->len);
    if (all.failed()) return false;
    const int64_t* from = tal_data<int64_t>(v);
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
    for (int64_t i = 0; i < v->len; ++i) to[i] = uint64_t(i - by) < uint64_t(v->len) ? from[i - by] : null;
    all->attrs = TAL_ATTR_HAS_NULLS;
    return out = val(std::move(all)), true;
}

bool q_short_sum(val_out x, val& out) {
    const tal_t* v = q_plain_vector(x);
    if (!v || v->attrs || v->len > few_items) return false;
    if (v->type == TAL_I64) {
        uint64_t sum = 0;
        for (int64_t i = 0; i < v->len; ++i) sum += tal_data<uint64_t>(v)[i];
        return out = val::of(int64_t(sum)), true;
    }
    if (v->type != TAL_F64) return false;
    const double sum = total_of_reals(tal_data<double>(v), v->len).value();
    return sum == sum && (out = val::of(sum), true);
}

namespace {

// A few bytes without a call; both places have their own.
void copy_few(char* to, const char* from, int64_t bytes) {
    const auto both_ends = [&]<class Part>(Part) { // which may overlap
        Part first, last;
        std::memcpy(&first, from, sizeof first);
        std::memcpy(&last, from + bytes - sizeof last, sizeof last);
        std::memcpy(to, &first, sizeof first);
        std::memcpy(to + bytes - sizeof last, &last, sizeof last);
    };
    if (bytes > 16) std::memcpy(to, from, size_t(bytes));
    else if (bytes >= 8) both_ends(uint64_t{});
    else if (bytes >= 4) both_ends(uint32_t{});
    else if (bytes >= 2) both_ends(uint16_t{});
    else if (bytes) *to = *from;
}

} // namespace

bool q_short_join(const val_out& x, const val_out& y, ref& room) {
    const tal_t *v = q_plain_vector(x), *w = q_plain_vector(y);
    const uintptr_t atom = x.word < val::boxed ? x.word : y.word < val::boxed ? y.word : uintptr_t(val::none);
    const int type = v ? v->type : w ? w->type : -val::type_of(atom);
    const auto is_one = [type](const val_out& a) { return a.word < val::boxed && val::type_of(a.word) == -type; };
    if (type <= 0 || type == TAL_SYM || !(v ? v->type == type : is_one(x)) || !(w ? w->type == type : is_one(y)))
        return false;
    const int64_t left = v ? v->len : 1, right = w ? w->len : 1, width = tal_type_sizes[type];
    if ((left + right) * width > most_bytes) return false;
    const bool fits = room && room.get() != v && room.get() != w && held_alone(room, uint8_t(type)) &&
                      tal_vec_capacity(room) >= left + right;
    if (!fits) room = tal_vec_of_len(int8_t(type), left + right);
    if (room.failed()) return false;
    room->len = left + right;
    if (room->attrs) room->attrs = 0; // whoever reads the head after that would have to wait
    char* const items = reinterpret_cast<char*>(room.get() + 1);
    const auto copy = [&](const tal_t* from, const val_out& atom, int64_t at, int64_t n) {
        copy_few(items + at * width,
                 reinterpret_cast<const char*>(from ? static_cast<const void*>(from + 1) : &atom.payload), n * width);
        if (from ? from->attrs : is_null(atom)) room->attrs |= TAL_ATTR_HAS_NULLS;
    };
    copy(v, x, 0, left);
    copy(w, y, left, right);
    return true;
}

bool q_short_part(val_out n, val_out from, val_out x, val& out) {
    const tal_t* v = q_plain_vector(x);
    if (!v || n.word != val::i64 || from.word != val::i64 || from.payload < 0 || n.payload < 1) return false;
    if (n.payload > v->len || from.payload > v->len - n.payload) return false;
    const size_t width = tal_width(v);
    ref part = tal_vec_of_len(v->type, n.payload);
    if (part.failed()) return false;
    std::memcpy(tal_data<char>(part), tal_data<char>(v) + size_t(from.payload) * width, size_t(n.payload) * width);
    part->attrs |= v->attrs;
    return out = val(std::move(part)), true;
}
namespace {

// `3#0`
bool repeat_atom(int64_t n, const val_out& x, val& out) {
    ref all = tal_column_new(int8_t(-val::type_of(x.word)), n);
    if (all.failed()) return false;
    with_width(tal_width(all), [&]<class Item>(type_tag<Item>) {
        if constexpr (std::is_integral_v<Item>) std::fill_n(tal_data<Item>(all), n, Item(x.payload));
    });
    if (n && (x.word == val::sym ? !x.payload : is_null(x))) all->attrs |= TAL_ATTR_HAS_NULLS;
    return out = val(std::move(all)), true;
}

// `7#"ab"`
bool repeat_vector(int64_t n, const tal_t* v, val& out) {
    ref all = tal_vec_of_len(v->type, n);
    if (all.failed()) return false;
    char* const to = tal_data<char>(all);
    const int64_t bytes = n * tal_width(v);
    int64_t done = v->len * tal_width(v);
    std::memcpy(to, v + 1, size_t(done));
    for (int64_t more; done < bytes; done += more)
        std::memcpy(to + done, to, size_t(more = std::min(done, bytes - done)));
    all->attrs = v->attrs;
    return out = val(std::move(all)), true;
}

} // namespace

bool q_short_repeat(val_out n, val_out x, val& out) {
    const tal_t* v = q_plain_vector(x);
    const bool few = v && v->len && n.word == val::i64 && n.payload > 0 && n.payload <= most_bytes;
    return few && n.payload * v->len * tal_width(v) <= most_bytes && repeat_vector(n.payload * v->len, v, out);
}

bool q_short_take(val_out n, val_out x, val& out) {
    const tal_t* v = q_plain_vector(x);
    if (n.word != val::i64) return false;
    if (x.word < val::boxed) return uint64_t(n.payload) <= few_items && repeat_atom(n.payload, x, out);
    if (auto* list = reinterpret_cast<tal_t*>(x.word); list->type == TAL_LIST)
        return q_short_items(list, 0, n.payload, out);
    if (v && v->len && n.payload > v->len)
        return n.payload * tal_width(v) <= most_bytes && repeat_vector(n.payload, v, out);
    if (!v || n.payload >= 0) return q_short_part(n, {val::i64, 0}, x, out);
    return n.payload >= -v->len && q_short_part({val::i64, -n.payload}, {val::i64, v->len + n.payload}, x, out);
}
bool q_short_drop(val_out n, val_out x, val& out) {
    if (n.word != val::i64 || n.payload == INT64_MIN) return false;
    if (auto* list = reinterpret_cast<tal_t*>(x.word); x.word >= val::boxed && list->type == TAL_LIST)
        return std::abs(n.payload) < list->len &&
               q_short_items(list, std::max<int64_t>(n.payload, 0), list->len - std::abs(n.payload), out);
    const tal_t* v = q_plain_vector(x);
    if (!v) return false;
    if (std::abs(n.payload) >= v->len) { // nothing is left
        ref none = tal_vec_of_len(v->type, 0);
        return !none.failed() && (out = val(std::move(none)), true);
    }
    return q_short_part({val::i64, v->len - std::abs(n.payload)}, {val::i64, std::max<int64_t>(n.payload, 0)}, x, out);
}
