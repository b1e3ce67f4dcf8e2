// Atoms of one type become a vector, whoever collects them; longs among floats become floats. Everything else stays a
// list.
#include "lang/values.h"

#include <algorithm>

#include "ops/items/kernels.h"
#include "ops/rows/collect.h"
#include "vec/sym.h"

int64_t whole_number(const tal_t* atom) {
    int64_t whole = type_row<TAL_I64>::null();
    with_type(atom->type, [&]<class T>(type_tag<T>) {
        if constexpr (T::is_float) whole = float_to_int<type_row<TAL_I64>>(atom_item<T>(atom));
        else if constexpr (T::cls != type_class::guid) whole = int64_t(atom_item<T>(atom));
    });
    return whole;
}

ref tal_type_fn(tal_t* x) { return tal_sym(tal_sym_intern(type_name(x))); }

ref tal_is_nil_fn(tal_t* x) { return tal_bool(is_null_value(x)); }

ref tal_enlist_fn(tal_t** args, int64_t n) {
    if (n == 0) return tal_vec_new(TAL_I64, 0);
    int8_t type = common_type(args, n);
    if (type && type != TAL_ENUM) return vector_of_atoms(type, args, n);
    auto is_number = [](const tal_t* x) { return x->type == -TAL_I64 || x->type == -TAL_F64; };
    if (std::all_of(args, args + n, is_number)) return vector_of_atoms(TAL_F64, args, n);
    ref list = tal_list_new(n);
    for (int64_t i = 0; i < n && !list.failed(); ++i) list = tal_list_append(std::move(list), args[i]);
    return list;
}

ref to_boxed_list(tal_t* x) {
    if (!x || tal_is_error(x) || x->type == TAL_LIST) return share(x);
    if (tal_is_vector(x)) return boxed_items(x);
    return tal_error("type", "to_boxed_list: expected a vector or list, got %s", type_name(x));
}

// One value that is no vector stands for every key; a key without a value has the long null.
ref tal_dict_fn(tal_t* keys, tal_t* values) {
    if (!tal_is_vector(keys)) return tal_error("type", "dict: keys must be a vector, got %s", type_name(keys));
    bool many = is_collection(values);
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
        if (tal_atom_is_null(x) || is(x, type) || (type == TAL_F64 && is(x, TAL_I64))) continue;
        const char* got = type_name(x);
        if (type == TAL_STR) return tal_error("type", "table: string column element must be a string, got %s", got);
        if (type == TAL_GUID) return tal_error("type", "table: guid column element must be a guid, got %s", got);
        return tal_error("type", "table: %s column element type mismatch, got %s", tal_type_name(type), got);
    }
    return vector_of_atoms(type, tal_items(list), list->len);
}

ref column_of(tal_t* x) {
    if (tal_is_vector(x)) return share(x);
    if (x->type == TAL_LIST) return column_of_list(x);
    int type = -x->type;
    bool stands_alone =
        type == TAL_I64 || type == TAL_F64 || (type >= TAL_TIMESTAMP && type <= TAL_TIME && type != TAL_TIMESPAN);
    if (stands_alone) return vector_of_atoms(int8_t(type), &x, 1);
    return tal_error("type", "table: column must be a vector or list, got %s", type_name(x));
}

} // namespace

ref tal_table_fn(tal_t* names, tal_t* columns) {
    for (tal_t* x : {names, columns}) {
        if (tal_is_error(x)) return share(x);
        if (!is_collection(x)) {
            return tal_error("type", "table: names and columns must be lists, got %s and %s", type_name(names),
                             type_name(columns));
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
            return tal_error("type", "table: column name must be a symbol, got %s", type_name(name));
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

// ---- choosing ---------------------------------------------------------------------------------------------

ref tal_where_fn(tal_t* flags) {
    if (flags->type != TAL_B8)
        return tal_error("type", "where: argument must be a b8 vector, got %s", type_name(flags));
    return true_positions(flags);
}

ref tal_within_fn(tal_t* x, tal_t* range) {
    if (!tal_is_vector(x) || !tal_is_vector(range)) {
        return tal_error("type", "within: vals and range must be vectors, got %s and %s", type_name(x),
                         type_name(range));
    }
    if (range->len != 2)
        return tal_error("length", "within: range must have 2 elements, got %lld", (long long)range->len);
    ref low = collection_elem(range, 0), high = collection_elem(range, 1);
    if (low.failed()) return low;
    if (high.failed()) return high;
    ref above = apply_binary(tal_op::ge, x, low), below = apply_binary(tal_op::le, x, high);
    if (above.failed()) return above;
    if (below.failed()) return below;
    return apply_binary(tal_op::min2, above, below);
}
