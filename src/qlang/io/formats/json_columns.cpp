// A type starts as empty and widens with each value; from the first one that does not fit the others the column stays a
// list. Objects become a table with a column for every key that any of them has, and its columns are looked at in the
// same way.
#include "qlang/io/formats/json_columns.h"

#include <algorithm>
#include <unordered_map>

#include "ops/items/lanes.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/items.h"

using namespace yyjson;

namespace {

bool is_nothing(yyjson_val* x) { return !x || unsafe_yyjson_is_null(x); }
bool is_object(yyjson_val* x) { return x && unsafe_yyjson_is_obj(x); }

// Null or objects, and at least one of these.
bool are_records(yyjson_val* const* values, int64_t n) {
    bool any = false;
    for (int64_t i = 0; i < n; ++i) {
        if (is_object(values[i])) any = true;
        else if (!is_nothing(values[i])) return false;
    }
    return any;
}

// A row for each record, a column for each key that any of them has. Nothing when they are no table.
std::optional<ref> nested_table(yyjson_val* const* records, int64_t n, const q_csv_formats& formats) {
    if (!are_records(records, n)) return std::nullopt;
    // The names are views into the parsed document, which has to outlive this map.
    std::unordered_map<std::string_view, size_t> places;
    std::vector<int64_t> names;
    std::vector<std::vector<yyjson_val*>> columns;
    for (int64_t i = 0; i < n; ++i) {
        // A null among the records keeps its row, with nothing in any of the columns.
        if (!is_object(records[i])) continue;
        yyjson_val* key = unsafe_yyjson_get_first(records[i]);
        // yyjson keeps a value directly behind its key. The next key comes after the whole value,
        // however large that is, so the step starts from `key + 1`.
        for (size_t k = unsafe_yyjson_get_len(records[i]); k-- > 0; key = unsafe_yyjson_get_next(key + 1)) {
            const std::string_view name = json_text(key);
            const auto [at, fresh] = places.emplace(name, columns.size());
            if (fresh) {
                names.push_back(tal_sym_intern(name));
                // A new column starts with n empty places, so records that lack the key, earlier
                // or later, count as null there.
                columns.emplace_back(size_t(n), nullptr);
            }
            yyjson_val*& cell = columns[at->second][size_t(i)];
            if (cell) return std::nullopt; // the key is there twice
            cell = key + 1;
        }
    }
    // Objects without any key give no columns, and so no table.
    if (columns.empty()) return std::nullopt;
    ref table = tal_table_new(int64_t(columns.size()));
    for (size_t k = 0; k < columns.size() && !table.failed(); ++k) {
        json_type type;
        // The whole column is looked at before anything is written, since a later value may still
        // widen the type.
        for (yyjson_val* cell : columns[k]) type.add(formats, cell);
        ref column;
        if (type.letter() == '*') {
            // Goes back to json_nested, which may find records in the column again. Tables within
            // tables come from this recursion.
            column = json_nested(columns[k].data(), n, formats);
        } else {
            table_builder one({names[k]}, std::string(1, type.letter()));
            std::vector<table_piece> piece = one.pieces(1);
            const json_cell_writer writer(type.letter(), formats);
            for (yyjson_val* cell : columns[k]) {
                // Leaving out a cell would shift all rows behind it, so one that does not fit ends
                // the whole with an error.
                if (!writer.put(piece[0].columns[0], cell)) return q_err(Q_ERR_TYPE);
            }
            piece[0].rows = n;
            if (failure problem = one.append(piece)) return problem;
            const ref made = one.take();
            // The builder makes a table of one column. The column is shared because `made` gives
            // up its own hold at the end of this block.
            column = made.failed() ? made.share() : share(tal_table_get_col_idx(made, 0));
        }
        if (column.failed()) return column;
        table = tal_table_add_col(std::move(table), names[k], column);
    }
    return table;
}

} // namespace

void json_type::add(const q_csv_formats& formats, yyjson_val* value) {
    // Once nested, a column stays so. Nulls fit every type and change nothing.
    if (nested || is_nothing(value)) return;
    switch (unsafe_yyjson_get_type(value)) {
    case YYJSON_TYPE_BOOL: return add_class(Q_CSV_BOOLEAN);
    case YYJSON_TYPE_NUM: return add_class(json_is_whole(value) ? Q_CSV_LONG : Q_CSV_FLOAT);
    case YYJSON_TYPE_STR: return add_text(formats, json_text(value));
    default: nested = true;
    }
}

// Works on a token that was not parsed. False means that the text alone does not decide it and the
// record must go through the parser; the type is then unchanged.
bool json_type::add_flat(const q_csv_formats& formats, const json_flat_token& value) {
    if (value.is_null()) return true;
    if (value.is_string) {
        if (!nested) add_text(formats, value.text);
        return true;
    }
    // Any 18 digits fit a long, whose largest value has 19. The size counts a minus sign too, so a
    // negative number may have 17 digits here. Longer whole numbers are left to the parser, as is
    // what begins with "-0".
    constexpr size_t surely_long = 18; // digits
    const bool whole = value.text.find('.') == value.text.npos;
    const bool is_number =
        value.is_plain_number() && !value.text.starts_with("-0") && !(whole && value.text.size() > surely_long);
    if (!is_number && !value.is_boolean()) return false; // what is cut may be the beginning of an object
    if (!nested) add_class(!is_number ? Q_CSV_BOOLEAN : whole ? Q_CSV_LONG : Q_CSV_FLOAT);
    return true;
}

