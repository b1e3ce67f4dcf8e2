// Groups of a query, and the values of phrases for each of them.
#include <algorithm>

#include "ops/row_table.h"
#include "ops/sort.h"
#include "qlang/ops/q_list.h"
#include "qlang/ops/q_query.h"
#include "qlang/ops/q_sort.h"
#include "qlang/ops/verbs.h"
#include "qlang/q_parse.h"
#include "runtime/pool.h"
#include "vec/sym.h"

namespace {

ref status_error(tal_err_t status) {
    if (status == TAL_ERR_LIMIT) return q_err(Q_ERR_LIMIT);
    return status == TAL_ERR_OOM ? q_err(Q_ERR_WSFULL) : tal_error(tal_err_code_str(status), nullptr);
}

}

ref q_groups::open(const q_phrases& phrases, q_scope& rows_in_force) {
    scope = &rows_in_force;
    int64_t n = scope->count();
    std::vector<ref> columns;
    std::vector<tal_t*> by;
    for (const ref& phrase : phrases) {
        columns.push_back(scope->eval_column(phrase));
        if (columns.back().failed()) return std::move(columns.back());
        if (q_count(columns.back()) != n) return q_err(Q_ERR_LENGTH);
        by.push_back(columns.back());
    }
    tal_err_t status = q_query_plain ? TAL_ERR_TYPE : number_groups(by.data(), int(by.size()), n, &keys, &numbers);
    if (status != TAL_ERR_TYPE) return status ? status_error(status) : ref();

    // Keys that are no numbers: strings, lists, GUIDs.
    keys = std::move(columns);
    key_rows words;
    row_groups found;
    status = words.open(by.data(), int(by.size()));
    if (!status) status = group_rows(words, &found);
    if (status) return status_error(status);
    numbers.count = found.count;
    ref table = tal_table_new(int64_t(keys.size()));
    for (size_t k = 0; k < keys.size() && !table.failed(); ++k) {
        keys[k] = gather(keys[k], found.first.get(), found.count);
        if (keys[k].failed()) return std::move(keys[k]);
        table = tal_table_add_col(std::move(table), int64_t(k), keys[k]);
    }
    ref order = table.failed() ? std::move(table) : q_sort_grade(table, false);
    if (order.failed()) return order;
    const int64_t* sorted = tal_data<int64_t>(order);
    for (ref& key : keys) {
        key = gather(key, sorted, found.count);
        if (key.failed()) return std::move(key);
    }
    buffer<uint32_t> rank(found.count);
    numbers.start = buffer<int64_t>::zeroed(found.count + 1);
    numbers.group = tal_vec_of_len(TAL_I32, n);
    if (!rank || !numbers.start || numbers.group.failed()) return q_err(Q_ERR_WSFULL);
    for (int64_t g = 0; g < found.count; ++g) rank[sorted[g]] = uint32_t(g);
    auto* group = tal_data<uint32_t>(numbers.group);
    for (int64_t i = 0; i < n; ++i) ++numbers.start[(group[i] = rank[found.group[i]]) + 1];
    for (int64_t g = 0; g < found.count; ++g) numbers.start[g + 1] += numbers.start[g];
    return ref();
}

// What a column has in the rows of one group.
ref q_groups::column(int64_t name, int64_t group) {
    auto at = std::ranges::find_if(columns, [name](auto& known) { return known.first == name; });
    if (at == columns.end()) {
        ref here = scope->column(name);
        if (here.failed()) return here;
        columns.emplace_back(name, arrange(here, numbers));
        at = columns.end() - 1;
    }
    if (at->second.failed()) return at->second.share();
    return tal_vec_slice(at->second, numbers.start[group], numbers.start[group + 1] - numbers.start[group]);
}

row_set q_groups::rows(int64_t group) {
    if (!row_numbers) {
        ref here = scope->rows().numbers();
        row_numbers = here.failed() ? std::move(here) : arrange(here, numbers);
    }
    ref mine = row_numbers.failed() ? row_numbers.share()
                                    : tal_vec_slice(row_numbers, numbers.start[group], numbers.start[group + 1] - numbers.start[group]);
    return row_set::list(mine.failed() ? tal_vec_new(TAL_I64, 0) : std::move(mine), scope->source.rows);
}

// ---- phrases that are an aggregate of one column -----------------------------------------------

