// Outputs that are aggregates of the engine, or worked out from such alone, as (/ (sum (* price size)) (sum size)), are
// totals of a group step. Anything else is a phrase, which is called with the rows of each group.
#include "lang/query/groups.h"

#include <algorithm>

#include "lang/query/words.h"
#include "lang/values.h"
#include "ops/groups/totals_by_key.h"
#include "vec/sym.h"

namespace {

// Several words share one aggregate: dev, dev_pop and stddev_pop are all agg::dev. The words and
// the enum do not run in parallel either: `var` stands for agg::svar, while agg::var is reached by
// `var_pop`. A word that is not here is no total of the engine, and its call ends up as a phrase
// or as an expression over totals.
constexpr std::pair<std::string_view, agg> total_words[] = {
    {"sum", agg::sum},     {"prod", agg::prd}, {"min", agg::min},     {"max", agg::max},
    {"count", agg::count}, {"avg", agg::avg},  {"first", agg::first}, {"last", agg::last},
    {"med", agg::med},     {"dev", agg::dev},  {"dev_pop", agg::dev}, {"stddev_pop", agg::dev},
    {"stddev", agg::sdev}, {"var", agg::svar}, {"var_pop", agg::var}, {"pearson_corr", agg::cor},
    {"top", agg::top},     {"bot", agg::bot},
};

// The name of the word that a form calls, or an empty text. The result feeds the search in
// as_total and the checks in check_total, so both see a call under the same name. The fallback is
// for `prod`: it counts as a call only with at least one argument and only while no global of that
// name is set, since a user's own `prod` must win.
std::string_view called(const tal_t* form) {
    if (const tal_t* word = word_of_call(form)) return tal_fn_name(word);
    const tal_t* head = form->type == TAL_LIST && form->len > 1 ? tal_items(form)[0] : nullptr;
    const bool unbound = head && head->type == -TAL_SYM && !tal_env_get(head->i64);
    return unbound && tal_sym_text(head->i64) == "prod" ? "prod" : ""; // only queries know it
}

// For these the second argument is a number of values to keep and not a column, so as_total puts
// it into `k` instead of `arguments`.
bool takes_k(agg op) { return op == agg::top || op == agg::bot; }

// The word before "by", as messages have it.
std::string place_of(const talric_query& query) { return std::string(query.word) + (query.by ? " by" : ""); }

// Refuses malformed aggregates with a message of their own. describe_groups asks this before it
// adds the output, because as_total merely says false to a wrong number of arguments and the
// output would go on as a phrase. `len` counts the word too, so (pearson_corr a b) has a length of
// 3.
failure check_total(const talric_query& query, const tal_t* form) {
    const std::string word(called(form)), place = place_of(query);
    if (word == "pearson_corr" && form->len < 3)
        return tal_error("arity", "%s: cor aggregation requires two column arguments", place.c_str());
    if (!query.by || (word != "top" && word != "bot")) return {};
    if (form->len < 3) return tal_error("arity", "%s: top/bot aggregation requires a K argument", place.c_str());
    const tal_t* k = tal_items(form)[2];
    if (k->type != -TAL_I64 && k->type != -TAL_I32) return tal_error("type", "top/bot K must be integer literal");
    // Both widths are brought to 64 bits before the range is checked. The bounds are inclusive: 1
    // and 1024 pass, 0 and 1025 are refused.
    const int64_t n = k->type == -TAL_I64 ? k->i64 : k->i32;
    if (n < 1) return tal_error("range", "top/bot K must be >= 1");
    return n > 1024 ? failure(tal_error("range", "top/bot K capped at 1024")) : failure();
}

} // namespace

// Reads a form as one aggregate. `out` is written only when the answer is true, and its arguments
// point into `form`, which must outlive it. (top price 3) gives agg::top with `price` as the
// argument and a k of 3.
bool as_total(tal_t* form, engine_total* out) {
    if (talric_query_plain) return false;
    const std::string_view word = called(form);
    const auto* known = std::find_if(std::begin(total_words), std::end(total_words),
                                     [&](const auto& total) { return total.first == word; });
    if (known == std::end(total_words)) return false;
    tal_t** args = tal_items(form) + 1;
    // The number of arguments must match exactly. (sum a b) is no total even though `sum` is
    // known, and is left to the other ways of making an output.
    const int64_t wanted = known->second == agg::cor || takes_k(known->second) ? 2 : 1;
    if (form->len - 1 != wanted) return false;
    *out = {known->second, {args[0]}};
    if (known->second == agg::cor) out->arguments[1] = args[1];
    if (takes_k(known->second)) out->k = args[1]->type == -TAL_I64 ? args[1]->i64 : args[1]->i32;
    // (count (distinct sym)) is one aggregate over `sym`, not a count over the result of another
    // call. The whole struct is replaced, so the argument becomes the inner one. With any other
    // number of arguments to `distinct` the plain count stays.
    if (known->second == agg::count && called(args[0]) == "distinct" && args[0]->len == 2)
        *out = {agg::distinct, {tal_items(args[0])[1]}};
    return true;
}

