// Application: the one road by which anything is called. Decides between a lambda's frame, a
// projection, a composition, an iterator, a built-in word and indexing.
#include <algorithm>

#include "ops/rows/column.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/run/call.h"
#include "qlang/run/debugger.h"
#include "qlang/run/each_at_once.h"
#include "qlang/run/function_values.h"
#include "qlang/run/iterators.h"
#include "qlang/run/lambda.h"
#include "qlang/run/nodes.h"
#include "qlang/run/rounds.h"
#include "qlang/run/spread.h"
#include "qlang/values/items.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/text_lists.h"
#include "qlang/values/word_row.h"
#include "vec/sym.h"

namespace {

// Static initialisation stores q_apply in the pointer q_apply_below, and the comma expression
// gives the constant its value. A call through the pointer before this file's initialisers have
// run would not find q_apply there.
[[maybe_unused]] const bool installed = (q_apply_below = q_apply, true);

// The size of the argument arrays kept on the stack here. dispatch refuses longer calls and
// apply_projection checks its places; with_lists and with_tables do not check, so n must be in
// range before they are reached.
constexpr int max_args = 60;

// What `call` answers for arguments with lists in the place of string vectors, kept as they were. Nothing when there are
// none; for who `knows` string vectors only an empty one is a list.
template <class F>
std::optional<ref> with_lists(tal_t** args, int64_t n, bool knows, F&& call) {
    // `lists` owns the converted arguments until the call is over, while `now` mixes pointers to
    // them with the caller's own. When no value comes back, the caller still has to make the call
    // itself.
    ref lists[max_args];
    tal_t* now[max_args];
    bool any = false;
    for (int64_t i = 0; i < n; ++i) {
        now[i] = args[i];
        const bool empty = args[i]->type == TAL_STR && args[i]->len == 0;
        if (args[i]->type < 0 || (knows && !empty)) continue;
        std::optional<ref> plain = q_texts_as_lists(args[i]);
        if (!plain) continue;
        if (plain->failed()) return plain;
        lists[i] = std::move(*plain);
        now[i] = lists[i];
        any = true;
    }
    if (!any) return std::nullopt;
    return q_texts_packed(call(now));
}

bool any_carrier(tal_t** args, int64_t n) {
    return std::any_of(args, args + n, [](const tal_t* x) { return q_provider_carrier_is(x); });
}
// What `call` answers for tables of other databases in the place of what stands for them.
template <class F>
ref with_tables(tal_t** args, int64_t n, F&& call) {
    ref tables[max_args];
    tal_t* now[max_args];
    for (int64_t i = 0; i < n; ++i) {
        if (args[i]) tables[i] = q_provided_table(args[i]);
        if (tables[i].failed()) return std::move(tables[i]);
        now[i] = tables[i];
    }
    return call(now);
}

ref dispatch(tal_t* f, const q_op_row* row, tal_t** args, int64_t n);

[[gnu::noinline]] ref dispatch_tables(tal_t* f, const q_op_row* row, tal_t** args, int64_t n) {
    return with_tables(args, n, [&](tal_t** now) { return dispatch(f, row, now, n); });
}

// ---- built-in words ----

ref apply_builtin(tal_t* f, const q_op_row* row, tal_t** args, int64_t n) {
    // Only calls with one or two arguments spread over items. Everything below counts on this:
    // args[0] and args[n - 1] are then all the arguments there are.
    if (n != 1 && n != 2) {
        if (!row || !row->arguments || !any_carrier(args, n)) return q_call_native(f, args, n);
        return dispatch_tables(f, row, args, n);
    }
    if (row) {
        for (int64_t i = 0; i < n; ++i) {
            const int8_t type = args[i]->type;
            // Types strictly between the two enumeration types need neither check, so the usual
            // argument costs one test. The first enumeration settles the question for the whole
            // call, as q_apply_to_enum is given all the arguments.
            if (__builtin_expect(-TAL_ENUM < type && type < TAL_ENUM, 1)) continue;
            if (type == TAL_ENUM || type == -TAL_ENUM) {
                if (std::optional<ref> answer = q_apply_to_enum(f, row, args, n)) return std::move(*answer);
                break;
            }
            if (q_provider_carrier_is(args[i]) && !row->form(n).carriers) return dispatch_tables(f, row, args, n);
        }
    }
    const q_spread without_row = f->attrs & TAL_FN_ATOMIC ? q_spread::atomic : q_spread::direct;
    const q_spread spread = row ? row->form(n).spread : without_row;
    // A word that neither accepts string vectors nor works through them as atomic or aggregate
    // gets lists instead, and the call starts over with those. With one argument x and y both
    // stand for it, and only the first is used.
    const bool lists_only = !(f->attrs & TAL_FN_TEXTS) && spread != q_spread::atomic && spread != q_spread::aggregate;
    if (lists_only && (args[0]->type == TAL_STR || args[n - 1]->type == TAL_STR)) {
        const ref x = texts_as_list(args[0]), y = texts_as_list(args[n - 1]);
        if (x.failed() || y.failed()) return x.failed() ? x.share() : y.share();
        tal_t* lists[] = {x, y};
        return q_texts_packed(apply_builtin(f, row, lists, n));
    }
    switch (spread) {
    case q_spread::atomic:
        if (n == 1 && f->type == TAL_UNARY) return q_atomic1(f, row, args[0]);
        if (n == 2 && f->type == TAL_BINARY) return q_atomic2(f, row, args[0], args[1]);
        break;
    case q_spread::aggregate: return q_aggregate(f, row, args, n);
    case q_spread::map:
        if (row->form(n).keeps_texts && (args[n - 1]->type == TAL_STR || is_text_list(args[n - 1])))
            return share(args[n - 1]);
        if (q_spreads(args[n - 1]) && (n == 1 || tal_is_atom(args[0]))) return q_map_lists(f, row, args, n);
        break;
    case q_spread::index:
        if ((args[n - 1]->type == TAL_TABLE || args[n - 1]->type == TAL_DICT) &&
            (n == 1 || q_type_is_int_atom(args[0]))) {
            return q_index_lift(f, args, n);
        }
        break;
    case q_spread::direct: break;
    }
    return q_call_native(f, args, n);
}

// ---- lambdas ----

ref call_lambda(tal_t* lambda, tal_t** args, int64_t n) {
    // A lambda is lowered at its first call and the result is kept in it, so later calls skip that
    // work. dispatch has already turned fewer arguments than the rank into a projection and
    // refused more.
    failure problem;
    const q_code* code = (q_lambda_lowered(lambda) ? q_lambda_code : q_lambda_nodes)(lambda, &problem);
    if (!code) return problem;
    call_args owned(n);
    if (!owned) return q_err(Q_ERR_STACK);
    // The arguments are pushed from the last to the first. The running lambda takes over the
    // references, which is why `owned` is told afterwards that they are taken; otherwise they
    // would be released twice.
    for (int64_t i = n; i > 0; --i) owned.push(share(args[i - 1]));
    val answer = q_run_lambda(lambda, *code, owned.data());
    owned.taken();
    return std::move(answer).box();
}

// ---- the other function values ----

ref apply_projection(tal_t* f, tal_t** args, int64_t n) {
    // Fills the open places from the left. For f[;2;] given 1, the places become 1, 2 and open, so
    // a new projection is made; given 1 and 3, none is open and f is called with 1 2 3. Three
    // arguments would leave one unused, which is a rank error.
    int64_t places = f->len - Q_PROJ_ARGS;
    if (places > max_args) return q_err(Q_ERR_RANK);
    tal_t* merged[max_args];
    int64_t used = 0, open = 0, last = 0;
    for (int64_t i = 0; i < places; ++i) {
        tal_t* held = q_slot(f, int(Q_PROJ_ARGS + i));
        if (held && !q_is_hole(held)) {
            merged[i] = held;
            last = i + 1;
            continue;
        }
        merged[i] = nullptr;
        if (used < n) {
            merged[i] = args[used] && !q_is_hole(args[used]) ? args[used] : nullptr;
            ++used;
            last = i + 1;
        } else if (held) {
            last = i + 1;
        }
        open += !merged[i];
    }
    if (used < n) return q_err(Q_ERR_RANK);
    tal_t* inner = q_slot(f, Q_PROJ_FN);
    const q_op_row* row = q_fn_row(f);
    if (!open) return q_apply_row(inner, row, merged, places);
    // A projection of the list maker is not merged: it is wrapped whole in a further projection
    // that holds the new arguments.
    if (inner == q_registry_list_value() && n > 0) return q_projection_new(f, nullptr, args, n, q_fn_rank(f));
    return q_projection_new(inner, row, merged, last, places);
}

// `'[f;g;...]`: from the right, each outer function must take one argument.
ref compose(tal_t** args, int64_t n) {
    if (n == 0) return q_err(Q_ERR_RANK);
    if (!q_is_fn(args[n - 1])) return q_err(Q_ERR_TYPE);
    if (n == 1) return q_derived_new(Q_EACH, args[0], q_is_builtin(args[0]) ? q_registry_row_of(args[0], 1) : nullptr);
    // For '[f;g;h] this starts from h, then puts g around it, then f around both. A rank of -1 is
    // let through, as it states no number that could be wrong.
    ref made = share(args[n - 1]);
    for (int64_t i = n - 2; i >= 0 && !made.failed(); --i) {
        int rank = q_fn_rank(args[i]);
        if (rank != 1 && rank != -1) return q_err(Q_ERR_RANK);
        made = q_composition_new(args[i], made);
    }
    return made;
}

// `f each x`: the word stands between a function and its argument.
ref apply_iterator_word(const q_op_row* row, tal_t** args) {
    if (any_carrier(args, 2)) return with_tables(args, 2, [&](tal_t** now) { return apply_iterator_word(row, now); });
    if (row->iterator == Q_EACH && args[1] && args[0] && q_iterates(args[0]))
        return q_each(args[0], nullptr, &args[1], 1);
    const q_op_row* operand = q_is_builtin(args[0]) ? q_registry_operand_row(args[0]) : nullptr;
    return q_iterate(row->iterator, args[0], operand, &args[1], 1);
}

// `?`, `!`, `@` and `.` take two to four arguments: fewer than two make a projection.
bool is_polyadic(const tal_t* f) {
    for (char glyph : {'?', '!', '@', '.'}) {
        if (f == q_registry_lookup(q_glyph_sym(glyph), 2)) return true;
    }
    return false;
}

// A projection or its like, made by a restricted request and called by code that may do more: it sees
// no variables of its caller.
ref apply_restricted(tal_t* f, const q_op_row* row, tal_t** args, int64_t n) {
    // The rights last until the return, so dispatch finds itself restricted and does not come back
    // here. The empty frame stands between f and the caller's variables. An answer that
    // q_holds_free_fn reports is replaced by an access error, so that it does not reach the caller
    // with more rights.
    const q_rights rights(true);
    if (!q_frame_push({})) return q_err(Q_ERR_STACK);
    ref answer = dispatch(f, row, args, n);
    q_frame_pop();
    return q_holds_free_fn(answer) ? q_err(Q_ERR_ACCESS) : std::move(answer);
}

// The order of the steps matters. Elided arguments are sorted out first, so that below null means
// elided; then come nouns, which are indexed; then functions made of others, which pass their
// arguments on; and only then is n held against the rank.
ref dispatch(tal_t* f, const q_op_row* row, tal_t** args, int64_t n) {
    if (!f || f->type == TAL_ERROR) return q_err(Q_ERR_TYPE);
    if (n > max_args) return q_err(Q_ERR_RANK);

    q_carrier_kind kind = q_carrier(f);
    bool is_fn = f->type >= TAL_LAMBDA && f->type <= TAL_VARY;
    if (f->type == TAL_QFN) {
        if (kind == Q_FOREIGN) return q_err(Q_ERR_TYPE);
        is_fn = kind != Q_VIEW;
        if (q_fn_is_restricted(f) && kind != Q_LAMBDA && !tal_eval_get_restricted())
            return apply_restricted(f, row, args, n);
    }

    // A hole among several arguments is an elided one; alone it is passed to a function as it is.
    tal_t* copy[max_args];
    bool elided = false;
    for (int64_t i = 0; i < n; ++i) elided |= !args[i] || q_is_hole(args[i]);
    // What is made of other functions calls them, and only then does their rank count.
    const bool made = kind == Q_PROJECTION || kind == Q_DERIVED || kind == Q_COMPOSITION;
    const int rank = is_fn && (elided || !made) ? q_fn_rank(f) : -1;
    if (__builtin_expect(elided, 0)) {
        // For f[] with one parameter the hole stays a value and the call goes ahead. For f[;1]
        // with two parameters it becomes null, `elided` stays true and a projection is made. The
        // change is made in a copy, so the caller's array stays as it was.
        bool as_null = is_fn ? rank >= 2 || (rank < 0 && n >= 2) : f->type >= 0 && f->type <= TAL_DICT;
        for (int64_t i = 0; i < n; ++i) copy[i] = args[i] && q_is_hole(args[i]) && as_null ? nullptr : args[i];
        args = copy;
        elided = std::any_of(args, args + n, [](tal_t* x) { return !x; });
    }

    if (!is_fn) {
        if (!q_provider_carrier_is(f)) return q_noun_index(f, args, n);
        const ref table = q_provided.fetch(f);
        return table.failed() ? table.share() : q_noun_index(table, args, n);
    }

    if (made) {
        const q_call_level level; // the function in it may be another one
        if (level.exceeded()) return q_err(Q_ERR_LIMIT);
        if (kind == Q_PROJECTION) return apply_projection(f, args, n);
        if (kind == Q_DERIVED && any_carrier(args, n)) return dispatch_tables(f, row, args, n);
        if (kind == Q_DERIVED) return q_iterate(q_fn_iter(f), q_slot(f, Q_DERIV_FN), q_fn_row(f), args, n);
        if (elided) return q_projection_new(f, nullptr, args, n, rank < 0 ? n : rank);
        // The inner function gets all the arguments, the outer one its single answer: '[neg;+]
        // given 2 and 3 makes 5, then -5.
        ref inner = q_apply(q_slot(f, 1), args, n);
        return inner.failed() ? std::move(inner) : q_apply1(q_slot(f, 0), inner);
    }
    if (kind == Q_ITERATOR) {
        if (n != 1) return q_err(Q_ERR_RANK);
        if (elided) return q_projection_new(f, nullptr, args, n, 1);
        return q_derived_new(q_fn_iter(f), args[0], q_is_builtin(args[0]) ? q_registry_operand_row(args[0]) : nullptr);
    }

    if (elided) return q_projection_new(f, row, args, n, rank < 0 ? n : rank);
    if (f == q_registry_compose_value()) return compose(args, n);
    if (row && n == 2 && row->iterator != Q_NO_ITER) return apply_iterator_word(row, args);
    if (rank >= 0 && n < rank) { // the rest of the arguments will be those of the word with two
        const q_op_row* word = row || f->type == TAL_QFN ? row : q_registry_row_of(f, 2);
        return q_projection_new(f, word, args, n, rank);
    }
    if (rank >= 0 && n > rank) return q_err(Q_ERR_RANK);
    if (f->type == TAL_VARY && n < 2 && is_polyadic(f)) {
        return q_projection_new(f, row ? row : q_registry_row_of(f, 2), args, n, 2);
    }
    if (kind == Q_LAMBDA) {
        // A lambda may also be known as a word. Called with two arguments but no row, it is looked
        // up here, so that an iterator word still iterates; with a row that was settled above.
        const q_op_row* word = row || n != 2 ? row : q_registry_row_of(f, 2);
        if (word != row && word->iterator != Q_NO_ITER) return apply_iterator_word(word, args);
        if (word && any_carrier(args, n)) return dispatch_tables(f, row, args, n);
        return call_lambda(f, args, n);
    }
    if (kind == Q_NATIVE) {
        const auto call = [f, n](tal_t** now) { return q_call_loaded(f, now, n); };
        std::optional<ref> answer = with_lists(args, n, false, call);
        return answer ? std::move(*answer) : call(args);
    }
    return apply_builtin(f, row, args, n);
}

// Every result passes here: what went wrong is told to the debugger where it first appears.
ref watched(ref answer, tal_t* f, tal_t** args, int64_t n) {
    // An empty answer counts as a type error, so callers of q_apply_row need not test for null.
    // What the debugger answers takes the place of the failure.
    if (__builtin_expect(!answer, 0)) answer = q_err(Q_ERR_TYPE);
    if (__builtin_expect(answer.failed(), 0)) return q_dbg_filter(std::move(answer), f, args, n);
    return answer;
}

} // namespace

