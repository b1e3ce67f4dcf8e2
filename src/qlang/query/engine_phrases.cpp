// `engine_phrases` finds the aggregates in a query's phrases and gives them to `aggregate_by`, which works them out in one
// pass over the rows; then it puts the phrases together again. Whatever the engine does not know is left to the
// evaluator.
#include "qlang/query/engine_phrases.h"

#include <algorithm>

#include "ops/expression/computed_column.h"
#include "ops/keys/short_texts.h"
#include "ops/totals/totals.h"
#include "qlang/behaviour/dollar.h"
#include "qlang/ops/meta.h"
#include "qlang/ops/sets.h"
#include "qlang/ops/til_and_fills.h"
#include "qlang/query/phrase_steps.h"
#include "qlang/query/select.h"
#include "qlang/query/simpler_phrases.h"
#include "qlang/run/evaluation.h"
#include "qlang/text/parse.h"
#include "qlang/values/items.h"
#include "qlang/values/match.h"
#include "qlang/values/tables.h"
#include "qlang/values/word_row.h"
#include "vec/sym.h"

// Null and non-symbol phrases give false, so callers may pass a part of a tree without a test of
// their own.
bool q_is_column(const tal_t* phrase, const q_source& source) {
    return phrase && phrase->type == -TAL_SYM && source.has(phrase->i64);
}

// What stands before `$` and makes numbers of numbers: "j" or `long.
static bool names_number(const tal_t* x) {
    if (!x) return false;
    if (x->type == -TAL_CHARV) return std::string_view("hijef").find(char(x->u8)) != std::string_view::npos;
    // A symbol vector of one item without `Q_SYM_LIST` is a quoted symbol, as `long` is in the
    // tree; a real list of symbols is turned away here.
    if (x->type != TAL_SYM || x->len != 1 || (x->attrs & Q_SYM_LIST)) return false;
    constexpr std::string_view names[] = {"short", "int", "long", "real", "float"};
    return std::ranges::find(names, tal_sym_text(tal_sym_at(x, 0))) != std::end(names);
}

// Looks at the head and the number of arguments only: a list of 2 is a call with one argument, a
// list of 3 a call with two. Whether the arguments themselves work item by item is for
// `q_is_itemwise` to tell, which calls this for each level of the tree.
bool q_is_itemwise_call(const tal_t* x) {
    if (x->type != TAL_LIST || x->len < 2 || x->len > 3 || !tal_items(x)[0]) return false;
    tal_t* f = tal_items(x)[0];
    const q_op_row* row =
        f->type == TAL_UNARY || f->type == TAL_BINARY ? q_registry_row_of(f, int(x->len) - 1) : nullptr;
    if (!row) return false;
    // `$` is let in by its left argument alone, since the word does other things besides making
    // numbers.
    return row->form(x->len - 1).by_item == q_by_item::both || (row->calls(q_dollar) && names_number(tal_items(x)[1]));
}

// The tree has three items: the function made by `each`, then `count`, then what is counted. The
// head is asked for its row with two arguments, `count` for its row with one.
bool q_is_count_each(const tal_t* x) {
    if (x->type != TAL_LIST || x->len != 3 || !tal_items(x)[0] || tal_items(x)[0]->type != TAL_QFN) return false;
    const q_op_row *word = q_registry_row_of(tal_items(x)[0], 2), *f = q_registry_row_of(tal_items(x)[1], 1);
    return word && word->iterator == Q_EACH && f && f->calls(q_count_fn);
}

// Walks the tree down to names and constants. `reads` is only set to true, never back to false, so
// the caller has to start it as false; and it may be true after a false result, as one argument
// can read a column before the next one is refused.
bool q_is_itemwise(const tal_t* x, const q_source& source, bool* reads) {
    if (!x) return false;
    if (x->type == -TAL_SYM) {
        if (source.has(x->i64) || tal_sym_text(x->i64) == "i") return *reads = true;
        // A name that is no column counts as a constant, provided that it resolves to a plain
        // atom. A vector would have a length of its own, which need not be that of the rows.
        const std::optional<ref> value = q_env_resolve(x->i64);
        return value && !value->failed() && tal_is_atom(*value) && (*value)->type > -TAL_ENUM;
    }
    if (x->type == TAL_SYM) return x->len == 1 && !(x->attrs & Q_SYM_LIST); // a quoted symbol
    if (x->type != TAL_LIST) return tal_is_atom(x) && x->type > -TAL_ENUM;
    if (q_is_count_each(x)) return q_is_itemwise(tal_items(x)[2], source, reads);
    if (!q_is_itemwise_call(x) && !q_is_choice(x)) return false;
    // Starts at 1, as the head was judged above. For `a+2*b` it goes into `a`, then into `2*b`,
    // and `reads` ends up true; for `1+2` the answer is true as well, but `reads` stays as it was.
    for (int64_t i = 1; i < x->len; ++i) {
        if (!q_is_itemwise(tal_items(x)[i], source, reads)) return false;
    }
    return true;
}

