// `(f;values) fby keys`: f of each group's values, in every row of the group.
#include "qlang/query/fby.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/ops/group_items.h"
#include "qlang/ops/til_and_fills.h"
#include "qlang/query/engine_phrases.h"
#include "qlang/query/few_groups.h"
#include "qlang/query/scope.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/function_values.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"

namespace {

// Places a group's results, one for each of its rows, where the rows are.
ref put_back(tal_t* results, tal_t* group_rows, int64_t n) {
    // Both lists are joined in the same order, so item i of the joined values belongs to row
    // rows[i], and `from` turns that round. With group rows (0 2;1) and results (a b;c), the rows
    // join to 0 2 1, `from` is 0 2 1 and the answer is a c b.
    ref values = q_raze(results), rows = q_raze(group_rows);
    if (values.failed() || rows.failed()) return values.failed() ? std::move(values) : std::move(rows);
    if (!is_collection(values) || values->len != n) return q_err(Q_ERR_LENGTH);
    buffer<int64_t> from(n);
    if (!from) return q_err(Q_ERR_WSFULL);
    for (int64_t i = 0; i < n; ++i) from[tal_data<int64_t>(rows)[i]] = i;
    return gather(values, from.get(), n);
}

// What the engine finds for all groups at once, as an item for each row: `sums`, {max[x]-min x}, {x>2*avg x}.
class items_of_groups {
public:
    // Nothing for others, and where that fails: a group tells best why. With `later` they may be worked out as they are read,
    // as long as this is there.
    std::optional<ref> find(tal_t* f, tal_t* values, tal_t* keys, bool later) {
        if (!is_collection(values)) return std::nullopt;
        const std::vector<tal_t*> columns = q_type_is_table(keys) ? q_table_columns(keys) : std::vector{keys};
        const int64_t n = values->len, name = tal_sym_intern(" values");
        // The call is dressed up as the phrase `f column` over a table of one column, so that what
        // answers a query's phrases can answer it, too.
        const ref phrase = tal_list_of(share(f), tal_sym(name)),
                  table = tal_table_add_col(tal_table_new(1), name, values);
        if (table.failed() || source.open(table) || groups.open(columns, n)) return std::nullopt;
        scope.emplace(source, row_set::all(n));
        std::optional<ref> known = q_by_aggregate(phrase, *scope, groups, later ? &column : nullptr);
        if (!known) known = q_by_neighbours(phrase, *scope, groups);
        // A stop is passed on as it is. Other failures become nothing, so that the caller goes on
        // to ask group by group and reports what it meets there.
        return known && known->failed() && !q_err_is(*known, Q_ERR_STOP) ? std::nullopt : std::move(known);
    }

private:
    q_source source;
    q_groups groups;
    std::optional<q_scope> scope;
    // With `later` the result may still read its items from here, so this object has to outlive
    // what `find` gives.
    computed_column column;
};

// What a word says of the groups of few rows.
std::optional<ref> in_few_rows(tal_t* word, tal_t* values, tal_t* keys) {
    if (q_query_plain || !q_is_builtin(word) || !tal_is_vector(values) || values->len > few_groups::most)
        return std::nullopt;
    std::vector<ref> columns;
    for (tal_t* key : q_type_is_table(keys) ? q_table_columns(keys) : std::vector{keys}) columns.push_back(share(key));
    few_groups groups;
    // No keys are asked for, so the groups stay in the order they are met; that is enough where
    // answers go back to the rows.
    if (!groups.open(columns, values->len)) return std::nullopt;
    ref found = groups.by_row(word_of_groups(word, share(values)));
    return found ? std::optional(std::move(found)) : std::nullopt;
}

const q_group_rule* rule_of(const tal_t* f) {
    // Rules with several ops are turned down, because totals_by_group reads ops[0] alone and hands
    // back a single column of totals.
    const q_op_row* const word = q_registry_row_of(f, 1);
    return word && word->monadic.by_group.count == 1 ? &word->monadic.by_group : nullptr;
}

// What the number of a row stands for where there are no values.
agg of_rows(agg op) { return op == agg::first ? agg::first_row : op == agg::last ? agg::last_row : op; }

// What a word that the engine knows says of each group of some rows, and which of them each row belongs to. Null for others.
ref totals_by_group(tal_t* f, tal_t* values, tal_t* keys, const row_set& rows, row_groups* numbers,
                    narrow_numbers* narrow = nullptr) {
    const int64_t n = q_count(keys);
    const q_group_rule* const rule = rule_of(f);
    if (q_query_plain || !n || !rule) return ref();
    // A rule with `columns` makes the column to aggregate from the values; otherwise the values
    // themselves are aggregated. Without values the column stays null and the op works on row
    // numbers.
    ref column = rule->columns || !values ? ref() : share(values);
    if (rule->columns && values) rule->columns(&values, &column);
    if (column.failed()) return column;
    const std::vector<tal_t*> columns = q_type_is_table(keys) ? q_table_columns(keys) : std::vector{keys};
    const aggregate wanted{values ? rule->ops[0] : of_rows(rule->ops[0]), column};
    if (!aggregate_admits(wanted) ||
        number_groups(columns.data(), int(columns.size()), n, nullptr, numbers, narrow) != TAL_OK)
        return ref();
    // The rows are aggregated by their group's number, not by the keys, so the first column that
    // comes back tells which groups were met.
    tal_t* group = numbers->group;
    const std::optional<ref> got = aggregate_by(&group, 1, &wanted, 1, rows);
    if (!got || got->failed()) return got ? got->share() : ref();
    tal_t *const met = tal_items(*got)[0], *const totals = tal_items(*got)[1];
    // When every group was met the totals are used as they stand, which relies on them coming in
    // the order of the group numbers.
    if (met->len == numbers->count) return share(totals);
    // `rows` may leave out whole groups, yet totals are looked up by group number. With 4 groups
    // of which 1 and 3 were met, `place` is -1 0 -1 1.
    buffer<int64_t> place(numbers->count); // nobody asks for the others
    if (!place) return tal_oom();
    std::fill_n(place.get(), numbers->count, -1);
    for (int64_t i = 0; i < met->len; ++i) place[tal_data<int32_t>(met)[i]] = i;
    return gather(totals, place.get(), numbers->count);
}

} // namespace

