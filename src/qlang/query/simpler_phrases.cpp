/*
 * Rewrites the parse trees of query phrases into equal ones that need fewer calls or less work for
 * each group. The rewriters build new trees and share the parts they keep; a null ref, or an empty
 * optional, tells the caller that the phrase doesn't fit and has to run another way.
 * One-expression lambdas are unfolded into the phrase, totals over `where` become totals over a
 * conditional or over the chosen rows alone, and parts that no row decides are replaced by their
 * values. That last step evaluates ahead of time, so it first asks the tests for quiet words
 * whether the phrase has effects.
 */
#include "qlang/query/simpler_phrases.h"

#include <algorithm>
#include <cstring>

#include "qlang/behaviour/dollar.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/ops/group_items.h"
#include "qlang/ops/meta.h"
#include "qlang/ops/plain_library.h"
#include "qlang/ops/sets.h"
#include "qlang/ops/take.h"
#include "qlang/ops/til_and_fills.h"
#include "qlang/query/engine_phrases.h"
#include "qlang/query/phrase_steps.h"
#include "qlang/query/select.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/value_of.h"
#include "qlang/run/views.h"
#include "qlang/show/value_text.h"
#include "qlang/text/parse.h"
#include "qlang/values/items.h"
#include "qlang/values/match.h"
#include "qlang/values/word_row.h"
#include "vec/sym.h"