// Takes `flip` of a list made in place, with or without names before it through `!`, and gives the
// parts of that list. The span points into `tree`, which has to outlive it. It is empty for any
// other tree.
std::span<tal_t* const> q_columns_side_by_side(const tal_t* tree, const q_source& source) {
    const auto row_of = [](const tal_t* x, int n) {
        return x && x->type == TAL_LIST && x->len > 1 ? q_registry_row_of(tal_items(x)[0], n) : nullptr;
    };
    const q_op_row* const flip = row_of(tree, 1);
    if (!flip || tree->len != 2 || !flip->calls(q_flip)) return {};
    const tal_t* list = tal_items(tree)[1];
    // With names, the columns are the right argument of `!`, so the search goes on there.
    if (const q_op_row* named = row_of(list, 2); named && list->len == 3 && named->calls(q_bang_or_update))
        list = tal_items(list)[2];
    const q_op_row* const enlist = row_of(list, 1);
    if (!enlist || enlist->monadic.fv != q_enlist_all || list->len - 1 > key_limit) return {};
    const std::span<tal_t* const> parts(tal_items(list) + 1, size_t(list->len) - 1);
    // Each part has to read a column: an item-by-item phrase of constants alone would not give an
    // item for each row.
    const bool known = std::ranges::all_of(parts, [&](const tal_t* part) {
        bool reads = false;
        return q_is_itemwise(part, source, &reads) && reads;
    });
    return known ? parts : std::span<tal_t* const>();
}

namespace {

// Stands in for the rule of `count` when the argument is a `distinct`. `q_known_total` holds a
// pointer to its rule, so this one has to live as long as the program.
constexpr q_group_rule distinct_count{1, {agg::distinct}};

// The rows of such columns, numbered: equal ones have one number. Null for other phrases.
ref numbers_of_rows(const tal_t* tree, q_scope& scope, narrow_numbers* narrow) {
    const std::span<tal_t* const> parts = q_columns_side_by_side(tree, scope.source);
    // `keys` has bare pointers, and `columns` keeps what they point to alive until the rows are
    // numbered.
    std::vector<ref> columns;
    std::vector<tal_t*> keys;
    for (tal_t* part : parts) {
        columns.push_back(scope.eval(part));
        const ref& column = columns.back();
        const bool exact = !column.failed() && tal_is_vector(column) && column->len == scope.count() &&
                           column->type <= TAL_TIME && type_infos[column->type].cls != type_class::real &&
                           column->type != TAL_DATETIME;
        if (!exact) return ref(); // floats are equal when they nearly are
        keys.push_back(column);
    }
    row_groups rows;
    // A failure to number them is not reported: null sends the caller to its other ways of getting
    // the items.
    if (keys.empty() || number_groups(keys.data(), int(keys.size()), scope.count(), nullptr, &rows, narrow))
        return ref();
    return std::move(rows.group);
}

} // namespace

// The head may be a function or still a name. The result is the row of the word for the number of
// arguments given, or null.
const q_op_row* q_word_of(const tal_t* phrase, const q_source& source) {
    if (!phrase || phrase->type != TAL_LIST || phrase->len < 2 || phrase->len > 3) return nullptr;
    const tal_t* f = tal_items(phrase)[0];
    const int n = int(phrase->len) - 1;
    if (!f || f->type != -TAL_SYM) return q_registry_row_of(f, n);
    // A column with the name of a word hides the word, so the phrase is then no call of it.
    if (!q_registry_row(f->i64) || source.has(f->i64)) return nullptr;
    const ref value = q_name_value(f->i64);
    return q_registry_row_of(value, n);
}

// The one place that decides what is an aggregate. `open`, `put` and the walks over a phrase all
// ask it, so that they agree on which parts are replaced by totals. The arguments it gives point
// into `phrase`.
q_known_total q_total_of(const tal_t* phrase, const q_source& source) {
    const q_op_row* word = q_word_of(phrase, source);
    const q_group_rule* rule = word ? &word->form(phrase->len - 1).by_group : nullptr;
    if (!rule || !rule->count) return {};
    const std::span<tal_t* const> args(tal_items(phrase) + 1, size_t(phrase->len) - 1);
    if (rule->ops[0] == agg::count) {
        const q_op_row* inner = q_word_of(args[0], source);
        // `count distinct v` becomes one aggregate over `v`: the arguments are those of the inner
        // call, so the items of `distinct v` are never made.
        if (inner && args[0]->len == 2 && inner->calls(q_distinct))
            return {&distinct_count, {tal_items(args[0]) + 1, 1}};
    }
    return {rule, args};
}

