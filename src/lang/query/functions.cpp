/*
 * Turns the filter, the groups and the outputs of a query into forms in which calls of functions
 * have given way to their bodies, with arguments put in for parameters. Each form goes through one
 * shared writer, whose central step resolves names through a chain of scopes, rewrites the
 * arguments and then joins them to the body of the called function. An absent result means that
 * something cannot be written out: the nearest call around it falls back to a call by row, by
 * group or on whole columns, or else the phrase stays as it was. A failed result is an error and
 * ends the work. The writer's stack of open functions finds recursion, and the query is told as
 * soon as one of its forms calls by row.
 */
#include "lang/query/functions.h"

#include <algorithm>
#include <deque>

#include "lang/evaluate.h"
#include "lang/query/by_row.h"
#include "lang/query/column_use.h"
#include "lang/query/groups.h"
#include "lang/query/words.h"
#include "lang/reader.h"
#include "ops/rows/collect.h"
#include "vec/sym.h"

namespace {

constexpr int most_written = 256; // calls; functions that call each other twice and twice again have no end

tal_t* word(const char* name) { return tal_lang_builtin(name); }

// For a dotted name such as `date.month` this is the part in front, which is what parameters,
// columns and globals are looked up by.
int64_t root_of(const tal_t* name) { return tal_env_root(name->i64); }

// Words whose effects or answers are those of one call, and so of a call for each row.
bool is_called_as_it_is(const tal_t* f) {
    return (f->attrs & TAL_FN_RESTRICTED) || use_of_columns(f) == column_use::at_once;
}

// The head may be the function itself, as in forms that were already rewritten, or a name whose
// global value it is. Local meanings are not looked at here; function_of does that.
bool is_call_of(const tal_t* form, const tal_t* f) {
    if (form->type != TAL_LIST || form->len == 0) return false;
    const tal_t* head = tal_items(form)[0];
    return head == f || (is_name(head) && tal_env_get(head->i64) == f);
}

bool is_parameter(const tal_t* f, int64_t name) { // of (fn [a b] ...)
    // A form of one item has no parameters to look at, so it stands in for them itself: being a
    // list, it fails the test for symbols.
    const tal_t* names = f->len > 1 ? tal_items(f)[1] : f;
    return names->type == TAL_SYM && tal_keys_find(const_cast<tal_t*>(names), name) >= 0;
}

// How often forms use a name. Within an inner function that is often, unless it has a parameter of that name.
constexpr int64_t often = 1 << 20;
// Dotted uses count for their root, and heads count like arguments: in (+ x (* x y)) `x` is used
// twice. One use within an inner function counts 1048576, and deeper functions keep that weight
// instead of multiplying it, so nesting does not make the sum explode.
int64_t uses(std::span<tal_t* const> forms, int64_t name, int64_t each = 1) {
    int64_t found = 0;
    for (tal_t* form : forms) {
        if (is_name(form)) found += root_of(form) == name ? each : 0;
        if (form->type != TAL_LIST || tal_stack_is_short()) continue;
        const bool inner = is_call_of(form, word("fn"));
        if (!inner || !is_parameter(form, name)) found += uses(items<tal_t*>(form), name, inner ? often : each);
    }
    return found;
}

bool asks_for_columns(const tal_t* f, const tal_t* head) { // `prod` has no value, as only queries know it
    return f ? asks_for_columns(f) : is_name(head) && tal_sym_text(head->i64) == "prod";
}

// Whether a word such as `sum` looks at a name as a column.
bool is_asked_whole(const tal_t* form, int64_t name) {
    // The name may stand anywhere in the arguments, so (sum (+ x 1)) asks for `x` as a whole just
    // as (sum x) does.
    if (form->type != TAL_LIST || form->len < 2 || tal_stack_is_short()) return false;
    const std::span<tal_t* const> parts = items<tal_t*>(const_cast<tal_t*>(form));
    const tal_t* f = is_name(parts[0]) ? tal_env_get(parts[0]->i64) : parts[0];
    if (asks_for_columns(f, parts[0]) && uses(parts.subspan(1), name)) return true;
    return std::ranges::any_of(parts, [&](const tal_t* part) { return is_asked_whole(part, name); });
}

// What a function that is not written out does with its arguments.
struct function_habits {
    bool asks_columns = false; // for a total of them, for example
    bool decides = false;      // by `if`, which takes one condition
    std::vector<const tal_t*> seen = {};