namespace {

constexpr int most_levels = 8; // of functions that call others; one that calls itself has no end

// The size is len - 1 as an unsigned number, so the list mustn't be empty; callers test is_call
// first, which asks for two items at least.
std::span<tal_t* const> arguments(const tal_t* call) { return {tal_items(call) + 1, size_t(call->len) - 1}; }
// A list of one item is no call but a wrapped constant, which is how `settled` puts lists and
// symbols into a tree.
bool is_call(const tal_t* x) { return x && x->type == TAL_LIST && x->len >= 2 && tal_items(x)[0]; }
bool is_variable(const tal_t* x) { return x && x->type == -TAL_SYM; }

// ---- functions of one's own ----------------------------------------------------------------------

// Whether the engine may know what to do with it: then it has no effects.
bool is_engine_word(const tal_t* f, size_t arguments) {
    // Rows are looked up for one or two arguments only. A word with three, such as ?[c;x;y],
    // therefore ends the unfolding of the body in which it stands.
    const q_op_row* row = arguments <= 2 ? q_registry_row_of(f, int(arguments)) : nullptr;
    if (!row) return false;
    // The form belongs to this number of arguments, so a word may be known with one argument and
    // unknown with two.
    const q_op_spec& form = row->form(int64_t(arguments));
    return form.by_item == q_by_item::both || form.by_group.count || row->calls(q_distinct) ||
           form.sorts != q_sorts::no || row->calls(q_take) || row->calls(q_drop) || row->calls(q_where) ||
           row->calls(q_key) || row->calls(q_group) || form.plain1 == plain_rank || form.plain2 == plain_sublist;
}

// Null for whatever is not plain.
ref call_of(const ref& lambda, std::span<const ref> args, int level);

// A part of a lambda's body, with arguments in the place of parameters.
ref said_by(tal_t* part, tal_t* params, std::span<const ref> args, uint64_t* used, int level) {
    // Null is passed up through the whole recursion: one part that can't be said plainly refuses
    // the entire body. A hole does so because it would make the call a projection.
    if (!part || q_is_hole(part)) return ref();
    if (is_variable(part)) {
        if (part->attrs & Q_SYM_LITERAL) return ref();
        const int64_t at = tal_keys_find(params, part->i64);
        // Bit `at` notes that the parameter was read, which call_of needs later: a body that reads
        // x and z of [x;y;z] leaves 1 + 4 = 5. A parameter that is read twice stands in the tree
        // twice, as the same shared node.
        if (at >= 0) return *used |= uint64_t{1} << at, args[size_t(at)].share();
        const tal_t* value = q_env_peek(part->i64);
        // The value of a global goes in and not its name, for inside a query the same name could
        // mean a column. Only atoms other than symbols qualify, since a bare symbol in a tree
        // would be read as a variable again.
        const bool number = value && tal_is_atom(value) && value->type != -TAL_SYM && value->type > -TAL_ENUM;
        return number ? share(const_cast<tal_t*>(value)) : ref();
    }
    // What is left and isn't a call is a constant: an atom, a vector, or something wrapped in a
    // list of one. Other general lists, such as the empty one, are refused.
    if (!is_call(part)) return part->type == TAL_LIST && part->len != 1 ? ref() : share(part);
    // The call is built anew with the word from the registry, unless a parameter hides that name,
    // and kept only if q_is_count_each knows it. The third item may be null when the argument
    // couldn't be unfolded, so it is tested first. Every other call of this shape ends here with
    // null.
    if (tal_t* const each = tal_items(part)[0]; each->type == TAL_QFN && part->len == 3) { // `count each`
        tal_t* const word = tal_items(part)[1];
        const bool named = is_variable(word) && tal_keys_find(params, word->i64) < 0;
        ref counts = tal_list_of(share(each), share(named ? q_registry_lookup(word->i64, 1) : word),
                                 said_by(tal_items(part)[2], params, args, used, level));
        return !counts.failed() && tal_items(counts)[2] && q_is_count_each(counts) ? std::move(counts) : ref();
    }
    std::vector<ref> inner;
    for (tal_t* x : arguments(part)) {
        inner.push_back(said_by(x, params, args, used, level));
        if (!inner.back()) return ref();
    }
    const tal_t* head = tal_items(part)[0];
    // With one argument this is indexing into a list that a call makes, so the head is unfolded as
    // well and becomes the first item. More arguments are refused.
    if (is_call(head)) { // `(desc x)1`
        ref list = inner.size() == 1 ? said_by(const_cast<tal_t*>(head), params, args, used, level) : ref();
        return list ? tal_list_push(tal_list_push(tal_list_new(2), std::move(list)), std::move(inner[0])) : ref();
    }
    // A parameter hides a built-in word of the same name, so only other names are looked up in the
    // registry.
    ref word = is_variable(head) && tal_keys_find(params, head->i64) < 0
                   ? share(q_registry_lookup(head->i64, int(inner.size())))
                   : share(const_cast<tal_t*>(head));
    // `word` can be null only after a failed lookup of a name, because a call has a head; so
    // `head->i64` is a symbol here.
    if (tal_t* const own = word ? nullptr : q_env_dotq(head->i64); q_registry_row_of(own, int(inner.size())))
        word = share(own); // written in q, and the engine knows it
    if (!word && q_env_peek(head->i64)) {
        // The arguments are unfolded already, so the callee's body takes them as they are. After
        // g:{2*x} and f:{g[x+1]}, `f p` comes to (*;2;(+;p;1)). The level rises with each such
        // step, and call_of refuses the ninth.
        const ref lambda = q_plain_lambda(q_env_peek(head->i64), inner.size());
        return lambda ? call_of(lambda, inner, level + 1) : ref();
    }
    if (!word || !is_engine_word(word, inner.size())) return ref();
    ref out = tal_list_push(tal_list_new(part->len), std::move(word));
    for (ref& x : inner) out = tal_list_push(std::move(out), std::move(x));
    return out;
}

// The lambda must have passed q_plain_lambda with this number of arguments: then its body has
// exactly one item, and each parameter's place is a valid index into `args`.
ref call_of(const ref& lambda, std::span<const ref> args, int level) {
    if (level > most_levels) return ref();
    uint64_t used = 0;
    ref said = said_by(tal_items(q_slot(lambda, Q_LAM_BODY))[0], q_slot(lambda, Q_LAM_PARAMS), args, &used, level);
    for (size_t i = 0; i < args.size(); ++i) { // what nobody asks for may yet fail
        if (!(used >> i & 1) && is_call(args[i])) return ref();
    }
    return said;
}

// Works from the inside out: the arguments are unfolded before the call that takes them. `any` is
// set as soon as a function of one's own is met, even if its body is then refused, in which case
// null goes up and the phrase stays as it was written.
ref unfolded(tal_t* part, const q_source& source, bool* any) {
    if (!is_call(part)) return part ? share(part) : ref();
    std::vector<ref> inner;
    for (tal_t* x : arguments(part)) {
        inner.push_back(unfolded(x, source, any));
        if (!inner.back() || q_is_hole(inner.back())) return ref();
    }
    tal_t* head = tal_items(part)[0];
    // A column or a built-in word of the same name comes before a global function. A global that
    // isn't a plain lambda, such as a dictionary that is indexed, also counts as own and so
    // refuses the phrase.
    const bool own =
        head->type == TAL_QFN || (is_variable(head) && !source.has(head->i64) && !q_registry_row(head->i64));
    if (own) {
        *any = true;
        const ref lambda = q_plain_lambda(head, inner.size());
        return lambda ? call_of(lambda, inner, 1) : ref();
    }
    // `any` belongs to the whole walk: parts before the first unfolded call are shared, while
    // later ones are built anew even where nothing in them changes.
    if (!*any) return share(part);
    ref out = tal_list_append(tal_list_new(part->len), head);
    for (ref& x : inner) out = tal_list_push(std::move(out), std::move(x));
    return out;
}

// A cheap look that spares most phrases the rebuilding. It says yes to any name at the head, even
// a column, and leaves the exact answer to `unfolded`.
bool calls_own(const tal_t* part) {
    if (!is_call(part)) return false;
    const tal_t* head = tal_items(part)[0];
    return head->type == TAL_QFN || head->type == -TAL_SYM || std::ranges::any_of(arguments(part), calls_own);
}

// ---- rows that `where` chooses -------------------------------------------------------------------

// Totals that pass over nulls, say of nothing else what they say of nothing, and don't mind where an item stands: a product
// or a deviation of floats may end on another digit.
bool passes_over_nulls(agg op) { return op == agg::sum || op == agg::avg || op == agg::min || op == agg::max; }

tal_t* flags_of_where(const tal_t* rows, const q_source& source) { // of `where c`; null for other phrases
    const q_op_row* const word = q_word_of(rows, source);
    return word && rows->len == 2 && word->calls(q_where) ? tal_items(rows)[1] : nullptr;
}

// `v where c`, and what works item by item on such lists of one condition: `2*v where c` is `(2*v)where c`.
struct chosen_items {
    ref items; // null where there are none
    tal_t* flags = nullptr;
};
chosen_items chosen_in(tal_t* x, const q_source& source) {
    if (!is_call(x)) return {};
    // The phrase comes as (v;(where;c)) or as (@;v;(where;c)); `applied` moves both places by one.
    const bool applied = x->len == 3 && tal_items(x)[0] == q_registry_lookup_name("@", 2);
    tal_t* const flags = applied || x->len == 2 ? flags_of_where(tal_items(x)[applied + 1], source) : nullptr;
    if (flags) return {share(tal_items(x)[applied]), flags};
    if (!q_is_itemwise_call(x)) return {};
    chosen_items all{tal_list_append(tal_list_new(x->len), tal_items(x)[0])};
    for (tal_t* part : arguments(x)) {
        bool reads = false;
        // Parts that read no column, such as the 2 in `2*v where c`, stay as they are. The other
        // part gives v with the flags c, so the whole becomes 2*v with c.
        if (q_is_itemwise(part, source, &reads) && !reads) {
            all.items = tal_list_append(std::move(all.items), part);
            continue;
        }
        chosen_items some = chosen_in(part, source);
        // Lists chosen by different conditions don't line up item by item, so every part that
        // reads rows must have the same condition.
        if (!some.items || (all.flags && !q_matches(all.flags, some.flags))) return {};
        all.items = tal_list_push(std::move(all.items), std::move(some.items));
        all.flags = some.flags;
    }
    return all.flags ? std::move(all) : chosen_items();
}

// `sum v where c` as `sum ?[c;v;0N]`, `count v where c` and `count where c` as `sum ?[c;1;0]`; null for other phrases.
// Of all rows, words for whole vectors are quick with the items that `where` finds.
ref total_by_choice(const tal_t* phrase, q_scope& scope, bool of_all_rows) {
    const q_known_total total = q_total_of(phrase, scope.source);
    if (!total || total.args.size() != 1 || total.rule->columns) return ref();
    const bool counts = total.rule->ops[0] == agg::count;
    chosen_items some;
    if (counts) some.flags = flags_of_where(total.args[0], scope.source);
    if (some.flags) some.items = share(some.flags);
    else if (!of_all_rows) some = chosen_in(total.args[0], scope.source);
    const auto& [items, flags] = some;
    if (!items) return ref();

    // This expression is never run. The steps are added only to learn whether the engine takes
    // both trees and which types they have.
    expression e;
    // If the condition is refused, its negative number is passed on to `item`, so the one test
    // below covers both.
    const int chosen = q_add_step(e, flags, scope), item = chosen < 0 ? chosen : q_add_step(e, items, scope);
    if (item < 0 || e.is_constant(chosen) || e.is_constant(item) || e.type(chosen) != TAL_B8) return ref();
    const int8_t type = e.type(item);
    const bool number = type == TAL_I64 || type == TAL_I32 || type == TAL_I16 || type == TAL_F64 || type == TAL_F32;
    if (!counts && (!number || !passes_over_nulls(total.rule->ops[0]))) return ref();
    // For v of 10 20 30 and c of 101b, `sum v where c` sums 10 0N 30, which is 40 as before, and
    // `count v where c` sums 1 0 1, which is 2. The null must have the type of the items, or the
    // two branches would differ in type.
    const ref choice = tal_list_of(share(q_registry_lookup_name("?", 2)), share(flags),
                                   counts ? tal_i64(1) : items.share(), counts ? tal_i64(0) : tal_typed_null(-type));
    return tal_list_of(share(counts ? q_registry_lookup_name("sum", 1) : tal_items(phrase)[0]), choice.share());
}

// Looks from the outside in: where a total fits, it is replaced as a whole and its arguments
// aren't searched further. Holes are pushed as nulls, so every item keeps its place.
ref chosen_by_row(tal_t* phrase, q_scope& scope, bool of_all_rows, bool* any) {
    if (!is_call(phrase)) return phrase ? share(phrase) : ref();
    if (ref total = total_by_choice(phrase, scope, of_all_rows)) return *any = true, std::move(total);
    ref out = tal_list_append(tal_list_new(phrase->len), tal_items(phrase)[0]);
    for (tal_t* x : arguments(phrase)) out = tal_list_push(std::move(out), chosen_by_row(x, scope, of_all_rows, any));
    return out;
}

// ---- what no row decides -------------------------------------------------------------------------

// Columns, their fields, the row number, and what the time or the process says.
bool depends_on_rows(const tal_t* part, const q_source& source) {
    if (is_variable(part)) {
        const std::string_view name = tal_sym_text(part->i64);
        return source.has(part->i64) || name == "i" || name.find('.') != name.npos;
    }
    if (!is_call(part)) return false;
    // A column can also stand at the head, as in `v 0`; such a call depends on the rows though its
    // argument doesn't.
    return depends_on_rows(tal_items(part)[0], source) ||
           std::ranges::any_of(arguments(part), [&](const tal_t* x) { return depends_on_rows(x, source); });
}

ref settled(tal_t* part, q_scope& scope) {
    if (!is_call(part)) return part ? share(part) : ref();
    if (!depends_on_rows(part, scope.source)) {
        ref value = q_phrase(part).eval(scope);
        // A part that fails is left in the tree, so that the failure comes up where the phrase is
        // really evaluated, if it ever is.
        if (!value || value.failed()) return share(part);
        // Plain atoms can stand bare, but a symbol is enlisted, as it would otherwise be read as a
        // variable. Lists are wrapped below in a list of one, without which a general list would
        // be taken for a call.
        if (tal_is_atom(value) && value->type > -TAL_ENUM)
            return value->type == -TAL_SYM ? q_enlist(value) : std::move(value);
        return tal_list_push(tal_list_new(1), std::move(value));
    }
    ref out = tal_list_append(tal_list_new(part->len), tal_items(part)[0]);
    for (tal_t* x : arguments(part)) out = tal_list_push(std::move(out), settled(x, scope));
    return out;
}

} // namespace

