// Queries of few rows, in memory: columns are compared with atoms item by item, and other phrases run as they stand, before a
// word would have begun. What is more than that is left to the general way.
#include "qlang/query/few_groups.h"
#include "qlang/query/few_query.h"
#include "qlang/query/select.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/register_items.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"
#include "vec/sym.h"

namespace {

// What a phrase gives for a column: an atom, or an item for each row. Nothing for texts, which may be either.
val column_of(rows_met& rows, const few_query& query, int k) {
    // The flag is lowered before the phrase runs, so that line-by-line reuse of the same rows
    // cannot carry over a true left by the phrase before.
    rows.read_texts = false;
    val value = query.phrases.value(k, rows);
    const tal_t* const v = value.is_boxed() ? value.get() : nullptr;
    if (!v || query.phrases.last(k).what == few_part::column) return value;
    // A list or a string may be one cell or a whole column, and so may a vector made while texts
    // were read. The empty value returned for these, and for enumerations, makes callers give up
    // the short way. A bare column has left above, as its items are one for each row.
    const bool may_be_cell = v->type == TAL_LIST || v->type == TAL_CHARV || (v->type > 0 && rows.read_texts);
    return may_be_cell || v->type <= -TAL_ENUM || v->type >= TAL_ENUM ? val() : std::move(value);
}

// Names over columns. The names are those of the table that the same code answered before, which is kept without its columns.
ref named_table(tal_t* clause, std::vector<ref>& values, ref* before) {
    // The first vector among the values sets the number of rows, and atoms are spread to it: a
    // vector of 3 items beside the atom 7 makes 3 rows with 7 in each. Atoms alone make one row.
    const auto column = std::ranges::find_if(values, [](const ref& v) { return is_collection(v); });
    const int64_t rows = column == values.end() ? 1 : (*column)->len;
    if (!before || !*before) {
        ref made = q_named_table(tal_dict_keys(clause), std::move(values));
        // Only a table with an empty list of columns is kept, so no data of this answer stays
        // alive beside the code. If keeping it fails, the answer still stands and the next run
        // tries again.
        ref names = before && !made.failed() ? tal_table_like(made, tal_list_new(0)) : ref();
        if (names && !names.failed()) *before = std::move(names);
        return made;
    }
    // With the names known, only columns have to be made. They must come in the order of the
    // clause's keys, which is that of the phrases.
    ref columns = tal_list_new(int64_t(values.size()));
    for (ref& value : values)
        columns = tal_list_push(std::move(columns),
                                is_collection(value) ? q_own_column(std::move(value)) : q_table_bcast_col(value, rows));
    return tal_table_like(*before, std::move(columns));
}

// One phrase without a value drops the whole answer, since a table cannot lack a column.
ref select_few(rows_met& rows, const few_query& query) {
    std::vector<ref> values;
    values.reserve(size_t(query.phrases.count() - query.columns_from));
    for (int k = query.columns_from; k < query.phrases.count(); ++k) {
        values.push_back(column_of(rows, query, k).box());
        if (!values.back()) return {};
    }
    return named_table(query.clauses.columns, values, rows.kept(1));
}

// `exec a,b from t`: names over what each phrase comes to.
ref exec_few(rows_met& rows, const few_query& query) {
    q_results values(query.phrases.count() - query.columns_from);
    for (int k = query.columns_from; k < query.phrases.count(); ++k) {
        ref value = query.phrases.value(k, rows).box();
        if (!value || q_type_is_empty_list(value)) return {};
        values.add(std::move(value));
    }
    ref all = values.done();
    return all.failed() ? ref() : tal_dict_new(share(tal_dict_keys(query.clauses.columns)), std::move(all));
}

// The same in groups: two tables, or for `exec sum n by k` two vectors.
ref ask_few_by(rows_met& rows, const few_query& query) {
    const few_phrases& phrases = query.phrases;
    // Phrases lie as conditions, then keys, then columns. With 1 condition, 2 keys and 1 column,
    // conditions is 1, columns_from is 3 and the count is 4, which gives 2 keys and 1 value.
    std::vector<ref> keys(size_t(query.columns_from - query.conditions)),
        values(size_t(phrases.count() - query.columns_from));
    const few_phrases_by by{phrases, query.conditions, query.columns_from, phrases.count(), rows, rows.count};
    if (rows.table.keys || !q_by_few(by, keys, values)) return {};
    // A clause that is a dictionary becomes a table; any other has a single phrase, whose vector
    // is taken out as it is. Of the places kept beside the code, 0 has the query itself, 1 the
    // names of columns and 2 those of keys.
    const auto answer = [&](tal_t* clause, std::vector<ref>& all, int place) {
        return clause->type == TAL_DICT ? named_table(clause, all, rows.kept(place)) : std::move(all[0]);
    };
    ref key = answer(query.clauses.by, keys, 2), value = answer(query.clauses.columns, values, 1);
    return key.failed() || value.failed() ? ref() : tal_dict_new(std::move(key), std::move(value));
}

// One end of the rows that a query answers as they are; nothing for any other. With `number`, that is the row's.
val end_of(const rows_met& rows, const few_query& query, q_end end, int64_t* number) {
    // The count comes before the test for no rows, because 0 is a proper answer while a first or
    // last row would not exist.
    if (end == q_end::count) return val::of(rows.count);
    if (!rows.count || (query.what == few_query::rows && rows.table.keys)) return {};
    // These are numbers in the table, not among the rows met: where rows 2, 5 and 9 are met, the
    // first is 2 and the last 9.
    const int64_t row = rows.row[end == q_end::first ? 0 : rows.count - 1];
    if (query.what == few_query::column) {
        const few_part& name = query.phrases.last(query.conditions);
        if (name.what == few_part::row_numbers) return val::of(row);
        return rows_met::item_at(rows.table.column(name.place), row);
    }
    // Only a query for whole rows writes through the pointer; one for a column has returned its
    // item above.
    if (number) return *number = row, val::of(row);
    return val(q_table_row_at(rows.table.table, row));
}

// What each column becomes that an update changes, at the rows met.
class column_changes {
public:
    // False where that takes more than to write atoms or items into columns that have such or, unless that shall happen where
    // they lie, than to put others in the place of columns.
    bool make(rows_met& rows, const few_query& query, bool in_place) {
        names = tal_dict_keys(query.clauses.columns);
        if (names->type != TAL_SYM || names->len > most || !rows.count) return false;
        all = rows.count == rows.table.rows;
        // The member itself counts, so at success it is the number of columns that change. After a
        // false return it stops short, and neither write nor changed may be called.
        for (; count < names->len; ++count) {
            const int k = query.columns_from + count;
            column[count] = query.changed[count];
            const bool replaces = all && !in_place, is_new = column[count] < 0;
            // A new column needs an item for every row, so it is taken only where all rows are met
            // and columns may be replaced. A name found among the table's columns here can only be
            // a key's.
            if (is_new && (!replaces || rows.table.place_of(name(count)) >= 0)) return false; // or a key
            // The query counts places without keys, but the table counts keys first: with 2 keys,
            // changed place 1 is column 3.
            const tal_t* const old = is_new ? nullptr : rows.table.column(rows.table.key_count() + column[count]);
            if (old && !is_plain_column(old)) return false;
            // Each column has its own bit, so the flag is set anew every time, also after
            // write_cell has left it true.
            rows.as_atoms = query.by_atoms >> count & 1;
            values.add(column_of(rows, query, k));
            const val& value = values.all[count];
            const tal_t* const items = value.is_boxed() ? value.get() : nullptr;
            const bool fits = !items || (is_plain_column(items) && items->len == rows.count);
            // Atoms have the negative of their vector's type, so the sign is turned to compare
            // both with the column. The old column exists wherever its type is read below, as new
            // ones without replacement were refused above.
            const int type = items ? items->type : -value.type();
            if (!fits || (replaces ? type <= 0 : type != old->type)) return false;
        }
        return true;
    }
    // Into these columns, unless one of them has to change otherwise: then nothing has happened.
    bool write(const rows_met& rows, tal_t* columns) const {
        // All columns are tested before the first is written, so a refusal leaves none half
        // changed. The first item is enough to ask about, as a value's items share one type, and
        // make has refused zero rows.
        for (int k = 0; k < count; ++k)
            if (!takes_plain(tal_items(columns)[column[k]], item(k, 0))) return false;
        for (int k = 0; k < count; ++k) {
            tal_t* const to = tal_items(columns)[column[k]];
            const val& value = values.all[k];
            // Atoms, and items of another width such as symbols may have, are converted one at a
            // time. Equal widths are copied raw: for rows 2 and 5, items 0 and 1 go to places 2
            // and 5.
            if (!value.is_boxed() || tal_width(value.get()) != tal_width(to)) {
                for (int64_t i = 0; i < rows.count; ++i) write_plain(to, rows.row[i], item(k, i));
                continue;
            }
            with_width(tal_width(to), [&]<class Item>(type_tag<Item>) {
                for (int64_t i = 0; i < rows.count; ++i)
                    tal_data<Item>(to)[rows.row[i]] = tal_data<Item>(value.get())[i];
            });
            // The raw copy bypasses write_plain, so the mark for nulls is carried over here. It is
            // only ever added, as rows that were not met may still have nulls.
            if (to->type != TAL_SYM) to->attrs |= value.get()->attrs & TAL_ATTR_HAS_NULLS;
        }
        return true;
    }
    // The table with other columns in the place of those that change.
    ref changed(const rows_met& rows) const {
        const tal_t* const table = rows.table.table;
        ref columns = tal_list_new(tal_table_ncols(table));
        for (int64_t i = 0; i < tal_table_ncols(table) && !columns.failed(); ++i) {
            // The search ends at count for a column that stays. With changed places 2 and 0,
            // column 2 gives k 0, column 0 gives 1, and column 1 gives 2, which is count, so it is
            // shared.
            const auto k = int(std::find(column, column + count, i) - column);
            tal_t* const old = tal_table_get_col_idx(table, i);
            columns = tal_list_push(std::move(columns), k == count ? share(old)
                                                        : all      ? whole(rows, k)
                                                                   : tal_cow(share(old)));
        }
        // Where all rows are met the new columns are complete already; otherwise the items are
        // written into the columns that went through tal_cow, so the table asked about keeps its
        // own.
        if (columns.failed() || (!all && !write(rows, columns))) return {};
        ref made = tal_table_like(table, std::move(columns));
        // New columns, marked -1, match no place in the loop above and are added at the end in the
        // order of the clause.
        for (int k = 0; k < count; ++k) {
            if (column[k] >= 0) continue;
            const ref items = whole(rows, k);
            made = tal_table_add_col(std::move(made), name(k), items);
        }
        return made;
    }

private:
    static constexpr int most = 8;