    // Follows calls into other functions. Those already seen are left out, so functions that call
    // each other come to an end.
    void look(tal_t* f) {
        if (f->type != TAL_LAMBDA || std::ranges::count(seen, f)) return;
        seen.push_back(f);
        look(lambda_of(f).params, items<tal_t*>(lambda_of(f).body));
    }
    // Parameters of a called function start a fresh list of names, because its body does not see
    // those of its caller.
    void look(const tal_t* params, std::span<tal_t* const> body) {
        std::vector<int64_t> names;
        for (int64_t i = 0; i < params->len; ++i) names.push_back(tal_sym_at(params, i));
        for (tal_t* form : body) look(form, names);
    }

private:
    void look(tal_t* form, std::vector<int64_t>& names) {
        if (form->type != TAL_LIST || form->len == 0 || tal_stack_is_short()) return;
        const std::span<tal_t* const> parts = items<tal_t*>(form);
        tal_t* f = is_name(parts[0]) ? tal_env_get(parts[0]->i64) : parts[0];
        // A name bound by `let` may hold what came from a parameter, so a total of it counts as
        // well. Names are added for the rest of the walk and not taken out again, which can find
        // too much but not too little.
        if (is_call_of(form, word("let")) && form->len > 2 && parts[1]->type == -TAL_SYM)
            names.push_back(parts[1]->i64);
        if (f && is_function(f)) {
            const auto mentions = [&](int64_t name) { return uses(parts.subspan(1), name) > 0; };
            // The branches exclude each other: `if` is noted, a function is followed, and another
            // word matters when its arguments mention a known name.
            if (f == word("if")) decides = true;
            else if (f->type == TAL_LAMBDA) look(f);
            else if (asks_for_columns(f, parts[0]) && std::ranges::any_of(names, mentions)) asks_columns = true;
        }
        for (tal_t* part : parts) look(part, names);
    }
};

// What names mean where a form stands: forms of the query.
struct scope {
    // The search for a name goes outwards through this chain and stops at the first scope that has
    // a function, since a body does not see the names of its caller.
    const scope* around = nullptr;
    tal_t* function = nullptr; // beyond its names are those that it was made with, and globals
    bool in_function = false;
    // The forms are results of look and so already speak of the query's own columns. They are put
    // in as they are; resolving them again in the scope of the called function could mix up equal
    // names.
    std::vector<std::pair<int64_t, ref>> names = {};
    std::vector<std::pair<ref, ref>> lets = {}; // to be bound around the form that comes out
};

// An absent form is one that cannot be written out.
class writer {
public:
    writer(talric_query& query, const tal_t* table) : query(query), table(table) {}

    // The quick test spares most phrases the rewriting. What comes back is the same form when
    // nothing changed or it could not be written out, which the caller tells by comparing
    // pointers.
    ref phrase(tal_t* form) {
        if (!has_calls(form)) return share(form);
        const scope whole;
        ref made = look(form, whole);
        return made ? std::move(made) : share(form);
    }

private:
    talric_query& query;
    const tal_t* table;
    std::vector<const tal_t*> running; // functions that are being written out, the outermost first
    size_t again = SIZE_MAX;           // the outermost of them that is called once more
    // Both run on over the phrases of one query: the first limits the total of functions written
    // out, the second keeps the names made by bind apart.
    int written = 0, bound = 0;

    bool is_column(int64_t name) const { return tal_table_find_col(const_cast<tal_t*>(table), name) >= 0; }
    bool is_at_place(int64_t name) const { return tal_is_bound_at(query.place, name); }

    // ---- names ------------------------------------------------------------------------------------------

    static ref as_form(ref value) { // that stands for itself
        // A list would be evaluated as a call and a symbol as a name, so those two are quoted;
        // numbers and vectors can stand in a form directly.
        if (value->type != TAL_LIST && value->type != -TAL_SYM) return value;
        return tal_list_of(share(word("quote")), std::move(value));
    }