bool q_is_quiet_word(const tal_t* f, std::span<tal_t* const> args, const q_source& source) {
    if (const q_op_row* list = q_registry_row_of(f, 1); list && list->monadic.fv == q_enlist_all) return true; // (x;y)
    const q_op_row* row = q_registry_row_of(f, int(args.size()));
    if (!row || row->side_effect || !row->deterministic || row->iterator != Q_NO_ITER) return false;
    const q_op_spec& form = row->form(int64_t(args.size()));
    if (row->calls(q_bang_or_update)) { // a number names a deed, symbols are those of ([]a;b)
        const tal_t* const x = args[0];
        // Symbols that are data come wrapped in a list of one, so the keys `a`b are found as the
        // only item of `x`.
        const bool names =
            x && x->type == TAL_LIST && x->len == 1 && tal_items(x)[0] && tal_items(x)[0]->type == TAL_SYM;
        return names || is_call(x) || q_is_column(x, source);
    }
    if (form.plain1 || (form.plain2 && !form.of_table)) return true; // written in q, and the engine knows what it does
    // Being native isn't enough: a word that evaluates its argument would run whatever the data
    // says, so its function is ruled out by address.
    return form.kind == Q_FORM_NATIVE && form.f1 != q_eval_value && form.f1 != q_view;
}

