// (insert 't row): rows behind a table, items behind a vector or list or within it.
// (upsert 't key row): rows whose key the table has take the place of the first row with that key, the others are
// inserted.
//
// All values are made first. A table that its global alone holds then changes where it lies, and what is left to do
// cannot fail.
#include <algorithm>

#include "lang/query/columns.h"
#include "lang/query/query.h"
#include "lang/values.h"
#include "ops/index/find.h"
#include "ops/keys/row_groups.h"
#include "ops/rows/collect.h"
#include "ops/rows/gather.h"
#include "ops/rows/parts.h"

namespace {

// The values of one row or more, by column of the table. What a row lacks is absent.
struct given_rows {
    // One place for each column of the target, in the target's order, whatever order the row came
    // in. An empty ref means absent, which is not the same as a null value: upsert leaves an
    // absent column of a replaced row alone.
    std::vector<ref> values;
    // Starts at 1 because a row of atoms has no collection to take a length from. The first
    // collection overwrites it, even with 0.
    int64_t count = 1;
};

// Each value is as long as the others; an atom stands in each row.
failure measure(const char* word, given_rows* rows) {
    // Tells whether `count` was taken from a value or is still the default 1. Without it a first
    // vector of three values would be held against that 1 and refused. A vector of three beside an
    // atom makes three rows; vectors of three and two are an error.
    bool many = false;
    for (const ref& value : rows->values) {
        if (!value || !is_collection(value)) continue;
        if (many && value->len != rows->count)
            return tal_error("length", "%s: columns of a row have %lld and %lld values", word, (long long)rows->count,
                             (long long)value->len);
        rows->count = value->len;
        many = true;
    }
    return {};
}

// Puts the values of a dict in the places of the table's columns. The vector is made full width
// first, so columns that the dict does not name stay absent.
failure read_dict(const char* word, const tal_t* table, const tal_t* row, given_rows* out) {
    const tal_t *keys = tal_dict_keys(row), *values = tal_dict_vals(row);
    if (!keys || keys->type != TAL_SYM || !values || !is_collection(values))
        return tal_error("type", "%s: dict row keys must be symbols", word);
    out->values.resize(size_t(tal_table_ncols(table)));
    // Going backwards lets the earliest of equal keys write last: {a: 1 a: 2} stores 2 and then
    // puts 1 over it.
    for (int64_t i = keys->len; i-- > 0;) { // of equal keys the first counts
        const int64_t at = tal_table_find_col(table, tal_sym_at(keys, i));
        if (at < 0) return tal_error("value", nullptr);
        out->values[size_t(at)] = collection_elem(values, i);
    }
    return measure(word, out);
}

// A list has no names, so its values go by position and must be as many as the columns. Items may
// be atoms or whole columns of values; measure sorts out how many rows that makes.
failure read_list(const char* word, const tal_t* table, tal_t* row, given_rows* out) {
    if (row->type != TAL_LIST)
        return tal_error("type", "%s: row must be a list, table or dict, got %s", word, type_name(row));
    if (row->len != tal_table_ncols(table))
        return tal_error("domain", "%s: row has %lld values, target has %lld columns", word, (long long)row->len,
                         (long long)tal_table_ncols(table));
    for (tal_t* value : items<tal_t*>(row)) out->values.push_back(share(value));
    return measure(word, out);
}

// Dispatches on the kind of row. A table must be as wide as the target, but a list or a dict is
// checked by its own reader.
failure read_rows_to_insert(const tal_t* table, tal_t* row, given_rows* out) {
    const int64_t columns = tal_table_ncols(table);
    if (row->type == TAL_DICT) return read_dict("insert", table, row, out);
    if (row->type != TAL_TABLE) return read_list("insert", table, row, out);
    if (tal_table_ncols(row) != columns)
        return tal_error("domain", "insert: row table has %lld columns, target has %lld",
                         (long long)tal_table_ncols(row), (long long)columns);
    out->count = tal_table_nrows(row);
    for (int64_t c = 0; c < columns; ++c) {
        tal_t* column = tal_table_get_col(row, tal_table_col_name(table, c));
        // The name decides where the row table has it, else the position. A table whose columns
        // are named differently can therefore still be inserted. No measure is needed, as the
        // count comes from the table itself.
        out->values.push_back(share(column ? column : tal_table_get_col_idx(row, c)));
    }
    return {};
}

// The type of a column that was made without rows.
int8_t type_from(const tal_t* value) {
    // Atoms have the negative of their vector's type, hence the signs here. Without any value to
    // go by the column becomes TAL_I64.
    if (!value) return TAL_I64;
    if (tal_is_atom(value)) return int8_t(-value->type);
    if (tal_is_vector(value)) return value->type;
    if (value->type != TAL_LIST || value->len == 0) return TAL_I64;
    tal_t** items = tal_items(value);
    // The first item decides, except that integers may be followed by floats: (1 2.5) gives
    // TAL_F64, (1 2) gives TAL_I64. A first item that is no atom makes it a column of lists.
    if (items[0] && !tal_is_atom(items[0])) return TAL_LIST;
    if (items[0] && items[0]->type != -TAL_I64) return int8_t(-items[0]->type);
    const bool real = std::any_of(items, items + value->len, [](const tal_t* x) { return x && x->type == -TAL_F64; });
    return real ? TAL_F64 : TAL_I64;
}

// The rows as columns of the table's types, all of them `count` long. With `keep_absent` what is lacking stays so.
failure fit_rows(const tal_t* table, given_rows* rows, bool keep_absent) {
    // Works on each column in place and stops at the first that does not fit. By then some values
    // are changed already, so after a failure `rows` must not be used.
    for (size_t c = 0; c < rows->values.size(); ++c) {
        const tal_t* column = tal_table_get_col_idx(table, int64_t(c));
        ref& value = rows->values[c];
        if (!value && keep_absent) continue;
        // A list column without rows has not settled on a type yet and takes it from the incoming
        // value. Once it has rows it is a real list column, and what is added is boxed below to
        // match.
        const int8_t type = column->type == TAL_LIST && column->len == 0 ? type_from(value) : column->type;
        if (!value) value = tal_null();
        ref fitting = fit_values(fit_rule::insert, type, value);
        if (fitting.failed()) return fitting;
        // Fitting comes before spreading, so an atom is converted once and not for each row.
        value = column_of(std::move(fitting), rows->count);
        if (column->type == TAL_LIST && column->len && !value.failed()) value = to_boxed_list(value);
        if (value.failed()) return std::move(value);
    }
    return {};
}

// Rows that are only appended: there are no places to overwrite and no changed values. find_places
// starts from this too and adds the replaced rows to it.
written_rows behind_table(given_rows&& rows) { return {ref(), {}, std::move(rows.values), rows.count}; }

// ---- vectors and lists -------------------------------------------------------------------------------------

ref atom_or_items(const tal_t* target, tal_t* value, const char* refusal) {
    // Brings the value to the form of a vector: one of the target's type is shared, an atom of
    // that type becomes a vector of one item. Other types are refused and not converted, so an i32
    // does not go into an i64 vector.
    if (value->type == target->type) return share(value);
    if (value->type == -target->type) return tal_enlist_fn(&value, 1);
    return tal_error("type", refusal, type_name(target), type_name(value));
}

// The form with an index. A list takes any value at a single index, as one item; at several
// indices it needs a list of values. A vector needs values of its own type in both cases.
ref insert_within(tal_t* target, tal_t* at, tal_t* value) {
    const bool list = target->type == TAL_LIST;
    if (at->type != -TAL_I64 && at->type != TAL_I64)
        return tal_error("type",
                         list ? "insert: list index must be an i64 atom or vector, got %s"
                              : "insert: index must be an i64 atom or vector, got %s",
                         type_name(at));
    if (list && at->type == -TAL_I64) return tal_list_insert_at(share(target), at->i64, value);
    if (list) {
        if (value->type != TAL_LIST)
            return tal_error("type", "insert: multi-index list insert requires a list of values, got %s",
                             type_name(value));
        return tal_list_insert_many(target, at, value);
    }
    if (target->type == TAL_STR && at->type == TAL_I64)
        return tal_error("type", "insert: multi-index insert not supported on str vectors");
    const ref items = atom_or_items(target, value, "insert: value type does not match %s vector, got %s");
    if (items.failed()) return items.share();
    if (at->type == -TAL_I64) return tal_vec_insert_vec_at(target, at->i64, items);
    // For an atom `items` has served to check the type, and the atom itself is passed on, not the
    // vector of one item made from it.
    return tal_vec_insert_many(target, at, value->type == target->type ? items.get() : value);
}

// `n` counts what follows the target: one value is appended, two are an index and a value. The
// message adds one because it counts the target as well.
ref insert_items(ref&& target, tal_t* const* values, int64_t n) {
    if (target->type != TAL_LIST && (!tal_is_vector(target) || target->type == TAL_ENUM))
        return tal_error("type", "insert: target must be a table, list or vector, got %s", type_name(target));
    if (n > 2) return tal_error("domain", "insert: list/vector insert takes 2 or 3 args, got %lld", (long long)n + 1);
    if (n == 2) return insert_within(target, values[0], values[1]);
    if (target->type == TAL_LIST) return tal_list_append(std::move(target), values[0]);
    const ref items = atom_or_items(target, values[0], "insert: appended value type does not match %s vector, got %s");
    return items.failed() ? items.share() : write_items(std::move(target), nullptr, nullptr, items);
}

// ---- rows by their keys ------------------------------------------------------------------------------------

// The columns that are the key, by position.
failure keys_of(const tal_t* table, const tal_t* key, std::vector<int64_t>* out) {
    // A symbol names one key column. A number n means the first n columns, so 2 gives the
    // positions 0 and 1. With a name that is not found, -1 is already in `out`, which the caller
    // must not use after the failure.
    const int64_t columns = tal_table_ncols(table);
    if (key->type == -TAL_SYM) {
        out->push_back(tal_table_find_col(table, key->i64));
        return out->back() < 0 ? failure(tal_error("domain", "upsert: key column not found in target table"))
                               : failure();
    }
    if (key->type != -TAL_I64)
        return tal_error("type", "upsert: key must be a symbol or integer, got %s", type_name(key));
    // The smaller of the table's width and the general limit is the upper bound. On a table of
    // three columns 4 is refused, and so are 0 and negative numbers.
    if (key->i64 < 1 || key->i64 > std::min(columns, query_columns_max))
        return tal_error("domain", "upsert: key count must be 1..min(ncols,16), got %lld", (long long)key->i64);
    for (int64_t c = 0; c < key->i64; ++c) out->push_back(c);
    return {};
}

// Rows for upsert come with different demands. A dict must give all columns, a table may leave out
// those that are no keys, and a list is complete by its length. After success each key column has
// a value, which check_keys and find_places rely on.
failure read_rows_to_upsert(const tal_t* table, tal_t* row, const std::vector<int64_t>& keys, given_rows* out) {
    const int64_t columns = tal_table_ncols(table);
    if (row->type == TAL_DICT) {
        if (failure problem = read_dict("upsert", table, row, out)) return problem;
        // The length is compared as well as the values. A dict with a repeated key that still
        // fills all columns is longer than the table is wide, and is refused by that.
        const bool complete = tal_dict_len(row) == columns &&
                              std::all_of(out->values.begin(), out->values.end(), [](const ref& v) { return bool(v); });
        return complete ? failure() : failure(tal_error("value", nullptr));
    }
    if (row->type != TAL_TABLE) return read_list("upsert", table, row, out);
    out->count = tal_table_nrows(row);
    out->values.resize(size_t(columns));
    for (int64_t c = 0; c < tal_table_ncols(row); ++c) {
        const int64_t at = tal_table_find_col(table, tal_table_col_name(row, c));
        // A value that is there already means that the row table has this name twice. Unknown
        // names are refused too, so nothing that was given is silently dropped.
        if (at < 0 || out->values[size_t(at)]) return tal_error("value", nullptr);
        out->values[size_t(at)] = share(tal_table_get_col_idx(row, c));
    }
    const bool has_keys =
        std::all_of(keys.begin(), keys.end(), [&](int64_t k) { return bool(out->values[size_t(k)]); });
    return has_keys ? failure() : failure(tal_error("value", nullptr));
}

// Looks at the values as they were given, so it must run before fit_rows turns atoms into columns
// of the table's type. Only single values for string and symbol keys are checked here; the rest is
// left to the fitting.
failure check_keys(const tal_t* table, const given_rows& rows, const std::vector<int64_t>& keys) {
    for (const int64_t k : keys) {
        const int8_t type = tal_table_get_col_idx(table, k)->type;
        const tal_t* value = rows.values[size_t(k)];
        if ((type == TAL_STR || type == TAL_SYM) && tal_is_atom(value) && value->type != -type)
            return tal_error("type", "upsert: key column is %s but key value is %s", tal_type_name(int8_t(-type)),
                             type_name(value));
    }
    return {};
}

// Rows of `rows` by number.
failure choose(const given_rows& rows, const std::vector<int64_t>& numbers, given_rows* out) {
    // An absent column stays absent in the choice. `numbers` may be empty, which gives a count of
    // 0.
    out->count = int64_t(numbers.size());
    for (const ref& value : rows.values) {
        out->values.push_back(value ? gather(value, numbers.data(), out->count) : ref());
        if (out->values.back().failed()) return std::move(out->values.back());
    }
    return {};
}

// Finds out which rows take the place of others.
failure find_places(const tal_t* table, const given_rows& rows, const std::vector<int64_t>& keys, written_rows* out) {
    // Sorts the given rows into those that replace and those that are new. It first reduces them
    // to one row for each distinct key, then looks these keys up in the table. `given` and `held`
    // list the key columns in the same order and only borrow them.
    std::vector<tal_t*> given, held;
    for (const int64_t k : keys) {
        given.push_back(rows.values[size_t(k)]);
        held.push_back(tal_table_get_col_idx(table, k));
    }
    // Of rows with one key the last one counts, in the place of the first.
    key_rows words;
    row_groups groups;
    if (failure problem = words.open(given.data(), int(given.size()))) return problem;
    if (failure problem = group_rows(words, &groups)) return problem;
    // Later rows overwrite earlier ones. For the keys a b a the groups are 0 1 0, and `last`
    // becomes 2 for a and 1 for b.
    std::vector<int64_t> last(size_t(groups.count));
    for (int64_t r = 0; r < rows.count; ++r) last[groups.numbers()[r]] = r;

    // One row for each group is enough to probe with, as its rows agree in the key. `distinct`
    // keeps the gathered columns alive while `probes` points to them.
    std::vector<ref> distinct;
    std::vector<tal_t*> probes;
    for (tal_t* column : given) {
        distinct.push_back(gather(column, groups.first.get(), groups.count));
        if (distinct.back().failed()) return std::move(distinct.back());
        probes.push_back(distinct.back());
    }
    const ref found = find_rows_fn(held.data(), probes.data(), int(held.size()), groups.count);
    if (found.failed()) return found.share();

    // `places` and `replacing` grow together, so entry i of one belongs to entry i of the other.
    // If the table holds b in row 4 and no a, the example above gives places 4, replacing 1 and
    // adding 2.
    std::vector<int64_t> places, replacing, adding;
    for (int64_t g = 0; g < groups.count; ++g) {
        const int64_t at = tal_data<int64_t>(found)[g];
        if (at >= 0) places.push_back(at);
        (at >= 0 ? replacing : adding).push_back(last[size_t(g)]);
    }
    given_rows added;
    if (failure problem = choose(rows, adding, &added)) return problem;
    // Only now are absent columns filled with nulls, and only in the new rows. Had it been done
    // before the split, an upsert without some column would wipe that column in the rows it
    // replaces.
    if (failure problem = fit_rows(table, &added, false)) return problem;
    *out = behind_table(std::move(added));
    // Must follow the assignment above, which overwrites the whole struct.
    out->keys = keys;
    if (places.empty()) return {};
    given_rows changed;
    if (failure problem = choose(rows, replacing, &changed)) return problem;
    for (const int64_t k : keys) changed.values[size_t(k)] = ref(); // is there already, and its index stays
    out->changed = std::move(changed.values);
    return replace(out->places, tal_vec_from_raw(TAL_I64, places.data(), int64_t(places.size())));
}

} // namespace

