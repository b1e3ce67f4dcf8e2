// Makes the steps of a loop or function and puts them into the store of its nodes.
#include "qlang/run/steps.h"

#include <memory>

#include "qlang/run/function_values.h"
#include "qlang/run/global_loop.h"
#include "qlang/run/queries.h"
#include "qlang/run/registers.h"
#include "qlang/run/translation.h"
#include "vec/sym.h"

using namespace on_registers;

// Picks the locals and temporaries that may hold a row lying in its table in place of a record of
// its own. The order counts: `read_fields` comes last, since it needs the finished set `rows` and
// turns `item` steps, which `give_rows` still searches for, into `field`.
void translation::keep_rows(int arguments) {
    // Rows of a global's table are lent only if no step calls a function and none is `outside`, as
    // either could change the table while the row is in use.
    const bool globals_stay = !call_functions() && std::ranges::find(steps, outside, &step::op) == steps.end();
    for (int i = 0; i < arguments; ++i) {
        if (!used.has(i) || whole.has(i) || grows.has(i) || assigned.has(i)) continue;
        rows.add(i);
        (fields.has(i) || given_back.has(i) ? rows_changed : rows_taken) |= 1u << i;
    }
    for (size_t i = 0; i < steps.size(); ++i) {
        step& s = steps[i];
        // `t i` with a local t looks like a call of one argument, so this may be an index into a
        // table and its answer a row.
        const bool by_call = s.op == call_held && arguments_of(s) == 1; // a table in the place of a function
        if ((s.op != item && s.op != ask && !by_call) || s.to >= most_locals || whole.has(s.to) || given_back.has(s.to))
            continue;
        if (grows.has(s.to) || fields.has(s.to)) continue;
        if (s.op == ask) { // `first select from t where id=k`
            called& query = calls[steps[i + 1].b];
            // The query has to answer a row of a local, and that local has to stay, or the row
            // would outlive what it points into.
            query.keeps_row = run::gives_row_of_local(*query.node) && stays(register_behind(steps[i + 1], 0));
            if (query.keeps_row) rows.add(s.to);
            continue;
        }
        if (by_call) {
            const int table = steps[i + 1].to;
            if (table < most_locals && stays(table)) s.op = call_row, rows.add(s.to);
            continue;
        }
        // The table is a local that stays, or a global read by the step directly before into the
        // very register that is indexed. At i=0 there is no such step, which the `i &&` takes care
        // of.
        const bool table_stays =
            s.a < most_locals ? stays(s.a) : i && steps[i - 1].op == global && steps[i - 1].to == s.a && globals_stay;
        if (!table_stays) continue;
        // Remembered for `add_calls`, which then makes no second version of the statements.
        rows_of_globals |= s.a >= most_locals;
        s.op = row, rows.add(s.to);
    }
    give_rows_from(0);
    for (size_t i = 1; i < steps.size(); ++i) { // `x,:enlist t i`
        step& made = steps[i - 1];
        const bool is_given = steps[i].op == add_one && made.op == item && made.to == steps[i].a;
        if (is_given && made.to >= first_temporary && made.a < most_locals && stays(made.a)) made.op = row;
    }
    read_fields();
}

// A local that is called with one argument may hold data, which takes no row as its index.
void translation::give_rows_from(size_t first) {
    for (size_t i = first; i < steps.size(); ++i) {
        const step& s = steps[i];
        if (s.op == call || s.op == call_itself || (s.op == call_held && arguments_of(s) > 1)) give_rows(i);
    }
}