namespace {

// Whether a lambda's one expression reads its parameters and data, and gives them to quiet words. `given` are the trees of its
// arguments.
bool is_quiet_body(const tal_t* part, tal_t* params, std::span<tal_t* const> given, const q_source& source) {
    if (!part || q_is_hole(part)) return false;
    if (is_variable(part)) {
        // For a parameter, `value` is `params` itself, a symbol vector that merely passes the type
        // test. A global must exist and hold data, not a function.
        const tal_t* value = tal_keys_find(params, part->i64) < 0 ? q_env_peek(part->i64) : params;
        return value && value->type < TAL_LAMBDA;
    }
    if (!is_call(part)) return part->type < TAL_LAMBDA;
    const std::span<tal_t* const> args = arguments(part);
    if (!std::ranges::all_of(args, [&](const tal_t* x) { return is_quiet_body(x, params, given, source); }))
        return false;
    const tal_t* head = tal_items(part)[0];
    if (const int64_t at = is_variable(head) ? tal_keys_find(params, head->i64) : -1; at >= 0) {
        // A text is looked into. A symbol would call the function that it names, and a number is a connection.
        const q_op_row* word = size_t(at) < given.size() ? q_word_of(given[size_t(at)], source) : nullptr;
        // So {x 0} is quiet when its argument is the phrase `string s`, and isn't when that is s
        // itself.
        return word && word->calls(q_string_fn);
    }
    if (is_variable(head)) head = q_registry_lookup(head->i64, int(args.size()));
    const q_op_row* row = q_registry_row_of(head, 2);
    // `$` with more than two arguments is a conditional. It runs nothing but its own parts, and
    // those were tested above.
    return (args.size() > 2 && row && row->calls(q_dollar)) || q_is_quiet_word(head, args, source);
}

} // namespace