    // A name that the function's own parameters and lets do not explain. What it was made with
    // comes first, then globals. Absent where the written form would mean something else than in
    // the function.
    ref free_name(const tal_t* x, tal_t* f) const {
        const int64_t root = root_of(x);
        if (root == tal_sym_intern("self")) return ref();
        // A value has no dotted name that could be written in its place, so `k` becomes its value,
        // while `k.month` stops the writing.
        if (ref value = talric_captured(f, root)) return root == x->i64 ? as_form(std::move(value)) : ref();
        tal_t* global = tal_env_get(root);
        const bool is_other = is_at_place(root);
        // Without a global, a column or the row number `i` keeps its name, unless something around
        // the query is bound to that name, too.
        if (!global)
            return is_other || !(is_column(root) || tal_sym_text(root) == "i") ? ref() : share(const_cast<tal_t*>(x));
        if (!is_other && !is_column(root)) return share(const_cast<tal_t*>(x));
        // The global has the name of a column or of something bound around the query, and in a
        // phrase that other meaning would win. So its value is written: with a global `rate` of 5
        // and a column `rate`, a function that uses `rate` gets 5.
        return root == x->i64 ? as_form(share(global)) : ref();
    }

    ref meaning(const tal_t* x, const scope& in) const {
        const int64_t root = root_of(x);
        if (tal_sym_text(root) == "null") return share(const_cast<tal_t*>(x));
        for (const scope* s = &in; s; s = s->around) {
            // Newest first, so that a later `let` of the same name hides the earlier one and the
            // parameter.
            for (size_t i = s->names.size(); i-- > 0;) {
                const auto& [name, form] = s->names[i];
                if (name != root) continue;
                if (root == x->i64) return form.share();
                // A dotted name can be written when its root stands for a column: with `d` bound
                // to `date`, `d.month` becomes `date.month`. Other forms have nothing to hang the
                // rest on.
                if (!is_name(form) || !is_column(form->i64)) return ref();
                const std::string_view rest = tal_sym_text(x->i64).substr(tal_sym_text(root).size()); // `.month`
                return tal_sym(tal_sym_intern(std::string(tal_sym_text(form->i64)) + std::string(rest)));
            }
            if (s->function) return free_name(x, s->function);
        }
        return share(const_cast<tal_t*>(x));
    }

    // The function that a head names; absent when it is none, or only a running query can tell.
    ref function_of(tal_t* head, const scope& in) const {
        if (is_function(head)) return share(head);
        if (!is_name(head)) return ref();
        ref form = meaning(head, in);
        if (!form || is_function(form)) return form;
        if (!is_name(form)) return ref();
        // What is bound around the query must be evaluated at its place, since the global table
        // may know nothing or something else by that name.
        ref value = is_at_place(form->i64) ? query.eval(form) : share(tal_env_get(form->i64));
        return value && is_function(value) ? std::move(value) : ref();
    }

    // Binds a name to a form: where it is used it is written, or its value when that is not once.
    void bind(scope& in, int64_t name, ref form, std::span<tal_t* const> used_in) {
        // The count decides how the form is written, so used_in must hold everything that the name
        // is visible in. Uses in forms left out would let a costly form be written more than once.
        const int64_t used = uses(used_in, name);
        const tal_t* global = is_name(form) && !is_column(form->i64) ? tal_env_get(form->i64) : nullptr;
        // The name of a global function goes in unbound, because function_of has to see through it
        // for calls such as (f x) with `f` given as an argument.
        if (global && is_function(global)) { // to be written out itself
            in.names.emplace_back(name, std::move(form));
            return;
        }
        const bool plain = form->type != TAL_LIST || is_call_of(form, word("quote"));
        // With `x` as (+ price 1), the body (* x x) uses it twice, so it is bound once as `x 1`
        // and both uses name that. A computed form without uses is bound as well and so stays in
        // the result. Constants are simply repeated; a name is bound when an inner function uses
        // it.
        if (used != 1 && (!plain || (is_name(form) && used >= often))) {
            const std::string text = std::string(tal_sym_text(name)) + " " + std::to_string(++bound); // nobody else's
            ref own = tal_sym(tal_sym_intern(text));
            in.names.emplace_back(name, own.share());
            in.lets.emplace_back(std::move(own), std::move(form));
        } else {
            in.names.emplace_back(name, std::move(form));
        }
    }

    // ---- functions --------------------------------------------------------------------------------------

