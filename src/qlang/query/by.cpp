// Groups of a query, and the values of phrases for each of them. `q_by_columns` gives the aggregates that the engine
// knows to `aggregate_by`, which finds them for all groups in one pass over the rows. Every other phrase is evaluated
// group by group, on rows that were laid out group after group.
#include <algorithm>

#include "ops/keys/row_groups.h"
#include "ops/totals/totals.h"
#include "qlang/behaviour/sort.h"
#include "qlang/ops/meta.h"
#include "qlang/ops/sets.h"
#include "qlang/query/phrase_steps.h"
#include "qlang/run/evaluation.h"
#include "qlang/text/parse.h"
#include "qlang/values/items.h"
#include "qlang/values/match.h"
#include "qlang/values/word_row.h"
#include "vec/sym.h"

failure q_groups::open(const q_phrases& phrases, q_scope& rows_in_force, bool only_count) {
    scope = &rows_in_force;
    int64_t n = scope->count();
    if (phrases.size() > key_limit) return q_err(Q_ERR_LIMIT);
    std::vector<ref> columns;
    std::vector<tal_t*> by;
    for (const ref& phrase : phrases) {
        columns.push_back(scope->eval_column(phrase));
        if (columns.back().failed()) return std::move(columns.back());
        if (q_count(columns.back()) != n) return q_err(Q_ERR_LENGTH);
        by.push_back(columns.back());
    }
    tal_err_t status = q_query_plain ? TAL_ERR_TYPE : number_groups(by.data(), int(by.size()), n, &keys, &numbers);
    if (status != TAL_ERR_TYPE) return status;

    // Keys that are no numbers: strings, lists, GUIDs.
    key_rows words;
    if (failure problem = words.open(by.data(), int(by.size()), q_matches)) return problem;
    return group_rows_in_order(
        words,
        [&](const row_groups& found, uint32_t* rank) -> failure {
            ref table = tal_table_new(int64_t(by.size()));
            for (size_t k = 0; k < by.size() && !table.failed(); ++k) {
                keys.push_back(gather(by[k], found.first.get(), found.count));
                if (keys[k].failed()) return std::move(keys[k]);
                table = tal_table_add_col(std::move(table), int64_t(k), keys[k]);
            }
            const ref order = table.failed() ? std::move(table) : q_sort_grade(table, false);
            if (order.failed()) return order.share();
            const int64_t* sorted = tal_data<int64_t>(order);
            for (ref& key : keys) {
                key = gather(key, sorted, found.count);
                if (key.failed()) return std::move(key);
            }
            for (int64_t g = 0; g < found.count; ++g) rank[sorted[g]] = uint32_t(g);
            return {};
        },
        only_count, &numbers);
}

// What a column has in the rows of one group.
ref q_groups::column(int64_t name, int64_t group) {
    const ref arranged = columns.get(name, [&] {
        ref here = *scope->column(name);
        return here.failed() ? std::move(here) : arrange(here, numbers);
    });
    if (arranged.failed()) return arranged.share();
    return tal_vec_slice(arranged, numbers.start[group], numbers.start[group + 1] - numbers.start[group]);
}

row_set q_groups::rows(int64_t group) {
    if (!row_numbers) {
        ref here = scope->rows().numbers();
        row_numbers = here.failed() ? std::move(here) : arrange(here, numbers);
    }
    ref mine = row_numbers.failed()
                   ? row_numbers.share()
                   : tal_vec_slice(row_numbers, numbers.start[group], numbers.start[group + 1] - numbers.start[group]);
    return row_set::list(mine.failed() ? tal_vec_new(TAL_I64, 0) : std::move(mine), scope->source.rows);
}

// ---- phrases that are an aggregate of one column -----------------------------------------------

