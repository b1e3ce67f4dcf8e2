// Totals of the lists that a query makes for each group, as in `max each exec v by s from t` and `{max each x}exec v by s from
// t`: the query makes them itself, without the lists.
#include <algorithm>
#include <array>
#include <string>

#include "ops/rows/collect.h"
#include "qlang/run/call.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/queries.h"
#include "qlang/values/tables.h"
#include "qlang/values/word_row.h"
#include "qlang/values/word_values.h"

namespace {

constexpr int64_t worth_it = 4096; // rows

// The word, where it makes a total that queries know.
tal_t* total_word(tal_t* f) {
    if (f && f->type == -TAL_SYM) f = q_registry_lookup(f->i64, 1);
    const q_op_row* const row = f ? q_registry_row_of(f, 1) : nullptr;
    return row && row->monadic.by_group.count && !row->monadic.by_group.columns ? f : nullptr;
}

// The one in `max each x`, which may be all that a function says of its argument; null for other calls.
tal_t* total_of_each(const q_node& n) {
    const q_node& f = *n.kids[n.count - 2];
    if (f.kind != Q_RUN_CONST || !f.value) return nullptr;
    if (n.count == 3) return q_calls(n, "each") ? total_word(f.value) : nullptr;
    if (q_carrier(f.value) != Q_LAMBDA || q_fn_is_restricted(f.value) || q_slot(f.value, Q_LAM_PTYPES)) return nullptr;
    const tal_t *const params = q_slot(f.value, Q_LAM_PARAMS), *const body = q_slot(f.value, Q_LAM_BODY);
    const tal_t* const call = params && params->len == 1 && body->len == 1 ? tal_items(body)[0] : nullptr;
    if (!call || call->type != TAL_LIST || call->len != 3) return nullptr;
    const auto [each, word, x] = std::to_array({tal_items(call)[0], tal_items(call)[1], tal_items(call)[2]});
    const bool of_argument =
        each == q_registry_lookup_name("each", 2) && x && x->type == -TAL_SYM && x->i64 == tal_sym_at(params, 0);
    return of_argument ? total_word(word) : nullptr;
}

// Such conditions have no effects, so that the query can be asked once more.
bool looks_at_items(const tal_t* x) {
    if (!x || x->type != TAL_LIST || x->len < 2) return true;
    const int64_t n = x->len - 1;
    const q_op_row* const word = n <= 2 && tal_items(x)[0] ? q_registry_row_of(tal_items(x)[0], int(n)) : nullptr;
    return word && word->form(n).by_item != q_by_item::none &&
           std::all_of(tal_items(x) + 1, tal_items(x) + x->len, looks_at_items);
}

// Of a variable.
bool is_quiet_query(const q_node& query) {
    if (query.run != run::query || !q_calls(query, "?") || !run::has_plain_clauses(query)) return false;
    const q_node& table = *query.kids[1];
    const tal_t* const conditions = query.kids[2]->value;
    return (table.kind >= Q_RUN_CONST || table.run == run::global || table.run == run::name) &&
           conditions->type == TAL_LIST &&
           std::all_of(tal_items(conditions), tal_items(conditions) + conditions->len, looks_at_items);
}

bool has_totals(const tal_t* table, int64_t name) {
    const tal_t* const column = tal_table_get_col(table, name);
    return column && tal_is_vector(column) && column->type <= TAL_TIME && column->type != TAL_CHARV;
}

} // namespace

bool q_is_total_of_lists(const q_node& n) {
    if (n.flags || (n.count != 2 && n.count != 3)) return false;
    const q_node& query = *n.kids[n.count - 1];
    return is_quiet_query(query) && query.kids[3]->value->type == -TAL_SYM && query.kids[4]->value->type == -TAL_SYM &&
           total_of_each(n);
}

q_out run::total_of_lists(const q_node& self, tal_t** locals) {
    const q_node& query = *self.kids[self.count - 1];
    val given = q_run(*query.kids[1], locals);
    if (given.failed()) return given;
    const ref table = std::move(given).box();
    tal_t* const name = query.kids[4]->value;
    if (table->type == TAL_TABLE && tal_table_nrows(table) >= worth_it && has_totals(table, name->i64)) {
        const ref phrase = tal_list_of(share(total_of_each(self)), share(name));
        tal_t* args[] = {table, query.kids[2]->value, query.kids[3]->value, phrase};
        if (phrase.failed()) return val(phrase.share());
        const ref totals = q_catch_full([&] { return q_call_native(query.value, args, 4); });
        if (totals && q_err_is(totals, Q_ERR_STOP)) return val(totals.share());
        const tal_t* const values = totals && totals->type == TAL_DICT ? tal_dict_vals(totals) : nullptr;
        if (values && tal_is_vector(values) && values->len) return val(totals.share());
    }
    return apply(self, locals); // it has no groups, or knows best what is wrong
}