    bool is_let(const tal_t* form, const scope& in) const { // (let name value)
        return form->type == TAL_LIST && form->len == 3 && function_of(tal_items(form)[0], in).get() == word("let");
    }
    // Binds its name for the forms behind it. Absent when it is something else.
    ref let_of(tal_t* form, scope& in, std::span<tal_t* const> used_in) {
        if (!is_let(form, in)) return ref();
        tal_t* name = tal_items(form)[1];
        // The value is looked at before the name is bound, so (let x (+ x 1)) takes the earlier
        // `x`.
        ref value = look(tal_items(form)[2], in);
        if (!value || value.failed()) return value;
        if (name->type != -TAL_SYM || root_of(name) != name->i64) return ref();
        bind(in, name->i64, std::move(value), used_in);
        // The name is a mere sign of success; callers test it and throw it away.
        return share(name);
    }
    // Several forms, of which all but the last bind names.
    ref statements(std::span<tal_t* const> forms, scope& in) {
        for (; forms.size() > 1; forms = forms.subspan(1)) {
            // A form in front that is not a `let` makes the result absent, since a single written
            // form has no place for it.
            ref bound = let_of(forms[0], in, forms.subspan(1));
            if (!bound || bound.failed()) return bound;
        }
        if (forms.empty()) return ref();
        // A `let` at the end binds for nobody, so its value alone is the result.
        ref made = look(is_let(forms[0], in) ? tal_items(forms[0])[2] : forms[0], in);
        return !made || made.failed() ? std::move(made) : with_lets(std::move(made), in);
    }
    static ref with_lets(ref made, scope& in) {
        // Wraps from the last to the first, which leaves the first outermost: values of later lets
        // may use the names of earlier ones. The lets are moved out, so a scope can be wrapped
        // once.
        for (size_t i = in.lets.size(); i-- > 0 && !made.failed();) {
            auto& [name, value] = in.lets[i];
            // A total over a bound name needs its value for the whole column, even where that
            // value is made by calls for each row.
            if (is_asked_whole(made, name->i64)) for_all_rows(value);
            made = tal_list_of(share(word("let")), std::move(name), std::move(value), std::move(made));
        }
        return made;
    }

    // The arguments must already have been looked at in the scope of the caller, and there must be
    // as many as parameters. They are shared, not moved, because the caller still needs them when
    // the writing fails.
    ref apply(const tal_t* params, std::span<tal_t* const> body, const std::vector<ref>& args, scope& in) {
        for (size_t i = 0; i < args.size(); ++i) bind(in, tal_sym_at(params, int64_t(i)), args[i].share(), body);
        return statements(body, in);
    }

    static ref call_of(ref head, const std::vector<ref>& args, ref function = ref()) {
        ref made = tal_list_push(tal_list_new(int64_t(args.size()) + 2), std::move(head));
        if (function) made = tal_list_push(std::move(made), std::move(function));
        for (const ref& arg : args) made = tal_list_append(std::move(made), arg);
        return made;
    }

    ref call(tal_t* f, const std::vector<ref>& args) {
        const talric_lambda& called = lambda_of(f);
        // With a wrong number of arguments nothing can be bound, so the call itself stays, with
        // the function value as its head.
        if (called.params->len != int64_t(args.size())) return call_of(share(f), args);
        const size_t level = running.size(),
                     known = size_t(std::find(running.begin(), running.end(), f) - running.begin());
        // The function is open already. The smallest index is kept, as everything opened from
        // there on belongs to the circle.
        if (known < level) return again = std::min(again, known), ref();
        ref made;
        if (written < most_written) {
            ++written;
            running.push_back(f);
            scope in{nullptr, f, true};
            made = apply(called.params, items<tal_t*>(called.body), args, in);
            running.pop_back();
        }
        if (made.failed()) return made;
        // With `f` open at 0 and `g` at 1, a call of `f` in `g` sets `again` to 0. `g` gives up
        // here, as 0 < 1, and leaves the mark for `f`, which clears it below and is called as a
        // function.
        if (again < level) return ref(); // it calls who calls it
        if (std::exchange(again, SIZE_MAX) == level) made = ref();
        if (made) return made;
        function_habits habits;
        habits.look(f);
        // The arguments were written out before and are used again here; just the body is given
        // up.
        return call_by(habits, share(f), args);
    }

    // The choice goes by habits: a function that totals its arguments gets whole columns, one with
    // `if` gets one row at a time, and the others leave rows or groups to the word that calls
    // them.
    ref call_by(const function_habits& habits, ref f, const std::vector<ref>& args) {
        query.calls_by_row = true;
        if (habits.asks_columns) return call_of(std::move(f), args);
        return call_of(habits.decides ? word_by_row() : word_by_row_or_group(), args, std::move(f));
    }

