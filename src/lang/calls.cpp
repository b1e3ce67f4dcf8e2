// Nodes that read names and call functions.
#include <algorithm>

#include "lang/atomic.h"
#include "lang/code.h"
#include "lang/evaluate.h"
#include "lang/run_state.h"
#include "lang/values.h"
#include "ops/items/kernels.h"
#include "ops/rows/parts.h"
#include "vec/sym.h"

namespace {

constexpr int most_arguments = 64;

ref null_refused() { return tal_error("type", nullptr); }
ref restricted() { return tal_error("access", "restricted"); }

ref undefined(int64_t name) {
    const std::string_view text = tal_sym_text(name);
    return text.empty() ? tal_error("name", nullptr)
                        : tal_error("name", "'%.*s' undefined", int(text.size()), text.data());
}

// What a word is given: a table in parts is one to most.
ref given_to(const tal_t* word, val x) {
    ref value = std::move(x).box();
    const bool joins = value->type == TAL_TABLE && !(word->attrs & TAL_FN_PARTS) && has_parts(value);
    return joins ? or_no_memory([&] { return without_parts(value); }) : std::move(value);
}

val checked(ref answer) { return val(answer ? std::move(answer) : null_refused()); }

} // namespace

// ---- calls -------------------------------------------------------------------------------------------------

val_out refused_call(const talric_code& code, tal_t** slots) {
    const bool deep = !tal_interrupted();
    for (int i = 1; i <= code.params; ++i) tal_release(slots[i]);
    return val(tal_error("limit", deep ? "stack overflow" : "interrupted"));
}

val_out run_body(const talric_code& code, tal_t** slots) {
    const int first = code.params + 1;
    std::fill(slots + first, slots + code.slots, nullptr);
    if (code.captured) {
        ref list = tal_vec_of_len(TAL_LIST, code.captured);
        if (list.failed()) return val(std::move(list));
        for (int i = 0; code.moved && i < code.params; ++i) {
            if (code.moved[i] >= 0) tal_items(list)[code.moved[i]] = talric_at_home(share(slots[i + 1]), list).detach();
        }
        slots[code.slots - 1] = list.detach();
    }
    val answer;
    for (int i = 0; i < code.count; ++i) {
        answer = run(*code.statements[i], slots);
        if (answer.failed()) break;
    }
    const int last = code.slots - (code.captured > 0);
    for (int i = first; i < last; ++i) tal_release(slots[i]);
    if (code.captured) talric_leave_home(slots[last]);
    if (code.returns && answer.is_boxed() && answer.get() == &talric_leaving)
        answer = val(std::exchange(talric_returned, {}));
    return answer;
}

val apply_unary(tal_t* word, val given) {
    const ref x = given_to(word, std::move(given));
    if (x.failed()) return val(x.share());
    const tal_unary_fn body = tal_fn_body1(word);
    if (tal_is_null(x) && body != tal_type_fn && body != tal_is_nil_fn && body != talric_known.ser)
        return val(null_refused());
    return checked(or_no_memory([&] { return word->attrs & TAL_FN_ATOMIC ? atomic_map_unary(body, x) : body(x); }));
}

val apply_binary(tal_t* word, val left, val right) {
    const ref x = given_to(word, std::move(left)), y = given_to(word, std::move(right));
    if (x.failed()) return val(x.share());
    if (y.failed()) return val(y.share());
    const tal_binary_fn body = tal_fn_body2(word);
    if (tal_is_null(x) || tal_is_null(y)) {
        if (body == eq_fn || body == neq_fn) return val::of((is_null_value(x) && is_null_value(y)) == (body == eq_fn));
        return val(
            tal_error("type", "binary op: null operand not supported, got %s and %s", type_name(x), type_name(y)));
    }
    return checked(
        or_no_memory([&] { return word->attrs & TAL_FN_ATOMIC ? atomic_map_binary_op(body, x, y) : body(x, y); }));
}

static val apply_many(tal_t* word, val_out* given, int64_t n) {
    tal_t *args[most_arguments], *wrong = nullptr;
    for (int64_t i = 0; i < n; ++i) {
        args[i] = given_to(word, val(given[i])).detach();
        if (tal_is_error(args[i])) wrong = args[i];
    }
    val answer = wrong ? val(share(wrong)) : checked(or_no_memory([&] { return tal_fn_body_n(word)(args, n); }));
    for (int64_t i = 0; i < n; ++i) tal_release(args[i]);
    return answer;
}

// A word that takes expressions got values: they are what it evaluates.
static val apply_form(tal_t* word, val_out* given, int64_t n) {
    ref form = tal_list_append(tal_list_new(n + 1), word);
    for (int64_t i = 0; i < n; ++i) form = tal_list_push(std::move(form), val(given[i]).box());
    return val(form.failed() ? std::move(form) : tal_eval(form));
}

