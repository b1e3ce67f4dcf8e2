/*
 * Lets a query read the columns of a left or inner join through dictionaries, so that the join
 * need not be made. `add` tests a joined table against the left one and the query's clauses, then
 * records a phrase for each value column and, for an inner join, a condition on the key.
 * `conditions` and `changed` write those records into the clauses, so they come after the last
 * `add`. `settled` turns the same records into a real table and forgets them.
 */
#include "qlang/run/looked_up_columns.h"

#include <algorithm>

#include "ops/expression/member_set.h"
#include "ops/joins/taken_columns.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/tables.h"
#include "qlang/values/word_values.h"
#include "vec/dict.h"
#include "vec/sym.h"

namespace {

// Of which few values in the place of a name mean the same: letters would be a text there.
bool is_plain(const tal_t* column) {
    return tal_is_vector(column) && column->type <= TAL_TIME && column->type != TAL_CHARV &&
           tal_mmod(column) == TAL_MMOD_HEAP && !tal_is_slice(column);
}

} // namespace

const looked_up_columns::phrase* looked_up_columns::of(int64_t name) const {
    // The pointer leads into the vector, so it holds until phrases are added or cleared.
    const auto known = std::ranges::find(phrases, name, &phrase::name);
    return known == phrases.end() ? nullptr : &*known;
}

// `d.year` says more than d, and a vector of names within a phrase may be an application.
bool looked_up_columns::can_replace(const tal_t* x, int64_t name) const {
    // A null part of a clause reads no column.
    if (!x) return true;
    const auto leads_on = [own = tal_sym_text(name)](int64_t other) {
        const std::string_view text = tal_sym_text(other);
        return text.size() > own.size() && text.starts_with(own) && text[own.size()] == '.';
    };
    if (x->type == -TAL_SYM) return !leads_on(x->i64);
    if (x->type == TAL_DICT) {
        const tal_t* const trees = tal_dict_vals(x);
        for (int64_t i = 0; trees->type == TAL_SYM && i < trees->len; ++i)
            if (leads_on(tal_sym_at(trees, i))) return false;
        return trees->type == TAL_SYM || can_replace(trees, name);
    }
    // `changed` leaves vectors of symbols as they are, so a joined name within one would stay
    // unreplaced; that refuses the join.
    if (x->type == TAL_SYM && x->len > 1) {
        for (int64_t i = 0; i < x->len; ++i)
            if (tal_sym_at(x, i) == name) return false;
    }
    return x->type != TAL_LIST ||
           std::all_of(tal_items(x), tal_items(x) + x->len, [=, this](tal_t* part) { return can_replace(part, name); });
}

// False leaves the records as they were: phrases gather in `more` first, and a failed condition is
// taken off again.
bool looked_up_columns::add(tal_t* x, tal_t* y, bool inner) {
    tal_t *const keys = tal_dict_keys(y), *const values = tal_dict_vals(y);
    const auto is_clause = [](const tal_t* x) { return x && (x->type == TAL_DICT || x->type == TAL_LIST); };
    if (clauses.size() != 3 || !clauses[0] || clauses[0]->type != TAL_LIST || !clauses[1] || !is_clause(clauses[2]) ||
        (clauses[1]->type != -TAL_B8 && clauses[1]->type != TAL_DICT &&
         !(clauses[1]->type == TAL_LIST && !clauses[1]->len)))
        return false;
    // A dictionary maps one column to another, so a key of several columns has no phrase.
    if (tal_table_ncols(keys) != 1 || !taken_columns::suits(tal_table_nrows(x), tal_table_nrows(y))) return false;
    const ref key = tal_sym(tal_table_col_name(keys, 0));
    tal_t *const own = tal_table_get_col(x, key->i64), *const other = tal_table_get_col_idx(keys, 0);
    if (!own || own->type != other->type || !member_set::admits(own->type) || !is_plain(other) || of(key->i64))
        return false;
    std::vector<phrase> more;
    for (int64_t i = 0; i < tal_table_ncols(values); ++i) {
        const int64_t name = tal_table_col_name(values, i);
        tal_t* const column = tal_table_get_col_idx(values, i);
        const auto fits = [=, this](const tal_t* clause) { return can_replace(clause, name); };
        // The name must be new to x and to the earlier phrases, as a name can be replaced by one
        // thing alone.
        if (!is_plain(column) || tal_table_get_col(x, name) || of(name) || !std::ranges::all_of(clauses, fits))
            return false;
        // With shops keyed by shop, `region` becomes the two-item tree of the dictionary
        // shop!region and the name shop: the dictionary applied to the key column.
        ref dict = tal_dict_new(share(other), share(column));
        more.push_back({name, dict.failed() ? std::move(dict) : tal_list_of(std::move(dict), key.share())});
        if (more.back().tree.failed()) return false;
    }
    if (inner) {
        // The condition is `key in keys`. The keys stand in a list of one, which quotes them; bare
        // symbols would be read as names.
        met.push_back(tal_list_of(share(q_registry_lookup_name("in", 2)), key.share(), tal_list_of(share(other))));
        if (met.back().failed()) return met.pop_back(), false;
    }
    std::ranges::move(more, std::back_inserter(phrases));
    return true;
}