namespace {

// `select s,a:avg each w from select w by s from t`: such totals of the inner query's lists, each of which it can make as a
// column of its own.
class totals_of_columns {
public:
    totals_of_columns(const tal_t* table, tal_t* lists) : table(table), lists(lists) {}

    // A clause that reads the totals in place of the lists; null where it reads anything else of them.
    ref changed(tal_t* x) {
        if (!x) return {};
        if (x->type == -TAL_SYM) return is_list(x->i64) ? ref() : share(x);
        if (x->type == TAL_SYM) {
            for (int64_t i = 0; i < x->len; ++i)
                if (is_list(tal_sym_at(x, i))) return {};
            return share(x);
        }
        if (x->type == TAL_DICT) {
            ref phrases = changed(tal_dict_vals(x));
            return phrases ? tal_dict_new(share(tal_dict_keys(x)), std::move(phrases)) : ref();
        }
        if (x->type != TAL_LIST) return share(x);
        if (ref total = total_of(x)) return total;
        ref list = tal_cow(share(x));
        for (int64_t i = 0; i < x->len && !list.failed(); ++i) {
            const ref part = changed(tal_items(x)[i]);
            if (!part || part.failed()) return part.share();
            list = tal_list_set(std::move(list), i, part);
        }
        return list;
    }
    ref columns() const { return names.empty() ? ref() : tal_dict_new(symbol_vector(names), phrases.share()); }

private:
    // `d.year` reads d.
    bool is_list(int64_t name) const {
        const std::string_view text = tal_sym_text(name);
        return tal_keys_find(lists, tal_sym_find(text.substr(0, text.find('.')))) >= 0;
    }
    ref total_of(const tal_t* x) {
        const auto part = tal_items(x);
        tal_t* const word = x->len == 3 && part[0] == q_registry_lookup_name("each", 2) ? total_word(part[1]) : nullptr;
        if (!word || !part[2] || part[2]->type != -TAL_SYM || tal_keys_find(lists, part[2]->i64) < 0 ||
            !has_totals(table, part[2]->i64))
            return {};
        const int64_t name = tal_sym_intern(std::string(q_registry_row_of(word, 1)->name) + ' ' +
                                            std::string(tal_sym_text(part[2]->i64)));
        if (name < 0) return tal_oom();
        if (std::ranges::find(names, name) == names.end()) {
            names.push_back(name);
            phrases = tal_list_push(std::move(phrases), tal_list_of(share(word), share(part[2])));
        }
        return tal_sym(name);
    }

    const tal_t* const table;
    tal_t* const lists;
    std::vector<int64_t> names;
    ref phrases = tal_list_new(1);
};

} // namespace

std::optional<val> run::totals_for(const q_node& query, ref* made, tal_t** args, tal_t** locals) {
    const q_node& inner = *query.kids[1];
    if (query.count != 5 || !is_quiet_query(inner) || inner.kids[3]->value->type != TAL_DICT) return std::nullopt;
    const tal_t *const lists = inner.kids[4]->value, *const by = inner.kids[3]->value;
    if (lists->type != TAL_DICT || !tal_equal(tal_dict_keys(lists), tal_dict_vals(lists)) ||
        !tal_equal(tal_dict_keys(by), tal_dict_vals(by)) || !args[3] || args[3]->type != TAL_DICT)
        return std::nullopt;
    for (int64_t i = 0; i < tal_dict_keys(by)->len; ++i) // a key hides the lists of that name
        if (tal_keys_find(tal_dict_keys(lists), tal_sym_at(tal_dict_keys(by), i)) >= 0) return std::nullopt;
    val given = q_run(*inner.kids[1], locals);
    if (given.failed()) return given;
    const ref table = std::move(given).box();
    if (table->type != TAL_TABLE || tal_table_nrows(table) < worth_it) return std::nullopt;
    totals_of_columns totals(table, tal_dict_keys(lists));
    ref clauses[3];
    for (int i = 0; i < 3; ++i) {
        clauses[i] = totals.changed(args[i + 1]);
        if (!clauses[i] || clauses[i].failed()) return std::nullopt;
    }
    const ref columns = totals.columns();
    if (!columns || columns.failed()) return std::nullopt;
    tal_t* asked[] = {table, inner.kids[2]->value, inner.kids[3]->value, columns};
    ref answer = q_catch_full([&] { return q_call_native(inner.value, asked, 4); });
    if (answer && q_err_is(answer, Q_ERR_STOP)) return val(std::move(answer));
    if (!answer || !q_type_is_keyed(answer) || !tal_table_nrows(tal_dict_keys(answer))) return std::nullopt;
    for (int i = 0; i < 3; ++i) made[i + 1] = std::move(clauses[i]), args[i + 1] = made[i + 1];
    return val(std::move(answer));
}
