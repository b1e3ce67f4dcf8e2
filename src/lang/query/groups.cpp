// Aggregates that the engine knows are found for all groups in one pass (ops/groups/aggregate.h). With anything else
// among the outputs each row gets the number of its group first, and a phrase is called with the rows of each.
#include "lang/query/groups.h"
#include "interpreter/results.h"

#include <algorithm>

#include "lang/values.h"
#include "ops/rows/gather.h"
#include "ops/totals/totals.h"
#include "vec/sym.h"

namespace {

constexpr std::pair<std::string_view, agg> total_words[] = {
    {"sum", agg::sum},     {"prod", agg::prd}, {"min", agg::min},     {"max", agg::max},
    {"count", agg::count}, {"avg", agg::avg},  {"first", agg::first}, {"last", agg::last},
    {"med", agg::med},     {"dev", agg::dev},  {"dev_pop", agg::dev}, {"stddev_pop", agg::dev},
    {"stddev", agg::sdev}, {"var", agg::svar}, {"var_pop", agg::var}, {"pearson_corr", agg::cor},
    {"top", agg::top},     {"bot", agg::bot},
};

std::string_view called(const tal_t* form) {
    if (const tal_t* word = word_of_call(form)) return tal_fn_name(word);
    const tal_t* head = form->type == TAL_LIST && form->len > 1 ? tal_items(form)[0] : nullptr;
    const bool unbound = head && head->type == -TAL_SYM && !tal_env_get(head->i64);
    return unbound && tal_sym_text(head->i64) == "prod" ? "prod" : ""; // only queries know it
}

bool takes_k(agg op) { return op == agg::top || op == agg::bot; }

// The word before "by", as messages have it.
std::string place_of(const talric_query& query) { return std::string(query.word) + (query.by ? " by" : ""); }

failure check_total(const talric_query& query, const tal_t* form) {
    const std::string word(called(form)), place = place_of(query);
    if (word == "pearson_corr" && form->len < 3)
        return tal_error("arity", "%s: cor aggregation requires two column arguments", place.c_str());
    if (!query.by || (word != "top" && word != "bot")) return {};
    if (form->len < 3) return tal_error("arity", "%s: top/bot aggregation requires a K argument", place.c_str());
    const tal_t* k = tal_items(form)[2];
    if (k->type != -TAL_I64 && k->type != -TAL_I32) return tal_error("type", "top/bot K must be integer literal");
    const int64_t n = k->type == -TAL_I64 ? k->i64 : k->i32;
    if (n < 1) return tal_error("range", "top/bot K must be >= 1");
    return n > 1024 ? failure(tal_error("range", "top/bot K capped at 1024")) : failure();
}

} // namespace

bool as_total(tal_t* form, engine_total* out) {
    if (talric_query_plain) return false;
    const std::string_view word = called(form);
    const auto* known = std::find_if(std::begin(total_words), std::end(total_words),
                                     [&](const auto& total) { return total.first == word; });
    if (known == std::end(total_words)) return false;
    tal_t** args = tal_items(form) + 1;
    const int64_t wanted = known->second == agg::cor || takes_k(known->second) ? 2 : 1;
    if (form->len - 1 != wanted) return false;
    *out = {known->second, {args[0]}};
    if (known->second == agg::cor) out->arguments[1] = args[1];
    if (takes_k(known->second)) out->k = args[1]->type == -TAL_I64 ? args[1]->i64 : args[1]->i32;
    if (known->second == agg::count && called(args[0]) == "distinct" && args[0]->len == 2)
        *out = {agg::distinct, {tal_items(args[0])[1]}};
    return true;
}

// The same, where groups may look at the values of all rows.
static bool as_total(const talric_query& query, tal_t* form, engine_total* out) {
    return as_total(form, out) &&
           (!query.by || std::ranges::all_of(out->arguments, [](tal_t* x) { return !x || is_same_in_groups(x); }));
}

