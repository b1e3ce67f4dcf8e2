#include "qlang/ops/q_join.h"

#include <algorithm>
#include <cstring>

#include "ops/buffer.h"
#include "qlang/ops/q_cast.h"
#include "qlang/ops/q_enum.h"
#include "qlang/ops/q_find.h"
#include "qlang/ops/q_index.h"
#include "qlang/ops/q_list.h"
#include "qlang/ops/q_table.h"
#include "qlang/ops/verbs.h"

namespace {

bool is_typed(const tal_t* x) { return x->type > 0 && x->type <= TAL_ENUM; }

// A vector of one item, or a list of one value.
ref enlisted(tal_t* x) { return q_collect(&x, 1); }
ref listed(tal_t* x) { return q_is_list(x) || x->type == TAL_TABLE ? share(x) : enlisted(x); }

// Lists, vectors and atoms one behind the other.
ref concat(tal_t* x, tal_t* y) {
    ref left = listed(x), right = listed(y);
    if (left.failed()) return left;
    if (right.failed()) return right;
    if (left->type == TAL_LIST && left->len == 0) return right;
    if (right->type == TAL_LIST && right->len == 0) return left;
    bool alike = left->type == right->type &&
                 (left->type != TAL_ENUM || tal_enum_domain(left) == tal_enum_domain(right));
    if (alike) {
        ref out = tal_vec_concat(left, right);
        return left->type == TAL_LIST ? q_list_collapse(std::move(out)) : std::move(out);
    }
    // An enumeration joined with symbols gives symbols.
    if (left->type == TAL_ENUM || right->type == TAL_ENUM) {
        ref a = q_enum_decay(left), b = q_enum_decay(right);
        if (a.failed()) return a;
        if (b.failed()) return b;
        if (a->type != TAL_ENUM && b->type != TAL_ENUM) return concat(a, b);
    }
    ref a = q_list_uncollapse(left), b = q_list_uncollapse(right);
    if (a.failed()) return a;
    if (b.failed()) return b;
    return tal_vec_concat(a, b);
}

// y's values under x's keys, new keys behind them in y's order. `strict` keeps the type of the values.
ref merge(tal_t* x, tal_t* y, bool strict) {
    tal_t *keys = tal_dict_keys(y), *held = tal_dict_keys(x);
    int64_t n = q_count(held), m = q_count(keys);
    if (m == 0) return share(x);
    ref found = q_dict_positions(x, keys), first = q_search_find(keys, keys);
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
        at[i] = known < n ? known : earlier < i ? at[earlier] : n + added;
        if (known >= n && earlier == i) fresh[added++] = i;
    }

    ref old = share(tal_dict_vals(x)), next = share(tal_dict_vals(y));
    if (strict && old->type > 0 && old->type <= TAL_STR && old->type != next->type && n > 0) {
        bool converts = (old->type == TAL_I64 && next->type == TAL_I32) || (old->type == TAL_I32 && next->type == TAL_I64);
        if (!converts) return q_err(Q_ERR_TYPE);
        next = q_dollar_cast(old->type, next);
        if (next.failed()) return next;
    }
    if (old->type != next->type && !q_type_is_table(old)) {
        old = q_list_uncollapse(old);
        next = q_list_uncollapse(next);
        if (old.failed()) return old;
        if (next.failed()) return next;
    }
    ref more_keys = gather(keys, fresh.get(), added), more_values = gather(next, fresh.get(), added);
    if (more_keys.failed()) return more_keys;
    if (more_values.failed()) return more_values;
    ref all_keys = added ? q_join_wrap(held, more_keys) : share(held);
    if (all_keys.failed()) return all_keys;
    ref values = !added ? share(old) : old->type == TAL_LIST ? tal_vec_concat(old, more_values) : q_join_wrap(old, more_values);
    if (values.failed()) return values;
    tal_t* path = places;
    ref out = q_index_amend(std::move(values), &path, 1, nullptr, next);
    return out.failed() ? std::move(out) : tal_dict_new(std::move(all_keys), std::move(out));
}

// Columns by name, one behind the other.
ref append_rows(tal_t* x, tal_t* y) {
    if (tal_table_ncols(x) != tal_table_ncols(y)) return q_err(Q_ERR_MISMATCH);
    ref out = tal_table_new(tal_table_ncols(x));
    for (int64_t i = 0; i < tal_table_ncols(x) && !out.failed(); ++i) {
        int64_t name = tal_table_col_name(x, i);
        tal_t* more = tal_table_get_col(y, name);
        if (!more) return q_err(Q_ERR_MISMATCH);
        ref column = concat(tal_table_get_col_idx(x, i), more);
        if (column.failed()) return column;
        out = tal_table_add_col(std::move(out), name, column);
    }
    return out;
}

ref row_table(tal_t* dict) { return q_collect(&dict, 1); }

ref join(tal_t* x, tal_t* y, bool strict) {
    if (x->type == TAL_LIST && x->len == 0 && (y->type >= 0 && y->type <= TAL_DICT)) return share(y);
    if (y->type == TAL_LIST && y->len == 0 && (x->type >= 0 && x->type <= TAL_DICT)) return share(x);
    if (x->type == TAL_TABLE) {
        if (y->type == TAL_TABLE) return append_rows(x, y);
        if (q_type_is_plain_dict(y)) {
            ref rows = row_table(y);
            return rows.failed() ? std::move(rows) : rows->type == TAL_TABLE ? append_rows(x, rows) : q_err(Q_ERR_TYPE);
        }
        ref rows = q_list_uncollapse(x);
        return rows.failed() ? std::move(rows) : concat(rows, y);
    }
    if (x->type == TAL_DICT && y->type == TAL_DICT) return merge(x, y, strict);
    if (x->type == TAL_DICT && y->type == TAL_TABLE && !q_type_is_keyed(x)) {
        ref rows = row_table(x);
        return rows.failed() ? std::move(rows) : rows->type == TAL_TABLE ? append_rows(rows, y) : q_err(Q_ERR_TYPE);
    }
    if (x->type == TAL_DICT || y->type == TAL_DICT) return q_err(Q_ERR_TYPE);
    if (y->type == TAL_TABLE) {
        ref rows = q_list_uncollapse(y);
        return rows.failed() ? std::move(rows) : concat(x, rows);
    }
    return concat(x, y);
}

