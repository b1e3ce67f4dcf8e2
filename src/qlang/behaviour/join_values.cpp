// Two operands meet by their shapes: lists one behind the other, dictionaries by their keys, and what fits a table
// becomes rows of it. A left side that nobody else holds grows where it lies.
#include "qlang/behaviour/join_values.h"

#include <algorithm>

#include "ops/index/keyed_rows.h"
#include "ops/rows/buffer.h"
#include "ops/rows/collect.h"
#include "ops/rows/item_kinds.h"
#include "ops/rows/texts.h"
#include "ops/rows/write.h"
#include "qlang/behaviour/append.h"
#include "qlang/behaviour/dollar.h"
#include "qlang/behaviour/entry.h"
#include "qlang/behaviour/enumerate.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/behaviour/search.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/frame.h"
#include "qlang/values/items.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/tables.h"

namespace {

bool is_empty_list(const tal_t* x) { return q_type_is_general(x) && x->len == 0; }

// A vector of one item, or a list of one value.
ref listed(tal_t* x) { return is_collection(x) || x->type == TAL_TABLE ? share(x) : q_enlist(x); }

// Short texts and letters, as loops make them one after the other.
std::optional<ref> join_letters(const tal_t* x, const tal_t* y) {
    constexpr int64_t most = 64;
    // An x with attributes other than this one is left to the general path.
    if (std::abs(x->type) != TAL_CHARV || std::abs(y->type) != TAL_CHARV || (x->attrs & ~TAL_ATTR_NOREF))
        return std::nullopt;
    std::string_view a, b;
    q_text_of(x, &a), q_text_of(y, &b);
    if (a.size() + b.size() > most) return std::nullopt;
    ref out = tal_vec_of_len(TAL_CHARV, int64_t(a.size() + b.size()));
    if (out.failed()) return out;
    // The inner copy returns the end of the first text, which is where the second begins.
    std::copy(b.begin(), b.end(), std::copy(a.begin(), a.end(), tal_data<char>(out)));
    return out;
}

// Lists, vectors and atoms one behind the other.
ref concat(tal_t* x, tal_t* y) {
    // Tries the cheapest way first and ends with a general list, which can hold anything. The
    // tests for empty lists have to come early, since () joined with 5 should be the vector of one
    // 5 and not a general list.
    if (std::optional<ref> text = join_letters(x, y)) return std::move(*text);
    ref left = listed(x), right = listed(y);
    if (left.failed()) return left;
    if (right.failed()) return right;
    if (is_empty_list(left)) return right;
    if (is_empty_list(right)) return left;
    if (left->type == TAL_LIST && right->type == TAL_LIST)
        return texts_packed(q_list_collapse(tal_vec_concat(left, right)));
    if (takes_items(left, right)) {
        // A copy of the first with room for both, which keeps what still holds of its attributes.
        ref out = with_room_for(std::move(left), right->len, right);
        if (!out.failed()) append_vector(out, right);
        return out;
    }
    // Two enumerations have the same type even if their domains differ, so equal types are not
    // enough for them.
    if (left->type == right->type && left->type != TAL_ENUM) return tal_vec_concat(left, right);
    // An enumeration joined with symbols gives symbols.
    if (left->type == TAL_ENUM || right->type == TAL_ENUM) {
        ref a = q_enum_plain(left), b = q_enum_plain(right);
        if (a.failed()) return a;
        if (b.failed()) return b;
        // It starts over only when neither side is an enumeration any more, so it cannot call
        // itself without end.
        if (a->type != TAL_ENUM && b->type != TAL_ENUM) return concat(a, b);
    }
    // An empty vector says nothing of the type.
    if (!left->len != !right->len) return std::move(right->len ? right : left);
    // Different types meet as general lists: 1 2 with `a gives (1;2;`a).
    ref a = q_list_uncollapse(left), b = q_list_uncollapse(right);
    if (a.failed()) return a;
    if (b.failed()) return b;
    return texts_packed(tal_vec_concat(a, b));
}

// Whether all are records of the same names, which lie in one table.
bool are_rows_alike(tal_t* x, tal_t* y) {
    // The order of the names counts too, as the lists of names are compared whole.
    return q_type_is_table(x) && q_type_is_table(y) && tal_equal(tal_items(x)[0], tal_items(y)[0]);
}

} // namespace

