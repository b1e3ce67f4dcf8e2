// `#`, `_`, `cut`, `rotate` and `reverse`.
//
//   n#x        the first n items, the last for a negative n; more than there are begin again. An atom
//              is repeated, an empty vector gives nulls
//   n m#x      rows of m items; a null for n or m stands for what the count of x makes of it
//   names#x    these columns of a table, these keys of a dictionary
//   n _ x      all but the first n, or the last
//   i j _ x    cut before the positions i and j
//   x _ i      all but item i;  d _ k all but key k
//   names _ x  all but these columns or keys
//   n cut x    pieces of n items;  n rotate x  begins with item n
//
// Tables are taken by rows, dictionaries by entries; keyed tables by rows, and by a table of keys.
#include <algorithm>
#include <span>

#include "mem/copy.h"
#include "mem/pages.h"
#include "ops/rows/buffer.h"
#include "ops/rows/depth.h"
#include "ops/rows/row_set.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/ops/take.h"
#include "qlang/values/attribute.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"
#include "runtime/interrupt.h"

namespace {

constexpr int64_t null_i64 = type_row<TAL_I64>::null();

bool has_items(const tal_t* x) { return q_iterates(x) || x->type == TAL_STR || x->type == TAL_DICT; }

// f over the keys and the values of a dictionary.
template <class F>
ref both_sides(tal_t* dict, F&& f) {
    ref keys = f(tal_dict_keys(dict));
    if (keys.failed()) return keys;
    ref values = f(tal_dict_vals(dict));
    return values.failed() ? std::move(values) : tal_dict_new(std::move(keys), std::move(values));
}

// Whether there is memory for n rows, where x is a table: else the first columns would be copied in vain.
bool has_room_for_rows(const tal_t* x, int64_t n) {
    return x->type != TAL_TABLE || tal_vm_has_room_for(n * tal_row_width(x));
}

// Items from ... from + n - 1, which x has.
ref part(tal_t* x, int64_t from, int64_t n) {
    if (x->type == TAL_DICT) return both_sides(x, [&](tal_t* side) { return part(side, from, n); });
    if (x->type == TAL_TABLE) {
        if (n < tal_table_nrows(x) && !has_room_for_rows(x, n)) return tal_oom();
        return q_table_map_cols(x, [&](tal_t* column) { return part(column, from, n); });
    }
    if (from == 0 && n == x->len) return share(x);
    if (tal_is_vector(x) && x->type <= TAL_TIME && !(x->attrs & ~(TAL_ATTR_HAS_NULLS | TAL_ATTR_SYM_WIDTH))) {
        ref out = tal_vec_like(x, n);
        if (out.failed()) return out;
        if (!tal_copy_or_stop(tal_raw_data(out), static_cast<const uint8_t*>(tal_raw_data(x)) + from * tal_width(x),
                              uint64_t(n) * tal_width(x)))
            return q_err(Q_ERR_STOP);
        out->attrs |= x->attrs & TAL_ATTR_HAS_NULLS;
        return out;
    }
    ref slice = tal_vec_slice(x, from, n);
    if (slice.failed()) return slice;
    tal_t* one = slice;
    return q_list_collapse(tal_vec_join({&one, 1})); // a slice would keep all of x alive
}

// The same for a typed vector with items: what is there already is copied on and on.
ref repeated(tal_t* x, int64_t from, int64_t n) {
    constexpr int64_t between_looks = 1 << 22;
    ref out = tal_vec_like(x, n);
    if (out.failed()) return q_err(Q_ERR_WSFULL);
    with_width(tal_width(x), [&]<class Item>(type_tag<Item>) {
        const Item* items = tal_data<Item>(x);
        Item* to = tal_data<Item>(out);
        int64_t done = std::min(n, x->len);
        const int64_t first = std::min(done, x->len - from);
        const bool whole = tal_copy_or_stop(to, items + from, uint64_t(first) * sizeof(Item)) &&
                           tal_copy_or_stop(to + first, items, uint64_t(done - first) * sizeof(Item));
        while (whole && done < n && !tal_interrupted()) {
            const int64_t at = done % x->len, more = std::min({n - done, done - at, between_looks});
            tal_copy(to + done, to + at, uint64_t(more) * sizeof(Item));
            done += more;
        }
    });
    if (tal_interrupted()) return q_err(Q_ERR_STOP);
    out->attrs |= x->attrs & TAL_ATTR_HAS_NULLS;
    return out;
}

// n items from position `from` on, beginning again at the end.
ref wrapped(tal_t* x, int64_t from, int64_t n) {
    if (x->type == TAL_TABLE && tal_table_nrows(x) == 0)
        return q_table_map_cols(x, [&](tal_t* column) { return wrapped(column, from, n); });
    if (x->type == TAL_STR && x->len == 0) {
        const ref none = tal_list_new(0);
        return none.failed() ? none.share() : wrapped(none, from, n);
    }
    int64_t count = q_count(x);
    if (n < 0) return q_err(Q_ERR_LENGTH);
    if (count > 0) {
        from %= count;
        if (from < 0) from += count;
        if (n <= count - from) return part(x, from, n);
        if (n >= count && tal_is_vector(x) && x->type != TAL_STR) return repeated(x, from, n);
    }
    if (x->type == TAL_LIST && count == 0) {
        ref list = tal_vec_of_len(TAL_LIST, n);
        for (int64_t i = 0; i < n && !list.failed(); ++i) tal_items(list)[i] = share(x).detach();
        return list;
    }
    if (uint64_t(n) > uint64_t{1} << 40) return q_err(Q_ERR_WSFULL);
    if (!has_room_for_rows(x, n)) return tal_oom();
    buffer<int64_t> rows(n);
    if (!rows) return q_err(Q_ERR_WSFULL);
    for (int64_t i = 0, at = count ? from : -1; i < n; ++i) {
        rows[i] = at;
        if (count && ++at == count) at = 0;
    }
    return q_list_collapse(gather(x, rows.get(), n));
}

ref take_count(int64_t n, tal_t* x) {
    if (n == null_i64) return q_err(Q_ERR_TYPE);
    if (!has_items(x)) return q_table_bcast_col(x, std::abs(n));
    return n >= 0 ? wrapped(x, 0, n) : wrapped(x, n, -n);
}

// What one of x's items takes in a vector; 0 where that is not known.
int64_t item_width(const tal_t* x) {
    const int type = std::abs(x->type);
    if (type > TAL_TIME) return 0;
    if (x->type >= 0) return tal_width(x);
    return type == TAL_SYM ? int64_t(sizeof(uint32_t)) : tal_type_sizes[type];
}

// Whether there is memory for the rows of a shape, known before hours are spent on making them. They have so many items.
bool has_room(std::span<const int64_t> shape, tal_t* x, int64_t most_items = INT64_MAX) {
    const bool shares = has_items(x) && q_count(x) == shape.back(); // every row is x itself
    int64_t lists = 1, bytes = 0, more;
    for (size_t k = 0; k + 1 < shape.size(); ++k) {
        if (__builtin_mul_overflow(lists, shape[k], &lists) || __builtin_mul_overflow(lists, shares ? 8 : 72, &more) ||
            __builtin_add_overflow(bytes, more, &bytes))
            return false;
    }
    int64_t items = shares ? 0 : lists;
    if (__builtin_mul_overflow(items, shape.back(), &items)) items = INT64_MAX;
    if (__builtin_mul_overflow(std::min(items, most_items), item_width(x), &more) ||
        __builtin_add_overflow(bytes, more, &bytes))
        return false;
    return tal_vm_has_room_for(bytes);
}

// Rows of a shape; `at` moves on through the items of x.
ref shaped(const int64_t* shape, int64_t levels, tal_t* x, int64_t& at) {
    if (levels == 1) {
        ref row = has_items(x) ? wrapped(x, at, shape[0]) : take_count(shape[0], x);
        at += shape[0];
        return row;
    }
    nesting level;
    if (level.too_deep()) return q_err(Q_ERR_STACK);
    q_results rows(shape[0]);
    for (int64_t i = 0; i < shape[0]; ++i) {
        if (!rows.add(shaped(shape + 1, levels - 1, x, at))) break;
    }
    return rows.done_as_list();
}

ref pieces(tal_t* x, int64_t size) {
    int64_t count = q_count(x);
    if (size <= 0) return q_err(Q_ERR_LENGTH);
    size = std::min(size, std::max<int64_t>(count, 1));
    const int64_t shape[] = {(count + size - 1) / size, size};
    if (!has_room(shape, x, count)) return q_err(Q_ERR_WSFULL);
    q_results out(shape[0]);
    for (int64_t i = 0; i < count; i += size) {
        if (!out.add(part(x, i, std::min(size, count - i)))) break;
    }
    return out.done_as_list();
}

ref take_shape(tal_t* shape, tal_t* x) {
    int64_t n = shape->len;
    if (n == 0) return q_err(Q_ERR_LENGTH);
    std::vector<int64_t> sizes(n);
    for (int64_t i = 0; i < n; ++i) sizes[i] = q_type_ivec_get(shape, i);
    if (n == 2 && sizes[0] == null_i64) return pieces(x, sizes[1]);
    if (n == 2 && sizes[1] == null_i64) {
        int64_t count = q_count(x), rows = sizes[0];
        if (rows <= 0) return q_err(Q_ERR_LENGTH);
        q_results out(rows);
        for (int64_t i = 0; i < rows; ++i) {
            int64_t from = int64_t(__int128(i) * count / rows), to = int64_t(__int128(i + 1) * count / rows);
            if (!out.add(part(x, from, to - from))) break;
        }
        return out.done_as_list();
    }
    if (std::any_of(sizes.begin(), sizes.end(), [](int64_t s) { return s < 0; })) return q_err(Q_ERR_LENGTH);
    if (!has_room(sizes, x)) return q_err(Q_ERR_WSFULL);
    int64_t at = 0;
    return shaped(sizes.data(), n, x, at);
}

// ---- by name and by key ----

ref columns_at(tal_t* table, const std::vector<int64_t>& columns) {
    ref out = tal_table_new(int64_t(columns.size()));
    for (int64_t i : columns) {
        if (out.failed()) break;
        out = tal_table_add_col(std::move(out), tal_table_col_name(table, i), tal_table_get_col_idx(table, i));
    }
    return out;
}

// As what is read by an index: a vector where all that is left is of one type.
ref settled(ref items) {
    if (!q_type_is_table(items)) return q_list_collapse(std::move(items));
    return q_table_map_cols(items, [](tal_t* column) { return share(column); });
}

ref rows_at(tal_t* dict, const std::vector<int64_t>& rows) {
    return both_sides(dict, [&](tal_t* side) { return settled(gather(side, rows.data(), int64_t(rows.size()))); });
}

// Only those that the dictionary has.
ref take_known(tal_t* keys, tal_t* x) {
    ref found = q_dict_find_keys(x, keys);
    if (found.failed()) return found;
    if (found->type != TAL_I64) return q_err(Q_ERR_TYPE);
    std::vector<int64_t> rows;
    for (int64_t at : items<int64_t>(found)) {
        if (at < q_count(x)) rows.push_back(at);
    }
    return rows_at(x, rows);
}

ref take_entries(tal_t* keys, tal_t* x) {
    if (x->type == TAL_TABLE) {
        std::vector<int64_t> columns;
        for (int64_t i = 0; i < keys->len; ++i) {
            if (keys->type != TAL_SYM) return q_err(Q_ERR_TYPE);
            const int64_t name = tal_sym_at(keys, i), at = tal_table_find_col(x, name);
            if (at < 0) return q_lacks_column(Q_ERR_TYPE, name);
            columns.push_back(at);
        }
        return columns_at(x, columns);
    }
    if (tal_dict_keys(x)->type == TAL_TABLE) return take_known(keys, x);
    if (keys->type == TAL_TABLE) return q_err(Q_ERR_TYPE);
    ref values = q_index_at(x, keys);
    return values.failed() ? std::move(values) : tal_dict_new(share(keys), std::move(values));
}

ref drop_entries(tal_t* keys, tal_t* x) {
    if (x->type == TAL_TABLE) {
        if (keys->type != TAL_SYM) return q_err(Q_ERR_TYPE);
        std::vector<int64_t> columns;
        for (int64_t i = 0; i < tal_table_ncols(x); ++i) {
            if (tal_keys_find(keys, tal_table_col_name(x, i)) < 0) columns.push_back(i);
        }
        return columns_at(x, columns);
    }
    const ref found = q_dict_find_keys(x, keys);
    if (found.failed()) return found.share();
    if (found->type != -TAL_I64 && found->type != TAL_I64) return q_err(Q_ERR_TYPE);
    const int64_t count = q_count(x);
    std::vector<int64_t> gone;
    for (const int64_t at : found->type == TAL_I64 ? items<int64_t>(found) : std::span(&found->i64, 1)) {
        if (at < count) gone.push_back(at);
    }
    ref rows = tal_vec_from_raw(TAL_I64, gone.data(), int64_t(gone.size()));
    if (rows.failed()) return rows;
    const row_set stay = row_set::list(std::move(rows), count).others();
    return both_sides(x, [&](tal_t* side) { return settled(stay.column(side)); });
}

ref cut_at(tal_t* positions, tal_t* x) {
    int64_t n = positions->len, count = q_count(x);
    q_results out(n);
    for (int64_t i = 0; i < n; ++i) {
        int64_t from = q_type_ivec_get(positions, i), to = i + 1 < n ? q_type_ivec_get(positions, i + 1) : count;
        if (from < 0 || from > count || to < from) return q_err(Q_ERR_DOMAIN);
        if (!out.add(part(x, from, std::min(to, count) - from))) break;
    }
    return out.done_as_list();
}

ref drop_count(int64_t n, tal_t* x) {
    if (n == null_i64) return q_err(Q_ERR_TYPE);
    int64_t count = q_count(x);
    n = std::clamp(n, -count, count);
    return n >= 0 ? part(x, n, count - n) : part(x, 0, count + n);
}

ref drop_item(tal_t* x, int64_t at) {
    int64_t count = q_count(x);
    if (at < 0 || at >= count) return share(x);
    const ref before = tal_vec_slice(x, 0, at), behind = tal_vec_slice(x, at + 1, count - at - 1);
    if (before.failed()) return before.share();
    return behind.failed() ? behind.share() : q_list_collapse(tal_vec_concat(before, behind));
}

// A key alone, which can be a list itself, as the list of keys that it stands for.
ref keys_of(const tal_t* dict, tal_t* x) {
    const bool is_key = x->type != TAL_TABLE && x->type != TAL_DICT && q_index_is_one_key(dict, x);
    return !is_key ? share(x) : is_collection(x) ? tal_list_of(share(x)) : q_enlist(x);
}

bool is_count(const tal_t* x, int64_t* n) { return x->type < 0 && q_type_count_i64(x, n); }

} // namespace