namespace {

// Calls f for each aggregate of a phrase that consists of them, of constants, and of words that work item by
// item, such as `(max x)-min x`. With `rows` the phrase may look at columns as well. False for other phrases.
template <class F>
bool each_aggregate(tal_t* phrase, const q_source& source, bool rows, F&& f) {
    // The order matters: an aggregate is handed over whole before its inside is looked at. In
    // `(max x)-min x` the call of `-` is no total, so `f` gets `max x`, then `min x`.
    if (!phrase) return false;
    if (q_total_of(phrase, source)) return f(phrase);
    if (!q_is_itemwise_call(phrase)) return false;
    bool any = false;
    for (tal_t* item : std::span(tal_items(phrase) + 1, size_t(phrase->len) - 1)) {
        bool reads = false;
        if (q_is_itemwise(item, source, &reads) && (rows || !reads)) continue;
        // `f` may have been called for earlier parts by now. The caller has to take back what
        // those calls added, as `open` does.
        if (!each_aggregate(item, source, rows, f)) return false;
        any = true;
    }
    // A phrase of constants alone, such as `1+2`, has nothing for the engine and gives false.
    return any;
}

// The phrase with a value in the place of each aggregate, in the same order.
template <class F>
ref with_values(tal_t* phrase, const q_source& source, F&& next) {
    // Goes through the phrase from left to right as `each_aggregate` does, so the n-th call of
    // `next` belongs to the n-th aggregate that was handed over there.
    if (const q_known_total known = q_total_of(phrase, source)) return next(*known.rule);
    if (!q_is_itemwise_call(phrase)) return share(phrase);
    ref out = tal_list_append(tal_list_new(phrase->len), tal_items(phrase)[0]);
    for (tal_t* item : std::span(tal_items(phrase) + 1, size_t(phrase->len) - 1)) {
        ref value = with_values(item, source, next);
        if (value.failed()) return value;
        out = tal_list_push(std::move(out), std::move(value));
    }
    return out;
}

// The step for such a phrase with the value that each row's group has in the place of an aggregate.
template <class F>
int add_by_row(expression& e, tal_t* phrase, int group, q_scope& scope, F&& next) {
    // `values` has one item for each group, and `group` is the step with the group number of each
    // row; reading one at the other gives each row the total of its group.
    if (const q_known_total known = q_total_of(phrase, scope.source)) {
        const ref values = next(*known.rule);
        return e.at(values, group);
    }
    if (!q_is_itemwise_call(phrase)) return q_add_step(e, phrase, scope);
    int args[2] = {expression::refused, expression::refused};
    // Goes on to the next argument even if one was refused. So `next` is called for every
    // aggregate of the phrase, which `put` relies on to get past their results.
    for (int64_t i = 1; i < phrase->len; ++i) args[i - 1] = add_by_row(e, tal_items(phrase)[i], group, scope, next);
    return q_add_call(e, tal_items(phrase)[0], args, phrase->len - 1, scope);
}

// Atoms of a list may be equal without matching, such as 1 and 1f, and the engine counts what is equal.
bool has_atoms(const tal_t* column) {
    return column->type == TAL_LIST &&
           !std::all_of(tal_items(column), tal_items(column) + column->len, [](auto* x) { return tal_is_vector(x); });
}

// Vectors that stand for themselves within a phrase.
bool is_computable(int8_t type) { return type > 0 && type <= TAL_TIME && type != TAL_SYM && type != TAL_CHARV; }

} // namespace

// Columns outside of aggregates are not allowed here: `1+max v` passes, `v-avg v` does not, as its
// `v` has an item for each row.
bool q_is_made_of_totals(tal_t* phrase, const q_source& source) {
    return each_aggregate(phrase, source, false, [](tal_t*) { return true; });
}

// True for `count v` and `count a+b`, whose result is the number of rows whatever the items are.
// `count distinct v` has another rule and gives false.
bool q_counts_rows(const tal_t* phrase, const q_source& source) {
    const q_known_total known = q_total_of(phrase, source);
    bool reads = false;
    return known && known.rule->ops[0] == agg::count && q_is_itemwise(known.args[0], source, &reads) && reads;
}

// ---- the engine's part ---------------------------------------------------------------------------

