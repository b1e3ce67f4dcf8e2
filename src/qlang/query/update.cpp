// `![t;c;b;a]`: update and delete in their functional form. The new value is built beside the old one;
// a global named by `t` is assigned once, at the end, so a failure leaves it as it was.
#include "ops/rows/gather.h"
#include "qlang/behaviour/dollar.h"
#include "qlang/behaviour/enumerate.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/io/files/named_files.h"
#include "qlang/io/files/set_get.h"
#include "qlang/ops/bang.h"
#include "qlang/ops/take.h"
#include "qlang/query/engine_phrases.h"
#include "qlang/query/few_groups.h"
#include "qlang/query/scope.h"
#include "qlang/query/select.h"
#include "qlang/run/amend.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/tables.h"
#include "runtime/interrupt.h"
#include "vec/sym.h"

namespace {

bool is_names(const tal_t* x) { return x->type == TAL_SYM && x->len > 0; }
// An empty clause and 0b both mean that there are no groups.
bool no_groups(const tal_t* by) { return q_is_empty_clause(by) || (by->type == -TAL_B8 && !by->i64); }

ref delete_names(tal_t* space, tal_t* names) {
    const int64_t ns = space->i64;
    // The environment's scope is set to 0 while names are unbound, with each name qualified by its
    // own namespace. The old scope is put back before either return, also after a problem.
    int64_t scope = q_env_scope(0);
    failure problem;
    for (int64_t i = 0; i < names->len && !problem; ++i) {
        int64_t name = q_env_qualify(ns, tal_sym_at(names, i));
        problem = name < 0 ? failure(q_name_refused(tal_sym_at(names, i))) : q_env_unbind(name);
    }
    q_env_scope(scope);
    if (problem) return problem;
    return share(space);
}

ref update_dict(tal_t* dict, tal_t* where, tal_t* by, tal_t* columns) {
    if (columns->type != TAL_DICT) {
        // Without a dictionary of phrases this is a delete, and for a dictionary only whole keys
        // can be deleted.
        return columns->type == TAL_SYM && q_is_empty_clause(where) ? q_drop(columns, dict) : q_err(Q_ERR_NYI);
    }
    if (!no_groups(by)) return q_err(Q_ERR_TYPE);
    if (!q_is_empty_clause(where)) return q_err(Q_ERR_NYI);
    q_source source;
    if (failure problem = source.open(dict)) return problem;
    q_scope scope(source, row_set::all(source.rows));
    q_phrases phrases = q_phrases_of(tal_dict_vals(columns));
    q_results values(int64_t(phrases.size()));
    // All phrases see the old dictionary, as nothing is joined before the last is done. With a and
    // b of 1 and 2, setting b to a+10 and c to b*2 gives b 11 and c 4. In q_join the new entries
    // win over old ones of the same key.
    for (const ref& phrase : phrases) {
        if (!values.add(scope.eval(phrase))) break;
    }
    ref list = values.done();
    ref entries = list.failed() ? std::move(list) : tal_dict_new(share(tal_dict_keys(columns)), std::move(list));
    return entries.failed() ? std::move(entries) : q_join(dict, entries);
}

// ---- new columns -------------------------------------------------------------------------------

// `rows` nulls that values like these can be stored among.
ref null_column(tal_t* values, int64_t rows) {
    if (q_enum_is(values)) return q_enum_null_col(q_enum_domain(values), rows);
    int type = std::abs(values->type);
    ref null = type && type < TAL_STR ? tal_typed_null(int8_t(-type)) : tal_null();
    // Only lists are asked what a missing item looks like, and the answer counts only if it is a
    // text. Lists of anything else begin with the general null.
    if (ref missing = type == TAL_LIST || type == TAL_STR ? missing_item(values) : ref();
        missing && missing->type == TAL_CHARV)
        null = std::move(missing); // rows of strings
    return null.failed() ? std::move(null) : q_table_bcast_col(null, rows);
}

bool differs_in_width(const tal_t* column, const tal_t* values) {
    auto whole = [](int type) { return type == TAL_I16 || type == TAL_I32 || type == TAL_I64; };
    int type = std::abs(values->type);
    return whole(column->type) && whole(type) && column->type != type;
}

// What an updated column begins with: the column, or nulls when it is new or replaced as a whole.
ref begin_column(const q_source& source, int64_t name, tal_t* values, bool all) {
    std::optional<ref> old = source.column(name);
    // An old column gives way only if all rows are written and the new values have a type of their
    // own: longs can then become floats. If some rows stay untouched, the old column is kept,
    // because their values must survive.
    bool typed = q_enum_is(values) || (values->type != TAL_LIST && std::abs(values->type) < TAL_STR);
    if (old && !(all && typed)) return std::move(*old);
    return null_column(values, source.rows);
}

// The column with these values at those rows.
ref store(ref column, int64_t name, tal_t* rows, tal_t* values) {
    // Whole numbers of another width are cast to the column's, so longs stored into an int column
    // leave it an int column. Everything else goes through q_enum_fit.
    ref cast =
        differs_in_width(column, values) ? q_dollar_cast(column->type, values) : q_enum_fit(column, values, name);
    if (cast.failed()) return cast;
    ref out = q_index_amend(std::move(column), &rows, 1, nullptr, cast);
    return out ? std::move(out) : q_err(Q_ERR_TYPE);
}

// A phrase's value as a column or an atom. An empty list stands for itself in each row, as every cell does; where there
// are no rows, one only says what the column is.
ref one_for_each(const tal_t* phrase, ref value, q_scope& scope) {
    const int64_t rows = scope.count();
    const bool repeats =
        (rows > 0 && is_collection(value) && value->len == 0) || q_is_cell(phrase, value, scope.source, rows);
    // Even without rows one cell is made, so that begin_column can read the column's type from it.
    return repeats ? q_table_bcast_col(value, std::max<int64_t>(rows, 1)) : std::move(value);
}

ref updated_column(int64_t name, tal_t* phrase, q_scope& scope) {
    const bool all = scope.rows().is_all();
    ref value = scope.eval(phrase);
    if (value.failed()) return value;
    // Has to be found out before one_for_each makes a column of one item from the cell: with no
    // rows there is nowhere to store that item, and the value only says which type a new column
    // has.
    const bool nowhere = scope.count() == 0 && q_is_cell(phrase, value, scope.source, 0);
    value = one_for_each(phrase, std::move(value), scope);
    // A value as long as the table is the new column itself, so nothing has to be amended.
    if (value.failed() || (all && is_collection(value) && value->len == scope.source.rows)) return value;
    ref column = begin_column(scope.source, name, value, all);
    if (column.failed() || nowhere) return column;
    ref rows = scope.rows().numbers();
    return rows.failed() ? std::move(rows) : store(std::move(column), name, rows, value);
}

// The column with an item for each row in force.
ref with_items(int64_t name, ref items, q_scope& scope) {
    // When all rows are in force, the items are the finished column. Otherwise they are stored
    // into the old one, or among nulls if the name is new.
    if (items.failed() || scope.rows().is_all()) return items;
    ref column = begin_column(scope.source, name, items, false);
    if (column.failed()) return column;
    ref rows = scope.rows().numbers();
    return rows.failed() ? std::move(rows) : store(std::move(column), name, rows, items);
}

// Each group's value in all rows of the group.
ref updated_by_group(int64_t name, tal_t* tree, q_scope& scope, q_groups& groups) {
    const q_source& source = scope.source;
    const bool all = scope.rows().is_all();
    // The ways that handle all groups at once are tried first. Only a phrase that neither of them
    // knows is evaluated group by group below.
    std::optional<ref> known = q_by_aggregate(tree, scope, groups);
    if (!known) known = q_by_neighbours(tree, scope, groups);
    if (known) return with_items(name, std::move(*known), scope);
    q_phrase phrase(tree);
    ref column;
    if (groups.count() == 0) { // only says what the column is
        // The phrase runs once over no rows, just to learn the type that a new column would have.
        q_scope none(source, row_set::list(tal_vec_new(TAL_I64, 0), source.rows));
        ref value = phrase.eval(none);
        if (!value.failed()) value = one_for_each(tree, std::move(value), none);
        return value.failed() ? std::move(value) : begin_column(source, name, value, all);
    }
    for (int64_t g = 0; g < groups.count(); ++g) {
        if (g % 1024 == 0 && tal_interrupted()) return q_err(Q_ERR_STOP);
        q_scope group(groups, g);
        int64_t n = group.count();
        ref value = phrase.eval(group);
        if (value.failed()) return value;
        // Noted before one_for_each repeats the empty list for each row, since afterwards the
        // value is no longer empty.
        bool empty = n > 0 && is_collection(value) && value->len == 0;
        value = one_for_each(tree, std::move(value), group);
        if (value.failed()) return value;
        // The first group's value decides how the column begins, and later groups are stored into
        // that same column. If that value is an empty list and all rows are written, the column
        // starts with general nulls, so that its cells can hold lists.
        if (!column)
            column =
                empty && all ? q_table_bcast_col(&__tal_null, source.rows) : begin_column(source, name, value, all);
        if (column.failed()) return column;
        ref numbers = group.rows().numbers();
        if (numbers.failed()) return numbers;
        // The column is moved into `store` and comes back, so that no second reference is held
        // here while it is amended.
        column = store(std::move(column), name, numbers, value);
        if (column.failed()) return column;
    }
    return column;
}

ref update_table(q_scope& scope, tal_t* by, tal_t* columns) {
    const q_source& source = scope.source;
    const bool grouped = !no_groups(by);
    if (grouped && by->type == TAL_DICT && q_names_collide(tal_dict_keys(by))) return q_err(Q_ERR_DUP);
    // A single atom is one key, a dictionary gives its values as keys, and any other list is taken
    // as the phrases themselves.
    const q_phrases keys = !grouped       ? q_phrases()
                           : by->type < 0 ? q_phrase_alone(by)
                                          : q_phrases_of(by->type == TAL_DICT ? tal_dict_vals(by) : by);
    tal_t* names = tal_dict_keys(columns);
    const q_phrases phrases = q_phrases_of(tal_dict_vals(columns));
    q_groups groups;
    std::vector<ref> made;
    const bool few = grouped && !q_query_plain && names->type == TAL_SYM && source.rows <= few_groups::most;
    if (few) made.resize(phrases.size());
    // If this works, `made` has one entry for each name, and the loop over the names further down
    // has nothing left to do.
    if (few && q_by_few(phrases, keys, {scope, source, scope.count()}, {}, made)) {
        for (size_t k = 0; k < made.size(); ++k) {
            made[k] = with_items(tal_sym_at(names, int64_t(k)), std::move(made[k]), scope);
            if (made[k].failed()) return std::move(made[k]);
        }
    } else if (grouped) {
        // Drops the empty entries from the resize above; the loop below starts at `made.size()`
        // and would otherwise skip those columns.
        made.clear();
        if (failure problem = groups.open(keys, scope)) return problem;
        if (const tal_err_t status = find_starts(&groups.numbers)) return failure(status);
    }
    if (names->type != TAL_SYM) return q_err(Q_ERR_TYPE);
    // Each phrase reads the old table, because the new columns are put in only after all are made.
    // So `a`b!`b`a swaps two columns.
    for (int64_t k = int64_t(made.size()); k < names->len; ++k) {
        const ref& phrase = phrases[k];
        int64_t name = tal_sym_at(names, k);
        ref column = grouped ? updated_by_group(name, phrase, scope, groups) : updated_column(name, phrase, scope);
        if (column.failed()) return column;
        if (q_count(column) != source.rows) return q_err(Q_ERR_LENGTH);
        made.push_back(std::move(column));
    }
    ref out = tal_table_new(tal_table_ncols(source.value) + names->len);
    for (int64_t i = 0; i < tal_table_ncols(source.value) && !out.failed(); ++i)
        out = tal_table_add_col(std::move(out), tal_table_col_name(source.value, i),
                                tal_table_get_col_idx(source.value, i));
    for (int64_t k = 0; k < names->len && !out.failed(); ++k) {
        // Looked up in `out` and not in the old table, so a name that is given twice finds the
        // column just added, and the later phrase wins.
        const int64_t name = tal_sym_at(names, k), at = tal_table_find_col(out, name);
        if (at < 0) out = tal_table_add_col(std::move(out), name, made[k]);
        else tal_table_set_col_idx(out, at, made[k]);
    }
    return out;
}

ref delete_columns(const q_source& source, tal_t* names, int64_t* keys) {
    ref left = q_drop(names, source.value);
    if (left.failed()) return left;
    // A table must keep at least one column, so deleting all of them is a domain error.
    if (tal_table_ncols(left) == 0) return q_err(Q_ERR_DOMAIN);
    // Without one of its key columns the table loses its key altogether. `was` keeps the old
    // number, because `*keys` is changed inside the loop.
    for (int64_t k = 0, was = *keys; k < was; ++k) {
        if (tal_table_find_col(left, tal_table_col_name(source.value, k)) < 0) *keys = 0;
    }
    // A keyed table needs a column besides its keys: with keys a and b and one value v, deleting v
    // leaves two columns for two keys, so the result is a plain table.
    if (*keys >= tal_table_ncols(left)) *keys = 0;
    return left;
}

ref changed(tal_t* value, tal_t* where, tal_t* by, tal_t* columns) {
    if (std::optional<ref> few = q_update_few(value, where, by, columns)) return std::move(*few);
    // `held` owns the table that `value` points to from here on, so it has to live until the end
    // of the function.
    const ref held = q_provided_table(value);
    if (held.failed()) return held.share();
    value = held;
    if (q_type_is_plain_dict(value)) return update_dict(value, where, by, columns);
    q_source source;
    if (!q_type_is_table(value) && !q_type_is_keyed(value)) return q_err(Q_ERR_TYPE);
    if (q_type_is_mounted(value) && columns->type != TAL_DICT) return q_err(Q_ERR_SPLAY);
    if (failure problem = source.open(value)) return problem;
    ref out;
    if (is_names(columns) && q_is_empty_clause(where)) {
        out = delete_columns(source, columns, &source.keys);
    } else {
        q_scope scope(source, row_set::all(source.rows));
        if (failure problem = scope.where(where)) return problem;
        if (q_is_empty_clause(columns) || (columns->type == TAL_SYM && columns->len == 0)) {
            // With no row to delete, the table is shared as it is, its keys included, and nothing
            // is built.
            if (scope.count() == 0) return q_type_unmounted(share(value));
            // A delete is done by keeping the rows that the condition did not choose.
            row_set kept = scope.rows().others();
            if (kept.failed()) return q_err(Q_ERR_WSFULL);
            // Plain vectors: what was deleted shall not stay in memory.
            out = q_table_map_cols(source.value, [&](tal_t* column) {
                ref rows = kept.column(column);
                return rows.failed() || !tal_is_slice(rows) ? std::move(rows) : tal_cow(std::move(rows));
            });
        } else if (columns->type == TAL_DICT) {
            out = update_table(scope, by, columns);
        } else {
            out = q_err(Q_ERR_TYPE);
        }
    }
    // source.open laid the keys out as ordinary columns, the first `keys` of them. They are made
    // keys again here, by the number that delete_columns may have set to 0.
    return out.failed() || !source.keys ? std::move(out) : q_key_by(source.keys, out);
}

} // namespace