namespace {

// A phrase that is an aggregate: how the engine finds its values, and the trees of what is aggregated.
struct total {
    const q_group_rule* rule = nullptr; // null for other phrases
    std::span<tal_t* const> args;
    explicit operator bool() const { return rule != nullptr; }
};

constexpr q_group_rule distinct_count{1, {agg::distinct}};

// The word that a phrase begins with, as a function or by its name.
const q_op_row* word_of(const tal_t* phrase, const q_source& source) {
    if (!phrase || phrase->type != TAL_LIST || phrase->len < 2 || phrase->len > 3) return nullptr;
    const tal_t* f = tal_items(phrase)[0];
    const int n = int(phrase->len) - 1;
    if (!f || f->type != -TAL_SYM) return q_registry_row_of(f, n);
    if (!q_registry_row(f->i64) || source.has(f->i64)) return nullptr;
    const ref value = q_name_value(f->i64);
    return q_registry_row_of(value, n);
}

total total_of(const tal_t* phrase, const q_source& source) {
    const q_op_row* word = word_of(phrase, source);
    const q_group_rule* rule = word ? &word->form(phrase->len - 1).by_group : nullptr;
    if (!rule || !rule->count) return {};
    const std::span<tal_t* const> args(tal_items(phrase) + 1, size_t(phrase->len) - 1);
    if (rule->ops[0] == agg::count) {
        const q_op_row* inner = word_of(args[0], source);
        if (inner && args[0]->len == 2 && inner->calls(q_distinct))
            return {&distinct_count, {tal_items(args[0]) + 1, 1}};
    }
    return {rule, args};
}

// A call of a word that works item by item.
bool is_itemwise_call(const tal_t* x) {
    if (x->type != TAL_LIST || x->len < 2 || x->len > 3 || !tal_items(x)[0]) return false;
    tal_t* f = tal_items(x)[0];
    const q_op_row* row =
        f->type == TAL_UNARY || f->type == TAL_BINARY ? q_registry_row_of(f, int(x->len) - 1) : nullptr;
    return row && row->form(x->len - 1).by_item == q_by_item::both;
}

// `count each` of something.
bool is_count_each(const tal_t* x) {
    if (x->type != TAL_LIST || x->len != 3 || !tal_items(x)[0] || tal_items(x)[0]->type != TAL_QFN) return false;
    const q_op_row *word = q_registry_row_of(tal_items(x)[0], 2), *f = q_registry_row_of(tal_items(x)[1], 1);
    return word && word->iterator == Q_EACH && f && f->calls(q_count_fn);
}

// Whether the phrase gives one item for each row, which depends on that row alone: columns and constants
// combined by words that work item by item.
bool is_itemwise(const tal_t* x, const q_source& source, bool* reads) {
    if (!x) return false;
    if (x->type == -TAL_SYM) {
        if (source.has(x->i64) || tal_sym_text(x->i64) == "i") return *reads = true;
        const std::optional<ref> value = q_env_resolve(x->i64);
        return value && !value->failed() && tal_is_atom(*value) && (*value)->type > -TAL_ENUM;
    }
    if (x->type == TAL_SYM) return x->len == 1 && !(x->attrs & Q_SYM_LIST); // a quoted symbol
    if (x->type != TAL_LIST) return tal_is_atom(x) && x->type > -TAL_ENUM;
    if (is_count_each(x)) return is_itemwise(tal_items(x)[2], source, reads);
    if (!is_itemwise_call(x)) return false;
    for (int64_t i = 1; i < x->len; ++i) {
        if (!is_itemwise(tal_items(x)[i], source, reads)) return false;
    }
    return true;
}

bool counts_rows(const tal_t* phrase, const q_source& source) {
    const total known = total_of(phrase, source);
    bool reads = false;
    return known && known.rule->ops[0] == agg::count && is_itemwise(known.args[0], source, &reads) && reads;
}

// Calls f for each aggregate of a phrase that consists of them, of constants, and of words that work item by
// item, such as `(max x)-min x`. With `rows` the phrase may look at columns as well. False for other phrases.
template <class F>
bool each_aggregate(tal_t* phrase, const q_source& source, bool rows, F&& f) {
    if (!phrase) return false;
    if (total_of(phrase, source)) return f(phrase);
    if (!is_itemwise_call(phrase)) return false;
    bool any = false;
    for (tal_t* item : std::span(tal_items(phrase) + 1, size_t(phrase->len) - 1)) {
        bool reads = false;
        if (is_itemwise(item, source, &reads) && (rows || !reads)) continue;
        if (!each_aggregate(item, source, rows, f)) return false;
        any = true;
    }
    return any;
}

// The phrase with a value in the place of each aggregate, in the same order.
template <class F>
ref with_values(tal_t* phrase, const q_source& source, F&& next) {
    if (const total known = total_of(phrase, source)) return next(*known.rule);
    if (!is_itemwise_call(phrase)) return share(phrase);
    ref out = tal_list_append(tal_list_new(phrase->len), tal_items(phrase)[0]);
    for (tal_t* item : std::span(tal_items(phrase) + 1, size_t(phrase->len) - 1)) {
        ref value = with_values(item, source, next);
        if (value.failed()) return value;
        out = tal_list_push(std::move(out), std::move(value));
    }
    return out;
}

// The values of one phrase, group by group.
ref by_group(tal_t* tree, q_scope& scope, q_groups& groups) {
    q_phrase phrase(tree);
    if (groups.count() == 0) {
        q_scope none(scope.source, row_set::list(tal_vec_new(TAL_I64, 0), scope.source.rows));
        ref value = phrase.eval(none);
        if (value.failed()) return value;
        ref sample = q_enlist(value);
        return sample.failed() ? std::move(sample) : q_typed_empty_like(tal_list_new(0), sample);
    }
    q_results values(groups.count());
    for (int64_t g = 0; g < groups.count(); ++g) {
        q_scope rows(groups, g);
        if (!values.add(phrase.eval(rows))) break;
    }
    return values.done();
}

// Atoms of a list may be equal without matching, such as 1 and 1f, and the engine counts what is equal.
bool has_atoms(const tal_t* column) {
    return column->type == TAL_LIST &&
           !std::all_of(tal_items(column), tal_items(column) + column->len, [](auto* x) { return tal_is_vector(x); });
}

bool is_column(const tal_t* phrase, const q_source& source) {
    return phrase && phrase->type == -TAL_SYM && source.has(phrase->i64);
}

// Where aggregates read their items.
enum class reading : uint8_t {
    table,  // from the source's columns where they lie, at the rows in force; what is computed of them, on the way
    packed, // from columns that hold the rows in force alone
};

// Those of a query's phrases that the engine computes for all groups in one pass over the rows.
class engine_phrases {
public:
    // `rows`: the results will be spread over the rows.
    failure open(const q_phrases& phrases, q_scope& rows_in_force, reading way, bool rows = false) {
        scope = &rows_in_force;
        from = way;
        program = scope->scan() ? &scope->program() : &own;
        taken.assign(phrases.size(), nullptr);
        for (size_t k = 0; k < phrases.size(); ++k) {
            const size_t before = aggregates.size();
            failure problem;
            if (each_aggregate(phrases[k], scope->source, rows,
                               [&](tal_t* part) { return add(part, part == phrases[k], &problem); })) {
                taken[k] = phrases[k];
            } else {
                aggregates.erase(aggregates.begin() + before, aggregates.end());
                columns.erase(columns.begin() + before, columns.end());
            }
            if (problem) return problem;
        }
        return {};
    }

