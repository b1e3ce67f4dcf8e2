// The steps of functions, loops, branches and the statements in them.
#include "qlang/behaviour/join_values.h"
#include "qlang/run/queries.h"
#include "qlang/run/translation.h"

namespace on_registers {

// The lengths that measure adds are good for this loop alone, so they go again on every way out,
// failures included, as turns_of returns early in several places.
bool translation::loop(const q_node& n) {
    const size_t known = lengths.size();
    const bool done = turns_of(n);
    lengths.resize(known);
    return done;
}

// A slot below zero asks about any local. It leans towards yes: a node that carries the slot
// counts as a change unless it is a quick verb or a choice. For measure a wrong yes costs no more
// than a length that is found anew in each turn.
bool translation::changes(const q_node& n, int slot) {
    if (n.kind >= Q_RUN_CONST) return false;
    const bool names = slot < 0 ? n.slot >= 0 : n.slot == slot;
    if (names && !q_quick_of(n) && !run::is_choice(n)) return true; // these two look at it
    return n.kids && std::any_of(n.kids, n.kids + n.count, [slot](auto* kid) { return changes(*kid, slot); });
}

// Looks through the condition for lengths of locals that the loop leaves alone, and puts each in a
// register before the first turn. These registers stay taken until turns_of sets temporary back,
// and the walk stops when fewer than 8 are left.
void translation::measure(const q_node& condition, const q_node& loop) {
    constexpr int spare = 8; // registers that the loop itself may need
    if (condition.kind >= Q_RUN_CONST || !condition.kids || temporary > registers - spare) return;
    if (!counts_local(condition)) {
        std::for_each_n(condition.kids, condition.count, [&](auto* kid) { measure(*kid, loop); });
    } else if (const int slot = condition.kids[1]->slot; !changes(loop, slot)) {
        // A further length shares the point of the loop if that is still the last one.
        if (points.empty() || points.back().node != &loop) begin({&loop}, false);
        lengths.push_back({slot, expression(condition)});
    }
}

// The steps lie in this order: what is prepared, a jump to the condition, the body, the condition.
// With the jump at 5 the body begins at 6, and if it ends at 9, the condition is at 10 and leads
// back to 6 while it holds. So nothing of the body runs if the condition fails at first, and a
// turn needs no second jump.
bool translation::turns_of(const q_node& n) {
    found = {}; // in the first turn only
    const int before = temporary;
    const size_t known = lengths.size();
    const bool counts = plain_run(n) == run::do_;
    int left = -1;
    if (counts) {
        begin({&n}, may_call(*n.kids[0]));
        const int times = runs_alone(*n.kids[0]) ? expression(*n.kids[0]) : -1;
        left = new_register();
        if (times < 0) return false;
        emit(turns, left, times);
    } else if (runs_alone(n)) {
        measure(*n.kids[0], n);
    }
    const bool prepares = counts || lengths.size() > known;
    // With no points yet this wraps round to the largest size_t. It is used only if prepares is
    // true, and then there is a point.
    const size_t first_point = points.size() - 1;
    const int entry = emit(jump);
    for (int i = 1; i < n.count; ++i)
        if (!statement(*n.kids[i], true)) return false;
    steps[size_t(entry)].to = here();
    const int body = entry + 1;
    if (counts) {
        begin({.node = &n, .loop = &n, .yes = uint16_t(body)});
        emit(again, body, left);
    } else if (!test(*n.kids[0], true, body, &n)) {
        return false;
    }
    // `do` counts down in a register of its own, so only the condition of `while` can be taken
    // into the last step of the body.
    if (!counts) join_counter(steps[size_t(entry)].to);
    points.back().no = here();
    if (prepares) points[first_point].yes = here();
    temporary = before;
    return room() < INT16_MAX && !full;
}

// is_function has to be set first, as statement and take_apart go by it. The steps of
// function_briefly come before those of the statements, so that a try that fails simply goes on
// with them.
bool translation::function(const q_code& code) {
    is_function = true;
    own_rank = code.params;
    const bool at_once = function_briefly(code);
    if (!at_once && code.only && (calls_any_word(*code.only) || run::query_in(*code.only)))
        return false; // steps would only stand between the two
    for (int i = 0; i < code.count; ++i) {
        const size_t first = points.size();
        const bool last = i == code.count - 1;
        if (!(last ? answers(*code.statements[i]) : statement(*code.statements[i], true))) return false;
        // The points of a statement learn where the next one begins. Those of the last get no such
        // place, as its steps leave the function.
        for (size_t p = first; !last && p < points.size(); ++p) points[p].next = here();
    }
    return code.count && room() < INT16_MAX && !full;
}

// Lets the last step of the body count and compare at once, as in `while[i<9;i+:1]`. This needs a
// condition of exactly one step: if it is at 7, here() is 8 and the step looked at is 6.
void translation::join_counter(int condition) {
    if (condition + 1 != here() || steps.back().op < holding || steps.back().op >= failing) return;
    step& last = steps[size_t(condition) - 1];
    // An amount that lies in the step itself moves to the constants, so that one set of checks
    // does for both forms. The step does the same either way and may stay like this if a check
    // below gives up.
    if (last.op == by_number + int(tal_op::add) || last.op == by_number + int(tal_op::sub)) {
        last.b = uint16_t(constant({val::i64, number_in(last)}));
        last.op = uint16_t(last.op - by_number + verbs);
    }
    const bool adds = last.op == verbs + int(tal_op::add), takes = last.op == verbs + int(tal_op::sub);
    if ((!adds && !takes) || last.b < first_constant || last.b >= first_temporary) return;
    const q_out by = constants[size_t(last.b - first_constant)];
    // The sum must have the type of the amount. Booleans drop out here, since two of them add up
    // to an int.
    if (by.word >= val::boxed || whole_numbers::made<tal_op::add>[by.word][by.word] != by.word) return;
    if (!whole_numbers::is_finite(by.word, by.payload)) return;
    // `i-:1` becomes an addition of -1, so one kind of counting step is enough. Nulls, which have
    // no negative, were turned away above.
    if (takes) last.b = uint16_t(constant({by.word, -by.payload}));
    // The step of the condition stays too, as the jump at the entry lands on it before the first
    // turn.
    last.op = uint16_t(steps.back().op - holding + counting);
}

// In `$[a;b;c]` i is 0 for a, whose jump leads past b and the jump behind b, and then 2 for c,
// which is the last and needs no test. An even count has no such last one, so nothing more runs
// when every test fails. `if` takes all its statements in the first round and stops.
bool translation::branches(const q_node& n, bool chooses) {
    std::vector<int> ends;
    for (int i = 0; i < n.count; i += 2) {
        if (chooses && i == n.count - 1) {
            if (!statement(*n.kids[i], false)) return false;
            break;
        }
        if (!test(*n.kids[i], false, 0)) return false;
        const size_t tested = points.size() - 1;
        const int jumps = int(steps.size()) - 1;
        // The statements of a branch may overwrite found, but the next condition is reached from
        // this test and not from that branch. So what this test found is put back for it, and what
        // an older condition left is dropped.
        const found_cell asked = found.condition == tested ? found : found_cell{};
        for (int k = i + 1; k < (chooses ? i + 2 : n.count); ++k)
            if (!statement(*n.kids[k], false)) return false;
        if (chooses) ends.push_back(emit(jump));
        steps[size_t(jumps)].to = points[tested].no = here();
        if (!chooses) break;
        found = asked;
        found.by = points.size();
    }
    for (int end : ends) steps[size_t(end)].to = here();
    return true;
}

// Each way through ends in a step that leaves the function, so a choice needs no jumps to a common
// end here, unlike in branches. Loops and `if` answer `::`, and so does a choice of even count
// where no test holds.
bool translation::answers(const q_node& n) {
    const q_run_fn runs = plain_run(n);
    const int before = temporary;
    if (n.kind == Q_RUN_RETURN) return answers(*n.kids[0]);
    if (runs == run::if_ || runs == run::while_ || runs == run::do_)
        return statement(n, true) && answers_with({uintptr_t(&__tal_null), 0});
    if (n.kind == Q_RUN_CONST) return begin({&n}, false), answers_with(look_at(n.value));
    if (n.run == run::block) {
        const auto first = [&](auto* kid) { return statement(*kid, true); };
        return std::all_of(n.kids, n.kids + n.count - 1, first) && answers(*n.kids[n.count - 1]);
    }
    if (run::is_choice(n)) {
        for (int i = 0; i + 1 < n.count; i += 2) {
            if (!test(*n.kids[i], false, 0)) return false;
            const size_t tested = points.size() - 1, jumps = steps.size() - 1;
            if (!answers(*n.kids[i + 1])) return false;
            steps[jumps].to = points[tested].no = here();
        }
        temporary = before;
        return n.count % 2 ? answers(*n.kids[n.count - 1]) : answers_with({uintptr_t(&__tal_null), 0});
    }
    begin({.node = &n, .answers = true});
    const bool done = answers_value(n);
    temporary = before;
    return done;
}

bool translation::answers_value(const q_node& n) {
    const size_t first = steps.size();
    answered = &n;
    // Has to come before rebuilds, which reads apart: the first local of which the list asks
    // single items and which it uses in no other way.
    take_apart(n);
    if (n.run == run::list && apart.slot >= 0 && n.count > 1 && n.count <= most_rebuilt)
        return rebuilds(n) && (done_by(n, first), true);
    const int x = n.kind == Q_RUN_LOCAL      ? (given_back.add(n.slot), look(n.slot))
                  : n.run == run::join_last  ? joined(n, n.slot)
                  : is_record(n)             ? given_record(n)
                  : n.run == run::amend_last ? (!calling() && amends(n) ? n.slot : -1)
                  : assigns_global(n)        ? changes_global(n)
                                             : expression(n);
    // The registers of the items follow in pairs, one step for two. With 3 items there are 2 such
    // steps, so the one to change is the third from the end.
    if (n.run == run::list && n.count && x >= 0)
        steps[steps.size() - 1 - size_t(n.count + 1) / 2].op = answer; // was `collect`
    if (x >= 0) emit(leave, 0, x), done_by(n, first);
    return x >= 0;
}

bool translation::adds_record(const q_node& n, int slot) const {
    const bool joins = n.count == 3 && n.row && n.row->calls(q_join) && n.kids[1]->kind == Q_RUN_LOCAL;
    return joins && n.kids[1]->slot == slot && slot < most_locals && !calling() && inner_name(*n.kids[2]) == "enlist" &&
           is_record(*n.kids[2]->kids[1]);
}

int translation::joined(const q_node& n, int slot) {
    int on = -1;
    // If inserted sets on, there is a way that needs no join. The steps from enlisted to join are
    // then for the other case, and b of that step leads past them.
    int y = adds_record(n, slot) ? inserted(slot, *n.kids[2]->kids[1], &on) : expression(*n.kids[2]);
    if (y < 0 || slot >= most_locals) return -1;
    if (on >= 0) y = enlisted(y);
    whole.add(slot), grows.add(slot);
    const int x = target(slot);
    // The copy runs as a plain `x,y`, for which the quick pair is looked up. It ends with this
    // function, so the call below keeps the address of n and not of the copy.
    q_node joins = n;
    joins.run = run::apply;
    run::call_directly(joins, 2);
    emit(join, x, x, y);
    emit(aside, 0, 0, call_number({.node = &n, .pair = run::quick_pair_of(joins)}));
    if (on >= 0) steps[size_t(on)].b = here();
    return x;
}

// Small longs and booleans travel in the 16 bits of the step. -1 goes in as 65535, while 40000
// would come back as -25536 and becomes a constant.
bool translation::answers_with(q_out x) {
    const bool fits = x.payload == int16_t(x.payload) && (x.word == val::i64 || x.word == val::b8);
    if (fits) emit(x.word == val::i64 ? leave_long : leave_truth, 0, 0, uint16_t(x.payload));
    else emit(leave, 0, constant(x));
    return true;
}

// always tells that the statement is run whenever the steps around it are. If it can't be put in
// steps, the whole translation fails, unless of_globals() holds. In a branch that may not be
// taken, a step that hands over the whole statement takes its place instead.
bool translation::statement(const q_node& n, bool always) {
    const size_t length = steps.size(), known = points.size();
    const int before = temporary;
    const q_run_fn runs = plain_run(n);
    bool done = n.kind >= Q_RUN_CONST; // `::` where nothing is to be done
    if (is_function && n.kind == Q_RUN_RETURN) {
        done = answers(n);
    } else if (n.kind == Q_RUN_OTHER || n.kind == Q_RUN_RETURN_IF) {
        if (runs == run::if_) done = branches(n, false);
        else if (run::is_choice(n)) done = branches(n, true);
        else if (runs == run::while_ || runs == run::do_) done = loop(n);
        else if (n.run == run::block)
            done = std::all_of(n.kids, n.kids + n.count, [&](auto* kid) { return statement(*kid, always); });
        else {
            begin({&n});
            done = runs_alone(n, true) && assignment(n);
            done_by(n, length);
            points[known].yes = here();
        }
    }
    temporary = before;
    if (done || full || (always && !of_globals())) return done && !full;
    // Half-made steps and points must go before the new ones are added, or they would run ahead of
    // the step that hands over.
    forget(length, known);
    begin({&n});
    emit(aside);
    points.back().yes = here();
    return true;
}

} // namespace on_registers
