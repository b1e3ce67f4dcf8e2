// The columns are settled before a row is read: what the target has comes before what the data look like, and what the
// caller says before both. A table that is no variable yet is made by the first batch; from then on batches are
// inserted by q's own words, so a target in another database does as well.
#include "qlang/io/formats/loader.h"

#include <algorithm>

#include "ops/rows/collect.h"
#include "ops/rows/texts.h"
#include "qlang/io/formats/text_cells.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/function_value.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/tables.h"
#include "runtime/ascii.h"
#include "vec/dict.h"
#include "vec/named_values.h"

namespace {

// An enumeration counts as symbols, since its items are read as such. Columns that are not a
// simple vector, such as general lists, get '*', which stands for no type.
char letter_of(const tal_t* column) {
    if (column->type == TAL_ENUM) return 's';
    return column->type > 0 && column->type < TAL_ENUM ? q_type_char(column->type) : '*';
}

} // namespace

// The columns of a table in another database, as `meta` tells them.
static failure take_far_schema(q_loader_sink* sink, tal_t* carrier) {
    // `meta` answers a table keyed by column name; once flattened, the names are column 0 and the
    // type letters column 1, which the loop relies on.
    const ref keyed = q_apply_word("meta", &carrier, 1),
              columns = keyed.failed() ? keyed.share() : q_table_flatten(keyed);
    if (columns.failed()) return columns.share();
    for (int64_t i = 0; i < tal_table_nrows(columns); ++i) {
        const char letter = char(tal_data<uint8_t>(tal_table_get_col_idx(columns, 1))[i]);
        sink->names.push_back(tal_sym_at(tal_table_get_col_idx(columns, 0), i));
        // A letter that the readers have no type for, such as a blank, becomes '*' and does not
        // fail the load.
        sink->letters += q_csv_letters.find(letter) == q_csv_letters.npos ? '*' : letter;
    }
    sink->has_schema = sink->keyed = true; // `upsert` goes there, whether it has keys or not
    return {};
}

// Absent or `::` answers the table; a symbol names the global; a function takes (batch; rejects; `chunk`rows!..).
static failure q_loader_sink_open(q_loader_sink* sink, tal_t* target) {
    if (!target || tal_is_null(target)) return {};
    sink->target = target;
    if (q_is_fn(target)) {
        sink->kind = sink->FUNCTION;
        // The rank must match the three arguments that `deliver` passes; checking it here refuses
        // a wrong function before anything is read.
        if (q_fn_rank(target) != 3) return q_err(Q_ERR_RANK);
        return {};
    }
    if (target->type != -TAL_SYM) return q_err(Q_ERR_TYPE);
    sink->kind = sink->GLOBAL;
    tal_t* table = q_env_handle_get(target->i64);
    if (q_provider_carrier_is(table)) return take_far_schema(sink, table);
    if (q_is_vl(target)) {
        const ref far = q_provided.find(target->i64);
        if (!far.failed()) return take_far_schema(sink, far);
        sink->keyed = true; // `upsert` makes the table
        return {};
    }
    // No table under this name is no error here: `has_schema` stays false, the file alone decides
    // the columns, and the word applied in `deliver` judges what the name holds.
    if (!table || (!q_type_is_table(table) && !q_type_is_keyed(table))) return {};
    sink->keyed = q_type_is_keyed(table);
    sink->has_schema = true;
    // Flattened, so that the key columns are among the names and letters too and a file can fill
    // them.
    const ref flat = q_table_flatten(table);
    if (flat.failed()) return flat.share();
    for (int64_t i = 0; i < tal_table_ncols(flat); ++i) {
        sink->names.push_back(tal_table_col_name(flat, i));
        sink->letters += letter_of(tal_table_get_col_idx(flat, i));
    }
    return {};
}

failure q_loader_arguments(tal_t** args, int64_t n, q_loader_sink* sink, tal_t** types) {
    if (n != 4) return q_err(Q_ERR_RANK);
    if (std::find(args, args + n, nullptr) != args + n) return q_err(Q_ERR_TYPE);
    *types = tal_is_null(args[2]) ? nullptr : args[2];
    std::string_view letters;
    // Only the kind is checked at this point, as the number and names of the columns are not known
    // yet; take_types does the rest. `types` points into the arguments and lives no longer than
    // they do.
    if (*types && (*types)->type != TAL_DICT && !q_text_of(*types, &letters)) return q_err(Q_ERR_TYPE);
    return q_loader_sink_open(sink, args[1]);
}

// Where a name stands, which is mostly where it is expected; -1 when it is not there.
static int64_t place_of(const std::vector<int64_t>& names, int64_t name, size_t expected) {
    // The expected place also wins among repeated names: in a, b, a the name a expected at 2 is
    // found at 2, where the search would answer 0.
    if (expected < names.size() && names[expected] == name) return int64_t(expected);
    const auto at = std::find(names.begin(), names.end(), name);
    return at == names.end() ? -1 : at - names.begin();
}