// ---- keys --------------------------------------------------------------------------------------------------

namespace {

failure no_key_column(const talric_query& query) {
    return tal_error("domain", "%s: group key column not found", place_of(query).c_str());
}

// The name of an expression's column: the last name in it.
int64_t name_of(const tal_t* form) {
    // Looks from the last item down to index 1, leaving out the word at 0, and does not enter
    // nested lists. (f time 5) is named `time`; (+ (* a b) 1) has no symbol at its own level and
    // is named `key`.
    if (form->type == -TAL_SYM) return form->i64;
    for (int64_t i = form->type == TAL_LIST ? form->len : 0; i-- > 1;) {
        const tal_t* item = tal_items(form)[i];
        if (item->type == -TAL_SYM) return item->i64;
    }
    return tal_sym_intern("key");
}

// Adds a computed key. A value that does not work row by row is made again as a phrase, which
// carries `refusal` as its message. The key is pushed even when its step is negative, so callers
// must look at the returned failure before they use `keys`. The problem is moved out of `steps`,
// which hands it over to the caller.
failure add_expression(const talric_query& query, query_steps& steps, int64_t name, tal_t* form, const char* refusal,
                       plan_uses* keys) {
    int value = steps.value(form);
    if (value >= 0 && !steps.is_by_row(value))
        value = steps.phrase(form, refusal, stands_in_rows(query, steps.table, form));
    keys->push_back({.step = value, .name = name});
    return std::move(steps.problem);
}

// Keys with names of their own: each dict key is the name of an output column, each value the form
// that yields it.
failure keys_of_dict(const talric_query& query, query_steps& steps, plan_uses* keys) {
    const tal_t *names = tal_dict_keys(query.by), *forms = tal_dict_vals(query.by);
    if (names->len < 1 || names->len > query_columns_max) return tal_error("domain", "by-dict must have 1..16 keys");
    if (names->type != TAL_SYM) return tal_error("domain", "by-dict key must be a symbol name");
    for (int64_t i = 0; i < names->len; ++i) {
        const int64_t name = tal_sym_at(names, i);
        tal_t* form = tal_items(forms)[i];
        // Outputs later find their keys by name, so two keys of one name could not be told apart.
        // The search runs over the keys made so far, which the limit above keeps few.
        if (std::any_of(keys->begin(), keys->end(), [name](const plan_use& k) { return k.name == name; }))
            return tal_error("domain", "by-dict has duplicate key");
        const bool column = tal_table_find_col(steps.table, name) >= 0;
        // {sym: sym} is the one case in which a key may have the name of an input column, because
        // both mean the same values. {price: (* price 2)} is refused below, as `price` would then
        // stand for two different columns.
        if (column && form->type == -TAL_SYM && form->i64 == name) {
            keys->push_back({.step = steps.column(name), .name = name});
            continue;
        }
        if (column) return tal_error("domain", "by-dict alias shadows an existing input column");
        if (failure problem = add_expression(query, steps, name, form, "by-dict val must be a column vector", keys))
            return problem;
    }
    return {};
}

// The kinds of `by` are tried from the most specific on: a dict, one column, a vector of columns,
// and last an expression. Each key pairs a step over the rows with the name its column has after
// grouping.
failure keys_of(const talric_query& query, query_steps& steps, plan_uses* keys) {
    tal_t* by = query.by;
    if (by->type == TAL_DICT) return keys_of_dict(query, steps, keys);
    if (by->type == -TAL_SYM && names_column(steps.table, by)) {
        keys->push_back({.step = steps.column(by->i64), .name = by->i64});
        return {};
    }
    if (by->type == TAL_SYM) {
        if (by->len < 1 || by->len > query_columns_max)
            return tal_error("domain", "eval-level multi-key groupby requires 1..16 keys");
        for (int64_t i = 0; i < by->len; ++i) {
            const int64_t name = tal_sym_at(by, i);
            if (tal_table_find_col(steps.table, name) < 0) return no_key_column(query);
            keys->push_back({.step = steps.column(name), .name = name});
        }
        return {};
    }
    // A single symbol that names no column is a mistake, unless it is dotted: such a name may
    // still have a value and goes on as an expression.
    const bool dotted = by->type == -TAL_SYM && tal_sym_is_dotted(by->i64);
    if (by->type == -TAL_SYM && !dotted) return no_key_column(query);
    // The name comes from the phrase as it was written. Functions may have been written out in
    // `by`, and the last name in their text need not be one that the query mentions.
    return add_expression(query, steps, name_of(query.as_written(by)), by,
                          "select by: group key must be as long as the table", keys);
}

} // namespace

