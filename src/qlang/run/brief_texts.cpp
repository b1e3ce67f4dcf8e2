#include "qlang/run/brief_texts.h"

#include <algorithm>

#include "mem/copy.h"
#include "ops/items/few_bytes.h"
#include "ops/items/glob.h"
#include "ops/items/item_text.h"
#include "ops/rows/texts.h"
#include "qlang/run/register_items.h"
#include "qlang/run/short_lists.h"
#include "qlang/show/value_text.h"
#include "runtime/ascii.h"
#include "runtime/numbers.h"

namespace {

using part = brief_part;

part of_truth(bool x) { return part::atom(val::b8, x); }
part of_long(int64_t x) { return part::atom(val::i64, x); }
part of_letter(char x) { return part::atom(val::c8, uint8_t(x)); }
part of_numbers(const int64_t* all, size_t n) {
    part x = of_long(0);
    return x.kind = part::longs, x.size = uint32_t(n), x.numbers = all, x;
}
part of_flags(const uint8_t* all, size_t n) {
    part x = of_long(0);
    return x.kind = part::flags, x.size = uint32_t(n), x.truths = all, x;
}

part kid(const brief_node& of, int i, brief_room& room) { return of.kids[i]->run(*of.kids[i], room); }

// A letter is a text of one where it is joined to others or looked for.
bool has_letters(const part& x) { return x.kind == part::text || x.kind == val::c8; }
std::string_view letters_of(const part& x) {
    return x.kind == part::text ? x.view() : std::string_view(reinterpret_cast<const char*>(&x.payload), 1);
}

int64_t count_of(const part& x) { // -1 for an atom
    if (x.is_atom()) return -1;
    if (x.kind != part::value) return x.size;
    return is_collection(x.whole) ? x.whole->len : -1;
}
part item(const part& x, int64_t i) {
    switch (x.kind) {
    case part::text: return of_letter(x.letters[i]);
    case part::longs: return of_long(x.numbers[i]);
    case part::flags: return of_truth(x.truths[i]);
    case part::list: return x.items[i];
    default: return brief::look(on_registers::other_item({x.whole, i}));
    }
}

// A list of atoms of one kind is a vector.
part collected(const part* items, size_t n, brief_room& room) {
    const uint32_t kind = n ? items[0].kind : uint32_t(val::none);
    const bool alike = std::all_of(items, items + n, [kind](const part& x) { return x.kind == kind; });
    const auto fits = [](const part& x) {
        return x.kind != val::none && x.kind != part::value;
    }; // records make a table
    if (!n || !std::all_of(items, items + n, fits)) return {};
    if (!alike || kind >= part::text) {
        part all = of_long(0);
        return all.kind = part::list, all.size = uint32_t(n), all.items = items, all;
    }
    const auto fill = [&]<class Item>(Item* to) {
        if (to) std::transform(items, items + n, to, [](const part& x) { return Item(x.payload); });
        return to;
    };
    if (kind == val::c8) {
        const char* all = fill(room.take<char>(n));
        return all ? part::of({all, n}) : part();
    }
    const int64_t* numbers = kind == val::i64 ? fill(room.take<int64_t>(n)) : nullptr;
    const uint8_t* truths = kind == val::b8 ? fill(room.take<uint8_t>(n)) : nullptr;
    return numbers ? of_numbers(numbers, n) : truths ? of_flags(truths, n) : part();
}

// What f answers for each item of x.
template <class F>
part each_item(const part& x, brief_room& room, F&& f) {
    const int64_t n = count_of(x);
    part* const all = n > 0 && n <= most_bytes ? room.take<part>(size_t(n)) : nullptr;
    if (!all) return {};
    for (int64_t i = 0; i < n; ++i)
        if (!(all[i] = f(item(x, i))).kind) return {};
    return collected(all, size_t(n), room);
}

// The letters that write(room) puts there, where it answers the end.
template <class F>
part written(size_t most, brief_room& room, F&& write) {
    char* const to = room.take<char>(most);
    return to ? part::of({to, size_t(write(to) - to)}) : part();
}
char* add(char* to, std::string_view text) { return tal_copy(to, text.data(), text.size()), to + text.size(); }

// ---- words of one argument ----

template <char (*Letter)(char)>
part changed(const part& x, brief_room& room) {
    if (x.kind == val::c8) return of_letter(Letter(char(x.payload)));
    if (x.kind == part::list) return each_item(x, room, [&](const part& one) { return changed<Letter>(one, room); });
    if (x.kind != part::text) return {};
    return written(x.size, room, [&](char* to) { return std::ranges::transform(x.view(), to, Letter).out; });
}
char to_upper(char c) { return char(c - (c >= 'a' && c <= 'z' ? 'a' - 'A' : 0)); }

template <std::string_view (*Trim)(std::string_view, std::string_view)>
part trimmed(const part& x, brief_room&) {
    return x.kind == part::text ? part::of(Trim(x.view(), " ")) : part();
}

part string(const part& x, brief_room& room) {
    if (x.kind == val::sym) return part::of(tal_sym_text(x.payload));
    if (x.is_atom()) {
        char* const to = room.take<char>(longest_item_text);
        const bool digit = uint64_t(x.payload) < 10 && x.kind == val::i64;
        if (to && digit) return *to = char('0' + x.payload), part::of({to, 1});
        const char* const end = to ? q_write_item(to, int8_t(-val::type_of(x.kind)), x.payload) : nullptr;
        return end ? part::of({to, size_t(end - to)}) : part();
    }
    if (x.kind != part::longs && x.kind != part::list && x.kind != part::value) return {};
    return each_item(x, room, [&](const part& one) { return one.is_atom() ? string(one, room) : part(); });
}

part reversed(const part& x, brief_room& room) {
    if (x.kind == part::text)
        return written(x.size, room, [&](char* to) { return std::reverse_copy(x.letters, x.letters + x.size, to); });
    if (x.kind != part::list) return {};
    part* const all = room.take<part>(x.size);
    return all ? (std::reverse_copy(x.items, x.items + x.size, all), collected(all, x.size, room)) : part();
}

template <bool Last>
part end_of(const part& x, brief_room&) {
    const int64_t n = count_of(x);
    return n > 0 ? item(x, Last ? n - 1 : 0) : x.is_atom() ? x : part();
}
part count(const part& x, brief_room&) {
    const int64_t n = count_of(x);
    return n >= 0 ? of_long(n) : x.is_atom() ? of_long(1) : part();
}

part enlisted(const part& x, brief_room& room) {
    part* const one = x.kind == part::list ? nullptr : room.take<part>(1);
    return one ? (*one = x, collected(one, 1, room)) : part();
}

// Parts with a separator between them.
part joined(const part& list, std::string_view separator, bool letters, brief_room& room) {
    const int64_t n = count_of(list);
    if (n < 1 || n > most_bytes || (list.kind != part::list && list.kind != part::value)) return {};
    size_t size = separator.size() * size_t(n - 1);
    for (int64_t i = 0; i < n; ++i) {
        const part x = item(list, i);
        if (x.kind != part::text && (!letters || x.kind != val::c8)) return {};
        size += letters_of(x).size();
    }
    return written(size, room, [&](char* to) {
        for (int64_t i = 0; i < n; ++i) {
            if (i) to = add(to, separator);
            const part x = item(list, i);
            to = add(to, letters_of(x));
        }
        return to;
    });
}
part razed(const part& x, brief_room& room) { return x.kind == part::text ? x : joined(x, {}, true, room); }

part opposite(const part& x, brief_room& room) {
    if (x.kind == val::b8) return of_truth(!x.payload);
    uint8_t* const all = x.kind == part::flags ? room.take<uint8_t>(x.size) : nullptr;
    if (!all) return {};
    std::transform(x.truths, x.truths + x.size, all, [](uint8_t flag) { return !flag; });
    return of_flags(all, x.size);
}
part places(const part& x, brief_room& room) {
    int64_t* const all = x.kind == part::flags ? room.take<int64_t>(x.size) : nullptr;
    if (!all) return {};
    size_t n = 0;
    for (uint32_t i = 0; i < x.size; ++i) all[n] = i, n += x.truths[i] != 0;
    return of_numbers(all, n);
}

template <int Side>
part side_of(const part& x, brief_room&) {
    if (x.kind != part::value || !q_keys_of({uintptr_t(x.whole), 0})) return {};
    return brief::look({uintptr_t(tal_items(x.whole)[Side]), 0});
}

// ---- words of two ----

part join(const part& x, const part& y, brief_room& room) {
    if (has_letters(x) && has_letters(y)) {
        const std::string_view a = letters_of(x), b = letters_of(y);
        return written(a.size() + b.size(), room, [&](char* to) { return add(add(to, a), b); });
    }
    if (x.kind != part::list || y.kind != part::list) return {};
    part* const all = room.take<part>(x.size + y.size);
    if (!all) return {};
    std::copy_n(y.items, y.size, std::copy_n(x.items, x.size, all));
    return collected(all, x.size + y.size, room);
}

part some(const part& x, size_t from, size_t n) {
    if (x.kind == part::text) return part::of(x.view().substr(from, n));
    const part* const first = x.items + from;
    if (x.kind != part::list || !n || std::any_of(first, first + n, [](const part& one) { return one.is_atom(); }))
        return {};
    part all = x;
    return all.items = first, all.size = uint32_t(n), all;
}
// Of a list that has fewer, or has atoms in it, the word itself knows what comes of it.
part take(const part& n, const part& x, brief_room& room) {
    constexpr int64_t most = 1024;
    if (n.kind != val::i64 || n.payload > most || n.payload < -most) return {};
    const size_t wanted = size_t(std::abs(n.payload));
    if (x.kind == val::c8) return written(wanted, room, [&](char* to) { return std::fill_n(to, wanted, x.payload); });
    if (x.kind != part::text && x.kind != part::list) return {};
    if (wanted <= x.size) return some(x, n.payload < 0 ? x.size - wanted : 0, wanted);
    if (x.kind == part::list || !x.size || n.payload < 0) return {};
    return written(wanted, room, [&](char* to) {
        for (size_t i = 0; i < wanted; ++i) *to++ = x.letters[i % x.size];
        return to;
    });
}
part drop(const part& n, const part& x, brief_room&) {
    if (n.kind != val::i64 || n.payload == INT64_MIN || (x.kind != part::text && x.kind != part::list)) return {};
    const size_t gone = std::min<size_t>(size_t(std::abs(n.payload)), x.size);
    return some(x, n.payload < 0 ? 0 : gone, x.size - gone);
}

part apart(const part& x, const part& y, brief_room& room) {
    if (x.kind == val::i64 && y.kind == val::i64) {
        int64_t* const digits = x.payload < 2 || y.payload < 0 ? nullptr : room.take<int64_t>(64);
        if (!digits) return {};
        int64_t* first = digits + 64;
        uint64_t left = uint64_t(y.payload);
        do *--first = int64_t(left % uint64_t(x.payload));
        while (left /= uint64_t(x.payload));
        return of_numbers(first, size_t(digits + 64 - first));
    }
    const std::string_view separator = has_letters(x) ? letters_of(x) : std::string_view();
    if (separator.empty() || y.kind != part::text) return {};
    part pieces[few_items];
    size_t n = 0, from = 0, end = 0;
    for (; end != std::string_view::npos; from = end + separator.size()) {
        if (n == std::size(pieces)) return {};
        end = find_bytes(y.view(), from, separator);
        pieces[n++] = part::of(y.view().substr(from, end - from));
    }
    part* const all = room.take<part>(n);
    return all ? (std::copy_n(pieces, n, all), collected(all, n, room)) : part();
}
part together(const part& x, const part& y, brief_room& room) {
    if (has_letters(x)) return joined(y, letters_of(x), false, room);
    if (x.kind != val::i64 || x.payload == INT64_MIN || y.kind != part::longs) return {};
    uint64_t sum = 0;
    for (uint32_t i = 0; i < y.size; ++i) {
        if (y.numbers[i] == INT64_MIN) return {};
        sum = sum * uint64_t(x.payload) + uint64_t(y.numbers[i]);
    }
    return of_long(int64_t(sum));
}

// Where y is among the items of x; their number where it is not, and -1 for what takes longer.
int64_t place_of(const part& x, const part& y) {
    if (x.kind == part::text && y.kind == val::c8)
        return int64_t(std::min<size_t>(find_byte(x.view(), char(y.payload)), x.size));
    if (x.kind == part::longs && y.kind == val::i64)
        return std::find(x.numbers, x.numbers + x.size, y.payload) - x.numbers;
    const int64_t n = count_of(x);
    if (y.kind != part::text || (x.kind != part::list && x.kind != part::value) || n > few_items) return -1;
    int64_t found = n;
    for (int64_t i = n; i-- > 0;) {
        const part one = item(x, i);
        if (one.kind != part::text) return -1;
        if (same_text(one.view(), y.view())) found = i;
    }
    return found;
}
part find(const part& x, const part& y, brief_room& room) {
    if (x.kind == part::text && y.kind == part::text) {
        int64_t* const all = x.size <= few_bytes::most ? room.take<int64_t>(y.size) : nullptr;
        if (!all) return {};
        const few_bytes known(x.view());
        std::ranges::transform(y.view(), all, [&](char c) {
            const uint32_t found = known.where(c);
            return found ? int64_t(std::countr_zero(found)) : int64_t(x.size);
        });
        return of_numbers(all, y.size);
    }
    const int64_t at = place_of(x, y);
    return at < 0 ? part() : of_long(at);
}
part among(const part& x, const part& y, brief_room& room) {
    if (x.kind == part::text && y.kind == part::text) {
        uint8_t* const all = room.take<uint8_t>(x.size);
        if (!all) return {};
        std::ranges::transform(x.view(), all, [&](char c) { return find_byte(y.view(), c) != std::string_view::npos; });
        return of_flags(all, x.size);
    }
    const int64_t at = place_of(y, x);
    return at < 0 ? part() : of_truth(at < count_of(y));
}

part match(const part& x, const part& y, brief_room&) {
    if (x.kind == part::text && y.kind == part::text) return of_truth(same_text(x.view(), y.view()));
    return x.kind == y.kind && (x.kind == val::c8 || x.kind == val::i64) ? of_truth(x.payload == y.payload) : part();
}

// `-6$text` and `"J"$text`
part cast(const part& x, const part& y, brief_room& room) {
    constexpr int64_t most = 256;
    if (y.kind != part::text) return {};
    if (x.kind == val::c8 && x.payload == 'J') {
        int64_t number = 0;
        if (!y.size || y.size > 18 || !std::ranges::all_of(y.view(), is_digit)) return {};
        for (const char digit : y.view()) number = number * 10 + (digit - '0');
        return of_long(number);
    }
    if (x.kind != val::i64 || x.payload > most || x.payload < -most) return {};
    const size_t width = size_t(std::abs(x.payload)), kept = std::min<size_t>(width, y.size);
    return written(width, room, [&](char* to) {
        const bool right = x.payload < 0;
        if (right) to = std::fill_n(to, width - kept, ' ');
        to = add(to, y.view().substr(right ? y.size - kept : 0, kept));
        return right ? to : std::fill_n(to, width - kept, ' ');
    });
}

part at_place(const part& x, const part& i, brief_room& room) {
    const int64_t n = count_of(x);
    if (i.kind == val::i64 && uint64_t(i.payload) < uint64_t(n)) return n < 0 ? part() : item(x, i.payload);
    if (x.kind == part::text && i.kind == part::longs) {
        char* const all = room.take<char>(i.size);
        for (uint32_t k = 0; all && k < i.size; ++k) {
            if (uint64_t(i.numbers[k]) >= x.size) return {};
            all[k] = x.letters[i.numbers[k]];
        }
        return all ? part::of({all, i.size}) : part();
    }
    if (x.kind != part::value || x.whole->type != TAL_DICT || !i.is_atom() || !q_keys_of({uintptr_t(x.whole), 0}))
        return {};
    return brief::look(on_registers::item_of({uintptr_t(x.whole), 0}, {i.kind, i.payload}));
}

// As far as the pattern is a plain text.
part replaced(const part& x, const part& of, const part& by, brief_room& room) {
    if (x.kind != part::text || !has_letters(of) || !has_letters(by)) return {};
    const std::string_view text = x.view(), old = letters_of(of), made = letters_of(by);
    const auto is_pattern = [](char c) { return c == '*' || c == '?' || c == '['; };
    if (old.empty() || std::ranges::any_of(old, is_pattern)) return {};
    size_t found = 0;
    for (size_t at = 0; (at = find_bytes(text, at, old)) != text.npos; at += old.size()) ++found;
    if (!found) return x;
    return written(text.size() + found * made.size() - found * old.size(), room, [&](char* to) {
        size_t copied = 0;
        for (size_t at = 0; (at = find_bytes(text, at, old)) != text.npos; at = copied) {
            to = add(add(to, text.substr(copied, at - copied)), made);
            copied = at + old.size();
        }
        return add(to, text.substr(copied));
    });
}

// ---- comparisons ----

template <tal_op Op, class T>
bool holds(T a, T b) {
    if constexpr (Op == tal_op::eq) return a == b;
    if constexpr (Op == tal_op::ne) return a != b;
    if constexpr (Op == tal_op::lt) return a < b;
    if constexpr (Op == tal_op::le) return a <= b;
    if constexpr (Op == tal_op::gt) return a > b;
    return a >= b;
}
template <tal_op Op>
part compare(const brief_node& self, brief_room& room) {
    const part y = kid(self, 1, room), x = kid(self, 0, room);
    const bool same = Op == tal_op::eq || Op == tal_op::ne;
    if (x.kind == y.kind && (x.kind == val::c8 || x.kind == val::i64 || (same && x.kind == val::sym)))
        return of_truth(holds<Op>(x.payload, y.payload));
    if (x.is_atom() && y.is_atom()) {
        val yes;
        return self.verb(val(q_out{x.kind, x.payload}), val(q_out{y.kind, y.payload}), yes) && yes.is(val::b8)
                   ? of_truth(yes.bits())
                   : part();
    }
    if (x.kind != part::text || y.kind != val::c8) return {};
    uint8_t* const all = room.take<uint8_t>(x.size);
    if (!all) return {};
    const auto letter = uint8_t(y.payload);
    std::ranges::transform(x.view(), all, [letter](char c) { return holds<Op>(uint8_t(c), letter); });
    return of_flags(all, x.size);
}

} // namespace