namespace {

struct known_aggregate {
    std::string_view word;
    agg op;
};
constexpr known_aggregate known_aggregates[] = {
    {"count", agg::count}, {"sum", agg::sum},     {"avg", agg::avg},   {"min", agg::min},
    {"max", agg::max},     {"first", agg::first}, {"last", agg::last}, {"med", agg::med}, {"dev", agg::dev},
    {"var", agg::var},     {"sdev", agg::sdev},   {"svar", agg::svar},
};

std::string_view word_of(const tal_t* f) {
    // A word written in q stands in a tree as its name.
    if (f && ((f->type == -TAL_SYM && tal_sym_text(f->i64) == "med") || f == q_registry_lookup_name("med", 1))) return "med";
    const q_op_row* row = f && f->type >= TAL_UNARY ? q_registry_row_of(f, 1) : nullptr;
    return row ? row->name : std::string_view();
}

// Which aggregate a phrase is, and of what; false for those that the engine does not know.
bool known_phrase(const tal_t* phrase, agg* op, tal_t** argument) {
    if (!phrase || phrase->type != TAL_LIST || phrase->len != 2) return false;
    tal_t** item = tal_items(phrase);
    *argument = item[1];
    if (!q_known_aggregate(item[0], op)) return false;
    if (*op == agg::count && item[1] && item[1]->type == TAL_LIST && item[1]->len == 2 && word_of(tal_items(item[1])[0]) == "distinct") {
        *op = agg::distinct;
        *argument = tal_items(item[1])[1];
    }
    return true;
}

// Whether the phrase gives one item for each row, which depends on that row alone: columns and constants
// combined by words that work item by item.
bool is_itemwise(const tal_t* x, const q_source& source, bool* reads) {
    if (!x) return false;
    if (x->type == -TAL_SYM) {
        if (source.has(x->i64) || tal_sym_text(x->i64) == "i") return *reads = true;
        ref value = q_env_resolve(x->i64);
        return value && !value.failed() && tal_is_atom(value) && value->type > -TAL_ENUM;
    }
    if (x->type == TAL_SYM) return x->len == 1 && !(x->attrs & Q_SYM_LIST); // a quoted symbol
    if (x->type != TAL_LIST) return tal_is_atom(x) && x->type > -TAL_ENUM;
    if (x->len < 2 || x->len > 3 || !tal_items(x)[0]) return false;
    tal_t* f = tal_items(x)[0];
    const q_op_row* row = f->type == TAL_UNARY || f->type == TAL_BINARY ? q_registry_row_of(f, int(x->len) - 1) : nullptr;
    if (!row || !row->shape || std::string_view(row->shape) != "atomic" || !row->deterministic) return false;
    for (int64_t i = 1; i < x->len; ++i) {
        if (!is_itemwise(tal_items(x)[i], source, reads)) return false;
    }
    return true;
}

// The values of one phrase, group by group.
ref by_group(tal_t* tree, q_scope& scope, q_groups& groups) {
    q_phrase phrase(tree);
    if (groups.count() == 0) {
        q_scope none(scope.source, row_set::list(tal_vec_new(TAL_I64, 0), scope.source.rows));
        ref value = phrase.eval(none);
        if (value.failed()) return value;
        tal_t* one = value;
        ref sample = q_enlist_wrap(&one, 1);
        return sample.failed() ? std::move(sample) : q_typed_empty_like(tal_list_new(0), sample);
    }
    q_results values(groups.count());
    for (int64_t g = 0; g < groups.count(); ++g) {
        q_scope rows(groups, g);
        if (!values.add(phrase.eval(rows))) break;
    }
    return values.done();
}

struct recognised {
    std::vector<aggregate> aggregates; // by phrase; a column is only set where `admitted`
    std::vector<ref> columns;
    std::vector<bool> admitted;
    bool whole = true; // the columns are those of the source, not what the rows in force leave of them
};

// Finds the phrases that are a known aggregate, and evaluates what they aggregate once for all groups.
ref recognise(const q_phrases& phrases, q_scope& scope, bool whole, recognised* out) {
    out->whole = whole;
    for (const ref& phrase : phrases) {
        out->aggregates.push_back({agg::count, nullptr});
        out->columns.emplace_back();
        out->admitted.push_back(false);
        agg op;
        tal_t* argument;
        bool reads = false;
        if (!known_phrase(phrase, &op, &argument) || !is_itemwise(argument, scope.source, &reads) || !reads) continue;
        aggregate a{op, nullptr};
        if (op != agg::count) {
            ref column = whole ? scope.source.column(argument->i64) : scope.eval(argument);
            if (!column) continue;
            if (column.failed()) return column;
            if (!q_is_list(column) || (!whole && column->len != scope.count())) continue;
            a.column = column;
            out->columns.back() = std::move(column);
        }
        out->admitted.back() = aggregate_admits(a);
        out->aggregates.back() = a;
    }
    return ref();
}

bool is_column(const tal_t* phrase, const q_source& source) { return phrase && phrase->type == -TAL_SYM && source.has(phrase->i64); }

// An aggregate of a column, not of an expression.
bool aggregates_column(const tal_t* phrase, const q_source& source) {
    agg op;
    tal_t* argument;
    if (!known_phrase(phrase, &op, &argument)) return false;
    return is_column(argument, source) || (argument && argument->type == -TAL_SYM && tal_sym_text(argument->i64) == "i");
}

// An engine's column as the items, collected one by one, would have come out.
ref as_collected(ref column) { return column->type == TAL_LIST ? q_list_collapse(std::move(column)) : std::move(column); }

}