static int64_t total_name(size_t i) { return tal_sym_intern("total " + std::to_string(i)); }

// A part of an output as it is over the totals; absent when it needs more than them.
ref outputs_of_totals::part(const talric_query& query, tal_t* form) {
    engine_total total;
    if (as_total(query, form, &total)) {
        if (takes_k(total.op)) return ref();
        totals.push_back(total);
        return tal_sym(total_name(totals.size() - 1));
    }
    if (tal_is_atom(form)) return form->type != -TAL_SYM ? share(form) : ref();
    const tal_t* word = word_of_call(form);
    if (!works_by_row(word)) return ref();
    if (tal_stack_is_short()) return tal_error("limit", "eval depth exceeded");
    ref made = tal_list_append(tal_list_new(form->len), const_cast<tal_t*>(word));
    for (int64_t i = 1; i < form->len && !made.failed(); ++i) {
        ref one = part(query, tal_items(form)[i]);
        if (!one || one.failed()) return one;
        made = tal_list_push(std::move(made), std::move(one));
    }
    return made;
}

failure outputs_of_totals::open(const talric_query& query) {
    for (const named_form& output : query.outputs) {
        if (failure problem = query.at(output.form, check_total(query, output.form))) return problem;
        ref& form = forms.emplace_back();
        const size_t before = totals.size();
        engine_total total;
        if (as_total(query, output.form, &total)) {
            totals.push_back(total);
            form = tal_i64(int64_t(before));
        } else if (!talric_query_plain && output.form->type == TAL_LIST) {
            form = part(query, output.form);
            if (form.failed()) return std::move(form);
            if (totals.size() == before) form = ref();
        }
        if (!form) totals.resize(before);
    }
    return {};
}

bool outputs_of_totals::are_all() const {
    return std::all_of(forms.begin(), forms.end(), [](const ref& form) { return bool(form); });
}

failure outputs_of_totals::read(const talric_query& query, std::vector<ref>&& found, std::vector<ref>* values) const {
    ref table;
    for (size_t i = 0; i < forms.size(); ++i) {
        if (!forms[i]) continue;
        ref& value = (*values)[i];
        if (forms[i]->type == -TAL_I64) {
            value = found[size_t(forms[i]->i64)].share();
            continue;
        }
        if (!table) {
            std::vector<int64_t> names;
            for (size_t k = 0; k < found.size(); ++k) names.push_back(total_name(k));
            table = table_of(names, found);
            if (table.failed()) return table;
        }
        query_rows groups(table);
        value = query.at(query.outputs[i].form, groups.value(query, forms[i]));
        if (value.failed()) return std::move(value);
    }
    return {};
}

failure total_arguments::open(const talric_query& query, query_rows& rows, const std::vector<engine_total>& totals) {
    for (const engine_total& total : totals) {
        for (tal_t* form : total.arguments) {
            argument& made = arguments.emplace_back(argument{form});
            if (!form || names_column(rows.table, form)) continue;
            made.part = &parts.emplace_back(query, rows);
            if (failure problem = made.part->open(form)) return problem;
            made.step = made.part->add_to(computed);
            if (made.step >= 0 && computed.is_constant(made.step)) made.step = expression::refused;
            in_table = in_table && made.step >= 0 && total.op != agg::cor;
        }
    }
    return {};
}

failure total_arguments::read(query_rows& rows, bool from_table) {
    for (const argument& a : arguments) {
        ref& column = columns.emplace_back();
        steps.push_back(from_table ? a.step : expression::refused);
        if (!a.form) continue;
        if (!a.part) {
            column = from_table ? share(tal_table_get_col(rows.table, a.form->i64)) : rows.column(a.form->i64);
        } else if (from_table) { // no items: it says how they are
            column = computed.vector_of(a.step, 0);
            if (!column.failed() && computed.may_have_nulls(a.step)) column->attrs |= TAL_ATTR_HAS_NULLS;
        } else {
            column = a.step >= 0 ? evaluate(computed, a.step, rows.rows()) : a.part->value();
            if (tal_is_vector(column) && column->len == 1) column = collection_elem(column, 0);
            if (tal_is_atom(column)) column = column_of(std::move(column), rows.count()); // it stands in every row
        }
        if (column.failed()) return std::move(column);
        if (from_table) continue;
        are_columns = are_columns && is_collection(column) && column->len == rows.count();
    }
    return {};
}

