/*
 * Evaluates small trees of brief_node on parts, which hold an atom or point at items where they
 * lie, so that steps in between need no values of their own. look() turns a value into a part,
 * each node's run asks its kids through kid(), and value_of() makes a real value of a part. The
 * brief_room that all of them share holds the locals and the memory for new items. A part without
 * a kind means that a step gave up; it is passed upwards, and the ordinary steps have to do the
 * work. Operands mostly run from right to left, as in q.
 */
#include "qlang/run/brief_texts.h"

#include "ops/rows/texts.h"
#include "qlang/run/brief_parts.h"
#include "qlang/run/short_lists.h"
#include "qlang/run/short_operands.h"
#include "runtime/numbers.h"

using namespace brief;

namespace {

// Locals are so common that they are read here without a call through the pointer.
[[gnu::always_inline]] inline part kid(const brief_node& of, int i, brief_room& room) {
    const brief_node& one = *of.kids[i];
    return one.run == brief::local ? room.locals[one.slot] : one.run(one, room);
}
// A boxed result has no place in an atom. It is released here, and the step gives up.
part answered(val made) { return made.is_boxed() ? part() : part::atom(made.look().word, made.bits()); }
part of_atoms(q_quick_fn verb, const part& x, const part& y) {
    val made;
    return verb(val(q_out{x.kind, x.payload}), val(q_out{y.kind, y.payload}), made) ? answered(std::move(made))
                                                                                    : part();
}

// The answers for each two items, one of which may be an atom.
template <tal_op Op, class Item>
part on_items(const part& x, const part& y, brief_room& room) {
    using short_items::answer_for;
    using made = decltype(answer_for<Op>(Item{}, Item{}));
    // An atom is read from its own payload, so the sides point into x and y and last no longer
    // than these. The flag tells side whether there is more than one item to step through.
    const auto side = [](const part& x) { // where they lie
        const void* const first = x.is_atom() ? static_cast<const void*>(&x.payload) : x.letters;
        return short_items::side<Item>(static_cast<const Item*>(first), !x.is_atom());
    };
    const short_items::side<Item> a = side(x), b = side(y);
    // on_two() lets two vectors in only if their sizes match, so the size of either will do.
    const uint32_t n = x.is_atom() ? y.size : x.size;
    made* const all = room.take<made>(n);
    const auto is_null = [](const part& x) { return x.kind == val::i64 && x.payload == INT64_MIN; };
    // Null longs are left to the ordinary steps: value_of() sets no attribute for them in a
    // vector. The same flag covers a room that is full. Comparisons yield truths and need no such
    // test.
    bool nulls = !all || (!is_compare(Op) && (is_null(x) || is_null(y)));
    for (uint32_t i = 0; all && i < n; ++i) {
        all[i] = answer_for<Op>(a[i], b[i]);
        if constexpr (!is_compare(Op)) nulls |= all[i] == INT64_MIN;
    }
    if (nulls) return {};
    if constexpr (is_compare(Op)) return of_flags(all, n);
    else return of_numbers(all, n);
}
template <tal_op Op>
part on_two(const part& x, const part& y, q_quick_fn verb, brief_room& room) {
    // Names are compared by their ids, which tell whether two are the same but not which comes
    // first. Hence only = and <> take them here.
    constexpr bool same = Op == tal_op::eq || Op == tal_op::ne;
    if constexpr (is_compare(Op)) {
        if (x.kind == y.kind && (x.kind == val::i64 || (same && x.kind == val::sym)))
            return of_truth(short_items::answer_for<Op>(x.payload, y.payload));
        const auto letter = [](const part& one) { return ordered_letter{uint8_t(one.payload)}; };
        if (x.kind == val::c8 && y.kind == val::c8) return of_truth(short_items::answer_for<Op>(letter(x), letter(y)));
    }
    if (x.is_atom() && y.is_atom()) return of_atoms(verb, x, y);
    const part &many = x.is_atom() ? y : x, &other = x.is_atom() ? x : y;
    if (is_list(many) && other.is_atom())
        return each_item(many, room, [&](const part& one) {
            // The address tells which side the list was on, as order matters for - and <. In
            // 10-(1;2 3) the list is y, so 10 stays on the left, giving 9 and 8 7.
            return &many == &x ? on_two<Op>(one, y, verb, room) : on_two<Op>(x, one, verb, room);
        });
    // Vectors of different kinds or lengths are not matched up here, nor is an error made for
    // them.
    if (!other.is_atom() && (many.kind != other.kind || many.size != other.size)) return {};
    const auto are = [&](uint32_t kind, uintptr_t atom) {
        return many.kind == kind && (other.kind == kind || other.kind == atom);
    };
    if (are(part::longs, val::i64)) return on_items<Op, int64_t>(x, y, room);
    if constexpr (same)
        if (are(part::names, val::sym)) return on_items<Op, uint32_t>(x, y, room);
    // Letters and flags are only compared. Arithmetic on them falls through to the empty part.
    if constexpr (is_compare(Op)) {
        if (are(part::text, val::c8)) return on_items<Op, ordered_letter>(x, y, room);
        if (are(part::flags, val::b8)) return on_items<Op, uint8_t>(x, y, room);
    }
    return {};
}
template <tal_op Op>
part quick_verb(const brief_node& self, brief_room& room) {
    // If the right operand gives up, the left one does not run at all.
    const part y = kid(self, 1, room), x = y.kind ? kid(self, 0, room) : part();
    return x.kind ? on_two<Op>(x, y, self.verb, room) : part();
}

// Whether the name of a word that is written in q still means that. The steps behind find out anew where names have changed.
bool is_meant(const brief_node& self) {
    const q_node* const name = self.named;
    if (!name) return true;
    const bool variable = name->run == run::global;
    // The slot found for a global counts only while the epoch is the same; after a change of names
    // it could stand for something else.
    if (variable && name->cell.epoch != q_env_epoch) return false;
    const tal_t* const f = variable ? *name->cell.slot : name->value;
    const q_code* const code = f && f->type == TAL_QFN ? q_known_code(f) : nullptr;
    return code && code->quick == self.meant;
}

} // namespace