bool q_query_plain = false;

bool q_known_aggregate(const tal_t* f, agg* op) {
    std::string_view word = word_of(f);
    for (const known_aggregate& known : known_aggregates) {
        if (known.word == word) return *op = known.op, true;
    }
    return false;
}

ref q_by_aggregate(tal_t* phrase, q_scope& scope, const q_groups& groups) {
    if (q_query_plain || groups.count() == 0) return ref();
    recognised known;
    if (ref problem = recognise(q_phrase_alone(phrase), scope, false, &known)) return problem;
    if (!known.admitted[0]) return ref();
    tal_t* number = groups.numbers.group;
    ref got = aggregate_by(&number, 1, known.aggregates.data(), 1, row_set::all(scope.count()));
    if (!got || got.failed()) return got;
    return gather(tal_items(got)[1], tal_data<uint32_t>(groups.numbers.group), scope.count());
}

ref q_by_columns(const q_phrases& phrases, const q_phrases& by, q_scope& scope, std::vector<ref>* keys, std::vector<ref>* values) {
    recognised known;
    bool engine = !q_query_plain && !scope.source.is_dict();
    if (engine) {
        // Where only columns are named, the engine reads them where they lie; else what the rows leave of them.
        bool whole = std::ranges::all_of(by, [&](const ref& p) { return is_column(p, scope.source); }) &&
                     std::ranges::all_of(phrases, [&](const ref& p) { return aggregates_column(p, scope.source); });
        if (ref problem = recognise(phrases, scope, whole, &known)) return problem;
        if (std::ranges::all_of(known.admitted, [](bool a) { return a; }) && scope.count() > 0) {
            std::vector<ref> columns;
            std::vector<tal_t*> key;
            bool fit = true;
            for (const ref& phrase : by) {
                columns.push_back(whole ? scope.source.column(phrase->i64) : scope.eval_column(phrase));
                if (columns.back().failed()) return std::move(columns.back());
                fit &= whole || q_count(columns.back()) == scope.count();
                key.push_back(columns.back());
            }
            row_set everything = row_set::all(scope.count());
            ref got;
            if (fit) got = aggregate_by(key.data(), int(key.size()), known.aggregates.data(), int(phrases.size()), whole ? scope.rows() : everything);
            if (got.failed()) return got;
            if (got) {
                for (int64_t k = 0; k < got->len; ++k) {
                    ref column = as_collected(share(tal_items(got)[k]));
                    if (column.failed()) return column;
                    (k < int64_t(by.size()) ? keys : values)->push_back(std::move(column));
                }
                return ref();
            }
        }
    }
    q_groups groups;
    if (ref problem = groups.open(by, scope)) return problem;
    if (engine && known.whole) {
        known = {};
        if (ref problem = recognise(phrases, scope, false, &known)) return problem;
    }
    for (size_t k = 0; k < phrases.size(); ++k) {
        ref column;
        if (engine && known.admitted[k] && groups.count() > 0) {
            tal_t* number = groups.numbers.group;
            ref got = aggregate_by(&number, 1, &known.aggregates[k], 1, row_set::all(scope.count()));
            if (got.failed()) return got;
            if (got) column = as_collected(share(tal_items(got)[1]));
        }
        if (!column) column = by_group(phrases[k], scope, groups);
        if (column.failed()) return column;
        values->push_back(std::move(column));
    }
    *keys = std::move(groups.keys);
    return ref();
}