// Null until it is set from elsewhere. That has to happen before the first Q_NATIVE function is
// called, as dispatch does not test it.
ref (*q_call_loaded)(tal_t* f, tal_t** args, int64_t n);

// The slot in the lambda becomes the owner of the code and must be empty before, since what it
// held is not released. word[1] only borrows the address: it is set here for quick code, and for
// the rest by q_lambda_ready once the steps are made.
const q_code* q_lambda_nodes(tal_t* lambda, failure* problem) {
    ref lowered = q_lower_lambda(lambda);
    if (lowered.failed()) return *problem = std::move(lowered), nullptr;
    tal_t*& slot = tal_data<tal_t*>(lambda)[Q_LAM_CODE];
    slot = lowered.detach();
    const q_code* const code = q_code_of(slot);
    if (code->quick) lambda->word[1] = reinterpret_cast<uintptr_t>(code); // a word, which gets no steps
    return code;
}

const q_code* q_lambda_ready(tal_t* lambda, failure* problem) {
    const tal_t* lowered = q_lambda_lowered(lambda);
    const q_code* code = lowered ? q_code_of(lowered) : q_lambda_nodes(lambda, problem);
    if (!code || (*problem = q_make_steps(lambda, *code))) return nullptr;
    lambda->word[1] = reinterpret_cast<uintptr_t>(code);
    return code;
}

