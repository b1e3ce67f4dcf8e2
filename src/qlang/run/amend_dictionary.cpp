// Amending dictionaries, keyed tables among them: a key that is new adds an entry.
#include <algorithm>

#include "qlang/behaviour/append.h"
#include "qlang/behaviour/dollar.h"
#include "qlang/behaviour/enumerate.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/behaviour/sought_rows.h"
#include "qlang/run/amend.h"
#include "qlang/values/attribute.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"
#include "qlang/values/word_row.h"

namespace {

// Works on the keys and values where they are; what `f` leaves there is the dictionary's again.
template <class F>
ref open_dict(ref&& x, F&& f) {
    ref out = tal_cow(std::move(x));
    if (out.failed()) return out;
    ref &keys = owner(tal_items(out)[0]), &values = owner(tal_items(out)[1]);
    failure problem = q_catch_full([&] { return f(keys, values); });
    const bool is_marked = (out->attrs & TAL_ATTR_SORTED) && is_collection(keys);
    if (is_marked && q_attr_letter(keys) != 's') out->attrs &= ~TAL_ATTR_SORTED; // a new key broke the order
    if (!problem) return out;
    x = std::move(out);
    return problem;
}

// The old item of a key that is new: what leaves the other operand as it is, else a null.
ref first_item(const q_change& c, tal_t* values, bool with_y) {
    if (with_y && c.row) {
        if (ref identity = q_ops_identity(c.row, Q_IDENTITY_ANY)) return identity;
    }
    return q_join_item(values, -1);
}

// Rows of a keyed table: whole ones are put there whatever their keys, others must have theirs already.
ref amend_keyed(ref&& x, tal_t* key, tal_t* at, q_path rest, const q_change& c, tal_t* y) {
    tal_t *keys = tal_dict_keys(x), *values = tal_dict_vals(x);
    const int64_t count = tal_table_nrows(keys);
    if (!rest.empty()) {
        const std::span<const int64_t> rows(at->type < 0 ? &at->i64 : tal_data<int64_t>(at),
                                            size_t(at->type < 0 ? 1 : at->len));
        if (std::any_of(rows.begin(), rows.end(), [&](int64_t p) { return p >= count; })) return q_err(Q_ERR_INDEX);
        return open_dict(std::move(x), [&](ref&, ref& held) -> failure {
            return replace(held, q_amend(std::move(held), at, rest, c, y));
        });
    }
    ref row = share(y);
    if (c.f) {
        ref old = at->type < 0 && at->i64 >= count && !c.appends ? first_item(c, values, y != nullptr)
                                                                 : q_index_at(values, at);
        row = old.failed() ? std::move(old) : c.apply(old, y);
        if (row.failed()) return row;
        if (row->type < 0) row = q_table_bcast_col(row, tal_table_ncols(values)); // the same for each column
    }
    if (row.failed()) return row;
    if (key->type != TAL_TABLE && !q_type_is_plain_dict(row)) {
        ref cells = q_as_row(values, row);
        if (!cells.failed() && !is_collection(cells)) cells = tal_list_of(std::move(cells));
        if (cells.failed()) return cells;
        if (cells->len != tal_table_ncols(values)) return q_err(Q_ERR_LENGTH);
        row = tal_dict_new(table_colnames(values), std::move(cells));
    }
    if (q_type_is_plain_dict(row)) {
        if (!q_fits_names(values, row)) return q_err(Q_ERR_INDEX);
        // it may have some of the columns only
        row = q_enlist(row);
    } else {
        row = q_table_rows_normalize(values, row, true);
    }
    ref where = q_table_rows_normalize(keys, key, true);
    if (where.failed()) return where;
    if (row.failed()) return row;
    if (tal_table_nrows(where) != tal_table_nrows(row)) return q_err(Q_ERR_LENGTH);
    ref rows = tal_dict_new(std::move(where), std::move(row));
    return rows.failed() ? std::move(rows) : q_table_upsert(std::move(x), rows, true, true);
}

// Symbols of a list that lacks the new one become plain, as in a table's column.
ref fitting(ref& items, tal_t* item) {
    const bool listed = items->type == TAL_ENUM && q_enum_domain_kind(q_enum_domain(items)) == Q_ENUM_SYMBOLS;
    return listed ? q_enum_fit(items, item, 0) : share(item);
}

ref append_key(ref&& keys, tal_t* key) {
    if (keys->type != TAL_TABLE) {
        const ref own = fitting(keys, key), like = own.failed() ? own.share() : q_keys_like(keys, own.share());
        return like.failed() ? like.share() : q_append(std::move(keys), like);
    }
    const ref row = q_table_rows_normalize(keys, key, true);
    return row.failed() ? row.share() : q_table_append(std::move(keys), row);
}

// Dictionaries under keys lie together as the rows of a table for as long as their names are the same.
// Answers whether this one could be put there.
bool put_row(ref& keys, tal_t* key, ref& values, tal_t* at, bool known, tal_t* y) {
    if (!q_type_is_plain_dict(y)) return false;
    ref row = q_table_rows_normalize(values, y, false);
    if (row.failed()) return false;
    if (known) return !replace(values, q_amend(std::move(values), at, {}, {}, y));
    if (replace(keys, append_key(std::move(keys), key))) return false;
    if (!replace(values, q_catch_full([&] { return q_table_append(std::move(values), row); }))) return true;
    keys = q_drop_last(std::move(keys));
    return false;
}

// An entry for a new key: what the change makes of no item.
failure add_entry(ref& keys, tal_t* key, ref& values, const q_change& c, tal_t* y) {
    const ref none = c.f ? first_item(c, values, y != nullptr) : ref();
    if (none.failed()) return none.share();
    ref item = c.apply(none, y);
    if (item.failed()) return item;
    if (c.assigns && values->type > 0 && item->type < 0 && q_cast_on_store(values->type, -item->type))
        item = q_dollar_cast(values->type, item);
    const ref nothing = values->type == TAL_LIST && !values->len ? values.share() : ref(); // the first may make a table
    if (failure problem = replace(values, q_append(std::move(values), item))) return problem;
    failure problem = replace(keys, q_catch_full([&] { return append_key(std::move(keys), key); }));
    if (problem) values = nothing ? nothing.share() : q_drop_last(std::move(values));
    return problem;
}

// Where one key stands, whatever it is.
ref place_of(tal_t* x, tal_t* key) {
    if (!q_type_is_general(tal_dict_keys(x)) || !is_collection(key)) return q_dict_positions(x, key);
    const ref one = tal_list_of(share(key));
    return one.failed() ? one.share() : q_dict_find_keys(x, one);
}

ref amend_key(ref&& x, tal_t* key, q_path rest, const q_change& c, tal_t* y) {
    const ref at = place_of(x, key);
    if (at.failed()) return at.share();
    if (q_type_is_keyed(x)) return amend_keyed(std::move(x), key, at, rest, c, y);
    if (at->type != -TAL_I64 && !(at->type == TAL_I64 && at->len == 1)) return q_err(Q_ERR_TYPE);
    const int64_t p = at->type < 0 ? at->i64 : tal_data<int64_t>(at)[0];
    const bool known = p < q_count(tal_dict_keys(x));
    const auto put = [&](ref& keys, ref& values) -> failure {
        if (!known && !rest.empty()) return q_err(Q_ERR_INDEX);
        const ref own = y && !c.f && rest.empty() ? fitting(values, y) : share(y);
        if (own.failed()) return own.share();
        if (!known) return add_entry(keys, key, values, c, own);
        return replace(values, q_type_is_table(values) ? q_amend(std::move(values), at, rest, c, own)
                                                       : q_amend_item(std::move(values), p, rest, c, own));
    };
    return open_dict(std::move(x), [&](ref& keys, ref& values) -> failure {
        if (!q_type_is_table(values)) return put(keys, values);
        if (!rest.empty()) {
            failure problem = put(keys, values);
            if (!problem || !known) return problem;
        } else if (!c.f && put_row(keys, key, values, at, known, y)) {
            return {};
        }
        ref rows = q_list_uncollapse(values);
        if (rows.failed()) return rows;
        if (failure problem = put(keys, rows)) return problem;
        values = std::move(rows);
        return {};
    });
}

} // namespace

ref q_amend_dict(ref&& x, tal_t* i, q_path rest, const q_change& c, tal_t* y) {
    if (tal_dict_vals(x)->type < 0) return q_err(Q_ERR_TYPE); // names over a place
    if (q_index_elided(i) || q_index_names_columns(x, i)) {
        return open_dict(std::move(x), [&](ref&, ref& values) -> failure {
            return replace(values, q_amend(std::move(values), i, rest, c, y));
        });
    }
    if (q_index_is_one_key(x, i)) return amend_key(std::move(x), i, rest, c, y);
    if (i->type == TAL_LIST && q_type_is_empty_list(tal_dict_keys(x))) {
        // Nothing says yet what a key is: the items of the list are the keys.
        ref out = q_amend_each(std::move(x), i, rest, c, y, amend_key);
        if (!q_err_is(out, Q_ERR_TYPE) || i->len < 2 || tal_items(i)[0]->type == tal_items(i)[1]->type) return out;
        const ref why = tal_charv("type: keys of several types; one key that is a list is given by enlist");
        return q_err_signal(Q_ERR_TYPE, why);
    }
    return q_amend_each(std::move(x), i, rest, c, y);
}