// Behind the items of an unshared vector or list, without looking at those that are there. False
// when it cannot be done in place.
bool grow(ref& x, tal_t* y) {
    if (tal_is_shared(x) || tal_is_slice(x)) return false;
    if (x->type == TAL_LIST) {
        if (x->len == 0) return false;
        if (y->type < 0 || y->type > TAL_DICT) {
            x = tal_list_append(std::move(x), y);
            return true;
        }
        if (!q_is_list(y)) return false;
        ref more = q_list_uncollapse(y);
        if (more.failed()) return false;
        for (int64_t i = 0; i < more->len; ++i) x = tal_list_append(std::move(x), tal_items(more)[i]);
        return true;
    }
    if (!is_typed(x) || (y->type != -x->type && y->type != x->type)) return false;
    if (x->type == TAL_ENUM && tal_enum_domain(x) != tal_enum_domain(y)) return false;
    if (y->type < 0) {
        if (x->type == TAL_SYM && tal_width(x) != 8) return false;
        const void* item = x->type == TAL_GUID ? tal_raw_data(y) : static_cast<const void*>(&y->i64);
        float narrow = float(y->f64);
        if (x->type == TAL_F32) item = &narrow;
        x = tal_vec_append(std::move(x), item);
        return true;
    }
    if (tal_width(x) != tal_width(y)) return false;
    int64_t n = x->len, more = y->len;
    tal_vec_touch(x);
    if (x.get() == y) return false;
    x = tal_vec_reserve(std::move(x), n + more);
    if (x.failed()) return true;
    std::memcpy(tal_data<uint8_t>(x) + n * tal_width(x), tal_raw_data(y), more * tal_width(x));
    x->len = n + more;
    x->attrs |= y->attrs & TAL_ATTR_HAS_NULLS;
    return true;
}

}

ref q_join_wrap(tal_t* x, tal_t* y) { return join(x, y, false); }

ref q_join_grow(ref&& x, tal_t* y) {
    if (grow(x, y)) return std::move(x);
    ref out = join(x, y, false);
    if (!out.failed()) x = ref();
    return out;
}

ref q_join_amend(ref&& x, tal_t* y) {
    ref made;
    if (x->type > 0 && x->type <= TAL_ENUM) {
        int8_t type = y->type < 0 ? int8_t(-y->type) : y->type;
        if ((x->type == TAL_I64 && type == TAL_I32) || (x->type == TAL_I32 && type == TAL_I64)) {
            made = q_dollar_cast(x->type, y);
            if (made.failed()) return made;
            y = made;
        } else if (type != x->type && (y->type < 0 || q_count(y) != 0) && !(x->type == TAL_ENUM)) {
            return q_err(Q_ERR_TYPE);
        }
    } else if (x->type == TAL_LIST && x->len > 0 && q_is_list(y) && q_index_rank(x) == q_index_rank(y) + 1) {
        // One more item of the kind that the list holds.
        if (!tal_is_shared(x)) return tal_list_append(std::move(x), y);
        made = tal_list_of(share(y));
        y = made;
    }
    if (grow(x, y)) return std::move(x);
    ref out = join(x, y, true);
    if (!out.failed()) x = ref();
    return out;
}

ref q_append(ref&& x, tal_t* item) {
    if (x->type == TAL_LIST && x->len == 0) {
        ref out = enlisted(item);
        if (!out.failed()) x = ref();
        return out;
    }
    if (x->type == TAL_LIST) {
        ref out = tal_list_append(std::move(x), item);
        return out.failed() ? std::move(out) : q_list_collapse(std::move(out));
    }
    if (item->type != -x->type) return q_err(Q_ERR_TYPE);
    if (grow(x, item)) return std::move(x);
    ref one = enlisted(item);
    ref out = one.failed() ? std::move(one) : tal_vec_concat(x, one);
    if (!out.failed()) x = ref();
    return out;
}

ref q_drop_last(ref x) {
    ref out = tal_cow(std::move(x));
    if (out.failed() || out->len == 0) return out;
    --out->len;
    if (out->type == TAL_LIST) owner(tal_items(out)[out->len]) = ref();
    return out;
}

ref q_raze_wrap(tal_t* x) {
    while (x->type == TAL_DICT) x = tal_dict_vals(x);
    if (x->type > 0 && x->type <= TAL_ENUM) return share(x);
    int64_t n = q_count(x);
    if (n <= 0) return tal_list_new(0);
    if (x->type == TAL_LIST) {
        tal_t** all = tal_items(x);
        bool alike = std::all_of(all, all + n, [&](tal_t* v) {
            return v && v->type >= 0 && v->type <= TAL_ENUM && v->type == all[0]->type &&
                   (v->type != TAL_ENUM || tal_enum_domain(v) == tal_enum_domain(all[0]));
        });
        if (alike) return q_list_collapse(tal_vec_join({all, size_t(n)}));
    }
    ref out = tal_list_new(0);
    for (int64_t i = 0; i < n; ++i) {
        ref item = q_item(x, i);
        if (item.failed()) return item;
        ref next = q_join_grow(std::move(out), item);
        if (next.failed()) return next;
        out = std::move(next);
    }
    return out;
}
