// Amending by index. A level takes the item that changes out of its container, amends it and puts it
// back, so that what nobody else holds changes in place; whatever fails puts everything back first.
#include <algorithm>

#include "ops/rows/buffer.h"
#include "ops/rows/depth.h"
#include "ops/rows/texts.h"
#include "ops/rows/write.h"
#include "qlang/ops/q_append.h"
#include "qlang/ops/q_cast.h"
#include "qlang/ops/q_fill.h"
#include "qlang/ops/q_join.h"
#include "qlang/ops/q_rows.h"
#include "qlang/ops/q_trap.h"
#include "qlang/run/q_call.h"
#include "qlang/run/q_caller.h"
#include "qlang/run/q_index.h"
#include "qlang/values/q_enum.h"
#include "qlang/values/q_list.h"
#include "qlang/values/q_table.h"

namespace {

// What happens to an item: it becomes y, or f[item;y], or f[item].
struct change {
    // Null when the item simply becomes y. A verb that assigns is turned into null as well by
    // q_index_amend, so that the code below has one case for storing.
    tal_t* f;
    // The registry's row of f, null when f is not built in.
    const q_op_row* row;
    bool appends;               // f is `,`
    bool assigns;               // the form x[i]:y, which turns int into long and back
    q_quick_fn quick = nullptr; // f for plain numbers
};

// i is the index of this level, and rest holds the m indexes still to follow below it. With m at 0
// the change happens here. x is an rvalue reference and not a value so that a failing call can
// leave the container in the caller's variable. y is null when f takes the item alone.
ref amend(ref&& x, tal_t* i, tal_t* const* rest, int64_t m, const change& c, tal_t* y);

bool converts(const tal_t* to, const tal_t* v) { return q_cast_on_store(to->type, std::abs(v->type)); }

// ---- one item ----

ref item_after(const change& c, tal_t* old, tal_t* y) {
    // A missing y decides about the number of arguments: f[item] without it, f[item;y] with it.
    if (!c.f) return share(y);
    tal_t* args[] = {old, y};
    return q_apply_row(c.f, c.row, args, y ? 2 : 1);
}

// Puts v in place of item p of a list or vector.
ref store(ref&& x, int64_t p, ref v, bool assigns) {
    if (x->type == TAL_LIST) {
        ref out = tal_cow(std::move(x));
        if (out.failed()) return out;
        // owner lets the raw slot be treated as a ref, so the assignment gives the old item back
        // and takes over v.
        owner(tal_items(out)[p]) = std::move(v);
        return out;
    }
    if (x->type == TAL_STR) {
        // A value that cannot be packed as text does not fit into a string vector. The vector is
        // then made a general list, and the store starts again with that.
        if (may_be_packed(v)) return tal_str_vec_set(std::move(x), p, chars_of(v));
        ref list = texts_as_list(x);
        if (list.failed()) return list;
        x = ref();
        return store(std::move(list), p, std::move(v), assigns);
    }
    // Casting is done for the form x[i]:y alone. Other stores have to bring the right type
    // themselves, or fail below.
    if (assigns && v->type < 0 && converts(x, v)) {
        v = q_dollar_cast(x->type, v);
        if (v.failed()) return v;
    }
    if (x->type == TAL_ENUM && v->type != -TAL_ENUM) {
        v = q_enum_coerce(x, v);
        if (v.failed()) return v;
    }
    if (v->type < 0 && tal_takes_items(x, v)) {
        ref out = tal_make_room(std::move(x), 0);
        if (!out.failed()) tal_store_items(out, &p, 1, v);
        return out;
    }
    // A null atom of another type is taken as the null of this vector's type. Any other atom of a
    // different type is a type error, found before the vector is copied.
    bool null = v->type != -x->type && tal_atom_is_null(v);
    if (!null && v->type != -x->type) return q_err(Q_ERR_TYPE);
    ref out = tal_cow(std::move(x));
    if (out.failed()) return out;
    tal_vec_touch(out);
    if (null ? tal_vec_set_null(out, p) != TAL_OK : !store_typed_elem(out, p, v)) {
        // Types without a null of their own hold zero, a blank or the empty symbol.
        with_items(out, [&]<class T>(type_tag<T>) { tal_data<typename T::item>(out)[p] = T::null(); });
    }
    return out;
}

// Takes item p out, lets `f` amend it, and puts what it answers back.
template <class F>
ref within(ref&& list, int64_t p, F&& f) {
    ref out = tal_cow(std::move(list));
    if (out.failed()) return out;
    ref& slot = owner(tal_items(out)[p]);
    // The slot is empty while f runs, so the container does not hold the item a second time, and f
    // can change it in place.
    ref item = std::move(slot);
    ref changed = f(std::move(item));
    if (changed.failed()) {
        // f has left the unchanged item in the reference it was given. It goes back into its slot,
        // and the container back to the caller, before the error is passed on.
        slot = std::move(item);
        list = std::move(out);
        return changed;
    }
    slot = std::move(changed);
    return out;
}

// A list whose item p has changed becomes a vector where it can.
ref settled(ref list, int64_t p) {
    if (list.failed() || list->type != TAL_LIST) return list;
    // Comparing the changed item with the first one is a cheap test: if their types differ, the
    // list cannot become a vector, and q_list_collapse is spared. The list must have items, as
    // item 0 is read.
    const tal_t *first = tal_items(list)[0], *item = tal_items(list)[p];
    return first && item && first->type == item->type ? q_list_collapse(std::move(list)) : std::move(list);
}

ref amend_item(ref&& x, int64_t p, tal_t* const* rest, int64_t m, const change& c, tal_t* y) {
    if (p < 0 || p >= x->len) return q_err(Q_ERR_INDEX);
    if (m > 0) {
        if (x->type == TAL_STR) {
            // A string vector has no item of its own to take out, so the text is made, amended and
            // then stored again. Until that store x is untouched.
            ref item = q_item(x, p);
            if (!item.failed()) item = amend(std::move(item), rest[0], rest + 1, m - 1, c, y);
            return item.failed() ? std::move(item) : store(std::move(x), p, std::move(item), c.assigns);
        }
        // A typed vector holds plain items, and there is nothing below them for a further index.
        if (x->type != TAL_LIST) return q_err(Q_ERR_TYPE);
        return within(std::move(x), p,
                      [&](ref&& item) { return amend(std::move(item), rest[0], rest + 1, m - 1, c, y); });
    }
    if (c.appends && y && x->type == TAL_LIST) {
        // An append grows the item inside its list. Taken out of its slot, it can be extended
        // without a copy when nobody else holds it.
        return within(std::move(x), p, [&](ref&& item) { return q_join_grow(std::move(item), y); });
    }
    if (!c.f) return store(std::move(x), p, share(y), c.assigns);
    ref old = q_item(x, p);
    if (old.failed()) return old;
    ref item = item_after(c, old, y);
    if (item.failed()) return item;
    old = ref();
    return store(std::move(x), p, std::move(item), c.assigns);
}

// ---- many items ----

// Item k of what is stored or combined: y's own when it has items, else y whole.
struct operands {
    tal_t* y;
    bool each;
    // Without y this gives an empty ref, which item_after understands as a call with one argument.
    ref at(int64_t k) const { return !y ? ref() : each ? q_item(y, k) : share(y); }
};

// All positions of a typed vector at once, where nothing can fail any more.
bool scatter(ref& x, const int64_t* rows, int64_t n, tal_t* y, bool each, ref& problem) {
    // False means that nothing was touched, and the caller goes on item by item. True means that
    // the matter is settled, and problem then tells whether it failed. An atom is spread over the
    // rows, so each must be false for it, and true for a vector.
    if (x->type == TAL_LIST || !tal_takes_items(x, y) || each == tal_is_atom(y)) return false;
    ref out = tal_make_room_for(std::move(x), 0, y);
    if (out.failed()) return problem = std::move(out), true;
    tal_store_items(out, rows, n, y);
    x = std::move(out);
    return true;
}

// Combines plain numbers where they lie, repeated positions one after the other. Answers how far it
// came: what is no such pair is left to the verb.
int64_t count_numbers(tal_t* x, const int64_t* rows, int64_t n, const change& c, tal_t* y, bool each) {
    // x must be writable and the rows within it, which amend_rows has seen to. Items of y are read
    // one by one from long and float vectors; other vectors are left to the verb from the start.
    if (each && y->type != TAL_I64 && y->type != TAL_F64) return 0;
    tal_vec_touch(x);
    bool whole = x->type == TAL_I64;
    int64_t* to = tal_data<int64_t>(x);
    val right = each ? val() : val::from(y);
    for (int64_t k = 0; k < n; ++k) {
        if (each) right = q_item_val(y, k);
        int64_t& item = to[rows[k]];
        // The same 64 bits are read as a long or as a double, depending on the vector. The old
        // item is read anew for each position, so + with 1 2 at the positions 0 0 takes 10 to 11
        // and then to 13.
        val next, old = whole ? val::of(item) : val::of(std::bit_cast<double>(item));
        // A result of another type, such as a float for a long vector, cannot lie in this place.
        // It is not written, and k tells the caller where to go on.
        if (!c.quick(old, right, next) || !next.is(whole ? val::i64 : val::f64)) return k;
        item = next.bits();
        // A null that arises on the way has to be marked on the vector. The float null is not
        // equal to itself, which is what the second test uses.
        if (whole ? item == type_row<TAL_I64>::null() : next.as_f64() != next.as_f64()) x->attrs |= TAL_ATTR_HAS_NULLS;
    }
    return n;
}

ref amend_rows(ref&& x, const int64_t* rows, int64_t n, tal_t* const* rest, int64_t m, const change& c, tal_t* y) {
    operands values{y, y && q_iterates(y)};
    // The lengths and the positions are checked before the first change, so these errors leave
    // nothing to put back.
    if (values.each && q_count(y) != n) return q_err(Q_ERR_LENGTH);
    if (std::any_of(rows, rows + n, [&](int64_t p) { return p < 0 || p >= x->len; })) return q_err(Q_ERR_INDEX);
    if (n == 0) return std::move(x);
    if (m == 0 && !c.f) {
        // converted has to live as long as y points to it, hence its place outside the inner
        // block.
        ref problem, converted;
        if (c.assigns && converts(x, y)) {
            converted = q_dollar_cast(x->type, y);
            if (converted.failed()) return converted;
            y = converted;
        }
        if (scatter(x, rows, n, y, values.each, problem)) return problem ? std::move(problem) : std::move(x);
    }
    // Item by item; the old items stand by until all is well. Attributes would not come back with them: what
    // has one is copied, once, since the copy has none.
    ref whole = x->attrs & (TAL_ATTR_SORTED | TAL_ATTR_INDEX) ? x.share() : ref();
    // The old items are gathered before the first change. A position that occurs twice thus has
    // its original item in both places.
    ref before = whole ? ref() : gather(x, rows, n);
    if (!whole && before.failed()) return before;
    ref out = std::move(x);
    int64_t done = 0;
    if (m == 0 && c.quick && y && (out->type == TAL_I64 || out->type == TAL_F64)) {
        ref own = tal_cow(std::move(out));
        if (own.failed()) {
            // The vector goes back to the caller even when no copy of its own could be made.
            x = std::move(out);
            return own;
        }
        out = std::move(own);
        done = count_numbers(out, rows, n, c, y, values.each);
    }
    // The positions that count_numbers has dealt with are skipped, since a verb applied to them
    // again would count twice.
    for (int64_t k = done; k < n; ++k) {
        ref item = values.at(k);
        // If amend_item fails, out still holds the container, and the code below relies on it to
        // put the earlier items back.
        ref next = item.failed() ? std::move(item) : amend_item(std::move(out), rows[k], rest, m, c, item);
        if (!next.failed()) {
            out = std::move(next);
            continue;
        }
        if (whole) {
            x = std::move(whole);
            return next;
        }
        // Items k-1 to 0 are restored, those changed by count_numbers included. Item k is not
        // among them, as its change did not take place.
        for (int64_t j = k; j-- > 0;) {
            ref old = q_item(before, j);
            // The type is asked for at each step, because a string vector may have become a list
            // in the meantime.
            if (!old.failed() && out->type == TAL_LIST) owner(tal_items(out)[rows[j]]) = std::move(old);
            else if (!old.failed() && out->type == TAL_STR)
                (void)replace(out, store(std::move(out), rows[j], std::move(old), false));
            else if (!old.failed()) store_typed_elem(out, rows[j], old);
        }
        x = std::move(out);
        return next;
    }
    return settled(std::move(out), rows[0]);
}

// Positions as whole numbers; null when the index is a list of something else.
buffer<int64_t> rows_of(const tal_t* i, int64_t count) {
    // Without an index, all positions from 0 to count-1 are meant. Narrower index types are
    // widened here, so that amend_rows has one type to deal with; a null buffer makes amend_list
    // report that memory is full.
    int64_t n = i ? i->len : count;
    buffer<int64_t> rows(n);
    if (!rows) return rows;
    if (!i) {
        for (int64_t k = 0; k < n; ++k) rows[k] = k;
        return rows;
    }
    with_items(i, [&]<class T>(type_tag<T>) {
        if constexpr (T::cls != type_class::guid) {
            for (int64_t k = 0; k < n; ++k) rows[k] = int64_t(tal_data<typename T::item>(i)[k]);
        }
    });
    return rows;
}

// A list of indexes, each with its part of y. The value is shared meanwhile, so that the caller's stays whole when
// one of them fails.
ref amend_each(ref&& x, tal_t* i, tal_t* const* rest, int64_t m, const change& c, tal_t* y) {
    operands values{y, y && q_iterates(y)};
    if (values.each && q_count(y) != i->len) return q_err(Q_ERR_LENGTH);
    // The share makes the first change copy the container. Later ones find out held here alone and
    // can work in place. Each index sees what the indexes before it have done.
    ref out = x.share();
    for (int64_t k = 0; k < i->len; ++k) {
        const ref index = q_item(i, k), item = values.at(k);
        ref next = index.failed()  ? index.share()
                   : item.failed() ? item.share()
                                   : amend(std::move(out), index, rest, m, c, item);
        if (next.failed()) return next;
        out = std::move(next);
    }
    x = ref();
    return out;
}

ref amend_list(ref&& x, tal_t* i, tal_t* const* rest, int64_t m, const change& c, tal_t* y) {
    // A missing index and a vector of whole numbers are done as one set of rows. A general list is
    // taken index by index, since its items may be lists themselves, and an atom is a single item.
    if (q_index_elided(i) || (i->type > 0 && q_index_counts(i->type))) {
        tal_t* index = q_index_elided(i) ? nullptr : i;
        buffer<int64_t> rows = rows_of(index, x->len);
        if (!rows) return q_err(Q_ERR_WSFULL);
        return amend_rows(std::move(x), rows.get(), index ? index->len : x->len, rest, m, c, y);
    }
    if (i->type == TAL_LIST) return amend_each(std::move(x), i, rest, m, c, y);
    int64_t p = 0;
    if (i->type >= 0 || !q_type_count_i64(i, &p)) return q_err(Q_ERR_TYPE);
    return settled(amend_item(std::move(x), p, rest, m, c, y), p);
}

// ---- dictionaries ----

// Works on the keys and values where they are; what `f` leaves there is the dictionary's again.
template <class F>
ref open_dict(ref&& x, F&& f) {
    ref out = tal_cow(std::move(x));
    if (out.failed()) return out;
    // Item 0 of a dictionary is its keys and item 1 its values. f changes them through these
    // references, so it must leave both whole and of one length when it reports a problem.
    ref &keys = owner(tal_items(out)[0]), &values = owner(tal_items(out)[1]);
    failure problem = f(keys, values);
    if (!problem) return out;
    x = std::move(out);
    return problem;
}

// The old item of a key that is new: what leaves the other operand as it is, else a null.
ref first_item(const change& c, tal_t* values, bool with_y) {
    if (with_y && c.row) {
        // An addition of 5 under a new key starts from the verb's identity 0 and so gives 5.
        // Without y, or without a built-in verb, there is no identity to ask for.
        if (ref identity = q_ops_identity(c.row, Q_IDENTITY_ANY)) return identity;
    }
    // Position -1 lies outside the values, which gives the null that goes with them.
    return q_join_item(values, -1);
}

// Whether a row, or a table of rows, has no other columns than these.
bool fits(const tal_t* table, tal_t* rows) {
    // Fewer columns than the table has are allowed, further ones are not. The names of a
    // dictionary have to be symbols to be compared at all.
    const bool many = rows->type == TAL_TABLE;
    const tal_t* names = tal_dict_keys(rows);
    if (!many && names->type != TAL_SYM) return false;
    for (int64_t i = 0, n = many ? tal_table_ncols(rows) : names->len; i < n; ++i) {
        if (tal_table_find_col(table, many ? tal_table_col_name(rows, i) : tal_sym_at(names, i)) < 0) return false;
    }
    return true;
}

// Rows of a keyed table: whole ones are put there whatever their keys, others must have theirs already.
ref amend_keyed(ref&& x, tal_t* key, ref at, tal_t* const* rest, int64_t m, const change& c, tal_t* y) {
    // These are borrowed from x, so they can be used until x is moved away at the end.
    tal_t *keys = tal_dict_keys(x), *values = tal_dict_vals(x);
    const int64_t count = tal_table_nrows(keys);
    if (m > 0) {
        const std::span<const int64_t> rows(at->type < 0 ? &at->i64 : tal_data<int64_t>(at),
                                            size_t(at->type < 0 ? 1 : at->len));
        // A position equal to the number of rows stands for a key that was not found. An index
        // that goes into the row needs the row to exist.
        if (std::any_of(rows.begin(), rows.end(), [&](int64_t p) { return p >= count; })) return q_err(Q_ERR_INDEX);
        return open_dict(std::move(x), [&](ref&, ref& held) -> failure {
            ref changed = amend(std::move(held), at, rest, m, c, y);
            if (changed.failed()) return changed;
            held = std::move(changed);
            return {};
        });
    }
    ref row = share(y);
    if (c.f) {
        tal_t* path = at;
        // A single new key starts from first_item. An append, several keys or a known key read the
        // rows instead.
        ref old = at->type < 0 && at->i64 >= count && !c.appends ? first_item(c, values, y != nullptr)
                                                                 : q_index_at(values, &path, 1);
        row = old.failed() ? std::move(old) : item_after(c, old, y);
        if (row.failed()) return row;
        if (row->type < 0) row = q_table_bcast_col(row, tal_table_ncols(values)); // the same for each column
    }
    if (row.failed()) return row;
    // For a single key, a row given as a list is matched to the columns by place and becomes a
    // dictionary. From there on it takes the same way as one that came with names.
    if (key->type != TAL_TABLE && !q_type_is_plain_dict(row)) {
        ref cells = q_as_row(values, row);
        if (!cells.failed() && !is_collection(cells)) cells = tal_list_of(std::move(cells));
        if (cells.failed()) return cells;
        if (cells->len != tal_table_ncols(values)) return q_err(Q_ERR_LENGTH);
        row = tal_dict_new(table_colnames(values), std::move(cells));
    }
    if (q_type_is_plain_dict(row)) {
        if (!fits(values, row)) return q_err(Q_ERR_INDEX);
        tal_t* only = row; // it may have some of the columns only
        row = q_collect(&only, 1);
    } else {
        row = q_table_rows_normalize(values, row, true);
    }
    // Keys and rows are brought into the form of tables of their own kind, then put together as a
    // keyed table. q_table_upsert changes the rows whose keys are known and adds the others.
    ref where = q_table_rows_normalize(keys, key, true);
    if (where.failed()) return where;
    if (row.failed()) return row;
    ref rows = tal_dict_new(std::move(where), std::move(row));
    return rows.failed() ? std::move(rows) : q_table_upsert(std::move(x), rows, true, true);
}

ref append_key(ref&& keys, tal_t* key) {
    if (keys->type != TAL_TABLE) return q_append(std::move(keys), key);
    const ref row = q_table_rows_normalize(keys, key, true);
    return row.failed() ? row.share() : q_table_append(std::move(keys), row);
}

// Dictionaries under keys lie together as the rows of a table for as long as their names are the same.
// Answers whether this one could be put there.
bool put_row(ref& keys, tal_t* key, ref& values, tal_t* at, bool known, tal_t* y) {
    // False leaves keys and values as they were, so that amend_key can try again with the rows as
    // a list.
    if (!q_type_is_plain_dict(y)) return false;
    ref row = q_table_rows_normalize(values, y, false);
    if (row.failed()) return false;
    if (known) {
        // The empty change has no function and does not cast: the row is simply stored at its
        // position.
        ref changed = amend(std::move(values), at, nullptr, 0, {}, y);
        if (changed.failed()) return false;
        values = std::move(changed);
        return true;
    }
    ref longer = q_append(std::move(keys), key);
    if (longer.failed()) return false;
    keys = std::move(longer);
    ref grown = q_table_append(std::move(values), row);
    // Keys and values must stay of one length. If the row cannot be added, the key that was just
    // appended is taken off again.
    if (grown.failed()) return keys = q_drop_last(std::move(keys)), false;
    values = std::move(grown);
    return true;
}

ref amend_key(ref&& x, tal_t* key, tal_t* const* rest, int64_t m, const change& c, tal_t* y) {
    ref at = q_dict_positions(x, key);
    if (at.failed()) return at;
    if (q_type_is_keyed(x)) return amend_keyed(std::move(x), key, std::move(at), rest, m, c, y);
    // A dictionary that is not a keyed table takes one key here, given as an atom or as a vector
    // of one position.
    if (at->type != -TAL_I64 && !(at->type == TAL_I64 && at->len == 1)) return q_err(Q_ERR_TYPE);
    int64_t p = at->type < 0 ? at->i64 : tal_data<int64_t>(at)[0];
    int64_t count = q_count(tal_dict_keys(x));
    auto put = [&](ref& keys, ref& values) -> failure {
        // A position below count belongs to a known key, and its item is amended where it is. From
        // count on the key is new, and both sides grow by one.
        if (p < count) {
            ref changed = q_type_is_table(values) ? amend(std::move(values), at, rest, m, c, y)
                                                  : settled(amend_item(std::move(values), p, rest, m, c, y), p);
            if (changed.failed()) return changed;
            values = std::move(changed);
            return {};
        }
        // Below a new key there is nothing yet that a further index could reach.
        if (m > 0) return q_err(Q_ERR_INDEX);
        ref item = share(y);
        if (c.f) {
            ref old = first_item(c, values, y != nullptr);
            if (old.failed()) return old;
            item = item_after(c, old, y);
        }
        if (item.failed()) return item;
        if (c.assigns && values->type > 0 && item->type < 0 && converts(values, item))
            item = q_dollar_cast(values->type, item);
        // The value is appended first and the key second. If the key fails, the value is dropped
        // again, so that the two sides agree when open_dict gives the dictionary back.
        ref grown = q_append(std::move(values), item);
        if (grown.failed()) return grown;
        values = std::move(grown);
        ref longer = append_key(std::move(keys), key);
        if (longer.failed()) {
            values = q_drop_last(std::move(values));
            return longer;
        }
        keys = std::move(longer);
        return {};
    };
    return open_dict(std::move(x), [&](ref& keys, ref& values) -> failure {
        if (!q_type_is_table(values)) return put(keys, values);
        if (m > 0) {
            // The change is first tried on the table as it lies. If that fails for a known key,
            // for instance because a cell no longer suits its column, the rows are taken apart
            // below. A new key has nothing that could be taken apart, so its error stands.
            failure problem = put(keys, values);
            if (!problem || p >= count) return problem;
        } else if (!c.f && put_row(keys, key, values, at, p < count, y)) {
            return {};
        }
        // The values are taken apart into a list of rows, which can hold what the table could not.
        // The work is done on that list, and values is replaced once it has succeeded, so a
        // failure leaves the table alone.
        ref rows = q_list_uncollapse(values);
        if (rows.failed()) return rows;
        if (failure problem = put(keys, rows)) return problem;
        values = std::move(rows);
        return {};
    });
}

ref amend_dict(ref&& x, tal_t* i, tal_t* const* rest, int64_t m, const change& c, tal_t* y) {
    // A missing index, or names of columns, mean the values as a whole and not a key. They are
    // passed on to the values, and the keys stay as they are.
    if (q_index_elided(i) || q_index_names_columns(x, i)) {
        return open_dict(std::move(x), [&](ref&, ref& values) -> failure {
            ref changed = amend(std::move(values), i, rest, m, c, y);
            if (changed.failed()) return changed;
            values = std::move(changed);
            return {};
        });
    }
    if (q_index_is_one_key(x, i)) return amend_key(std::move(x), i, rest, m, c, y);
    return amend_each(std::move(x), i, rest, m, c, y);
}

// ---- tables ----

ref amend_column(ref&& table, int64_t name, tal_t* const* path, int64_t n, const change& c, tal_t* y) {
    int64_t at = tal_table_find_col(table, name);
    // A new column can be made by storing it whole. With a further index or a function there would
    // have to be an old one to start from.
    if (at < 0 && (n > 0 || c.f)) return q_err(Q_ERR_INDEX);
    ref column = at < 0 ? ref() : share(tal_table_get_col_idx(table, at));
    const bool first = tal_table_ncols(table) == 0; // it decides how many rows there are
    int64_t rows = tal_table_nrows(table);
    ref out = tal_cow(std::move(table));
    if (out.failed()) return out;
    if (at >= 0) tal_table_set_col_idx(out, at, &__tal_null); // so that the column is held here alone
    ref changed = n > 0 ? amend(std::move(column), path[0], path + 1, n - 1, c, y) : item_after(c, column, y);
    // These checks are for a column replaced as a whole. An atom is repeated for all rows, and a
    // vector must have as many items as there are rows, unless the table has no column yet.
    if (!changed.failed() && n == 0) {
        if (changed->type >= TAL_DICT) changed = q_err(Q_ERR_TYPE);
        else if (changed->type < 0) changed = q_table_bcast_col(changed, rows);
        else if (q_count(changed) != rows && !first) changed = q_err(Q_ERR_LENGTH);
    }
    if (changed.failed()) {
        // The column was taken out for the change. After a failure it is still held here and has
        // to replace the placeholder before the table goes back.
        if (at >= 0) tal_table_set_col_idx(out, at, column);
        table = std::move(out);
        return changed;
    }
    if (at < 0) return tal_table_add_col(std::move(out), name, changed);
    tal_table_set_col_idx(out, at, changed);
    return out;
}

// What a row, or a table of rows, has for a column; null when that is nothing.
ref part_for(tal_t* rows, int64_t column) {
    if (rows->type == TAL_TABLE) return share(tal_table_get_col(rows, column));
    const int64_t at = tal_dict_find_sym(rows, column);
    return at < 0 ? ref() : q_item(tal_dict_vals(rows), at);
}

// One row of values that their columns take as they are changes where it lies. False when it is another.
bool store_row(ref& table, tal_t* i, tal_t* row, ref& problem) {
    // It works in three passes: all cells are checked, then the columns are made writable, then
    // the cells are stored. False comes before the first change, so the caller can take the slow
    // way; true with a problem set means that it failed.
    const int64_t n = tal_table_ncols(table);
    int64_t p = 0;
    if (i->type >= 0 || !q_type_count_i64(i, &p) || p < 0 || p >= tal_table_nrows(table)) return false;
    if (!q_type_is_plain_dict(row) && (!is_collection(row) || row->len != n)) return false;
    std::vector<ref> cells;
    auto is_list_item = [](const tal_t* column, const tal_t* cell) {
        return column->type == TAL_LIST && is_collection(cell); // strings and other lists
    };
    for (int64_t k = 0; k < n; ++k) {
        const tal_t* column = tal_table_get_col_idx(table, k);
        if (column->type == TAL_STR) return false;
        // A name that the row does not have gives an empty cell, and its column is then left
        // alone.
        cells.push_back(row->type == TAL_DICT ? part_for(row, tal_table_col_name(table, k)) : q_item(row, k));
        const ref& cell = cells.back();
        if (cell && !is_list_item(column, cell) && (cell->type >= 0 || !tal_takes_items(column, cell))) return false;
    }
    ref out = tal_cow(std::move(table));
    if (out.failed()) return problem = std::move(out), true;
    for (int64_t k = 0; k < n && !problem; ++k) {
        if (!cells[size_t(k)]) continue;
        ref column = share(tal_table_get_col_idx(out, k));
        // The placeholder takes the table's hold off the column, so that it need not be copied
        // when nobody else has it.
        tal_table_set_col_idx(out, k, &__tal_null);
        ref own = tal_make_room(std::move(column), 0);
        if (own.failed()) problem = std::move(own);
        // After a failure the old column goes back, and the loop ends. No item has been stored at
        // this point, so the table is as it was.
        tal_table_set_col_idx(out, k, problem ? column : own);
    }
    for (int64_t k = 0; k < n && !problem; ++k) {
        ref& cell = cells[size_t(k)];
        tal_t* column = tal_table_get_col_idx(out, k);
        if (cell && is_list_item(column, cell)) owner(tal_items(column)[p]) = std::move(cell);
        else if (cell) tal_store_items(column, &p, 1, cell);
    }
    table = std::move(out);
    return true;
}

// What each of several columns gets of y: the part of its name, the part in its place, or y whole. Behind a
// list of rows, or behind all of them, y has an item for each row.
ref parts_for(const tal_t* table, tal_t* names, tal_t* rows, bool rows_first, tal_t* y) {
    // With y ((1;2);(3;4)) for two rows and the columns a and b, a gets 1 3 and b gets 2 4.
    // Without rows in front, the items of y belong to the columns in order.
    const int64_t n = names->len;
    q_results parts(n);
    if (y->type == TAL_DICT || y->type == TAL_TABLE) {
        for (int64_t k = 0; k < n; ++k) {
            // By name, each of the columns must be found in y; a missing one is an index error.
            ref part = part_for(y, tal_sym_at(names, k));
            if (!parts.add(part ? std::move(part) : q_err(Q_ERR_INDEX))) break;
        }
        return parts.done_as_list();
    }
    const bool by_row = rows_first && (q_index_elided(rows) || rows->type >= 0), each = q_iterates(y);
    const int64_t count = !by_row ? n : q_index_elided(rows) ? tal_table_nrows(table) : q_count(rows);
    if (each && y->len != count) return q_err(Q_ERR_LENGTH);
    for (int64_t k = 0; k < n; ++k) {
        // An atom goes whole to each column. So does a typed vector with an item for each row,
        // since such an item cannot be split among the columns.
        if (!each || (by_row && y->type != TAL_LIST)) {
            if (!parts.add(share(y))) break;
            continue;
        }
        if (!by_row) {
            if (!parts.add(q_item(y, k))) break;
            continue;
        }
        q_results cells(count);
        // With a single column, a row may be a cell itself, such as a string for a column of
        // strings. It is then kept whole and not split into cells.
        const tal_t* only = n == 1 ? tal_table_get_col(table, tal_sym_at(names, 0)) : nullptr;
        for (tal_t* row : std::span(tal_items(y), size_t(count))) {
            const bool has_cells = q_iterates(row) && !(only && q_fits_cell(only, row));
            if (has_cells && q_count(row) != n) return q_err(Q_ERR_LENGTH);
            if (!cells.add(has_cells ? q_item(row, k) : share(row))) break;
        }
        if (!parts.add(cells.done())) break;
    }
    return parts.done_as_list();
}

// The caller's table stays whole when a column fails: it is shared meanwhile, or, where only some items of plain
// vectors change, those are put back.
ref amend_columns(ref&& table, tal_t* names, tal_t* const* path, int64_t n, const change& c, tal_t* parts) {
    // Changing in place needs a first index, so that the old items can be read and put back, and
    // columns that are plain vectors without attributes, as those would be lost.
    bool in_place = n > 0 && !q_index_elided(path[0]);
    for (int64_t k = 0; k < names->len && in_place; ++k) {
        const tal_t* column = tal_table_get_col(table, tal_sym_at(names, k));
        in_place = column && tal_is_vector(column) && !(column->attrs & (TAL_ATTR_SORTED | TAL_ATTR_INDEX));
    }
    ref out = in_place ? std::move(table) : table.share();
    std::vector<ref> before;
    for (int64_t k = 0; k < names->len; ++k) {
        const int64_t name = tal_sym_at(names, k);
        // The old items are read just before their column changes.
        if (in_place) before.push_back(q_index_at(tal_table_get_col(out, name), path, 1));
        ref next = amend_column(std::move(out), name, path, n, c, parts ? tal_items(parts)[k] : nullptr);
        if (!next.failed()) {
            out = std::move(next);
            continue;
        }
        if (!in_place) return next;
        // The column that failed has been put back by amend_column, so the restoring begins with
        // the one before it. It runs backwards, so a column that is named twice ends with its
        // oldest items.
        while (k-- > 0) {
            ref restored = amend_column(std::move(out), tal_sym_at(names, k), path, 1, {}, before[size_t(k)]);
            if (!restored.failed()) out = std::move(restored);
        }
        table = std::move(out);
        return next;
    }
    table = ref();
    return out;
}

bool works_by_item(const q_op_row* row) { return row && row->family == q_family::atomic; }

// A function that may look at a row as a whole gets each as a dictionary.
ref amend_row_by_row(ref&& table, tal_t* i, const change& c, tal_t* y) {
    int64_t p = 0;
    if (q_index_elided(i) || i->type >= 0) {
        // A missing index becomes the list of all row numbers. amend_each then comes back here
        // with one row at a time, which is what ends the recursion.
        const ref count = tal_i64(tal_table_nrows(table)), rows = q_index_elided(i) ? q_til_wrap(count) : share(i);
        return rows.failed() ? rows.share() : amend_each(std::move(table), rows, nullptr, 0, c, y);
    }
    if (!q_type_count_i64(i, &p) || p < 0 || p >= tal_table_nrows(table)) return q_err(Q_ERR_INDEX);
    const ref old = q_table_row_at(table, p), row = old.failed() ? old.share() : item_after(c, old, y);
    // The function has done its work on the row, so the result is stored with the empty change and
    // f is not called again.
    return row.failed() ? row.share() : amend(std::move(table), i, nullptr, 0, {}, row);
}

ref amend_table(ref&& x, tal_t* i, tal_t* const* rest, int64_t m, const change& c, tal_t* y) {
    // Texts are unpacked into a list first, because the code below reads the items of y directly.
    if (y && y->type == TAL_STR) {
        const ref cells = texts_as_list(y);
        return cells.failed() ? cells.share() : amend_table(std::move(x), i, rest, m, c, cells);
    }
    if (!q_index_elided(i) && i->type == -TAL_SYM) return amend_column(std::move(x), i->i64, rest, m, c, y);
    const bool names_first = !q_index_elided(i) && i->type == TAL_SYM;
    if (names_first || (m > 0 && (q_index_elided(rest[0]) || rest[0]->type == TAL_SYM))) {
        // Several columns, before their rows or behind them.
        buffer<tal_t*> path(m + 1);
        if (!path) return q_err(Q_ERR_WSFULL);
        path[0] = i;
        // The names are left out of the path, which keeps m indexes in both cases. With names in
        // front, rest overwrites i from place 0; with rows in front, i stays at place 0 and the
        // names in rest[0] are skipped.
        if (m > 0) std::copy(rest + !names_first, rest + m, path.get() + !names_first);
        ref names = names_first ? share(i) : q_index_elided(rest[0]) ? table_colnames(x) : share(rest[0]);
        ref parts = names.failed() ? std::move(names) : y ? parts_for(x, names, i, !names_first, y) : ref();
        return parts.failed() ? std::move(parts) : amend_columns(std::move(x), names, path.get(), m, c, parts);
    }
    if (m > 0 && rest[0] && rest[0]->type == -TAL_SYM) {
        // Rows, then a column: one column changes, at these rows.
        buffer<tal_t*> path(m);
        if (!path) return q_err(Q_ERR_WSFULL);
        path[0] = i;
        std::copy(rest + 1, rest + m, path.get() + 1);
        return amend_column(std::move(x), rest[0]->i64, path.get(), m, c, y);
    }
    bool truth = !q_index_elided(i) && std::abs(i->type) == TAL_B8; // no row number, as in reading
    if (m > 0 || truth) return q_err(Q_ERR_TYPE);
    if (!q_index_elided(i) && i->type == TAL_LIST) return amend_each(std::move(x), i, rest, m, c, y);
    // An atomic verb gives the same result for a row as for its cells, so it can go on column by
    // column. Other functions have to see the row as a whole.
    if (c.f && !works_by_item(c.row)) return amend_row_by_row(std::move(x), i, c, y);
    // Rows, column by column.
    const bool many = q_index_elided(i) || i->type >= 0;
    const bool named = y && (y->type == TAL_DICT || y->type == TAL_TABLE);
    if (named && !fits(x, y)) return q_err(Q_ERR_INDEX);
    ref cells, parts;
    if (y && !named && !many) {
        // A single row is matched to the columns first. cells holds the result, since y points to
        // it from here on.
        cells = q_as_row(x, y);
        if (cells.failed()) return cells;
        y = cells;
    }
    if (ref problem; !c.f && !q_index_elided(i) && store_row(x, i, y, problem))
        return problem ? std::move(problem) : std::move(x);
    if (y && !named && is_collection(y)) {
        const ref names = table_colnames(x);
        parts = names.failed() ? names.share() : parts_for(x, names, i, true, y);
        if (parts.failed()) return parts;
    } else if (!named && !c.f) {
        return q_err(Q_ERR_LENGTH);
    }
    // The caller's table stays whole while the columns change one after the other; an error midway
    // simply drops out.
    ref out = x.share();
    for (int64_t k = 0; k < tal_table_ncols(x); ++k) {
        int64_t name = tal_table_col_name(x, k);
        ref cell = named ? part_for(y, name) : parts ? share(tal_items(parts)[k]) : share(y);
        // A column that y does not name keeps its items.
        if (named && !cell) continue;
        // One dictionary for several rows may have a cell that is a collection itself, such as a
        // string. It is repeated for each row here, as its items would otherwise be spread over
        // the rows.
        if (many && named && y->type == TAL_DICT && is_collection(cell) &&
            q_fits_cell(tal_table_get_col_idx(x, k), cell))
            cell = q_table_bcast_col(cell, q_index_elided(i) ? tal_table_nrows(x) : i->len);
        if (cell.failed()) return cell;
        ref next = amend_column(std::move(out), name, &i, 1, c, cell);
        if (next.failed()) return next;
        out = std::move(next);
    }
    x = ref();
    return out;
}

ref amend(ref&& x, tal_t* i, tal_t* const* rest, int64_t m, const change& c, tal_t* y) {
    if (!x) return q_err(Q_ERR_TYPE);
    // The recursion follows the depth of the index and of the data, so its depth is limited before
    // the stack runs out.
    nesting level;
    if (level.too_deep()) return q_err(Q_ERR_STACK);
    if (!q_index_elided(i) && i->type == TAL_STR) {
        // A string vector as an index is taken as a list of texts, so that each text is one key.
        const ref keys = texts_as_list(i);
        return keys.failed() ? keys.share() : amend(std::move(x), keys, rest, m, c, y);
    }
    if (x->type == TAL_TABLE) return amend_table(std::move(x), i, rest, m, c, y);
    if (x->type == TAL_DICT) return amend_dict(std::move(x), i, rest, m, c, y);
    if (is_collection(x)) return amend_list(std::move(x), i, rest, m, c, y);
    return q_err(Q_ERR_TYPE);
}

} // namespace

