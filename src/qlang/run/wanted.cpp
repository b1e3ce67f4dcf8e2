// Calls that want only a part of what their argument would make, so that the rest is not made:
//
//   10#`price xdesc t           the first rows of an order
//   select price from t lj u    some columns of a join, or of another query
//   select from(update r:rank v by s from t)where r<3    the ranks of few rows
#include <algorithm>
#include <optional>
#include <span>
#include <vector>

#include "ops/index/topk.h"
#include "ops/keys/key_column.h"
#include "ops/rows/collect.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/nodes.h"
#include "qlang/run/queries.h"
#include "qlang/run/whole_numbers.h"
#include "qlang/values/tables.h"
#include "qlang/values/word_row.h"
#include "qlang/values/word_values.h"

namespace {

constexpr int64_t worth_it = 4096; // rows

// The first n rows of a table ordered by columns; nothing where sorting it all is as good, or something is wrong.
std::optional<ref> first_rows(tal_t* names, tal_t* table, bool descending, int64_t n) {
    const bool keyed = q_type_is_keyed(table);
    tal_t *const first = keyed ? tal_dict_keys(table) : table, *const second = keyed ? tal_dict_vals(table) : nullptr;
    if (!q_type_is_table(first) || tal_table_nrows(first) < std::max(worth_it, 8 * n)) return std::nullopt;
    const int64_t count = names->type == -TAL_SYM ? 1 : names->type == TAL_SYM ? names->len : 0;
    if (count < 1 || count > key_limit) return std::nullopt;
    tal_t* columns[key_limit];
    uint8_t down[key_limit];
    for (int64_t k = 0; k < count; ++k) {
        const int64_t name = names->type < 0 ? names->i64 : tal_sym_at(names, k);
        columns[k] = tal_table_get_col(first, name);
        if (!columns[k] && keyed) columns[k] = tal_table_get_col(second, name);
        down[k] = descending;
        if (!columns[k] || !tal_is_vector(columns[k])) return std::nullopt;
    }
    const ref rows = topk_indices(columns, down, nullptr, int(count), tal_table_nrows(first), n);
    if (rows.failed()) return std::nullopt;
    if (!keyed) return q_index_at(table, rows);
    ref keys = q_index_at(first, rows), values = q_index_at(second, rows);
    if (keys.failed() || values.failed()) return std::nullopt;
    return tal_dict_new(std::move(keys), std::move(values));
}

} // namespace

// ---- some columns of a join ----

namespace {

bool calls(const q_node& n, std::string_view word) {
    return n.row && n.row->is(word) && n.value && n.value == q_registry_row_value(n.row, 2);
}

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

bool is_join(const q_node& n) { return n.count == 3 && !n.flags && (calls(n, "lj") || calls(n, "ij")); }

constexpr int64_t few_rows = 1024; // their columns are made before anybody has asked which ones are wanted

// A query's clauses, and the names in them once they are asked for.
struct clauses {
    std::span<tal_t* const> values;
    names wanted; // from the start on, the keys of the joins
    std::optional<bool> known;

    bool know_names() {
        if (!known) known = std::ranges::all_of(values, [&](tal_t* x) { return collect_names(x, &wanted); });
        return *known;
    }
};

// `select from t where ...` with its arguments; the rows are only made when somebody needs all of them.
class whole_rows {
public:
    static bool is(const q_node& n) { return n.run == run::query && n.count == 5 && calls(n, "?"); }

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