// ---- outputs -----------------------------------------------------------------------------------------------

namespace {

// A provisional name for a column of the group step, made from its position: the first is "total
// 0". describe_groups replaces these names when the outputs are nothing but such columns.
int64_t total_name(size_t i) { return tal_sym_intern("total " + std::to_string(i)); }

// Turns outputs, one after the other, into steps over the result of the group step, and gathers in
// `totals` what that step has to work out. It keeps references to the query and to the steps, so
// it must not outlive them.
class group_outputs {
public:
    group_outputs(const talric_query& query, query_steps& rows) : query(query), rows(rows) {}

    // An output over the columns of the group step; refused where it needs more than totals.
    int add(tal_t* form) {
        // An output can be refused halfway. In (/ (sum price) size) the sum is already in `totals`
        // when `size` turns out to be no total, so the old length is kept to go back to.
        const size_t before = totals.size();
        engine_total total;
        int made = form->type != TAL_LIST   ? plan::refused
                   : is_total(form, &total) ? add_total(total)
                                            : over_totals(form);
        // An expression of constants alone adds no total and is refused too, as nothing ties it to
        // the groups.
        if (totals.size() == before || count > aggregate_limit) made = plan::refused;
        if (made >= 0 || rows.problem) return made;
        // Each entry added since `before` came from add_total, which raises `count` by one, so
        // both shrink by the same number. Phrases never pass through here and do not count against
        // the limit.
        count -= int64_t(totals.size() - before);
        totals.resize(before);
        return made;
    }
    // The way out for outputs that are no totals: the phrase becomes a column of the group step
    // like a total, but without an aggregate.
    int add_phrase(tal_t* form) { return column_of({.step = rows.phrase(form)}); }

    // The order matters. An entry's position gives its name, and describe_groups pairs entry i
    // with output i when it renames them.
    plan_uses totals; // and phrases

private:
    const talric_query& query;
    query_steps& rows;
    int64_t count = 0;

    // The name must be made before the push, since it is the index the entry is about to get.
    // After a refused output has been taken back, its numbers are used again.
    int column_of(plan_use use) {
        use.name = total_name(totals.size());
        totals.push_back(use);
        return rows.steps.column(use.name);
    }

    // Groups may look at the values of all rows only when these are the same in each.
    bool is_total(tal_t* form, engine_total* out) const {
        // An argument that is absent passes. Without `by` the one group is the whole table, so a
        // value that looks at all rows is the same either way.
        const auto is_same = [](tal_t* x) { return !x || is_same_in_groups(x); };
        return as_total(form, out) && (!query.by || std::ranges::all_of(out->arguments, is_same));
    }

    int add_total(const engine_total& total) {
        plan_use use{.total = total.op, .k = total.k};
        for (tal_t* form : total.arguments) {
            if (!form) continue;
            const int value = rows.value(form);
            // A plain refusal sets no problem: the caller may still try the output as a phrase. A
            // refused input type below sets `rows.problem` instead, which ends the query.
            if (value < 0 || stands_alone(value)) return plan::refused;
            (form == total.arguments[0] ? use.step : use.other) = value;
        }
        // A type of zero is not judged here and passes.
        const int8_t type = rows.steps.type(rows.rows, use.step);
        if (type && is_refused(total.op, type)) {
            rows.problem =
                query.at(total.arguments[0], tal_error("type", "%s: aggregation does not admit input type %s",
                                                       place_of(query).c_str(), tal_type_name(type)));
            return plan::refused;
        }
        ++count;
        return column_of(use);
    }

    // A value that looks at no row may have any length.
    bool stands_alone(int value) const {
        // Looks through the inputs down to the phrases that use no column. One of them anywhere
        // below is enough, because its length need not be that of the table.
        const plan_step& s = rows.steps[value];
        return (s.op == plan_op::phrase && s.uses.empty()) ||
               std::ranges::any_of(s.uses, [&](const plan_use& use) { return stands_alone(use.step); });
    }

