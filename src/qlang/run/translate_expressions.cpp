// The steps of expressions and conditions. What has none answers -1, and its statement runs as a node.
#include "qlang/run/protected_call.h"
#include "qlang/run/queries.h"
#include "qlang/run/quick_words.h"
#include "qlang/run/registers.h"
#include "qlang/run/translation.h"

namespace on_registers {

// Judges by the value the local holds now. A local in `assigned` may hold something else by the
// time the step runs, so nothing is claimed of it, nor of any local when there are no `values`.
bool translation::holds_data(const q_node& head) const {
    if (!values || head.kind != Q_RUN_LOCAL || assigned.has(head.slot)) return false;
    return values[head.slot]->type <= TAL_DICT;
}

// It may do anything, and so is called as a function is.
bool translation::calls_any_word(const q_node& n) const {
    const bool amends = n.count == 5 && (n.value == q_registry_lookup(q_glyph_sym('@'), 2) ||
                                         n.value == q_registry_lookup(q_glyph_sym('.'), 2));
    const bool three = n.count == 4 && n.row && n.row->arguments == 3; // such as `ssr`
    const bool written =
        (n.count <= 3 || amends || three) && (n.run == run::apply || run::calls_word(n)) && q_is_builtin(n.value);
    // A repeatable word has shorter steps in word_of_one and word_of_two, and one with an iterator
    // is left to iteration_of, so neither is called as a function here.
    const bool acts = written && (!n.row || n.row->iterator == Q_NO_ITER) && !run::is_repeatable(n);
    return acts && !applies_data(n);
}

// Decides between a call and an index, which are written alike: `f[x]`. value_of, may_call and
// runs_alone rest on the same answer, so a new kind of call has to be known here before those
// three can agree on it.
bool translation::calls_function(const q_node& n) const {
    const int given = n.count - 1;
    if (n.kind != Q_RUN_OTHER || (n.flags & ~Q_NODE_UNUSED) || !n.kids || given < 1 || n.slot >= 0) return false;
    const q_node& head = *n.kids[0];
    if (given > q_bare_arguments::most) return false;
    if (calls_any_word(n)) return true;
    if (!n.by_head || (given <= 2 && run::is_repeatable(n))) return false;
    if (in_parts(n).f) return true;
    if (head.kind == Q_RUN_CONST) return q_carrier(head.value) == Q_LAMBDA || head.value->type < 0; // `-1"text"`
    if (head.run == run::self) return true;
    if (head.run == run::derive && iteration_of(n).f) return false; // `f/[x;y;z]`
    if (head.run == run::global) return names_function(head);
    if (head.kind == Q_RUN_LOCAL && functions.has(head.slot)) return true;
    const bool is_row = rows.has(head.slot);
    const bool taken_out = head.kind == Q_RUN_OTHER && head.count > 1 &&
                           (head.value ? inner_name(head) == "value" : functions.lists_functions(*head.kids[0]));
    const bool few = given <= 2 || head.kind == Q_RUN_LOCAL; // more are seldom indexes
    // While listed_function works out the node `data`, that node is asked for an item, and so is
    // no call on these grounds: in `x[0][y]` the part `x[0]` only gives the function.
    return n.run != run::apply && &n != data &&
           ((takes_functions && !is_row && !holds_data(head)) || !few || taken_out);
}

// Tells whether a function may run while n is worked out, which kept uses to decide whether an
// earlier value needs a hold of its own. Doubt has to count as yes: a wrong no would leave a
// borrowed value in a register while a function changes its owner.
bool translation::may_call(const q_node& n) const {
    if (n.kind >= Q_RUN_CONST || !n.kids || n.quiet) return false;
    if (!n.quick && (n.by_head || n.value)) { // neither a verb, nor what has no function of its own
        std::vector<const q_node*> numbers;
        if (joins_bits(n, numbers)) return std::ranges::any_of(numbers, [this](auto* one) { return may_call(*one); });
        if (calls_function(n) || iteration_of(n).f || run::protected_arguments_of(n).count || run::query_in(n))
            return true;
    }
    if (std::any_of(n.kids, n.kids + n.count, [this](auto* kid) { return may_call(*kid); })) return true;
    const auto is_quiet = [](const q_node* kid) { return kid->kind >= Q_RUN_CONST || !kid->kids || kid->quiet; };
    // Remembered on the node only where neither it nor its kids have a head to be judged by.
    // calls_function judges heads by `functions`, `rows` and the values of locals, which may
    // differ at the next translation.
    n.quiet = !n.by_head && n.run != run::apply && std::all_of(n.kids, n.kids + n.count, is_quiet);
    return false;
}

// Goes through the tree and refuses it at the first part that signals, queries, is protected or
// calls a function that computing_functions does not take. For a condition that is refused, test
// emits a single aside instead of its steps.
bool translation::runs_alone(const q_node& n, bool is_last) const {
    if (!of_globals() || n.kind == Q_RUN_LOCAL || n.kind == Q_RUN_HOLE) return true;
    if (is_last && upserts_own(n)) return runs_alone(*n.kids[0]->kids[2]);
    if (n.kind == Q_RUN_CONST) return !q_is_fn(n.value) || q_is_builtin(n.value);
    if (!n.kids || n.run == run::signal || run::query_in(n) || (n.name && n.slot < 0)) return false;
    bool named = (n.count == 2 || n.count == 3) && run::is_repeatable(n); // a word, which may have a name
    if (calls_function(n)) {
        const q_node& head = *n.kids[0];
        named = head.run == run::global &&
                computing_functions{globals, is_last}.take(q_env_cell_look(&head.cell, head.name));
        if (!named) return false;
    } else if (const iteration what = iteration_of(n); what.f) { // of a function or word that computes
        const auto alone = [this](auto* kid) { return runs_alone(*kid); };
        return !what.part && computing_functions{globals}.take_each(*what.f) &&
               std::all_of(what.args, what.args + what.count, alone);
    } else if (run::protected_arguments_of(n).count) {
        return false;
    }
    // `named` is also a number here: 1 leaves out kids[0], a head that was judged already, and 0
    // has all the kids asked.
    return std::all_of(n.kids + named, n.kids + n.count, [this](auto* kid) { return runs_alone(*kid); });
}

// What x holds may belong to something else, and a function called by the expressions still to run
// could let go of it. So an `own` step follows if one of `next` may call, and x keeps its
// register. A variable's register and -1 lie below first_temporary and pass through untouched.
int translation::kept(int x, const q_node* const* next, int count) {
    const bool calls = x >= first_temporary && calling() &&
                       std::any_of(next, next + count, [this](auto* kid) { return may_call(*kid); });
    size_t last = steps.size() - 1;
    while (calls && steps[last].op == aside) --last; // a part of the step before it
    const int op = calls ? int(steps[last].op) : int(aside);
    if (op == item && steps[last].a == apart.slot)
        return x; // which stays there, as nothing else is done with the local
    // The kinds of steps in these ranges need no `own`, with `keys` and `join` as the exceptions.
    // The tests rest on the order in which the kinds are declared, so a new kind put in the wrong
    // place would be left without its hold.
    if (calls && (op < call || op > iterate) && (!calls_word(op) || op == keys) && (!calls_pair(op) || op == join) &&
        (op < verbs || op >= holding) && (op < by_number || op >= unlike))
        emit(own, 0, x);
    return x;
}

bool translation::arguments(const q_node* const* kids, int first, int count, int* from) {
    // From the right, as the language evaluates. kept gets the kids in front of this one, the head
    // with them if `first` is 1, since the function is worked out after its arguments.
    for (int i = count - 1; i >= 0; --i) {
        const q_node& given = *kids[first + i];
        from[i] = given.kind == Q_RUN_CONST ? constant(look_at(given.value)) // also `::`, in `f[]`
                                            : kept(expression(given), kids, first + i);
        if (from[i] < 0) return false;
        from[i] = with_list(from[i]);
    }
    return true;
}

// Packs two registers into one number: the low 8 bits say where the item is, and the bits above
// say which local it lies in, plus one, so that 0 means none. An item in register 20 out of local
// 3 gives 20 | 4 << 8 = 1044, from which call_steps gets 20 and 3 back. After an `own` from kept
// the last step is no item, and nothing is packed.
int translation::with_list(int x) const {
    if (x < first_temporary || of_globals()) return x;
    size_t last = steps.size() - 1;
    while (steps[last].op == aside) --last;
    const step& s = steps[last];
    const bool lies_there = (s.op == item || s.op == cell) && s.to == x && s.a < most_locals;
    return lies_there ? x | (s.a + 1) << 8 : x;
}

int translation::call_steps(int op, const called& what, int f, const int* given, int count, int want) {
    int from[q_bare_arguments::most + 1] = {};
    std::transform(given, given + count, from, [](int x) { return x & 255; });
    int lent = 0; // items that stay where they are while the function runs
    for (int i = 0; i < count && (op <= call_field || op == guarded); ++i) {
        const int list = (given[i] >> 8) - 1;
        // Bit 8 + i marks argument i, so a call with two arguments of which the second is lent has
        // 2 | 512 = 514 in its step. An item whose list is itself among the arguments is not
        // marked.
        if (list >= 0 && std::find(from, from + count, list) == from + count) lent |= 256 << i;
    }
    const bool word = q_is_builtin(what.node->value); // which may ask for it by name
    const int own = what.head->kind == Q_RUN_LOCAL ? what.head->slot : -1;
    const auto is_alone = [=](int x) { return x != own && std::count(from, from + count, x) == 1; };
    const auto has_other_use = [=](int x) { return x < most_locals && !is_alone(x); };
    // Whether the function may have the values for itself. In `x:f[x;y]` the old x is about to be
    // replaced, is given once and is not f; in an answer, no local is needed afterwards. `f[x;x]`
    // doesn't pass, as is_alone counts x twice.
    const bool last_use =
        !word && !of_globals() &&
        (want >= 0 && want < most_locals ? is_alone(want)
                                         : what.node == answered && std::none_of(from, from + count, has_other_use));
    if (of_globals()) want = -1; // not every value can go there at once
    called made = what;
    // For `x:f[x;y]` this gives 1, as argument 0 lies in the register that the answer goes to;
    // `x:f[y;x]` gives 2.
    for (int i = 0; i < count && last_use && want >= 0; ++i) made.handed_on |= uint8_t((from[i] == want) << i);
    // 2 + (count + 1) / 2 is the number of steps the call takes up: itself, an aside for the
    // function, and one for every two arguments. Three arguments make 4.
    const int to = one_step(op, want, 2 + (count + 1) / 2, count | lent);
    emit(aside, f, last_use, call_number(made));
    for (int i = 0; i < count; i += 2) emit(aside, from[i], from[i + 1]);
    return to;
}

int translation::function_at_hand(const q_node& head) {
    if (head.kind == Q_RUN_CONST) return constant({uintptr_t(head.value), 0});
    if (head.kind == Q_RUN_LOCAL) return look(head.slot);
    return head.run == run::global || head.run == run::self ? 0 : listed_function(head);
}

int translation::called_function(const q_node& n, int want) {
    int from[q_bare_arguments::most + 1] = {};
    const int count = n.count - 1;
    if (!arguments(n.kids, 1, count, from)) return -1;
    const q_node &head = *n.kids[0], &last = *n.kids[count];
    const bool computed = head.kind == Q_RUN_OTHER && head.run != run::self && head.run != run::global;
    const bool names_field = count == 1 && last.kind == Q_RUN_CONST && last.value->type == -TAL_SYM;
    // With a constant symbol as the one argument, the local may be a record of which a single
    // field is wanted, so it isn't counted as used whole.
    if (head.kind == Q_RUN_LOCAL && !names_field) whole.add(head.slot);
    const int f = function_at_hand(head);
    if (f < 0) return f;
    called what{.node = &n, .head = &head};
    for (int i = 0; i < count; ++i)
        if (const int at = asks_once(*n.kids[i + 1]); at >= 0)
            what.given_item = int8_t(i), what.given_from = int8_t(apart.slot), what.given_place = int8_t(at);
    note_replaced(n, what);
    const bool held = computed || head.kind >= Q_RUN_CONST;
    if (held && n.value && !applies_data(n)) {
        what.word = count == 1 ? run::quick_word_of(n) : nullptr;
        what.of_two = count == 2 ? run::quick_pair_of(n) : nullptr;
    }
    const int op = what.word || what.of_two ? call_word : held ? call_held : head.run == run::self ? call_itself : call;
    return call_steps(op, what, f, from, count, want);
}

// A call like `f[1;;3][2]`, for which the part in the middle is not made: what it holds goes in
// front, then what is given, so 1, 3, 2, and `held` tells the places of the first ones.
int translation::called_in_parts(const q_node& n, int want) {
    const iteration what = in_parts(n);
    const q_node& head = *what.f;
    called made{.node = &n, .head = &head, .part = what.part};
    std::vector<const q_node*> all;
    made.held = add_held(*what.part, all);
    all.insert(all.end(), what.args, what.args + what.count);
    int from[q_bare_arguments::most + 1] = {};
    if (!arguments(all.data(), 0, int(all.size()), from)) return -1;
    if (head.kind == Q_RUN_LOCAL) whole.add(head.slot);
    const int f = function_at_hand(head);
    const int op = head.kind >= Q_RUN_CONST ? call_held : head.run == run::self ? call_itself : call;
    return f < 0 ? f : call_steps(op, made, f, from, int(all.size()), want);
}

int translation::protected_function(const q_node& n, int want) {
    const run::protected_arguments given = run::protected_arguments_of(n);
    const iteration what = iterated(Q_NO_ITER, *n.kids[1], given.all, given.count); // `@[f[x];y;g]` makes no projection
    called made{.node = &n, .head = what.part ? what.f : n.kids[1], .part = what.part};
    // The function stands first so that arguments, which starts at 1, sees it as still to run. The
    // handler goes last in the list, and so is worked out before the others.
    std::vector<const q_node*> all{made.head};
    if (what.part) made.held = add_held(*what.part, all);
    all.insert(all.end(), given.all, given.all + given.count);
    all.push_back(n.kids[3]);
    const int count = int(all.size()) - 1;
    int from[q_bare_arguments::most + 1] = {};
    if (count > q_bare_arguments::most || !arguments(all.data(), 1, count, from)) return -1;
    const int f = function_at_hand(*made.head);
    return f < 0 ? f : call_steps(guarded, made, f, from, count, want);
}

int translation::queried(const q_node& n, int want) {
    const q_node& query = *run::query_in(n);
    std::vector<const q_node*> given;
    std::copy_if(query.kids + 1, query.kids + query.count, std::back_inserter(given),
                 [](auto* kid) { return kid->kind != Q_RUN_CONST; });
    int from[q_most_clauses + 1] = {};
    if (!arguments(given.data(), 0, int(given.size()), from)) return -1;
    return call_steps(ask, {.node = &n, .head = query.kids[0]}, 0, from, int(given.size()), want);
}

// Gives the side that is no constant, so that the number can stand in the step itself. A number on
// the left is brought to the right: `3<x` becomes `x>3`, while sums and products may just be
// swapped. `op` may have been turned even when the answer is null, so the callers then take it
// from the node again.
const q_node* translation::beside_number(const q_node& verb, tal_op& op, int& number) {
    using enum tal_op;
    op = *verb.row->dyadic.op;
    const q_node *x = verb.kids[1], *y = verb.kids[2];
    if (x->kind == Q_RUN_CONST) {
        constexpr tal_op turned[] = {eq, ne, gt, ge, lt, le};
        if (is_compare(op)) op = turned[int(op) - int(eq)];
        else if (op != add && op != mul) return nullptr;
        std::swap(x, y);
    }
    return x->kind != Q_RUN_CONST && takes_number(op, *y, number) ? x : nullptr;
}

bool translation::takes_number(tal_op op, const q_node& y, int& number) {
    using enum tal_op;
    // The number has to fit the 16 bits of a step's operand: 5 does, while 40000 would come back
    // as -25536 and is refused.
    if (y.kind != Q_RUN_CONST || !is_plain_long(y.value) || y.value->i64 != int16_t(y.value->i64)) return false;
    number = int(y.value->i64);
    if (op == idiv || op == mod) return number >= 2 && number <= most_divisor;
    return op == div ? number != 0 : op < div || is_compare(op);
}

// `data` marks the node for as long as it is worked out, so that calls_function and indexed treat
// it as an item taken out of something. The mark from before comes back even when the answer is
// -1, since such heads can be nested.
int translation::listed_function(const q_node& n) {
    const q_node* const before = std::exchange(data, &n);
    const int f = expression(n);
    return data = before, f;
}

// Whether a function takes more than so many arguments, as far as one can tell.
bool translation::lacks_some(const q_node& head, int given) const {
    if (head.kind == Q_RUN_LOCAL) return functions.has(head.slot) && functions.rank[head.slot] > given;
    if (head.run == run::self) return own_rank > given;
    const tal_t* f = head.run == run::global ? q_env_cell_get(&head.cell, head.name) : head.value;
    return f && q_carrier(f) == Q_LAMBDA && q_fn_rank(f) > given;
}

// Takes a function that is at hand, or a part of one: `f[1]` if f wants more than one argument, or
// `f[1;;3]` with its hole. For a part, `f` is the head behind it and `part` the node itself. An
// empty answer, with a null `f`, tells the callers that neither fits.
translation::iteration translation::iterated(q_iter_id iter, const q_node& f, const q_node* const* args,
                                             int count) const {
    const auto at_hand = [](const q_node& f) {
        return f.kind >= Q_RUN_CONST || f.run == run::global || f.run == run::self;
    };
    if (at_hand(f)) return {iter, &f, args, count};
    const int held = f.count - 1, flags = f.flags & ~Q_NODE_UNUSED;
    if (f.kind != Q_RUN_OTHER || !f.kids || held < 1 || f.slot >= 0 || held + count > q_bare_arguments::most) return {};
    const q_node& head = *f.kids[0];
    const bool holds = flags ? flags == Q_NODE_HOLES && f.run == run::apply && !q_is_builtin(f.value)
                             : f.by_head && lacks_some(head, held);
    return holds && at_hand(head) ? iteration{iter, f.kids[0], args, count, nullptr, &f} : iteration{};
}

// Three forms lead to an answer: a word such as `each` between a function and its argument, a
// constant that was derived already, and a `derive` node. Only the second sets `whole`, which
// folded_bits and quick_fold ask for.
translation::iteration translation::iteration_of(const q_node& n) const {
    const int given = n.count - 1;
    if (n.kind != Q_RUN_OTHER || (n.flags & ~Q_NODE_UNUSED) || !n.kids || given < 1 || n.slot >= 0) return {};
    const q_node& head = *n.kids[0];
    if (n.run != run::apply && q_is_builtin(n.value)) return {}; // most words
    if (n.run == run::apply) {                                   // `f each x`
        const q_op_row* word = given == 2 && head.kind == Q_RUN_CONST ? q_registry_row_of(head.value, 2) : nullptr;
        const bool iterates = word && word->iterator != Q_NO_ITER;
        return iterates ? iterated(word->iterator, *n.kids[1], n.kids + 2, 1) : iteration{};
    }
    if (given > q_bare_arguments::most || n.run != run::call_of(head, given)) return {};
    if (head.kind == Q_RUN_CONST && q_carrier(head.value) == Q_DERIVED && !q_fn_is_restricted(head.value))
        return {q_fn_iter(head.value), &head, n.kids + 1, given, head.value};
    return head.run == run::derive ? iterated(q_iter_id(head.slot), *head.kids[0], n.kids + 1, given) : iteration{};
}

// Bit i - 1 stands for place i: for `f[1;;3]` the arguments 1 and 3 are added and the answer is
// 101 in binary, which is 5.
uint8_t translation::add_held(const q_node& part, std::vector<const q_node*>& args) {
    uint8_t held = 0;
    for (int i = 1; i < part.count; ++i)
        if (part.kids[i]->kind != Q_RUN_HOLE) args.push_back(part.kids[i]), held |= uint8_t(1 << (i - 1));
    return held;
}

int translation::iterates(const q_node& n, const iteration& what, int want) {
    called made{.node = &n, .word = quick_fold(what), .head = what.f, .iter = what.iter, .whole = what.whole};
    made.razed = razed == &n;
    std::vector<const q_node*> all;
    made.part = what.part;
    if (what.part) made.held = add_held(*what.part, all);
    all.insert(all.end(), what.args, what.args + what.count);
    int from[q_bare_arguments::most + 1] = {};
    if (!arguments(all.data(), 0, int(all.size()), from)) return -1;
    const q_node& head = *what.f;
    if (head.kind == Q_RUN_LOCAL) whole.add(head.slot);
    const int f = what.whole                 ? constant({uintptr_t(q_slot(what.whole, Q_DERIV_FN)), 0})
                  : head.kind == Q_RUN_CONST ? constant({uintptr_t(head.value), 0})
                  : head.kind == Q_RUN_LOCAL ? look(head.slot)
                                             : 0;
    return call_steps(iterate, made, f, from, int(all.size()), want);
}

// `+/` of a few numbers is their sum.
q_quick_word translation::quick_fold(const iteration& what) {
    const q_op_row* verb = what.whole && what.iter == Q_OVER && what.count == 1 ? q_fn_row(what.whole) : nullptr;
    const q_word_fold fold = verb ? q_registry_fold(verb, false) : q_word_fold{};
    if (!fold.f) return nullptr;
    // This node lives only for the question: it poses as a call of the fold's word with one
    // argument, 2 with the head, so that quick_word_of can choose the short function for it.
    q_node call;
    call.run = run::apply;
    call.value = fold.f;
    call.row = fold.word;
    call.count = 2;
    run::call_directly(call, 1);
    return run::quick_word_of(call);
}

// Keeps the registers in order around value_of: an answer in the newest register, above the one
// where the expression began, may move down. That is not done once the point has changed a local,
// as the copy of the old value may lie among those registers.
int translation::expression(const q_node& n, int want) {
    const size_t first = steps.size();
    const int before = temporary, to = value_of(n, want);
    done_by(n, first);
    return to > before && to == temporary - 1 && points.back().changed < 0 ? moved_down(before) : to;
}

// What a step was given has no other use. So its answer takes the first register of those, and the others are free again:
// long expressions need few. An item that lies in a value which only a register holds has to stay beside that.
int translation::moved_down(int to) {
    size_t last = steps.size() - 1;
    while (steps[last].op == aside) --last;
    step& s = steps[last];
    const bool computes = (s.op >= verbs && s.op < holding) || (s.op >= by_number && s.op < leave_long);
    const bool in_variable =
        s.a < first_temporary || (last && steps[last - 1].op == global && steps[last - 1].to == s.a);
    const bool free = computes || s.op == part || (calls_word(s.op) && s.op != keys) ||
                      (calls_pair(s.op) && s.op != join) || ((s.op == item || s.op == cell) && in_variable);
    if (!free || s.to != temporary - 1) return temporary - 1;
    // The step is rewritten in place: if its operands took 12 and 13 and its answer 14, it now
    // writes to 12, and the next free register is 13. So a step let through by `free` must have
    // read its operands before it sets its answer.
    s.to = uint16_t(to);
    temporary = to + 1;
    return to;
}

// The order of the tests matters, as one node can fit several: calls come before indexes, which
// are written the same, and joins of bits before the words they are made of. `nowhere` from a
// helper lets the next test try; -1 means that there are no steps, and is passed on.
int translation::value_of(const q_node& n, int want) {
    if (n.kind == Q_RUN_LOCAL) return whole.add(n.slot), look(n.slot);
    if (n.kind == Q_RUN_CONST) return n.value->type > TAL_DICT ? -1 : constant(look_at(n.value));
    if (n.run == run::set_local) return assigned_here(n);
    if (const q_quick_verb* verb = q_quick(n.row); verb && n.run == verb->change_local) return changed_here(n);
    if (indexes_column(n) && (!calling() || n.kids[2]->kind >= Q_RUN_CONST)) { // its node may look at that once more
        const int at = expression(*n.kids[2]), list = at < 0 ? at : expression(*n.kids[0]);
        return list < 0 ? list : as_one(n, registers_of::column, want, list, at);
    }
    if (n.kind != Q_RUN_OTHER || (n.flags & ~Q_NODE_UNUSED)) return -1;
    if (const int to = briefly(n, want); to != nowhere) return to;
    if (run::is_choice(n)) return choice(n, want);
    if (n.run == run::part_of_local) return as_one(n, registers_of::part_of_moment, want, local(n.kids[0]->slot));
    if (n.run == run::global) return one_step(global, want, 0, call_number({&n}));
    if (std::vector<const q_node*> numbers; !in_vectors && joins_bits(n, numbers)) {
        if (!calling()) return number_of_bits(*n.kids[2], want);
        // tries_bits writes the steps of the numbers twice, once for each way, and after a failed
        // attempt they run twice. So none of the numbers may call a function or change something.
        if (std::ranges::none_of(numbers, [this](auto* one) { return may_call(*one) || changes(*one); }))
            return tries_bits(n, want);
    }
    if (calls_function(n)) return !n.value && in_parts(n).f ? called_in_parts(n, want) : called_function(n, want);
    if (const iteration what = iteration_of(n); what.f) return iterates(n, what, want);
    if (run::protected_arguments_of(n).count) return protected_function(n, want);
    if (run::query_in(n)) return queried(n, want);
    if (n.run == run::signal) {
        const int text = expression(*n.kids[0]);
        return text < 0 ? text : one_step(signals, want, text);
    }
    if (q_quick_of(n)) return verb_of_two(n, want);
    if (run::paired_word_of(n)) {
        const int x = expression(*n.kids[1]->kids[1]);
        return x < 0 ? x : as_one(n, registers_of::paired, want, x);
    }
    if (const int to = made_list(n, want); to != nowhere) return to;
    if (!calling() && is_table(n)) return made_table(n, want);
    if (n.count == 2 && run::is_repeatable(n)) return word_of_one(n, want);
    if (const int to = n.count == 3 ? word_of_two(n, want) : nowhere; to != nowhere) return to;
    if (applies_data(n)) return applied(n, want);
    // Data at an index. A function there is found out when it goes aside.
    const bool indexes = n.by_head && n.count <= 1 + most_levels && n.kids[0]->run != run::self;
    return indexes && n.run != run::apply && !names_function(*n.kids[0]) ? indexed(n, want) : -1;
}

int translation::verb_of_two(const q_node& n, int want) {
    tal_op op;
    int number;
    if (const q_node* x = beside_number(n, op, number); x && !is_compare(op)) {
        const int a = expression(*x);
        return a < 0 ? a : one_step(by_number + int(op), want, a, uint16_t(number));
    }
    const int b = kept(expression(*n.kids[2]), n.kids + 1), a = b < 0 ? b : expression(*n.kids[1]);
    return a < 0 ? a : one_step(verbs + int(*n.row->dyadic.op), want, a, b);
}

int translation::made_list(const q_node& n, int want) {
    if (inner_name(n) == "enlist") return collected(n.kids + 1, 1, want);
    if (n.run == run::list && !n.count) return constant({uintptr_t(&q_empty_list), 0});
    if (n.run == run::list) return collected(n.kids, n.count, want);
    if (const q_node* all = inner_name(n) == "raze" ? n.kids[1] : nullptr;
        all && all->count == 3 && is_word(*all, "#") && inner_name(*all->kids[2]) == "enlist" && !calling()) {
        const int x = expression(*all->kids[2]->kids[1]), count = x < 0 ? x : expression(*all->kids[1]);
        return count < 0 ? count : as_one(n, registers_of::repeated, want, count, x);
    }
    const q_node* const two = n.count == 2 && !calling() ? n.kids[1] : nullptr;
    if (!two || two->count != 3 || !run::is_repeatable(*two)) return nowhere;
    const q_quick_pair both = two->row ? run::asked_of_two(inner_name(n), two->row->name) : nullptr;
    if (!both) return nowhere;
    const int y = expression(*two->kids[2]), x = y < 0 ? y : expression(*two->kids[1]);
    if (x < 0) return x;
    const int to = one_step(fused, want, x, y);
    emit(aside, 0, 0, call_number({.node = &n, .pair = both, .fused = registers_of::part_asked}));
    return to;
}

// Goes from the shortest way to the longest, with called_word as the last resort: `not a<b`
// becomes `a>=b`, and a `count` that was measured already is just its register, without a new
// step.
int translation::word_of_one(const q_node& n, int want) {
    if (const q_node* compared = calling() ? nullptr : opposite(n)) {
        const int b = expression(*compared->kids[2]), a = b < 0 ? b : expression(*compared->kids[1]);
        return a < 0 ? a : one_step(verbs + int(opposite(*compared->row->dyadic.op)), want, a, b);
    }
    if (const q_quick_pair both = run::quick_fold_of(n)) return word_on_verb(n, both, want);
    if (const int among = names_among_keys(n, want); among != nowhere) return among;
    if (counts_local(n)) {
        for (const measured& known : lengths)
            if (known.slot == n.kids[1]->slot) return known.at;
    }
    if (inner_name(n) == "raze" && iteration_of(*n.kids[1]).f) return razes_each(n, want);
    const int a = expression(*n.kids[1]);
    return a < 0 ? a : called_word(n, a, want);
}

int translation::word_of_two(const q_node& n, int want) {
    const q_node &x = *n.kids[1], &y = *n.kids[2];
    if (is_word(n, "#") && y.count == 3 && is_word(y, "_") && !calling()) { // a part of a text
        points.back().puts_off = true;                                      // what `_` refuses
        const int text = expression(*y.kids[2]), from = text < 0 ? text : expression(*y.kids[1]);
        const int count = from < 0 ? from : expression(x);
        return count < 0 ? count : as_one(n, registers_of::part_of_text, want, count, from, text);
    }
    if (is_word(n, "in") && y.count == 3 && is_word(y, ",")) { // which needs no list
        const int c = kept(expression(*y.kids[2]), y.kids + 1), b = c < 0 ? c : expression(*y.kids[1]);
        const int a = b < 0 ? b : expression(x);
        // b is not kept while x runs, and c was kept only for the sake of b. So an x that may call
        // gets no steps here.
        if (a < 0 || may_call(x)) return -1;
        const int to = one_step(among, want, a, b);
        emit(aside, 0, c, call_number({&n}));
        return to;
    }
    const bool may_fail = x.kind < Q_RUN_CONST && !is_pair(x);
    if (is_word(n, "in") && inner_name(y) == "key" && !may_call(x) && !(calling() && may_fail))
        return is_a_key(n, want);
    if (is_word(n, "sv") && x.kind == Q_RUN_CONST && !q_name_of(look_at(x.value)) && y.count == 3 && is_word(y, ","))
        return name_of_two(n, want);
    if (is_word(n, ",")) {
        const bool grows = x.kind == Q_RUN_LOCAL && x.slot == want;
        if (inner_name(y) == "string" && !grows) return text_behind(n, want);
        if (inner_name(x) == "enlist" && calls_function(y)) return put_first(n, want);
        if (run::quick_pair_of(n)) {
            const size_t before = steps.size();
            const int to = chained(n, want);
            // -1 without new steps means that chained did not apply, and the ordinary join
            // follows. With new steps, one of its items had none, and the statement can't go on
            // from half a list.
            if (to >= 0 || steps.size() > before) return to;
        }
    }
    if (!run::is_repeatable(n)) return nowhere;
    const int b = kept(expression(y), n.kids + 1), a = b < 0 ? b : expression(x);
    return a < 0 ? a : called_pair(n, a, b, want);
}

// `x in key d` asks d itself, so no list of keys is made. A pair `(a;b)` needs its target register
// beforehand: has_two writes there and goes on behind `has`, while `has` with the collected pair
// serves what has_two does not take.
int translation::is_a_key(const q_node& n, int want) {
    const q_node& sought = *n.kids[1];
    points.back().puts_off |= !calling(); // what has no keys
    const int to = !is_pair(sought) ? want : want < 0 ? new_register() : want;
    const int d = expression(*n.kids[2]->kids[1]);
    int on = -1, a = d;
    if (d >= 0) a = is_pair(sought) ? paired(sought, has_two, d, to, &on) : expression(sought);
    if (a < 0) return a;
    const int made = one_step(has, to, a, d);
    emit(aside, 0, 0, call_number({&n}));
    if (on >= 0) steps[size_t(on)].b = here();
    return made;
}

int translation::indexed(const q_node& n, int want) {
    const q_node &head = *n.kids[0], &index = *n.kids[1];
    const bool names_field = n.count == 2 && index.kind == Q_RUN_CONST && index.value->type == -TAL_SYM;
    // A row followed by a field name is read as one cell, so that the record in between isn't
    // made.
    if (names_field && indexes_variable(head) && !calling()) {
        const int row = expression(*head.kids[1]), x = row < 0 ? row : expression(*head.kids[0]);
        return x < 0 ? x : one_cell(want, x, row, constant(look_at(index.value))); // a field of a record
    }
    const bool of_variable = head.kind == Q_RUN_LOCAL || head.run == run::global;
    if (n.count == 2 && is_pair(index) && of_variable) {
        const int to = want < 0 ? new_register() : want, list = expression(head);
        int on = -1;
        const int at = list < 0 ? list : paired(index, of_two, list, to, &on);
        if (at < 0) return at;
        item_of(head, list, at, to);
        // of_two comes here when it has found the item without a list of the two. Otherwise the
        // list was collected and item_of has looked it up, and both ways end in `to`.
        steps[size_t(on)].b = here();
        return to;
    }
    if (n.count == 3 && is_pair(index) && of_variable) return cell_under_two(n, want);
    int number;
    // Here the attempt stands before the index: if it succeeds, the steps of the index don't run
    // at all.
    if (const q_quick_pair quick = kept_by_length(n, number)) {
        const int to = want < 0 ? new_register() : want, list = look(head.slot);
        const int on = tries_pair(to, list, constant({val::i64, number}), {.node = &index, .pair = quick}, attempt),
                  at = expression(index);
        if (at < 0) return at;
        item_of(head, list, at, to);
        steps[size_t(on)].b = here();
        return to;
    }
    int from[1 + most_levels] = {};
    for (int i = n.count - 1; i > 0; --i)
        if ((from[i] = kept(expression(*n.kids[i]), n.kids, i)) < 0) return -1;
    const bool named =
        n.count == 2 && head.kind == Q_RUN_LOCAL && index.kind == Q_RUN_CONST && index.value->type == -TAL_SYM;
    int list = named ? look(head.slot) : &n == data ? looked_into(head) : expression(head);
    if (list < 0) return list;
    if (n.count == 2) return item_of(head, list, from[1], want);
    // The first two indexes share one step, and each further one takes its own. With four of them,
    // a cell comes from the first two, an item from the third, and the fourth writes to `want`.
    list = one_cell(n.count == 3 ? want : -1, list, from[1], from[2]);
    for (int i = 3; i < n.count; ++i) list = one_step(item, i == n.count - 1 ? want : -1, list, from[i]);
    return list;
}

// Reads a cell under a pair of keys, `t[(a;b);c]`. cell_of_two tries it with the keys as they lie
// in their registers, and goes on at the end if it can. Only the steps behind it collect the pair
// and fetch a global's value for one_cell.
int translation::cell_under_two(const q_node& n, int want) {
    const q_node &head = *n.kids[0], &keys = *n.kids[1];
    const int to = want < 0 ? new_register() : want, place = new_register(), name = expression(*n.kids[2]);
    const int b = name < 0 ? name : expression(*keys.kids[1]), a = b < 0 ? b : expression(*keys.kids[0]);
    if (a < 0) return a;
    const bool is_local = head.kind == Q_RUN_LOCAL;
    int list = is_local ? expression(head) : 0;
    // Noted only if the attempt is the very first step of a condition that belongs to no loop, so
    // that nothing of the condition runs before `place` is asked for.
    if (const point& asks = points.back(); asks.condition && !asks.loop && here() == asks.first)
        found = {&n, place, points.size() - 1, points.size()};
    emit(cell_of_two, to, list, a);
    const int on = emit(aside, b, name);
    emit(aside, place, 0, call_number({&head}));
    if (!is_local) list = expression(head);
    const int at = one_step(collect, -1, 0, 2);
    emit(aside, a, b);
    one_cell(to, list, at, name);
    steps[size_t(on)].b = here();
    return to;
}

int translation::called_word(const q_node& n, int x, int want) {
    // `none` gives an empty q_out, which holds no answer, so a step has a function to call even
    // where no quick one exists.
    const q_quick_word quick = run::quick_word_of(n), none = [](q_out) { return q_out{}; };
    const q_short_maker short_one = run::short_maker_of(n);
    const std::string_view name = inner_name(n);
    const bool of_one =
        name == "neg" || name == "abs" || name == "first" || name == "last"; // mostly, which need no vector
    const int op = short_one && !of_one                 ? make
                   : inner_name(n) == "count"           ? length
                   : inner_name(n) == "first"           ? head
                   : want < 0 && inner_name(n) == "key" ? keys
                   : quick || q_is_builtin(n.value)     ? word
                                                        : by_name;
    const bool looks = run::only_looks_at_arguments(n);
    return one_step(op, want, x,
                    call_number({.node = &n, .word = quick ? quick : none, .make = short_one, .looks = looks}));
}

int translation::called_pair(const q_node& n, int x, int y, int want) {
    const q_short_maker short_one = run::short_maker_of(n);
    const q_quick_pair quick = run::quick_pair_of(n), none = [](q_out, q_out) { return q_out{}; };
    const bool counts = quick && quick == run::quick_cast_to({val::c8, 'j'});
    const int op = short_one            ? make_of_two
                   : counts             ? number_of
                   : is_word(n, ",")    ? join
                   : is_word(n, "~")    ? same
                   : is_word(n, "xbar") ? bucket
                   : is_word(n, "in")   ? among_few
                                        : pair;
    const bool looks = run::only_looks_at_arguments(n);
    const int to = one_step(op, want, x, y);
    emit(aside, 0, 0, call_number({.node = &n, .pair = quick ? quick : none, .make = short_one, .looks = looks}));
    return to;
}

// The caller has to fill in b of the aside at `on`, the place to go on at when the attempt
// succeeds. The steps behind it collect the pair as a list for the general way, and the register
// of that list is the answer.
int translation::paired(const q_node& list, int op, int dict, int to, int* on, int last) {
    const int b = expression(*list.kids[1]), a = b < 0 ? b : expression(*list.kids[0]);
    if (a < 0) return a;
    emit(op, to, dict, a);
    *on = emit(aside, b, last);
    const int made = one_step(collect, -1, 0, 2);
    emit(aside, a, b);
    return made;
}

bool translation::indexes_column(const q_node& n) const {
    const bool leaves_first = n.run == run::apply && n.count == 3 && !n.value && n.kids[1]->kind == Q_RUN_HOLE &&
                              n.kids[2]->kind != Q_RUN_HOLE && (n.flags & ~Q_NODE_UNUSED) == Q_NODE_HOLES;
    if (!leaves_first) return false;
    const q_node& head = *n.kids[0];
    return head.kind == Q_RUN_LOCAL ? !functions.has(head.slot) : head.run == run::global && !names_function(head);
}

int translation::applied(const q_node& n, int want) {
    const q_node& head = *n.kids[1];
    if (calling()) return called_function(n, want);
    const int at = expression(*n.kids[2]), list = at < 0 ? at : expression(head);
    // With `@` this is an ordinary index. Otherwise the right side is a path into the data, which
    // at_path follows in one step.
    if (list < 0 || applies(n, '@')) return list < 0 ? list : item_of(head, list, at, want);
    const int to = one_step(fused, want, list, at);
    emit(aside, 0, 0, call_number({.node = &n, .fused = registers_of::at_path}));
    return to;
}

int translation::looked_into(const q_node& head) {
    tal_t* const value = head.run == run::global ? q_env_cell_look(&head.cell, head.name) : nullptr;
    if (!value || value->type != TAL_DICT || is_plain_dict(value)) return expression(head);
    const size_t first = steps.size();
    const int to = one_step(space, -1, 0, call_number({&head}));
    return done_by(head, first), to;
}

bool translation::names_function(const q_node& head) {
    const tal_t* value = head.run == run::global ? q_env_cell_look(&head.cell, head.name) : nullptr;
    // An unset global counts as a function, and so does a single value, such as a name or the
    // number of a handle: an index is chosen only for what is seen to be data.
    return head.run == run::global && (!value || value->type < 0 || value->type > TAL_DICT);
}

bool translation::indexes_variable(const q_node& n) {
    const bool variable =
        n.by_head && n.count == 2 && (n.kids[0]->kind == Q_RUN_LOCAL || n.kids[0]->run == run::global);
    return variable && !names_function(*n.kids[0]);
}

// Whether an expression looks at the local, or changes it.
bool translation::mentions(const q_node& n, int slot) {
    if (n.kind == Q_RUN_CONST) return false;
    // A slot is compared whatever the kind of node, so a `derive` node, which keeps its iterator
    // there, can match by chance. That errs towards yes, and costs no more than a copy of the old
    // value or the steps.
    return n.slot == slot ||
           (n.kids && std::any_of(n.kids, n.kids + n.count, [slot](auto* kid) { return mentions(*kid, slot); }));
}

// Copies the local to a register before it is changed, so that the old value is at hand if the
// statement has to begin anew. A point has room for one such local, and in a branch the copy might
// be skipped at run time, so both cases are refused.
bool translation::keeps_old(int slot) {
    point& mine = points.back();
    if (mine.changed >= 0 || branching) return false;
    const int before = one_step(move, -1, local(slot));
    mine.changed = int16_t(slot);
    mine.before = uint16_t(before);
    mine.since = here();
    return true;
}

int translation::assigned_here(const q_node& n) {
    const auto is_read = [&] { return read.has(n.slot); };
    // In `(x:3)+x` the x on the right is read first, and its operand is the local's own register.
    // The assignment would change it before the sum is made, so a local that was read already gets
    // no steps.
    if (n.slot >= most_locals || !n.kids || is_read()) return -1;
    const bool changes = mentions(*n.kids[0], n.slot); // `c x:lower x`
    if (changes && !keeps_old(n.slot)) return -1;
    const int y = expression(*n.kids[0], target(n.slot));
    if (y < 0 || (is_read() && !changes)) return -1;
    if (y != n.slot) emit(move, n.slot, y);
    return whole.add(n.slot), look(n.slot);
}

int translation::changed_here(const q_node& n) {
    const bool seen = read.has(n.slot);
    if (seen || n.slot >= most_locals || !keeps_old(n.slot)) return -1;
    const int y = expression(*n.kids[0]);
    if (y < 0) return -1;
    emit(verbs + int(*n.row->dyadic.op), target(n.slot), n.slot, y);
    return whole.add(n.slot), grows.add(n.slot), look(n.slot);
}

// Items are worked out from the right but put down from the left, two to an aside. With an odd
// count the last aside takes the spare 0 at the end of `from`.
int translation::collected(const q_node* const* items, int count, int want) {
    int from[most_collected + 1] = {};
    if (count > most_collected) return -1;
    for (int i = count - 1; i >= 0; --i)
        if ((from[i] = kept(expression(*items[i]), items, i)) < 0) return -1;
    const int to = one_step(collect, want, 0, count);
    for (int i = 0; i < count; i += 2) emit(aside, from[i], from[i + 1]);
    return to;
}

int translation::chained(const q_node& n, int want) {
    constexpr size_t most = 6;                                                // each takes a register
    if (n.kids[1]->kind == Q_RUN_LOCAL && n.kids[1]->slot == want) return -1; // it grows where it lies
    std::vector<const q_node*> all{n.kids[1]};
    const q_node* rest = n.kids[2];
    // `a,b,c,d` gives its four parts. The list stops at six, and the rest stays one expression:
    // with seven parts, a to e stand alone and `f,g` is the sixth.
    for (; all.size() + 1 < most && rest->count == 3 && is_word(*rest, ","); rest = rest->kids[2])
        all.push_back(rest->kids[1]);
    all.push_back(rest);
    if (all.size() < 3) return -1;
    const int to = collected(all.data(), int(all.size()), want);
    if (to < 0) return to;
    // collected ends with its step and an aside for every two items, so this is the first aside:
    // for three items, the second step from the end. The step in front of it turns from `collect`
    // into `chain`, and the operand that the aside has left takes the call.
    const size_t first = steps.size() - (all.size() + 1) / 2;
    steps[first - 1].op = chain;
    steps[first].b = uint16_t(call_number({.node = &n, .pair = run::quick_pair_of(n)}));
    return to;
}

const q_node* translation::opposite(const q_node& n) {
    const bool negates = inner_name(n) == "not" && q_quick_of(*n.kids[1]);
    return negates && is_compare(*n.kids[1]->row->dyadic.op) ? n.kids[1] : nullptr;
}

tal_op translation::opposite(tal_op op) {
    using enum tal_op;
    constexpr tal_op opposites[] = {ne, eq, ge, gt, le, lt};
    return opposites[int(op) - int(eq)];
}

int translation::choice(const q_node& n, int want) {
    if (n.count % 2 == 0) return -1;
    ++branching;
    const int to = choice_into(n, want < 0 ? new_register() : want);
    --branching;
    return to;
}

int translation::choice_into(const q_node& n, int to) {
    const bool done = each_chosen(n, [&](const q_node& kid) {
        // The ways through a choice have to end in the same register, so a value that lies
        // elsewhere, such as a local, is moved there.
        const int value = expression(kid, to);
        if (value >= 0 && value != to) emit(move, to, value);
        return value >= 0;
    });
    return done ? to : -1;
}

// Comparisons joined by min2 or max2 share one register: the right part fills so_far, and the
// comparison to its left is joined to it by a single `also` or `or_else`, without a register for
// its own answer.
int translation::truth(const q_node& n) {
    const q_quick_verb* verb = q_quick_of(n);
    const tal_op op = verb ? *n.row->dyadic.op : tal_op::add;
    if ((op != tal_op::min2 && op != tal_op::max2) || calling()) return expression(n);
    const int so_far = truth(*n.kids[2]);
    if (so_far < 0) return so_far;
    const q_node& compared = opposite(*n.kids[1]) ? *opposite(*n.kids[1]) : *n.kids[1];
    // Below first_temporary so_far is a variable's register, which joining in place would
    // overwrite, and what is no comparison has no joined step. Both take the usual verb and a new
    // register.
    if (so_far < first_temporary || !q_quick_of(compared) || !is_compare(*compared.row->dyadic.op)) {
        const int a = truth(*n.kids[1]);
        return a < 0 ? a : one_step(verbs + int(op), -1, a, so_far);
    }
    const int b = expression(*compared.kids[2]), a = b < 0 ? b : expression(*compared.kids[1]);
    tal_op by = *compared.row->dyadic.op;
    if (&compared != n.kids[1]) by = opposite(by);
    if (a >= 0) emit((op == tal_op::min2 ? also : or_else) + int(by) - int(tal_op::eq), so_far, a, b);
    return a < 0 ? a : so_far;
}

// Only loops look for who wants to stop them, so that what is not so has jumps of the same kind.
int translation::compared(const q_node& n, bool negated, bool sense) {
    // The answer is the place of the jump, whose target the caller fills in. With `sense` it is
    // taken when the comparison holds, otherwise when it fails.
    tal_op op;
    int number;
    if (const q_node* x = sense ? nullptr : beside_number(n, op, number)) {
        const int a = expression(*x);
        return a < 0 ? a : emit(unlike + int(negated ? opposite(op) : op) - int(tal_op::eq), 0, a, uint16_t(number));
    }
    op = negated ? opposite(*n.row->dyadic.op) : *n.row->dyadic.op;
    const int b = kept(expression(*n.kids[2]), n.kids + 1), a = b < 0 ? b : expression(*n.kids[1]);
    return a < 0 ? a : emit((sense ? holding : failing) + int(op) - int(tal_op::eq), 0, a, b);
}

int translation::branch(const q_node& n, bool sense) {
    const size_t first = steps.size();
    const int at = branch_of(n, sense);
    return done_by(n, first), at;
}

int translation::branch_of(const q_node& n, bool sense) {
    if (q_quick_of(n) && is_compare(*n.row->dyadic.op)) return compared(n, false, sense);
    if (const q_node* positive = calling() ? nullptr : opposite(n)) return compared(*positive, true, sense);
    const bool negated = inner_name(n) == "not" && run::is_repeatable(n);
    if (const q_node& asked = negated ? *n.kids[1] : n; !sense && !calling() && inner_name(asked) == "nil?") {
        const int a = run::is_repeatable(asked) ? expression(*asked.kids[1]) : -1;
        // The jump is taken when the condition fails: `nil? x` fails for a value that is there, so
        // `present` jumps; with a `not` before it, `missing` does.
        return a < 0 ? a : emit(negated ? missing : present, 0, a);
    }
    if (!sense && !calling() && negated) {
        const int a = truth(*n.kids[1]);
        return a < 0 ? a : emit(skips, 0, a);
    }
    if (!sense) return failing_early(n);
    if (run::is_choice(n) && n.count == 3 && is_false(*n.kids[2])) { // `while[$[a;b;0b];...]`
        // When the first part is false, its jump leads just behind the second one, and so out of
        // the loop. Otherwise the second part alone decides whether to go back.
        const int first = branch(*n.kids[0], false), second = first < 0 ? first : branch(*n.kids[1], true);
        if (second >= 0) steps[size_t(first)].to = here();
        return second;
    }
    const int a = truth(n);
    return a < 0 ? a : emit(holds, 0, a);
}

// Begins a point for the condition and fills in its jump: `to` is where a true condition leads
// with `sense`, and a false one without. `yes` holds the step where things go on when the
// condition is true.
bool translation::test(const q_node& n, bool sense, int to, const q_node* loop) {
    begin({.node = &n, .loop = loop, .condition = true});
    // An index and no reference, as `points` may grow and move while the condition is translated.
    const size_t mine = points.size() - 1;
    if (!runs_alone(n)) {
        steps[size_t(emit(aside))].to = uint16_t(to);
        points[mine].yes = sense ? uint16_t(to) : here();
        return true;
    }
    const int at = branch(n, sense);
    // If the last point is another one by now, the condition has begun points of its own, and its
    // jump can't be tied to this one.
    if (at < 0 || points.size() - 1 != mine) return false;
    steps[size_t(at)].to = uint16_t(to);
    points[mine].yes = sense ? uint16_t(to) : here();
    return true;
}

} // namespace on_registers