failure engine_phrases::open(const q_phrases& phrases, q_scope& rows_in_force, reading way, bool rows) {
    scope = &rows_in_force;
    from = way;
    // With a scan the steps go into the program that the scope already has, so that conditions and
    // totals are worked out together; otherwise into one of this object.
    program = scope->scan() ? &scope->program() : &own;
    taken = std::vector<ref>(phrases.size());
    for (size_t k = 0; k < phrases.size(); ++k) {
        if (of_new_groups && from == reading::table && (add_largest(phrases[k]) || add_beside(phrases[k]))) {
            taken[k] = phrases[k].share();
            continue;
        }
        // `aggregates` and `columns` always grow by one item together, so this one number marks
        // the place to go back to in both.
        const size_t before = aggregates.size();
        ref phrase = q_unfolded(phrases[k], scope->source);
        if (!phrase) phrase = phrases[k].share();
        // `part == phrase` below compares pointers, so any rewriting of the phrase has to come
        // before the walk over it.
        if (ref chosen = q_chosen_by_row(phrase, *scope, of_all_rows)) phrase = std::move(chosen);
        failure problem;
        if (each_aggregate(phrase, scope->source, rows,
                           [&](tal_t* part) { return add(part, part == phrase, &problem); })) {
            // The rewritten phrase is kept, not the given one: `put` walks over it again and has
            // to meet the same aggregates in the same order.
            taken[k] = std::move(phrase);
        } else {
            aggregates.erase(aggregates.begin() + before, aggregates.end());
            columns.erase(columns.begin() + before, columns.end());
            distances.clear(); // of columns that may be gone
        }
        if (problem) return problem;
    }
    return {};
}

// Null entries in `values` after a success mean that the engine declined, and the evaluator has to
// work those phrases out. Only a real error is returned as a failure.
failure engine_phrases::run(tal_t* const* by, int by_count, const row_set& rows, std::vector<ref>* keys,
                            std::vector<ref>* values, tal_t* group, row_scan* scan) const {
    if (aggregates.empty() && !keys) return {};
    std::optional<ref> got = aggregate_by(by, by_count, aggregates.data(), int(aggregates.size()), rows,
                                          null_rule::word, program, group_order::keys, scan);
    if (!got) return {};
    if (got->failed()) return std::move(*got);
    // These columns are worked out while `aggregate_by` reads them, so a failure shows only now.
    // The totals are dropped, and `values` stays null.
    if (std::ranges::any_of(computed, [](const computed_column& c) { return c.failed(); })) return {};
    tal_t** column = tal_items(*got);
    // The result has the key columns first and then one column for each aggregate: with 2 keys,
    // aggregate 0 is column 2.
    for (int k = 0; k < by_count && keys; ++k) keys->push_back(share(column[k]));
    std::vector<ref> results;
    for (size_t k = 0; k < aggregates.size(); ++k) results.push_back(share(column[size_t(by_count) + k]));
    return put(results.data(), values, group);
}

// For rows that are numbered already. If only counts are wanted, the sizes of the groups answer
// them without a pass over the rows.
failure engine_phrases::run(q_groups& known, std::vector<ref>* values) const {
    row_groups& groups = known.numbers;
    if (!std::ranges::all_of(aggregates, [](const aggregate& a) { return a.op == agg::count; })) {
        const std::vector<tal_t*> by = known.by();
        return run(by.data(), int(by.size()), row_set::all(groups.group->len), nullptr, values);
    }
    if (const tal_err_t status = find_starts(&groups)) return status;
    ref sizes = tal_vec_of_len(TAL_I64, groups.count);
    if (sizes.failed()) return sizes;
    for (int64_t g = 0; g < groups.count; ++g) tal_data<int64_t>(sizes)[g] = groups.size(g);
    std::vector<ref> results;
    // Each count gets the same vector, shared.
    for (size_t k = 0; k < aggregates.size(); ++k) results.push_back(sizes.share());
    return put(results.data(), values, nullptr);
}