ref q_join_columns(tal_t* x, tal_t* y) {
    if (!q_type_is_table(x) && !q_type_is_table(y)) return q_join(x, y);
    const ref rows = q_list_collapse(share(y)); // new records can come as a list
    if (are_rows_alike(x, rows)) return q_join(x, rows);
    // Tables with different names cannot lie in one table, so both become lists of their rows.
    ref records = q_list_uncollapse(x), more = q_list_uncollapse(y);
    if (records.failed()) return records;
    return more.failed() ? std::move(more) : concat(records, more);
}

ref q_keys_like(const tal_t* held, ref keys) {
    if (keys.failed()) return keys;
    // General lists, symbols, enumerations and empty keys ask nothing of the new keys, which are
    // then returned as they are.
    if (held->type <= 0 || held->type >= TAL_ENUM || held->type == TAL_SYM || held->len == 0) return keys;
    const auto fits = [&](int type) { return type == held->type || q_cast_on_store(held->type, type); };
    const int type = std::abs(keys->type);
    if (type == held->type) return keys;
    if (keys->type == TAL_LIST) {
        // Every item has to be an atom that may be cast, or a null. One list or one unsuitable
        // atom refuses all, before anything is cast.
        for (const tal_t* key : items<tal_t*>(keys)) {
            if (key->type >= 0 || !(fits(-key->type) || tal_atom_is_null(key))) return q_err(Q_ERR_TYPE);
        }
    } else if (!fits(type)) {
        return q_err(Q_ERR_TYPE);
    }
    return q_dollar_cast(held->type, keys);
}