    bool has_all() const {
        return std::ranges::all_of(taken, [](tal_t* phrase) { return phrase != nullptr; });
    }

    bool add_up() const {
        return int(aggregates.size()) <= aggregate_limit && std::ranges::all_of(aggregates, adds_up);
    }

    // Puts their values, one for each group, where the phrases stand; with `group`, each row's number, one for
    // each row. Nothing is put when the engine does not know such keys.
    failure run(tal_t* const* by, int by_count, const row_set& rows, std::vector<ref>* keys, std::vector<ref>* values,
                const tal_t* group = nullptr, row_scan* scan = nullptr) const {
        const int total = int(aggregates.size());
        if (total == 0 && !keys) return {};
        std::vector<ref> results;
        do {
            const int done = int(results.size()), n = std::min(total - done, aggregate_limit);
            std::optional<ref> got = aggregate_by(by, by_count, aggregates.data() + done, n, rows, null_rule::word,
                                                  program, group_order::keys, scan);
            if (!got) return {};
            if (got->failed()) return std::move(*got);
            tal_t** column = tal_items(*got);
            for (int k = 0; k < by_count && keys && done == 0; ++k) keys->push_back(share(column[k]));
            for (int k = 0; k < n; ++k) results.push_back(share(column[by_count + k]));
        } while (int(results.size()) < total);
        return put(results.data(), values, group);
    }