ref q_index_amend(ref&& x, tal_t* const* path, int64_t n, tal_t* f, tal_t* y) {
    if (!x || x.failed()) return q_err(Q_ERR_TYPE);
    if (x->type == -TAL_SYM) return q_err(Q_ERR_DOMAIN);
    const q_op_row* row = q_is_builtin(f) ? q_registry_row_of(f, y ? 2 : 1) : nullptr;
    // An assigning verb with a y is the same as having no function. Dropping it opens the way to
    // storing many items at once in scatter.
    bool stores = y && row && row->calls(q_index_assign_wrap);
    const q_quick_verb* quick = stores ? nullptr : q_quick(row);
    // assigns depends on the f that was passed in, so a verb that assigns does not cast as x[i]:y
    // does. quick stays null where no fast form of the verb is known, and the verb itself is then
    // called.
    change c{stores ? nullptr : f, row, row && row->calls(q_join_wrap), y && !f, quick ? quick->fn : nullptr};
    if (n > 0 && (is_collection(x) || x->type == TAL_TABLE || x->type == TAL_DICT)) {
        return amend(std::move(x), path[0], path + 1, n - 1, c, y);
    }
    // With no index, the value is changed as a whole. x is given up after that has succeeded, so
    // that a failure leaves the caller with the old value.
    ref out = item_after(c, x, y);
    if (!out.failed()) x = ref();
    return out;
}
