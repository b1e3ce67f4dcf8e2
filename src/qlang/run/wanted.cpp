// Calls that want only a part of what their argument would make, so that the rest is not made:
//
//   10#`price xdesc t           the first rows of an order
//   `sym xasc`price xdesc t     an order by two columns, without a table in the first one's
//   select price from t lj u    some columns of a join, or of another query
//   select from(update r:rank v by s from t)where r<3    the ranks of few rows
#include <algorithm>
#include <optional>
#include <span>
#include <vector>

#include "ops/index/topk.h"
#include "ops/keys/key_column.h"
#include "ops/order/sort.h"
#include "ops/rows/collect.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/looked_up_columns.h"
#include "qlang/run/nodes.h"
#include "qlang/run/queries.h"
#include "qlang/run/whole_numbers.h"
#include "qlang/values/attribute.h"
#include "qlang/values/names.h"
#include "qlang/values/tables.h"
#include "qlang/values/word_row.h"
#include "qlang/values/word_values.h"

namespace {

constexpr int64_t worth_it = 4096; // rows

// ---- some columns of a join ----

using names = std::vector<int64_t>;

void add_name(int64_t name, names* out) {
    const std::string_view text = tal_sym_text(name);
    out->push_back(name);
    for (size_t dot = text.find('.'); dot != std::string_view::npos; dot = text.find('.', dot + 1)) // `d.year` reads d
        out->push_back(tal_sym_find(text.substr(0, dot)));
}

// The names that occur in the clauses of a query, which its columns are among. False where a function may read others.
bool collect_names(const tal_t* x, names* out) {
    if (!x) return true;
    if (x->type == -TAL_SYM) return add_name(x->i64, out), true;
    if (x->type == TAL_SYM) {
        for (int64_t i = 0; i < x->len; ++i) add_name(tal_sym_at(x, i), out);
        return true;
    }
    if (x->type == TAL_DICT) return collect_names(tal_dict_keys(x), out) && collect_names(tal_dict_vals(x), out);
    if (x->type == TAL_LIST) {
        return std::all_of(tal_items(x), tal_items(x) + x->len, [&](tal_t* item) { return collect_names(item, out); });
    }
    if (x->type == TAL_UNARY || x->type == TAL_BINARY || x->type == TAL_VARY) {
        const q_op_row* row = q_registry_operand_row(x);
        const auto plain = [](const q_op_spec& f) { return f.by_item != q_by_item::none || f.by_group.count; };
        return row && (plain(row->monadic) || plain(row->dyadic) || row->family == q_family::map ||
                       row->family == q_family::index);
    }
    return x->type < TAL_TABLE;
}

// At least one, so that there are still rows, unless others say how many there are.
ref only(tal_t* table, const names& wanted, bool has_others = false) {
    ref out = tal_table_new(tal_table_ncols(table));
    for (int64_t i = 0; i < tal_table_ncols(table) && !out.failed(); ++i) {
        const int64_t name = tal_table_col_name(table, i);
        const bool last = i == tal_table_ncols(table) - 1 && tal_table_ncols(out) == 0 && !has_others;
        if (last || std::ranges::find(wanted, name) != wanted.end())
            out = tal_table_add_col(std::move(out), name, tal_table_get_col_idx(table, i));
    }
    return out;
}

bool is_join(const q_node& n) { return n.count == 3 && !n.flags && (q_calls(n, "lj") || q_calls(n, "ij")); }

bool is_join_of_pairs(const q_node& n) { return n.count == 4 && !n.flags && q_calls(n, "ej", 1); }

constexpr int64_t few_rows = 1024; // their columns are made before anybody has asked which ones are wanted

// A query's clauses, and the names in them once they are asked for.
struct clauses {
    std::span<tal_t* const> values;
    names wanted; // from the start on, the keys of the joins
    std::optional<bool> known;
    looked_up_columns looked_up{values}; // of the joins

    bool know_names() {
        if (!known) known = std::ranges::all_of(values, [&](tal_t* x) { return collect_names(x, &wanted); });
        return *known;
    }
};

// `select from t where ...` with its arguments; the rows are only made when somebody needs all of them.
class whole_rows {
public:
    static bool is(const q_node& n) { return n.run == run::query && n.count == 5 && q_calls(n, "?"); }