    // The same for groups that are known.
    failure run(const row_groups& groups, std::vector<ref>* values) const {
        if (!std::ranges::all_of(aggregates, [](const aggregate& a) { return a.op == agg::count; })) {
            tal_t* number = groups.group;
            return run(&number, 1, row_set::all(number->len), nullptr, values);
        }
        ref sizes = tal_vec_of_len(TAL_I64, groups.count);
        if (sizes.failed()) return sizes;
        for (int64_t g = 0; g < groups.count; ++g) tal_data<int64_t>(sizes)[g] = groups.size(g);
        std::vector<ref> results;
        for (size_t k = 0; k < aggregates.size(); ++k) results.push_back(sizes.share());
        return put(results.data(), values, nullptr);
    }

private:
    failure put(ref* next, std::vector<ref>* values, const tal_t* group) const {
        auto value = [&](const q_group_rule& rule) {
            ref one = rule.value ? rule.value(next) : std::move(next[0]);
            next += rule.count;
            return group && !one.failed() ? gather(one, tal_data<uint32_t>(group), group->len) : std::move(one);
        };
        for (size_t k = 0; k < taken.size(); ++k) {
            if (!taken[k]) continue;
            ref column = with_values(taken[k], scope->source, value);
            if (!column.failed() && !total_of(taken[k], scope->source)) column = scope->eval(column);
            if (column.failed()) return column;
            // A list comes out as its items, collected one by one, would have.
            (*values)[k] = column->type == TAL_LIST ? q_list_collapse(std::move(column)) : std::move(column);
        }
        return {};
    }

    // Whether the engine knows the aggregate; `alone`: nothing is done with its values.
    bool add(tal_t* part, bool alone, failure* problem) {
        const total known = total_of(part, scope->source);
        const q_group_rule& rule = *known.rule;
        if (from == reading::table) return (rule.ops[0] == agg::count || !rule.columns) && add_in_place(known, alone);
        ref column[2];
        for (size_t i = 0; i < known.args.size(); ++i) {
            tal_t* tree = known.args[i];
            bool reads = false;
            if (!is_itemwise(tree, scope->source, &reads) || !reads) return false;
            const bool counts = rule.ops[0] == agg::count;
            if (counts && adds_rows(tree)) return push(agg::count, ref());
            column[i] = scope->eval(tree);
            if (column[i].failed()) return *problem = std::move(column[i]), false;
            if (!is_collection(column[i]) || column[i]->len != scope->count()) return false;
            if (counts) return push(agg::count, ref());
        }
        if (!rule.columns) {
            if (!alone && !is_computable(column[0]->type)) return false;
            return column[1] ? push(rule.ops[0], std::move(column[1]), std::move(column[0]))
                             : push(rule.ops[0], std::move(column[0]));
        }
        tal_t* args[] = {column[0], column[1]};
        ref made[std::size(rule.ops)];
        rule.columns(args, made);
        if (!made[0]) return false;
        for (int i = 0; i < rule.count; ++i) {
            if (made[i].failed()) return *problem = std::move(made[i]), false;
            if (!push(rule.ops[i], std::move(made[i]))) return false;
        }
        return true;
    }

