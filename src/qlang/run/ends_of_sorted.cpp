// `select 3#v,first w by s from`v xdesc t` wants a few rows of each group: as `3#v idesc v` and `w first idesc v` these are
// found without sorting the table.
#include "mem/heap.h"
#include "qlang/run/nodes.h"
#include "qlang/run/queries.h"
#include "qlang/values/tables.h"
#include "qlang/values/word_row.h"
#include "qlang/values/word_values.h"
#include "vec/dict.h"

namespace {

// The column that an end of each group is wanted of: of `3#v` or `first v`. Null for other phrases.
tal_t* wanted_column(const tal_t* phrase) {
    // A phrase is a call as a list: the verb first, the column last, and for `3#v` the count
    // between them.
    if (!phrase || phrase->type != TAL_LIST || phrase->len < 2 || phrase->len > 3) return nullptr;
    tal_t *const head = tal_items(phrase)[0], *const column = tal_items(phrase)[phrase->len - 1];
    const tal_t* const n = phrase->len == 3 ? tal_items(phrase)[1] : nullptr;
    // A negative count would take rows from the other end of the group, so it is refused.
    const bool ends = n ? head == q_registry_lookup_name("#", 2) && n->type == -TAL_I64 && n->i64 >= 0
                        : head == q_registry_lookup_name("first", 1);
    // `i` numbers the rows of the sorted table, and the unsorted one has other numbers for them.
    return ends && column && column->type == -TAL_SYM && column->i64 != tal_sym_find("i") ? column : nullptr;
}

// Null for a list of names, so that a sort by several columns is not taken.
const tal_t* one_name(const q_node& n) {
    return n.kind == Q_RUN_CONST && n.value->type == -TAL_SYM ? n.value : nullptr;
}

} // namespace

// Looks at the form of the query alone; what depends on the table is left to phrases_of_unsorted.
bool q_is_ends_of_sorted(const q_node& query) {
    const q_node& sort = *query.kids[1];
    if (!run::has_plain_clauses(query) || !(q_calls(sort, "xasc") || q_calls(sort, "xdesc")) || sort.count != 3 ||
        sort.flags || !one_name(*sort.kids[1]))
        return false;
    const tal_t *const where = query.kids[2]->value, *const by = query.kids[3]->value,
                       *const columns = query.kids[4]->value;
    // No conditions are taken: one such as i<10 picks rows by their place, which sorting changes.
    if (where->type != TAL_LIST || where->len || by->type != TAL_DICT || columns->type != TAL_DICT) return false;
    const tal_t *const keys = tal_dict_vals(by), *const phrases = tal_dict_vals(columns);
    // Each phrase has to be an end of a group, as any other could show the order of the rows.
    return keys->type == TAL_SYM && phrases->type == TAL_LIST && phrases->len &&
           std::all_of(tal_items(phrases), tal_items(phrases) + phrases->len, wanted_column);
}

// Needs a query that q_is_ends_of_sorted accepts, since the names found there are used without a
// null check. An empty ref means that the phrases were not changed.
ref run::phrases_of_unsorted(const q_node& query, const tal_t* table) {
    constexpr int64_t many = 1 << 16;
    const q_node& sort = *query.kids[1];
    const tal_t* const order = one_name(*sort.kids[1]);
    const auto is_plain = [=](const tal_t* name) {
        const tal_t* const column = tal_table_get_col(table, name->i64);
        return column && tal_is_vector(column) && column->type <= TAL_TIME;
    };
    // The type is checked first, because the row count and the column lookup need a table.
    if (table->type != TAL_TABLE || tal_table_nrows(table) < many || !is_plain(order)) return {};
    tal_t* const columns = query.kids[4]->value;
    ref phrases = tal_list_new(tal_dict_vals(columns)->len),
        grade = share(q_registry_lookup_name(q_calls(sort, "xdesc") ? "idesc" : "iasc", 1));
    // One call, such as `idesc v`, that all the new phrases share.
    const ref places = tal_list_of(std::move(grade), share(const_cast<tal_t*>(order)));
    for (tal_t* phrase : items<tal_t*>(tal_dict_vals(columns))) {
        tal_t *const name = wanted_column(phrase), *const head = tal_items(phrase)[0];
        if (!is_plain(name)) return {};
        // In a group with v 5 9 7, `idesc v` is 1 2 0. So `first w` becomes `w first idesc v`, the
        // item of w at 1, and `2#v` becomes `2#v idesc v`, which is 9 7.
        ref changed = phrase->len == 2 ? tal_list_of(share(name), tal_list_of(share(head), places.share()))
                                       : tal_list_of(share(head), share(tal_items(phrase)[1]),
                                                     tal_list_of(share(name), places.share()));
        phrases = tal_list_push(std::move(phrases), std::move(changed));
        if (phrases.failed()) return {};
    }
    // The keys stay, so the result has the column names that the query asked for.
    return tal_dict_new(share(tal_dict_keys(columns)), std::move(phrases));
}