// The tree has to be fby, a pair and the keys, where the pair is itself a call of enlist on f and
// the items. Anything else leaves `f` null, which makes the call false.
q_fby_call::q_fby_call(const tal_t* phrase, const q_source& source) {
    const q_op_row* const word = q_word_of(phrase, source);
    tal_t* const pair = word && phrase->len == 3 && word->calls(q_fby) ? tal_items(phrase)[1] : nullptr;
    const q_op_row* const list =
        pair && pair->type == TAL_LIST && pair->len == 3 ? q_registry_row_of(tal_items(pair)[0], 1) : nullptr;
    if (!list || list->monadic.fv != q_enlist_all) return;
    f = tal_items(pair)[1], items = tal_items(pair)[2], by = tal_items(phrase)[2];
}

bool q_knows_rows(const tal_t* f) {
    const q_group_rule* const rule = rule_of(f);
    // True where of_rows swaps the op for one on row numbers, and for `count`, which needs no
    // items.
    return rule && (of_rows(rule->ops[0]) != rule->ops[0] || rule->ops[0] == agg::count);
}

int q_add_fby(expression* e, tal_t* f, tal_t* values, tal_t* keys, const row_set& rows, std::shared_ptr<void>* kept) {
    const int64_t n = q_count(keys);
    // Refusing is no error: short keys, atoms and values of another length are left to q_fby,
    // which also tells what is wrong with them.
    if (!q_iterates(keys) || n < q_few_rows || (values && (!is_collection(values) || values->len != n)))
        return expression::refused;
    struct known {
        narrow_numbers narrow;
        row_groups numbers;
    };
    // The step reads the group numbers after this function has returned, so they live on the heap
    // and `kept` owns them.
    const auto groups = std::make_shared<known>();
    *kept = groups;
    const ref totals = totals_by_group(f, values, keys, rows, &groups->numbers, &groups->narrow);
    if (totals) return totals.failed() ? expression::refused : e->at(totals, e->column(groups->numbers.group));
    // items_of_groups works on all rows of the table, so it can't stand in where a condition has
    // already left some out.
    if (!values || !rows.is_all()) return expression::refused;
    // The pair keeps the column beside the object that may compute it. The column is its second
    // member and so is destroyed first, while its source still exists.
    const auto items = std::make_shared<std::pair<items_of_groups, ref>>();
    *kept = items;
    std::optional<ref> found = items->first.find(f, values, keys, true);
    if (!found || found->failed() || (*found)->len != n) return expression::refused;
    items->second = std::move(*found);
    return e->column(items->second);
}

