/*
 * Calls function values with arguments that may still be plain, so that short calls need no boxes.
 * q_learn_words fills a table of what each built-in word can do, found by the function's spare
 * byte, and until it has run the quick ways find nothing. q_call_function chooses by the kind of
 * function: true means that the arguments are used up and the answer is set, false that they still
 * belong to the caller, who must go another way. q_call_any does so by boxing them for
 * q_apply_row. The asking functions, such as q_quick_answer, only look at their arguments.
 */
#include "qlang/run/function_values.h"

#include <algorithm>

#include "ops/rows/texts.h"
#include "qlang/run/call.h"
#include "qlang/run/caller.h"
#include "qlang/run/debugger.h"
#include "qlang/run/in_place.h"
#include "qlang/run/iterators.h"
#include "qlang/run/lambda.h"
#include "qlang/run/quick_words.h"
#include "qlang/run/short_lists.h"
#include "qlang/run/value_of.h"
#include "qlang/run/views.h"
#include "qlang/values/items.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/word_row.h"

namespace {

// ---- words ----

// How a call that is written out would run (call_word.cpp).
struct word_call {
    // Compared with the function at hand before the entry is used. An entry that was not filled is
    // null here and matches none.
    const tal_t* f = nullptr;
    q_quick_fn verb = nullptr;
    q_quick_word one = nullptr;
    q_quick_pair two = nullptr;
    const q_op_row* row = nullptr;
    bool plain = false;        // its function takes plain values as they are
    bool applies = false;      // it is `@`, which calls what stands on its left
    bool applies_list = false; // it is `.`
    bool looks = false;        // its quick way changes nothing, so that it may be begun anew
    bool quiet = false;        // it does nothing but to answer, and always the same
};
word_call words[256][2]; // by the number in the function's spare byte, with one and with two arguments

word_call call_of(tal_t* f, int n) {
    // A node is built as if the call stood in a program, and the same questions are put to it, so
    // that calls by value and written calls choose alike.
    q_node call;
    call.run = run::apply;
    call.value = f;
    call.row = q_registry_row_of(f, n);
    call.count = n + 1;
    if (!call.row) return {};
    run::call_directly(call, n);
    // Quick verbs exist only for two arguments of a binary function; all others leave this null.
    const q_quick_verb* verb = n == 2 && f->type == TAL_BINARY ? q_quick(call.row) : nullptr;
    const bool plain = run::takes_plain_values(call) && f->type == (n == 1 ? TAL_UNARY : TAL_BINARY);
    const bool quiet = call.row->deterministic && !call.row->side_effect && call.row->iterator == Q_NO_ITER &&
                       !(f->attrs & TAL_FN_RESTRICTED) && !call.row->calls(q_eval_value) && !call.row->calls(q_view) &&
                       f->type != TAL_VARY; // `5!x` does one thing, `-5!x` another
    const std::string_view name = call.row->name;
    const bool applies = n == 2 && name == "@", applies_list = n == 2 && name == ".";
    return {f,
            verb ? verb->fn : nullptr,
            run::quick_word_of(call),
            run::quick_pair_of(call),
            call.row,
            plain,
            applies,
            applies_list,
            applies || applies_list || !call.row->side_effect,
            quiet};
}

bool call_lambda(q_out* given, q_out* answer) {
    // Nothing is taken from `given` before both checks have passed, so that false leaves it whole.
    tal_t* const f = given[0].word < val::boxed ? nullptr : reinterpret_cast<tal_t*>(given[0].word);
    const q_code* const code = q_code_taking(f, 1);
    const q_call_level level;
    if (!code || level.exceeded()) return false;
    // Holds the function while it runs, and releases it afterwards, as the call has used up both
    // arguments.
    const val running(given[0]);
    q_bare_arguments x;
    x.set(0, given[1]);
    return *answer = q_enter_few(f, *code, x), true;
}

bool call_word(tal_t* f, q_out* given, int n, q_out* answer) {
    const word_call& word = words[f->spare][n == 1 ? 0 : 1];
    if (n > 2 || word.f != f) return false;
    if (word.verb) {
        // The vals take over the arguments. If the verb declines they are moved back, because the
        // ways below, or the caller after false, need them.
        val x(given[0]), y(given[1]), out;
        if (word.verb(x, y, out)) return *answer = std::move(out), true;
        given[0] = std::move(x), given[1] = std::move(y);
    } else if (word.one || word.two) {
        *answer = n == 1 ? word.one(given[0]) : word.two(given[0], given[1]);
        if (answer->word) {
            // The quick ways only look at their arguments, so these are released here, and only
            // when there is an answer.
            for (int i = 0; i < n; ++i) val unused(given[i]);
            return true;
        }
    }
    // `f@x` with a lambda on the left runs the lambda itself, without boxing `x`.
    if (word.applies && call_lambda(given, answer)) return true;
    const auto fits = [](const q_out& x) {
        return x.word < val::boxed ? x.word != val::none : is_plain(reinterpret_cast<const tal_t*>(x.word));
    };
    // The last way needs a function that takes plain values and arguments that are all plain, be
    // they boxed or not.
    if (!word.plain || !std::all_of(given, given + n, fits)) return false;
    ref args[2];
    tal_t* now[2];
    // `args` owns the boxes and `now` only points to them, so `args` has to outlive the call.
    for (int i = n - 1; i >= 0; --i) now[i] = args[i] = val(given[i]).box();
    *answer = run::answer_of_word(f, word.row, now, n);
    return true;
}

// ---- what is made of other functions ----

bool is_there(const q_out& x) { return x.word && !q_is_hole(reinterpret_cast<tal_t*>(x.word)); }

// The function in it may be another one that is made of others.
bool call_inner(tal_t* f, q_out* given, int n, q_out* answer) {
    // Too deep a nesting is answered with false and not with an error: the caller's other way then
    // has to deal with it.
    const q_call_level level;
    return !level.exceeded() && q_call_function(f, given, n, answer);
}

// Given just what it lacks it runs as its function does.
bool call_projection(tal_t* f, q_out* given, int n, q_out* answer) {
    // The slots before Q_PROJ_ARGS are not arguments; what is left of the length is the number of
    // places, filled or open.
    const int64_t places = f->len - Q_PROJ_ARGS;
    if (places > q_bare_arguments::most) return false;
    tal_t* const* held = reinterpret_cast<tal_t* const*>(f + 1) + Q_PROJ_ARGS;
    const auto holds = [held](int i) { return held[i] && !q_is_hole(held[i]); };
    int open = 0;
    for (int i = 0; i < places; ++i) open += !holds(i);
    // Only an exact fit is taken, with no argument itself left out. More or fewer than the open
    // places go another way.
    if (open != n || !std::all_of(given, given + n, is_there)) return false;
    q_bare_arguments all;
    // For `f[1;;3]` given `x` this makes 1, `x`, 3. Held values come in as new references, while
    // given ones are moved.
    for (int i = 0, used = 0; i < places; ++i) all.set(i, holds(i) ? q_out(val::from(held[i])) : given[used++]);
    tal_t* const inner = q_slot(f, Q_PROJ_FN);
    const q_code* code = q_code_taking(inner, int(places));
    if (code) *answer = q_enter_few(inner, *code, all);
    if (code || call_inner(inner, all.all, int(places), answer)) return true;
    // Declined: the references to held values are released and the given ones return to their old
    // order, as false promises.
    for (int i = 0, used = 0; i < places; ++i) {
        if (holds(i)) val unused(all.all[i]);
        else given[used++] = all.all[i];
    }
    return false;
}

// Given less than it takes, a function waits for the rest.
bool call_for_rest(tal_t* f, q_out* given, int n, q_out* answer) {
    // `{x+y}[1]` has rank 2 and one argument, and so becomes a projection. A call with all
    // arguments, or with one left out, is not for this way.
    const int rank = q_fn_rank(f);
    if (n >= rank || !std::all_of(given, given + n, is_there)) return false;
    ref items[q_bare_arguments::most];
    tal_t* args[q_bare_arguments::most];
    for (int i = 0; i < n; ++i) args[i] = items[i] = val(given[i]).box();
    ref made = q_projection_new(f, nullptr, args, n, rank);
    if (made.failed()) made = q_dbg_filter(std::move(made), f, args, n);
    return *answer = val(std::move(made)), true;
}

bool call_composition(tal_t* f, q_out* given, int n, q_out* answer) {
    // The function in slot 1 runs first and the one in slot 0 gets its answer. Until the first has
    // run, false is still possible.
    if (!std::all_of(given, given + n, is_there) || !call_inner(q_slot(f, 1), given, n, answer)) return false;
    if (q_is_error(*answer)) return true;
    q_out between = *answer;
    if (call_inner(q_slot(f, 0), &between, 1, answer)) return true;
    // The first function has run and used up the arguments, so the call can no longer be declined
    // or begun anew. The general application finishes it.
    const ref x = val(between).box();
    *answer = q_unboxed(q_apply1(q_slot(f, 0), x));
    return true;
}

bool call_derived(tal_t* f, q_out* given, int n, q_out* answer) {
    return q_call_iterated({q_fn_iter(f), q_slot(f, Q_DERIV_FN), q_fn_row(f), f}, given, n, answer);
}

} // namespace