// `f t i`, where t is a local that stays as it is until f has answered: f may ask for nothing but fields of the row.
void translation::give_rows(size_t call) {
    step& at = steps[call];
    const step& behind = steps[call + 1];
    for (int k = 0; k < arguments_of(at); ++k) {
        const uint16_t given = register_behind(behind, k);
        if (given < first_temporary) continue;
        size_t made = call;
        // Finds the nearest earlier step that writes the register. If there is none, `made` wraps
        // around below 0 to the largest size_t, and `made < call` fails below.
        while (made-- && (steps[made].op == aside || steps[made].op == own || steps[made].to != given)) {
        }
        const bool is_lent = at.b >> (8 + k) & 1;
        if (made < call && steps[made].op == item && steps[made].a < most_locals &&
            (stays(steps[made].a) || (is_lent && !of_globals()))) {
            steps[made].op = row;
            constexpr int marked = 4;
            // Bits 4 to 7 of `b` mark arguments that may be rows. A fifth one would reach bit 8,
            // where the bits for lent arguments begin, so only the first four are marked.
            if (k < marked && at.b >> (8 + k) & 1) at.b |= uint16_t(16 << k);
            at.b &= uint16_t(~(256 << k)); // a row is not lent as other items are: who wants a record has to ask for it
        }
    }
}

// Gives steps that read, set or amend an item of a row the kind that works on a field. It may run
// twice over the same steps, as `add_calls` does, since the new kinds match none of the
// conditions.
void translation::read_fields() {
    const auto is_row = [this](int x) { return x < most_locals && rows.has(x); };
    for (step& s : steps) {
        if (s.op == item && is_row(s.a)) s.op = field;
        if ((s.op == store || s.op == set_name) && is_row(s.a)) s.op = field_is;
        if (s.op == amend && is_row(s.a)) s.op = field_op;
        if (s.op == call_held && is_row((&s)[1].to)) s.op = call_field;
    }
}

// Translates the statement of a point once more, as a new point with the same places to go on at.
// False means that it can't be done, and the caller has to drop what was emitted.
bool translation::as_calls_of(const point& p) {
    begin({.node = p.node,
           .loop = p.loop,
           .yes = p.yes,
           .no = p.no,
           .condition = p.condition,
           .answers = p.answers,
           .next = p.next});
    if (p.condition) {
        const bool loops = p.loop != nullptr;
        // In a loop the branch jumps when the condition holds, otherwise when it fails. So `while`
        // jumps to `yes` and falls through to a jump to `no`, and `if` does the reverse.
        const int at = branch(*p.node, loops);
        if (at < 0) return false;
        steps[size_t(at)].to = loops ? p.yes : p.no;
        emit(jump, loops ? p.no : p.yes);
        return true;
    }
    if (p.answers) return answers_value(*p.node);
    const size_t first = steps.size();
    const bool done = assignment(*p.node);
    if (done) emit(jump, p.yes), done_by(*p.node, first);
    return done;
}

// Appends, behind the steps proper, a second version of each statement that may call functions,
// and notes its start in `calls_instead`. `count` is fixed first, so that it covers the first
// versions only.
void translation::add_calls() {
    count = int(steps.size());
    if (rows_of_globals || of_globals()) return; // what is called may change them
    takes_functions = true;
    // The number of points is taken beforehand and each point is copied, because `as_calls_of`
    // adds points while this runs: the new ones must not be visited, and the vector may move.
    for (size_t i = 0, all = points.size(); i < all; ++i) {
        const point p = points[i];
        const bool has_steps = p.first < count && point_of[p.first] == i && steps[p.first].op != aside;
        if (p.calls || p.finds || !has_steps || p.node == p.loop || !may_call(*p.node)) continue;
        if (int(steps.size()) == count) emit(aside); // the end of a loop
        const size_t first = steps.size(), known = points.size();
        // The new version may use only registers behind those that were in use before the
        // statement, as their values are still needed.
        temporary = p.temporary;
        const bool done = as_calls_of(p) && !full && steps.size() < INT16_MAX;
        if (done) points[i].calls_instead = uint16_t(first);
        else forget(first, known);
        // One statement that found no room must not keep the following ones from being tried.
        full = false;
    }
    give_rows_from(size_t(count));
    read_fields();
}