ref q_take(tal_t* x, tal_t* y) {
    int64_t n = 0;
    if (x->type == -TAL_SYM) return q_attr_set_dispatch(x, y);
    if (is_count(x, &n)) return take_count(tal_atom_is_null(x) ? null_i64 : n, y);
    if ((y->type == TAL_TABLE && x->type == TAL_SYM) ||
        (y->type == TAL_DICT && !q_type_is_int_vec(x) && (is_collection(x) || x->type == TAL_TABLE))) {
        const ref keys = y->type == TAL_DICT ? keys_of(y, x) : share(x);
        return keys.failed() ? keys.share() : take_entries(keys, y);
    }
    if (x->type < 0 && q_type_is_plain_dict(y)) {
        const ref key = q_enlist(x);
        return key.failed() ? key.share() : take_known(key, y);
    }
    return q_type_is_int_vec(x) ? take_shape(x, y) : q_err(Q_ERR_TYPE);
}

ref q_drop(tal_t* x, tal_t* y) {
    int64_t n = 0;
    if (x->type == TAL_DICT && (!has_items(y) || (is_collection(y) && q_index_is_one_key(x, y)))) {
        const ref key = keys_of(x, y);
        return key.failed() ? key.share() : drop_entries(key, x);
    }
    if (is_count(x, &n) && has_items(y)) return drop_count(tal_atom_is_null(x) ? null_i64 : n, y);
    if (is_collection(x) && !has_items(y) && is_count(y, &n)) return drop_item(x, tal_atom_is_null(y) ? -1 : n);
    if (y->type == TAL_DICT || (y->type == TAL_TABLE && (x->type == TAL_SYM || x->type == -TAL_SYM))) {
        const bool row = x->type == TAL_DICT || (y->type == TAL_TABLE && x->type < 0);
        ref keys = row ? q_enlist(x) : y->type == TAL_DICT ? keys_of(y, x) : share(x);
        return keys.failed() ? std::move(keys) : drop_entries(keys, y);
    }
    return q_type_is_int_vec(x) && has_items(y) ? cut_at(x, y) : q_err(Q_ERR_TYPE);
}

ref q_cut(tal_t* x, tal_t* y) {
    int64_t n = 0;
    if (is_count(x, &n) && has_items(y)) return pieces(y, n);
    return q_drop(x, y);
}

ref q_rotate(tal_t* x, tal_t* y) {
    int64_t n = 0;
    if (!is_count(x, &n) || tal_atom_is_null(x)) return q_err(Q_ERR_TYPE);
    if (!has_items(y)) return share(y);
    return q_count(y) ? wrapped(y, n, q_count(y)) : share(y);
}