q_out run::restricted(const q_node& self, tal_t** locals) {
    const q_node& statement = *self.kids[0];
    if (tal_eval_get_restricted()) return q_run(statement, locals);
    const q_rights rights(true);
    val answer = q_run(statement, locals);
    // The value of an unused statement goes nowhere, so it is looked at only when it is an error.
    // An answer that is not boxed cannot hold a function and passes as it is.
    const bool leaves = !(statement.flags & Q_NODE_UNUSED) || answer.failed();
    return leaves && answer.is_boxed() && q_holds_free_fn(answer.get()) ? val(q_err(Q_ERR_ACCESS)) : std::move(answer);
}

static_assert(call_reserve >= 8 * q_frame_limit); // no lambda takes more than 8

// What unassigned locals hold.
alignas(32) constinit tal_t q_empty_list = {.order = 5, .attrs = TAL_ATTR_NOREF, .type = TAL_LIST, .rc = 1};

// Finds out why a call was refused: the conditions are tested in order of precedence, and what
// none of them explains is reported as a lack of stack. The parameters' slots own their values, so
// they are emptied here, as no body will run to do it.
q_out q_refused_call(const q_code& code, tal_t** slots) {
    q_err_kind why = !q_types_match(code, slots)       ? Q_ERR_TYPE
                     : tal_interrupted()               ? Q_ERR_STOP
                     : q_frames.depth == q_frame_limit ? Q_ERR_LIMIT
                                                       : Q_ERR_STACK;
    for (int i = 0; i < code.params; ++i) owner(slots[i]) = ref();
    return val(q_err(why));
}

