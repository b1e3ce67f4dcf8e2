#include "lang/values.h"

#include <algorithm>

#include "ops/items/kernels.h"
#include "ops/rows/buffer.h"
#include "ops/rows/gather.h"
#include "ops/rows/row_set.h"
#include "vec/str.h"
#include "vec/sym.h"

namespace {

bool is_null_atom(const tal_t* x) { return tal_is_null(x) || (tal_is_atom(x) && tal_atom_is_null(x)); }

// A vector of `type` of atoms that all have it, nulls and longs for floats apart.
ref vector_of(int8_t type, tal_t* const* atoms, int64_t n) {
    ref out = tal_column_new(type, n);
    if (!out.failed()) out->len = 0;
    for (int64_t i = 0; i < n && !out.failed(); ++i) {
        tal_t* x = atoms[i];
        if (type == TAL_STR) {
            out = tal_str_vec_append(std::move(out), tal_is_null(x) ? "" : tal_str_ptr(x),
                                     tal_is_null(x) ? 0 : tal_str_len(x));
            continue;
        }
        out->len = i + 1;
        if (is_null_atom(x) && tal_vec_set_null(out, i) == TAL_OK) continue;
        if (type == TAL_F64 && x->type == -TAL_I64) tal_data<double>(out)[i] = double(x->i64);
        else if (!store_typed_elem(out, i, x)) return tal_error("type", nullptr);
    }
    return out;
}

ref list_of(tal_t* const* values, int64_t n) {
    ref out = tal_list_new(n);
    for (int64_t i = 0; i < n && !out.failed(); ++i) out = tal_list_append(std::move(out), values[i]);
    return out;
}

} // namespace

ref tal_type_fn(tal_t* x) { return tal_sym(tal_sym_intern(tal_is_null(x) ? "null" : tal_type_name(x->type))); }

ref tal_enlist_fn(tal_t** args, int64_t n) {
    if (n == 0) return tal_vec_new(TAL_I64, 0);
    auto all = [&](auto f) { return std::all_of(args, args + n, f); };
    int8_t type = args[0]->type;
    bool has_vector = type < 0 && type >= -TAL_STR && type != -TAL_ENUM && type != -3;
    if (has_vector && all([&](tal_t* x) { return x->type == type; })) return vector_of(-type, args, n);
    if (all([](tal_t* x) { return x->type == -TAL_I64 || x->type == -TAL_F64; })) return vector_of(TAL_F64, args, n);
    return list_of(args, n);
}

ref to_boxed_list(tal_t* x) {
    if (!x || tal_is_error(x) || x->type == TAL_LIST) return share(x);
    if (!tal_is_vector(x))
        return tal_error("type", "to_boxed_list: expected a vector or list, got %s", tal_type_name(x->type));
    ref out = tal_list_new(x->len);
    for (int64_t i = 0; i < x->len && !out.failed(); ++i) {
        ref item = collection_elem(x, i);
        if (item.failed()) return item;
        out = tal_list_push(std::move(out), std::move(item));
    }
    return out;
}

// One value that is no vector stands for every key; a key without a value has the long null.
ref tal_dict_fn(tal_t* keys, tal_t* values) {
    if (!tal_is_vector(keys))
        return tal_error("type", "dict: keys must be a vector, got %s", tal_type_name(keys->type));
    bool many = values->type == TAL_LIST || tal_is_vector(values);
    ref list = tal_list_new(keys->len);
    for (int64_t i = 0; i < keys->len && !list.failed(); ++i) {
        ref value = !many ? share(values) : i < values->len ? collection_elem(values, i) : tal_typed_null(-TAL_I64);
        if (!value || value.failed()) value = tal_typed_null(-TAL_I64);
        list = tal_list_push(std::move(list), std::move(value));
    }
    return list.failed() ? std::move(list) : tal_dict_new(share(keys), std::move(list));
}

// ---- tables -----------------------------------------------------------------------------------------------

namespace {

// A list of atoms as a column; one float makes a column of numbers floats. Others stay lists.
ref column_of_list(tal_t* list) {
    if (list->len == 0 || !tal_is_atom(tal_items(list)[0])) return share(list);
    int8_t type = -tal_items(list)[0]->type;
    auto is = [](const tal_t* x, int8_t t) { return x->type == -t; };
    for (int64_t i = 0; i < list->len; ++i) {
        if (type == TAL_I64 && is(tal_items(list)[i], TAL_F64)) type = TAL_F64;
    }
    for (int64_t i = 0; i < list->len; ++i) {
        const tal_t* x = tal_items(list)[i];
        if (is_null_atom(x) || is(x, type) || (type == TAL_F64 && is(x, TAL_I64))) continue;
        const char* got = tal_type_name(x->type);
        if (type == TAL_STR) return tal_error("type", "table: string column element must be a string, got %s", got);
        if (type == TAL_GUID) return tal_error("type", "table: guid column element must be a guid, got %s", got);
        return tal_error("type", "table: %s column element type mismatch, got %s", tal_type_name(type), got);
    }
    return vector_of(type, tal_items(list), list->len);
}

ref column_of(tal_t* x) {
    if (tal_is_vector(x)) return share(x);
    if (x->type == TAL_LIST) return column_of_list(x);
    int type = -x->type;
    bool stands_alone =
        type == TAL_I64 || type == TAL_F64 || (type >= TAL_TIMESTAMP && type <= TAL_TIME && type != TAL_TIMESPAN);
    if (stands_alone) return vector_of(int8_t(type), &x, 1);
    return tal_error("type", "table: column must be a vector or list, got %s", tal_type_name(x->type));
}

} // namespace