failure as_aggregates(const talric_query& query, const std::vector<engine_total>& totals,
                      const total_arguments& arguments, std::vector<aggregate>* out) {
    for (size_t i = 0; i < totals.size(); ++i) {
        tal_t *x = arguments.columns[2 * i], *y = arguments.columns[2 * i + 1];
        if (x && is_refused(totals[i].op, x->type))
            return query.at(totals[i].arguments[0], tal_error("type", "%s: aggregation does not admit input type %s",
                                                              place_of(query).c_str(), type_name(x)));
        out->push_back({totals[i].op, x, totals[i].k, y, arguments.steps[2 * i]});
    }
    return {};
}

// A total where no row is left.
static ref total_of_none(const aggregate& a) {
    if (a.op == agg::count || a.op == agg::distinct) return tal_i64(0);
    ref none = tal_vec_like(a.column, 0);
    if (none.failed() || takes_k(a.op)) return none;
    if (a.op == agg::sum) return sum_fn(none);
    if (a.op == agg::first || a.op == agg::last) return first_fn(none);
    const int8_t type = a.op == agg::prd ? prd_fn(none)->type : int8_t(-aggregate_type(a.op, a.column->type));
    return tal_typed_null(type ? type : -TAL_F64);
}

failure find_totals(const talric_query& query, const std::vector<engine_total>& totals, const std::vector<tal_t*>& keys,
                    const total_arguments& arguments, const row_set& rows, bool* done, totals_by_key* out) {
    std::vector<aggregate> wanted;
    if (failure problem = as_aggregates(query, totals, arguments, &wanted)) return problem;
    if (keys.empty() && rows.count() == 0) {
        for (const aggregate& a : wanted) out->values.push_back(column_of(total_of_none(a), 1));
        *done = true;
        return {};
    }
    return find_totals(keys, wanted, rows, &arguments.computed, done, out);
}

// ---- keys --------------------------------------------------------------------------------------------------