// An error that nobody has seen yet.
static val failed_iterator(const q_iterated& what, ref error, tal_t** args, int n) {
    // The debugger should see the call as it was written. For a word such as `each` the arguments
    // are the function and the list; for a derived function, which is made here if there is none
    // yet, they are the arguments alone.
    if (what.whole && q_carrier(what.whole) != Q_DERIVED) { // `f each x`
        tal_t* both[] = {what.f, args[0]};
        return val(q_dbg_filter(std::move(error), what.whole, both, 2));
    }
    const ref made = what.whole ? share(what.whole) : q_derived_new(what.iter, what.f, what.row);
    return val(q_dbg_filter(std::move(error), made, args, n));
}

// `n` must not exceed q_bare_arguments::most, the room in `now`.
bool q_call_iterated(const q_iterated& what, q_out* given, int n, q_out* answer) {
    const q_call_level level;
    const auto is_plain = [](const q_out& x) {
        return is_there(x) && (x.word < val::boxed || !q_provider_carrier_is(reinterpret_cast<tal_t*>(x.word)));
    };
    if (level.exceeded() || !std::all_of(given, given + n, is_plain)) return false;
    // From here on `args` owns what was given, so every path below has to end in an answer.
    q_call_args args(n);
    for (int i = 0; i < n; ++i) args[i] = given[i];
    tal_t* now[q_bare_arguments::most];
    val out;
    // Over and scan take the arguments plain; the other iterators want boxes.
    if (what.iter == Q_OVER || what.iter == Q_SCAN) {
        out = q_over(what.f, what.row, args, n, what.iter == Q_SCAN);
    } else {
        q_box(args, n, now);
        out = q_unboxed(q_iterate(what.iter, what.f, what.row, now, n, spent_texts({now, size_t(n)})));
    }
    if (out.failed()) {
        // An error needs boxed arguments too, which over and scan had not made.
        q_box(args, n, now);
        out = failed_iterator(what, std::move(out).box(), now, n);
    }
    return *answer = std::move(out), true;
}