    int64_t name(int k) const { return tal_sym_at(names, k); }
    // An atom ignores the index and serves each row alike.
    q_out item(int k, int64_t i) const {
        const val& value = values.all[k];
        return value.is_boxed() ? on_registers::other_item({value.get(), i}) : value.look();
    }
    ref whole(const rows_met& rows, int k) const {
        const ref value = values.all[k].copy().box();
        return is_collection(value) || value.failed() ? value.share() : q_table_bcast_col(value, rows.count);
    }

    // Borrowed from the query's clause, which must outlive this object.
    const tal_t* names;
    bool all;
    int count = 0;
    int64_t column[most]; // -1 for a new one
    few_values<most> values;
};

// Only the value half of a keyed table changes, so the answer shares the old keys. An empty or
// failed table is passed on without them.
ref changed(rows_met& rows, const few_query& query) {
    column_changes changes;
    ref table = changes.make(rows, query, false) ? changes.changed(rows) : ref();
    tal_t* const keys = rows.table.keys;
    return !keys || !table || table.failed() ? std::move(table) : tal_dict_new(share(keys), std::move(table));
}

// An empty value leaves the query to the general way. The cheap refusals come first, and meet must
// succeed before any phrase of the answer runs, since those read the rows it leaves.
val answer(rows_met& rows, const few_query& query, q_end end, int64_t* number) {
    const few_table& from = rows.table;
    const bool whole = query.what == few_query::rows || query.what == few_query::removal;
    if (query.what == few_query::other || (whole && !from.can_be_gathered())) return {};
    if (end != q_end::none && query.what != few_query::rows && query.what != few_query::column) return {};
    if (!rows.meet(query)) return {};
    const int first = query.conditions;
    switch (query.what) {
    case few_query::column: {
        const few_part& name = query.phrases.last(first);
        const bool numbers = name.what == few_part::row_numbers;
        if (!numbers && (name.what != few_part::column || !is_plain_column(from.column(name.place)))) return {};
        if (end != q_end::none) return end_of(rows, query, end, number);
        return numbers ? query.phrases.value(first, rows) : val(rows.at_rows(from.column(name.place)));
    }
    case few_query::phrase: {
        val value = query.phrases.value(first, rows);
        return value.is_boxed() && q_type_is_empty_list(value.get()) ? val() : std::move(value);
    }
    case few_query::rows: return end == q_end::none ? val(rows.whole()) : end_of(rows, query, end, number);
    case few_query::record: return val(exec_few(rows, query));
    case few_query::columns: return val(select_few(rows, query));
    case few_query::groups: return val(ask_few_by(rows, query));
    case few_query::removal:
        // With nothing to remove the table itself is the answer, keys included, and no column is
        // gathered.
        if (!rows.count) return val(share(from.value));
        // The rows met are those to remove, so they are exchanged for the others first: of 4 rows
        // with 1 and 3 met, 0 and 2 remain.
        return rows.turn_round(), val(rows.whole());
    default: return val(changed(rows, query));
    }
}

// A query that stands in code stays taken apart beside it, for tables with the names of the last one.
few_query* kept_beside(const query_node& code) {
    // The query lies in the bytes of a vector, right behind its header; the place is null until
    // query_in has filled it.
    tal_t* const room = tal_items(code.known)[0];
    return room ? reinterpret_cast<few_query*>(room + 1) : nullptr;
}
// Null without memory for that.
const few_query* query_in(const query_node& code, rows_met& rows) {
    ref& room = *rows.kept(0);
    few_query* query = kept_beside(code);
    if (query && query->is_for(rows.table)) return query;
    // The vector is made once. For a table with other names the query is taken apart again into
    // the same bytes, so code that alternates between two sets of names does this work on each
    // run.
    if (!query) {
        ref made = tal_vec_of_len(TAL_U8, sizeof(few_query));
        if (made.failed()) return nullptr;
        room = std::move(made);
        query = reinterpret_cast<few_query*>(room.get() + 1);
    }
    // The verb in the code tells an update or removal from a query that only reads. The clauses
    // are borrowed from the code's own constants.
    const bool changes = code.value == q_registry_lookup(q_glyph_sym('!'), 2);
    const few_clauses clauses{code.kids[2]->value, code.kids[3]->value, code.kids[4]->value, changes};
    return new (query) few_query(clauses, rows.table, rows);
}

// One cell that gets an atom of its type, as most updates in loops ask for.
bool write_cell(rows_met& rows, const few_query& query, tal_t* columns) {
    const int k = query.columns_from;
    // With a single column phrase only the lowest bit of by_atoms can matter, so any nonzero value
    // means that this phrase has nothing but verbs. It can therefore run again in column_changes
    // if this way fails.
    if (rows.count != 1 || query.phrases.count() != k + 1 || !query.by_atoms || query.changed[0] < 0) return false;
    tal_t* const to = tal_items(columns)[query.changed[0]];
    // For `n:n+1` the number is amended where it lies, without evaluating the phrase; a refusal
    // goes on to the steps below.
    if (query.adds_to_itself() && on_registers::amend_number(tal_op(query.phrases.last(k).place), {to, rows.row[0]},
                                                             query.phrases.second(k).value))
        return true;
    rows.as_atoms = true;
    const val value = query.phrases.value(k, rows);
    return takes_plain(to, value.look()) && (write_plain(to, rows.row[0], value.look()), true);
}

// True means that the change is written; after false the caller still has to carry it out another
// way.
bool change_own(tal_t* value, const few_table& table, rows_met& rows, const few_query& query) {
    tal_t* const columns = tal_items(table.table)[1];
    // Writing in place would show through any other reference, so table and list of columns must
    // each have one owner. Without keys, value and table are the same object.
    if (value->rc != 1 || table.table->rc != 1 || columns->rc != 1 || query.what != few_query::change) return false;
    if (!rows.meet(query)) return false;
    if (write_cell(rows, query, columns)) return true;
    column_changes changes;
    // In place, new columns are refused, and types must match even where all rows are met.
    return changes.make(rows, query, true) && changes.write(rows, columns);
}

bool update_own(const query_node& code, tal_t* value, q_locals_now locals) {
    const few_table table(value);
    if (!table.is_one()) return false;
    rows_met rows(table, &code, locals);
    const few_query* const query = query_in(code, rows);
    return query && change_own(value, table, rows, *query);
}

// `update c from`t`, where the variable alone has the table.
val change_named(const query_node& code, tal_t* name, q_locals_now locals) {
    const bool at_hand = !tal_eval_get_restricted() && q_env_handle_at_hand(name->i64);
    // The value is held without counting a reference, as one more would make change_own refuse it.
    tal_t* const value = at_hand ? q_env_handle_get(name->i64) : nullptr;
    if (!value || !update_own(code, value, locals)) return {};
    // The variable is reported as changed only after the write has succeeded, and the answer is
    // the table's name.
    return q_env_handle_changed(name->i64), val(share(name));
}

val ask_few(const query_node& code, tal_t* table, q_locals_now locals, q_end end, int64_t* number) {
    // A name is taken only for updates in place; change_own refuses any other kind of query.
    if (table->type == -TAL_SYM) return change_named(code, table, locals);
    const few_table from(table);
    if (!from.is_one()) return {};
    rows_met rows(from, &code, locals);
    const few_query* const query = query_in(code, rows);
    return query ? answer(rows, *query, end, number) : val();
}

// This never takes a query apart: it relies on one that ask_few has kept earlier, and gives
// nothing before that.
val read_few(const query_node& code, tal_t* table, q_locals_now locals) {
    const few_query* const known = kept_beside(code);
    if (!known || !known->has_one_test()) return {};
    const few_table from(table);
    return from.is_one() ? known->items_met(from, locals) : val();
}

std::optional<ref> answer_once(tal_t* value, const few_clauses& clauses) {
    const few_table from(value);
    // The flag is tested first and lowered by the same step, whatever the size of the table, so it
    // holds back one call at most.
    if (std::exchange(q_few_asked, false) || !from.is_one()) return std::nullopt;
    // Without code there is no place to keep things, so the query and its names are worked out for
    // this call alone.
    rows_met rows(from);
    ref made = answer(rows, few_query(clauses, from, rows), q_end::none, nullptr).box();
    // A failure is dropped too, and the general way is left to meet and report it.
    return !made || made.failed() ? std::nullopt : std::optional(std::move(made));
}

} // namespace

std::optional<ref> q_select_few(tal_t* const* args, int64_t n) {
    return n == 4 ? answer_once(args[0], {args[1], args[2], args[3], false}) : std::nullopt;
}
std::optional<ref> q_update_few(tal_t* value, tal_t* where, tal_t* by, tal_t* columns) {
    return answer_once(value, {where, by, columns, true});
}
// Unlike the two above, this leaves q_few_asked alone and hands back no table: true means that
// value itself has changed.
bool q_update_few_here(tal_t* value, tal_t* where, tal_t* by, tal_t* columns) {
    const few_table table(value);
    if (!table.is_one()) return false;
    rows_met rows(table);
    return change_own(value, table, rows, few_query({where, by, columns, true}, table, rows));
}

// The hooks are set while static objects are initialised; the closing true only gives the variable
// something to hold.
[[maybe_unused]] static const bool installed =
    (q_ask_few = ask_few, q_read_few = read_few, q_update_own = update_own, true);
