// Conditions like `(0=y mod 4)and 0<>y mod 100`. All their parts are worked out, from the right, since each may fail. Those
// of nothing but numbers can't, so that the first part which decides is the last one to run. The very first one runs anyway,
// and may fail.
#include "qlang/run/translation.h"

namespace on_registers {

static bool is_number(const q_node& n) {
    const auto plain = [](const tal_t* v) { return v->type == -TAL_F64 && !(v->attrs & ~TAL_ATTR_NOREF); };
    return n.kind == Q_RUN_CONST && (is_plain_long(n.value) || plain(n.value));
}

bool translation::only_counts(const q_node& n, slot_set& locals) {
    if (n.kind == Q_RUN_LOCAL) return n.slot < most_locals && (locals.add(n.slot), true);
    if (inner_name(n) == "count" && run::is_repeatable(n) && n.kids[1]->kind == Q_RUN_LOCAL) return true;
    return is_number(n) || (q_quick_of(n) && *n.row->dyadic.op <= tal_op::mod && only_counts(*n.kids[1], locals) &&
                            only_counts(*n.kids[2], locals));
}

bool translation::decides(const q_node& n, slot_set& locals, bool first) {
    if (inner_name(n) == "not" && run::is_repeatable(n)) return decides(*n.kids[1], locals, first);
    if (!q_quick_of(n)) return false;
    const tal_op op = *n.row->dyadic.op;
    if (op == tal_op::min2 || op == tal_op::max2)
        return decides(*n.kids[1], locals, first) && decides(*n.kids[2], locals, false);
    slot_set seen;
    if (!is_compare(op) || !only_counts(*n.kids[1], seen) || !only_counts(*n.kids[2], seen)) return false;
    if (!first) locals.bits |= seen.bits;
    return true;
}

bool translation::jumps(const q_node& n, bool when, std::vector<int>& exits) {
    if (inner_name(n) == "not") return jumps(*n.kids[1], !when, exits);
    const tal_op op = *n.row->dyadic.op;
    if (is_compare(op)) {
        const int at = compared(n, when, false);
        return exits.push_back(at), at >= 0;
    }
    const bool decisive = op == tal_op::max2; // what one part alone can say
    std::vector<int> other;
    const bool done = jumps(*n.kids[1], decisive, decisive == when ? exits : other) && jumps(*n.kids[2], when, exits);
    for (int at : other) steps[size_t(at)].to = here();
    return done;
}

int translation::failing_early(const q_node& n) {
    slot_set locals;
    const bool joined = !calling() && q_quick_of(n) && !is_compare(*n.row->dyadic.op);
    const bool early = joined && decides(n, locals, true) && locals.size() <= 2, alone = early && !locals.bits;
    const int by_kind = early && !alone ? emit(numbers, 0, look(*locals.begin()), look(locals.end_slot() - 1)) : -1;
    std::vector<int> exits;
    if (!alone) {
        const int a = truth(n);
        if (a < 0) return a;
        exits.push_back(emit(fails, 0, a));
    }
    if (!early) return exits.back();
    const int on = alone ? -1 : emit(jump);
    if (!alone) steps[size_t(by_kind)].to = here();
    if (!jumps(n, false, exits)) return -1;
    if (!alone) steps[size_t(on)].to = here();
    for (int at : exits) alike.emplace_back(at, exits.back());
    return exits.back();
}

} // namespace on_registers