    // Whether it has an item for each row, and can be computed: then nobody needs it to be.
    bool adds_rows(tal_t* tree) {
        if (is_column(tree, scope->source) || (tree->type == -TAL_SYM && tal_sym_text(tree->i64) == "i")) return true;
        const int step = scope->source.rows < q_few_rows ? expression::refused : q_add_step(*program, tree, *scope);
        return step >= 0 && !program->is_constant(step);
    }

    bool add_in_place(const total& known, bool alone) {
        if (known.args.size() != 1) return false;
        tal_t* tree = known.args[0];
        if (known.rule->ops[0] == agg::count) return adds_rows(tree) && push(agg::count, ref());
        ref column;
        int step = expression::refused;
        if (is_column(tree, scope->source)) {
            column = *scope->source.column(tree->i64);
            if (scope->scan()) program->column(column); // read together with those of the conditions
        } else {
            if (scope->source.rows < q_few_rows) return false;
            step = q_add_step(*program, tree, *scope);
            if (step < 0 || program->is_constant(step)) return false;
            column = program->vector_of(step, 0);
            if (column.failed()) return false;
            if (program->may_have_nulls(step)) column->attrs |= TAL_ATTR_HAS_NULLS;
        }
        return is_collection(column) && (alone || is_computable(column->type)) &&
               push(known.rule->ops[0], std::move(column), {}, step);
    }

    bool push(agg op, ref column, ref other = {}, int step = expression::refused) {
        aggregate a{op, column, 1, other, step};
        if (!aggregate_admits(a)) return false;
        if (op == agg::distinct && has_atoms(column)) return false;
        aggregates.push_back(a);
        columns.push_back(other ? tal_list_of(std::move(column), std::move(other)) : std::move(column));
        return true;
    }

    // Vectors that stand for themselves within a phrase.
    static bool is_computable(int8_t type) {
        return type > 0 && type <= TAL_TIME && type != TAL_SYM && type != TAL_CHARV;
    }

    q_scope* scope = nullptr;
    reading from = reading::packed;
    expression own, *program = &own;
    std::vector<tal_t*> taken; // by phrase, null for those that the engine does not know
    std::vector<aggregate> aggregates;
    std::vector<ref> columns;
};

// What a phrase gives for each row of the table, or for each in force.
ref key_column(tal_t* phrase, q_scope& scope, reading from) {
    if (from == reading::packed) return scope.eval_column(phrase);
    if (is_column(phrase, scope.source)) return *scope.source.column(phrase->i64);
    expression steps;
    const int step = q_add_step(steps, phrase, scope);
    return step < 0 || steps.is_constant(step) ? ref() : evaluate(steps, step, row_set::all(scope.source.rows));
}

// All of it by the engine; `values` stays as it was where that cannot be.
failure answer_by_engine(const q_phrases& phrases, const q_phrases& by, q_scope& scope, std::vector<ref>* keys,
                         std::vector<ref>* values) {
    // Keys are computed for the whole table only where most of it is in force.
    const bool plain_keys = std::ranges::all_of(by, [&](const ref& p) { return is_column(p, scope.source); });
    for (reading from : {reading::table, reading::packed}) {
        if (from == reading::table && !plain_keys &&
            (scope.source.rows < q_few_rows || scope.count() < scope.source.rows / 4))
            continue;
        engine_phrases known;
        if (failure problem = known.open(phrases, scope, from)) return problem;
        if (!known.has_all()) continue;
        // Conditions may be tested on the way, if that leaves any row.
        row_scan* const scan = from == reading::table && plain_keys && known.add_up() ? scope.scan() : nullptr;
        if (!scan && scope.count() == 0) return {};
        std::vector<ref> columns;
        std::vector<tal_t*> key;
        for (const ref& phrase : by) {
            columns.push_back(key_column(phrase, scope, from));
            if (!columns.back()) break;
            if (columns.back().failed()) return std::move(columns.back());
            if (from == reading::packed && q_count(columns.back()) != scope.count()) return {};
            key.push_back(columns.back());
        }
        if (key.size() < by.size()) continue;
        if (scan) {
            if (failure problem = known.run(key.data(), int(key.size()), row_set::all(scope.source.rows), keys, values,
                                            nullptr, scan))
                return problem;
            if (!keys->empty() && q_count(keys->front())) return {};
            keys->clear();
            *values = std::vector<ref>(phrases.size());
            if (scope.count() == 0) return {};
        }
        const row_set everything = row_set::all(scope.count());
        const row_set& rows = from == reading::table ? scope.rows() : everything;
        return known.run(key.data(), int(key.size()), rows, keys, values);
    }
    return {};
}

} // namespace