    // The first n in an order, or all where they are fewer. Nothing for what is not as simple as that.
    std::optional<ref> first(const ref& names, bool descending, tal_t* n) {
        if (!is_plain() || (names->type != TAL_SYM && names->type != -TAL_SYM)) return std::nullopt;
        const int64_t count = names->type < 0 ? 1 : names->len;
        if (count < 1 || count > key_limit) return std::nullopt;
        for (int64_t k = 0; k < count; ++k) {
            const tal_t* column = tal_table_get_col(args[0], names->type < 0 ? names->i64 : tal_sym_at(names, k));
            if (!column || !tal_is_vector(column)) return std::nullopt;
        }
        ref grade = share(q_registry_lookup_name(descending ? "idesc" : "iasc", 1));
        args[4] = share(n);
        args[5] = tal_list_of(std::move(grade), names.share());
        return args[5].failed() ? args[5].share() : answer(6);
    }

private:
    bool is_plain() const {
        const tal_t *by = args[2], *columns = args[3];
        return by && by->type == -TAL_B8 && !by->i64 && columns && columns->type == TAL_LIST && !columns->len &&
               q_type_is_table(args[0]);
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

// What the node answers, with the columns at least that the query reads.
val run_for(const q_node& n, tal_t** locals, clauses& query) {
    if (whole_rows::is(n)) {
        whole_rows rows;
        if (failure problem = rows.open(n, locals)) return val(std::move(problem));
        return val(rows.columns_for(query));
    }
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
    }
    const q_quick_pair quick = run::quick_pair_of(n);
    const q_out joined = quick ? quick(look_at(x), look_at(y)) : q_out();
    if (joined.word) return val(joined);
    tal_t* args[] = {x, y};
    q_works(n);
    return val(q_apply_row(n.value, n.row, args, 2));
}

} // namespace

bool q_is_query(const q_node& n) { return calls(n, "?") || calls(n, "!"); }
bool q_is_query_of_part(const q_node& n, bool in_lambda) {
    const q_node& source = *n.kids[1];
    if (!calls(n, "?")) return false;
    // Functions mostly join a few rows, and have steps for that.
    if (is_join(source)) return !in_lambda || source.run == run::apply;
    return whole_rows::is(source) || is_rank_of_few(n);
}

val run::part_for(const q_node& query, tal_t** args, tal_t** locals) {
    const int n = query.count - 1;
    clauses all{{args + 1, size_t(n) - 1}, {}, {}};
    // Without columns of its own the query answers them all.
    if (!args[3] || args[3]->type == TAL_LIST || tal_is_null(args[3])) all.known = false;
    const q_node& source = *query.kids[1];
    return is_rank_of_few(query) ? ranked(source, locals, tal_items(args[1])[0], all.values)
                                 : run_for(source, locals, all);
}

// ---- the first rows of an order ----

bool q_is_first_rows(const q_node& n, bool* descending) {
    const q_node &count = *n.kids[1], &order = *n.kids[2];
    if (count.kind != Q_RUN_CONST || count.value->type != -TAL_I64 || count.value->i64 <= 0) return false;
    *descending = calls(order, "xdesc");
    return order.run == run::apply && order.count == 3 && !order.flags && (*descending || calls(order, "xasc")) &&
           (calls(n, "#") || calls(n, "sublist"));
}

q_out run::first_rows(const q_node& self, tal_t** locals) {
    const q_node& order = *self.kids[2];
    tal_t* count = self.kids[1]->value;
    whole_rows rows;
    const bool selects = whole_rows::is(*order.kids[2]);
    val table;
    if (selects) {
        if (failure problem = rows.open(*order.kids[2], locals)) return val(std::move(problem));
    } else {
        table = q_run(*order.kids[2], locals);
        if (table.failed()) return table;
    }
    val names = q_run(*order.kids[1], locals);
    if (names.failed()) return names;
    const ref x = std::move(names).box();
    if (selects) {
        if (std::optional<ref> first = rows.first(x, self.number != 0, count)) {
            if (first->failed()) return val(std::move(*first));
            tal_t* taken[] = {count, *first}; // fewer are repeated by `#`
            return val(q_apply_row(self.value, self.row, taken, 2));
        }
    }
    const ref y = selects ? rows.all() : std::move(table).box();
    if (y.failed()) return val(y.share());
    if (std::optional<ref> rows = ::first_rows(x, y, self.number != 0, count->i64)) return val(std::move(*rows));
    tal_t* args[] = {x, y};
    q_works(order);
    const ref sorted = q_apply_row(order.value, order.row, args, 2);
    if (sorted.failed()) return val(sorted.share());
    tal_t* taken[] = {count, sorted};
    q_works(self);
    return val(q_apply_row(self.value, self.row, taken, 2));
}