    failure open(const q_node& n, tal_t** locals) {
        query = &n;
        for (int i = 4; i > 0; --i) {
            val v = q_run(*n.kids[i], locals);
            if (v.failed()) return std::move(v).box();
            args[i - 1] = std::move(v).box();
        }
        return {};
    }
    ref all() const { return answer(4); }

    // All rows with the columns that a query of them names.
    ref columns_for(clauses& query) {
        if (!is_plain() || tal_table_nrows(args[0]) < few_rows || !query.know_names()) return all();
        names some;
        for (int64_t i = 0; i < tal_table_ncols(args[0]); ++i) {
            const int64_t name = tal_table_col_name(args[0], i);
            if (std::ranges::find(query.wanted, name) != query.wanted.end()) some.push_back(name);
        }
        if (some.empty()) return all();
        ref list = symbol_vector(some);
        if (list.failed()) return list;
        args[3] = tal_dict_new(list.share(), list.share());
        return args[3].failed() ? args[3].share() : answer(4);
    }

    // Whether the query can have the table itself, since its own conditions come behind these. It must not read columns that
    // were not selected, nor count rows.
    bool gives_conditions(clauses& query) {
        const tal_t *const table = args[0], *const by = args[2], *const columns = args[3];
        if (!q_type_is_table(table) || tal_table_nrows(table) < few_rows || !by || by->type != -TAL_B8 || by->i64 ||
            !args[1] || !columns || !query.know_names() ||
            std::ranges::find(query.wanted, tal_sym_find("i")) != query.wanted.end())
            return false;
        if (columns->type == TAL_DICT) {
            const tal_t *const selected = tal_dict_keys(columns), *const phrases = tal_dict_vals(columns);
            if (selected->type != TAL_SYM || !tal_equal(selected, phrases)) return false;
            const auto is_hidden = [&](int64_t name) {
                for (int64_t i = 0; i < selected->len; ++i)
                    if (tal_sym_at(selected, i) == name) return !tal_table_get_col(table, name);
                return tal_table_get_col(table, name) != nullptr;
            };
            if (std::ranges::any_of(query.wanted, is_hidden)) return false;
        } else if (columns->type != TAL_LIST || columns->len) {
            return false;
        }
        return collect_names(args[1], &query.wanted) && query.looked_up.add_conditions(args[1]);
    }
    ref table() const { return args[0].share(); }