bool q_is_quiet_function(const tal_t* f, std::span<tal_t* const> args, const q_source& source) {
    if (q_is_builtin(f)) return q_is_quiet_word(f, args, source);
    if (is_call(f)) { // a projection such as ssr[;"a";"b"]
        const q_op_row* word = q_registry_operand_row(tal_items(f)[0]);
        // The fixed arguments of a projection may be holes, names or constants. A call among them
        // would need a test of its own, so it is refused.
        return word && !word->side_effect && word->deterministic && word->iterator == Q_NO_ITER &&
               word->monadic.f1 != q_eval_value &&
               std::ranges::all_of(arguments(f), [&](const tal_t* x) { return q_is_hole(x) || !is_call(x); });
    }
    const ref lambda = f ? q_plain_lambda(f, args.size()) : ref();
    return lambda &&
           is_quiet_body(tal_items(q_slot(lambda, Q_LAM_BODY))[0], q_slot(lambda, Q_LAM_PARAMS), args, source);
}

bool q_is_quiet(const tal_t* part, const q_source& source) {
    if (!part || q_is_hole(part)) return false;
    if (!is_call(part)) return true;
    const tal_t* head = tal_items(part)[0];
    const std::span<tal_t* const> args = arguments(part);
    if (const q_op_row* word = is_variable(head) ? q_word_of(part, source) : nullptr) {
        if (word->cls != Q_OP_LIBRARY) return false; // `asc` and its like have no effects
    } else if (is_variable(head)) {
        const std::optional<ref> value = source.has(head->i64) ? source.column(head->i64) : q_env_resolve(head->i64);
        // Indexing a list, a dictionary or a table is quiet. Atoms have negative types and are
        // kept out, because applying one can call a function by its name or use a connection.
        const bool data = value && !value->failed() && (*value)->type >= 0 && (*value)->type < TAL_LAMBDA;
        if (!data) return false;
    } else if (args.size() > 2 || !q_is_quiet_word(head, args, source)) {
        return false;
    }
    return std::ranges::all_of(args, [&](const tal_t* x) { return q_is_quiet(x, source); });
}