ref tal_table_fn(tal_t* names, tal_t* columns) {
    for (tal_t* x : {names, columns}) {
        if (tal_is_error(x)) return share(x);
        if (x->type != TAL_LIST && !tal_is_vector(x)) {
            return tal_error("type", "table: names and columns must be lists, got %s and %s",
                             tal_type_name(names->type), tal_type_name(columns->type));
        }
    }
    ref name_list = to_boxed_list(names), column_list = to_boxed_list(columns);
    if (name_list.failed()) return name_list;
    if (column_list.failed()) return column_list;
    if (name_list->len != column_list->len) {
        return tal_error("domain", "table: column count must match name count %lld, got %lld",
                         (long long)name_list->len, (long long)column_list->len);
    }
    ref table = tal_table_new(name_list->len);
    int64_t rows = -1;
    for (int64_t i = 0; i < name_list->len && !table.failed(); ++i) {
        tal_t* name = tal_items(name_list)[i];
        if (name->type != -TAL_SYM)
            return tal_error("type", "table: column name must be a symbol, got %s", tal_type_name(name->type));
        ref column = column_of(tal_items(column_list)[i]);
        if (column.failed()) return column;
        if (rows < 0) rows = column->len;
        if (column->len != rows)
            return tal_error("domain", "table: all columns must have %lld rows, got %lld", (long long)rows,
                             (long long)column->len);
        table = tal_table_add_col(std::move(table), name->i64, column);
    }
    return table;
}

ref tal_ungroup_fn(tal_t* table) {
    if (!table || table->type != TAL_TABLE) {
        return tal_error("type", "ungroup: argument must be a table, got %s",
                         table ? tal_type_name(table->type) : "null");
    }
    int64_t columns = tal_table_ncols(table), rows = tal_table_nrows(table), total = 0;
    buffer<int64_t> counts(rows);
    if (!counts) return tal_error("oom", nullptr);
    std::fill_n(counts.get(), rows, -1);
    bool nested = false;
    for (int64_t c = 0; c < columns; ++c) {
        tal_t* column = tal_table_get_col_idx(table, c);
        if (column->type != TAL_LIST) continue;
        nested = true;
        for (int64_t r = 0; r < rows; ++r) {
            tal_t* cell = tal_list_get(column, r);
            if (!cell || !(tal_is_atom(cell) || tal_is_vector(cell) || cell->type >= TAL_LAMBDA)) {
                return tal_error("type", "ungroup: nested cell must be an atom or non-list vector");
            }
            int64_t count = tal_is_vector(cell) ? cell->len : 1;
            if (counts[r] >= 0 && counts[r] != count) {
                return tal_error("length", "ungroup: nested columns disagree on row length, got %lld and %lld",
                                 (long long)counts[r], (long long)count);
            }
            if (counts[r] < 0) total += count;
            counts[r] = count;
        }
    }
    if (!nested) return share(table);
    buffer<int64_t> source(total);
    if (!source) return tal_error("oom", nullptr);
    for (int64_t r = 0, at = 0; r < rows; at += counts[r++]) std::fill_n(source.get() + at, counts[r], r);
    ref out = tal_table_new(columns);
    for (int64_t c = 0; c < columns && !out.failed(); ++c) {
        tal_t* whole = tal_table_get_col_idx(table, c);
        ref column = whole->type == TAL_LIST ? tal_raze_fn(whole) : gather(whole, source.get(), total);
        if (column.failed()) return column;
        if (column->len != total) {
            return tal_error("length", "ungroup: razed column length mismatch, got %lld, expected %lld",
                             (long long)column->len, (long long)total);
        }
        out = tal_table_add_col(std::move(out), tal_table_col_name(table, c), column);
    }
    return out;
}

// ---- choosing ---------------------------------------------------------------------------------------------

ref tal_where_fn(tal_t* flags) {
    if (flags->type != TAL_B8)
        return tal_error("type", "where: argument must be a b8 vector, got %s", tal_type_name(flags->type));
    return row_set::all(flags->len).keep(tal_data<uint8_t>(flags)).numbers();
}

ref tal_within_fn(tal_t* x, tal_t* range) {
    if (!tal_is_vector(x) || !tal_is_vector(range)) {
        return tal_error("type", "within: vals and range must be vectors, got %s and %s", tal_type_name(x->type),
                         tal_type_name(range->type));
    }
    if (range->len != 2)
        return tal_error("length", "within: range must have 2 elements, got %lld", (long long)range->len);
    ref low = collection_elem(range, 0), high = collection_elem(range, 1);
    if (low.failed()) return low;
    if (high.failed()) return high;
    ref above = tal_binary(tal_op::ge, x, low), below = tal_binary(tal_op::le, x, high);
    if (above.failed()) return above;
    if (below.failed()) return below;
    return tal_binary(tal_op::min2, above, below);
}