// Shares out the results: `next` moves along them as the phrases take what they asked for. With
// `group` each value has an item for each row, without it one for each group. The results are
// moved from, so they are of no use afterwards.
failure engine_phrases::put(ref* next, std::vector<ref>* values, tal_t* group) const {
    const ref* const first = next;
    for (size_t k = 0; k < taken.size(); ++k) {
        // A phrase that was not taken has no aggregates, so `next` stays where it is.
        if (!taken[k]) continue;
        const aggregate& wanted = aggregates[size_t(next - first)];
        // Such a result is the value of the phrase as it stands; there is no rule to apply to it.
        if (wanted.keeps_two || chooses_row(wanted.op)) {
            (*values)[k] = std::move(*next++);
            continue;
        }
        std::vector<ref> totals; // those of this phrase
        size_t used = 0;
        const auto total = [&](const q_group_rule& rule) {
            // Makes a total at its first use and remembers it, as the phrase may be walked twice.
            // A rule with a count of 2 makes one total of `next[0]` and `next[1]`, and `next`
            // moves on by 2; a second walk reads `totals` and leaves `next` alone.
            if (used == totals.size()) {
                totals.push_back(rule.value ? rule.value(next) : std::move(next[0]));
                next += rule.count;
            }
            return totals[used++].share();
        };
        const bool alone = bool(q_total_of(taken[k], scope->source));
        ref column;
        // For many rows the whole phrase is tried as steps of an expression, which needs no column
        // of its own for each total spread over the rows.
        if (group && (alone || scope->rows().is_all()) && group->len >= q_few_rows) {
            expression here, &e = later ? later->steps() : here;
            const row_set all = row_set::all(group->len);
            const int step = add_by_row(e, taken[k], e.column(group), *scope, total);
            if (step >= 0 && !e.is_constant(step)) {
                // If the caller gave room for it, the column is only opened here and is worked out
                // as it is read.
                tal_t* const made = later && later->suits(e, step, group->len) ? later->open(step, all) : nullptr;
                column = made ? share(made) : evaluate(e, step, all);
            }
            // The steps may have been refused. The second way then has to start again with the
            // first total.
            used = 0;
        }
        if (!column) {
            const ref number = group ? row_set::all(group->len).column(group) : ref(); // they may lie nowhere
            if (number.failed()) return number.share();
            column = with_values(taken[k], scope->source, [&](const q_group_rule& rule) {
                ref one = total(rule);
                // Spreads one value for each group over the rows: totals 5 7 with group numbers 0
                // 1 0 become 5 7 5.
                return group && !one.failed() ? gather(one, tal_data<uint32_t>(number), group->len) : std::move(one);
            });
            // What stands in the aggregates' places are values now, so the evaluator does just the
            // words around them. A phrase that is one aggregate has its value already.
            if (!column.failed() && !alone) column = scope->eval(column);
        }
        if (column.failed()) return column;
        // A list comes out as its items, collected one by one, would have.
        (*values)[k] = column->type == TAL_LIST ? q_list_collapse(std::move(column)) : std::move(column);
    }
    return {};
}

// Whether the engine knows the aggregate; `alone`: nothing is done with its values.
bool engine_phrases::add(tal_t* part, bool alone, failure* problem) {
    // Called through `each_aggregate`, so the part is known to be a total and `known.rule` is not
    // null. On false, `open` removes what was pushed so far; `problem` is set only where
    // evaluating failed, not where the engine merely does not know the part.
    const q_known_total known = q_total_of(part, scope->source);
    const q_group_rule& rule = *known.rule;
    // Rows read from the table are not copied together first, so the rule has to work on columns
    // or steps as they are. Rules that make whole columns of their own are for packed rows.
    if (from == reading::table) {
        if (rule.steps) return add_steps(known);
        return (rule.ops[0] == agg::count || !rule.columns) && add_in_place(known, alone);
    }
    ref column[2];
    for (size_t i = 0; i < known.args.size(); ++i) {
        tal_t* tree = known.args[i];
        const bool counts = rule.ops[0] == agg::count;
        bool reads = false;
        if (!q_is_itemwise(tree, scope->source, &reads)) {
            column[i] = rule.ops[0] == agg::distinct ? numbers_of_rows(tree, *scope, &numbered.emplace_back()) : ref();
            // `rule.columns` needs its items at once, so only rules without it can have them
            // worked out later.
            if (!column[i] && !counts) column[i] = other_items(tree, !rule.columns);
            if (!column[i]) return false;
        } else if (!reads) {
            // An argument that reads no column, as in `sum 3`, has no item for each row.
            return false;
        } else if (counts && adds_rows(tree)) {
            // The number of rows is enough here, so the argument is not evaluated.
            return push(agg::count, ref());
        } else {
            column[i] = scope->eval(tree);
        }
        if (column[i].failed()) return *problem = std::move(column[i]), false;
        // Totals are taken row by row against the group numbers, so the lengths have to agree.
        if (!is_collection(column[i]) || column[i]->len != scope->count()) return false;
        if (counts) return push(agg::count, ref());
    }
    if (!rule.columns) {
        if (!alone && !is_computable(column[0]->type)) return false;
        // With two arguments it is the right one that is totalled; the left one goes along as
        // `other`.
        return column[1] ? push(rule.ops[0], std::move(column[1]), std::move(column[0]))
                         : push(rule.ops[0], std::move(column[0]));
    }
    tal_t* args[] = {column[0], column[1]};
    ref made[std::size(rule.ops)];
    rule.columns(args, made);
    // A null first column is how a rule says that it does not suit these arguments.
    if (!made[0]) return false;
    for (int i = 0; i < rule.count; ++i) {
        if (made[i].failed()) return *problem = std::move(made[i]), false;
        if (!push(rule.ops[i], std::move(made[i]))) return false;
    }
    return true;
}