namespace {

// y's values under x's keys, new keys behind them in y's order. `strict` keeps the type of the values.
ref merge(tal_t* x, tal_t* y, bool strict) {
    // Finds a place for every key of y, appends those that x lacks, and then writes all of y's
    // values to their places in one amend. Both x and y are left as they were.
    tal_t *keys = tal_dict_keys(y), *held = tal_dict_keys(x);
    int64_t n = q_count(held), m = q_count(keys);
    if (m == 0) return share(x);
    // `found` is where x has each key, with n or more for an absent one. `first` is where the same
    // key first occurs within y, which shows up repeated new keys.
    ref found = q_dict_find_keys(x, keys),
        first = is_collection(keys) ? q_find_items(keys, keys) : q_search_find(keys, keys);
    if (found.failed()) return found;
    if (first.failed()) return first;
    if (found->type != TAL_I64 || first->type != TAL_I64) return q_err(Q_ERR_TYPE);

    // A new key's place, the same for all its occurrences.
    ref places = tal_vec_of_len(TAL_I64, m);
    buffer<int64_t> fresh(m);
    if (places.failed()) return places;
    if (!fresh) return q_err(Q_ERR_WSFULL);
    std::span<int64_t> at = items<int64_t>(places);
    int64_t added = 0;
    for (int64_t i = 0; i < m; ++i) {
        int64_t known = tal_data<int64_t>(found)[i], earlier = tal_data<int64_t>(first)[i];
        // With keys `a`b in x and `c`a`c in y, n is 2, `found` is 2 0 2 and `first` is 0 1 0. The
        // places become 2 0 2, and `fresh` holds just 0, so c is added once. A repeated key copies
        // an earlier entry of `at`, so the loop has to run from the front.
        at[i] = known < n ? known : earlier < i ? at[earlier] : n + added;
        if (known >= n && earlier == i) fresh[added++] = i;
    }

    ref old = share(tal_dict_vals(x)), next = share(tal_dict_vals(y));
    // An empty x does not bind the type, nor does a general list of values.
    if (strict && old->type > 0 && old->type < TAL_STR && old->type != next->type && n > 0) {
        if (!q_cast_on_store(old->type, next->type)) return q_err(Q_ERR_TYPE);
        next = q_dollar_cast(old->type, next);
        if (next.failed()) return next;
    }
    // Value tables with different columns are taken apart into records here, and the result is put
    // together again at the end.
    const bool apart = q_type_is_table(old) && !are_rows_alike(old, next);
    if (old->type != next->type || apart) {
        old = q_list_uncollapse(old);
        next = q_list_uncollapse(next);
        if (old.failed()) return old;
        if (next.failed()) return next;
    }
    ref more_keys = gather(keys, fresh.get(), added), more_values = gather(next, fresh.get(), added);
    if (added) more_keys = q_keys_like(held, std::move(more_keys));
    if (more_keys.failed()) return more_keys;
    if (more_values.failed()) return more_values;
    ref all_keys = added ? q_join(held, more_keys) : share(held);
    if (all_keys.failed()) return all_keys;
    ref values = !added                  ? share(old)
                 : old->type == TAL_LIST ? tal_vec_concat(old, more_values)
                                         : q_join(old, more_values);
    if (values.failed()) return values;
    tal_t* path = places;
    // The appended values come from the first occurrence of each new key, and only those were
    // added above. This step writes the values for keys that x had already, and goes over repeated
    // ones.
    ref out = q_amend_below(std::move(values), &path, 1, nullptr, next);
    if (apart) out = q_list_collapse(std::move(out));
    return out.failed() ? std::move(out) : tal_dict_new(std::move(all_keys), std::move(out));
}

// What a table cannot take as rows makes a list of its rows and the rest.
bool is_no_row(const ref& error) {
    std::string_view kind = q_err_class(error);
    return kind == "type" || kind == "length" || kind == "mismatch";
}

// `x,y`, and `x,:y` with `strict`, which keeps types.
ref join(ref x, tal_t* y, bool strict) {
    if (is_empty_list(x) && (q_is_any_table(y) || y->type == TAL_DICT || (is_collection(y) && y->len == 0)))
        return share(y);
    if (is_empty_list(y) && (q_is_any_table(x) || x->type == TAL_DICT || (is_collection(x) && x->len == 0))) return x;
    if (q_type_is_table(x) && !strict && !q_is_any_table(y) && y->type != TAL_DICT) {
        // A list may be a row of the table, so that is tried first on a shared x, which keeps x
        // for the second way. Only errors that say it is no row lead there; others, such as a lack
        // of memory, are returned.
        if (is_collection(y)) {
            ref rows = q_table_upsert(x.share(), y, true, false);
            if (!rows.failed() || !is_no_row(rows)) return rows;
        }
        ref rows = q_list_uncollapse(x);
        return rows.failed() ? std::move(rows) : concat(rows, y);
    }
    if (q_is_any_table(x)) {
        bool keys = q_type_is_keyed(x) && q_type_is_keyed(y);
        return q_table_upsert(std::move(x), y, keys || strict, keys);
    }
    if (x->type == TAL_DICT && q_type_is_table(y)) {
        // The dictionary becomes a table of one row, and the rows of y go behind it. Different
        // numbers of columns are refused beforehand.
        ref rows = q_enlist(x);
        if (rows.failed()) return rows;
        if (rows->type != TAL_TABLE || tal_table_ncols(rows) != tal_table_ncols(y)) return q_err(Q_ERR_MISMATCH);
        return q_table_upsert(std::move(rows), y, false, false);
    }
    if (x->type == TAL_DICT && y->type == TAL_DICT) return merge(x, y, strict);
    if (x->type == TAL_DICT || y->type == TAL_DICT) return q_err(Q_ERR_TYPE);
    if (y->type == TAL_TABLE) {
        ref rows = q_list_uncollapse(y);
        return rows.failed() ? std::move(rows) : concat(x, rows);
    }
    return concat(x, y);
}

// A few entries for a dictionary that nobody else holds, over those of their keys or behind them.
bool enters(tal_t* x, const tal_t* y) {
    constexpr int64_t few = 16;
    if (!q_type_is_plain_dict(x) || !q_type_is_plain_dict(y) || !held_alone(x, TAL_DICT)) return false;
    // References to the dictionary's own slots rather than copies, because adding an entry may put
    // longer vectors there, and the next round has to see them.
    tal_t *&keys = tal_items(x)[0], *&values = tal_items(x)[1], *new_keys = tal_dict_keys(y),
          *new_values = tal_dict_vals(y);
    // A part may be written to when nobody else holds it, it is no slice, and it has neither an
    // index nor a sorted mark that the new entries could make false.
    const auto is_open = [](const tal_t* v) {
        return is_collection(v) && v->type < TAL_ENUM && !tal_is_shared(v) && !tal_vec_index(v) &&
               !(v->attrs & (TAL_ATTR_SORTED | TAL_ATTR_SLICE));
    };
    if (!is_open(keys) || !is_open(values) || keys->type != new_keys->type || values->type != new_values->type ||
        !keys->len || new_keys->len > few || new_keys->len != q_count(new_values) || !q_has_key_words(keys))
        return false;
    // When this gives up midway, the entries added so far stay. The merge that follows finds those
    // keys in x and writes the same values over them.
    for (int64_t i = 0; i < new_keys->len; ++i) {
        const ref key = q_item(new_keys, i), value = q_item(new_values, i);
        if (key.failed() || value.failed()) return false;
        const int64_t at = tal_keys_find(keys, tal_key_word(key));
        const auto is = [](const ref& atom) { return val_out{reinterpret_cast<uintptr_t>(atom.get()), 0}; };
        if (at < 0) {
            if (!q_add_entry(x, is(key), is(value))) return false;
        } else if (values->type == TAL_LIST) {
            return false; // what is written over may leave a vector
        } else {
            store_items(values, &at, 1, value);
        }
    }
    return true;
}

// Behind the items of a vector or list that nobody else holds, without looking at those that are there.
// Nothing when it cannot be done in place.
std::optional<ref> grown(ref& x, tal_t* y) {
    if (x->type == TAL_DICT) return enters(x, y) ? std::optional(std::move(x)) : std::nullopt;
    // Memory that is shared or belongs to a longer vector must not grow. An empty list has no type
    // yet and takes that of y on the general path.
    if (tal_is_shared(x) || tal_is_slice(x) || is_empty_list(x)) return std::nullopt;
    // An atom, or a value that is neither list nor dictionary, becomes one item of a general list.
    if (x->type == TAL_LIST && (y->type < 0 || y->type > TAL_DICT)) return tal_list_append(std::move(x), y);
    // A vector behind a general list is spread into its items, so that each becomes an item of x.
    ref more = x->type == TAL_LIST && is_collection(y) ? q_list_uncollapse(y) : share(y);
    if (more.failed()) return more;
    if (!takes_items(x, more)) return std::nullopt;
    if (failure problem = replace(x, with_room_for(std::move(x), q_count(more), more))) return problem;
    append_vector(x, more);
    return texts_packed_in_growth(std::move(x), q_count(more));
}

// A keyed table as it comes out of joining it to an empty one: what stood last under a key counts.
ref each_key_once(tal_t* keyed) {
    // No rows of the keyed table make an empty one with the same columns.
    const int64_t* no_rows = nullptr;
    ref empty = tal_dict_new(gather(tal_dict_keys(keyed), no_rows, 0), gather(tal_dict_vals(keyed), no_rows, 0));
    ref out = empty.failed() ? std::move(empty) : q_table_upsert(std::move(empty), keyed, true, true);
    // Equal counts show that no key was repeated, so the table is shared as it stands and the
    // rebuilt one is dropped.
    return !out.failed() && q_count(out) == q_count(keyed) ? share(keyed) : std::move(out);
}

} // namespace