    // A function as a value, for `map` and its like: its names mean what they mean elsewhere, those around it what they
    // mean here.
    ref inner(tal_t* x, const scope& in, std::vector<int64_t> own) {
        // At the top of a phrase no name has another meaning than the function would find itself.
        if (!in.around && !in.function && in.names.empty()) return share(x);
        if (x->type == -TAL_SYM) return !is_name(x) || std::ranges::count(own, root_of(x)) ? share(x) : meaning(x, in);
        if (x->type != TAL_LIST || x->len == 0 || is_call_of(x, word("quote"))) return share(x);
        if (tal_stack_is_short()) return ref();
        tal_t** parts = tal_items(x);
        // One of these words outside a quote gives up the whole function.
        for (const char* name : {"set", "eval", "resolve", "select", "update"}) {
            if (is_call_of(x, word(name))) return ref();
        }
        if (is_call_of(x, word("fn")) && x->len > 1) {
            if (parts[1]->type != TAL_SYM && parts[1]->len) return ref();
            // `own` is passed by value, so these parameters hide outer names within this function
            // and not beside it.
            for (int64_t i = 0; parts[1]->type == TAL_SYM && i < parts[1]->len; ++i)
                own.push_back(tal_sym_at(parts[1], i));
        }
        const ref called = is_name(parts[0]) ? function_of(parts[0], in) : ref();
        const bool own_name = is_name(parts[0]) && std::ranges::count(own, root_of(parts[0]));
        const bool only_queries_know_it = is_name(parts[0]) && !own_name && !called && is_query_word(x);
        // Translated first and then resolved, so that the names in the branches are handled like
        // others.
        if (only_queries_know_it && tal_sym_text(parts[0]->i64) == "cond") {
            const ref other = in_engine_words(x);
            return other && !other.failed() ? inner(other, in, std::move(own)) : other.share();
        }
        // Names of lets are collected before the parts are visited, so they count as own in each
        // part of this form, also in those in front of the `let`.
        for (int64_t i = 0; i < x->len; ++i) {
            if (is_call_of(parts[i], word("let")) && parts[i]->len > 1 && tal_items(parts[i])[1]->type == -TAL_SYM)
                own.push_back(tal_items(parts[i])[1]->i64);
        }
        ref made = tal_list_new(x->len);
        for (int64_t i = 0; i < x->len; ++i) {
            // Such a head has no value, and within a function meaning would give nothing for it,
            // so it is kept by name.
            ref part = i == 0 && only_queries_know_it ? share(parts[0]) : inner(parts[i], in, own);
            if (!part || part.failed()) return part;
            made = tal_list_push(std::move(made), std::move(part));
        }
        return made;
    }

    // ---- forms ------------------------------------------------------------------------------------------

    // Whether anything in a form has to be written out: most phrases have no such calls.
    bool has_calls(const tal_t* x) const {
        // Must say yes wherever look could change something, as phrase stops at a no. Quoted forms
        // and functions as values are not searched.
        if (x->type != TAL_LIST || x->len == 0) return false;
        const tal_t* head = tal_items(x)[0];
        if (head->type == TAL_LIST || head->type == TAL_LAMBDA) return true;
        if (is_name(head)) {
            const tal_t* f = tal_env_get(head->i64);
            const bool form = f && f->type != TAL_LAMBDA && (f->attrs & TAL_FN_SPECIAL);
            if ((f && (f->type == TAL_LAMBDA || f == word("format"))) || is_at_place(head->i64)) return true;
            if (form && (f == word("let") || f == word("do"))) return true;
            if (form && (f == word("quote") || f == word("fn"))) return false;
        }
        // When the stack is short the answer is yes, which leaves it to look to report the limit.
        return tal_stack_is_short() ||
               std::any_of(tal_items(x) + 1, tal_items(x) + x->len, [&](const tal_t* part) { return has_calls(part); });
    }

    // An expression without columns, such as `(adder 5)`.
    bool is_settled(const tal_t* x) const {
        // (adder 5) qualifies when `adder` has a value and is no column; (adder price) does not
        // when `price` is a column.
        if (is_name(x)) return !is_column(root_of(x)) && (tal_env_get(x->i64) || is_at_place(root_of(x)));
        return x->type != TAL_LIST ||
               std::all_of(tal_items(x), tal_items(x) + x->len, [&](const tal_t* part) { return is_settled(part); });
    }