// The arguments arrive unevaluated. The target is evaluated and opened first, then the values from
// left to right, and the first failure ends the call before anything is written.
ref tal_insert(tal_t** args, int64_t n, const talric_place& place) {
    if (n < 2) return tal_error("arity", "insert: expects a target and a value, got %lld args", (long long)n);
    query_target target;
    if (failure problem = target.open("insert", tal_eval_at(place, args[0]))) return problem;
    if (target.value->type == TAL_TABLE && n != 2) return tal_error("nyi", nullptr);
    // `values` owns the results and `borrowed` holds plain pointers to them for the functions that
    // take arrays.
    std::vector<ref> values;
    std::vector<tal_t*> borrowed;
    for (int64_t i = 1; i < n; ++i) {
        const ref value = tal_eval_at(place, args[i]);
        values.push_back(without_parts(value));
        if (values.back().failed()) return std::move(values.back());
        borrowed.push_back(values.back());
    }
    if (target.value->type != TAL_TABLE) {
        target.take();
        return target.finish(insert_items(std::move(target.value), borrowed.data(), int64_t(borrowed.size())));
    }
    given_rows rows;
    if (failure problem = read_rows_to_insert(target.value, borrowed[0], &rows)) return problem;
    if (failure problem = fit_rows(target.value, &rows, false)) return problem;
    // Reading and fitting can both refuse the row, so they come before the target is taken. From
    // here on only the write is left.
    target.take();
    return target.finish(write_rows(std::move(target.value), behind_table(std::move(rows))));
}