bool looked_up_columns::add_conditions(const tal_t* list) {
    if (clauses.size() != 3 || !clauses[0] || clauses[0]->type != TAL_LIST || list->type != TAL_LIST) return false;
    for (int64_t i = 0; i < list->len; ++i) met.push_back(share(tal_items(list)[i]));
    return true;
}

// Needs clauses[0] to be a list, which `add` and `add_conditions` have tested. The recorded
// conditions go first, then the query's own with their names replaced.
ref looked_up_columns::conditions() const {
    tal_t* const own = clauses[0];
    ref all = tal_list_new(int64_t(met.size()) + own->len);
    for (const ref& condition : met) all = tal_list_push(std::move(all), condition.share());
    for (tal_t* condition : items<tal_t*>(own)) {
        ref tree = changed(condition);
        all = tal_list_push(std::move(all), tree ? std::move(tree) : share(condition));
    }
    return all;
}

ref looked_up_columns::changed(tal_t* x) const {
    if (!x) return {};
    if (x->type == -TAL_SYM) {
        const phrase* const known = of(x->i64);
        return known ? known->tree.share() : ref();
    }
    if (x->type == TAL_DICT) {
        const tal_t* const trees = tal_dict_vals(x);
        // A general list, because a replaced name becomes a tree. A dictionary is rebuilt even
        // when nothing in it changes.
        ref list = tal_list_new(trees->len);
        for (int64_t i = 0; i < trees->len && !list.failed(); ++i) {
            const ref tree = collection_elem(trees, i);
            ref other = tree.failed() ? tree.share() : changed(tree);
            list = tal_list_push(std::move(list), other ? std::move(other) : tree.share());
        }
        return list.failed() ? std::move(list) : tal_dict_new(share(tal_dict_keys(x)), std::move(list));
    }
    if (x->type != TAL_LIST) return {};
    ref list;
    for (int64_t i = 0; i < x->len; ++i) {
        ref part = changed(tal_items(x)[i]);
        if (!part) continue;
        // The copy is made at the first part that changes, so the caller's tree stays untouched
        // and an unchanged list answers null.
        if (!list) list = tal_cow(share(x));
        if (!list.failed() && !part.failed()) list = tal_list_set(std::move(list), i, part);
        if (list.failed() || part.failed()) return list.failed() ? std::move(list) : std::move(part);
    }
    return list;
}

// Runs the functional select `?[x;conditions;0b;names!trees]`. With two columns in x and one
// phrase there are three names: two stand for themselves, and the third has phrases[0] as its
// tree.
ref looked_up_columns::settled(const ref& x) {
    const int64_t own = tal_table_ncols(x), all = own + int64_t(phrases.size());
    ref names = tal_vec_of_len(TAL_SYM, all), trees = tal_list_new(all), conditions = tal_list_new(int64_t(met.size()));
    if (names.failed()) return names;
    for (int64_t i = 0; i < all; ++i) {
        const phrase* const joined = i < own ? nullptr : &phrases[size_t(i - own)];
        const int64_t name = tal_data<int64_t>(names)[i] = joined ? joined->name : tal_table_col_name(x, i);
        trees = tal_list_push(std::move(trees), joined ? joined->tree.share() : tal_sym(name));
    }
    for (const ref& condition : met) conditions = tal_list_push(std::move(conditions), condition.share());
    if (trees.failed()) return trees;
    if (conditions.failed()) return conditions;
    const ref columns = tal_dict_new(std::move(names), std::move(trees)), whole = tal_bool(false);
    // The new lists hold their own references by now, so the records can go before the query runs.
    phrases.clear(), met.clear();
    tal_t* args[] = {x, conditions, whole, columns};
    return columns.failed() ? columns.share() : q_apply(q_registry_lookup_name("?", 2), args, 4);
}
