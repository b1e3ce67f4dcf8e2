// The step that calls what an iterator makes of a function. One that has steps itself runs like any that is called; one of
// nothing but arithmetic needs no registers.
#include "ops/rows/texts.h"
#include "qlang/run/computed.h"
#include "qlang/run/debugger.h"
#include "qlang/run/each_at_once.h"
#include "qlang/run/function_values.h"
#include "qlang/run/lambda.h"
#include "qlang/run/number_rounds.h"
#include "qlang/run/own_rows.h"
#include "qlang/run/queries.h"
#include "qlang/run/registers.h"
#include "qlang/run/rounds.h"
#include "qlang/run/short_lists.h"
#include "qlang/values/word_row.h"

namespace on_registers {

// The rounds are built by placement new in room that the registers keep for them, so they must fit
// into it.
static_assert(sizeof(q_rounds) <= room_for_rounds);

// Its own functions are none of the words written in q.
static const q_op_row* row_of(const tal_t* f) {
    const q_code* code = f->type == TAL_QFN ? q_known_code(f) : nullptr;
    return code && code->on_registers ? nullptr : q_registry_operand_row(f);
}

// Makes the projection that the iterator is to call from the held arguments, which are consumed.
// With three places and held bits of 5, given[0] goes to place 0 and given[1] to place 2, while
// place 1 stays null and so open. A function with one place gets the hole itself instead of a
// null.
ref registers_of::holds_some(const ref& f, const on_registers::called& what, q_out* given) {
    const int n = what.part->count - 1;
    ref items[q_bare_arguments::most];
    tal_t* args[q_bare_arguments::most];
    for (int i = 0; i < n; ++i) {
        if (what.held >> i & 1) items[i] = val(*given++).box();
        args[i] = what.held >> i & 1 ? items[i].get() : n == 1 ? &q_hole_obj : nullptr;
    }
    q_works(*what.part);
    return q_apply_row(f, q_is_builtin(f) ? q_registry_row_of(f, n) : nullptr, args, n);
}

// A word is called for each item as a lambda is, but for vectors, which it may take as they are.
static const q_code* code_of_word(const tal_t* f, q_iter_id iter, const q_out* given, int n) {
    // Words have no code of this kind. These two only say how many arguments a turn takes, and
    // next_round then calls the word itself.
    static const q_code two{.params = 2}, three{.params = 3};
    if (f->type == TAL_VARY && n == 3 && iter == Q_OVER && q_registry_row_of(f, 1)) return &three; // `ssr/[x;y;z]`
    const auto is_no_list = [given](int i) {
        return given[i].word >= val::boxed && reinterpret_cast<tal_t*>(given[i].word)->type != TAL_LIST;
    };
    // A verb on two takes them whole where it meets the same pairs.
    const auto goes_whole = [&](int i, q_iter_id other) {
        // In `1+/:10 20` both sides go whole, as 1 is a single value and the vector is not the
        // side that stays fixed. In `1 2 3+/:10 20` the left side has to meet each item on the
        // right, so it can't, and the verb is called once for each of them.
        return is_one(given[i]) || (iter != other && is_no_list(i));
    };
    const bool whole = n == 1 ? is_no_list(0)
                              : n == 2 && q_takes_whole(f) && goes_whole(0, Q_EACH_RIGHT) && goes_whole(1, Q_EACH_LEFT);
    const bool each =
        iter != Q_OVER && iter != Q_SCAN && (f->type == (n == 1 ? TAL_UNARY : TAL_BINARY) || (n == 2 && q_applies(f)));
    return !each || n > 2 || whole ? nullptr : n == 1 ? &q_rounds::of_any_function : &two;
}
// What placement new has made is ended by hand. The mark has to go with it, since iterates takes
// it to mean that rounds are under way.
void registers_of::end_rounds() {
    rounds().~q_rounds();
    marks &= ~uint32_t(has_rounds);
}
bool registers_of::keeps_no_answers() const { return rounds().keeps_none(); }

// `functions@\:x`
static bool calls_each(const tal_t* word, const q_out& x) {
    const auto* const list = reinterpret_cast<const tal_t*>(x.word);
    return q_applies(word) && x.word >= val::boxed && !is_row(x) && list->type == TAL_LIST && list->len &&
           q_is_fn(tal_items(list)[0]);
}

// A quick word, with one or two arguments, under an iterator that takes few items: the step behind, or 0.
int registers_of::looks_at_each(const step& s, q_quick_word one, const tal_t* word) {
    const on_registers::called& what = code->calls[(&s)[1].b];
    const uint16_t first = register_behind((&s)[1], 0), second = register_behind((&s)[1], 1);
    const bool each = what.iter == Q_EACH, two = arguments_of(s) == 2;
    const q_out x = get(at(first)), y = two ? get(at(second)) : q_out{};
    if (what.part || is_row(x) || is_row(y)) return 0;
    // The list on the right was made for this call, so it can be changed where it lies and then
    // moves to s.to as the answer.
    if (two && what.iter == Q_EACH_RIGHT && word && was_made(second) && puts_before_each(word, x, y))
        return keep(s.to, take(second)), done_with(x, first, s.to), index_of(s) + s.a;
    val made;
    const bool prior = two && word && what.iter == Q_PRIOR;
    const bool done = prior ? q_short_prior(word, x, y, made)
                      : two ? word && (each || what.iter == Q_EACH_LEFT || what.iter == Q_EACH_RIGHT) &&
                                  q_short_each(word, what.iter, x, y, made)
                            : one && each && q_short_each(one, x, made);
    // The arguments are let go only when the answer is in its place. Until then the caller can
    // still try another way with them.
    if (!done || !keep(s.to, std::move(made))) return 0;
    if (two) done_with(y, second, s.to);
    return done_with(x, first, s.to), index_of(s) + s.a;
}

// Whether an iterator would call its function for no items, which makes none.
bool registers_of::takes_nothing(const step& s) const {
    const on_registers::called& what = code->calls[(&s)[1].b];
    const auto is_empty = [&](int i) {
        const q_out& x = at(register_behind((&s)[1], i));
        const auto* const list = reinterpret_cast<const tal_t*>(x.word);
        return x.word >= val::boxed && !is_row(x) && is_collection(list) && !list->len;
    };
    // Held arguments lie before the open ones. With three arguments of which one is held, open is
    // 2 and first is 1.
    const int n = arguments_of(s), open = n - std::popcount(what.held), first = n - open;
    // With two open arguments both have to be empty. If only one is, the call goes on its usual
    // way.
    if (what.iter == Q_EACH) return open == 1 ? is_empty(first) : open == 2 && is_empty(first) && is_empty(first + 1);
    return open == 2 &&
           ((what.iter == Q_EACH_RIGHT && is_empty(first + 1)) || (what.iter == Q_EACH_LEFT && is_empty(first)));
}

// On false the arguments still have to be there, since iterates_over hands the same ones to
// iterates_properly. The mark is set before begin is asked, and end_rounds takes back both.
bool registers_of::begins_rounds(q_iter_id iter, tal_t* f, const q_code& callee, q_out* given, int n, unsigned holds) {
    q_rounds* const made = new (&rounds()) q_rounds;
    marks |= has_rounds;
    return made->begin(iter, f, callee, given, n, holds) || (end_rounds(), false);
}

// The answer for no items: an empty list, and the function is not called. The arguments are let go
// as after any other call.
int registers_of::finds_nothing(const step& s) {
    for (int i = 0; i < arguments_of(s); ++i) {
        const uint16_t offset = register_behind((&s)[1], i);
        done_with(get(at(offset)), offset, s.to);
    }
    // s.a is the number of steps that the call takes up, so this is the step that follows it, the
    // raze where the call is razed.
    const step& behind = (&s)[s.a];
    const bool razed = site_of(s).razed; // which is the same
    const uint16_t to = razed ? behind.to : s.to;
    // Where nobody wants the answer a bare number is enough. A local owns what it has and gets a
    // share of the empty list; a temporary register may just point to it.
    if (answers_nobody(s)) set(at(to), val::b8, 0);
    else if (to < code->first_temporary) keep(to, share(&q_empty_list));
    else set(at(to), uintptr_t(&q_empty_list), 0);
    // A raze that has been dealt with is skipped: the second step behind its first says where to
    // go on, as next_round has it too.
    return razed ? (&behind)[2].b : index_of(s) + s.a;
}

// How many items an iterator takes from a vector or list, or rows from a table in memory; -1 for all else.
static int64_t items_in(const q_out& x) {
    if (x.word < val::boxed || is_row(x)) return -1;
    const auto* const list = reinterpret_cast<const tal_t*>(x.word);
    if (list->type == TAL_LIST || (list->type > 0 && val::kind_of(-list->type))) return list->len;
    return list->type == TAL_TABLE && row_of(x, {val::i64, 0}).word ? tal_table_nrows(list) : -1;
}

// `f each x` of one item is but a call, where nobody wants to have the answer.
bool registers_of::calls_for_only_item(const step& s, tal_t* f, const q_code& callee) {
    // Bit k of held is about parameter k, but the registers have the held arguments first. With
    // three parameters and held bits of 2, parameters 0, 1 and 2 come from registers 1, 0 and 2.
    const on_registers::called& what = site_of(s);
    q_out given[q_bare_arguments::most];
    for (int k = 0, whole = 0, open = std::popcount(what.held); k < callee.params; ++k) {
        const bool is_whole = what.held >> k & 1;
        const q_out x = get(at(register_behind((&s)[1], is_whole ? whole++ : open++)));
        given[k] = is_whole ? x : item_of(x, {val::i64, 0});
        // Up to here everything is borrowed, so false leaves the call as it was.
        if (!given[k].word || is_row(given[k])) return false;
    }
    if (!may_call()) return false;
    // These registers are not marked as in_rounds: there are no rounds that could take the answer.
    // The items get shares of their own, as the list stays where it is.
    registers_of* const made = behind(this, *callee.on_registers);
    for (int k = 0; k < callee.params; ++k) {
        const q_out& x = given[k];
        made->give(k, x.word < val::boxed ? x : q_out(val(share(reinterpret_cast<tal_t*>(x.word)))));
    }
    return made->lambda = f, true;
}

// Begins `f each x` for code that has steps. `nowhere` says that nothing has been taken and
// iterates_over should try; 0 says that f has been entered, and anything else is what
// finds_nothing or next_round answers. So all refusals stand before the rounds are made.
int registers_of::begins_each(const step& s, tal_t* f, const q_code& callee) {
    const on_registers::called& what = site_of(s);
    const int held = std::popcount(what.held), n = arguments_of(s);
    // Code that computes or has a quick word is refused because iterates_over has shorter ways for
    // it. Where all arguments are held there is no item to go through.
    if (what.iter != Q_EACH || callee.params != n || n == held || what.held >> n || callee.computes || callee.quick)
        return nowhere;
    const auto from = [&](int i) { return register_behind((&s)[1], i); };
    const int64_t items = items_in(at(from(held)));
    if (items < 0) return nowhere;
    // The other open arguments need just as many items. An atom among them counts as -1 and so is
    // refused as well.
    for (int i = held + 1; i < n; ++i)
        if (items_in(at(from(i))) != items) return nowhere;
    if (!items) return finds_nothing(s);
    const bool asks = callee.count == 1 && callee.statements[0]->run == run::query;
    // A lambda that is only a query, and a long list, are left to iterates_over, which may answer
    // for all items at once.
    if (asks || items >= long_texts) return nowhere;
    if (items == 1 && answers_nobody(s) && calls_for_only_item(s, f, callee)) return 0;
    for (int i = 0; i < held; ++i)
        if (is_row(at(from(i)))) return nowhere;
    q_rounds* const made = new (&rounds()) q_rounds;
    marks |= has_rounds;
    const auto owned = [&](uint16_t offset) {
        return at(offset).word < val::boxed ? get(at(offset)) : given(s, offset);
    };
    // whole and open count up with every call, so begin_each has to ask for each parameter once
    // and in rising order.
    auto argument = [&, whole = 0, open = held](int k) mutable {
        return owned(from(what.held >> k & 1 ? whole++ : open++));
    };
    // The bits of the parameters that change from item to item: with n = 3 and held bits of 1 they
    // are 7 & ~1 = 6.
    made->begin_each(f, callee, ~unsigned(what.held) & ((1u << n) - 1), items, !answers_nobody(s), argument);
    if (what.razed) made->raze();
    return next_round(s);
}

bool registers_of::begins_functions(const step& s) {
    const uint16_t functions = register_behind((&s)[1], 0), given = register_behind((&s)[1], 1);
    const bool alone = site_of(s).iter == Q_EACH_LEFT && !site_of(s).part && !is_row(at(given));
    // Asked before anything is taken, so that false leaves both registers as they were. After that
    // the rounds own the functions and x.
    if (!alone || !q_rounds::lists_functions(at(functions))) return false;
    q_rounds* const made = new (&rounds()) q_rounds;
    marks |= has_rounds;
    const q_out x = at(given).word < val::boxed ? get(at(given)) : q_out(val(take(given)));
    made->begin_functions(take(functions), x);
    if (answers_nobody(s)) made->keep_none();
    return true;
}

bool registers_of::begins_lists(const step& s) {
    const on_registers::called& what = code->calls[(&s)[1].b];
    const q_out called = at(register_behind((&s)[1], 0)), lists = at(register_behind((&s)[1], 1));
    // There is one function on the left, so `f .'lists` and `f ./:lists` call it in the same way:
    // once for each list, whose items are the arguments.
    const bool each = what.iter == Q_EACH || what.iter == Q_EACH_RIGHT;
    auto* const f = reinterpret_cast<tal_t*>(called.word);
    if (!each || what.part || called.word < val::boxed || lists.word < val::boxed || is_row(called) || is_row(lists))
        return false;
    failure problem;
    const q_code* const callee = q_carrier(f) == Q_LAMBDA ? q_lambda_code(f, &problem) : nullptr;
    if (!callee || !callee->on_registers) return false;
    // x is marked as done only once the rounds have begun. When they refuse, iterates_over goes on
    // and reads the same register again.
    taken x(*this, register_behind((&s)[1], 1));
    if (x.value.failed()) return false;
    q_rounds* const made = new (&rounds()) q_rounds;
    marks |= has_rounds;
    if (!made->begin_lists(f, *callee, x.value)) return end_rounds(), false;
    if (what.razed) made->raze();
    return x.done = true;
}

// `next/[x]` and `next\[x]`, where data says what comes next.
int registers_of::goes_way(const step& s, tal_t* next) {
    const on_registers::called& what = code->calls[(&s)[1].b];
    const bool all = what.iter == Q_SCAN;
    if (arguments_of(s) != 1 || what.part || (!all && what.iter != Q_OVER)) return 0;
    const q_out list{uintptr_t(next), 0}, x = get(at(register_behind((&s)[1], 0)));
    const step& behind = (&s)[s.a];
    // In `count next\[x]` the length step is the one that reads this temporary, so the number goes
    // straight to where that step would put it, and the steps go on behind it. A length of 0 means
    // that there was no short way.
    if (all && behind.op == length && behind.a == s.to && s.to >= code->first_temporary) { // no list is needed for that
        const int64_t n = q_length_of_way(list, x);
        return n ? (set(at(behind.to), val::i64, n), index_of(behind) + 1) : 0;
    }
    val way;
    return q_short_way(list, x, all, way) && keep(s.to, std::move(way)) ? index_of(s) + s.a : 0;
}

int registers_of::iterates(const step& s) {
    waits = &s;
    if (is(has_rounds)) return next_round(s); // which have begun from outside
    tal_t* const f = function_of(s);
    const q_code* const known = f && f->type == TAL_QFN ? q_known_code(f) : nullptr;
    // Code that is known already is tried first. The sign to go on is `nowhere` and not 0, because
    // 0 means that a function has been entered and its answer is still to come.
    const int next = known && known->on_registers ? begins_each(s, f, *known) : nowhere;
    return next == nowhere ? iterates_over(s, f) : next;
}
// Tries one way after the other, those that need no registers before the rounds. Until the
// arguments are moved to `all`, a way that gives up must leave them in their registers, since the
// next one reads them again from there.
int registers_of::iterates_over(const step& s, tal_t* f) {
    const step& function = (&s)[1];
    const on_registers::called& what = code->calls[function.b];
    const q_node& head = *what.head;
    if (const q_out x = get(at(register_behind(function, 0))); what.word && x.word >= val::boxed && !is_row(x)) {
        const q_out answer =
            reinterpret_cast<tal_t*>(x.word)->len ? what.word(x) : q_out{}; // no items are the verb's matter
        if (answer.word) {
            keep(s.to, answer);
            return done_with(x, register_behind(function, 0), s.to), index_of(s) + s.a;
        }
    }
    const bool named = head.run == run::global;
    if (const int next = f && f->type > TAL_LIST && f->type <= TAL_DICT ? goes_way(s, f) : 0) return next;
    if (f && q_applies(f) && arguments_of(s) == 2 && begins_functions(s)) return next_round(s);
    const bool word = f && q_is_builtin(f), is_lambda = f && q_carrier(f) == Q_LAMBDA;
    failure problem;
    const q_code* callee =
        is_lambda ? q_lambda_code(f, &problem) : nullptr; // memory may end here: nothing is taken yet
    // A lambda has to take just as many arguments as there are. Otherwise an empty list would hide
    // that the call does not fit.
    if ((word || (callee && callee->params == arguments_of(s))) && takes_nothing(s)) return finds_nothing(s);
    const bool applies = word && arguments_of(s) == 2 && calls_each(f, at(register_behind(function, 0)));
    const q_quick_word quick = word ? q_quick_word_of(f) : callee ? callee->quick : nullptr;
    // A word is handed on itself, unless it is about to call the items. A lambda comes with its
    // quick word alone, if it has one, and f is then null.
    const bool looks = word ? !applies : f && !is_lambda && arguments_of(s) == 2 && q_is_short_function(f);
    if (const int next = looks || quick ? looks_at_each(s, quick, looks ? f : nullptr) : 0) return next;
    if (callee && callee->computes) {
        q_out given[q_bare_arguments::most];
        const int n = arguments_of(s);
        // These are only borrowed. They are let go one by one when the answer has been kept;
        // without an answer the registers still have them for what follows.
        for (int i = 0; i < n; ++i) given[i] = get(at(register_behind(function, i)));
        val answer;
        if (std::none_of(given, given + n, is_row) &&
            q_iterate_numbers(what.iter, *callee, given, n, what.held, answer) && keep(s.to, std::move(answer))) {
            for (int i = 0; i < n; ++i) done_with(given[i], register_behind(function, i), s.to);
            return index_of(s) + s.a;
        }
    }
    if (is_lambda && what.iter == Q_EACH && arguments_of(s) == 1) {
        const uint16_t only = register_behind(function, 0);
        const q_out x = at(only);
        tal_t* list = x.word >= val::boxed ? reinterpret_cast<tal_t*>(x.word) : nullptr;
        const bool asks = callee && callee->count == 1 && callee->statements[0]->run == run::query;
        if (list && is_collection(list) && (asks || list->len >= long_texts)) {
            // An answer that failed, or none, is dropped here. The ways below then begin again
            // with the first item.
            enter_frames();
            std::optional<ref> answers =
                q_catch_full([&] { return asks ? q_query_of_each(f, list) : q_each_at_once(f, &list, 1, 1); });
            if (answers && !answers->failed() && keep(s.to, val(std::move(*answers))))
                return done_with(x, only, s.to), index_of(s) + s.a;
        }
    }
    if (word && arguments_of(s) == 2 && q_applies_list(f) && begins_lists(s)) return next_round(s);
    // From here on `all` has the arguments and the registers don't. Whatever comes next has to
    // consume them, also when it fails.
    q_bare_arguments all;
    for (int i = 0; i < arguments_of(s); ++i) {
        const uint16_t offset = register_behind(function, i);
        all.set(i, at(offset).word < val::boxed ? at(offset) : given(s, offset));
    }
    if (word || is_lambda) {
        // No code means that no rounds can be made: for a word that takes its vectors whole, or a
        // lambda whose code could not be had. Both go on to iterates_properly.
        if (word) callee = code_of_word(f, what.iter, all.all, arguments_of(s));
        if (callee && begins_rounds(what.iter, f, *callee, all.all, arguments_of(s), what.held)) {
            if (what.razed) rounds().raze();
            if (answers_nobody(s)) rounds().keep_none();
            return next_round(s);
        }
    }
    // A global without a value, or with a view, is run as its node, which finds the value or the
    // error. If f is null for another reason, the register holds a number or a row, which is boxed
    // and goes on as a value.
    const bool asks = named && (!f || q_carrier(f) == Q_VIEW);
    return iterates_properly(s, asks ? q_run(head, nullptr).box() : f ? share(f) : val(at(function.to)).box(), all);
}

// Constants are there still.
void registers_of::begin_again() {
    // The same registers serve the next turn. What the last one owned is let go before the marks
    // are set anew, since those marks say what there is to let go.
    if (marks & owns_far) let_go(near_owned);
    marks = called | in_rounds | let_go_but_rooms();
    asides = 0;
    asked = false;
    clear_locals();
}

// Goes on until a turn needs registers of its own, and then answers 0; goes_on comes back with its
// answer and with those registers as `last`. Turns that only compute, or that are called as nodes,
// stay within this loop. After the last one the answer goes to its place and the next step is
// returned.
int registers_of::next_round(const step& s, registers_of* last) {
    q_rounds& all = rounds();
    q_bare_arguments given;
    // A set bit marks an argument that the rounds keep for later turns, so this turn must not
    // change or release it. It is asked for anew before the next arguments are fetched.
    unsigned lent = all.lends();
    for (; const q_code* callee = all.next(given.all, lent); lent = all.lends()) {
        if (callee->computes) {
            q_out answer = q_compute(*callee, given, lent);
            // The shortest way: while numbers come out and next_item takes them, no other part of
            // the loop is needed. If nothing comes out, the arguments are still there and the same
            // turn goes on below.
            while (answer.word && answer.word < val::boxed && all.next_item(answer, given.all))
                answer = q_compute(*callee, given, lent);
            if (answer.word) {
                all.take(answer);
                continue;
            }
        }
        if (const q_out answer = callee->quick ? callee->quick(given.all[0]) : q_out{}; answer.word) {
            val unused(given.all[0]);
            all.take(answer);
            continue;
        }
        // `last` serves one turn at most. If the code is the same its registers are used again; if
        // not they have to end first, because new ones are put in the same place behind these.
        registers_of* inner = std::exchange(last, nullptr);
        if (inner && inner->code == callee->on_registers) {
            inner->begin_again();
        } else {
            if (inner) inner->end();
            inner = callee->on_registers && may_call() ? behind(this, *callee->on_registers) : nullptr;
            if (inner) inner->marks |= in_rounds;
        }
        if (inner) {
            for (int i = 0; i < callee->params; ++i) {
                const q_out& x = given.all[i];
                if (lent >> i & 1 || is_row(x)) set(inner->r[i], x.word, x.payload); // what is held here
                else inner->give(i, x);
            }
            inner->lambda = all.function();
            return 0;
        }
        for (int i = 0; i < callee->params; ++i) {
            q_out& x = given.all[i];
            // A call outside registers consumes its arguments. So what is lent is retained once
            // more for it, and a row, which is no value by itself, becomes a record.
            if (is_row(x)) x = val(record_of(x));
            else if (lent >> i & 1 && x.word >= val::boxed) tal_retain(reinterpret_cast<tal_t*>(x.word));
        }
        enter_frames();
        works_on(s);
        tal_t* const f = all.function();
        // The code is entered directly only if f still leads to it. For a word it does not, and
        // q_call_any calls the word.
        const bool known = q_code_taking(f, callee->params) == callee;
        all.take(known ? q_enter_few(f, *callee, given) : q_call_any(f, given.all, callee->params));
    }
    if (last) last->end();
    // The rounds have joined the answers themselves, so the whole goes where the raze would have
    // put it, and the raze is skipped. A failure has to be returned before that, as it is no step
    // to go on from.
    if (ref whole = all.razed()) {
        end_rounds();
        const step& raze = (&s)[s.a]; // it has nothing to do any more
        const int next = takes_answer(raze, val(std::move(whole)));
        return next == failed ? next : (&raze)[2].b;
    }
    // The result is fetched first, because end_rounds destroys what holds it.
    val answer = all.result();
    end_rounds();
    return takes_answer(s, std::move(answer));
}

// Runs in the registers of the function that was called. The rounds are those of the caller, one
// below, and its `waits` is the step that iterates.
int registers_of::goes_on(q_out answer) {
    this[-1].rounds().take(answer);
    return goes_on();
}
int registers_of::goes_on() { return this[-1].next_round(*this[-1].waits, this); }

// The last way, by nodes and function values. It owns f and the arguments, and each way out has to
// consume them or let them go.
int registers_of::iterates_properly(const step& s, ref f, q_bare_arguments& all) {
    enter_frames();
    const on_registers::called& what = code->calls[(&s)[1].b];
    const q_node& call = *what.node;
    if (f.failed()) {
        for (int i = 0; i < arguments_of(s); ++i) val unused(all.all[i]);
        return fails_with(val(std::move(f)));
    }
    q_out* given = all.all;
    int n = arguments_of(s);
    if (what.part) {
        f = holds_some(f, what, given);
        // holds_some has consumed the held arguments even when it fails. So given moves past them
        // first, and only the rest is let go on an error.
        const int held = std::popcount(what.held);
        given += held, n -= held;
        if (f.failed()) {
            for (int i = 0; i < n; ++i) val unused(given[i]);
            return fails_with(val(std::move(f)));
        }
    }
    q_works(call);
    const bool word = call.run == run::apply;
    const q_op_row* row = what.whole ? q_fn_row(what.whole) : word && !q_is_builtin(f) ? nullptr : row_of(f);
    q_out answer;
    // On false nothing has been consumed, so the arguments can still be handed to one of the calls
    // below.
    if (q_is_fn(f) && q_call_iterated({what.iter, f, row, word ? call.value : what.whole}, given, n, &answer))
        return takes_answer(s, answer);
    if (word) return takes_answer(s, run::finish_pair(call, val(std::move(f)), val(given[0])));
    // Only here is a function value needed for `f/` itself: the one that was called, if there is
    // one, or else a new one.
    const ref derived = what.whole ? share(what.whole) : q_derived_new(what.iter, f, row);
    return takes_answer(s, run::call_other(call, derived, given, n));
}

} // namespace on_registers