    // Builds an expression whose leaves are totals or constants. (/ (sum (* price size)) (sum
    // size)) adds "total 0" and "total 1" and returns a call of `/` on these two columns. A bare
    // column is refused, as it has no single value for a group, and so are top and bot inside an
    // expression.
    int over_totals(tal_t* form) {
        engine_total total;
        if (is_total(form, &total)) return takes_k(total.op) ? plan::refused : add_total(total);
        if (tal_is_atom(form)) return form->type != -TAL_SYM ? rows.steps.constant(form) : plan::refused;
        const tal_t* word = word_of_call(form);
        if (!works_by_row(word) || tal_stack_is_short()) return plan::refused;
        int inputs[2] = {plan::refused, plan::refused};
        // The number of arguments is checked before the loop, which keeps the index into `inputs`
        // below 2.
        if (form->len - 1 != (word->type == TAL_BINARY ? 2 : 1)) return plan::refused;
        for (int64_t i = 1; i < form->len; ++i) {
            inputs[i - 1] = over_totals(tal_items(form)[i]);
            if (inputs[i - 1] < 0) return plan::refused;
        }
        return word->type == TAL_BINARY ? rows.call(word, {inputs[0], inputs[1]}) : rows.call(word, {inputs[0]});
    }
};

// Without outputs: the first row of each group, behind its keys.
void take_first_rows(query_steps& rows, const plan_uses& keys, grouped_query* out) {
    plan_uses columns = keys;
    for (int64_t c = 0; c < tal_table_ncols(rows.table); ++c) {
        const int64_t name = tal_table_col_name(rows.table, c);
        // A key hides the table's column of the same name. With a key computed from `time` and
        // named after it, the result has the computed column and not the original one.
        if (std::ranges::count(keys, name, &plan_use::name)) continue;
        columns.push_back({.step = rows.column(name), .name = name});
        out->names.push_back(name);
    }
    // Keys that are columns of the table can pick the rows first, and the projection then handles
    // only those. A computed key has no column to be found by until the projection has made one,
    // so there the order is reversed.
    const auto lies_there = [&](const plan_use& key) { return rows.steps[key.step].op == plan_op::column; };
    if (std::ranges::all_of(keys, lies_there)) {
        out->step = rows.steps.project(rows.steps.first_rows(rows.rows, keys), std::move(columns));
        return;
    }
    plan_uses made;
    for (const plan_use& key : keys) made.push_back({.step = rows.steps.column(key.name)});
    out->step = rows.steps.first_rows(rows.steps.project(rows.rows, std::move(columns)), std::move(made));
}

} // namespace

// Keys are made first, then outputs, and `out->names` follows the same order. A key's own step
// works on the input rows; the step in `outputs` reads the finished key by name from the result of
// the group step.
failure describe_groups(const talric_query& query, query_steps& rows, grouped_query* out) {
    plan_uses keys;
    if (query.by) {
        if (failure problem = keys_of(query, rows, &keys)) return problem;
    }
    plan_uses outputs;
    for (const plan_use& key : keys) {
        out->names.push_back(key.name);
        outputs.push_back({.step = rows.steps.column(key.name), .name = key.name});
    }
    out->keys = keys.size();
    if (query.outputs.empty()) return take_first_rows(rows, keys, out), failure();
    group_outputs values(query, rows);
    for (const named_form& output : query.outputs) {
        if (failure problem = query.at(output.form, check_total(query, output.form))) return problem;
        int made = values.add(output.form);
        if (rows.problem) return std::move(rows.problem);
        // Without `by` this is no failure. The step in `out` stays refused, and the caller has to
        // answer the query in another way.
        if (made < 0 && !query.by) return {};
        if (made < 0) made = values.add_phrase(output.form);
        rows.steps.belongs_to(made, query.as_written(output.form));
        out->names.push_back(output.name);
        outputs.push_back({.step = made, .name = output.name});
    }
    // True when no output works on its totals any further. Then the group step can give its
    // columns their final names, and no projection is needed.
    const bool direct = std::all_of(outputs.begin() + int64_t(keys.size()), outputs.end(), [&](const plan_use& output) {
        return rows.steps[output.step].op == plan_op::column;
    });
    // Each such output added exactly one entry, so the positions agree: for {n: (count size) top:
    // (max price)} "total 0" becomes `n` and "total 1" becomes `top`.
    for (size_t i = 0; direct && i < values.totals.size(); ++i) values.totals[i].name = query.outputs[i].name;
    out->step = rows.steps.group(rows.rows, std::move(keys), std::move(values.totals));
    if (!direct) out->step = rows.steps.project(out->step, std::move(outputs));
    return {};
}
