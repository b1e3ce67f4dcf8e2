// The steps of assignments: to a local, into what it holds, and behind that.
#include "qlang/behaviour/join_values.h"
#include "qlang/run/amend.h"
#include "qlang/run/protected_call.h"
#include "qlang/run/queries.h"
#include "qlang/run/translation.h"

namespace on_registers {

// Accepts `d,:(enlist k)!enlist v` for a local that has a register. The operands of both `enlist`
// words can then be used as they are, without lists of one.
bool translation::is_one_entry(const q_node& n) {
    if (n.run != run::extend || n.slot < 0 || n.slot >= most_locals) return false;
    const q_node& entry = *n.kids[0];
    return entry.count == 3 && is_word(entry, "!") && run::quick_pair_of(entry) &&
           inner_name(*entry.kids[1]) == "enlist" && inner_name(*entry.kids[2]) == "enlist";
}

bool translation::enters(const q_node& n) {
    const q_node& entry = *n.kids[0];
    // The value is evaluated before the key, from right to left as q does.
    const int value = expression(*entry.kids[2]->kids[1]);
    const int key = value < 0 ? value : expression(*entry.kids[1]->kids[1]);
    if (key < 0) return false;
    grows.add(n.slot);
    const int list = local(n.slot);
    emit(enter, value, list, key);
    // The quick step is followed by the general ones, which make the two lists and the dictionary
    // and append that. The aside receives the position behind them, where things go on if `enter`
    // has done the work. Both ways use the same registers, so key and value are evaluated once.
    const int on = emit(aside);
    const int values = enlisted(value), keys = enlisted(key), made = one_step(pair, -1, keys, values);
    emit(aside, 0, 0, call_number({.node = &entry, .pair = run::quick_pair_of(entry)}));
    emit(push, list, made);
    steps[size_t(on)].b = here();
    return true;
}

bool translation::is_record(const q_node& n) {
    if (n.count != 3 || !is_word(n, "!") || !run::quick_pair_of(n)) return false;
    // The names must be constant symbols and the values a written list of the same length, as in
    // `a`b!(x;y). The limit on their count is what lets callers hold the registers in arrays of
    // fixed size.
    const q_node &names = *n.kids[1], &values = *n.kids[2];
    return names.kind == Q_RUN_CONST && names.value->type == TAL_SYM && values.run == run::list &&
           values.count == names.value->len && values.count <= most_collected;
}
bool translation::is_one_record(const q_node& n) {
    if (n.run != run::extend || n.slot < 0 || n.slot >= most_locals) return false;
    // Both `t,:r` and `t,:enlist r` are accepted for a record r; callers have to find out again
    // which of them it was.
    return is_record(inner_name(*n.kids[0]) == "enlist" ? *n.kids[0]->kids[1] : *n.kids[0]);
}

bool translation::fields_of(const q_node& record, int* from) {
    const q_node& values = *record.kids[2];
    // Fields are evaluated from the last to the first, and `kept` is told of the i fields that are
    // still to come after this one. `from` needs room for as many registers as there are values.
    for (int i = values.count - 1; i >= 0; --i)
        if ((from[i] = kept(expression(*values.kids[i]), values.kids, i)) < 0) return false;
    return true;
}
int translation::made_record(const q_node& n, int names, const int* values) {
    // The record is made from registers that are already filled, so the general way repeats no
    // evaluation after a quick step that used the same ones.
    const int count = n.kids[2]->count, list = one_step(collect, -1, 0, count);
    registers_behind(values, count);
    const int made = one_step(pair, -1, names, list);
    emit(aside, 0, 0, call_number({.node = &n, .pair = run::quick_pair_of(n)}));
    return made;
}

int translation::given_record(const q_node& n) {
    const q_node& values = *n.kids[2];
    int from[most_collected + 1] = {};
    // A field that cannot be translated ends this with -1 before the step for the row is written.
    if (!fields_of(n, from)) return -1;
    const int names = constant(look_at(n.kids[1]->value));
    emit(row_of_answers, 0, names, values.count);
    registers_behind(from, values.count);
    return made_record(n, names, from);
}

int translation::inserted(int slot, const q_node& record, int* on, bool enlists) {
    const q_node& values = *record.kids[2];
    int from[most_collected + 1] = {};
    if (!fields_of(record, from)) return -1;
    grows.add(slot);
    // The fields are in registers before the variable is fetched and the quick step written. What
    // is returned is the record for the general way; the caller has to append it and then write
    // the position behind that into the aside at `on`.
    const int table = local(slot), names = constant(look_at(record.kids[1]->value));
    emit(insert, table, names, values.count);
    registers_behind(from, values.count);
    *on = emit(aside, 0, !enlists);
    return made_record(record, names, from);
}

bool translation::is_table(const q_node& n) {
    if (inner_name(n) != "flip" || !is_record(*n.kids[1])) return false;
    const tal_t* const names = n.kids[1]->kids[1]->value;
    // Each name is compared with those before it, and at k = i tested for being empty. For `a`b`a
    // the pair i = 2, k = 0 is equal, so this is left to the ordinary call of `flip`.
    for (int64_t i = 0; i < names->len; ++i)
        for (int64_t k = 0; k <= i; ++k)
            if (k < i ? tal_sym_at(names, k) == tal_sym_at(names, i) : !tal_sym_at(names, i)) return false;
    return true;
}

int translation::made_table(const q_node& n, int want) {
    const q_node &record = *n.kids[1], &values = *record.kids[2];
    // The target is fixed before either way is written, since the quick step and the call of
    // `flip` must leave the table in the same register.
    const int to = want < 0 ? new_register() : want;
    int from[most_collected + 1] = {};
    if (!fields_of(record, from)) return -1;
    const int names = constant(look_at(record.kids[1]->value));
    emit(table, to, names, values.count);
    registers_behind(from, values.count);
    const int on = emit(aside);
    called_word(n, made_record(record, names, from), to);
    steps[size_t(on)].b = here();
    return to;
}

bool translation::inserts(const q_node& n) {
    int on;
    // One of the two forms has been established by is_one_record, so what is no record here is an
    // `enlist` around one.
    const bool enlists = !is_record(*n.kids[0]);
    const int record = inserted(n.slot, enlists ? *n.kids[0]->kids[1] : *n.kids[0], &on, enlists);
    if (record < 0) return false;
    emit(enlists ? add_one : push, n.slot, record);
    // Only now is the general way complete, and the aside from `inserted` can be given the
    // position behind it.
    steps[size_t(on)].b = here();
    return true;
}

bool translation::assigns_global(const q_node& n) const {
    constexpr int free = Q_NODE_FREE | Q_NODE_GLOBAL, most = 3; // operands
    // Both flags have to be set, not just one. The limit of three operands comes from the step
    // `outside`, which has three fields for registers.
    if (of_globals() || n.slot >= 0 || !n.kids || (n.flags & free) != free || n.count > most) return false;
    const auto is_hole = [](const q_node* kid) { return kid->kind == Q_RUN_HOLE; };
    return std::none_of(n.kids, n.kids + n.count, is_hole);
}

bool translation::changes_under_two(const q_node& n) const {
    return n.count == 3 && is_pair(*n.kids[1]) && n.flags & Q_NODE_UNUSED && (!n.value || q_quick(n.row));
}
int translation::paired_to_change(const q_node& n, int table, int y, int last) {
    const int number = call_number({.node = &n});
    // If the condition before has already looked up this cell, its place is tried first. The
    // ordinary steps are written all the same, and the condition is marked so that it notes the
    // place.
    if (is_found(n)) {
        points[found.condition].finds = true;
        emit(change_found, y, table, found.place);
        emit(aside, 0, 0, number);
    }
    int call;
    const int list = paired(*n.kids[1], change_of_two, table, y, &call, last);
    if (list >= 0) steps[size_t(call)].b = uint16_t(number);
    return list;
}

static bool are_same(const q_node& a, const q_node& b) { // and stay so
    if (a.kind != b.kind) return false;
    // Only the same local or equal constants count. Other expressions are refused even if they are
    // written alike, since a second evaluation could give another value.
    return a.kind == Q_RUN_LOCAL ? a.slot == b.slot : a.kind == Q_RUN_CONST && tal_equal(a.value, b.value);
}

bool translation::is_found(const q_node& store) const {
    // The condition must belong to the point directly before the current one; anything further
    // back is not compared at all.
    if (!found.cell || found.by != points.size() - 1) return false;
    const q_node &table = *found.cell->kids[0], &keys = *found.cell->kids[1], &changed = *store.kids[1];
    const bool same_table =
        table.kind == Q_RUN_LOCAL ? table.slot == store.slot : store.slot < 0 && table.name == store.name;
    const auto stays = [&](size_t first, size_t end) { // what it was found with, and the place
        return std::none_of(steps.begin() + int(first), steps.begin() + int(end), [this](const step& s) {
            // A step spoils the place if it writes to a local or to the register of the place
            // itself. In asides and jumps `to` is not a target, so they are passed over. The steps
            // of the condition and those written so far for this statement are both searched.
            return s.op != aside && !has_jump(s) && (s.to < most_locals || s.to == found.place);
        });
    };
    return same_table && are_same(*keys.kids[0], *changed.kids[0]) && are_same(*keys.kids[1], *changed.kids[1]) &&
           are_same(*found.cell->kids[2], *store.kids[2]) &&
           stays(points[found.condition].first, points[found.condition + 1].first) &&
           stays(points.back().first, steps.size());
}

bool translation::puts_record(const q_node& n) const {
    // This is `t[i]:`a`b!(x;y)` with a single index and no verb. An index that is an `enlist` or
    // may call a function takes the general way.
    const bool stores = n.run != run::extend && n.count == 2 && !n.value;
    return stores && is_record(*n.kids[0]) && inner_name(*n.kids[1]) != "enlist" && !may_call(*n.kids[1]);
}
int translation::put_record_of(const q_node& n, int* index, int* on) {
    const q_node& record = *n.kids[0];
    const int count = record.kids[2]->count;
    int from[most_collected + 1] = {};
    // The fields come before the index, as the right side of an assignment is evaluated first. The
    // record is returned, the index goes to `index`, and the caller must complete the aside at
    // `on`.
    if (!fields_of(record, from) || (*index = expression(*n.kids[1])) < 0) return -1;
    const int names = constant(look_at(record.kids[1]->value));
    emit(put_record, *index, names, count);
    registers_behind(from, count);
    *on = emit(aside);
    return made_record(record, names, from);
}

int translation::changes_global(const q_node& n) {
    int from[] = {0, 0, 0}, on = 0;
    // Names the operand in which an `enlist` may be left out: the value of `g,:enlist y`, or the
    // only index of `g[enlist k]:y`. The operand inside is then evaluated alone, and `enlists`
    // tells the call that it stood in a list.
    const int listed = n.run == run::extend ? 0 : n.count == 2 ? 1 : -1;
    const bool enlists = listed >= 0 && inner_name(*n.kids[listed]) == "enlist";
    const auto kid = [&](int i) { return expression(enlists && i == listed ? *n.kids[i]->kids[1] : *n.kids[i]); };
    const bool by_fields = puts_record(n);
    // The value is evaluated first and the indexes follow from the last to the first. With a
    // record, put_record_of has already done both, so the loop is skipped.
    from[0] = by_fields ? put_record_of(n, &from[1], &on) : kept(kid(0), n.kids + 1, n.count - 1);
    for (int i = n.count - 1; i > 0 && from[0] >= 0 && !by_fields; --i)
        if ((from[i] = i == 1 && changes_under_two(n) ? paired_to_change(n, 0, from[0], from[2])
                                                      : kept(kid(i), n.kids + 1, i - 1)) < 0)
            return -1;
    if (from[0] < 0) return -1;
    emit(outside, from[0], from[1], from[2]);
    // Where nobody uses the answer, the register of the value serves as the target and no new one
    // is taken.
    const int answer = n.flags & Q_NODE_UNUSED ? from[0] : new_register();
    emit(aside, answer, 0, call_number({.node = &n, .enlists = enlists}));
    if (by_fields) steps[size_t(on)].b = here();
    return answer;
}

bool translation::upserts_own(const q_node& n) const {
    const q_node& call = n.kids ? *n.kids[0] : n;
    // Recognises `t:t upsert rows`, where the variable that is assigned is also the first
    // argument, so that the rows can go into it directly. Rows that may call a function are
    // refused.
    if (n.run != run::set_local || takes_functions || call.count != 3 || !call.row || call.flags) return false;
    return call.row->name == std::string_view("upsert") && call.kids[1]->kind == Q_RUN_LOCAL &&
           call.kids[1]->slot == n.slot && n.slot < most_locals && !may_call(*call.kids[2]);
}

bool translation::assignment(const q_node& n) {
    // The order of these tests matters: special forms are tried before general ones, and the first
    // that fits decides. False says that the assignment cannot be translated here.
    if (upserts_own(n)) {
        points.back().calls = false;
        const int rows = expression(*n.kids[0]->kids[2]);
        grows.add(n.slot), whole.add(n.slot);
        if (rows >= 0) emit(upserted, local(n.slot), rows);
        return rows >= 0;
    }
    const bool acts = calls_function(n) || iteration_of(n).f || run::protected_arguments_of(n).count ||
                      run::query_in(n) || n.run == run::signal;
    if (acts) return expression(n) >= 0; // for what it does
    if (n.run == run::amend_own) return amends_by_call(n);
    if (n.slot < 0) return assigns_global(n) && changes_global(n) >= 0;
    if (n.slot < 0 || !n.kids || n.slot >= most_locals) return false;
    if (n.run == run::shorten) {
        if (calling()) return false;
        const int y = expression(*n.kids[0]->kids[n.number ? 2 : 1]);
        grows.add(n.slot);
        if (y >= 0) emit(drop, local(n.slot), y, int(n.number));
        return y >= 0;
    }
    if (n.run == run::set_local && n.kids[0]->run == run::amend_last) return amends(*n.kids[0]);
    if (!calling() && is_one_entry(n)) return enters(n);
    if (!calling() && is_one_record(n)) return inserts(n);
    if (n.run == run::set_local && adds_record(*n.kids[0], n.slot)) return joined(*n.kids[0], n.slot) >= 0;
    const q_quick_verb* verb = q_quick(n.row);
    const auto is_hole = [](const q_node* kid) { return kid->kind == Q_RUN_HOLE; };
    const bool at_items = (n.run == run::store || n.run == run::store_cell) && n.count <= 1 + most_levels &&
                          std::none_of(n.kids, n.kids + n.count, is_hole);
    const bool lengthens = at_items && n.row && n.row->calls(q_join);
    if (n.run == run::store && n.count == 3 && !n.value && n.kids[1]->kind == Q_RUN_HOLE &&
        n.kids[2]->kind != Q_RUN_HOLE && !calling()) {
        // This is `x[;j]:y`, with y evaluated before j. Where y is the variable itself, it is
        // moved to a register of its own first, so that the value has a second owner while its
        // items are replaced.
        const int y = expression(*n.kids[0]), j = y < 0 ? y : expression(*n.kids[2]);
        grows.add(n.slot);
        if (j >= 0) emit(put_all, y == n.slot ? one_step(move, -1, y) : y, local(n.slot), j);
        return j >= 0;
    }
    const bool sets = n.run == run::set_local, changes = verb && n.run == verb->change_local;
    const bool one = n.run == run::store_local || n.run == run::store_entry || n.run == run::change_at_local;
    // The number of indexes, or 0 where the value goes to the variable as a whole: `x[i;j]:y` has
    // three operands and so two levels.
    const int levels = one ? 1 : lengthens || (at_items && n.count > 2 && (!n.value || verb)) ? n.count - 1 : 0;
    if (!sets && !changes && !levels && n.run != run::extend) return false;
    if (levels) return stores(n, *n.kids[0], levels, lengthens);
    if (!sets) grows.add(n.slot);
    const bool counts = changes && !is_compare(*n.row->dyadic.op); // `x=:1` has no step with a number in it
    // `x+:1` becomes a single step, with the number itself in the place where a register would
    // stand.
    if (int number; counts && takes_number(*n.row->dyadic.op, *n.kids[0], number))
        return emit(by_number + int(*n.row->dyadic.op), target(n.slot), n.slot, uint16_t(number)), true;
    const bool adds_one = n.run == run::extend && inner_name(*n.kids[0]) == "enlist";
    const int y = expression(adds_one ? *n.kids[0]->kids[1] : *n.kids[0], sets ? target(n.slot) : -1);
    if (y < 0) return false;
    // The expression was offered the local as its target, so a move is needed only if the result
    // ended up elsewhere.
    if (sets && y != n.slot) emit(move, n.slot, y);
    if (changes) emit(verbs + int(*n.row->dyadic.op), target(n.slot), n.slot, y);
    if (n.run == run::extend) emit(adds_one ? add_one : push, local(n.slot), y);
    return true;
}

bool translation::stores(const q_node& n, const q_node& value, int levels, bool lengthens) {
    // The last step takes two indexes for `x[i;j]:y`, so nothing lies inside; `x[i;j;k]:y` leaves
    // 1. `lengthen` takes only one, so `x[i;j],:y` leaves 1 as well. For `x[i]:y` this is -1, and
    // no `inner` step is written.
    const int inside = levels - (lengthens ? 1 : 2); // what is changed lies so deep in the variable's value
    if (inside > 0 && calling()) return false;
    const bool replaces = levels == 1 && !n.value && value.kind == Q_RUN_OTHER && !calling();
    if (replaces && run::is_choice(value) && value.count % 2) { // each value that it may have goes there by itself
        // For `x[i]:$[c;a;b]` each branch gets its own store. The counter is lowered again even if
        // a branch cannot be translated.
        ++branching;
        const bool done = each_chosen(value, [&](const q_node& one) { return stores(n, one, levels, lengthens); });
        --branching;
        return done;
    }
    // `x[i]:x[i],y` gets the same step as `x[i],:y`, so the item is not read out and joined first.
    // With `enlist y` at the end, y is added as one item and the list of one is not made.
    const bool joins = replaces && value.count == 3 && is_word(value, ",") && is_place(n, *value.kids[1]);
    const bool adds_one = joins && inner_name(*value.kids[2]) == "enlist";
    const bool one_text = levels == 1 && inner_name(*n.kids[1]) == "enlist" && !calling(); // `d[enlist"ab"]:y`
    const bool one_value = one_text && replaces && inner_name(value) == "enlist";          // `...:enlist y`
    const q_node& stored = adds_one    ? *value.kids[2]->kids[1]
                           : joins     ? *value.kids[2]
                           : one_value ? *value.kids[1]
                                       : value;
    int y = kept(expression(stored), n.kids + 1, levels);
    if (y < 0) return false;
    if (y == n.slot) y = one_step(move, -1, y); // `x[i;j]:x`: a second owner, so that no list gets into itself
    int from[1 + most_levels] = {}, list = local(n.slot);
    const bool under_two = !lengthens && changes_under_two(n);
    // Indexes are evaluated from the last to the first. A pair in front is left to
    // paired_to_change, which needs the second index, and that is in from[2] by then.
    for (int i = levels; i > 0; --i)
        if ((from[i] = under_two && i == 1
                           ? paired_to_change(n, list, y, from[2])
                           : kept(expression(one_text ? *n.kids[1]->kids[1] : *n.kids[i]), n.kids + 1, i - 1)) < 0)
            return false;
    if (inside > 0 && y >= first_temporary) emit(own, 0, y); // the same for `x[i;j;k]:x i`
    for (int i = 1; i <= inside; ++i) list = one_step(inner, -1, list, from[i]);
    // With three levels, from[1] is used up by `inner`, `first` is from[2] and `last` is from[3].
    // With a single level both are from[1].
    const int last = from[levels], first = from[std::max(levels - 1, 1)];
    // Registers from first_constant up to first_temporary hold constants, so it is known already
    // here whether the index is a symbol.
    const bool names_field =
        last >= first_constant && last < first_temporary && constants[size_t(last - first_constant)].word == val::sym;
    (levels == 1 && !lengthens && !joins && names_field ? fields : grows).add(n.slot);
    if (one_text) emit(one_key, one_value ? constant({val::b8, 1}) : y, last, list);
    if (lengthens || joins) return emit(adds_one ? add_to : lengthen, y, list, last), true;
    if (n.value && levels == 1) {
        emit(amend, y, list, last);
        emit(aside, 0, 0, int(*n.row->dyadic.op));
        return true;
    }
    // `x[i]:y` gives `store`, or `set_name` for a constant symbol; `x[i;j]:y` gives `put` and
    // `x[i;j]+:y` gives `alter`. A step has no room for a second index and a verb, so these follow
    // in an aside.
    emit(levels == 1 ? names_field ? set_name : store : n.value ? alter : put, y, list, first);
    if (levels > 1) emit(aside, 0, last, n.value ? int(*n.row->dyadic.op) : 0);
    return true;
}

bool translation::amends(const q_node& n) {
    const q_node &path = *n.kids[2], &f = *n.kids[3];
    const q_op_row* verb = f.kind == Q_RUN_CONST ? q_registry_row_of(f.value, 2) : nullptr;
    // Anything but the verb `@` is taken as `.`, whose path leads two levels down. Joining is
    // accepted for `@` alone.
    const bool replaces = verb && verb->calls(q_index_assign), deep = n.value != q_registry_lookup(q_glyph_sym('@'), 2);
    const bool joins = verb && verb->calls(q_join) && !deep;
    if (n.slot >= most_locals || (!replaces && !joins && !q_quick(verb))) return false;
    const bool listed = path.run == run::list && path.count == 2;
    const tal_t* const fixed = path.kind == Q_RUN_CONST ? path.value : nullptr;
    if (deep && calling()) return emit(aside), true;
    // The path of `.` must have exactly two indexes, either a written list or a constant vector of
    // longs.
    if (deep && !listed && !(fixed && fixed->len == 2 && fixed->type == TAL_I64)) return false;
    const size_t first_step = steps.size();
    const auto index = [&](int i) {
        return listed ? expression(*path.kids[i]) : constant({val::i64, tal_data<int64_t>(fixed)[i]});
    };
    // Evaluation runs from right to left: y, then the second index, then the first. For `@` there
    // is one index, and `first` and `last` are the same.
    const int y = kept(expression(*n.kids[4]), n.kids + 2), last = y < 0 ? y : deep ? index(1) : expression(path);
    const int first = last < 0 || !deep ? last : index(0);
    if (first < 0) return false;
    grows.add(n.slot);
    // The verb's number is read only for verbs with a quick form; replacing and joining need none
    // and may have none.
    const int list = local(n.slot), op = replaces || joins ? 0 : int(*verb->dyadic.op);
    if (joins) return emit(lengthen, y, list, first), done_by(n, first_step), true;
    emit(deep ? (replaces ? put : alter) : replaces ? store : amend, y, list, first);
    if (deep || !replaces) emit(aside, 0, deep ? last : 0, op);
    return done_by(n, first_step), true;
}

// What it needs is looked at first, and can begin anew until then; what follows does its own work.
bool translation::amends_by_call(const q_node& n) {
    const q_node &call = *n.kids[0], &at = *call.kids[2], &f = *call.kids[3];
    // 1 for `x:@[x;i;f]`, where f gets just the item, and 2 for `x:@[x;i;f;y]`.
    const int count = call.count - 3; // arguments of f
    const bool at_hand = f.kind == Q_RUN_CONST ? q_is_fn(f.value) && !q_is_builtin(f.value)
                                               : f.kind == Q_RUN_LOCAL || f.run == run::global || f.run == run::self;
    const bool calls = may_call(at) || (count > 1 && may_call(*call.kids[4]));
    if (n.slot < 0 || n.slot >= most_locals || takes_functions || calls || !at_hand) return emit(aside), true;
    // The operands and the taking out of the item belong to a point that calls nothing. The call
    // gets a point of its own below, so that a new start cannot repeat it.
    points.back().calls = false;
    int from[] = {0, 0};
    if (count > 1 && (from[1] = expression(*call.kids[4])) < 0) return false;
    int i = expression(at);
    if (i < 0) return false;
    // An index that is a local is copied, because `put_back` needs it again after the call.
    if (i < most_locals) i = one_step(move, -1, i);
    grows.add(n.slot), whole.add(n.slot);
    // `was` holds on to the variable's value from before the item is taken out, and is handed to
    // the last aside.
    const int x = local(n.slot), was = one_step(move, -1, x);
    from[0] = one_step(own_item, -1, x, i);
    begin({&n});
    points.back().calls = true;
    const int function = function_at_hand(f);
    const int op = f.kind >= Q_RUN_CONST ? call_held : f.run == run::self ? call_itself : on_registers::call;
    const int made = call_steps(op, {.node = &call, .head = &f}, function, from, count, -1);
    emit(put_back, made, x, i);
    emit(aside, f.run == run::self ? made : function, was, call_number({.node = &call, .head = &f}));
    return true;
}

void translation::note_replaced(const q_node& call, called& what) const {
    const q_node& store = *points.back().node;
    const bool stores = store.run == run::store || store.run == run::store_local || store.run == run::store_entry;
    // Only a plain `x[i]:f[...]` qualifies, with one index, no verb and this call as the whole
    // value.
    if (!is_function || !stores || store.count != 2 || store.value || store.kids[0] != &call) return;
    for (int i = 0; i < call.count; ++i) {
        const q_node& x = *call.kids[i];
        // Finds the argument that is the very item being replaced: in `x[i]:f[a;x[i]]` it is
        // argument 1, counted from 0 behind the function. If x is mentioned anywhere else in the
        // call, or an operand changes something, there is none, because the item must have no
        // other use there.
        if (i && what.replaced < 0 && is_place(store, x)) what.replaced = int8_t(i - 1);
        else if (mentions(x, store.slot) || changes(x)) return void(what.replaced = -1);
    }
    what.replaced_in = int8_t(store.slot);
    if (store.kids[1]->by_head) what.replaced_by = int8_t(store.kids[1]->kids[0]->slot);
}

bool translation::is_place(const q_node& store, const q_node& item) {
    const bool indexes =
        item.by_head && item.count == 2 && item.kids[0]->kind == Q_RUN_LOCAL && item.kids[0]->slot == store.slot;
    if (!indexes) return false;
    const q_node &at = *store.kids[1], &asked = *item.kids[1];
    const auto is_item = [](const q_node& n) { return n.by_head && n.count == 2 && n.kids[0]->kind == Q_RUN_LOCAL; };
    // An index that is itself an item is accepted too, as in `x[v[j]]:f x[v[j]]`, if v and j are
    // the same on both sides. v must be another variable than x, since x is what the assignment
    // changes.
    const bool by_item = is_item(at) && is_item(asked) && at.kids[0]->slot != store.slot;
    return are_same(at, asked) ||
           (by_item && are_same(*at.kids[0], *asked.kids[0]) && are_same(*at.kids[1], *asked.kids[1]));
}

} // namespace on_registers