// What a step has in place of registers: in `a` a length, in `b` a number.
static bool has_length(const step& s) { return s.op >= call && s.op <= iterate; }
// `needed_constants` and `keep` take every `a` and `b` for a register unless these two functions
// say otherwise. A new kind of step with a number in `b` has to be named here, or `keep` would
// turn its number into a place in bytes.
static bool has_number(const step& s) {
    return s.op == aside || s.op == nth || s.op == nth_row || s.op == global || s.op == space || s.op == at_once ||
           calls_word(s.op) || s.op == collect || s.op == answer || s.op == rebuild || s.op == row_of_answers ||
           s.op == chain || s.op == insert || s.op == put_record || s.op == table || s.op == drop || has_length(s) ||
           s.op >= by_number;
}

// `x 1` has the 1 in its step. Constants that no step needs any more go, as each call has its own: the places of the others.
std::array<uint8_t, most_constants> translation::needed_constants() {
    // Locals and constants together are 64 registers, which is just what fits.
    uint64_t needed = 0; // a bit for each register up to the last constant
    const auto needs = [&needed](int x) { needed |= x < first_temporary ? uint64_t{1} << x : 0; };
    for (step& s : steps) {
        const bool is_constant = s.b >= first_constant && s.b < first_temporary;
        if ((s.op == item || s.op == row) && is_constant) {
            const q_out& at = constants[size_t(s.b - first_constant)];
            // Compared as unsigned, so negative numbers stay constants: 3 goes into the step, -1
            // and 40000 don't. The change comes before the registers are counted below, so that a
            // constant used only here is dropped.
            if (at.word == val::i64 && uint64_t(at.payload) <= INT16_MAX)
                s.op = s.op == item ? nth : nth_row, s.b = uint16_t(at.payload);
        }
        if (!has_jump(s)) needs(s.to);
        if (!has_length(s)) needs(s.a);
        if (!has_number(s)) needs(s.b);
    }
    std::array<uint8_t, most_constants> places{};
    size_t count = 0;
    for (size_t i = 0; i < constants.size(); ++i) {
        if (!(needed >> (size_t(first_constant) + i) & 1)) continue;
        // Moves constants down in place, which is fine as `count` never exceeds `i`. If the second
        // of three isn't needed, the first and third get places 0 and 1.
        constants[count] = constants[i];
        places[i] = uint8_t(count++);
    }
    constants.resize(count);
    return places;
}

