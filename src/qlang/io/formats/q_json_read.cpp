// JSON text as q values. What stands in an array is looked at as a whole, so that numbers become a vector and
// objects with the same keys the columns of a table, without a value for each.
#include "ops/rows/buffer.h"
#include "qlang/io/formats/json_document.h"
#include "qlang/io/formats/q_json.h"
#include "qlang/run/q_eval.h"
#include "qlang/values/q_text.h"

using namespace yyjson;

namespace {

// One bit for each kind, so that json_values can join the kinds of many cells with `|` and test
// the set at once.
enum kind : unsigned {
    null_kind = 1,
    boolean = 2,
    integer = 4,
    real = 8,
    string = 16,
    array = 32,
    object = 64,
    other = 128
};

kind kind_of(yyjson_val* x) {
    switch (unsafe_yyjson_get_type(x)) {
    case YYJSON_TYPE_NULL: return null_kind;
    case YYJSON_TYPE_BOOL: return boolean;
    case YYJSON_TYPE_NUM:
        // Whole numbers above INT64_MAX do not fit a long and count as real: 9223372036854775808
        // becomes a float. What is left as integer can be read through `uni.i64`.
        return unsafe_yyjson_is_real(x) || (unsafe_yyjson_is_uint(x) && x->uni.u64 > INT64_MAX) ? real : integer;
    case YYJSON_TYPE_STR: return string;
    case YYJSON_TYPE_ARR: return array;
    case YYJSON_TYPE_OBJ: return object;
    default: return other;
    }
}

double as_float(yyjson_val* x) {
    if (unsafe_yyjson_is_null(x)) return type_row<TAL_F64>::null();
    const double value = unsafe_yyjson_get_num(x);
    // NaN is the one value that differs from itself; it becomes the null.
    return value == value ? value : type_row<TAL_F64>::null();
}

template <class T, class F>
ref vector_of(yyjson_val* const* cells, int64_t n, F&& item) {
    ref out = tal_vec_of_len(T::code, n);
    if (out.failed()) return out;
    bool nulls = false;
    auto* to = tal_data<typename T::item>(out);
    for (int64_t i = 0; i < n; ++i) {
        to[i] = item(cells[i]);
        nulls |= T::is_null(to[i]);
    }
    // The items are written straight into the vector, so the flag that tells of nulls has to be
    // set by hand.
    if (nulls) out->attrs |= TAL_ATTR_HAS_NULLS;
    return out;
}

// Compares each object with the one before it, which is enough for all to be equal. The order of
// keys counts too, as table_of walks the objects in step. Needs at least one object; objects
// without keys answer false, as a table needs columns.
bool have_same_keys(yyjson_val* const* objects, int64_t n) {
    const size_t keys = unsafe_yyjson_get_len(objects[0]);
    for (int64_t i = 1; i < n; ++i) {
        if (unsafe_yyjson_get_len(objects[i]) != keys) return false;
        yyjson_val *key = unsafe_yyjson_get_first(objects[i]), *other = unsafe_yyjson_get_first(objects[i - 1]);
        for (size_t k = 0; k < keys; ++k) {
            if (json_text(key) != json_text(other)) return false;
            // A value lies right behind its key, and the step from the value skips whatever is
            // nested in it.
            key = unsafe_yyjson_get_next(key + 1);
            other = unsafe_yyjson_get_next(other + 1);
        }
    }
    return keys != 0;
}

ref table_of(yyjson_val* const* objects, int64_t n, json_numbers numbers) {
    // `keys` holds a place in each object and moves on by one key for each column, so no key is
    // searched for by name. This relies on have_same_keys.
    buffer<yyjson_val*> keys(n), cells(n); // of one column after the other
    if (!keys || !cells) return q_err(Q_ERR_WSFULL);
    for (int64_t i = 0; i < n; ++i) keys[i] = unsafe_yyjson_get_first(objects[i]);
    const int64_t columns = int64_t(unsafe_yyjson_get_len(objects[0]));
    ref table = tal_table_new(columns);
    for (int64_t k = 0; k < columns && !table.failed(); ++k) {
        const int64_t name = tal_sym_intern(json_text(keys[0]));
        if (name < 0) return q_err(Q_ERR_WSFULL);
        for (int64_t i = 0; i < n; ++i) {
            cells[i] = keys[i] + 1;
            keys[i] = unsafe_yyjson_get_next(cells[i]);
        }
        // The cells of a column are looked at together like an array, so a column of numbers is a
        // vector and one of like objects a table again.
        const ref column = json_values(cells.get(), n, numbers);
        if (column.failed()) return column.share();
        table = tal_table_add_col(std::move(table), name, column);
    }
    return table;
}

ref dict_of(yyjson_val* x, json_numbers numbers) {
    const int64_t n = int64_t(unsafe_yyjson_get_len(x));
    ref names = tal_vec_of_len(TAL_SYM, n);
    buffer<yyjson_val*> cells(n);
    if (names.failed()) return names;
    if (!cells) return q_err(Q_ERR_WSFULL);
    yyjson_val* key = unsafe_yyjson_get_first(x);
    for (int64_t i = 0; i < n; ++i) {
        const int64_t name = tal_sym_intern(json_text(key));
        if (name < 0) return q_err(Q_ERR_WSFULL);
        tal_data<int64_t>(names)[i] = name;
        cells[i] = key + 1;
        key = unsafe_yyjson_get_next(cells[i]);
    }
    // The values too are looked at as a whole: {"a":1,"b":2} has a vector for its values, not a
    // list.
    ref values = json_values(cells.get(), n, numbers);
    return values.failed() ? std::move(values) : tal_dict_new(std::move(names), std::move(values));
}

ref array_of(yyjson_val* x, json_numbers numbers) {
    const int64_t n = int64_t(unsafe_yyjson_get_len(x));
    buffer<yyjson_val*> cells(n);
    if (!cells) return q_err(Q_ERR_WSFULL);
    yyjson_val* cell = unsafe_yyjson_get_first(x);
    for (int64_t i = 0; i < n; ++i, cell = unsafe_yyjson_get_next(cell)) cells[i] = cell;
    return json_values(cells.get(), n, numbers);
}

} // namespace