q_quick_word q_quick_word_of(const tal_t* f) {
    const word_call& word = words[f->spare][0];
    return word.f == f ? word.one : nullptr;
}
q_quick_pair q_quick_pair_of(const tal_t* f) {
    const word_call& word = words[f->spare][1];
    // Null for verbs, which have their own quick way, and for words with side effects.
    return word.f == f && !word.verb && !word.row->side_effect ? word.two : nullptr;
}

// `ssr[x;y;z]` of texts, and its kin of other plain values.
static q_out look_word_of_three(const tal_t* f, const q_out* given) {
    // There is no entry for three arguments, so the one for a single argument serves to find the
    // row.
    const q_op_row* const row = words[f->spare][0].f == f ? words[f->spare][0].row : nullptr;
    if (f->type != TAL_VARY || !row || row->arguments != 3 || !row->monadic.any_thread) return {};
    ref made[3];
    tal_t* args[3];
    for (int i = 0; i < 3; ++i) {
        // Plain values get a box of their own for the call, and boxed ones are only borrowed.
        if (given[i].word < val::boxed) made[i] = val(given[i]).box();
        args[i] = made[i] ? made[i].get() : reinterpret_cast<tal_t*>(given[i].word);
        if (!is_plain(args[i])) return {};
    }
    ref answer = q_catch_full([&] { return tal_fn_body_n(f)(args, 3); });
    // A failure is answered as nothing, so that the ordinary call comes next and raises the error
    // in full.
    return answer && !answer.failed() ? q_out(q_unboxed(std::move(answer))) : q_out{};
}