namespace {

struct group_key {
    int64_t name;
    ref column; // at the rows in force; absent for a column of the table
};

failure no_key_column(const talric_query& query) {
    return tal_error("domain", "%s: group key column not found", place_of(query).c_str());
}

// The name of an expression's column: the last name in it.
int64_t name_of(const tal_t* form) {
    if (form->type == -TAL_SYM) return form->i64;
    for (int64_t i = form->type == TAL_LIST ? form->len : 0; i-- > 1;) {
        const tal_t* item = tal_items(form)[i];
        if (item->type == -TAL_SYM) return item->i64;
    }
    return tal_sym_intern("key");
}

failure add_expression(const talric_query& query, query_rows& rows, int64_t name, tal_t* form, const char* refusal,
                       std::vector<group_key>* keys) {
    ref value = rows.value(query, form);
    if (value.failed()) return value;
    if (!is_collection(value) || value->len != rows.count()) return tal_error("length", "%s", refusal);
    keys->push_back({name, std::move(value)});
    return {};
}

failure keys_of_dict(const talric_query& query, query_rows& rows, std::vector<group_key>* keys) {
    const tal_t *names = tal_dict_keys(query.by), *forms = tal_dict_vals(query.by);
    if (names->len < 1 || names->len > query_columns_max) return tal_error("domain", "by-dict must have 1..16 keys");
    if (names->type != TAL_SYM) return tal_error("domain", "by-dict key must be a symbol name");
    for (int64_t i = 0; i < names->len; ++i) {
        const int64_t name = tal_sym_at(names, i);
        tal_t* form = tal_items(forms)[i];
        if (std::any_of(keys->begin(), keys->end(), [name](const group_key& k) { return k.name == name; }))
            return tal_error("domain", "by-dict has duplicate key");
        const bool column = tal_table_find_col(rows.table, name) >= 0;
        if (column && form->type == -TAL_SYM && form->i64 == name) {
            keys->push_back({name});
            continue;
        }
        if (column) return tal_error("domain", "by-dict alias shadows an existing input column");
        if (failure problem = add_expression(query, rows, name, form, "by-dict val must be a column vector", keys))
            return problem;
    }
    return {};
}

failure keys_of(const talric_query& query, query_rows& rows, std::vector<group_key>* keys) {
    tal_t* by = query.by;
    if (by->type == TAL_DICT) return keys_of_dict(query, rows, keys);
    if (by->type == -TAL_SYM && names_column(rows.table, by)) return keys->push_back({by->i64}), failure();
    if (by->type == TAL_SYM) {
        if (by->len < 1 || by->len > query_columns_max)
            return tal_error("domain", "eval-level multi-key groupby requires 1..16 keys");
        for (int64_t i = 0; i < by->len; ++i) {
            keys->push_back({tal_sym_at(by, i)});
            if (tal_table_find_col(rows.table, keys->back().name) < 0) return no_key_column(query);
        }
        return {};
    }
    const bool dotted = by->type == -TAL_SYM && tal_sym_is_dotted(by->i64);
    if (by->type == -TAL_SYM && !dotted) return no_key_column(query);
    return add_expression(query, rows, name_of(query.as_written(by)), by,
                          "select by: group key must be as long as the table", keys);
}

// ---- values ------------------------------------------------------------------------------------------------

class numbered_groups {
public:
    failure open(query_rows& of, const std::vector<tal_t*>& keys) {
        rows = &of;
        key_rows words;
        if (failure problem = words.open(keys.data(), int(keys.size()))) return problem;
        return group_rows(words, &numbers);
    }
    row_groups numbers;

    // A form's value in each group. A constant stands in each.
    ref by_group(const talric_query& query, tal_t* form) {
        const phrase called(query, rows->table, form);
        if (numbers.count == 0) return none(called);
        if (!numbers.start) {
            if (failure problem = collect_rows(&numbers)) return problem;
        }
        results values(numbers.count);
        for (int64_t g = 0; g < numbers.count; ++g) {
            const phrase_rows here{.count = numbers.size(g), .is_group = true};
            if (!values.add(val(called.value(here, [&](int64_t name) { return column(name, g); })))) break;
        }
        return query.at(form, values.done());
    }

private:
    // An empty column of the type that the form answers for no rows.
    ref none(const phrase& called) {
        const ref value = called.value(*rows);
        const bool typed = !value.failed() && tal_is_atom(value) && value->type != -TAL_ENUM;
        return typed ? tal_vec_new(int8_t(-value->type), 0) : tal_list_new(0);
    }
    ref column(int64_t name, int64_t group) {
        const ref whole = arranged.get(name, [&] {
            const ref here = rows->column(name);
            return here.failed() ? here.share() : gather(here, numbers.rows.get(), here->len);
        });
        return whole.failed() ? whole.share() : tal_vec_slice(whole, numbers.start[group], numbers.size(group));
    }

    query_rows* rows = nullptr;
    named_columns arranged; // with the rows of each group together
};

// A query by groups. Either the engine finds all that it asks for in one pass over the rows, or each row gets the number
// of its group first.
class group_query {
public:
    group_query(const talric_query& query, query_rows& rows) : query(query), rows(rows) {}

    failure open(grouped_values* out) {
        if (failure problem = keys_of(query, rows, &keys)) return problem;
        for (const group_key& key : keys) out->names.push_back(key.name);
        out->values.resize(query.outputs.size());
        if (failure problem = outputs.open(query)) return problem;
        totals = outputs.totals;
        if (query.outputs.empty()) totals.push_back({agg::first_row}); // beside the keys themselves
        return arguments.open(query, rows, totals);
    }