ref q_join(tal_t* x, tal_t* y) {
    if (q_is_any_table(x) && q_is_any_table(y)) {
        // An empty table gives way to the other side, whatever its columns are. Two keyed tables
        // still need repeated keys of y brought together, as joining them row by row would have
        // done.
        if (q_count(x) == 0) return q_type_is_keyed(x) && q_type_is_keyed(y) ? each_key_once(y) : share(y);
        if (q_count(y) == 0) return share(x);
    }
    if (q_provider_carrier_is(x) || q_provider_carrier_is(y)) {
        const ref left = q_provided_table(x), right = q_provided_table(y);
        return left.failed() ? left.share() : right.failed() ? right.share() : q_join(left, right);
    }
    return join(share(x), y, false);
}

ref q_join_grow(ref&& x, tal_t* y) {
    if (std::optional<ref> out = grown(x, y)) return std::move(*out);
    if (q_is_any_table(x) && q_is_any_table(y) && q_count(x) > 0 && q_count(y) > 0) {
        const bool keys = q_type_is_keyed(x) && q_type_is_keyed(y);
        return q_table_upsert(std::move(x), y, keys, keys); // in place when nobody else holds it
    }
    ref out = q_join(x, y);
    // x is let go only after the join has succeeded, so on this path the caller still has its
    // value after an error.
    if (!out.failed()) x = ref();
    return out;
}