q_out q_look_word(const tal_t* f, const q_out* given, int n) {
    return words[f->spare][n == 1 ? 0 : 1].looks ? q_quick_answer(f, given, n) : q_out{};
}
// Answers only when a quick way exists and takes these values; an empty answer says nothing about
// the call itself. The arguments stay with the caller, who has to release them.
q_out q_quick_answer(const tal_t* f, const q_out* given, int n) {
    if (n == 3) return look_word_of_three(f, given);
    const word_call& word = words[f->spare][n == 1 ? 0 : 1];
    if (n > 2 || word.f != f) return {};
    if (word.verb && given[0].word < val::boxed && given[1].word < val::boxed) {
        val answer;
        // Plain values own nothing, so wrapping them takes nothing from the caller.
        return word.verb(val(given[0]), val(given[1]), answer) ? q_out(std::move(answer)) : q_out{};
    }
    if (word.verb) {
        ref answer;
        // With a boxed value on either side, the verb is tried on short lists instead.
        return q_short_verb(*word.row->dyadic.op, given[0], given[1], answer) ? q_out(val(std::move(answer))) : q_out{};
    }
    return n == 1 && word.one ? word.one(given[0]) : word.two ? word.two(given[0], given[1]) : q_out{};
}

// What the quick way says of a word that is written in q.
static val ask_word_in_q(const tal_t* f, const val* given, int n) {
    const q_op_row* const row = n <= 2 ? q_registry_row_of(f, n) : nullptr;
    if (!row || !row->deterministic || !(n == 1 ? bool(row->monadic.plain1) : bool(row->dyadic.plain2))) return {};
    ref kept[2];
    for (int i = 0; i < n; ++i)
        if (kept[i] = given[i].copy().box(); !is_plain(kept[i])) return {};
    ref answer = n == 1 ? row->monadic.plain1(kept[0]) : row->dyadic.plain2(kept[0], kept[1]);
    return !answer || answer.failed() ? val() : val(q_unboxed(std::move(answer)));
}

// Asks what a word would answer without using up the arguments or running anything with side
// effects. None means that it is not known here, be it for lack of a quick way or because the word
// failed.
val q_ask_word(tal_t* f, const val* given, int n) {
    if (f->type == TAL_QFN) return ask_word_in_q(f, given, n);
    const word_call& word = words[f->spare][n == 1 ? 0 : 1];
    if (n > 2 || word.f != f || word.row->side_effect) return {};
    // With one argument both are the same value, and `y` is not used.
    const q_out x = given[0].look(), y = given[n - 1].look();
    if (word.verb) {
        val answer;
        ref items;
        if (x.word >= val::boxed || y.word >= val::boxed) {
            if (q_short_verb(*word.row->dyadic.op, x, y, items)) return val(std::move(items));
        } else if (word.verb(given[0], given[1], answer)) {
            return answer;
        }
    } else if (word.one || word.two) {
        val answer = n == 1 ? word.one(x) : word.two(x, y);
        if (!answer.is(val::none)) return answer;
    }
    // Beyond this the word is really run, which is allowed only if it does nothing but answer, and
    // always the same.
    if (!word.quiet) return {};
    ref kept[2];
    tal_t* args[2];
    for (int i = 0; i < n; ++i) args[i] = kept[i] = given[i].copy().box();
    // A failure here only means that there is no answer, so the debugger is not to stop for it.
    // The flag is set just for this call.
    const q_for_now no_prompt(q_dbg_waits, true);
    ref answer = q_apply_row(f, word.row, args, n);
    return answer.failed() ? val() : val(q_unboxed(std::move(answer)));
}