    ref look(tal_t* x, const scope& in) {
        if (is_name(x)) return meaning(x, in);
        // A symbol that is no name but is spelled like a column gets a quote, so that the phrase
        // does not take it for the column.
        if (x->type == -TAL_SYM && in.in_function && is_column(x->i64))
            return tal_list_of(share(word("quote")), share(x));
        if (x->type != TAL_LIST || x->len == 0) return share(x);
        // An error and not an absent form: here the query ends instead of trying another way.
        if (tal_stack_is_short()) return tal_error("limit", "eval depth exceeded");
        tal_t** parts = tal_items(x);
        ref f = function_of(parts[0], in);
        if (!f && parts[0]->type == TAL_LIST) return call_of_value(x, in);
        if (f.get() == word("quote")) return share(x);
        if (f.get() == word("fn")) return inner(x, in, {});
        if (f.get() == word("do") || (f.get() == word("let") && x->len == 4)) {
            scope inner{&in, nullptr, in.in_function};
            if (f.get() == word("do")) return statements(items<tal_t*>(x).subspan(1), inner);
            if (parts[1]->type != -TAL_SYM) return ref();
            // The value belongs to the scope outside, where the new name does not exist yet.
            ref value = look(parts[2], in);
            if (!value || value.failed()) return value;
            bind(inner, parts[1]->i64, std::move(value), {parts + 3, 1});
            return statements({parts + 3, 1}, inner);
        }
        if (!f && is_name(parts[0]) && tal_sym_text(parts[0]->i64) == "cond") {
            const ref other = in_engine_words(x);
            return other && !other.failed() ? look(other, in) : other.share();
        }
        // Words that only queries know have no value.
        if (!f && in.in_function && !is_query_word(x)) return ref();
        const bool logic = f.get() == word("and") || f.get() == word("or");
        // At the top of a phrase `try` becomes a function of its columns. Within a function it is
        // refused by the next line, so that the function around it is called as a whole.
        if (f.get() == word("try") && !in.around && !in.function && in.names.empty()) return as_function(x);
        // Special words may leave arguments unevaluated, so looking at all of them as plain values
        // holds just for `and`, `or` and `if`.
        if (f && (f->attrs & TAL_FN_SPECIAL) && !logic && f.get() != word("if")) return ref();
        if (f && in.in_function && is_called_as_it_is(f)) return ref();

        std::vector<ref> args;
        for (int64_t i = 1; i < x->len; ++i) {
            args.push_back(look(parts[i], in));
            if (!args.back() || args.back().failed()) return std::move(args.back());
        }
        // The arguments are searched when some call by row exists in the query at all, which
        // spares the walk in most cases.
        const bool calls =
            query.calls_by_row && std::ranges::any_of(args, [](const ref& x) { return calls_by_row(x); });
        if (f && f->type == TAL_LAMBDA) return call(f, args);
        if (f.get() == word("format")) {
            query.calls_by_row = true;
            return call_of(word_by_row_or_group(), args, std::move(f));
        }
        if (logic && calls && !args.empty()) return step_by_step(f.get() == word("and"), args);
        // A total needs the values of all rows, so arguments that call by row are first made for
        // the whole column.
        if (calls && asks_for_columns(f, parts[0])) std::ranges::for_each(args, for_all_rows);
        return call_of(head_of(x, f, in), args);
    }

    // A form that catches what fails in one row, as a function of the columns that it names.
    ref as_function(tal_t* x) {
        std::vector<int64_t> names;
        std::vector<ref> args;
        for (int64_t c = 0; c < tal_table_ncols(table); ++c) {
            const int64_t name = tal_table_col_name(table, c);
            if (!uses({&x, 1}, name)) continue;
            names.push_back(name);
            args.push_back(tal_sym(name));
        }
        ref params = symbol_vector(names);
        function_habits habits;
        habits.look(params, {&x, 1});
        const ref form = tal_list_of(share(word("fn")), std::move(params), share(x));
        // Evaluated at the query's place, so that names other than columns keep the meaning they
        // have there.
        ref f = form.failed() ? form.share() : query.eval(form);
        return f.failed() ? std::move(f) : call_by(habits, std::move(f), args);
    }

    static void for_all_rows(ref& x) {
        // The function without parameters hands the form over unevaluated. Columns and atoms need
        // no wrapping.
        if (x->type == TAL_LIST)
            x = tal_list_of(word_of_all_rows(), tal_list_of(share(word("fn")), tal_vec_new(TAL_SYM, 0), std::move(x)));
    }

    static bool is_query_word(tal_t* x) {
        const ref other = in_engine_words(x);
        return other || word_of_call(x) || (is_name(tal_items(x)[0]) && tal_sym_text(tal_items(x)[0]->i64) == "prod");
    }