val apply_value(tal_t* f, val_out* given, int64_t n) {
    // What is not taken over has an end here.
    auto refuse = [&](ref error) {
        for (int64_t i = 0; i < n; ++i) val unused(given[i]);
        return val(std::move(error));
    };
    if (n > most_arguments) return refuse(tal_error("domain", "call: too many args, max 64, got %lld", (long long)n));
    if (f->type == -TAL_SYM) {
        std::optional<ref> meant = tal_env_resolve(f->i64);
        if (!meant) return refuse(undefined(f->i64));
        return (*meant)->type == -TAL_SYM ? refuse(undefined((*meant)->i64)) : apply_value(*meant, given, n);
    }
    if (f->type == TAL_LAMBDA) {
        const talric_code& code = *lambda_of(f).code;
        if (code.params != n)
            return refuse(tal_error("arity", "expected %lld args, got %lld", (long long)code.params, (long long)n));
        if (!call_values.top && !call_values_grow(1)) return refuse(tal_oom());
        tal_t** slots = call_values.top;
        for (int64_t i = 0; i < n; ++i) slots[i + 1] = val(given[i]).detach();
        const ref running = share(f);
        return run_lambda(f, code, slots);
    }
    if (!is_function(f)) return refuse(tal_error("type", "eval: head of list is not callable, got %s", type_name(f)));
    if ((f->attrs & TAL_FN_RESTRICTED) && tal_eval_get_restricted()) return refuse(restricted());
    if (f->attrs & TAL_FN_SPECIAL) return apply_form(f, given, n);
    const int takes = f->type == TAL_UNARY ? 1 : f->type == TAL_BINARY ? 2 : int(n);
    if (takes != n)
        return refuse(tal_error("arity", takes == 1 ? "expected 1 arg, got %d" : "expected 2 args, got %d", int(n)));
    if (f->type == TAL_UNARY) return apply_unary(f, given[0]);
    if (f->type == TAL_BINARY) {
        val x(given[0]), y(given[1]);
        return apply_binary(f, std::move(x), std::move(y));
    }
    return apply_many(f, given, n);
}

ref call_fn(tal_t* f, tal_t* const* args, int64_t n) {
    if (n > most_arguments) return tal_error("domain", "call: too many args, max 64, got %lld", (long long)n);
    val_out given[most_arguments];
    for (int64_t i = 0; i < n; ++i) given[i] = val::from(args[i]);
    return apply_value(f, given, n).box();
}