namespace brief {

part look(q_out x) {
    if (x.word < val::boxed) return part::atom(x.word, x.payload);
    if (on_registers::is_row(x)) return {};
    auto* const v = reinterpret_cast<tal_t*>(x.word);
    if (v->type < 0 || v->type > TAL_DICT) return {};
    if (q_plain_vector(x) && v->len <= most_bytes) {
        if (v->type == TAL_CHARV) return part::of(chars_of(v));
        if (v->type == TAL_I64 && !v->attrs) return of_numbers(tal_data<int64_t>(v), size_t(v->len));
    }
    part whole = of_long(0);
    return whole.kind = part::value, whole.whole = v, whole;
}

ref value_of(const part& x) {
    switch (x.kind) {
    case val::none: return {};
    case part::text: return tal_charv(x.view());
    case part::value: return share(x.whole);
    case part::list:
        if (x.size >= long_texts) return {};
        return q_short_list(x.size, [&](int64_t i) {
            ref made = value_of(x.items[i]);
            return made ? std::move(made) : tal_error("limit", nullptr);
        });
    case part::longs:
    case part::flags: {
        ref made = tal_vec_of_len(x.kind == part::longs ? TAL_I64 : TAL_B8, x.size);
        if (made.failed()) return made;
        tal_copy(made.get() + 1, x.numbers, x.size * uint64_t(tal_width(made)));
        if (x.kind == part::longs) tal_vec_mark_nulls(made);
        return made;
    }
    default: return val(q_out{x.kind, x.payload}).box();
    }
}

// The letters may be those that lie there.
bool put_over(const part& text, ref& room) {
    q_items_over made(room, TAL_CHARV, text.size);
    if (made.failed()) return false;
    if (text.size <= 16) copy_few(made.items<char>(), text.letters, text.size);
    else std::memmove(made.items<char>(), text.letters, text.size);
    return made.done();
}

part local(const brief_node& self, brief_room& room) { return room.locals[self.slot]; }
part constant(const brief_node& self, brief_room&) { return self.constant; }
part global(const brief_node& self, brief_room&) { // whose place the steps behind have found
    return self.cell->epoch == q_env_epoch && *self.cell->slot ? look(look_at(*self.cell->slot)) : part();
}
part assign(const brief_node& self, brief_room& room) { return room.locals[self.slot] = kid(self, 0, room); }
part statements(const brief_node& self, brief_room& room) {
    part last;
    for (int i = 0; i < self.count; ++i)
        if (!(last = kid(self, i, room)).kind) break;
    return last;
}
part choose(const brief_node& self, brief_room& room) {
    int i = 0;
    for (; i + 1 < self.count; i += 2) {
        const part yes = kid(self, i, room);
        if (yes.kind != val::b8) return {};
        if (yes.payload) return kid(self, i + 1, room);
    }
    return kid(self, i, room);
}
part collect(const brief_node& self, brief_room& room) {
    part* const all = room.take<part>(size_t(self.count));
    for (int i = self.count; all && i-- > 0;) all[i] = kid(self, i, room);
    return all ? collected(all, size_t(self.count), room) : part();
}
part of_word(const brief_node& self, brief_room& room) {
    const part x = kid(self, 0, room);
    return x.kind ? self.word(x, room) : part();
}
part of_pair(const brief_node& self, brief_room& room) {
    const part y = kid(self, 1, room);
    const part x = y.kind ? kid(self, 0, room) : part();
    return x.kind ? self.pair(x, y, room) : part();
}
part index(const brief_node& self, brief_room& room) {
    const part i = kid(self, 1, room);
    const part x = i.kind ? kid(self, 0, room) : part();
    return x.kind ? at_place(x, i, room) : part();
}
static part answered(val made) { return made.is_boxed() ? part() : part::atom(made.look().word, made.bits()); }
part of_number(const brief_node& self, brief_room& room) {
    const part x = kid(self, 0, room);
    return x.is_atom() ? answered(self.quick({x.kind, x.payload})) : part();
}
part of_quick_pair(const brief_node& self, brief_room& room) {
    const part y = kid(self, 1, room);
    const part x = y.is_atom() ? kid(self, 0, room) : part();
    return x.is_atom() ? answered(self.both({x.kind, x.payload}, {y.kind, y.payload})) : part();
}
part of_verb(const brief_node& self, brief_room& room) {
    const part y = kid(self, 1, room);
    const part x = y.is_atom() ? kid(self, 0, room) : part();
    val made;
    if (!x.is_atom()) return {};
    const bool done = self.verb(val(q_out{x.kind, x.payload}), val(q_out{y.kind, y.payload}), made);
    return done ? answered(std::move(made)) : part();
}

part decimals(const brief_node& self, brief_room& room) {
    const part x = kid(self, 1, room), n = kid(self, 0, room);
    char* const to = x.kind == val::f64 && n.kind == val::i64 && n.payload >= 0 ? room.take<char>(32) : nullptr;
    const std::string_view text =
        to ? tal_few_decimals(n.payload, std::bit_cast<double>(x.payload), std::span<char, 32>(to, 32)) : "";
    return text.empty() ? part() : part::of(text);
}

part replace(const brief_node& self, brief_room& room) {
    part given[3];
    for (int i = 3; i-- > 0;)
        if (!(given[i] = kid(self, i, room)).kind) return {};
    return replaced(given[0], given[1], given[2], room);
}
part replace_all(const brief_node& self, brief_room& room) {
    part given[3];
    for (int i = 3; i-- > 0;)
        if (!(given[i] = kid(self, i, room)).kind) return {};
    const int64_t n = count_of(given[1]);
    if (n < 1 || n > few_items || count_of(given[2]) != n) return {};
    part text = given[0];
    for (int64_t i = 0; i < n && text.kind; ++i) text = replaced(text, item(given[1], i), item(given[2], i), room);
    return text;
}

part each(const brief_node& self, brief_room& room) {
    const part all = kid(self, 0, room);
    if (!all.kind) return {};
    union own_locals {
        part all[brief_room::most_locals];
        own_locals() {}
    } own;
    part* const outside = std::exchange(room.locals, own.all);
    const part answers = each_item(all, room, [&](const part& x) {
        part* const known = self.known && x.kind == val::c8 ? self.known + x.payload : nullptr;
        if (known && known->kind) return *known;
        own.all[0] = x;
        const part answer = kid(self, 1, room);
        if (known && (answer.is_atom() || (answer.kind == part::text && !room.has(answer.letters)))) *known = answer;
        return answer;
    });
    room.locals = outside;
    return answers;
}
part each_word(const brief_node& self, brief_room& room) {
    const part all = kid(self, 0, room);
    return all.kind ? each_item(all, room, [&](const part& x) { return self.word(x, room); }) : part();
}
part each_right(const brief_node& self, brief_room& room) {
    const part all = kid(self, 1, room), x = kid(self, 0, room);
    return all.kind && x.kind ? each_item(all, room, [&](const part& y) { return self.pair(x, y, room); }) : part();
}
part each_left(const brief_node& self, brief_room& room) {
    const part y = kid(self, 1, room), all = kid(self, 0, room);
    return all.kind && y.kind ? each_item(all, room, [&](const part& x) { return self.pair(x, y, room); }) : part();
}

brief_fn comparison(tal_op op) {
    using enum tal_op;
    constexpr brief_fn all[] = {compare<eq>, compare<ne>, compare<lt>, compare<le>, compare<gt>, compare<ge>};
    return is_compare(op) ? all[int(op) - int(eq)] : nullptr;
}

brief_word word_of(std::string_view name) {
    static constexpr std::pair<std::string_view, brief_word> all[] = {{"upper", changed<to_upper>},
                                                                      {"lower", changed<in_lower_case>},
                                                                      {"string", string},
                                                                      {"trim", trimmed<trim>},
                                                                      {"ltrim", trimmed<trim_start>},
                                                                      {"rtrim", trimmed<trim_end>},
                                                                      {"reverse", reversed},
                                                                      {"first", end_of<false>},
                                                                      {"last", end_of<true>},
                                                                      {"count", count},
                                                                      {"enlist", enlisted},
                                                                      {"raze", razed},
                                                                      {"not", opposite},
                                                                      {"where", places},
                                                                      {"key", side_of<0>},
                                                                      {"value", side_of<1>}};
    const auto* const known = std::ranges::find(all, name, &std::pair<std::string_view, brief_word>::first);
    return known == std::end(all) ? nullptr : known->second;
}
brief_pair pair_of(std::string_view name) {
    static constexpr std::pair<std::string_view, brief_pair> all[] = {
        {",", join}, {"#", take},   {"_", drop},  {"vs", apart}, {"sv", together},
        {"?", find}, {"in", among}, {"~", match}, {"$", cast},   {"@", at_place}};
    const auto* const known = std::ranges::find(all, name, &std::pair<std::string_view, brief_pair>::first);
    return known == std::end(all) ? nullptr : known->second;
}

} // namespace brief