bool q_only_computes(const tal_t* f) {
    const auto computes = [](const word_call& way) {
        // An entry without a function does not count against the word, as it has no such call.
        return !way.f || (way.quiet && !way.applies && !way.applies_list);
    };
    const word_call(&ways)[2] = words[f->spare];
    // Both entries must pass, because the question comes without a number of arguments.
    return (ways[0].f == f || ways[1].f == f) && computes(ways[0]) && computes(ways[1]);
}
bool q_applies(const tal_t* f) { return words[f->spare][1].f == f && words[f->spare][1].applies; }
bool q_applies_list(const tal_t* f) { return words[f->spare][1].f == f && words[f->spare][1].applies_list; }

// Whether a verb takes both whole, where it would meet the same pairs.
bool q_takes_whole(const tal_t* f) {
    const word_call& word = words[f->spare][1];
    return word.f == f && word.verb;
}

bool q_call_function(tal_t* f, q_out* given, int n, q_out* answer) {
    // Words go first, then a lambda that takes just these arguments, then a lambda given too few,
    // and last what is made of other functions.
    if (q_is_builtin(f)) return call_word(f, given, n, answer);
    if (const q_code* code = q_code_taking(f, n)) {
        q_bare_arguments all;
        for (int i = 0; i < n; ++i) all.set(i, given[i]);
        return *answer = q_enter_few(f, *code, all), true;
    }
    const q_carrier_kind kind = q_carrier(f);
    if (kind == Q_LAMBDA) return call_for_rest(f, given, n, answer);
    // Relies on the order of the kinds: projection, derived and composition must lie between these
    // two bounds.
    if (kind < Q_PROJECTION || kind > Q_COMPOSITION || q_fn_is_restricted(f) || n > q_bare_arguments::most)
        return false;
    const ref running = share(f); // it may assign its own variable
    // Returned directly, as q_call_iterated has already shown its errors to the debugger; those of
    // the other two are passed to q_failed_call below.
    if (kind == Q_DERIVED) return call_derived(f, given, n, answer);
    if (!(kind == Q_PROJECTION ? call_projection : call_composition)(f, given, n, answer)) return false;
    if (q_is_error(*answer)) *answer = q_failed_call(*answer, f);
    return true;
}

// Uses up the arguments in every case. `n` may be at most 3, the room in the arrays below.
q_out q_call_any(tal_t* f, q_out* given, int n) {
    // Words of three arguments are tried here, since call_word declines more than two.
    q_out answer = n == 3 ? q_quick_answer(f, given, n) : q_out{};
    if (answer.word) {
        for (int i = 0; i < n; ++i) val unused(given[i]);
        return answer;
    }
    if (q_call_function(f, given, n, &answer)) return answer;
    ref items[3];
    tal_t* args[3];
    for (int i = 0; i < n; ++i) args[i] = items[i] = val(given[i]).box();
    return q_unboxed(q_apply_row(f, q_registry_row_of(f, n), args, n));
}

// For `xprev[3;]` the answer is 3, the long held as its first argument. 0 stands for every other
// function, and so also for a held 0 or a null.
int64_t q_distance_of(const tal_t* f) {
    if (!f || q_carrier(f) != Q_PROJECTION || q_fn_is_restricted(f)) return 0;
    const q_op_row* row = q_is_builtin(q_slot(f, Q_PROJ_FN)) ? q_fn_row(f) : nullptr;
    if (!row || row->name != std::string_view("xprev")) return 0;
    const tal_t* by = q_slot(f, Q_PROJ_ARGS);
    return by && by->type == -TAL_I64 && !tal_atom_is_null(by) ? by->i64 : 0;
}

void q_learn_words() {
    for (const q_op_row& row : q_word_rows) {
        for (int n : {1, 2}) {
            tal_t* const f = q_registry_row_value(&row, n);
            // A spare byte of 0 marks a function without an entry. One that is already entered, as
            // when a row gives the same function for one and two arguments, is not learned twice.
            if (!q_is_builtin(f) || !f->spare || words[f->spare][0].f == f) continue;
            // Both entries are filled at once; where the registry has no row for that number of
            // arguments, the entry stays empty.
            for (int given : {1, 2}) words[f->spare][given - 1] = call_of(f, given);
        }
    }
}
