// Nodes of the forms that decide themselves what of them is evaluated.
#include <vector>

#include "lang/atomic.h"
#include "lang/evaluate.h"
#include "lang/run_state.h"

namespace talric_run {

// Runs the nodes whose kids are not simply evaluated as arguments: branches, and/or, try, return,
// new functions, queries and timing. A node function takes its node and the slots of the running
// call, where slot 0 holds the function itself, and evaluates kids through run. A failed value
// normally goes up at once, and a return uses the same way: leave puts its value into
// talric_returned and hands up talric_leaving, which attempt lets pass. Truth is decided here too:
// zero, a null integer and a NaN are false.
static bool is_true(const val& x) {
    if (x.is(val::b8)) return x.as_i64() != 0;
    if (x.is(val::i64)) return x.as_i64() != 0 && x.as_i64() != type_row<TAL_I64>::null();
    if (x.is(val::f64)) return x.as_f64() != 0 && x.as_f64() == x.as_f64();
    return tal_truth(x.get());
}

// Needs at least one kid; lowering makes a constant of an empty do.
val_out block(const talric_node& self, tal_t** locals) {
    for (int i = 0; i < self.count - 1; ++i) {
        val unused = run(*self.kids[i], locals);
        if (unused.failed()) return unused;
    }
    return run(*self.kids[self.count - 1], locals);
}

// kids: the condition and both branches.
val_out choose(const talric_node& self, tal_t** locals) {
    val condition = run(*self.kids[0], locals);
    if (condition.failed()) return condition;
    // A whole column of booleans has no single truth, so it is refused while rows_of_phrase is
    // set; otherwise is_true judges it as one value.
    if (__builtin_expect(rows_of_phrase && condition.is_boxed() && condition.get()->type == TAL_B8, 0)) {
        note_failure(self, locals);
        return val(tal_error("type", "if: a function that works on whole columns cannot choose for each row"));
    }
    return run(*self.kids[is_true(condition) ? 1 : 2], locals);
}

// Both go on while the value so far does not decide; what is no atom never does.
template <bool Deciding>
static val_out combine(const talric_node& self, tal_t** locals, ref (*step)(tal_t*, tal_t*)) {
    val so_far = run(*self.kids[0], locals);
    for (int i = 1; i < self.count && !so_far.failed(); ++i) {
        // Among values that are no atoms, a null ends and, while one of type TAL_LAMBDA or above
        // that is not null ends or. Vectors and lists go on to step.
        const bool decides = so_far.is_boxed() && !tal_is_atom(so_far.get())
                                 ? (Deciding ? so_far.get()->type >= TAL_LAMBDA && !tal_is_null(so_far.get())
                                             : tal_is_null(so_far.get()))
                                 : is_true(so_far) == Deciding;
        if (decides) break;
        val next = run(*self.kids[i], locals);
        if (next.failed()) return next;
        // so_far did not decide, so the truth of the next value is the answer: (and 2 3) gives
        // true, while (and 0 3) stops earlier and gives the 0 itself.
        if (!so_far.is_boxed() && !next.is_boxed()) { // two atoms
            so_far = val::of(is_true(next));
            continue;
        }
        const ref x = std::move(so_far).box(), y = std::move(next).box();
        so_far = val(step(x, y));
    }
    return so_far;
}
val_out all_of(const talric_node& self, tal_t** locals) { return combine<false>(self, locals, tal_and_fn); }
val_out any_of(const talric_node& self, tal_t** locals) { return combine<true>(self, locals, tal_or_fn); }

// kids: the body and the handler.
val_out attempt(const talric_node& self, tal_t** locals) {
    // Taken before the body runs, so that the cut below removes what the body added and leaves
    // older entries alone.
    const size_t trace = talric_trace_length();
    val answer = run(*self.kids[0], locals);
    // talric_leaving counts as failed but is a return on its way out of the function, which no
    // handler may catch.
    if (!answer.failed() || answer.get() == &talric_leaving) return answer;
    talric_trace_cut(trace);
    val given = run(*self.kids[1], locals);
    if (given.failed()) return given;
    const ref handler = std::move(given).box();
    // A handler that is neither a lambda nor a unary word is itself the answer: (try x 0) gives 0
    // when x fails.
    if (handler->type != TAL_LAMBDA && handler->type != TAL_UNARY) return val::from(handler);
    const ref caught = tal_caught_value(answer.get());
    if (caught.failed()) return val(caught.share());
    val handled(call_fn1(handler, caught));
    if (handled.failed()) note_failure(self, locals);
    return handled;
}

val_out leave(const talric_node& self, tal_t** locals) {
    val answer = run(*self.kids[0], locals);
    if (answer.failed()) return answer;
    talric_returned = std::move(answer);
    return val(ref(&talric_leaving));
}

val_out refuse_restricted(const talric_node& self, tal_t** locals) {
    // Asked on each run, not while lowering, so the same code follows a later change of the
    // setting.
    if (!tal_eval_get_restricted()) return run(*self.kids[0], locals);
    note_failure(self, locals);
    return val(tal_error("access", "restricted"));
}

// `count` is the slot of the variables that the function has captured, `body` the code of the new one.
val_out make_function(const talric_node& self, tal_t** locals) {
    const talric_lambda& maker = lambda_of(locals[0]);
    tal_t* home = self.count ? locals[self.count] : nullptr;
    ref outer;
    if (self.body->needs_outer) {
        // Item 0 will be the maker's home, then come the maker's own outer lists: two of those
        // make a list of three. talric_captured relies on this order.
        const int64_t further = maker.outer ? maker.outer->len : 0;
        outer = tal_vec_of_len(TAL_LIST, 1 + further);
        if (outer.failed()) return val(std::move(outer));
        tal_items(outer)[0] = share(maker.home).detach();
        for (int64_t i = 0; i < further; ++i) tal_items(outer)[i + 1] = share(tal_items(maker.outer)[i]).detach();
    }
    tal_t* made = tal_alloc(sizeof(talric_lambda));
    if (!made) return val(tal_oom());
    made->type = TAL_LAMBDA;
    tal_t** parts = tal_items(self.value);
    // The code lies in the maker's store, which the new function shares to keep it alive. The
    // parts are the parameters and the body forms, as lowering left them in the node.
    lambda_of(made) = {
        share(parts[0]).detach(),  share(parts[1]).detach(), share(maker.store).detach(), outer.detach(), self.body,
        share(maker.nfo).detach(), share(home).detach()};
    return val(ref(made));
}

val_out eval_here(const talric_node& self, tal_t** locals) {
    val given = run(*self.kids[0], locals);
    if (given.failed()) return given;
    const ref form = std::move(given).box();
    val answer(tal_eval_at({self, locals}, form));
    if (answer.failed()) note_failure(self, locals);
    return answer;
}

// The head's value is a form: the expressions behind it are evaluated outside of this function.
val_out bare_form(const talric_node& self, tal_t** locals) {
    ref head = val(run(*self.kids[0], locals)).box(), form = tal_list_new(self.value->len);
    form = tal_list_push(std::move(form), std::move(head));
    // Taken from the tree and not from the kids, so these items are still unevaluated.
    for (int64_t i = 1; i < self.value->len; ++i) form = tal_list_append(std::move(form), tal_items(self.value)[i]);
    return val(form.failed() ? std::move(form) : tal_eval(form));
}

val_out query(const talric_node& self, tal_t** locals) {
    // This kid is never run; it just carries the tree. The native function gets the items behind
    // the head as written, and this place to evaluate them in.
    const tal_t* form = self.kids[0]->value;
    val answer(or_no_memory([&] {
        return reinterpret_cast<talric_form_fn>(self.number)(tal_items(form) + 1, form->len - 1, {self, locals});
    }));
    if (answer.failed()) note_failure(self, locals);
    return answer;
}

val_out count_query(const talric_node& self, tal_t** locals) {
    val counted = run(*self.kids[0], locals);
    // The query was told to count and may answer with the number; any other answer still goes
    // through the word kept in the node.
    if (counted.failed() || counted.get()->type == -TAL_I64) return counted;
    return apply_unary(self.value, std::move(counted));
}

val_out in_order(const talric_node& self, tal_t** locals) {
    val answer(or_no_memory([&]() -> ref {
        // Keeps the values alive while args lends them out. The first failure ends the loop, so
        // later arguments are not evaluated.
        std::vector<ref> owned;
        std::vector<tal_t*> args;
        for (int i = 0; i < self.count; ++i) {
            owned.push_back(val(run(*self.kids[i], locals)).box());
            if (owned.back().failed()) return std::move(owned.back());
            args.push_back(owned.back());
        }
        return reinterpret_cast<tal_vary_fn>(self.number)(args.data(), self.count);
    }));
    if (answer.failed()) note_failure(self, locals);
    return answer;
}

val_out resolve(const talric_node& self, tal_t** locals) {
    val unused = run(*self.kids[0], locals), value = run(*self.kids[1], locals);
    return value.failed() ? std::move(value) : val(tal_resolve_value(std::move(value).box()));
}

val_out time(const talric_node& self, tal_t** locals) {
    const int64_t start = tal_monotonic_ns();
    val timed = run(*self.kids[0], locals);
    if (timed.failed()) return timed;
    // Nanoseconds to milliseconds: 2500000 gives 2.5. What the form answered is dropped.
    return val::of(double(tal_monotonic_ns() - start) / 1e6);
}

} // namespace talric_run