    // The first n in an order, or all where they are fewer. Nothing for what is not as simple as that.
    std::optional<ref> first(const ref& names, bool descending, tal_t* n) {
        if (!selects_columns() || (names->type != TAL_SYM && names->type != -TAL_SYM)) return std::nullopt;
        std::vector<int64_t> by;
        for (int64_t k = 0; k < q_count_names(names); ++k) {
            by.push_back(selected(q_name_at(names, k)));
            const tal_t* const column = tal_table_get_col(args[0], by.back());
            if (!column || !tal_is_vector(column)) return std::nullopt;
        }
        if (by.empty() || by.size() > key_limit) return std::nullopt;
        ref grade = share(q_registry_lookup_name(descending ? "idesc" : "iasc", 1));
        args[4] = share(n);
        args[5] = tal_list_of(std::move(grade), names->type < 0 ? tal_sym(by[0]) : symbol_vector(by));
        return args[5].failed() ? args[5].share() : answer(6);
    }

private:
    bool selects_all() const { return args[3] && args[3]->type == TAL_LIST && !args[3]->len; }
    bool selects_rows() const {
        return args[2] && args[2]->type == -TAL_B8 && !args[2]->i64 && q_type_is_table(args[0]);
    }
    bool is_plain() const { return selects_rows() && selects_all(); }
    // Whether the answer has columns of the table, under whatever names.
    bool selects_columns() const {
        const tal_t* const columns = args[3];
        return selects_rows() &&
               (selects_all() || (columns && columns->type == TAL_DICT && tal_dict_keys(columns)->type == TAL_SYM &&
                                  tal_dict_vals(columns)->type == TAL_SYM));
    }
    // What the table calls a column of the answer; -1 where there is none.
    int64_t selected(int64_t name) const {
        if (selects_all()) return name;
        const tal_t *const names = tal_dict_keys(args[3]), *const columns = tal_dict_vals(args[3]);
        for (int64_t i = 0; i < names->len; ++i)
            if (tal_sym_at(names, i) == name) return tal_sym_at(columns, i);
        return -1;
    }
    ref answer(int n) const {
        tal_t* given[6];
        for (int i = 0; i < n; ++i) given[i] = args[i];
        q_works(*query);
        return q_apply_row(query->value, query->row, given, n);
    }
    const q_node* query = nullptr;
    ref args[6];
};

// `select from(update r:rank v by s from t)where r<3`: the rows that the condition leaves out anyway need no rank.
bool is_rank_of_few(const q_node& query) {
    const q_node &update = *query.kids[1], &where = *query.kids[2];
    if (update.run != run::query || !run::is_plain_update(update) || where.kind != Q_RUN_CONST) return false;
    const tal_t *columns = update.kids[4]->value, *conditions = where.value;
    const tal_t* const phrases = columns->type == TAL_DICT ? tal_dict_vals(columns) : nullptr;
    const tal_t* const phrase =
        phrases && phrases->type == TAL_LIST && phrases->len == 1 ? tal_items(phrases)[0] : nullptr;
    const tal_t* const word = phrase && phrase->type == TAL_LIST && phrase->len == 2 ? tal_items(phrase)[0] : nullptr;
    return word && word->type == -TAL_SYM && tal_sym_text(word->i64) == "rank" && conditions->type == TAL_LIST &&
           conditions->len;
}

val ranked(const q_node& update, tal_t** locals, const tal_t* condition, std::span<tal_t* const> clauses) {
    val value = q_run(*update.kids[1], locals);
    if (value.failed()) return value;
    ref table = std::move(value).box();
    tal_t* args[] = {table, update.kids[2]->value, update.kids[3]->value, update.kids[4]->value};
    names read; // the numbers of the rows would be others
    const auto collect = [&](const tal_t* x) { return collect_names(x, &read); };
    if (q_type_is_table(table) && tal_table_nrows(table) >= worth_it && std::ranges::all_of(clauses, collect) &&
        std::all_of(args + 1, args + 4, collect) && std::ranges::find(read, tal_sym_find("i")) == read.end()) {
        if (ref some = q_rows_of_rank(args, condition)) table = std::move(some), args[0] = table;
    }
    q_works(update);
    return val(q_apply_row(update.value, update.row, args, 4));
}

// `ej[names;x;y]` of the columns that the query reads.
val pairs_for(const q_node& n, tal_t** locals, clauses& query) {
    ref given[3]; // the last one runs first
    for (int i = 3; i-- > 0;) {
        given[i] = q_run(*n.kids[i + 1], locals).box();
        if (given[i].failed()) return val(std::move(given[i]));
    }
    const bool named = given[0]->type == TAL_SYM || given[0]->type == -TAL_SYM;
    for (int i = 0; named && i < q_count_names(given[0]); ++i) query.wanted.push_back(q_name_at(given[0], i));
    const bool tables = q_type_is_table(given[1]) && q_type_is_table(given[2]);
    if (named && tables && tal_table_nrows(given[1]) >= few_rows && query.know_names()) {
        for (ref& table : std::span(given + 1, 2)) table = only(table, query.wanted);
    }
    tal_t* args[] = {given[0], given[1], given[2]};
    for (const ref& x : given)
        if (x.failed()) return val(x.share());
    q_works(n);
    return val(q_apply_row(n.value, n.row, args, 3));
}

// What the node answers, with the columns at least that the query reads.
val run_for(const q_node& n, tal_t** locals, clauses& query) {
    if (whole_rows::is(n)) {
        whole_rows rows;
        if (failure problem = rows.open(n, locals)) return val(std::move(problem));
        return val(rows.gives_conditions(query) ? rows.table() : rows.columns_for(query));
    }
    if (is_join_of_pairs(n)) return pairs_for(n, locals, query);
    if (!is_join(n)) return q_run(n, locals);
    val right = q_run(*n.kids[2], locals);
    if (right.failed()) return right;
    ref y = std::move(right).box();
    const bool keyed = q_type_is_keyed(y);
    for (int64_t i = 0; keyed && i < tal_table_ncols(tal_dict_keys(y)); ++i)
        query.wanted.push_back(tal_table_col_name(tal_dict_keys(y), i));
    val left = run_for(*n.kids[1], locals, query);
    if (left.failed()) return left;
    ref x = std::move(left).box();
    if (keyed && q_type_is_table(x) && tal_table_nrows(x) >= few_rows && query.know_names()) {
        x = only(x, query.wanted);
        y = tal_dict_new(share(tal_dict_keys(y)), only(tal_dict_vals(y), query.wanted, true));
        if (x.failed() || y.failed()) return val(x.failed() ? std::move(x) : std::move(y));
        const bool inner = q_calls(n, "ij"),
                   counts = std::ranges::find(query.wanted, tal_sym_find("i")) != query.wanted.end();
        if (!(inner && counts) && query.looked_up.add(x, y, inner)) return val(std::move(x));
        if (query.looked_up.any()) x = query.looked_up.settled(x);
        if (x.failed()) return val(std::move(x));
    }
    const q_quick_pair quick = run::quick_pair_of(n);
    const q_out joined = quick ? quick(look_at(x), look_at(y)) : q_out();
    if (joined.word) return val(joined);
    tal_t* args[] = {x, y};
    q_works(n);
    return val(q_apply_row(n.value, n.row, args, 2));
}

} // namespace

