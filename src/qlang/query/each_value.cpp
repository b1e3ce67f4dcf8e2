// `{exec sum v from t where s=x}each symbols`: the same question about each of many values is one query by groups, which
// reads the table once. `select` makes a table of one row for each.
#include <algorithm>

#include "ops/index/attributes.h"
#include "ops/rows/gather.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/behaviour/search.h"
#include "qlang/query/engine_phrases.h"
#include "qlang/query/phrase_steps.h"
#include "qlang/query/select.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/queries.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"

namespace {

constexpr int64_t worth_it = 16; // values; fewer are asked for one by one

bool is_equality(const tal_t* tree) {
    const q_op_row* row =
        tree && tree->type == TAL_LIST && tree->len == 3 ? q_registry_row_of(tal_items(tree)[0], 2) : nullptr;
    return row && row->dyadic.op == tal_op::eq;
}

// Names in `tree`, whatever they stand for.
bool names(const tal_t* tree, int64_t name) {
    if (!tree || tree->type == -TAL_SYM) return tree && tree->i64 == name;
    return tree->type == TAL_LIST &&
           std::any_of(tal_items(tree), tal_items(tree) + tree->len, [=](auto* part) { return names(part, name); });
}

// Groups agree with `=` about them.
bool is_exact(const tal_t* values) {
    if (!tal_is_vector(values) || values->type > TAL_TIME || values->type == TAL_DATETIME) return false;
    const type_class cls = type_infos[values->type].cls;
    return cls != type_class::real && cls != type_class::character && cls != type_class::guid;
}

// A function whose one expression is `exec phrase from t where column=x`, or `select` with such phrases, and other conditions
// about single rows.
class question {
public:
    explicit question(const tal_t* f) {
        const tal_t *params = q_slot(f, Q_LAM_PARAMS), *locals = q_slot(f, Q_LAM_LOCALS), *body = q_slot(f, Q_LAM_BODY);
        if (q_fn_is_restricted(f) || q_slot(f, Q_LAM_PTYPES) || q_slot(f, Q_LAM_NS) || !params || params->len != 1 ||
            (locals && locals->len != 1) || body->len != 1)
            return;
        const tal_t* const call = tal_items(body)[0];
        if (!call || call->type != TAL_LIST || call->len != 5) return;
        tal_t* const* const part = tal_items(call);
        const auto quoted = [&](int k) {
            return part[k] && part[k]->type == TAL_LIST && part[k]->len == 1 ? tal_items(part[k])[0] : nullptr;
        };
        const q_op_row* const word = q_registry_operand_row(part[0]);
        const int64_t x = tal_sym_at(params, 0);
        const bool selects =
            part[3] && part[3]->type == -TAL_B8 && !part[3]->i64 && part[4] && part[4]->type == TAL_DICT;
        tal_t *const conditions = quoted(2), *const asked = selects ? part[4] : quoted(4);
        if (!word || !word->is("?") || !part[1] || part[1]->type != -TAL_SYM || part[1]->i64 == x || !conditions ||
            conditions->type != TAL_LIST || !part[3] || !asked || (!selects && !q_is_empty_clause(part[3])))
            return;
        tal_t* const table = q_env_peek(part[1]->i64);
        if (!table || table->type != TAL_TABLE || source.open(table) || source.rows < q_few_rows || source.has(x))
            return;
        for (const ref& total : selects ? q_phrases_of(tal_dict_vals(asked)) : q_phrase_alone(asked))
            if (!q_is_made_of_totals(total, source) || names(total, x)) return;
        for (tal_t* condition : std::span(tal_items(conditions), size_t(conditions->len))) {
            bool reads = false;
            if (!names(condition, x) && q_is_itemwise(condition, source, &reads) && reads) {
                others.push_back(share(condition));
                continue;
            }
            if (column || !is_equality(condition)) return;
            tal_t* const* const side = tal_items(condition) + 1;
            const bool left = q_is_column(side[0], source);
            if (!q_is_column(side[!left], source) || !side[left] || side[left]->type != -TAL_SYM ||
                side[left]->i64 != x)
                return;
            column = side[!left];
        }
        phrase = column ? asked : nullptr;
        whole = part[3];
    }
    explicit operator bool() const { return phrase != nullptr; }

