// Expressions that are tried with two values at once, before the steps that do the same in parts: where that is quick, nothing
// is made on the way.
#include "qlang/run/quick_words.h"
#include "qlang/run/registers.h"
#include "qlang/run/short_lists.h"
#include "qlang/run/translation.h"

namespace on_registers {

// f(a, b) with the registers of both, which adds the steps that do the same in parts, the last one to `to`.
template <class F>
int translation::in_pair(const q_node* const* x, const q_node& y, const called& what, int want, F&& f, int op) {
    // The result register is taken before either operand is worked out, so the quick try and the
    // steps in parts write to the same place. The count of temporaries is noted earlier still, for
    // after_pair.
    const int before = temporary, to = want < 0 ? new_register() : want; // both ways lead there
    // The right operand goes first, as q evaluates from right to left. A negative b skips x and
    // becomes a, so one test below covers a failure of either.
    const int b = kept(expression(y), x), a = b < 0 ? b : expression(**x);
    if (a < 0) return a;
    // The try has to stand before the steps of f, and after_pair gets its place once they are all
    // written.
    const int on = tries_pair(to, a, b, what, op);
    f(a, b, to);
    return after_pair(on, to, want, before);
}

// For a word on the result of a verb, as in sum a*b: the quick way gets a and b, the parts make
// a*b first and then call the word on it. The verb must have a row with a dyadic form, which is
// not checked here.
int translation::word_on_verb(const q_node& n, q_quick_pair both, int want) {
    const q_node& verb = *n.kids[1];
    const auto parts = [&](int a, int b, int to) {
        const size_t first = steps.size();
        const int made = one_step(verbs + int(*verb.row->dyadic.op), -1, a, b);
        done_by(verb, first);
        called_word(n, made, to);
    };
    return in_pair(verb.kids + 1, *verb.kids[2], {.node = &n, .pair = both}, want, parts, folded);
}

int translation::razes_each(const q_node& n, int want) {
    const int before = temporary, to = want < 0 ? new_register() : want;
    // Only while the operand is translated does razed point at it. The outer value comes back
    // before the test for failure, so that an early return can't leave it changed.
    const q_node* const outside = std::exchange(razed, n.kids[1]);
    const int a = expression(*n.kids[1]);
    razed = outside;
    if (a < 0) return a;
    // There is one operand only, so its register is given twice.
    const int on = tries_pair(to, a, a, {.node = &n, .fused = registers_of::razes}, attempt);
    called_word(n, a, to);
    return after_pair(on, to, want, before);
}

// Takes a word on names in key d, where the names are a constant. For other shapes it returns
// nowhere before any step is added.
int translation::names_among_keys(const q_node& n, int want) {
    const q_node& in = *n.kids[1];
    const bool seeks = in.count == 3 && is_word(in, "in") && in.kids[1]->kind == Q_RUN_CONST;
    const bool among_keys = seeks && inner_name(*in.kids[2]) == "key";
    const q_quick_pair both = among_keys ? q_names_among_keys(run::word_in_q(n)) : nullptr;
    if (!both) return nowhere;
    points.back().puts_off |= !calling(); // what has no keys
    const auto parts = [&](int names, int dict, int to) {
        const size_t first = steps.size();
        const int made = one_step(has, -1, names, dict);
        emit(aside, 0, 0, call_number({&in}));
        done_by(in, first);
        called_word(n, made, to);
    };
    // The operand is the dictionary itself, not key d, so its keys are not taken out first.
    return in_pair(in.kids + 1, *in.kids[2]->kids[1], {.node = &n, .pair = both}, want, parts);
}

int translation::text_behind(const q_node& n, int want) {
    const q_node& text = *n.kids[2];
    const auto parts = [&](int x, int y, int to) {
        const size_t first = steps.size();
        const int made = called_word(text, y, -1);
        done_by(text, first);
        called_pair(n, x, made, to);
    };
    return in_pair(n.kids + 1, *text.kids[1], {.node = &n, .pair = run::text_behind}, want, parts);
}

int translation::name_of_two(const q_node& n, int want) {
    const q_node& names = *n.kids[2];
    const auto parts = [&](int x, int y, int to) {
        const size_t first = steps.size();
        const int made = called_pair(names, x, y, -1);
        done_by(names, first);
        // The left side must be a constant: it is no operand of the pair, and the quick way can
        // reach it only through the node.
        called_pair(n, constant(look_at(n.kids[1]->value)), made, to);
    };
    return in_pair(names.kids + 1, *names.kids[2], {.node = &n, .pair = run::name_of_two}, want, parts);
}

int translation::put_first(const q_node& n, int want) {
    const auto parts = [&](int x, int y, int to) {
        const int list = one_step(collect, -1, 0, 1);
        emit(aside, x);
        called_pair(n, list, y, to);
    };
    return in_pair(n.kids[1]->kids + 1, *n.kids[2], {.node = &n, .fused = registers_of::puts_first}, want, parts);
}

// Matches x where 2<count each x and the like. Each test guards the next, so op is read only once
// beside_number has found a side. The number counts only if the result isn't null.
q_quick_pair translation::kept_by_length(const q_node& n, int& number) const {
    const bool chooses = n.count == 2 && n.kids[0]->kind == Q_RUN_LOCAL && inner_name(*n.kids[1]) == "where";
    const q_node* const verb = chooses ? n.kids[1]->kids[1] : nullptr;
    tal_op op;
    const q_node* const lengths = verb && q_quick_of(*verb) ? beside_number(*verb, op, number) : nullptr;
    const iteration each = lengths && is_compare(op) ? iteration_of(*lengths) : iteration{};
    const bool plain = each.iter == Q_EACH && each.count == 1 && !each.part && each.f->kind == Q_RUN_CONST;
    const q_op_row* const word = plain ? q_registry_operand_row(each.f->value) : nullptr;
    const bool counts = word && word->monadic.name == std::string_view("count");
    // The list counted must be the local that is indexed: with count each y the lengths would
    // belong to another list.
    const bool same = counts && each.args[0]->kind == Q_RUN_LOCAL && each.args[0]->slot == n.kids[0]->slot;
    return same ? q_kept_by_length(op) : nullptr;
}

} // namespace on_registers