namespace talric_run {

// ---- names -------------------------------------------------------------------------------------------------

val_out fail(const talric_node& self, tal_t** locals) {
    note_failure(self, locals);
    return val(share(self.value));
}

static val missing(const talric_node& self, tal_t** locals) {
    note_failure(self, locals);
    return val(undefined(self.number));
}

val_out global(const talric_node& self, tal_t** locals) {
    tal_t* value = self.global->value;
    return value ? val::from(value) : missing(self, locals);
}

static val found(const talric_node& self, tal_t** locals, std::optional<ref> value) {
    if (!value) return missing(self, locals);
    if (value->failed()) note_failure(self, locals);
    return val(std::move(*value));
}
val_out dotted(const talric_node& self, tal_t** locals) { return found(self, locals, tal_env_resolve(self.number)); }
val_out below(const talric_node& self, tal_t** locals) {
    val root = run(*self.kids[0], locals);
    if (root.failed()) return root;
    return found(self, locals, tal_env_follow(std::move(root).box(), self.number));
}

val_out perhaps(const talric_node& self, tal_t** locals) {
    tal_t* value = locals[self.slot];
    return value ? val::from(value) : run(*self.kids[0], locals);
}

static tal_t* variables_of(const talric_node& self, tal_t** locals) {
    if (self.number == 0) return locals[self.count];
    const talric_lambda& f = lambda_of(locals[0]);
    return self.number == 1 ? f.home : tal_items(f.outer)[self.number - 2];
}
val_out captured(const talric_node& self, tal_t** locals) {
    tal_t* list = variables_of(self, locals);
    tal_t* value = tal_items(list)[self.slot];
    if (!value) return run(*self.kids[0], locals);
    if (value->type == TAL_LAMBDA && (value->attrs & TAL_FN_AT_HOME)) return val(talric_from_home(value, list));
    return val::from(value);
}
val_out itself(const talric_node&, tal_t** locals) { return val(share(locals[0])); }

val_out set_global(const talric_node& self, tal_t** locals) {
    val given = run(*self.kids[0], locals);
    if (given.failed()) return given;
    const ref value = std::move(given).box();
    failure problem;
    if (tal_eval_get_restricted()) problem = restricted();
    else if (tal_is_side_by_side()) problem = tal_error("access", "no changes of globals side by side");
    else if (self.global && self.global->value) talric_let_go(std::exchange(self.global->value, value.share()));
    else problem = tal_env_set(self.number, value);
    if (!problem) return val::from(value);
    note_failure(self, locals);
    return val(ref(std::move(problem)));
}

// What the variable holds from now on; a dotted name changes an entry of it.
static ref changed(const talric_node& self, tal_t* held, val value) {
    ref given = std::move(value).box();
    return self.number ? tal_env_with(held, self.number, given) : std::move(given);
}

val_out set_local(const talric_node& self, tal_t** locals) {
    val value = run(*self.kids[0], locals);
    if (value.failed()) return value;
    val answer = value.copy();
    if (failure problem = replace(owner(locals[self.slot]), changed(self, locals[self.slot], std::move(value))))
        return val(ref(std::move(problem)));
    return answer;
}

val_out set_captured(const talric_node& self, tal_t** locals) {
    val given = run(*self.kids[0], locals);
    if (given.failed()) return given;
    val answer = given.copy();
    tal_t* list = locals[self.count];
    tal_t*& held = tal_items(list)[self.slot];
    ref value = changed(self, held, std::move(given));
    if (!value.failed()) value = talric_at_home(std::move(value), list);
    if (failure problem = replace(owner(held), std::move(value))) return val(ref(std::move(problem)));
    return answer;
}

// ---- calls of the engine's words ---------------------------------------------------------------------------

val_out word1(const talric_node& self, tal_t** locals) {
    val x = run(*self.kids[0], locals);
    if (x.failed()) return x;
    val answer = apply_unary(self.value, std::move(x));
    if (answer.failed()) note_failure(self, locals);
    return answer;
}

val_out word2(const talric_node& self, tal_t** locals) {
    val y = run(*self.kids[1], locals);
    if (y.failed()) return y;
    val x = run(*self.kids[0], locals);
    if (x.failed()) return x;
    val answer = apply_binary(self.value, std::move(x), std::move(y));
    if (answer.failed()) note_failure(self, locals);
    return answer;
}

// The arguments from the last to the first; false, with what went wrong in given[0], when one fails.
static bool arguments(const talric_node* const* kids, int n, tal_t** locals, val_out* given) {
    for (int i = n - 1; i >= 0; --i) {
        given[i] = run(*kids[i], locals);
        if (!is_error(given[i])) continue;
        for (int k = i + 1; k < n; ++k) val unused(given[k]);
        given[0] = given[i];
        return false;
    }
    return true;
}

val_out word_n(const talric_node& self, tal_t** locals) {
    val_out given[most_arguments];
    if (!arguments(self.kids, self.count, locals, given)) return given[0];
    val answer = apply_many(self.value, given, self.count);
    if (answer.failed()) note_failure(self, locals);
    return answer;
}

// ---- calls of what a name or an expression gives -------------------------------------------------------------

// kids: the head, then the arguments.
val_out call(const talric_node& self, tal_t** locals) {
    const val head = run(*self.kids[0], locals);
    if (head.failed()) return head.copy();
    const ref f = head.copy().box();
    if (is_function(f) && (f->attrs & TAL_FN_SPECIAL) && f->type != TAL_LAMBDA) return bare_form(self, locals);
    val_out given[most_arguments];
    if (!arguments(self.kids + 1, self.count - 1, locals, given)) return given[0];
    val answer = apply_value(f, given, self.count - 1);
    if (answer.failed()) note_failure(self, locals);
    return answer;
}

// Calls of a lambda with few arguments: what most programs spend their time on.
using head_fn = tal_t* (*)(const talric_node& head, tal_t** locals);
static tal_t* in_global(const talric_node& head, tal_t**) { return head.global->value; }
static tal_t* in_local(const talric_node& head, tal_t** locals) { return locals[head.slot]; }
static tal_t* running(const talric_node&, tal_t** locals) { return locals[0]; }

static bool suits(const tal_t* f, int n) {
    return __builtin_expect(f && f->type == TAL_LAMBDA && lambda_of(const_cast<tal_t*>(f)).code->params == n, 1);
}

template <head_fn Head, int N>
static val_out call_few(const talric_node& self, tal_t** locals) {
    const talric_node& head = *self.kids[0];
    if (!suits(Head(head, locals), N)) return call(self, locals);
    val_out given[N];
    for (int i = N - 1; i >= 0; --i) {
        given[i] = run(*self.kids[i + 1], locals);
        if (is_error(given[i])) {
            for (int k = i + 1; k < N; ++k) val unused(given[k]);
            return given[i];
        }
    }
    tal_t* f = Head(head, locals); // an argument may have given it another value
    if (!suits(f, N)) {
        val_out kept[N];
        std::copy(given, given + N, kept);
        return apply_value(f ? f : &__tal_null, kept, N);
    }
    tal_t** slots = call_values.top;
    for (int i = 0; i < N; ++i) slots[i + 1] = val(given[i]).detach();
    // Nobody counts that it runs: its variable is the caller's own, or lets go of it with care (talric_let_go).
    const val_out answer = run_lambda(f, *lambda_of(f).code, slots);
    if (is_error(answer)) note_failure(self, locals);
    return answer;
}

template <head_fn Head>
static talric_run_fn by_count(int n) {
    return n == 1 ? call_few<Head, 1> : n == 2 ? call_few<Head, 2> : n == 3 ? call_few<Head, 3> : call;
}
talric_run_fn call_of(talric_run_fn head, talric_node::kind_t kind, int n) {
    if (kind == talric_node::local) return by_count<in_local>(n);
    return head == global ? by_count<in_global>(n) : head == itself ? by_count<running>(n) : call;
}

} // namespace talric_run