ref q_loader_refusal(const q_loader_reject& row) {
    std::string why = "line " + std::to_string(row.line);
    if (row.column) why.append(", column ").append(tal_sym_text(row.column));
    return tal_error("csv", "%s: %s", why.c_str(), row.error);
}

failure q_loader_delivery::deliver(const ref& batch, int64_t rows) {
    if (batch.failed()) return batch.share();
    all_rows += rows;
    // The chunk is counted from 0, while the rows include this batch: batches of 1000, 1000 and
    // 500 rows tell 0 and 1000, 1 and 2000, 2 and 2500.
    const int64_t counts[] = {batches++, all_rows};
    if (sink.kind == sink.GLOBAL) {
        tal_t* args[] = {sink.target, batch};
        return q_apply_word(sink.keyed ? "upsert" : "insert", args, 2);
    }
    const ref news = rejects_from(rejects_delivered);
    if (news.failed()) return news.share();
    // Each reject is handed to the function once. The mark moves before the call, so it has moved
    // even if the function fails.
    rejects_delivered = rejects.size();
    const ref about = tal_dict_new(symbol_vector({"chunk", "rows"}), tal_vec_from_raw(TAL_I64, counts, 2));
    if (about.failed()) return about.share();
    tal_t* args[] = {batch, news, about};
    return q_apply(sink.target, args, 3);
}

ref q_loader_delivery::finish(const ref& rest, int64_t rows, const std::vector<int64_t>& ignored, ref types) {
    if (is_table() || rest.failed()) return rest.share();
    // A batch without rows is still delivered when it is the first, so that an empty file makes
    // its table or calls the function once, and when a function has not yet seen the latest
    // rejects.
    if (rows || !batches || (is_function() && rejects_delivered < rejects.size())) {
        if (failure refused = deliver(rest, rows)) return refused;
    }
    return named_values({{"rows", tal_i64(all_rows)},
                         {"rejected", tal_i64(int64_t(rejects.size()))},
                         {"chunks", tal_i64(batches)},
                         {"ignored", symbol_vector(ignored)},
                         {"types", std::move(types)}});
}

failure q_loader_delivery::store_rejects(int64_t name) const {
    const ref all = rejects_from(0);
    if (all.failed()) return all.share();
    // A negative name means that the caller gave none. All rejects are stored, including those
    // that a function has already been given.
    return q_env_set(name < 0 ? tal_sym_intern("reject_errors") : name, all);
}

ref q_loader_delivery::rejects_from(size_t first) const {
    const int64_t n = int64_t(rejects.size() - first);
    // `first` must not exceed the number of rejects. The last column is a placeholder until the
    // texts have been collected; the other three are checked before anything is written into them.
    ref columns[] = {tal_vec_of_len(TAL_I64, n), tal_vec_of_len(TAL_SYM, n), tal_vec_of_len(TAL_SYM, n), ref()};
    text_builder texts;
    for (ref& column : columns) {
        if (column.failed()) return std::move(column);
    }
    for (int64_t i = 0; i < n; ++i) {
        const q_loader_reject& reject = rejects[first + size_t(i)];
        // Symbols are held as 64-bit numbers, like the line, so one loop can fill all three
        // columns.
        const int64_t values[] = {reject.line, reject.column, tal_sym_intern(reject.error)};
        for (int k = 0; k < 3; ++k) tal_data<int64_t>(columns[k])[i] = values[k];
        texts.add(reject.text);
    }
    columns[3] = texts.column();
    return q_table_of({"line", "column", "error", text_column}, columns);
}

namespace {

failure no_such_type(int64_t column, char letter) {
    return q_err_why(Q_ERR_TYPE, "column " + std::string(tal_sym_text(column)) + ": no type has the letter " + letter);
}

failure take_types(tal_t* types, const std::vector<int64_t>& file_names, std::vector<q_loader_column>& columns) {
    // Capitals are accepted as their small letters. Besides the letters of types, '*' keeps a
    // column without a type and a blank leaves it out. The letter is stored before it is judged,
    // so the columns are not to be used after a refusal.
    const auto take = [](q_loader_column& c, char letter) {
        c.letter = letter = in_lower_case(letter);
        return letter == '*' || letter == ' ' || q_csv_letters.find(letter) != q_csv_letters.npos;
    };
    std::string_view letters;
    if (q_text_of(types, &letters)) {
        if (letters.size() != columns.size())
            return q_err_why(Q_ERR_LENGTH, "columns in the text: " + std::to_string(columns.size()) +
                                               ", types for them: " + std::to_string(letters.size()));
        for (size_t k = 0; k < columns.size(); ++k) {
            if (!take(columns[k], letters[k])) return no_such_type(columns[k].name, letters[k]);
        }
        return {};
    }
    for (int64_t i = 0; i < tal_dict_len(types); ++i) {
        const ref name = collection_elem(tal_dict_keys(types), i), letter = collection_elem(tal_dict_vals(types), i);
        if (!name || name->type != -TAL_SYM) return q_err(Q_ERR_DOMAIN);
        // Looked up among the names in the file, since q_loader_settle may already have given the
        // columns the names of the target. Columns that the dictionary does not mention keep their
        // letters.
        const int64_t at = place_of(file_names, name->i64, size_t(i));
        if (at < 0) return q_lacks_column(Q_ERR_DOMAIN, name->i64);
        if (!letter || letter->type != -TAL_CHARV) return q_err(Q_ERR_TYPE);
        if (!take(columns[size_t(at)], char(letter->u8))) return no_such_type(name->i64, char(letter->u8));
    }
    return {};
}

} // namespace