bool q_calls(const q_node& n, std::string_view word, int arguments) {
    return n.row && n.row->is(word) && n.value && n.value == q_registry_row_value(n.row, arguments);
}
bool q_is_query(const q_node& n) { return q_calls(n, "?") || q_calls(n, "!"); }
bool q_is_query_of_part(const q_node& n) {
    const q_node& source = *n.kids[1];
    return q_calls(n, "?") && (is_join(source) || is_join_of_pairs(source) || whole_rows::is(source) ||
                               is_rank_of_few(n) || q_is_ends_of_sorted(n));
}
bool run::is_joined_for_query(const q_node& join, const q_node& n) {
    const auto is_variable = [](const q_node* x) {
        return x->kind >= Q_RUN_CONST || x->run == run::global || x->run == run::name;
    };
    if (n.run == run::query && n.kids[1] == &join)
        return static_cast<const query_node&>(n).reads_part && is_variable(join.kids[1]) && is_variable(join.kids[2]);
    return std::any_of(n.kids, n.kids + n.count, [&](const q_node* x) { return is_joined_for_query(join, *x); });
}

val run::part_for(const q_node& query, ref* made, tal_t** args, tal_t** locals) {
    const int n = query.count - 1;
    clauses all{{args + 1, size_t(n) - 1}, {}, {}};
    // Without columns of its own the query answers them all.
    if (!args[3] || (args[3]->type == TAL_LIST && !args[3]->len) || tal_is_null(args[3])) all.known = false;
    const q_node& source = *query.kids[1];
    if (is_rank_of_few(query)) return ranked(source, locals, tal_items(args[1])[0], all.values);
    if (q_is_ends_of_sorted(query)) {
        val given = q_run(*source.kids[2], locals);
        if (given.failed()) return given;
        const ref rows = std::move(given).box();
        if (ref columns = phrases_of_unsorted(query, rows)) {
            made[3] = std::move(columns);
            args[3] = made[3];
            return val(rows.share());
        }
        tal_t* sorted[] = {source.kids[1]->value, rows};
        q_works(source);
        return val(q_apply_row(source.value, source.row, sorted, 2));
    }
    if (std::optional<val> totals = totals_for(query, made, args, locals)) return std::move(*totals);
    val table = run_for(source, locals, all);
    for (int i = 1; i < n && all.looked_up.any() && !table.failed(); ++i) {
        ref clause = i == 1 ? all.looked_up.conditions() : all.looked_up.changed(args[i]);
        if (!clause) continue;
        if (clause.failed()) return val(std::move(clause));
        made[i] = std::move(clause);
        args[i] = made[i];
    }
    return table;
}

// ---- orders ----

namespace {

bool is_sort(const q_node& n) {
    return (n.run == run::apply || n.run == run::sort_of_sorted) && n.count == 3 && !n.flags &&
           (q_calls(n, "xasc") || q_calls(n, "xdesc"));
}

// One sort, or several in a row. The last one decides first: `` `a xdesc`b xasc t `` is an order by a, and by b where that
// is the same.
class sorts {
public:
    failure open(const q_node& last, tal_t** locals) {
        for (const q_node* n = &last; n; n = n->run == run::sort_of_sorted && levels < most ? n->kids[2] : nullptr)
            words[levels++] = n;
        const q_node& source = *words[levels - 1]->kids[2];
        selects = whole_rows::is(source);
        if (selects) {
            if (failure problem = rows.open(source, locals)) return problem;
        } else {
            table = q_run(source, locals).box();
            if (table.failed()) return std::move(table);
        }
        for (int k = levels; k-- > 0;) { // all but the first to run are constants
            names[k] = q_run(*words[k]->kids[1], locals).box();
            if (names[k].failed()) return std::move(names[k]);
        }
        return {};
    }