    // `and` and `or` with calls in them: each is made where those before it have not decided.
    static ref step_by_step(bool both, std::vector<ref>& args) {
        // Turns the last value into a flag: what `if` merely tests elsewhere is here the answer
        // itself.
        const auto flags = [](ref x) {
            return tal_list_of(share(word("not")), tal_list_of(share(word("not")), std::move(x)));
        };
        ref made = flags(std::move(args.back()));
        // Built from the back, so the first argument is tested first; there must be at least one.
        // (and a b) becomes (if a (not (not b)) false), and (or a b) becomes (if a true (not (not
        // b))).
        for (size_t i = args.size() - 1; i-- > 0;) {
            ref other = tal_bool(!both);
            made = both ? tal_list_of(share(word("if")), std::move(args[i]), std::move(made), std::move(other))
                        : tal_list_of(share(word("if")), std::move(args[i]), std::move(other), std::move(made));
        }
        return made;
    }

    // Words are named as in any phrase, except for a total in a function: that looks at the group.
    ref head_of(tal_t* x, const ref& f, const scope& in) const {
        tal_t* head = tal_items(x)[0];
        if (!f) return is_name(head) && !bound_in(head->i64, in) ? share(head) : meaning(head, in);
        engine_total total;
        // Where a column, a bound name or something around the query has the same name, the name
        // would lead elsewhere, so the function itself is the head.
        const bool other = !is_name(head) || is_column(head->i64) || is_at_place(head->i64) || bound_in(head->i64, in);
        return other || (in.in_function && as_total(x, &total)) ? f.share() : share(head);
    }
    static bool bound_in(int64_t name, const scope& in) {
        for (const scope* s = &in; s; s = s->around) {
            if (std::ranges::any_of(s->names, [name](const auto& known) { return known.first == name; })) return true;
            // A name that the function was made with counts as bound too. The search ends here, as
            // in meaning.
            if (s->function) return talric_captured(s->function, name).get() != nullptr;
        }
        return false;
    }

    // A function that is written where it is called, and what names mean there.
    struct written_function {
        const tal_t* form = nullptr; // absent when it is none
        const scope* in = nullptr;
        const tal_t* params() const { return tal_items(form)[1]; }
        std::span<tal_t* const> body() const { return items<tal_t*>(const_cast<tal_t*>(form)).subspan(2); }
        // An empty parameter list need not be a symbol vector, so for no arguments the length is
        // enough.
        bool takes(size_t n) const { return params()->len == int64_t(n) && (params()->type == TAL_SYM || n == 0); }
    };
    struct opened_calls { // on the way to it: their names are still to be bound
        // A deque, because written functions and later scopes point to these while more are added
        // behind; a vector would move them.
        std::deque<scope> scopes = {};
        // Keeps the functions alive whose parameters and bodies are in use until the call is
        // written.
        std::vector<ref> functions = {};
    };

    // Of a head such as (fn [x] ...), ((fn [k] (fn [x] ...)) 5) or (adder 5).
    written_function written_at(tal_t* head, const scope& in, opened_calls* calls) {
        if (head->type != TAL_LIST || head->len == 0 || tal_stack_is_short()) return {};
        const std::span<tal_t* const> parts = items<tal_t*>(head);
        ref f = function_of(parts[0], in);
        if (f.get() == word("fn")) return head->len > 2 ? written_function{head, &in} : written_function{};
        std::vector<ref> args;
        for (tal_t* part : parts.subspan(1)) {
            args.push_back(look(part, in));
            if (!args.back() || args.back().failed()) return {};
        }
        const tal_t* params = nullptr;
        std::span<tal_t* const> body;
        if (f && f->type == TAL_LAMBDA) {
            // Here an open function or a wrong number of arguments just means that no written
            // function was found; call_of_value then tries other ways.
            if (std::ranges::count(running, f.get()) || lambda_of(f).params->len != int64_t(args.size())) return {};
            // Stays on the stack after the return, as the body is written later; call_of_value
            // cuts the stack back.
            running.push_back(f.get());
            params = lambda_of(f).params, body = items<tal_t*>(lambda_of(f).body);
            calls->scopes.push_back({nullptr, f.get(), true});
            calls->functions.push_back(std::move(f));
        } else {
            // The head may itself be a call that makes a function, so the search goes inwards
            // until it meets a `fn` or a named function. A word that is no such function ends it.
            const written_function maker = f ? written_function{} : written_at(parts[0], in, calls);
            if (!maker.form || !maker.takes(args.size())) return {};
            params = maker.params(), body = maker.body();
            calls->scopes.push_back({maker.in, nullptr, true});
        }
        scope& own = calls->scopes.back();
        for (size_t i = 0; i < args.size(); ++i) bind(own, tal_sym_at(params, int64_t(i)), std::move(args[i]), body);
        for (; body.size() > 1; body = body.subspan(1)) {
            const ref bound = let_of(body[0], own, body.subspan(1));
            if (!bound || bound.failed()) return {};
        }
        // The last form of the body is what the call returns, so it is examined as a head in turn.
        // For (adder 5) with `adder` as (fn [k] (fn [x] (+ x k))), `k` is bound to 5 and the inner
        // function is found with that scope.
        return written_at(body[0], own, calls);
    }