bool q_is_one_more(tal_t* x, const tal_t* y) {
    // Asks whether y goes in as one item or is spread. An atom, an empty y and an empty x mean
    // that it is spread.
    if (!q_type_is_general(x) || x->len == 0 || !is_collection(y) || q_type_is_empty_list(y)) return false;
    if (!q_type_is_general(y)) { // but `r,:enlist 6` adds 6 to a list that has atoms, whatever else it has
        if (x->type == TAL_STR) return true;
        const item_kinds kinds(x);
        return kinds.lists() && !(y->len == 1 && kinds.atoms());
    }
    // Of a list's own kind, such as a record among records. Texts may begin with a letter.
    const bool texts = x->type == TAL_STR || (tal_items(x)[0] && tal_items(x)[0]->type == TAL_CHARV);
    // An item is one level shallower than its list. ((1 2;3 4);(5 6;7 8)) has rank 3 and (9 9;1 1)
    // has rank 2, so this is one more item; a y of rank 3 would be joined item by item.
    return q_index_rank(x) == 1 + (texts ? q_index_depth(y) : q_index_rank(y));
}

// Brings y to what x can hold, and then takes the first way that fits: one more item, rows of a
// table, growth in place, or a strict join that builds anew.
ref q_join_amend(ref&& x, tal_t* y) {
    ref made;
    if (q_type_is_plain_dict(x) && q_type_is_plain_dict(y) && tal_dict_vals(y)->type == -TAL_SYM) {
        tal_t* names = tal_dict_keys(y); // each of them gets the one symbol
        made = tal_dict_new(share(names), q_table_bcast_col(tal_dict_vals(y), q_count(names)));
        if (made.failed()) return made;
        // From here on y points into `made`, which is declared at the top so that it lives until
        // the return.
        y = made;
    } else if (x->type > 0 && x->type <= TAL_ENUM) {
        int8_t type = y->type < 0 ? int8_t(-y->type) : y->type;
        // A vector keeps its type: y is cast where storing allows it, and otherwise another type
        // is an error. An empty y is let through, and enumerations are left to the join.
        if (q_cast_on_store(x->type, type)) {
            made = q_dollar_cast(x->type, y);
            if (made.failed()) return made;
            y = made;
        } else if (type != x->type && (y->type < 0 || q_count(y) != 0) && !(x->type == TAL_ENUM)) {
            return q_err(Q_ERR_TYPE);
        }
    } else if (q_is_one_more(x, y)) {
        return q_append(std::move(x), y);
    }
    if (q_is_any_table(x)) {
        bool keys = q_type_is_keyed(x) && q_type_is_keyed(y);
        // The empty list has no rows to give, so the table comes back untouched.
        return q_type_is_empty_list(y) ? std::move(x) : q_table_upsert(std::move(x), y, true, keys);
    }
    if (std::optional<ref> out = grown(x, y)) return std::move(*out);
    ref out = join(x.share(), y, true);
    if (!out.failed()) x = ref();
    return out;
}