// Each stage needs the one before it: the keys say which columns a row must have, the checks need
// complete keys, and the search needs values of the table's types.
ref tal_upsert(tal_t** args, int64_t n, const talric_place& place) {
    if (n < 3) return tal_error("arity", "upsert: expects a target, key and row, got %lld args", (long long)n);
    query_target target;
    if (failure problem = target.open("upsert", tal_eval_at(place, args[0]))) return problem;
    // The row is not evaluated when the key has failed, so the key's failure is the one reported.
    const ref key = tal_eval_at(place, args[1]), given = key.failed() ? ref() : tal_eval_at(place, args[2]);
    if (key.failed()) return key.share();
    const ref row = without_parts(given);
    if (row.failed()) return row.share();
    // Borrowed from the target and valid only until `target.value` is moved into the write at the
    // end.
    const tal_t* table = target.value;
    if (table->type != TAL_TABLE) return tal_error("type", "upsert: target must be a table, got %s", type_name(table));
    if (row->type != TAL_LIST && row->type != TAL_TABLE && row->type != TAL_DICT)
        return tal_error("type", "upsert: row must be a list, table or dict, got %s", type_name(row));
    std::vector<int64_t> keys;
    given_rows rows;
    if (failure problem = keys_of(table, key, &keys)) return problem;
    if (failure problem = read_rows_to_upsert(table, row, keys, &rows)) return problem;
    // With no rows there is nothing to look up or write, so the checks and the fitting are
    // skipped.
    if (rows.count == 0) return row->type == TAL_TABLE ? target.value.share() : target.finish(target.value.share());
    if (failure problem = check_keys(table, rows, keys)) return problem;
    // Absent columns stay absent at this point. Whether they become nulls or keep the table's
    // values depends on whether the row is new, which find_places decides.
    if (failure problem = fit_rows(table, &rows, true)) return problem;
    written_rows written;
    // Runs on fitted rows, so the keys given and the keys held are compared in the same column
    // type.
    if (failure problem = find_places(table, rows, keys, &written)) return problem;
    target.take();
    return target.finish(write_rows(std::move(target.value), written));
}