// `![t;c;b;a]`
static ref q_update(tal_t** args, int64_t n) {
    if (n != 4) return q_err(Q_ERR_RANK);
    tal_t *target = args[0], *where = args[1], *by = args[2], *columns = args[3];
    if (!target || !where || !by || !columns) return q_err(Q_ERR_TYPE);
    if (q_lacks_phrases(by) || q_lacks_phrases(columns)) return q_err(Q_ERR_LENGTH);
    // A table given by value yields the changed table. One given by name is assigned, and the name
    // is returned.
    if (target->type != -TAL_SYM) return changed(target, where, by, columns);

    int64_t name = target->i64;
    // The quick way changes the named table where it lies, and the environment is told afterwards.
    // If it declines, the general way below builds a new value.
    if (q_env_handle_at_hand(name) && q_update_few_here(q_env_handle_get(name), where, by, columns))
        return q_env_handle_changed(name), share(target);
    if (q_is_vl(target)) return q_err(q_handles_vl(tal_sym_text(name)).names_table() ? Q_ERR_NYI : Q_ERR_DOMAIN);
    if (q_io_is_fsym(target))
        return q_io_change_by(target, [&](tal_t* value) { return changed(value, where, by, columns); });
    // Comes before the variable is looked up, since a namespace need not be a variable: deleting
    // names without a condition unbinds them there.
    if (q_is_empty_clause(where) && is_names(columns) && q_env_ns_exists(name)) return delete_names(target, columns);
    std::optional<ref> known = q_env_handle_resolve(name);
    if (!known) return q_err_name(tal_sym_text(name));
    ref value = std::move(*known);
    if (value.failed()) return value;
    if (q_provider_carrier_is(value)) return q_err(Q_ERR_NYI);
    if (q_type_is_mounted(value)) return q_err(Q_ERR_SPLAY);
    ref result = changed(value, where, by, columns);
    if (result.failed()) return result;
    // `changed` is done reading the old value, so the reference held here is dropped before the
    // name gets the new one.
    value = ref();
    if (failure problem = q_env_handle_set(name, result)) return problem;
    return share(target);
}

// One operator with two meanings by number of arguments: two go to q_bang, four are an update or a
// delete. The address of this function also serves q_is_quiet_word to recognise `!`.
ref q_bang_or_update(tal_t** args, int64_t n) {
    if (n == 4) return q_update(args, n);
    return n == 2 ? q_bang(args[0], args[1]) : q_err(Q_ERR_RANK);
}