bool q_query_plain = false;
int64_t q_few_rows = 4096;

std::optional<ref> q_by_aggregate(tal_t* phrase, q_scope& scope, const q_groups& groups) {
    if (q_query_plain || groups.count() == 0) return std::nullopt;
    engine_phrases known;
    if (failure problem = known.open(q_phrase_alone(phrase), scope, reading::packed, true)) return problem;
    if (!known.has_all()) return std::nullopt;
    std::vector<ref> value(1);
    tal_t* number = groups.numbers.group;
    if (failure problem = known.run(&number, 1, row_set::all(scope.count()), nullptr, &value, number)) return problem;
    if (!value[0]) return std::nullopt;
    return std::move(value[0]);
}

std::optional<ref> q_total(tal_t* phrase, q_scope& scope) {
    if (q_query_plain || scope.source.is_dict() || scope.source.rows < q_few_rows) return std::nullopt;
    if (phrase->type != TAL_LIST) return std::nullopt;
    const total known = total_of(phrase, scope.source);
    if (known && known.args.size() == 1 && is_column(known.args[0], scope.source) && !scope.scan() &&
        scope.rows().is_all())
        return std::nullopt; // the word itself
    engine_phrases aggregates;
    if (failure problem = aggregates.open(q_phrase_alone(phrase), scope, reading::table)) return problem;
    if (!aggregates.has_all()) return std::nullopt;
    std::vector<ref> value(1);
    row_scan* const scan = aggregates.add_up() ? scope.scan() : nullptr;
    const row_set everything = row_set::all(scope.source.rows);
    const row_set& rows = scan ? everything : scope.rows();
    if (!rows.count()) return std::nullopt;
    if (failure problem = aggregates.run(nullptr, 0, rows, nullptr, &value, nullptr, scan)) return problem;
    if (scan) scope.rows(); // all of them were tested: the next phrase finds the marks
    if (!value[0] || value[0].failed()) return value[0] ? std::optional(std::move(value[0])) : std::nullopt;
    if (!value[0]->len) return std::nullopt; // no row was left
    return q_item(value[0], 0);
}

failure q_by_columns(const q_phrases& phrases, const q_phrases& by, q_scope& scope, std::vector<ref>* keys,
                     std::vector<ref>* values) {
    values->resize(phrases.size());
    bool engine = !q_query_plain && !scope.source.is_dict();
    if (engine) {
        if (failure problem = answer_by_engine(phrases, by, scope, keys, values)) return problem;
        if (!keys->empty()) return {};
    }
    q_groups groups;
    const bool only_count =
        engine && std::ranges::all_of(phrases, [&](const ref& p) { return counts_rows(p, scope.source); });
    if (failure problem = groups.open(by, scope, only_count)) return problem;
    if (engine && groups.count() > 0) {
        engine_phrases known;
        if (failure problem = known.open(phrases, scope, reading::packed)) return problem;
        if (failure problem = known.run(groups.numbers, values)) return problem;
    }
    for (size_t k = 0; k < phrases.size(); ++k) {
        ref& column = (*values)[k];
        if (!column) column = by_group(phrases[k], scope, groups);
        if (column.failed()) return std::move(column);
    }
    *keys = std::move(groups.keys);
    return {};
}