// Puts what was made into the store. Of the registers only those lie side by side that are needed: so many locals.
// `steps` is room for those, with the calls behind them.
static void keep(translation& made, int locals, node_store& store, step_code* code, step* steps) {
    const std::array<uint8_t, most_constants> places = made.needed_constants();
    const int temporary = locals + int(made.constants.size());
    // Turns a register's number into its place in bytes. With 3 locals and 2 constants left,
    // register 32, the first constant, becomes the fourth (index 3), and register 64, the first
    // temporary, index 5.
    const auto place = [&](int x) {
        const int at = x < first_constant    ? x
                       : x < first_temporary ? locals + places[size_t(x - first_constant)]
                                             : temporary + x - first_temporary;
        return uint16_t(at * int(sizeof(q_out)));
    };
    const auto kept = [&store](const auto& items) {
        using item = std::decay_t<decltype(items[0])>;
        item* copy = store.make<item>(int64_t(items.size()) + 1);
        if (copy) std::ranges::copy(items, copy);
        return copy;
    };
    // This has to come before the next loop: there jumps become distances from their own step, and
    // a distance copied from another step would lead elsewhere.
    for (const auto& [one, other] : made.alike) made.steps[size_t(one)].to = made.steps[size_t(other)].to;
    for (step& s : made.steps) {
        // A jump from step 10 to step 4 becomes -6, kept modulo 65536. The callers' limit of
        // INT16_MAX on the room keeps such distances within 16 signed bits.
        s.to = has_jump(s) ? uint16_t(s.to - (&s - made.steps.data())) : place(s.to);
        if (!has_length(s)) s.a = place(s.a);
        if (!has_number(s)) s.b = place(s.b);
    }
    for (size_t i = 1; i < made.steps.size(); ++i) {
        step& product = made.steps[i - 1];
        const step& sum = made.steps[i];
        const bool adds = product.op == verbs + int(tal_op::mul) && sum.op == verbs + int(tal_op::add);
        // Exactly one side of the sum may be the product: `s+x*y` qualifies, but a sum that has
        // the product on both sides does not.
        if (adds && (sum.a == product.to) != (sum.b == product.to)) product.op = added_product;
    }
    for (size_t i = 0; i < made.steps.size(); ++i) {
        if (made.steps[i].op < call || made.steps[i].op > iterate) continue;
        step &call = made.steps[i], &behind = made.steps[i + 1];
        for (int k = 0; k < arguments_of(call); ++k) // but for those that are lent
            if (register_behind(behind, k) >= place(first_temporary)) call.b ^= uint16_t(256 << k);
        // The distance in steps from the call to its `called`, over the rest of the steps and the
        // spare one behind them. `call_at` relies on it, so steps and calls must stay in one
        // block. The low bit keeps whether `a` was anything but 0.
        const size_t distance = made.steps.size() + 1 - i + behind.b * call_width;
        behind.a = uint16_t((behind.a != 0) | distance << 1);
    }
    // Unlike the registers in steps, this one is counted in whole registers and not in bytes.
    for (point& p : made.points) p.before = uint16_t(place(p.before) / sizeof(q_out));
    made.node_of.resize(made.steps.size());
    std::ranges::copy(made.steps, steps);
    code->steps = steps;
    code->count = made.count;
    code->point_of = kept(made.point_of);
    code->node_of = kept(made.node_of);
    code->points = kept(made.points);
    auto* calls = reinterpret_cast<called*>(steps + made.steps.size() + 1);
    std::uninitialized_copy(made.calls.begin(), made.calls.end(), calls);
    code->calls = calls;
    const int arguments = code->function ? code->function->params : locals;
    // Locals that are no arguments start as empty lists. They go in front of the constants, as
    // their registers do, so `initial` is one stretch from `first_initial` on. A loop has no such
    // locals here: all of its locals count as arguments.
    made.constants.insert(made.constants.begin(), size_t(locals - arguments), q_out{uintptr_t(&q_empty_list), 0});
    code->initial = kept(made.constants);
    code->first_initial = uint16_t(arguments * int(sizeof(q_out)));
    code->used = made.used;
    code->assigned = made.assigned;
    code->initial_count = int(made.constants.size());
    code->first_constant = place(first_constant);
    code->first_temporary = place(first_temporary);
    code->end = place(made.most_used + 1); // the last one is for a number that a step has itself
    // The bits from the first temporary register up to, but not including, `end`.
    code->rooms = registers_of::owned_from(code->first_temporary) & ~registers_of::owned_from(code->end);
    const bool iterates = std::ranges::any_of(made.steps, [](const step& s) { return s.op == iterate; });
    // Registers of a called function begin behind this one's own, and behind the room for rounds
    // if there is an iterator.
    code->behind = uint16_t(code->end + (iterates ? room_for_rounds : 0));
    code->takes_rows = made.rows_taken;
    code->changes_rows = made.rows_changed;
    code->changes = made.changed_arguments;
    code->rebuilds = made.rebuilt_arguments;
    code->wants = code->changes | code->rebuilds;
    code->may_call = made.call_functions();
}

const step_code* number_loop::steps(tal_t* lambda, tal_t* const* locals) const {
    // While the parallel flag is set nothing is made and no field written; the loop gets what is
    // known so far, which may be null.
    if (looked_at || tal_parallel_flag) return code;
    // Set before the attempt, so that a loop that can't become steps is not translated again each
    // time.
    looked_at = true;
    translation made(*functions, locals);
    node_store store;
    made.memory = &store;
    made.own_rank = q_carrier(lambda) == Q_LAMBDA ? q_fn_rank(lambda) : 0;
    if (!made.loop(*this)) return nullptr;
    made.keep_rows();
    made.add_calls();
    if (made.room() >= INT16_MAX) return nullptr;
    auto* kept = store.make<step_code>();
    step* const room = store.make<step>(made.room());
    // Registers are needed up to the last local in use: with slots 0 and 4 used, that makes five.
    if (room) keep(made, made.used.end_slot(), store, kept, room);
    return code = q_keep_beside_nodes(lambda, store.finish()) ? nullptr : kept;
}