// Whether a part that is no total has an item for each row, as in `v-avg v`. `1+max v` has one for a group.
static bool has_rows(const tal_t* x, const q_source& source) {
    if (!x || x->type == -TAL_SYM) return x && (q_is_column(x, source) || tal_sym_text(x->i64) == "i");
    // The search stops at an aggregate, as the columns inside it end up as one item for each
    // group.
    if (x->type != TAL_LIST || q_total_of(x, source)) return false;
    return std::any_of(tal_items(x), tal_items(x) + x->len, [&](const tal_t* part) { return has_rows(part, source); });
}

// The items of `deltas v` and of `"J"$string s`, all at once; null where groups have to be looked at one by one. Then they
// tell what fails as well. `may_be_later`: they may be worked out as they are read.
ref engine_phrases::other_items(tal_t* tree, bool may_be_later) {
    if (scope->source.rows < q_few_rows) return ref();
    if (q_follows_from_row(tree, *scope)) { // so do fields such as `d.year`
        ref items = scope->eval(tree);
        // A failure gives null here and is not passed on, so the part is left to the evaluator,
        // which meets it in its own order.
        return items.failed() ? ref() : std::move(items);
    }
    const ref plain = groups ? q_unfolded(tree, scope->source) : ref();
    if (groups && has_rows(plain ? plain.get() : tree, scope->source)) {
        computed_column* const room = may_be_later ? &computed.emplace_back() : nullptr;
        if (std::optional<ref> items = q_by_aggregate(tree, *scope, *groups, room)) return std::move(*items);
    }
    // Large groups are sooner looked at by themselves, as their rows lie together then.
    if (!groups || scope->count() >= groups->count() * 1024) return ref();
    std::optional<ref> items = q_by_neighbours(tree, *scope, *groups);
    return items ? std::move(*items) : ref();
}

// Whether it has an item for each row, and can be computed: then nobody needs it to be.
bool engine_phrases::adds_rows(tal_t* tree) {
    if (q_is_column(tree, scope->source) || (tree->type == -TAL_SYM && tal_sym_text(tree->i64) == "i")) return true;
    // Trying the tree adds its steps to the program. A constant step is refused, since it has one
    // value and not one for each row.
    const int step = scope->source.rows < q_few_rows ? expression::refused : q_add_step(*program, tree, *scope);
    return step >= 0 && !program->is_constant(step);
}

// `2 sublist desc v` and `1#desc v`.
bool engine_phrases::add_largest(const tal_t* phrase) {
    if (scope->source.rows < 8 * q_few_rows || !phrase || phrase->type != TAL_LIST || phrase->len != 3) return false;
    const tal_t* how_many = tal_items(phrase)[1];
    // The number has to stand in the phrase itself; a name is not looked up.
    if (!how_many || !tal_is_atom(how_many) || how_many->type == -TAL_SYM) return false;
    const std::optional<q_sorted_items> sorted = q_first_sorted(phrase, *scope);
    // Up to two items, and from a plain column: `2 sublist desc v` passes, `3 sublist desc v` does
    // not.
    if (!sorted || !sorted->wanted.largest || sorted->wanted.count > 2 || !q_is_column(sorted->items, scope->source))
        return false;
    ref column = *scope->source.column(sorted->items->i64);
    if (!is_computable(column->type) || column->type == TAL_GUID) return false;
    aggregate a{agg::top, column, sorted->wanted.count};
    // `keeps_two` makes `put` hand over the result whole, and keeps `push` from sharing this
    // aggregate with a later phrase.
    a.keeps_two = true, a.repeats = sorted->wanted.repeated;
    aggregates.push_back(a);
    columns.push_back(std::move(column));
    return true;
}