ref q_plain_lambda(const tal_t* head, size_t arguments) {
    ref f = is_variable(head) ? ref() : share(const_cast<tal_t*>(head));
    if (!f) {
        if (std::optional<ref> value = q_env_resolve(head->i64)) f = std::move(*value);
    }
    if (!f || f.failed() || q_carrier(f) != Q_LAMBDA || q_fn_is_restricted(f)) return ref();
    const tal_t *params = q_slot(f, Q_LAM_PARAMS), *locals = q_slot(f, Q_LAM_LOCALS);
    // Each condition keeps the body's meaning the same outside the function: another number of
    // arguments would make a projection or an error, and a namespace would change what names refer
    // to. `locals` counts the parameters too, so equal lengths mean that there are no others.
    const bool plain = !q_slot(f, Q_LAM_PTYPES) && !q_slot(f, Q_LAM_NS) && params &&
                       params->len == int64_t(arguments) && q_slot(f, Q_LAM_BODY)->len == 1 &&
                       (!locals || locals->len == params->len);
    return plain ? std::move(f) : ref();
}

ref q_unfolded(tal_t* phrase, const q_source& source) {
    if (!calls_own(phrase)) return ref();
    bool any = false;
    ref made = unfolded(phrase, source, &any);
    return any ? std::move(made) : ref();
}

ref q_chosen_by_row(tal_t* phrase, q_scope& scope, bool of_all_rows) {
    if (scope.source.rows < q_few_rows) return ref();
    bool any = false;
    ref made = chosen_by_row(phrase, scope, of_all_rows, &any);
    // Pushing to a list can fail midway; the caller then gets null and keeps the phrase it had.
    return any && !made.failed() ? std::move(made) : ref();
}

// Compares the bytes of two rows of keys. Both sides need the same columns in the same order,
// since the width is taken from `keys` alone.
static bool are_same_keys(std::span<const ref> keys, int64_t i, std::span<const ref> others, int64_t j) {
    for (size_t k = 0; k < keys.size(); ++k) {
        const uint32_t width = tal_width(keys[k]);
        if (memcmp(tal_data<char>(keys[k]) + i * width, tal_data<char>(others[k]) + j * width, width)) return false;
    }
    return true;
}

