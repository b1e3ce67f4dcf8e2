#include "qlang/run/brief_texts.h"

#include "ops/rows/texts.h"
#include "qlang/run/brief_parts.h"
#include "qlang/run/short_lists.h"
#include "qlang/values/word_row.h"
#include "runtime/numbers.h"

using namespace brief;

namespace {

part kid(const brief_node& of, int i, brief_room& room) { return of.kids[i]->run(*of.kids[i], room); }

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
    const part &many = x.is_atom() ? y : x, &one = x.is_atom() ? x : y;
    const auto flags = [&](const auto* items, auto other) {
        uint8_t* const all = room.take<uint8_t>(many.size);
        for (uint32_t i = 0; all && i < many.size; ++i)
            all[i] = &many == &x ? holds<Op>(items[i], other) : holds<Op>(other, items[i]);
        return all ? of_flags(all, many.size) : part();
    };
    if (many.kind == part::text && one.kind == val::c8)
        return flags(reinterpret_cast<const uint8_t*>(many.letters), uint8_t(one.payload));
    return many.kind == part::longs && one.kind == val::i64 ? flags(many.numbers, one.payload) : part();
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
part chain(const brief_node& self, brief_room& room) {
    part* const all = room.take<part>(size_t(self.count));
    for (int i = self.count; all && i-- > 0;)
        if (!(all[i] = kid(self, i, room)).kind) return {};
    return all ? join(all, self.count, room) : part();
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
part any_or_all(const brief_node& self, brief_room& room) {
    static const q_quick_word any = run::quick_way_of(q_ops_find("any")), all = run::quick_way_of(q_ops_find("all"));
    const bool known = self.call->kids[0]->cell.epoch == q_env_epoch;
    const q_quick_word meant = known ? run::quick_word_in_q(*self.call) : nullptr;
    const part x = meant && (meant == any || meant == all) ? kid(self, 0, room) : part();
    if (x.kind != part::flags || !x.size) return {};
    const bool other = meant == any; // the one that decides
    return of_truth((std::find(x.truths, x.truths + x.size, other) != x.truths + x.size) == other);
}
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

} // namespace brief