bool engine_phrases::add_beside(const tal_t* phrase) {
    const std::optional<q_beside_extreme> wanted = q_extreme_beside(phrase, scope->source);
    if (!wanted || scope->source.rows < 8 * q_few_rows) return false;
    ref order = *scope->source.column(wanted->order), items = *scope->source.column(wanted->from);
    // Where nulls would count too, a column that may have some is refused.
    if (!wanted->is_known_for(order, items) || (wanted->nulls_too && tal_may_have_nulls(order))) return false;
    aggregates.push_back({wanted->greatest ? agg::beside_greatest : agg::beside_least, order, 1, items});
    // Both columns go into one entry, so that `columns` keeps step with `aggregates`.
    columns.push_back(tal_list_of(std::move(order), std::move(items)));
    return true;
}

// Takes the argument as a column of the table, or else as a step of the program, without making
// its items.
bool engine_phrases::add_in_place(const q_known_total& known, bool alone) {
    if (known.args.size() != 1) return false;
    tal_t* tree = known.args[0];
    if (known.rule->ops[0] == agg::count) return adds_rows(tree) && push(agg::count, ref());
    ref column;
    int step = expression::refused;
    if (q_is_column(tree, scope->source)) {
        column = *scope->source.column(tree->i64);
        if (scope->scan()) program->column(column); // read together with those of the conditions
    } else {
        if (scope->source.rows < q_few_rows) return false;
        step = of_all_rows ? scope->add_step(*program, tree) : q_add_step(*program, tree, *scope);
        // The second try, for trees that the expression itself cannot take.
        if (step < 0) step = step_of_kinds(tree);
        if (step < 0 || program->is_constant(step)) return false;
        // The items do not exist yet. An empty vector of the same type stands for them in the
        // tests below, and `step` tells where they come from.
        column = items_of_step(step);
    }
    // Within a larger phrase the values go on into other words, so their type has to be one that
    // can be computed with.
    return !column.failed() && is_collection(column) && (alone || is_computable(column->type)) &&
           push(known.rule->ops[0], std::move(column), {}, step);
}

// `"J"$1_'string s`, for a table that is worth the while.
int engine_phrases::step_of_kinds(tal_t* tree) {
    if (scope->source.rows < computed_column::many_rows || scope->scan() || !scope->rows().is_all())
        return expression::refused;
    // Stays in `kinds` after the step was added, and is not a local that ends with this call.
    q_kinds& known = kinds.emplace_back();
    const int step = known.open(tree, *scope) ? known.add_to(*program) : expression::refused;
    return step < 0 || program->type(step) == TAL_STR ? expression::refused : step;
}

// A vector without items that says how they are.
ref engine_phrases::items_of_step(int step) const {
    ref none = program->vector_of(step, 0);
    // An empty vector shows no nulls by itself, so the mark has to be set from what the program
    // knows.
    if (!none.failed() && program->may_have_nulls(step)) none->attrs |= TAL_ATTR_HAS_NULLS;
    return none;
}

// Totals of what is made of the arguments, such as v wavg w.
bool engine_phrases::add_steps(const q_known_total& known) {
    if (scope->source.rows < q_few_rows) return false;
    int args[2] = {}, made[std::size(known.rule->ops)];
    for (size_t i = 0; i < known.args.size(); ++i) {
        // Every argument has to become a step that varies by row; a constant on either side
        // refuses the whole aggregate.
        args[i] = q_add_step(*program, known.args[i], *scope);
        if (args[i] < 0 || program->is_constant(args[i])) return false;
    }
    if (!known.rule->steps(program, args, made)) return false;
    for (int i = 0; i < known.rule->count; ++i) {
        // A step that only reads a column is passed as that column, without a step; any other as
        // an empty vector with its step.
        tal_t* const column = program->column_of(made[i]);
        ref items = column ? share(column) : items_of_step(made[i]);
        if (items.failed() || !push(known.rule->ops[i], std::move(items), {}, column ? expression::refused : made[i]))
            return false;
    }
    return true;
}

// Every ordinary aggregate comes in here. A false result leaves `aggregates` and `columns` as they
// were.
bool engine_phrases::push(agg op, ref column, ref other, int step) {
    // Numbering the texts goes over the whole column, so it is done only if at least a quarter of
    // the rows count: of 1000 rows, 250 are enough and 249 are not.
    const bool whole = from == reading::packed || (!scope->scan() && scope->count() >= scope->source.rows / 4);
    if (op == agg::distinct && column->type == TAL_STR && whole) { // short texts are told apart as numbers
        if (short_texts& short_ones = texts.emplace_back(); short_ones.open(column))
            column = share(short_ones.numbers());
    }
    aggregate a{op, column, 1, other, step};
    if (!aggregate_admits(a)) return false;
    if (op == agg::distinct && has_atoms(column)) return false;
    std::vector<ref> kept;
    // Where a phrase says the same twice, as {x*x}v cor w does, both are told by the same sums.
    const auto said = std::ranges::find_if(aggregates, [&](const aggregate& b) {
        return b.op == op && b.column == a.column && b.other == a.other && b.step == step && !b.keeps_two;
    });
    // Copies the earlier aggregate with the products it was given, so both ask for exactly the
    // same.
    if (said != aggregates.end()) a = aggregate(*said);
    else if (scope->source.rows >= q_few_rows) add_products(program, scope->source.rows, &a, &kept, &distances);
    aggregates.push_back(a);
    if (other) kept.push_back(std::move(other));
    // All that the aggregate reads is nested into one entry, which keeps it alive and lets `open`
    // cut both vectors at the same index.
    for (ref& items : kept) column = tal_list_of(std::move(column), std::move(items));
    columns.push_back(std::move(column));
    return true;
}