    // The first n rows at least. Nothing where sorting all is as good, or something is wrong.
    std::optional<ref> first(tal_t* n) {
        const ref more = tal_i64(n->i64 + 1); // one more tells whether there are others
        if (more.failed()) return more.share();
        if (selects && levels == 1) {
            if (std::optional<ref> some = rows.first(names[0], is_down(0), more)) {
                if (some->failed() || tal_table_nrows(*some) > n->i64) return some;
                table = std::move(*some); // all of them: those are sorted and marked as any table
            }
        }
        if (!open_keys(std::max(worth_it, 8 * n->i64))) return std::nullopt;
        return at(topk_indices(columns, down, nullptr, count, row_count, n->i64));
    }

    std::optional<ref> last(int64_t n) {
        if (!open_keys(std::max(worth_it, 8 * n))) return std::nullopt;
        return at(last_indices(columns, down, count, row_count, n));
    }

    ref all() {
        if (levels > 1 && open_keys(worth_it) && !q_type_is_keyed(table)) {
            std::optional<ref> sorted = at(sort_indices(columns, down, nullptr, count, row_count));
            if (sorted && !is_down(0)) {
                const tal_t* by = names[0];
                const ref marked = q_attr_stamp_sorted(tal_table_get_col(*sorted, q_name_at(by, 0)));
                if (marked.failed()) return marked.share();
            }
            if (sorted) return std::move(*sorted);
        }
        if (!has_table()) return std::move(table);
        for (int k = levels; k-- > 0 && !table.failed();) {
            tal_t* args[] = {names[k], table};
            q_works(*words[k]);
            table = q_apply_row(words[k]->value, words[k]->row, args, 2);
        }
        return std::move(table);
    }

private:
    bool is_down(int k) const { return q_calls(*words[k], "xdesc"); }
    bool has_table() {
        if (!table) table = rows.all();
        return !table.failed();
    }

    // What the sorts compare, where all of that are plain columns of so many rows at least.
    bool open_keys(int64_t fewest) {
        if (!has_table()) return false;
        const bool keyed = q_type_is_keyed(table);
        tal_t *const left = keyed ? tal_dict_keys(table) : table, *const right = keyed ? tal_dict_vals(table) : nullptr;
        row_count = q_type_is_table(left) ? tal_table_nrows(left) : 0;
        if (row_count < fewest) return false;
        count = 0;
        for (int k = 0; k < levels; ++k) {
            const tal_t* by = names[k];
            const int64_t n = by->type == -TAL_SYM ? 1 : by->type == TAL_SYM ? by->len : 0;
            if (n < 1 || count + n > key_limit) return false;
            for (int64_t i = 0; i < n; ++i, ++count) {
                const int64_t name = q_name_at(by, i);
                columns[count] = tal_table_get_col(left, name);
                if (!columns[count] && keyed) columns[count] = tal_table_get_col(right, name);
                if (!columns[count] || !tal_is_vector(columns[count])) return false;
                down[count] = is_down(k);
            }
        }
        return true;
    }

    std::optional<ref> at(const ref& order) const {
        if (order.failed()) return std::nullopt;
        const bool keyed = q_type_is_keyed(table);
        ref left = q_index_at(keyed ? tal_dict_keys(table) : table.get(), order);
        if (left.failed()) return std::nullopt;
        if (!keyed) return left;
        ref right = q_index_at(tal_dict_vals(table), order);
        if (right.failed()) return std::nullopt;
        return tal_dict_new(std::move(left), std::move(right));
    }

    static constexpr int most = 4;
    int levels = 0;
    const q_node* words[most]; // the last one first
    ref names[most];           // of each one's columns
    bool selects = false;      // the table's rows, which are only made when they are needed
    whole_rows rows;
    ref table;

    int64_t row_count = 0;
    int count = 0;
    tal_t* columns[key_limit];
    uint8_t down[key_limit];
};

} // namespace