    // ((fn [x] ...) price), ((adder 5) price)
    ref call_of_value(tal_t* x, const scope& in) {
        tal_t** parts = tal_items(x);
        std::vector<ref> args;
        for (int64_t i = 1; i < x->len; ++i) {
            args.push_back(look(parts[i], in));
            if (!args.back() || args.back().failed()) return std::move(args.back());
        }
        const size_t level = running.size();
        opened_calls calls;
        const written_function f = written_at(parts[0], in, &calls);
        ref made;
        // A body that names `self` needs a real function to refer to, so it is not dissolved.
        if (f.form && f.takes(args.size()) && !uses(f.body(), tal_sym_intern("self"))) {
            scope own{f.in, nullptr, true};
            made = apply(f.params(), f.body(), args, own);
            // From the innermost scope to the outermost, so that lets of a maker surround those
            // that may use them. ((adder 5) price) needs none and comes out as (+ price 5).
            for (size_t i = calls.scopes.size(); i-- > 0 && made;) made = with_lets(std::move(made), calls.scopes[i]);
        }
        // Before anything else is tried: functions left open by written_at would look like
        // recursion to the call below.
        running.resize(level);
        if (made) return made;
        // The function stands right in the head but its body could not be written out, so it is
        // made as a value, with outer names put in, and called by its habits.
        if (f.form == parts[0]) {
            if (!f.takes(args.size())) return ref();
            made = inner(parts[0], in, {});
            if (!made || made.failed()) return made;
            function_habits habits;
            habits.look(f.params(), f.body());
            return call_by(habits, std::move(made), args);
        }
        made = look(parts[0], in);
        if (!made || made.failed()) return made;
        // Without columns the head has one value for the whole query, so it can be evaluated now.
        // A function that comes out gets another chance to be written out, with what it captured
        // as constants.
        if (is_settled(made) || is_call_of(made, word("fn"))) {
            const ref value = query.eval(made);
            if (value.failed()) return value.share();
            if (value->type == TAL_LAMBDA) return call(value, args);
        }
        return call_of(std::move(made), args);
    }
};

} // namespace

failure write_out_functions(talric_query& query, const tal_t* table) {
    // One writer for all parts of the query, so the limit on written calls and the numbering of
    // bound names are shared.
    writer out(query, table);
    const auto change = [&](tal_t*& form) -> failure {
        if (!form) return {};
        ref made;
        // Named phrases in a dictionary are rewritten one by one under their old keys. A new
        // dictionary is made when at least one of them changed.
        if (form->type == TAL_DICT && tal_dict_vals(form)->type == TAL_LIST) {
            bool changed = false;
            ref values = tal_list_new(tal_dict_len(form));
            for (tal_t* value : items<tal_t*>(tal_dict_vals(form))) {
                ref one = out.phrase(value);
                changed |= one.get() != value;
                values = tal_list_push(std::move(values), std::move(one));
            }
            made = changed ? tal_dict_new(share(tal_dict_keys(form)), std::move(values)) : share(form);
        } else {
            made = out.phrase(form);
        }
        if (made.failed()) return made;
        if (made.get() == form) return {};
        // The query's list owns the new form, while the field merely points to it, so the entry
        // has to stay as long as the field is used. The old form is noted beside it.
        query.written_out.emplace_back(std::move(made), form);
        form = query.written_out.back().first;
        return {};
    };
    // The first failure stops the work; parts changed before it keep their new forms.
    if (failure problem = change(query.where)) return problem;
    if (failure problem = change(query.by)) return problem;
    for (named_form& output : query.outputs) {
        if (failure problem = change(output.form)) return problem;
    }
    return {};
}