namespace brief {

// The part only borrows the value, which has to outlive it. Short vectors in plain form become
// parts of their kind; long ones and those with other attributes stay whole as part::value, for
// words that can deal with them.
part look(q_out x) {
    if (x.word < val::boxed) return part::atom(x.word, x.payload);
    if (on_registers::is_row(x)) return {};
    auto* const v = reinterpret_cast<tal_t*>(x.word);
    if (v->type < 0 || v->type > TAL_DICT) return {};
    if (q_plain_vector(x) && v->len <= most_bytes) {
        if (v->type == TAL_CHARV) return part::of(chars_of(v));
        if (v->type == TAL_B8 && !v->attrs) return of_flags(tal_data<uint8_t>(v), size_t(v->len));
        if (v->type == TAL_I64 && !v->attrs) return of_numbers(tal_data<int64_t>(v), size_t(v->len));
    }
    if (q_is_nothing(x)) return of_list(nullptr, 0);
    if (v->type == TAL_SYM && q_plain_names(x) && (v->attrs & TAL_ATTR_SYM_WIDTH) == TAL_SYM_W32 &&
        v->len <= most_bytes)
        return of_names(tal_data<uint32_t>(v), size_t(v->len));
    part whole = of_long(0);
    return whole.kind = part::value, whole.whole = v, whole;
}

// The answer is owned and independent of the room, as all items are copied; a whole value is
// shared instead. An empty ref says that no value could be made.
ref value_of(const part& x) {
    switch (x.kind) {
    case val::none: return {};
    case part::text: return tal_charv(x.view());
    case part::value: return share(x.whole);
    case part::list:
        if (x.size >= long_texts) return {};
        return q_short_list(x.size, [&](int64_t i) {
            ref made = value_of(x.items[i]);
            // The list builder is given an error in place of an empty ref, so that an item which
            // cannot be made stops the list.
            return made ? std::move(made) : tal_error("limit", nullptr);
        });
    case part::longs:
    case part::flags: {
        ref made = tal_vec_of_len(x.kind == part::longs ? TAL_I64 : TAL_B8, x.size);
        if (made.failed()) return made;
        // numbers and truths share their place in the part, so one copy serves both: three longs
        // take 24 bytes, three flags take 3.
        tal_copy(made.get() + 1, x.numbers, x.size * uint64_t(tal_width(made)));
        return made;
    }
    case part::names: {
        ref made = tal_column_new(TAL_SYM, x.size);
        if (made.failed()) return made;
        std::copy_n(x.ids, x.size, tal_data<uint32_t>(made));
        // Id 0 is the null name, and a vector that contains it has to say so in its attributes.
        if (std::find(x.ids, x.ids + x.size, uint32_t{0}) != x.ids + x.size) made->attrs |= TAL_ATTR_HAS_NULLS;
        return made;
    }
    case part::entries: {
        ref keys = value_of(x.items[0]), values = value_of(x.items[1]);
        if (!keys || !values || keys.failed() || values.failed()) return {};
        return tal_dict_new(std::move(keys), std::move(values));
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
    // The first statement that gives up ends the run, as later ones may read a local it should
    // have set.
    for (int i = 0; i < self.count; ++i)
        if (!(last = kid(self, i, room)).kind) break;
    return last;
}
// Answers nothing after 256 rounds, even where the condition would have become false later.
part loop(const brief_node& self, brief_room& room) {
    constexpr int most = 256; // so few that nobody has to stop it
    for (int rounds = 0; rounds < most; ++rounds) {
        const part yes = kid(self, 0, room);
        if ((yes.kind != val::b8 && yes.kind != val::i64) || yes.payload == type_row<TAL_I64>::null()) return {};
        // The false condition is itself the answer. It has a kind, so statements() goes on with
        // what follows the loop.
        if (!yes.payload) return yes;
        for (int i = 1; i < self.count; ++i)
            if (!kid(self, i, room).kind) return {};
    }
    return {};
}
// Conditions are at even places, each before its branch, and the last kid stands alone. With five
// kids, 0 and 2 are asked, and kid 4 is taken if both are false. Unlike loop(), this takes
// booleans only.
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
    // The last item runs first, as an item further left may use a local that it assigns.
    for (int i = self.count; all && i-- > 0;) all[i] = kid(self, i, room);
    return all ? collected(all, size_t(self.count), room) : part();
}
part of_word(const brief_node& self, brief_room& room) {
    const part x = kid(self, 0, room);
    return x.kind && is_meant(self) ? self.word(x, room) : part();
}
part chain(const brief_node& self, brief_room& room) {
    part* const all = room.take<part>(size_t(self.count));
    // All operands are gathered before join(), so that `x,y,z` is written once and not copied for
    // each comma.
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
// Neither the places nor the other items are made.
template <bool Last>
static part end_where(const brief_node& self, brief_room& room) {
    const part yes = kid(self, 1, room), x = yes.kind == part::flags ? kid(self, 0, room) : part();
    if (!x.kind) return {};
    const std::string_view all(yes.letters, yes.size);
    // Flags are bytes of 0 and 1, so a search for the byte 1 finds the place. For 0 1 1 over 5 6 7
    // the first is at 1, giving 6, and the last at 2, giving 7.
    const size_t at = Last ? all.rfind(char(1)) : all.find(char(1));
    // Where no flag is set, npos becomes -1 and fails the first test. count_of() is -1 for an
    // atom, which fails the second.
    return int64_t(at) >= 0 && int64_t(at) < count_of(x) ? item(x, int64_t(at)) : part();
}
part first_where(const brief_node& self, brief_room& room) { return end_where<false>(self, room); }
part last_where(const brief_node& self, brief_room& room) { return end_where<true>(self, room); }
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
    return x.is_atom() ? of_atoms(self.verb, x, y) : part();
}

static short_items::operand side_of(const part& x) {
    // A count of 0 marks an atom for the folds, so an empty vector must not reach them as one;
    // kind none turns it away.
    if (!x.is_atom() && !x.size) return {nullptr, val::none, 0, false}; // where atoms have a count of 0
    switch (x.kind) {
    case part::text: return {x.letters, val::c8, x.size, false};
    case part::flags: return {x.truths, val::b8, x.size, false};
    case part::longs: return {x.numbers, val::i64, x.size, false};
    default: break;
    }
    const bool real = x.kind == val::f64;
    const bool null = real ? std::isnan(std::bit_cast<double>(x.payload)) : x.payload == type_row<TAL_I64>::null();
    // The operand points into x, so the part has to live until the fold is done.
    return {&x.payload, x.is_atom() ? x.kind : uintptr_t(val::none), 0, null};
}
part of_fold(const brief_node& self, brief_room& room) {
    const part y = kid(self, 1, room), x = y.kind ? kid(self, 0, room) : part();
    return x.kind && is_meant(self) ? answered(self.folds->of_sides(side_of(x), side_of(y))) : part();
}
part of_fold_at(const brief_node& self, brief_room& room) {
    const part i = kid(self, 2, room), all = i.kind ? kid(self, 1, room) : part();
    // As an unsigned number a negative place becomes huge, so one comparison covers both ends.
    const auto is_there = [&all](int64_t at) { return uint64_t(at) < all.size; };
    const bool there = i.kind == part::longs && all.kind == part::longs && i.size &&
                       std::all_of(i.numbers, i.numbers + i.size, is_there);
    const part x = all.kind ? kid(self, 0, room) : part();
    if (!x.kind || !is_meant(self)) return {};
    // With each place known to exist, the fold picks the items itself. Otherwise at_place() first
    // makes a vector of them.
    if (there && x.kind == val::i64) return answered(self.folds->at_places(x.payload, all.numbers, i.numbers, i.size));
    const part y = at_place(all, i, room);
    return y.kind ? answered(self.folds->of_sides(side_of(x), side_of(y))) : part();
}

part decimals(const brief_node& self, brief_room& room) {
    const part x = kid(self, 1, room), n = kid(self, 0, room);
    // The text is written into 32 letters of the room, so it outlives this step. An empty text
    // means that the number was not written.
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
    // Each replacement works on the result of the one before: "ab" with "ab" replaced by "bc" goes
    // to "bb" and then "cc".
    for (int64_t i = 0; i < n && text.kind; ++i) text = replaced(text, item(given[1], i), item(given[2], i), room);
    return text;
}

part call(const brief_node& self, brief_room& room) {
    // The last argument fills the place named by slot, and the others close up around it. With
    // three arguments and slot 0, kid 2 goes to local 0, kid 0 to local 1 and kid 1 to local 2.
    const int body = self.count - 1, last = body - 1, open = self.slot;
    // The empty constructor leaves the places unset, which saves clearing them all for each call.
    union own_locals {
        part all[brief_room::most_locals];
        own_locals() {}
    } own;
    if (!(own.all[open] = kid(self, last, room)).kind) return {};
    for (int i = last; i-- > 0;)
        if (!(own.all[i + (i >= open)] = kid(self, i, room)).kind) return {};
    // The locals are switched only now, as the arguments had to be read with those of the caller.
    // They are put back even where the body gives up.
    part* const outside = std::exchange(room.locals, own.all);
    const part answer = kid(self, body, room);
    room.locals = outside;
    return answer;
}
// What a function answers for letters all of which it has been asked for before.
static part known_answers(const brief_node& self, const part& text, brief_room& room) {
    const char* const letters = text.letters;
    const uint32_t size = text.size;
    part* const all = size ? room.take<part>(size) : nullptr;
    for (uint32_t i = 0; all && i < size; ++i)
        if (!(all[i] = self.known[uint8_t(letters[i])]).kind) return {};
    return all ? collected(all, size, room) : part();
}
part each(const brief_node& self, brief_room& room) {
    part& local = room.locals[self.slot];
    if (const part known = self.known && local.kind == part::text ? known_answers(self, local, room) : part();
        known.kind)
        return known;
    // The body finds its item in the local, which is overwritten each time, so the whole is kept
    // here and put back at the end.
    const part all = local;
    const part answers = each_item(all, room, [&](const part& x) {
        part* const known = self.known && x.kind == val::c8 ? self.known + x.payload : nullptr;
        if (known && known->kind) return *known;
        local = x;
        char* const before = room.taken();
        const part answer = kid(self, 0, room);
        // An atom carries its answer with it, so the memory its making took can be used again for
        // the next item.
        if (answer.is_atom()) room.give_back(before);
        // The table outlives the room, so a text that lies in the room may not be remembered.
        if (known && (answer.is_atom() || (answer.kind == part::text && !room.has(answer.letters)))) *known = answer;
        return answer;
    });
    return local = all, answers;
}
part converge(const brief_node& self, brief_room& room) {
    constexpr int most = 256;
    part& local = room.locals[self.slot];
    const part first = local;
    for (int rounds = 0; rounds < most; ++rounds) {
        const part next = kid(self, 0, room);
        const part same = match(next, local, room), begins = match(next, first, room);
        if (!same.kind || !begins.kind) return {};
        // Ends when a round changes nothing or comes back to the start, and answers the value
        // before that round. With 1-x from 0, the rounds give 1 and then 0, so the answer is 1.
        // The local gets its first value back.
        if (same.payload || begins.payload) return std::exchange(local, first);
        local = next;
    }
    return {};
}
part each_word(const brief_node& self, brief_room& room) {
    const part all = kid(self, 0, room);
    return all.kind && is_meant(self) ? each_item(all, room, [&](const part& x) { return self.word(x, room); })
                                      : part();
}
part each_right(const brief_node& self, brief_room& room) {
    // The right operand runs first although it is the one gone through; x is then the same for
    // each item.
    const part all = kid(self, 1, room), x = kid(self, 0, room);
    return all.kind && x.kind ? each_item(all, room, [&](const part& y) { return self.pair(x, y, room); }) : part();
}
part each_left(const brief_node& self, brief_room& room) {
    const part y = kid(self, 1, room), all = kid(self, 0, room);
    return all.kind && y.kind ? each_item(all, room, [&](const part& x) { return self.pair(x, y, room); }) : part();
}

brief_fn verb_of(tal_op op) {
    using enum tal_op;
    switch (op) {
    case add: return quick_verb<add>;
    case sub: return quick_verb<sub>;
    case mul: return quick_verb<mul>;
    case eq: return quick_verb<eq>;
    case ne: return quick_verb<ne>;
    case lt: return quick_verb<lt>;
    case le: return quick_verb<le>;
    case gt: return quick_verb<gt>;
    case ge: return quick_verb<ge>;
    // The remaining verbs take atoms only, so with a vector they give up.
    default: return of_verb;
    }
}

} // namespace brief