std::optional<ref> q_by_choice(const tal_t* phrase, q_scope& scope, const q_groups& groups) {
    const q_known_total total = q_total_of(phrase, scope.source);
    if (!total || total.args.size() != 1 || scope.count() < q_few_rows || !scope.rows().ascending() ||
        total.rule->ops[0] == agg::med) // which takes as long for each group, and may find -0 in the place of 0
        return std::nullopt;
    const auto [items, condition] = chosen_in(total.args[0], scope.source);
    bool reads = false;
    if (!items) return std::nullopt;
    const bool by_item = q_is_itemwise(condition, scope.source, &reads) && reads;
    // Many are read where they lie, few are sooner copied.
    const bool in_place = scope.rows().is_all() && scope.count() >= computed_column::many_rows;
    // `among` counts places within the scope and `rows` names rows of the table. Both must be
    // narrowed by the same flags.
    row_set among = row_set::all(scope.count()), rows = scope.rows().share();
    computed_column later;
    expression tests;
    const int flag = by_item && in_place ? q_add_step(tests, condition, scope) : expression::refused;
    if (flag >= 0) {
        if (tests.type(flag) != TAL_B8 || filter(tests, &flag, 1, &rows)) return std::nullopt;
    } else {
        // A condition that isn't itemwise, such as v>avg v, has to be worked out within each
        // group, so it goes through q_by_aggregate.
        const std::optional<ref> flags =
            by_item ? scope.eval(condition) : q_by_aggregate(condition, scope, groups, in_place ? &later : nullptr);
        if (!flags || flags->failed() || (*flags)->type != TAL_B8 || (*flags)->len != scope.count())
            return std::nullopt;
        if (in_place) {
            const int known = tests.column(*flags);
            if (filter(tests, &known, 1, &rows) || later.failed()) return std::nullopt;
        } else {
            // With rows 3 5 8 in the scope and flags 101b, `among` keeps 0 2 and `rows` keeps 3 8.
            among = among.keep(tal_data<uint8_t>(*flags));
            rows = rows.keep(tal_data<uint8_t>(*flags));
        }
    }
    // In place the scope holds all rows, so a place and a row number are the same.
    if (in_place) among = rows.share();
    q_scope chosen(scope.source, std::move(rows));
    // For (count;(distinct;(v;(where;c)))) the argument of the total lies one level deeper than
    // `within`, so `distinct` is put around v again and the whole becomes (count;(distinct;v)).
    tal_t* const within = tal_items(phrase)[1]; // `count distinct v where c` has a word more
    const ref argument =
                  total.args[0] == within ? items.share() : tal_list_of(share(tal_items(within)[0]), items.share()),
              of_all = tal_list_of(share(tal_items(phrase)[0]), argument.share());
    if (!chosen.count() || of_all.failed()) return std::nullopt;

    engine_phrases known;
    // `by` holds bare pointers; `packed` owns the shortened key columns and has to outlive the
    // run.
    std::vector<tal_t*> by = groups.by();
    std::vector<ref> packed, met, found(1);
    const row_set everything = row_set::all(chosen.count());
    for (tal_t*& column : by) {
        if (in_place) continue;
        packed.push_back(among.column(column));
        if (packed.back().failed()) return std::nullopt;
        column = packed.back();
    }
    if (known.open(q_phrase_alone(of_all), chosen, in_place ? reading::table : reading::packed) || !known.has_all() ||
        known.run(by.data(), int(by.size()), in_place ? among : everything, &met, &found) || !found[0])
        return std::nullopt;
    // Each group had a chosen row, so the totals are already one for each group, in order.
    if (met[0]->len == groups.count()) return std::move(found[0]);
    // The others have the total of nothing, behind those that were found.
    q_scope none(scope.source, row_set::list(tal_vec_new(TAL_I64, 0), scope.source.rows));
    const ref of_none = q_phrase(of_all).eval(none);
    buffer<int64_t> from(groups.count());
    if (of_none.failed() || of_none->type != -found[0]->type || !from) return std::nullopt;
    // Groups without a chosen row point just behind the found totals, where q_join puts the total
    // of nothing. With four groups and totals 10 20 for groups 1 and 3, `from` is 2 0 2 1.
    std::fill_n(from.get(), groups.count(), met[0]->len);
    const bool by_number = groups.by()[0] == groups.numbers.group;
    for (int64_t i = 0, g = 0; i < met[0]->len; ++i) { // keys ascend, here and there
        // When the rows were grouped by group number, the key is the place itself. Otherwise `g`
        // only moves forward, so all the groups are matched in one pass.
        if (by_number) g = tal_data<int32_t>(met[0])[i];
        while (!by_number && g < groups.count() && !are_same_keys(groups.keys, g, met, i)) ++g;
        if (g == groups.count()) return std::nullopt;
        from[g] = i;
    }
    const ref all = q_join(found[0], of_none);
    return all.failed() ? std::nullopt : std::optional(gather(all, from.get(), groups.count()));
}

ref q_settled(tal_t* phrase, q_scope& scope) {
    // Only quiet phrases are settled, because their parts run here once, ahead of time, and not
    // once for each group.
    return is_call(phrase) && q_is_quiet(phrase, scope.source) ? settled(phrase, scope) : share(phrase);
}