    // False in `done` where that is not possible.
    failure answer_by_engine(bool* done, grouped_values* out) {
        if (!outputs.are_all() || rows.count() == 0) return {};
        // Where columns of the table are all that is needed, they are read where they lie.
        const bool whole = arguments.lie_in_table() &&
                           std::all_of(keys.begin(), keys.end(), [](const group_key& key) { return !key.column; });
        if (failure problem = read(whole)) return problem;
        if (!arguments.are_columns) return {};
        totals_by_key found;
        const row_set everything = row_set::all(rows.count());
        if (failure problem =
                find_totals(query, totals, columns, arguments, whole ? rows.rows() : everything, done, &found))
            return problem;
        if (!*done) return {};
        out->keys = std::move(found.keys);
        out->count = found.count();
        if (!query.outputs.empty()) return outputs.read(query, std::move(found.values), &out->values);
        if (!whole) return first_rows(tal_data<int64_t>(found.values.back()), out);
        out->first = std::move(found.values.back());
        return {};
    }

    failure answer_by_rows(bool with_numbers, grouped_values* out) {
        if (failure problem = read(false)) return problem;
        numbered_groups groups;
        if (failure problem = groups.open(rows, columns)) return problem;
        const int64_t* first = groups.numbers.first.get();
        out->count = groups.numbers.count;
        for (tal_t* column : columns) out->keys.push_back(gather(column, first, out->count));
        if (!outputs.totals.empty() && rows.count() > 0 && arguments.are_columns) {
            bool done = false;
            totals_by_key found;
            if (failure problem = find_totals(query, totals, {groups.numbers.group.get()}, arguments,
                                              row_set::all(rows.count()), &done, &found))
                return problem;
            if (done) {
                if (failure problem = outputs.read(query, std::move(found.values), &out->values)) return problem;
            }
        }
        for (size_t i = 0; i < query.outputs.size(); ++i) {
            if (!out->values[i]) out->values[i] = groups.by_group(query, query.outputs[i].form);
            if (out->values[i].failed()) return std::move(out->values[i]);
        }
        if (with_numbers) out->number = std::move(groups.numbers.group);
        return query.outputs.empty() ? first_rows(first, out) : failure();
    }

private:
    // The keys and what is aggregated: where they lie in the table, or at the rows in force.
    failure read(bool whole) {
        if (!columns.empty() && !in_table) return {}; // so they are already
        columns.clear();
        for (group_key& key : keys) {
            if (!key.column || in_table)
                key.column = whole ? share(tal_table_get_col(rows.table, key.name)) : rows.column(key.name);
            if (key.column.failed()) return std::move(key.column);
            columns.push_back(key.column);
        }
        arguments.columns.clear();
        arguments.steps.clear();
        in_table = whole;
        return arguments.read(rows, whole);
    }

    // Each group's first row, given as its place among the rows in force.
    failure first_rows(const int64_t* places, grouped_values* out) {
        const ref numbers = rows.rows().numbers();
        if (numbers.failed()) return numbers.share();
        out->first = gather(numbers, places, out->count);
        return {};
    }

    const talric_query& query;
    query_rows& rows;
    std::vector<group_key> keys;
    outputs_of_totals outputs;
    std::vector<engine_total> totals;
    total_arguments arguments;
    std::vector<tal_t*> columns; // of the keys, once read
    bool in_table = false;       // they are the table's own
};

} // namespace

failure group_values(const talric_query& query, query_rows& rows, bool with_numbers, grouped_values* out) {
    group_query groups(query, rows);
    if (failure problem = groups.open(out)) return problem;
    bool done = false;
    if (!with_numbers) {
        if (failure problem = groups.answer_by_engine(&done, out)) return problem;
    }
    return done ? failure() : groups.answer_by_rows(with_numbers, out);
}
