// `?`: select and exec in their functional form, and the shorter forms with two and three arguments.
//
//   ?[t;c;b;a]           rows of t that meet c, grouped by b, as the columns a
//   ?[t;c;b;a;n;(g;col)] the same for the first n of them in the order g of a column, or of several
//   ?[b;x;y]             x where b is true, else y
//   ?[t;i;p]             the phrase p over the rows i of t
#include <algorithm>
#include <functional>

#include "ops/index/topk.h"
#include "ops/rows/stretches.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/dollar.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/behaviour/search.h"
#include "qlang/behaviour/sort.h"
#include "qlang/io/net/providers.h"
#include "qlang/ops/bang.h"
#include "qlang/ops/sets.h"
#include "qlang/query/engine_phrases.h"
#include "qlang/query/scope.h"
#include "qlang/query/select.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/text_parts.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"
#include "qlang/values/word_row.h"
#include "vec/sym.h"

namespace {

// ---- the rows ----------------------------------------------------------------------------------

// How many rows of an order a limit can ask for.
int64_t rows_wanted(const tal_t* limit) {
    // This stands for "no known bound": a null, a negative atom, a vector of another length or any
    // other operand. It only steers how ordered() works, since limited() is what reports a bad
    // limit.
    int64_t most = std::numeric_limits<int64_t>::max();
    if (q_type_is_int_atom(limit) && !tal_atom_is_null(limit) && q_type_as_i64(limit) >= 0) return q_type_as_i64(limit);
    if (!q_type_is_int_vec(limit) || limit->len != 2) return most;
    int64_t start = q_type_ivec_get(limit, 0), n = q_type_ivec_get(limit, 1), sum;
    // Rows before the start have to be ranked too, so (10;5) asks for 15. A sum that overflows
    // counts as no bound.
    return start < 0 || n < 0 || __builtin_add_overflow(start, n, &sum) ? most : sum;
}

// `(idesc;`price)`: the rows in the order that the function grades the columns into, or the first of them.
failure ordered(q_scope& scope, tal_t* order, tal_t* limit, row_set* out) {
    if (order->type != TAL_LIST || order->len != 2) return q_err(Q_ERR_TYPE);
    tal_t *grade = tal_items(order)[0], *names = tal_items(order)[1];
    const bool several = names && names->type == TAL_SYM && names->len;
    if (!grade || !names || (names->type != -TAL_SYM && !several)) return q_err(Q_ERR_TYPE);
    // The grading function is looked up in the registry, so that idesc and iasc are known by what
    // they call. Any other function takes the general way further down.
    const q_op_row* row = q_registry_row_of(grade, 1);
    const bool descending = row && row->calls(q_idesc), ascending = row && row->calls(q_iasc);
    const int64_t wanted = rows_wanted(limit);
    // The integer division makes this 0 for tables below 64 rows, which therefore go without the
    // scan. With 6400 rows a limit of up to 99 takes it. The scan has to be asked for before
    // scope.rows(), because reading the rows is what tests the condition that was put off.
    row_scan* const scan = wanted < scope.source.rows / 64 ? scope.scan() : nullptr;
    if ((descending || ascending) && !scope.source.is_dict() &&
        (scan || (scope.rows().ascending() && wanted < scope.count()))) {
        // The short way: the best rows are picked from the source's own columns, without gathering
        // or grading them whole. It needs a real order, a table, and fewer wanted rows than there
        // are.
        const q_phrases by = several ? q_phrases_of(names) : q_phrase_alone(names);
        std::vector<tal_t*> columns; // read where they lie
        for (const ref& name : by) {
            tal_t* column = scope.source.has(name->i64) ? tal_table_get_col(scope.source.value, name->i64) : nullptr;
            if (column && tal_is_vector(column)) columns.push_back(column);
        }
        // A name that is no column, `i` among them, or a column that is no vector leaves this list
        // shorter. Then the general way takes over, which evaluates each name.
        if (columns.size() == by.size()) {
            // Nulls count as the lowest values, so they come first in ascending order and last in
            // descending order.
            const std::vector<uint8_t> down(columns.size(), descending), nulls_first(columns.size(), !descending);
            // Generic because it takes either a scan, which tests the remaining condition as it
            // ranks, or the rows in force.
            const auto first_of = [&](auto& rows) {
                return topk_rows(columns.data(), down.data(), nulls_first.data(), int(columns.size()), rows, wanted);
            };
            ref rows = scan ? first_of(*scan) : first_of(scope.rows());
            if (rows.failed()) return rows;
            *out = row_set::list(std::move(rows), scope.source.rows);
            return {};
        }
    }
    std::vector<ref> columns;
    // The general way: the names are evaluated at the rows in force, and the function grades one
    // column, or a table when there are several names.
    for (const ref& name : several ? q_phrases_of(names) : q_phrase_alone(names)) {
        columns.push_back(scope.eval(name));
        if (columns.back().failed()) return std::move(columns.back());
    }
    const ref column = several ? q_named_table(names, std::move(columns)) : std::move(columns[0]);
    if (column.failed()) return column.share();
    ref places = q_apply1(grade, column);
    if (!places) return q_err(Q_ERR_TYPE);
    if (places.failed()) return places;
    ref rows;
    // The function answers with places among the rows in force, not with row numbers of the table.
    // The two are the same only while all rows are in force.
    if (scope.rows().is_all() && places->type == TAL_I64) {
        rows = std::move(places);
    } else {
        ref numbers = scope.rows().numbers();
        if (numbers.failed()) return numbers;
        // Places turn into row numbers here: with rows 4 7 9 in force, the places 2 0 1 become 9 4
        // 7.
        rows = q_index_at(numbers, places);
    }
    if (rows.failed()) return rows;
    // The function may be any at all, so its result is checked before it is taken for row numbers.
    if (rows->type != TAL_I64) return q_err(Q_ERR_TYPE);
    *out = row_set::list(std::move(rows), scope.source.rows);
    return {};
}

// n rows from the start, -n from the end, or (start;n).
failure limited(const row_set& rows, tal_t* limit, row_set* out) {
    // The count is taken before anything is written to `out`, which may be the same object as
    // `rows`; answered() calls it that way.
    int64_t k = rows.count(), start = 0, n = 0;
    if (q_type_is_int_atom(limit) && !tal_atom_is_null(limit)) {
        // Clamping comes before the sign is turned, so the smallest integer cannot overflow. Of 5
        // rows, -2 gives start 3 and n 2, and -9 gives all five.
        n = std::clamp(q_type_as_i64(limit), -k, k);
        if (n < 0) start = k + n, n = -n;
    } else if (q_type_is_int_vec(limit) && limit->len == 2) {
        start = q_type_ivec_get(limit, 0), n = q_type_ivec_get(limit, 1);
        if (start < 0 || n < 0) return q_err(Q_ERR_DOMAIN);
        // The start is cut first, so that k - start cannot fall below zero. Of 5 rows, (4;10)
        // gives the last one and (8;2) gives none.
        start = std::min(start, k), n = std::min(n, k - start);
    } else {
        return q_err(Q_ERR_TYPE);
    }
    *out = rows.part(start, n);
    return {};
}

// ---- results -----------------------------------------------------------------------------------

// Whether there is memory for so many bytes of each row. Nobody is to wait for the first columns of an answer whose last one
// will find no room.
bool has_room_for_rows(q_scope& scope, int64_t width) {
    int64_t first;
    return scope.rows().is_span(&first) || tal_vm_has_room_for(scope.count() * width); // a span lies there already
}

// The source with only the rows in force and all its columns. With all rows in force the value
// itself is shared and nothing is gathered. A dictionary stays a dictionary.
ref whole_rows(q_scope& scope) {
    const q_source& source = scope.source;
    if (scope.rows().is_all()) return q_type_unmounted(source.value.share());
    if (!source.is_dict()) {
        if (!has_room_for_rows(scope, tal_row_width(source.value))) return tal_oom();
        return q_table_map_cols(source.value, [&](tal_t* column) { return q_own_column(scope.rows().column(column)); });
    }
    // Entries of a dictionary that are collections are indexed by row number, while a single value
    // is repeated once for each row in force.
    const ref rows = scope.rows().numbers();
    if (rows.failed()) return rows.share();
    q_results entries(q_count(source.value));
    for (int64_t i = 0; i < q_count(source.value); ++i) {
        ref entry = q_item(tal_dict_vals(source.value), i);
        if (entry.failed()) return entry;
        if (!entries.add(is_collection(entry) ? q_index_at(entry, rows) : q_table_bcast_col(entry, scope.count())))
            break;
    }
    ref values = entries.done();
    return values.failed() ? std::move(values) : tal_dict_new(share(tal_dict_keys(source.value)), std::move(values));
}

// Fills one value for each phrase, in their order. Totals are tried first in a single pass, and
// what they leave null is evaluated phrase by phrase. The first failure ends the work and is
// returned.
failure eval_all(tal_t* phrases, q_scope& scope, std::vector<ref>* values) {
    const q_phrases all = q_phrases_of(phrases);
    if (all.size() > 1) {
        if (failure problem = q_totals(all, scope, values)) return problem;
    }
    // q_totals may not have run or may have left the list short, so here each phrase gets its
    // place, null where nothing is known yet.
    values->resize(all.size());
    int64_t width = 0;
    // Only phrases that are plain columns and still lack a value count towards the memory, as
    // their width is known beforehand. A dictionary has no table columns to ask, so it is passed
    // over.
    for (size_t k = 0; k < all.size() && !scope.source.is_dict(); ++k) {
        if (!(*values)[k] && q_is_column(all[k], scope.source))
            width += tal_cell_width(tal_table_get_col(scope.source.value, all[k]->i64));
    }
    if (width && !has_room_for_rows(scope, width)) return tal_oom();
    for (size_t k = 0; k < all.size(); ++k) {
        ref& value = (*values)[k];
        // The scope must hear of the later phrases before this one is evaluated. For a+b followed
        // by a, the chosen rows of b need not be kept after the first phrase, but those of a must
        // be.
        scope.begin(all[k], std::span(all).subspan(k + 1));
        if (!value) value = scope.eval(all[k]);
        if (value.failed()) return std::move(value);
    }
    return {};
}

// Makes one list of the values and moves them out of the vector, which callers must not read
// afterwards.
ref collected(std::vector<ref>& values) {
    q_results list(int64_t(values.size()));
    for (ref& value : values) list.add(std::move(value));
    return list.done();
}

// Columns by name. When all are single cells it is one row, else those are repeated.
ref selected(tal_t* columns, q_scope& scope) {
    tal_t *names = tal_dict_keys(columns), *phrases = tal_dict_vals(columns);
    // Checked before anything is evaluated, so that a clash of names costs no pass over the rows.
    if (q_names_collide(names)) return q_err(Q_ERR_DUP);
    std::vector<ref> values;
    if (failure problem = eval_all(phrases, scope, &values)) return problem;
    if (scope.source.is_dict()) return tal_dict_new(share(names), collected(values));
    // The trees are needed beside the values, because a value alone does not tell whether a list
    // is a column or a single cell.
    const q_phrases trees = q_phrases_of(phrases);
    std::vector<ref*> cells;
    // -1 means that no column has been seen. Zero would not do, since a column may have no rows,
    // and then the cells beside it must be repeated zero times, not once.
    int64_t rows = -1;
    for (size_t k = 0; k < values.size(); ++k) {
        if (q_is_cell(trees[k], values[k], scope.source, scope.count())) cells.push_back(&values[k]);
        else if (q_iterates(values[k])) rows = q_count(values[k]);
    }
    // Beside a column of 5 rows a total is repeated 5 times; when there are only cells, each
    // becomes a column of one row. Columns of unequal length are left for q_named_table to refuse.
    for (ref* cell : cells) *cell = q_table_bcast_col(*cell, rows < 0 ? 1 : rows);
    return q_named_table(names, std::move(values));
}

// What exec gives without columns: the last of the rows in force, as one item of a table, or entry
// by entry for a dictionary.
ref last_row(q_scope& scope) {
    ref rows = whole_rows(scope);
    if (rows.failed()) return rows;
    // With no rows in force this is place 0 instead of -1.
    int64_t last = std::max<int64_t>(scope.count(), 1) - 1;
    if (!scope.source.is_dict()) return q_item(rows, last);
    q_results entries(q_count(rows));
    for (int64_t i = 0; i < q_count(rows); ++i) {
        ref entry = q_item(tal_dict_vals(rows), i);
        // When all rows are in force, whole_rows() hands the dictionary back as it was, so an
        // entry may still be a single value. It has no last item and stays as it is.
        if (!entries.add(entry.failed() || !is_collection(entry) ? std::move(entry) : q_join_item(entry, last))) break;
    }
    ref values = entries.done();
    return values.failed() ? std::move(values) : tal_dict_new(share(tal_dict_keys(rows)), std::move(values));
}

// The shapes of exec without groups: the last row for an empty clause, the bare value for a single
// phrase, and a dictionary for named ones. No table is made, so totals are not repeated and the
// values may differ in length.
ref executed(tal_t* columns, q_scope& scope) {
    if (q_is_empty_clause(columns)) return last_row(scope);
    if (columns->type != TAL_DICT) return scope.begin(columns, {}), scope.eval(columns);
    std::vector<ref> values;
    if (failure problem = eval_all(tal_dict_vals(columns), scope, &values)) return problem;
    ref list = collected(values);
    return list.failed() ? std::move(list) : tal_dict_new(share(tal_dict_keys(columns)), std::move(list));
}

// A vector of one name and not an atom, because it serves as the keys of a dictionary and as the
// column names of a table.
ref empty_name() {
    int64_t none = tal_sym_intern("");
    return tal_vec_from_raw(TAL_SYM, &none, 1);
}

// `exec ... by` with a list of names: one group of all rows, under the empty name.
ref executed_as_one_group(tal_t* columns, q_scope& scope) {
    // The dictionary has a single key, so its value must have exactly one item. That is why
    // whatever was evaluated is wrapped once more.
    ref name = empty_name(), value;
    if (columns->type == TAL_DICT) {
        std::vector<ref> values;
        if (failure problem = eval_all(tal_dict_vals(columns), scope, &values)) return problem;
        for (ref& v : values) {
            // A column of 10 rows becomes one cell that holds all 10, which gives the table its
            // single row.
            v = q_enlist(v);
            if (v.failed()) return std::move(v);
        }
        value = q_named_table(tal_dict_keys(columns), std::move(values));
    } else {
        ref all = scope.eval(columns);
        if (all.failed()) return all;
        value = q_enlist(all);
    }
    return value.failed() ? std::move(value) : tal_dict_new(std::move(name), std::move(value));
}

// Whether there is memory for a row of each group, where all rows are in force and the keys are columns.
bool has_room_for_groups(const q_phrases& by, q_scope& scope) {
    // True also means that no estimate can be made: for a key that is computed, a column that is
    // no vector, or when only some rows are in force. The query then goes ahead.
    std::vector<tal_t*> columns;
    for (const ref& key : by) {
        if (!q_is_column(key, scope.source)) return true;
        columns.push_back(tal_table_get_col(scope.source.value, key->i64));
        if (!tal_is_vector(columns.back())) return true;
    }
    return scope.count() < scope.source.rows || q_has_room_for_different(scope.source.value, columns);
}

// The last row of each group, without the columns that it is grouped by.
ref last_rows(tal_t* by, q_scope& scope) {
    const q_phrases phrases = q_phrases_of(tal_dict_vals(by));
    if (!has_room_for_groups(phrases, scope)) return tal_oom();
    std::vector<ref> keys, numbers;
    // The phrase `last i` is put together as a tree and run by groups. As `i` is the row number in
    // the table, and not a place among the rows in force, its values can index the source's whole
    // columns below.
    ref name = tal_sym(tal_sym_intern("i")), last = share(q_registry_lookup_name("last", 1)),
        phrase = tal_list_of(last, name);
    if (phrase.failed()) return phrase;
    if (failure problem = q_by_columns(q_phrase_alone(phrase), phrases, scope, &keys, &numbers)) return problem;
    ref key_table = q_named_table(tal_dict_keys(by), std::move(keys));
    if (key_table.failed()) return key_table;
    tal_t *names = tal_dict_keys(by), *table = scope.source.value;
    ref rest = tal_table_new(tal_table_ncols(table));
    for (int64_t k = 0; k < tal_table_ncols(table) && !rest.failed(); ++k) {
        int64_t column = tal_table_col_name(table, k);
        bool is_key = false;
        // Columns are left out by the names that the keys get, not by what the key phrases read.
        // Grouped by g:sym, the result keeps sym and lacks a column g, if there was one.
        for (int64_t i = 0; i < names->len; ++i) is_key |= tal_sym_at(names, i) == column;
        if (is_key) continue;
        ref values = q_index_at(tal_table_get_col_idx(table, k), numbers[0]);
        if (values.failed()) return values;
        rest = tal_table_add_col(std::move(rest), column, values);
    }
    return rest.failed() ? std::move(rest) : tal_dict_new(std::move(key_table), std::move(rest));
}

// A dictionary in `by` means select, any other means exec. Select gives a table of keys over the
// values. Exec of a single phrase by a single name gives two plain lists, and of named phrases a
// table over a table.
ref grouped(tal_t* by, tal_t* columns, q_scope& scope) {
    bool select = by->type == TAL_DICT;
    if (q_is_empty_clause(columns)) return select ? last_rows(by, scope) : q_err(Q_ERR_NYI);
    if (by->type == TAL_SYM) return executed_as_one_group(columns, scope);
    if (select && q_names_collide(tal_dict_keys(by))) return q_err(Q_ERR_DUP);
    bool named = columns->type == TAL_DICT;
    if (named && q_names_collide(tal_dict_keys(columns))) return q_err(Q_ERR_DUP);

    // Named clauses give a phrase for each name, others exactly one. That is why keys[0] and
    // values[0] are enough where no table is built.
    q_phrases phrases = named ? q_phrases_of(tal_dict_vals(columns)) : q_phrase_alone(columns);
    q_phrases by_phrases = select ? q_phrases_of(tal_dict_vals(by)) : q_phrase_alone(by);
    std::vector<ref> keys, values;
    if (failure problem = q_by_columns(phrases, by_phrases, scope, &keys, &values)) return problem;
    ref key;
    if (select || named) {
        // Named values form a table, and their keys have to be one too. The key of an exec has no
        // name of its own, so it goes under the empty one.
        ref names = select ? share(tal_dict_keys(by)) : empty_name();
        key = q_named_table(names, std::move(keys));
    } else {
        key = std::move(keys[0]);
    }
    if (key.failed()) return key;
    ref value = named ? q_named_table(tal_dict_keys(columns), std::move(values)) : std::move(values[0]);
    return value.failed() ? std::move(value) : tal_dict_new(std::move(key), std::move(value));
}

// ---- ?[t;c;b;a;n;o] ----------------------------------------------------------------------------

// From the rows that are left.
ref answered(tal_t** args, int64_t n, q_scope& scope) {
    tal_t *by = args[2], *columns = args[3];
    // Order and limit come before grouping and evaluation, so the phrases and groups below see
    // only the rows that are left.
    if (n > 4) {
        if (!args[4]) return q_err(Q_ERR_TYPE);
        row_set rows;
        if (n == 6) {
            if (!args[5]) return q_err(Q_ERR_TYPE);
            if (failure problem = ordered(scope, args[5], args[4], &rows)) return problem;
        } else {
            rows = scope.rows().share();
        }
        // The order may hold no more than its first rows by now. For (10;5) it has 15 at most, and
        // the cut drops the first 10 of them. With -n the order was made in full, as its end is
        // wanted.
        if (failure problem = limited(rows, args[4], &rows)) return problem;
        scope.set_rows(std::move(rows));
    }
    if (q_is_empty_clause(by)) return executed(columns, scope);
    // A boolean in place of groups means select without them: false keeps repeated rows, true
    // drops them.
    if (by->type != -TAL_B8) {
        bool groups = by->type == TAL_DICT || by->type == -TAL_SYM || by->type == TAL_SYM;
        return groups ? grouped(by, columns, scope) : q_err(Q_ERR_TYPE);
    }
    bool whole = q_is_empty_clause(columns);
    if (!whole && columns->type != TAL_DICT) return q_err(Q_ERR_NYI);
    ref rows = whole ? whole_rows(scope) : selected(columns, scope);
    if (!rows.failed() && by->i64) rows = q_distinct(rows);
    const int64_t keys = scope.source.keys;
    // Key columns lie in the source as ordinary ones. They become a key again only where whole
    // rows are returned as they are, not for chosen columns or distinct rows.
    return rows.failed() || !whole || by->i64 || !keys ? std::move(rows) : q_key_by(keys, rows);
}

// The columns that a clause names; all where it is empty.
void each_named(tal_t* clause, const q_source& source, const std::function<void(const tal_t*)>& f) {
    // Walks down a phrase tree and calls f for each single symbol that names a column, repeatedly
    // if it is named twice. Vectors of symbols are not looked into, and null parts are passed
    // over. The source must be a table.
    if (clause->type == TAL_DICT) return each_named(tal_dict_vals(clause), source, f);
    if (clause->type == -TAL_SYM) {
        if (const tal_t* column = tal_table_get_col(source.value, clause->i64)) f(column);
    } else if (clause->type == TAL_LIST) {
        for (tal_t* part : items<tal_t*>(clause))
            if (part) each_named(part, source, f);
    }
}

// A few rows that stand together, such as those of a symbol, are read from files without what lies around them.
void read_only_these(tal_t** args, q_scope& scope) {
    constexpr int64_t few_of = 32;
    const q_source& source = scope.source;
    int64_t first;
    // The scan is asked about before scope.rows(), which would test the condition here and take
    // that work away from a later pass.
    if (source.is_dict() || scope.scan() || source.rows < q_few_rows) return;
    const row_set& rows = scope.rows();
    // The rows must be one unbroken span and at most a 32nd of the table: of 64000 rows, no more
    // than 2000.
    if (!rows.is_span(&first) || rows.count() > source.rows / few_of) return;
    const auto tell = [&](const tal_t* column) {
        // The stretch is worked out from a fixed width for each cell at the column's own address,
        // so only mapped columns that are neither strings nor slices are told of.
        if (tal_mmod(column) != TAL_MMOD_MAPPED || column->type == TAL_STR || tal_is_slice(column)) return;
        const char* items = static_cast<const char*>(tal_raw_data(column));
        // For rows 1000 to 1009 of a column with 8 bytes a cell, this is the stretch from byte
        // 8000 up to 8080.
        mapped_stretches.only(column, items + first * tal_width(column),
                              items + (first + rows.count()) * tal_width(column));
    };
    each_named(args[2], source, tell);
    // An empty clause of columns stands for all of them, so each column of the table is told of.
    if (!q_is_empty_clause(args[3])) return each_named(args[3], source, tell);
    for (int64_t i = 0; i < tal_table_ncols(source.value); ++i) tell(tal_table_get_col_idx(source.value, i));
}

// Runs the full form: open the source, keep the rows that meet the conditions, then order, limit,
// group and evaluate them in answered(). The scope refers to `source`, which must outlive it.
ref query(tal_t** args, int64_t n) {
    tal_t *by = args[2], *columns = args[3];
    q_source source;
    if (failure problem = source.open(args[0])) return problem;
    if (!by || !columns) return q_err(Q_ERR_TYPE);
    if (q_lacks_phrases(by) || q_lacks_phrases(columns)) return q_err(Q_ERR_LENGTH);
    // A dictionary can be asked without groups or with a false boolean only; grouping and distinct
    // are refused before any work is done.
    if (source.is_dict() && !q_is_empty_clause(by) && !(by->type == -TAL_B8 && !by->i64)) return q_err(Q_ERR_NYI);

    q_scope scope(source, row_set::all(source.rows));
    // The last condition may be put off until the rows are first read, so success here does not
    // yet mean that each condition was tested.
    if (failure problem = scope.where(args[1], true)) return problem;
    read_only_these(args, scope);
    ref answer = answered(args, n, scope);
    if (answer.failed()) return answer;
    // A condition that was put off runs while the answer is made. Its failure is known only now,
    // and without this question a wrong answer would be returned for it.
    if (failure problem = scope.problem()) return problem;
    return answer;
}

// ---- three arguments ---------------------------------------------------------------------------

ref choose(tal_t* flags, tal_t* x, tal_t* y);

// Enumerations of one domain stay such; beside symbols they are what they stand for. Nothing where that is no help.
std::optional<ref> choose_enumerated(tal_t* flags, tal_t* x, tal_t* y) {
    if (!q_enum_is(x) && !q_enum_is(y)) return std::nullopt;
    // With a common domain the choice is made among the positions, which are plain numbers, and
    // the result is stamped with the domain again. No symbol has to be looked up.
    if (q_enum_is(x) && q_enum_is(y) && q_enum_domain(x) == q_enum_domain(y)) {
        const ref a = q_enum_positions(x), b = q_enum_positions(y);
        if (a.failed()) return a.share();
        return b.failed() ? b.share() : q_enum_stamp(choose(flags, a, b), q_enum_domain(x));
    }
    const ref a = q_enum_plain(x), b = q_enum_plain(y);
    // Types are compared without their sign, so an atom can stand beside a vector. If `a` were
    // still an enumeration, choose() would come straight back here with it.
    if (a.failed() || b.failed() || std::abs(a->type) != std::abs(b->type) || q_enum_is(a)) return std::nullopt;
    return choose(flags, a, b);
}

// Tries the ways from the fastest to the most general: one flag for a whole side, enumerations, an
// expression of the engine, strings, and at last item by item. Each way that does not fit falls
// through to the next.
ref choose(tal_t* flags, tal_t* x, tal_t* y) {
    if (!x || !y) return q_err(Q_ERR_TYPE);
    // A single flag picks one side whole, so neither the lengths nor the types of the two need to
    // agree.
    if (flags->type < 0) return share(flags->i64 ? x : y);
    // Only sides with items must match the flags in length; a single value stands for each row.
    for (tal_t* side : {x, y}) {
        if (q_iterates(side) && q_count(side) != flags->len) return q_err(Q_ERR_LENGTH);
    }
    if (std::optional<ref> chosen = choose_enumerated(flags, x, y)) return std::move(*chosen);
    if (const int type = std::abs(x->type); type == std::abs(y->type) && type && type <= TAL_TIME) {
        expression e;
        const auto side = [&](tal_t* v) { return tal_is_atom(v) ? e.constant(v) : e.column(v); };
        const int chosen = e.choose(e.column(flags), side(x), side(y));
        if (chosen != expression::refused) return evaluate(e, chosen, row_set::all(flags->len));
        // The loop below would find no item to tell the type by, so an empty result gets it from
        // the sides.
        if (flags->len == 0) return q_type_empty(int8_t(type));
    }
    if (x->type == TAL_STR && y->type == TAL_STR) return chosen_by_row(flags, x, y);
    // Sides of different types are mixed item by item: the flags 101b over `a`b`c and 1 2 3 give
    // (`a;2;`c).
    const uint8_t* flag = tal_data<uint8_t>(flags);
    q_results items(flags->len);
    for (int64_t i = 0; i < flags->len; ++i) {
        tal_t* side = flag[i] ? x : y;
        if (!items.add(q_iterates(side) ? q_item(side, i) : share(side))) break;
    }
    return items.done();
}

// The rows given are the only ones in force when the phrase is evaluated. They keep the order in
// which they were given.
ref phrase_at_rows(tal_t* table, tal_t* rows, tal_t* phrase) {
    q_source source;
    if (failure problem = source.open(table)) return problem;
    if (!rows) return q_err(Q_ERR_TYPE);
    // A single row is made a list for the evaluation, and its result is unwrapped at the end. A
    // total, which is no list, or a list of another length is returned as it is.
    ref numbers = is_collection(rows) ? share(rows) : q_enlist(rows);
    if (!numbers.failed() && numbers->type != TAL_I64) numbers = q_dollar_cast(TAL_I64, numbers);
    if (numbers.failed()) return numbers;
    q_scope scope(source, row_set::list(std::move(numbers), source.rows));
    ref value = scope.eval(phrase);
    return value.failed() || is_collection(rows) || !is_collection(value) || value->len != 1 ? std::move(value)
                                                                                             : q_item(value, 0);
}

} // namespace

// Chooses the form by the number of arguments, and with three by the type of the first: booleans
// mean a choice between values, anything else a phrase at rows. A null first argument fails with a
// type error in the longer forms, and three arguments with a rank error.
ref q_select(tal_t** args, int64_t n) {
    if (n == 2) return q_roll(args[0], args[1]);
    if (n == 3 && args[0]) {
        bool condition = args[0]->type == TAL_B8 || args[0]->type == -TAL_B8;
        return condition ? choose(args[0], args[1], args[2]) : phrase_at_rows(args[0], args[1], args[2]);
    }
    if (n < 4 || n > 6 || !args[0]) return q_err(n < 4 || n > 6 ? Q_ERR_RANK : Q_ERR_TYPE);
    // The full forms are offered to the shorter way first and then to a provider. Either returns
    // nothing to pass the query on, and an answer from one of them, even a failure, is final.
    if (std::optional<ref> answer = q_select_few(args, n)) return std::move(*answer);
    if (std::optional<ref> answer = q_provider_qsql_push(args, n)) return std::move(*answer);
    return query(args, n);
}
