/*
 * Runs a call that has an error handler straight from its nodes, and turns a caught error into the
 * handler's answer. `protected_call_of` chooses the runner for a node, the runner evaluates the
 * operands, and `call_protected` makes the call under `q_protect`. Whatever the direct call does
 * not take goes to the verb itself through `properly`, with the same values.
 */
#include "qlang/run/protected_call.h"

#include "qlang/run/function_values.h"
#include "qlang/run/lambda.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"

ref q_told_of(const ref& error) {
    tal_t* payload = q_err_payload(error);
    const bool own = payload && !q_err_is(error, Q_ERR_NAME);
    return own ? share(payload) : tal_charv(q_err_text(error));
}

// A return passes through untouched. A handler that is neither a function nor null is itself the
// answer, and a null one gives the error's text or payload.
val q_handled(ref error, tal_t* handler) {
    if (q_err_is(error, Q_ERR_RETURN)) return val(std::move(error));
    q_dbg_snapshot_clear();
    if (!q_is_fn(handler) && !tal_is_null(handler)) return val::from(handler);
    ref text = q_told_of(error);
    if (text.failed() || tal_is_null(handler)) return val(std::move(text));
    q_out given = val(std::move(text)), answer;
    if (q_call_function_safely(handler, &given, 1, &answer)) return val(answer);
    // The direct call was declined, so `given` still holds the text and is boxed for the ordinary
    // application.
    text = val(given).box();
    return val(q_apply1(handler, text));
}

namespace run {

namespace {

constexpr int most = q_bare_arguments::most;

// Consumes what is given.
val properly(const q_node& self, tal_t* f, q_out* given, int n, tal_t* handler, bool listed) {
    // `items` owns the boxed values while `now` only borrows them, so both must last until the
    // verb has answered.
    ref items[most];
    tal_t* now[most];
    for (int i = 0; i < n; ++i) now[i] = items[i] = val(given[i]).box();
    const ref argument = listed ? q_collect(now, n) : items[0].share();
    if (argument.failed()) return val(argument.share());
    tal_t* args[] = {f, argument, handler};
    q_works(self);
    return q_unboxed(q_apply_row(self.value, self.row, args, 3));
}

// Evaluates from right to left: handler, arguments from the last to the first, then the function.
// An error in any of these is returned before `q_protect` begins, so the handler does not see it.
template <bool Listed>
q_out protected_call(const q_node& self, tal_t** locals) {
    val handler = q_run(*self.kids[3], locals);
    if (handler.failed()) return handler;
    const auto [arguments, n] = protected_arguments_of(self);
    q_out all[most];
    // The arguments fill the end of the array, so those computed so far always run from `first` to
    // its end. With n = 2, `first` is `most - 1` after the last argument and `most - 2` after
    // both.
    q_out* const given = all + most - n;
    arguments_so_far<most> so_far{all};
    for (int i = n - 1; i >= 0; --i) {
        const q_out x = q_run_out(*arguments[i], locals);
        if (q_is_error(x)) return x;
        given[i].word = x.word, given[i].payload = x.payload;
        so_far.first = most - n + i;
    }
    const ref f = q_run(*self.kids[1], locals).box(), caught = std::move(handler).box();
    if (f.failed()) return val(f.share());
    // From here `call_protected` owns the arguments; an empty range keeps `so_far` from holding
    // them too.
    so_far.first = most;
    return call_protected(self, f, given, n, caught);
}

} // namespace

// They are what the second one lists, or that itself.
protected_arguments protected_arguments_of(const q_node& call) {
    if (call.run == protected_call<false>) return {call.kids + 2, 1};
    if (call.run == protected_call<true>) return {call.kids[2]->kids, call.kids[2]->count};
    return {};
}

q_out call_protected(const q_node& call, tal_t* f, q_out* given, int n, tal_t* handler) {
    const bool listed = call.run == protected_call<true>;
    if (!q_is_fn(f)) return properly(call, f, given, n, handler, listed);
    q_works(call);
    bool called = true;
    val answer = q_protect(handler, [&] {
        q_out out = {};
        called = q_call_function_safely(f, given, n, &out);
        return val(out);
    });
    // `called` tells a declined call from one that answered. The verb is then applied outside
    // `q_protect`, because it gets the handler as its own argument.
    return called ? std::move(answer) : properly(call, f, given, n, handler, listed);
}

q_run_fn protected_call_of(const q_node& call) {
    if (call.count != 4 || call.flags || !call.value || call.run != apply) return nullptr;
    if (call.value == q_registry_lookup(q_glyph_sym('@'), 2)) return protected_call<false>;
    const q_node& arguments = *call.kids[2];
    // For `.` the arguments must be written out as a list without holes, at most `most` of them; a
    // list that comes from a variable stays with the ordinary `apply`.
    const bool written = arguments.run == list && arguments.count <= most &&
                         std::all_of(arguments.kids, arguments.kids + arguments.count,
                                     [](const q_node* item) { return item->kind != Q_RUN_HOLE; });
    return written && call.value == q_registry_lookup(q_glyph_sym('.'), 2) ? protected_call<true> : nullptr;
}

} // namespace run