// ---- all rows as one group -----------------------------------------------------------------------

std::optional<ref> q_by_aggregate(tal_t* phrase, q_scope& scope, const q_groups& groups, computed_column* later) {
    // Works out a phrase such as `v-avg v` with one item for each row. No value means that the
    // engine does not know it, while a failed one is the error of the phrase itself.
    if (q_query_plain || groups.count() == 0) return std::nullopt;
    const ref settled = q_settled(phrase, scope);
    engine_phrases known;
    known.groups = &groups;
    known.later = later;
    if (failure problem = known.open(q_phrase_alone(settled), scope, reading::packed, true)) return problem;
    if (!known.has_all()) return std::nullopt;
    std::vector<ref> value(1);
    const std::vector<tal_t*> by = groups.by();
    // No keys are asked for; the group numbers are passed on so that `put` spreads the totals over
    // the rows.
    if (failure problem =
            known.run(by.data(), int(by.size()), row_set::all(scope.count()), nullptr, &value, groups.numbers.group))
        return problem;
    if (!value[0]) return std::nullopt;
    return std::move(value[0]);
}

namespace {

// `max v` of all rows: nothing is quicker than the word itself. Nor is anything for `first v` beside others, which would
// have to look at places for its sake.
bool is_quicker_alone(const tal_t* phrase, q_scope& scope, bool others) {
    const q_known_total known = q_total_of(phrase, scope.source);
    if (others && known && (known.rule->ops[0] == agg::first || known.rule->ops[0] == agg::last)) return true;
    // This holds for a plain column only, with no conditions in the way; `max a+b` still goes to
    // the engine.
    return known && known.args.size() == 1 && q_is_column(known.args[0], scope.source) && !scope.scan() &&
           scope.rows().is_all();
}

} // namespace

// Fills in the values it can and leaves the others null for the evaluator. An empty result without
// a failure is normal.
failure q_totals(const q_phrases& phrases, q_scope& scope, std::vector<ref>* values) {
    values->resize(phrases.size());
    if (q_query_plain || scope.source.is_dict() || scope.source.rows < q_few_rows) return {};
    q_phrases wanted;
    for (const ref& phrase : phrases) {
        const bool may_be = phrase && phrase->type == TAL_LIST && !is_quicker_alone(phrase, scope, phrases.size() > 1);
        // A null keeps the place, so that the indexes of `wanted`, `phrases` and `values` stay the
        // same.
        wanted.push_back(may_be ? phrase.share() : ref());
    }
    engine_phrases aggregates;
    aggregates.of_all_rows = true;
    if (failure problem = aggregates.open(wanted, scope, reading::table)) return problem;
    if (!aggregates.has_any()) return {};
    for (size_t k = 0; phrases.size() > 1 && k < phrases.size(); ++k) { // what one changes, the next may read
        // The totals are worked out ahead of the other phrases. If one of those might change
        // something, that order would show, so everything is left to the evaluator.
        if (!aggregates.has(k) && !q_is_quiet(phrases[k], scope.source)) return {};
    }
    row_scan* const scan = aggregates.add_up() ? scope.scan() : nullptr;
    const row_set everything = row_set::all(scope.source.rows);
    // With a scan the conditions are tested during the pass itself, so it has to go over all rows;
    // without one the rows that passed are given.
    const row_set& rows = scan ? everything : scope.rows();
    if (!rows.count()) return {};
    if (failure problem = aggregates.run(nullptr, 0, rows, nullptr, values, nullptr, scan)) return problem;
    if (scan) scope.rows(); // all of them were tested: the next phrase finds the marks
    for (ref& value : *values) {
        // All rows are one group, so each result is a vector of one item, and that item is the
        // value.
        if (value) value = value.failed() || value->len ? q_item(value, 0) : ref(); // or no row was left
        if (value.failed()) return std::move(value);
    }
    return {};
}