// `hits[x]+:1` and `n+:1`, but nothing that could give a name another function.
bool computing_functions::changes_other(const q_node& n) const {
    // Only with an operator or an index does the value keep its kind; a plain `f:...` could put a
    // new function under a name. Names with a dot are refused.
    const bool keeps_kind = (n.value || n.count > 1) && tal_sym_text(n.name).find('.') == std::string_view::npos;
    q_env_cell cell;
    tal_t** const place = keeps_kind ? q_env_cell_find(&cell, n.name) : nullptr;
    return place && loop_globals::takes(*place) && std::ranges::find(moving, place) == moving.end();
}
bool computing_functions::takes(const step_code& code, int i) {
    const step& s = code.steps[i];
    const auto stands_still = [this](const q_node& name) { // no part of a dictionary that may move
        // A leading dot is fine, as in `.a.b`, while `a.b` is refused. The cell's epoch has to be
        // the current one, or its slot may no longer be where the variable lies.
        const size_t dot = tal_sym_text(name.name).find('.');
        const bool found = (dot == 0 || dot == std::string_view::npos) && q_env_cell_get(&name.cell, name.name) &&
                           name.cell.epoch == q_env_epoch;
        return found && std::ranges::find(moving, name.cell.slot) == moving.end();
    };
    switch (s.op) {
    case aside: return code.points[code.point_of[i]].first != i; // else a statement without steps
    case global: return stands_still(*code.calls[s.b].node);
    case fused: return code.calls[(&s)[1].b].fused != registers_of::part_of_moment;
    case change_found:
    // A change is taken only if it is made to a local; a negative slot is none.
    case change_of_two: return code.calls[(&s)[1].b].node->slot >= 0;
    case call: {
        const q_node& head = *code.calls[(&s)[1].b].head;
        return take(q_env_cell_get(&head.cell, head.name));
    }
    // For these the steps alone don't tell that what runs merely computes, so the whole function
    // is refused.
    case space:
    case call_held:
    case call_field:
    case call_row:
    case call_word:
    case guarded:
    case ask:
    case as_calls: return false;
    case iterate: return !code.calls[(&s)[1].b].part && take_each(*code.calls[(&s)[1].b].head);
    case outside: return is_last && changes_other(*code.calls[(&s)[1].b].node);
    default: return true;
    }
}
bool computing_functions::take(const tal_t* f) {
    if (std::find(known, known + count, f) != known + count) return true;
    const q_code* const code = f && q_carrier(f) == Q_LAMBDA ? q_known_code(f) : nullptr;
    if (!code || !code->on_registers || count == int(std::size(known))) return false;
    // Entered before its steps are looked at, so that a function that calls itself, directly or
    // through others, ends the recursion. If a step fails later, the entry does no harm, as the
    // answer is false all the way up.
    known[count++] = f;
    for (int i = 0; i < code->on_registers->count; ++i)
        if (!takes(*code->on_registers, i)) return false;
    return true;
}
bool computing_functions::take_each(const q_node& f) {
    if (f.run == run::global) return take(q_env_cell_get(&f.cell, f.name));
    return f.kind == Q_RUN_CONST && (q_is_builtin(f.value) ? q_only_computes(f.value) : take(f.value));
}
bool computing_functions::take_all(const step_code& loop) const {
    for (int i = 0; i < loop.count; ++i) {
        if (loop.steps[i].op != call && loop.steps[i].op != iterate) continue;
        const bool last = loop.points[loop.point_of[i]].node == loop.calls[loop.steps[i + 1].b].node;
        // Each call starts with an empty `known`: a function accepted because its call came last
        // in a statement may not be acceptable elsewhere.
        if (!computing_functions{moving, last}.takes(loop, i)) return false;
    }
    return true;
}