// Adds exactly one item and does not spread a list. A vector of atoms therefore takes only an atom
// of its own type, while a general list takes whatever comes.
ref q_append(ref&& x, tal_t* item) {
    if (is_empty_list(x)) {
        // The first item decides what kind of list this becomes.
        ref out = q_enlist(item);
        if (!out.failed()) x = ref();
        return out;
    }
    if (x->type == TAL_STR) {
        // An index over the texts is kept up along with the item. If it cannot take the item, the
        // text is joined as a list of one, so that it stays a single item.
        if (tal_has_index(x) && may_be_packed(item)) { // that takes the item too
            if (keyed_rows_add(x, item)) return std::move(x);
            const ref one = tal_list_of(share(item));
            if (std::optional<ref> out = grown(x, one)) return std::move(*out);
        }
        if (may_be_packed(item)) return tal_str_vec_append(std::move(x), chars_of(item));
        // What cannot lie among packed texts needs a general list, so they are unpacked first. x
        // is given up only when that has succeeded.
        ref list = texts_as_list(x);
        if (!list.failed()) list = tal_list_append(std::move(list), item);
        if (!list.failed()) x = ref();
        return list;
    }
    if (x->type == TAL_LIST) {
        if (tal_has_index(x)) {
            if (tal_is_vector(item) && keyed_rows_add(x, item)) return texts_packed_in_growth(std::move(x), 1);
            const ref one = tal_list_of(share(item));
            if (std::optional<ref> out = grown(x, one)) return std::move(*out);
        }
        ref longer = tal_list_append(std::move(x), item);
        if (longer.failed()) return longer;
        // Collapsing works on a second hold of the list, so that `longer` survives a failure, such
        // as a lack of memory. The new item is then dropped again and x gets back its former
        // items.
        ref out = q_catch_full([&] { return q_list_collapse(longer.share()); });
        if (out.failed()) return x = q_drop_last(std::move(longer)), std::move(out);
        // Letting go here leaves `out` as the only holder, as far as this function goes, before
        // the packing that follows.
        longer = ref();
        return texts_packed_in_growth(std::move(out), 1);
    }
    ref same;
    if (x->type == TAL_ENUM || q_enum_is(item)) {
        // A column over a domain takes the item as a position in that domain; plain symbols take
        // an enumerated item as its symbol. `same` keeps the new item alive until the end.
        same = x->type == TAL_ENUM ? q_enum_coerce(x, item) : q_enum_decay(item);
        if (same.failed()) return same;
        item = same;
    }
    // Nothing is cast at this point, so an item of another type, or a list, is refused.
    if (item->type != -x->type) return q_err(Q_ERR_TYPE);
    if (x->type == TAL_SYM && !tal_vec_index(x)) return tal_keys_append(std::move(x), item->i64);
    if (std::optional<ref> out = grown(x, item)) return std::move(*out);
    ref out = concat(x, item);
    if (!out.failed()) x = ref();
    return out;
}

// Makes x one item, or one row, shorter and copies only where somebody else holds it. Empty input
// comes back as it is.
ref q_drop_last(ref x) {
    ref out = tal_cow(std::move(x));
    if (out.failed() || out->len == 0) return out;
    if (out->type == TAL_TABLE) {
        ref& columns = owner(tal_items(out)[1]);
        // Making the table its own does not make its list of columns so, which may still be shared
        // with another table.
        columns = tal_cow(std::move(columns));
        for (int64_t k = 0; k < columns->len && !columns.failed(); ++k) {
            ref& column = owner(tal_items(columns)[k]);
            // The column is moved out of its slot, which adds no holder, so a column held by this
            // table alone can be shortened without a copy.
            column = q_drop_last(std::move(column));
        }
        return out;
    }
    if (out->type == TAL_LIST) tal_vec_touch(out);
    else if (tal_has_index(out)) tal_vec_detach_index(out); // it would still answer for the item
    --out->len;
    // The slot now lies behind the end, where the list no longer looks after it, so its item is
    // released here.
    if (out->type == TAL_LIST) owner(tal_items(out)[out->len]) = ref();
    return out;
}