bool q_is_sort_of_sorted(const q_node& n) {
    return is_sort(n) && n.kids[1]->kind == Q_RUN_CONST && is_sort(*n.kids[2]);
}
q_out run::sort_of_sorted(const q_node& self, tal_t** locals) {
    sorts order;
    if (failure problem = order.open(self, locals)) return val(std::move(problem));
    return val(order.all());
}

namespace {

// How many rows a node takes, or leaves, before others count; from the end where it is negative, and 0 where it does not say.
int64_t constant_count(const q_node& n) {
    if (n.count == 2) return q_calls(n, "first", 1) ? 1 : q_calls(n, "last", 1) ? -1 : 0;
    const tal_t* const count = n.kids[1]->kind == Q_RUN_CONST && n.count == 3 && !n.flags ? n.kids[1]->value : nullptr;
    const bool pages =
        count && count->type == TAL_I64 && count->len == 2 && q_calls(n, "sublist"); // `200 20 sublist t`
    const int64_t* const numbers = pages                              ? tal_data<int64_t>(count)
                                   : count && count->type == -TAL_I64 ? &count->i64
                                                                      : nullptr;
    constexpr int64_t many = 1 << 30;
    if (!numbers || std::abs(numbers[0]) > many || std::abs(numbers[pages]) > many) return 0;
    return !pages ? numbers[0] : numbers[0] < 0 || numbers[1] < 0 ? 0 : numbers[0] + numbers[1];
}

// The `200_` in `20#200_`price xdesc t`, or null.
const q_node* left_out(const q_node& first) {
    const q_node& rows = *first.kids[first.count - 1];
    return first.count == 3 && q_calls(rows, "_") && constant_count(first) > 0 && constant_count(rows) > 0 ? &rows
                                                                                                           : nullptr;
}

val applied(const q_node& call, const ref& rows) {
    tal_t* args[] = {call.kids[1]->value, rows};
    q_works(call);
    return val(call.count == 2 ? q_apply_row(call.value, call.row, args + 1, 1)
                               : q_apply_row(call.value, call.row, args, 2));
}

} // namespace

bool q_is_first_rows(const q_node& n) {
    const q_node* const before = left_out(n);
    const bool takes = n.count == 2 || q_calls(n, "#") || q_calls(n, "sublist");
    return takes && constant_count(n) && is_sort(*(before ? before->kids[2] : n.kids[n.count - 1]));
}
q_out run::first_rows(const q_node& self, tal_t** locals) {
    const q_node* const before = left_out(self);
    sorts order;
    if (failure problem = order.open(*(before ? before->kids[2] : self.kids[self.count - 1]), locals))
        return val(std::move(problem));
    const int64_t wanted = constant_count(self) + (before ? constant_count(*before) : 0);
    const ref count = tal_i64(wanted);
    std::optional<ref> some = count.failed() ? count.share() : wanted < 0 ? order.last(-wanted) : order.first(count);
    ref rows = some ? std::move(*some) : order.all();
    if (before && !rows.failed()) rows = applied(*before, rows).box();
    return rows.failed() ? val(std::move(rows)) : applied(self, rows); // fewer are repeated by `#`
}

// ``(`price xdesc t)til 10``
bool q_is_rows_of_sorted(const q_node& n) { return n.count == 2 && !n.flags && is_sort(*n.kids[0]); }
q_out run::rows_of_sorted(const q_node& self, tal_t** locals) {
    val argument = q_run(*self.kids[1], locals);
    if (argument.failed()) return argument;
    const ref at = std::move(argument).box();
    sorts order;
    if (failure problem = order.open(*self.kids[0], locals)) return val(std::move(problem));
    std::optional<ref> some;
    if ((at->type == TAL_I64 && at->len) || at->type == -TAL_I64) {
        const std::span<const int64_t> places = at->type < 0 ? std::span(&at->i64, 1) : items<int64_t>(at);
        const auto [least, greatest] = std::ranges::minmax(places);
        const ref count = tal_i64(greatest + 1);
        if (least >= 0 && greatest < INT32_MAX && !count.failed()) some = order.first(count);
        if (some && q_type_is_keyed(*some)) some.reset(); // it finds a row by its key
    }
    const ref rows = some ? std::move(*some) : order.all();
    if (rows.failed()) return val(rows.share());
    q_works(self);
    return val(q_apply1(rows, at));
}