// An early return travels as an error: it ends the body, but its answer is what q_returned gives
// for it. Any other error goes to the debugger, which may answer with a value; then `ends` is
// false and the body can go on.
q_out q_after_failure(q_out answer, bool* ends) {
    ref error = val(answer).box();
    if (q_err_is(error, Q_ERR_RETURN)) {
        *ends = true;
        return q_returned.take(std::move(error));
    }
    error = q_dbg_lambda_filter(std::move(error));
    *ends = error.failed();
    return val(std::move(error));
}

q_out q_failed_call(q_out answer, tal_t* lambda) { return val(q_dbg_filter(val(answer).box(), lambda, nullptr, 0)); }

q_out q_run_statements(const q_code& code, tal_t** slots) { return q_run_body(code, slots); }

q_out q_run_lambda_inside(tal_t* lambda, const q_code& code, tal_t** slots) {
    return q_run_lambda_here(lambda, code, slots);
}

q_out q_enter_slowly(tal_t* lambda, const q_code& code, q_bare_arguments& given) {
    // Keeps the lambda alive while it runs, even when its body assigns something else to the name
    // that held it.
    const ref running = share(lambda);
    // No top means that the stack of values does not exist yet. If it cannot be made, the
    // arguments are still this function's to release, which wrapping each in a val does.
    if (!call_values.top && !call_values_grow(code.params)) {
        for (int i = 0; i < code.params; ++i) val unused(given.all[i]);
        return q_failed_call(val(q_err(Q_ERR_STACK)), lambda);
    }
    tal_t** const slots = call_values.top;
    for (int i = 0; i < code.params; ++i) slots[i] = val(given.all[i]).detach();
    const q_out answer = q_run_lambda_inside(lambda, code, slots);
    return q_is_error(answer) ? q_failed_call(answer, lambda) : answer;
}