failure q_loader_settle(const q_loader_sink& sink, tal_t* types, const std::vector<int64_t>& file_names, bool named,
                        std::vector<q_loader_column>* columns, std::vector<int64_t>* ignored) {
    std::vector<int64_t> of_target(columns->size(), -1);
    for (size_t k = 0; sink.has_schema && k < columns->size(); ++k) {
        q_loader_column& c = (*columns)[k];
        // Without names in the file, columns are matched by position: of three columns for a
        // target of two, the third gets -1 and keeps its own name and letter.
        const int64_t at = named ? place_of(sink.names, c.name, k) : k < sink.names.size() ? int64_t(k) : -1;
        of_target[k] = at;
        if (at >= 0) c = {sink.names[size_t(at)], sink.letters[size_t(at)]};
        else if (named) c.letter = ' ', ignored->push_back(c.name);
    }
    if (!types) return {};
    if (failure problem = take_types(types, file_names, *columns)) return problem;
    for (size_t k = 0; k < columns->size(); ++k) {
        const char letter = (*columns)[k].letter;
        // The caller may leave out a column of the target with a blank, but may not give it
        // another type: an f where the target has j is a mismatch.
        if (of_target[k] >= 0 && letter != ' ' && letter != sink.letters[size_t(of_target[k])])
            return q_err(Q_ERR_MISMATCH);
    }
    return {};
}

ref q_loader_types_dict(const std::vector<int64_t>& names, std::string_view letters) {
    return tal_dict_new(symbol_vector(names), tal_charv(letters));
}

failure q_loader_rename(tal_t* xcol, std::vector<int64_t>* names) {
    if (xcol->type != -TAL_SYM && xcol->type != TAL_SYM && xcol->type != TAL_DICT) return q_err(Q_ERR_TYPE);
    tal_t* rename = q_env_get(tal_sym_intern(".q.xcol"));
    if (!rename) return q_err(Q_ERR_VALUE);
    // Held for the length of the call, during which the name could be given another value.
    const ref function = share(rename);
    // The names are put on a table with empty columns and read back after the call, so symbols and
    // dictionaries follow the rules of `xcol` itself.
    ref table = tal_table_new(int64_t(names->size()));
    const ref empty = tal_list_new(0);
    for (int64_t name : *names) table = tal_table_add_col(std::move(table), name, empty);
    if (table.failed()) return table;
    const ref renamed = q_apply2(function, xcol, table);
    if (renamed.failed()) return renamed.share();
    // The names are taken back by position, so the result must have as many columns as went in.
    // Until this has passed, `names` is unchanged.
    if (!q_type_is_table(renamed) || tal_table_ncols(renamed) != int64_t(names->size())) return q_err(Q_ERR_LENGTH);
    for (size_t i = 0; i < names->size(); ++i) (*names)[i] = tal_table_col_name(renamed, int64_t(i));
    return {};
}

// Takes nothing but a boolean atom; the number 1 is refused.
failure q_option_flag(tal_t* value, bool* out) {
    if (value->type != -TAL_B8) return q_err(Q_ERR_TYPE);
    *out = value->u8;
    return {};
}

failure q_option_number(tal_t* value, int64_t least, int64_t* out) {
    if (!q_type_strict_i64(value, out)) return q_err(Q_ERR_TYPE);
    // By now the number is already in `out`, so callers must go by the failure and not by the
    // value.
    if (*out < least) return q_err(Q_ERR_DOMAIN);
    return {};
}

failure q_option_format(tal_t* value, bool is_timestamp, std::string* out) {
    std::string_view text;
    if (!q_text_of(value, &text)) return q_err(Q_ERR_TYPE);
    if (text.empty() || text.size() > 63 || !q_csv_fmt_valid(text, is_timestamp))
        return tal_error("option", "a %s format needs %%Y or %%y, %%m or %%b, and %%d",
                         is_timestamp ? "timestamp" : "date");
    *out = text;
    return {};
}

failure q_option_name(tal_t* value, int64_t* out) {
    if (value->type != -TAL_SYM) return q_err(Q_ERR_TYPE);
    *out = value->i64;
    return {};
}

failure q_option_xcol(tal_t* value, ref* out) {
    if (value->type != -TAL_SYM && value->type != TAL_SYM && value->type != TAL_DICT) return q_err(Q_ERR_TYPE);
    *out = share(value);
    return {};
}
