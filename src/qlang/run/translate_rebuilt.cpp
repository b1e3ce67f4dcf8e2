// Functions that answer their state anew: `{(x[0]+y;x[1],y)}` and `{[t;v](t 0;put[t 1;v];t 2)}`. Where x is such a list, and
// nobody else has it, the answer is x itself with other items in it; and what is called may change the one that it is given
// where that lies.
#include "qlang/run/protected_call.h"
#include "qlang/run/queries.h"
#include "qlang/run/translation.h"

namespace on_registers {

int translation::item_asked(const q_node& n, int slot) {
    const bool one = n.by_head && n.count == 2 && n.kids[0]->kind == Q_RUN_LOCAL && n.kids[0]->slot == slot;
    const tal_t* const at = one && n.kids[1]->kind == Q_RUN_CONST ? n.kids[1]->value : nullptr;
    return at && is_plain_long(at) && uint64_t(at->i64) < most_rebuilt ? int(at->i64) : -1;
}

void translation::note_items(const q_node& n) {
    if (n.kind == Q_RUN_CONST) return;
    const int slot = n.kind == Q_RUN_OTHER && n.count == 2 && n.kids ? n.kids[0]->slot : -1;
    if (const int at = slot >= 0 && slot < most_locals ? item_asked(n, slot) : -1; at >= 0) {
        uint8_t& once = apart.once[slot];
        if (once >> at & 1) apart.again[slot] |= uint8_t(1 << at);
        once |= uint8_t(1 << at);
        return;
    }
    if (run::query_in(n) || calls_any_word(n)) apart.whole = ~0u; // which may find locals by their names
    if (n.slot >= 0 && n.slot < most_locals) apart.whole |= 1u << n.slot;
    if (n.kids) std::for_each_n(n.kids, n.count, [this](auto* kid) { note_items(*kid); });
}

void translation::take_apart(const q_node& n) {
    apart = {};
    if (!is_function) return;
    note_items(n);
    for (int slot = 0; slot < most_locals && apart.slot < 0; ++slot)
        if (apart.once[slot] && !(apart.whole >> slot & 1)) apart.slot = slot;
}

bool translation::rebuilds(const q_node& n) {
    const int slot = apart.slot, count = n.count;
    int from[most_rebuilt + 1] = {}, joined = 0;
    std::vector<int> changed; // the places of those that are not what they were
    const auto stays = [&](int i) { return item_asked(*n.kids[i], slot) == i; };
    if (calling()) { // a function in the place of the list would be called for each item in its turn
        const int on = emit(is_data, 0, local(slot));
        emit(aside);
        steps[size_t(on)].to = here();
    }
    for (int i = count - 1; i >= 0; --i) {
        const q_node& item = *n.kids[i];
        if (stays(i)) continue;
        const bool joins = !calling() && is_word(item, ",") && asks_once(*item.kids[1]) == i;
        joined |= joins << i;
        changed.push_back(i);
        if ((from[i] = kept(expression(joins ? *item.kids[2] : item), n.kids, i)) < 0) return false;
    }
    points.back().puts_off |= joined != 0;
    rebuilt.add(slot);
    emit(rebuild, 0, local(slot), count | int(changed.size()) << 4);
    for (const int i : changed) emit(aside, from[i], 0, i | (joined >> i & 1) * item_grows);
    const int on = emit(aside), item = joined ? new_register() : 0;
    for (int i = count - 1; i >= 0; --i) {
        if (!(joined >> i & 1)) continue;
        const size_t first = steps.size();
        const q_node& join_node = *n.kids[i];
        emit(on_registers::item, item, slot, constant({val::i64, i}));
        from[i] = one_step(join, -1, item, from[i]);
        emit(aside, 0, 0, call_number({.node = &join_node, .pair = run::quick_pair_of(join_node)}));
        done_by(join_node, first);
    }
    for (int i = count - 1; i >= 0; --i)
        if (stays(i)) from[i] = expression(*n.kids[i]);
    const int made = one_step(answer, -1, 0, count);
    for (int i = 0; i < count; i += 2) emit(aside, from[i], from[i + 1]);
    emit(leave, 0, made);
    steps[size_t(on)].b = here();
    emit(leave, 0, slot);
    return true;
}

} // namespace on_registers