q_out q_enter_few(tal_t* lambda, const q_code& code, q_bare_arguments& given) {
    // An empty word means that q_compute gave no answer, and the lambda is entered in the ordinary
    // way. The count of parameters must be 1 to 8, as the last case takes whatever is left for
    // eight.
    const q_out computed = code.computes ? q_compute(code, given) : q_out{};
    if (computed.word) return computed;
    switch (code.params) {
    case 1: return q_enter<1>(lambda, code, given);
    case 2: return q_enter<2>(lambda, code, given);
    case 3: return q_enter<3>(lambda, code, given);
    case 4: return q_enter<4>(lambda, code, given);
    case 5: return q_enter<5>(lambda, code, given);
    case 6: return q_enter<6>(lambda, code, given);
    case 7: return q_enter<7>(lambda, code, given);
    default: return q_enter<8>(lambda, code, given);
    }
}

// The ways in from verbs, traps and callbacks: memory that ends below is an error here.
template <class F>
static q_out catching(F&& call) {
    // An exception skips the steps that would lower the stack of values, so the top is put back
    // here. If there was no stack before, one that was made meanwhile is kept.
    tal_t** const top = call_values.top;
    val answer = q_catch_full([&] { return val(call()); });
    if (top) call_values.top = top;
    return answer;
}
q_out q_enter_safely(tal_t* lambda, const q_code& code, q_bare_arguments& given) {
    return catching([&] { return q_enter_few(lambda, code, given); });
}
q_out q_run_lambda(tal_t* lambda, const q_code& code, tal_t** slots) {
    const q_out answer = catching([&] { return q_run_lambda_here(lambda, code, slots); });
    // The arguments are used up by now, so the top goes down to where the first of them lay, below
    // the place that `catching` restored.
    call_values.top = slots;
    return answer;
}