ref q_fby(tal_t* x, tal_t* keys) {
    if (x->type != TAL_LIST || x->len != 2 || !tal_items(x)[0] || !tal_items(x)[1]) return q_err(Q_ERR_TYPE);
    tal_t *f = tal_items(x)[0], *values = tal_items(x)[1];
    int64_t n = q_count(keys);
    if (!q_iterates(keys) || !q_iterates(values)) return q_err(Q_ERR_TYPE);
    if (q_count(values) != n) return q_err(Q_ERR_LENGTH);

    // From here on the ways are tried from the narrowest to the one that takes any f. Nothing from
    // a way means trying the next, but a failure from totals_by_group is final.
    if (std::optional<ref> few = in_few_rows(f, values, keys)) return std::move(*few);
    row_groups numbers;
    if (const ref totals = totals_by_group(f, values, keys, row_set::all(n), &numbers)) {
        return totals.failed() ? totals.share() : gather(totals, numbers.numbers(), n);
    }
    if (!q_query_plain && n >= q_few_rows) {
        if (std::optional<ref> known = items_of_groups().find(f, values, keys, false)) return std::move(*known);
    }
    ref groups = q_group(keys);
    if (groups.failed()) return groups;
    tal_t* rows = tal_dict_vals(groups);
    q_results results(rows->len);
    // `cells` stays true while each result is an atom or a text, `by_row` while each is a list as
    // long as its group.
    bool cells = true, by_row = true; // a string is one cell, unless each group's has an item for each of its rows
    for (int64_t g = 0; g < rows->len; ++g) {
        ref part = q_index_at(values, &tal_items(rows)[g], 1);
        if (part.failed()) return part;
        ref value = q_apply1(f, part);
        const bool list = value && q_iterates(value);
        cells &= !list || value->type == TAL_CHARV;
        by_row &= list && q_count(value) == q_count(part);
        if (!results.add(std::move(value))) break;
    }
    // A list that is no text has to be laid out by row, and put_back checks the length. Texts are
    // laid out so only if all fit: "ab" and "cde" for groups of 2 and 3 rows give a letter to each
    // row, but for two groups of 3 rows each row gets its group's whole text. Without groups
    // `by_row` proves nothing, hence the test of the length.
    const bool one_by_row = !cells || (by_row && rows->len);
    ref all = one_by_row ? results.done_as_list() : results.done();
    if (all.failed()) return all;
    if (one_by_row) return put_back(all, rows, n);
    buffer<int64_t> from(n);
    if (!from) return q_err(Q_ERR_WSFULL);
    // One value for each group: a row's place in `all` is the number of its group.
    for (int64_t g = 0; g < rows->len; ++g) {
        for (int64_t row : items<int64_t>(tal_items(rows)[g])) from[row] = g;
    }
    return n ? gather(all, from.get(), n) : std::move(all);
}