void json_type::add_text(const q_csv_formats& formats, std::string_view text) {
    const q_csv_class now = cls == Q_CSV_TEXT ? Q_CSV_TEXT : q_csv_detect(formats, text);
    // In JSON a string stays a string even if it reads like a number: "12" becomes text, and only
    // dates and the classes after them are kept as detected.
    add_class(now < Q_CSV_DATE ? Q_CSV_TEXT : now);
}

// Classes mix only within their group: a long and a float widen together, but a long with a date,
// or a boolean with a long, makes the column nested. `nested` is set anew by each call, so callers
// must not come here once it is true.
void json_type::add_class(q_csv_class now) {
    const auto is_number = [](q_csv_class c) { return c == Q_CSV_LONG || c == Q_CSV_FLOAT; };
    const auto is_string = [](q_csv_class c) { return c >= Q_CSV_DATE; };
    nested = cls != Q_CSV_EMPTY && (is_number(cls) != is_number(now) || is_string(cls) != is_string(now));
    cls = q_csv_promote(cls, now);
}

// Answers false when the value does not fit the letter, and the caller then has to give up the
// column or the row.
bool json_cell_writer::put(column_piece& to, yyjson_val* value) const {
    if (is_nothing(value)) { // what an empty cell would be
        if (type.letter == 's') to.add_symbol("");
        return type.letter == 's' || (type.read && type.add(to, formats, ""));
    }
    const auto whole = [&]<class T>(type_tag<T>) {
        if (!unsafe_yyjson_is_num(value)) return false;
        // Goes through a float and rounds a half to the even neighbour in the usual rounding mode:
        // 2.5 becomes 2 and 3.5 becomes 4.
        to.add<T>(float_to_int<T>(std::rint(json_float(value))));
        return true;
    };
    const bool is_string = unsafe_yyjson_is_str(value), is_number = unsafe_yyjson_is_num(value);
    switch (type.letter) {
    case 'b':
        if (unsafe_yyjson_is_bool(value)) to.add<type_row<TAL_B8>>(unsafe_yyjson_is_true(value));
        return unsafe_yyjson_is_bool(value);
    case 'j':
        // Unlike 'i' and 'h' this does not round: a number with a fraction is refused.
        if (json_is_whole(value)) to.add<type_row<TAL_I64>>(value->uni.i64);
        return json_is_whole(value);
    case 'f':
        if (is_number) to.add<type_row<TAL_F64>>(json_float(value));
        return is_number;
    case 'e':
        if (is_number) to.add<type_row<TAL_F32>>(float(json_float(value)));
        return is_number;
    case 'i': return whole(type_tag<type_row<TAL_I32>>{});
    case 'h': return whole(type_tag<type_row<TAL_I16>>{});
    case 's':
        if (is_string) to.add_symbol(json_text(value));
        return is_string;
    case '*':
        if (is_string) to.add_text(json_text(value));
        return is_string;
    // Dates, times and the like stand in JSON as strings and are read by the same `type.add` that
    // an empty cell goes through.
    default: return is_string && type.add(to, formats, json_text(value));
    }
}

// Values that are all records or null become one table. Otherwise each value becomes an item of a
// list, and an array of records among them a table of its own. Since nested_table calls back here,
// the depth is limited, and data nested too deeply gives a limit error.
ref json_nested(yyjson_val* const* values, int64_t n, const q_csv_formats& formats) {
    const q_depth level;
    if (level.exceeded()) return q_err(Q_ERR_LIMIT);
    if (std::optional<ref> table = nested_table(values, n, formats)) return std::move(*table);
    q_results out(n);
    for (int64_t i = 0; i < n; ++i) {
        yyjson_val* x = values[i];
        std::optional<ref> table;
        if (x && unsafe_yyjson_is_arr(x) && unsafe_yyjson_get_len(x)) {
            std::vector<yyjson_val*> items;
            // The values of an array differ in size within yyjson and can only be walked from one
            // to the next, while nested_table needs them by index. So their pointers are gathered
            // first.
            yyjson_val* item = unsafe_yyjson_get_first(x);
            for (size_t k = unsafe_yyjson_get_len(x); k-- > 0; item = unsafe_yyjson_get_next(item))
                items.push_back(item);
            table = nested_table(items.data(), int64_t(items.size()), formats);
        }
        if (!out.add(table           ? std::move(*table)
                     : is_nothing(x) ? tal_typed_null(-TAL_F64)
                                     : json_value(x, json_numbers::as_written)))
            break;
    }
    return out.done();
}