const step_code* global_loop::steps(std::span<const int64_t> names, std::span<tal_t** const> places) const {
    const q_node* loop;
    std::vector<lowered_part> with_locals;
    const ref lowered = q_lower_with_locals(*this, names, &loop, &with_locals);
    if (lowered.failed()) return nullptr;
    std::vector<tal_t*> values;
    for (tal_t** place : places) values.push_back(*place);
    translation made(*static_cast<const on_registers::number_loop*>(loop)->functions, values.data());
    made.globals = places;
    node_store store;
    made.memory = &store;
    if (!made.loop(*loop)) return nullptr;
    made.keep_rows();
    made.add_calls();
    // What goes aside are the nodes that know the globals as such.
    with_locals.push_back({nullptr, loop});
    // Finds the node of this loop that was made from the same tree as a lowered one. A null tree
    // stands for the loop itself, and null is returned where there is no counterpart.
    const auto original = [&](const q_node* n) -> const q_node* {
        const auto same = std::ranges::find(with_locals, n, &lowered_part::node);
        if (!n || same == with_locals.end()) return nullptr;
        if (!same->tree) return this;
        const auto found = std::ranges::find(parts, same->tree, &lowered_part::tree);
        return found == parts.end() ? nullptr : found->node;
    };
    for (point& p : made.points) {
        p.node = original(p.node), p.loop = original(p.loop);
        // Without its counterpart a step that goes aside would run a node that takes the globals
        // for locals, so the loop gets no steps at all.
        if (!p.node) return nullptr;
    }
    for (size_t i = 0; i < made.steps.size(); ++i) { // who is told of an error looks for the call
        const bool repeats = made.steps[i].op == iterate;
        if (made.steps[i].op != call && !repeats) continue;
        called& what = made.calls[made.steps[i + 1].b];
        const q_node* const node = original(what.node);
        if (!node) return nullptr;
        // An iterator keeps what else is known about it. A call starts afresh, with the head from
        // the original node, so that its function is looked up as a global.
        if (repeats) what.node = node;
        else what = {.node = node, .head = node->kids[0]};
    }
    if (made.room() >= INT16_MAX) return nullptr;
    auto* kept = store.make<step_code>();
    step* const room = store.make<step>(made.room());
    if (!room) return nullptr;
    kept->of_globals = true;
    int64_t* const kept_names = store.make<int64_t>(int64_t(names.size()));
    if (!kept_names) return nullptr;
    std::ranges::copy(names, kept_names);
    // The last name is the one for the turns that are left, which is no global. It still needs a
    // register, so `keep` is given the full number.
    this->names = {kept_names, names.size() - 1};
    keep(made, int(names.size()), store, kept, room);
    store.keep(lowered.share());
    ref& all = q_evaluations->steps; // until the tree has been evaluated
    ref own = store.finish();
    if (!all) all = tal_list_new(1);
    // The steps lie in the memory that `own` holds, so they may be handed out only once the list
    // has it.
    if (own.failed() || all.failed() || replace(all, tal_list_push(std::move(all), std::move(own)))) return nullptr;
    return kept;
}

const step_code* q_function_on_registers(const q_code& code, const q_function_slots& functions, node_store& store) {
    translation made(functions);
    made.memory = &store;
    // `slot_set` has 32 bits, so functions with more slots stay with their nodes.
    if (code.slots > most_locals || !made.function(code)) return nullptr;
    made.keep_rows(code.params);
    made.add_calls();
    if (made.room() >= INT16_MAX) return nullptr;
    made.take_arguments(code.params);
    // The steps follow the `step_code` directly in the same block, where `first_step` finds them
    // without reading a pointer.
    constexpr size_t head = sizeof(step_code) / sizeof(step);
    step* const room = store.make<step>(int64_t(head) + made.room());
    if (!room) return nullptr;
    auto* kept = new (room) step_code{.function = &code};
    keep(made, code.slots, store, kept, room + head);
    return store.failed() ? nullptr : kept;
}