bool q_call_function_safely(tal_t* f, q_out* given, int n, q_out* answer) {
    // Starts as true because an exception leaves it unset: a call that broke off counts as done,
    // and its error becomes the answer. False tells the caller that the call has still to be made
    // in another way.
    bool done = true;
    const q_out out = catching([&] {
        done = q_call_function(f, given, n, answer);
        return done ? *answer : q_out{};
    });
    if (done) *answer = out;
    return done;
}

bool q_run_rounds_safely(q_iter_id iter, tal_t* lambda, std::span<q_out> given, unsigned held, q_out* answer) {
    bool done = true;
    const q_out out = catching([&] {
        done = q_run_rounds(iter, lambda, given, held, answer);
        return done ? *answer : q_out{};
    });
    if (done) *answer = out;
    return done;
}

ref q_call_native(tal_t* f, tal_t** args, int64_t n) {
    if (__builtin_expect(tal_interrupted(), 0)) return q_err(Q_ERR_STOP); // the arguments may be half made
    if (f->attrs & TAL_FN_SPECIAL) return q_err(Q_ERR_NYI);
    if ((f->attrs & TAL_FN_RESTRICTED) && tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    bool texts = false; // what this word is to be given as a list
    // A word that takes string vectors needs only empty ones replaced; for the others, one held
    // inside a general list counts too. Atoms and the simple vectors below TAL_STR are passed
    // over.
    for (int64_t i = 0; i < n; ++i) {
        if (!args[i]) return q_err(Q_ERR_TYPE);
        const int8_t type = args[i]->type;
        if (type == TAL_ERROR) return share(args[i]);
        if (type < 0 || (type > 0 && type < TAL_STR)) continue;
        texts |= (f->attrs & TAL_FN_TEXTS) ? type == TAL_STR && args[i]->len == 0 : q_holds_string_vector(args[i]);
    }
    if (__builtin_expect(texts, 0)) {
        const auto call = [f, n](tal_t** now) { return q_call_native(f, now, n); };
        if (std::optional<ref> answer = with_lists(args, n, f->attrs & TAL_FN_TEXTS, call)) return std::move(*answer);
    }
    ref answer;
    switch (f->type) {
    case TAL_UNARY: answer = n == 1 ? tal_fn_body1(f)(args[0]) : q_err(Q_ERR_RANK); break;
    case TAL_BINARY: answer = n == 2 ? tal_fn_body2(f)(args[0], args[1]) : q_err(Q_ERR_RANK); break;
    case TAL_VARY: answer = tal_fn_body_n(f)(args, n); break;
    default: return q_err(Q_ERR_TYPE);
    }
    // An empty string vector does not leave from here: it turns into an empty general list, the
    // same form that words are given on the way in.
    return answer && answer->type == TAL_STR && answer->len == 0 ? tal_list_new(0) : std::move(answer);
}

ref q_apply_row(tal_t* f, const q_op_row* row, tal_t** args, int64_t n) {
    return watched(q_catch_full([&] { return dispatch(f, row, args, n); }), f, args, n);
}

// This is 65536 rows. q_is_spent_table wants them in one table, while for holds_spent_tables the
// sum counts: four tables of 16384 rows are enough.
constexpr int64_t many_rows = 1 << 16;

bool q_is_spent_table(const tal_t* x) {
    return x->type == TAL_TABLE && !tal_is_shared(x) && tal_table_nrows(x) >= many_rows;
}

// A list that nobody else has, of tables that have many rows together.
static bool holds_spent_tables(const tal_t* x) {
    if (x->type != TAL_LIST || tal_is_shared(x) || tal_is_slice(x)) return false;
    int64_t rows = 0;
    for (int64_t i = 0; i < x->len; ++i) {
        const tal_t* const item = tal_items(x)[i];
        if (!item || item->type != TAL_TABLE || q_provider_carrier_is(item)) return false;
        rows += tal_table_nrows(item);
    }
    return rows >= many_rows;
}

// What the word answers where it is given long tables and may take them apart.
static std::optional<ref> from_spent_tables(const q_op_row* row, tal_t** args, int64_t n) {
    if (!row || n > 2 || !args[0] || !args[n - 1] || tal_interrupted()) return {};
    if (n == 1 && row->monadic.spends1 && holds_spent_tables(args[0]))
        return q_catch_full([&] { return row->monadic.spends1(args[0]); });
    if (n == 2 && row->dyadic.spends2 && q_type_is_table(args[0]) && q_type_is_table(args[1]) &&
        !any_carrier(args, n) && (q_is_spent_table(args[0]) || q_is_spent_table(args[1])))
        return q_catch_full([&] { return row->dyadic.spends2(args[0], args[1]); });
    return {};
}

// For arguments that the caller will not use again, as they may be taken apart. Long tables are
// tried first, then string vectors; when neither gives an answer, the call is an ordinary one.
ref q_apply_last(tal_t* f, const q_op_row* row, tal_t** args, int64_t n) {
    if (std::optional<ref> answer = from_spent_tables(row, args, n)) return watched(std::move(*answer), f, args, n);
    tal_t* const spent = spent_texts({args, size_t(n)});
    std::optional<ref> over = spent ? q_catch_full([&] { return q_over_texts(f, args, n, spent); }) : std::nullopt;
    return over ? watched(std::move(*over), f, args, n) : q_apply_row(f, row, args, n);
}

ref q_apply(tal_t* f, tal_t** args, int64_t n) {
    if (!f || f->type == TAL_ERROR) return q_err(Q_ERR_TYPE);
    if (q_carrier(f) == Q_VIEW) {
        ref value = q_view_value(share(f));
        return value.failed() ? std::move(value) : q_apply(value, args, n);
    }
    const q_op_row* row = nullptr;
    if (q_is_builtin(f)) {
        row = q_registry_row_of(f, n == 1 ? 1 : 2);
        // `-` given as a value is the one-argument form; two arguments mean the other.
        q_registry_prov prov;
        if (n == 2 && f->type == TAL_UNARY && q_registry_provenance(f, &prov)) {
            if (tal_t* dyad = q_registry_lookup_name(prov.q_name, 2); q_is_builtin(dyad)) {
                return q_apply_row(dyad, q_ops_find(prov.q_name), args, n);
            }
        }
    }
    return q_apply_row(f, row, args, n);
}

ref q_apply_word(std::string_view word, tal_t** args, int64_t n) {
    const q_op_row* row = q_ops_find(word);
    tal_t* f = row ? q_registry_row_value(row, int(n)) : nullptr;
    return f ? q_apply_row(f, row, args, n) : q_err(Q_ERR_TYPE);
}

ref q_apply_name(int64_t name, tal_t** args, int64_t n) {
    const std::optional<ref> f = q_env_resolve(name);
    if (!f || f->failed()) return q_err_name(tal_sym_text(name));
    return q_apply(*f, args, n);
}

ref q_apply_train(tal_t* f, const q_op_row* row, tal_t** args, int64_t n) {
    tal_t* last = args[n - 1];
    // A function in the last place makes a composition instead of a call. For + with 2 on the left
    // and neg on the right, the outer part is + with 2 filled in, so the result given 3 makes -3
    // and then -1.
    if (q_is_fn(f) && last && q_is_fn(last)) {
        int rank = q_fn_rank(f);
        if (n == 1 && (rank == 1 || (rank == -1 && q_carrier(f) == Q_DERIVED))) return q_composition_new(f, last);
        if (n == 2 && (rank == 2 || rank == -1) && args[0]) {
            ref outer = q_projection_new(f, row, args, 1, 2);
            return outer.failed() ? std::move(outer) : q_composition_new(outer, last);
        }
    }
    return q_apply_row(f, row, args, n);
}

// `out` is false whenever this fails. Floating-point numbers are refused, even 1.0, and so are
// lists other than character vectors. Those count by length: "0" is true and an empty one false,
// while a single character is always true. Other atoms must be whole numbers and are true unless
// zero.
failure q_truth_err(tal_t* x, bool* out) {
    *out = false;
    if (!x) return q_err(Q_ERR_TYPE);
    if (x->type == TAL_ERROR) return share(x);
    switch (x->type) {
    case -TAL_B8:
    case -TAL_U8: return *out = x->u8 != 0, failure();
    case TAL_CHARV: return *out = x->len > 0, failure();
    case -TAL_CHARV: return *out = true, failure();
    case -TAL_STR: return *out = tal_str_len(x) > 0, failure();
    case TAL_F64:
    case TAL_F32:
    case -TAL_F64:
    case -TAL_F32: return q_err(Q_ERR_TYPE);
    }
    int64_t count = 0;
    if (tal_is_atom(x) && q_type_strict_i64(x, &count)) return *out = count != 0, failure();
    return q_err(Q_ERR_TYPE);
}