    // Of the rows with such values: by value, or of all of them.
    ref ask(const ref& values, bool by_value) const {
        ref conditions =
            tal_list_push(tal_list_new(1), tal_list_of(share(q_registry_lookup_name("in", 2)), share(column),
                                                       tal_list_push(tal_list_new(1), values.share())));
        for (const ref& condition : others) conditions = tal_list_append(std::move(conditions), condition);
        if (conditions.failed()) return tal_oom();
        tal_t* args[] = {source.value, conditions, by_value ? column : whole, phrase};
        return q_select(args, 4);
    }
    int8_t type() const { // of the values that rows may have
        const int8_t own = tal_table_get_col(source.value, column->i64)->type;
        return own == TAL_ENUM ? int8_t(TAL_SYM) : own;
    }

private:
    q_source source;
    tal_t *column = nullptr, *phrase = nullptr, *whole = nullptr; // the last is `by` where there are no groups
    std::vector<ref> others;
};

// `{x[`v]+x`w}each t`: an expression of the columns needs no record of any row.
std::optional<ref> of_each_row(const tal_t* f, tal_t* table) {
    q_source source;
    if (tal_table_nrows(table) < q_few_rows || q_query_plain || source.open(table)) return std::nullopt;
    const row_set all = row_set::all(source.rows);
    q_scope scope(source, all.share());
    expression e;
    const int step = q_add_each_row(e, f, scope);
    if (step < 0 || e.is_constant(step) || !e.can_be_column(step)) return std::nullopt;
    const ref answers = evaluate(e, step, all);
    return answers.failed() ? answers.share() : without_attributes(answers); // where they are a column as it is
}

// A table for each place: that row of `rows`, or `nothing` behind its last.
std::optional<ref> row_tables(tal_t* rows, std::span<const int64_t> places, const ref& nothing) {
    const int64_t n = tal_table_nrows(rows);
    for (const tal_t* column : q_table_columns(rows))
        if (!tal_is_vector(column) || column->type > TAL_TIME) return std::nullopt;
    q_results tables(std::ssize(places));
    for (const int64_t place : places) {
        const auto at_place = [&](tal_t* column) { return gather(column, &place, 1); };
        if (!tables.add(place == n ? nothing.share() : map_columns(rows, at_place))) break;
    }
    return tables.done();
}

std::optional<ref> query_of_each(const tal_t* f, tal_t* given) {
    if (given->type == TAL_TABLE) return of_each_row(f, given);
    if (given->len < worth_it || q_query_plain) return std::nullopt;
    const q_hidden_locals top_level;
    const question asked(f);
    const ref values = asked ? q_enum_plain(given) : ref();
    if (!values || values.failed() || !is_exact(values) || asked.type() != values->type) return std::nullopt;
    const ref found = asked.ask(values, true);
    if (q_err_is(found, Q_ERR_STOP)) return found.share();
    if (found.failed() || found->type != TAL_DICT) return std::nullopt;
    tal_t* const of_groups = tal_dict_keys(found); // a table where the phrases have names
    const ref keys = q_enum_plain(of_groups->type == TAL_TABLE ? tal_table_get_col_idx(of_groups, 0) : of_groups),
              places = keys.failed() ? keys.share() : q_search_find(keys, values);
    ref answers = share(tal_dict_vals(found));
    if (places.failed() || places->type != TAL_I64) return std::nullopt;
    const std::span<const int64_t> place = items<int64_t>(places);
    ref nothing;
    if (std::ranges::find(place, keys->len) != place.end()) { // a value that no row has
        nothing = asked.ask(tal_vec_like(values, 0), false);
        if (nothing.failed()) return std::nullopt;
    }
    if (answers->type == TAL_TABLE) return row_tables(answers, place, nothing);
    if (!tal_is_vector(answers) || answers->type > TAL_TIME) return std::nullopt;
    if (nothing) {
        if (nothing->type != -answers->type) return std::nullopt;
        answers = q_join(answers, nothing);
        if (answers.failed()) return std::nullopt;
    }
    return gather(answers, place.data(), std::ssize(place));
}

[[maybe_unused]] const bool installed = (q_query_of_each = query_of_each, true);

} // namespace