// Drops n items from the front, or from the end where n is negative. False means that x is
// unchanged and the caller has to make a copy.
bool q_drop_in_place(tal_t*& x, int64_t n) {
    constexpr uint8_t harmless = TAL_ATTR_HAS_NULLS | TAL_ATTR_SYM_WIDTH;
    // The negation is done unsigned, since minus the smallest long would overflow. That value
    // stays negative and is refused below.
    const int64_t dropped = n < 0 ? int64_t(-uint64_t(n)) : n, first = n < 0 ? 0 : n;
    const int64_t left = dropped < 0 ? 0 : x->len - dropped; // the null drops everything
    // What goes may not be more than what stays: of 10 items, 3 can be dropped in place, leaving
    // 7, but not 6, leaving 4. Shared memory, memory that is not on the heap and other attributes
    // are refused as well.
    if (x->type < 0 || x->type > TAL_TIME || x->attrs & ~harmless || x->rc != 1 || tal_mmod(x) != TAL_MMOD_HEAP ||
        dropped < 0 || left <= 0 || left < dropped || is_mostly_gone(x, left))
        return false; // the memory of what is mostly gone can serve others
    if (x->type == TAL_LIST) {
        tal_t** items = tal_items(x);
        // Looks at the first item that stays, which is the item n when dropping from the front and
        // the item 0 when dropping from the end.
        if (!is_collection(items[first])) return false; // atoms that are left may make a vector, records a table
        tal_vec_touch(x);
        // The dropped items are released before the length changes, as nothing reaches them
        // afterwards.
        std::for_each_n(items + (n < 0 ? left : 0), dropped, [](tal_t* item) { tal_release(item); });
    }
    if (first) lose_first(x, first);
    else x->len = left;
    return true;
}

ref q_raze(tal_t* x) {
    while (x->type == TAL_DICT) x = tal_dict_vals(x);
    // A flat vector has no level to remove.
    if (x->type > 0 && x->type <= TAL_ENUM) return share(x);
    int64_t n = q_count(x);
    if (n <= 0) return tal_list_new(0);
    if (x->type == TAL_STR) return joined_texts(x, {});
    if (x->type == TAL_LIST) {
        // Items that can be joined in one go are done here. An empty answer means that they
        // cannot, and the loop below joins them one after the other.
        if (ref all = join_alike(x)) return texts_packed(q_list_collapse(std::move(all)));
    }
    ref out = tal_list_new(0);
    for (int64_t i = 0; i < n; ++i) {
        ref item = q_item(x, i);
        if (item.failed()) return item;
        // Moving `out` along leaves it without another holder, so it can grow in place instead of
        // being copied each round. It starts as the empty list, which takes on the type of the
        // first item.
        ref next = q_join_grow(std::move(out), item);
        if (next.failed()) return next;
        out = std::move(next);
    }
    return out;
}

// Uses up the list it is given: each item is taken out before it is joined, so its memory can be
// freed as soon as it has been copied, rather than when the whole is done.
ref q_raze_spent(tal_t* tables) {
    tal_vec_touch(tables);
    ref out = tal_list_new(0);
    for (int64_t i = 0; i < tables->len && !out.failed(); ++i) {
        // A null takes the place of the item, so that the list stays valid for whoever releases
        // it. After an error the items not yet reached are still in their places.
        const ref next = std::exchange(owner(tal_items(tables)[i]), share(&__tal_null));
        ref longer = q_join_grow(std::move(out), next);
        out = std::move(longer);
    }
    return out;
}