ref json_value(yyjson_val* x, json_numbers numbers) {
    // Counts the nesting while it lives, so that deep text ends in a limit error instead of using
    // up the stack.
    const q_depth level;
    if (level.exceeded()) return q_err(Q_ERR_LIMIT);
    switch (kind_of(x)) {
    case null_kind: return tal_typed_null(-TAL_F64);
    case boolean: return tal_bool(unsafe_yyjson_is_true(x));
    case integer:
        // With json_numbers::floats whole numbers fall through and become floats as well.
        if (numbers == json_numbers::as_written) return tal_i64(x->uni.i64);
        [[fallthrough]];
    case real: return tal_f64(as_float(x));
    case string: return tal_charv(json_text(x));
    case array: return array_of(x, numbers);
    case object: return dict_of(x, numbers);
    default: return q_err(Q_ERR_PARSE);
    }
}

ref json_values(yyjson_val* const* cells, int64_t n, json_numbers numbers) {
    unsigned kinds = 0;
    for (int64_t i = 0; i < n; ++i) kinds |= kind_of(cells[i]);
    if (kinds == boolean) return vector_of<type_row<TAL_B8>>(cells, n, unsafe_yyjson_is_true);
    const bool whole = numbers == json_numbers::as_written;
    // Longs need whole numbers throughout. With a null or a real among them the cells become a
    // list when numbers stay as written.
    if (whole && kinds == integer)
        return vector_of<type_row<TAL_I64>>(cells, n, [](yyjson_val* x) { return x->uni.i64; });
    // An empty array has no bits set and would pass the mask, so `kinds` is tested first and it
    // becomes an empty list. Read as floats, [1,2.5,null] has the bits 4, 8 and 1 and becomes one
    // float vector with a null.
    if (kinds && !(kinds & ~(whole ? null_kind | real : null_kind | integer | real)))
        return vector_of<type_row<TAL_F64>>(cells, n, as_float);
    if (kinds == object && have_same_keys(cells, n)) {
        // Tables within tables come back here through table_of without passing json_value, so
        // their depth has to be counted here too.
        const q_depth level;
        return level.exceeded() ? q_err(Q_ERR_LIMIT) : table_of(cells, n, numbers);
    }
    ref list = tal_list_new(n);
    for (int64_t i = 0; i < n && !list.failed(); ++i) {
        ref item = json_value(cells[i], numbers);
        if (item.failed()) return item;
        list = tal_list_push(std::move(list), std::move(item));
    }
    return list;
}

ref q_json_deserialize(tal_t* x) {
    std::string_view text;
    if (!q_str_view(x, &text, Q_TEXT_BYTES)) return q_err(Q_ERR_TYPE);
    // Has to live until json_value is done, as the cells it walks through are pointers into the
    // document.
    const json_document document(text);
    return document ? json_value(document.root(), json_numbers::floats) : q_err(Q_ERR_PARSE);
}
