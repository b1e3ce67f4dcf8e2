// Queries of few rows, in memory: columns are compared with atoms item by item, and other phrases run as they stand, before a
// word would have begun. What is more than that is left to the general way.
#include "ops/rows/gather.h"
#include "qlang/query/few_groups.h"
#include "qlang/query/few_phrases.h"
#include "qlang/query/scope.h"
#include "qlang/query/select.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/function_values.h"
#include "qlang/run/queries.h"
#include "qlang/run/register_items.h"
#include "qlang/run/short_vectors.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"
#include "vec/sym.h"

namespace {

constexpr int64_t few = 64, most_columns = 16;

// Where the rows have anything but items of one width in their order, words and engine know better.
bool is_plain_column(const tal_t* v) {
    constexpr uint8_t marks = uint8_t(~(TAL_ATTR_HAS_NULLS | TAL_ATTR_NOREF));
    return v && v->type > TAL_LIST && v->type < TAL_ENUM && !tal_is_slice(v) &&
           !(v->attrs & marks & (v->type == TAL_SYM ? ~TAL_ATTR_SYM_WIDTH : 0xff));
}

// Texts are read so, too, where there are any: what no rows have is the general way's matter.
bool is_column_of_texts(const tal_t* v) {
    const auto is_text = [](const tal_t* x) { return x && x->type == TAL_CHARV; };
    return v && v->type == TAL_LIST && v->len && !(v->attrs & ~TAL_ATTR_HAS_NULLS) &&
           std::all_of(tal_items(v), tal_items(v) + v->len, is_text);
}

// A table in memory that has few rows; its keys are columns like the others, before them.
class few_table {
public:
    tal_t *const value, *keys = nullptr, *table = nullptr;
    int64_t rows = -1;

    explicit few_table(tal_t* x) : value(x) {
        const auto in_memory = [](const tal_t* t) { return t->type == TAL_TABLE && !t->word[0] && !t->word[1]; };
        const bool keyed = x->type == TAL_DICT && in_memory(tal_items(x)[0]) && !x->attrs;
        table = keyed ? tal_items(x)[1] : x;
        keys = keyed ? tal_items(x)[0] : nullptr;
        if (!in_memory(table) || q_query_plain || count() > most_columns) return;
        if (const int64_t n = tal_table_nrows(keyed ? keys : table); n <= few) rows = n;
    }
    bool is_one() const { return rows >= 0; }
    int64_t key_count() const { return keys ? names_of(keys)->len : 0; }
    int64_t count() const { return key_count() + names_of(table)->len; } // of columns
    int place_of(int64_t name) const {                                   // -1 without such a column
        const int64_t in_keys = keys ? tal_table_find_col(keys, name) : -1;
        const int64_t at = in_keys < 0 ? tal_table_find_col(table, name) : in_keys;
        return int(in_keys >= 0 || at < 0 ? at : at + key_count());
    }
    tal_t* column(int64_t place) const {
        const int64_t first = key_count();
        const tal_t* const half = place < first ? keys : table;
        return tal_items(tal_items(half)[1])[place < first ? place : place - first];
    }
    std::span<const int64_t> names(const tal_t* half) const {
        const tal_t* const all = names_of(half);
        return {tal_data<int64_t>(all), size_t(all->len)};
    }
    bool can_be_gathered() const { // without a look at what the columns have in them
        for (int64_t k = 0; k < count(); ++k)
            if (const tal_t* const v = column(k); !is_plain_column(v) && !is_column_of_texts(v)) return false;
        return true;
    }

private:
    static tal_t* names_of(const tal_t* t) { return tal_items(t)[0]; }
};

struct few_clauses {
    tal_t *where, *by, *columns;
    bool changes; // an update or removal
};

// What a query asks for, taken apart for the names that a table has.
class few_query {
public:
    enum kind : uint8_t { other, rows, column, phrase, record, columns, groups, change, removal };
    few_clauses clauses;
    kind what;
    int conditions = 0, columns_from = 0; // places among the phrases, the first of which are conditions
    few_phrases phrases;

    few_query(const few_clauses& asked, const few_table& table, few_names& names)
        : clauses(asked), what(kind_of(asked)), key_count(int8_t(table.key_count())),
          column_count(int8_t(table.count())) {
        int64_t* to = column_names;
        if (table.keys) to = std::ranges::copy(table.names(table.keys), to).out;
        std::ranges::copy(table.names(table.table), to);
        if (!take_apart(names)) what = other;
    }
    bool is_for(const few_table& table) const {
        if (table.count() != column_count || table.key_count() != key_count) return false;
        const int64_t* known = column_names;
        const auto is_next = [&known](int64_t name) { return *known++ == name; };
        return (!key_count || std::ranges::all_of(table.names(table.keys), is_next)) &&
               std::ranges::all_of(table.names(table.table), is_next);
    }

private:
    static kind kind_of(const few_clauses& clauses) {
        const tal_t *const by = clauses.by, *const columns = clauses.columns;
        if (!by || !columns || q_lacks_phrases(by) || q_lacks_phrases(columns)) return other;
        const bool no_groups = by->type == -TAL_B8 && !by->i64, named = columns->type == TAL_DICT;
        if (clauses.changes) {
            const bool removes = columns->type == TAL_SYM && !columns->len && !q_is_empty_clause(clauses.where);
            return removes ? removal : named && no_groups ? change : other;
        }
        if (no_groups) return named ? few_query::columns : q_is_empty_clause(columns) ? rows : other;
        const bool one = by->type == -TAL_SYM && (columns->type == TAL_LIST || columns->type == -TAL_SYM);
        if (one || (by->type == TAL_DICT && named)) return groups;
        if (!q_is_empty_clause(by)) return other;
        if (named) return record;
        return columns->type == -TAL_SYM ? column : columns->type == TAL_LIST && columns->len ? phrase : other;
    }
    bool take_apart(few_names& names) {
        const tal_t* const where = clauses.where;
        if (what == other || !where || where->type != TAL_LIST) return false;
        if (!phrases.add_all(const_cast<tal_t*>(where), names)) return false;
        conditions = columns_from = phrases.count();
        if (what == rows || what == removal) return true;
        if (what == change && q_names_collide(tal_items(clauses.columns)[0])) return false;
        tal_t *const by = clauses.by, *const all = clauses.columns;
        const auto add = [&](tal_t* clause) {
            return clause->type == TAL_DICT ? phrases.add_all(tal_items(clause)[1], names) : phrases.add(clause, names);
        };
        if (what == groups && !add(by)) return false;
        columns_from = phrases.count();
        return add(all);
    }

    int8_t key_count, column_count;
    int64_t column_names[most_columns];
};

template <class Item, class Get>
int64_t rows_that(tal_op op, Item y, int64_t* row, int64_t n, Get&& item) {
    const auto keep = [&](auto&& holds) {
        int64_t kept = 0;
        for (int64_t i = 0; i < n; ++i) row[kept] = row[i], kept += holds(item(row[i]), y);
        return kept;
    };
    switch (op) {
    case tal_op::eq: return keep(std::equal_to<Item>());
    case tal_op::ne: return keep(std::not_equal_to<Item>());
    case tal_op::lt: return keep(std::less<Item>());
    case tal_op::le: return keep(std::less_equal<Item>());
    case tal_op::gt: return keep(std::greater<Item>());
    default: return keep(std::greater_equal<Item>());
    }
}

// The rows of a table that meet a query's conditions, whose columns its phrases name.
class rows_met : public few_names {
public:
    const few_table& table;
    int64_t row[few + 1], count;
    bool read_texts = false; // which an aggregate may make one list of
    bool as_atoms = false;   // columns are read so, where there is but one row

    // Names that are no columns are those of the code that the query stands in, or what they mean where evaluation stands.
    explicit rows_met(const few_table& t, const query_node* code = nullptr, q_locals_now locals = {})
        : few_names{{column_named}, find_name, value_of_name}, table(t), count(t.rows), code(code), locals(locals) {
        for (int64_t i = 0; i < count; ++i) row[i] = i;
    }

    // False where a condition is more than a quiet phrase.
    bool meet(const few_query& query) {
        for (int k = 0; k < query.conditions; ++k)
            if (!meet(query.phrases, k)) return false;
        return true;
    }
    // Those, or what is left without them, of a table that can be gathered. Nothing where no texts are left of a column.
    ref whole() const {
        for (int64_t k = 0; !count && k < table.count(); ++k)
            if (table.column(k)->type == TAL_LIST) return {};
        const auto rows_of = [this](const tal_t* half) {
            return map_columns(half, [this](tal_t* all) { return gather(all, row, count); });
        };
        if (!table.keys) return rows_of(table.table);
        ref keys = rows_of(table.keys), values = rows_of(table.table);
        return keys.failed() || values.failed() ? ref() : tal_dict_new(std::move(keys), std::move(values));
    }
    void turn_round() {
        int64_t other[few + 1], others = 0;
        for (int64_t i = 0, k = 0; i < table.rows; ++i) {
            other[others] = i;
            if (k < count && row[k] == i) ++k;
            else ++others;
        }
        std::copy_n(other, others, row);
        count = others;
    }
    static val item_at(tal_t* column, int64_t row) {
        const q_out item = on_registers::other_item({column, row});
        return item.word < val::boxed ? val(item) : val(share(reinterpret_cast<tal_t*>(item.word)));
    }
    // What is kept beside the code: the query taken apart, and the names of its columns and keys. Null without any code.
    ref* kept(int place) const { return code ? &owner(tal_items(code->known)[place]) : nullptr; }
    ref at_rows(tal_t* column) const { return count == table.rows ? share(column) : gather(column, row, count); }

private:
    bool meet(const few_phrases& phrases, int k) {
        const few_part &column = phrases.first(k), &verb = phrases.last(k);
        val truth;
        if (verb.what == few_part::word && verb.beside_name && column.what == few_part::column) {
            val given[] = {val(), phrases.value_of_last(k, *this, true)};
            if (given[1].is(val::none)) return false;
            if (compare(table.column(column.place), verb, given[1].look())) return true;
            given[0] = value(*this, column);
            if (given[0].is(val::none)) return false;
            truth = q_ask_word(reinterpret_cast<tal_t*>(verb.value.word), given, 2);
        } else {
            truth = phrases.value(k, *this);
        }
        const tal_t* const met = q_plain_vector(truth.look());
        if (!met || met->type != TAL_B8 || met->len != count) return false;
        const auto* const flags = tal_data<uint8_t>(met);
        int64_t kept = 0;
        for (int64_t i = 0; i < count; ++i) row[kept] = row[i], kept += flags[i];
        count = kept;
        return true;
    }
    // Of a column beside an atom of its type; false for any other.
    bool compare(const tal_t* column, const few_part& verb, const val_out& y) {
        const q_op_row* const word = q_registry_row_of(reinterpret_cast<tal_t*>(verb.value.word), 2);
        if (!word->dyadic.op || !is_compare(*word->dyadic.op) || y.word >= val::boxed || !is_plain_column(column))
            return false;
        const tal_op op = *word->dyadic.op;
        if (column->type == TAL_F64) return compare_reals(column, op, y);
        const bool names = column->type == TAL_SYM; // which have no order here, and mostly so many bytes
        if (names && ((op != tal_op::eq && op != tal_op::ne) || tal_width(column) != sizeof(int32_t))) return false;
        if (-column->type != val::type_of(y.word)) return false;
        with_width(tal_width(column), [&]<class Item>(type_tag<Item>) {
            if constexpr (std::is_integral_v<Item>) {
                using item = std::conditional_t<sizeof(Item) == 1, uint8_t, std::make_signed_t<Item>>;
                const auto* const items = tal_data<item>(column);
                const auto wanted = item(y.payload);
                count = rows_that(op, wanted, row, count, [items](int64_t i) { return items[i]; });
            }
        });
        return true;
    }

    bool compare_reals(const tal_t* column, tal_op op, const val_out& y) { // unless some are nearly equal, or null
        const bool whole = y.word == val::i64 && std::abs(y.payload) < int64_t(1) << 53;
        if (!whole && y.word != val::f64) return false;
        const double wanted = whole ? double(y.payload) : std::bit_cast<double>(y.payload);
        const auto item = [items = tal_data<double>(column)](int64_t i) { return items[i]; };
        const auto is_clear = [&](int64_t i) { return item(i) == wanted || far_apart(item(i), wanted); };
        if (!std::all_of(row, row + count, is_clear)) return false;
        count = rows_that(op, wanted, row, count, item);
        return true;
    }

    static bool find_name(few_names& self, few_part& name) {
        const auto& mine = static_cast<rows_met&>(self);
        const int64_t wanted = name.value.payload;
        if (q_names_rows(wanted)) return name.what = few_part::row_numbers, true;
        name.place = int16_t(mine.table.place_of(wanted));
        if (name.place >= 0) return name.what = few_part::column, true;
        if (!mine.code) return true;
        const std::span<const int64_t> locals = mine.code->locals;
        const auto local = std::ranges::find(locals, wanted);
        name.place = int16_t(local - locals.begin());
        name.what = local == locals.end() ? few_part::global : few_part::local;
        const size_t dot = tal_sym_text(wanted).find('.'); // what a column leads to, or a part of a dictionary
        return dot == 0 || dot == std::string_view::npos;
    }
    static val value_of_name(few_names& self, const few_part& name) {
        auto& mine = static_cast<rows_met&>(self);
        if (name.what == few_part::column) return mine.read(mine.table.column(name.place));
        if (name.what == few_part::first_item || name.what == few_part::last_item)
            return mine.end_item(mine.table.column(name.place), name.what == few_part::first_item);
        if (name.what == few_part::row_numbers) return val(tal_vec_from_raw(TAL_I64, mine.row, mine.count));
        if (name.what == few_part::local) {
            const q_out x = mine.locals.read(mine.locals.self, name.place);
            if (on_registers::is_row(x)) return {};
            return x.word < val::boxed ? val(x) : data(reinterpret_cast<tal_t*>(x.word));
        }
        if (name.what == few_part::global) return data(q_env_cell_get(&name.cell, name.value.payload));
        const ref value = q_name_value(name.value.payload);
        return value.failed() ? val() : data(value);
    }
    val end_item(tal_t* column, bool first) { // which no rows have
        if (!count || (!is_plain_column(column) && !is_column_of_texts(column))) return {};
        return item_at(column, row[first ? 0 : count - 1]);
    }
    static val data(tal_t* x) { return x && x->type < TAL_LAMBDA ? val::from(x) : val(); }
    val read(tal_t* column) {
        if (!is_plain_column(column) && (!count || !is_column_of_texts(column))) return {}; // for others to read
        read_texts |= column->type == TAL_LIST;
        return as_atoms && count == 1 ? item_at(column, *row) : val(at_rows(column));
    }
    static std::optional<ref> column_named(q_table_scope* self, int64_t name) {
        few_part wanted{few_part::named, 0, false, false, false, -1, {val::sym, name}, {}};
        auto& mine = *static_cast<rows_met*>(self);
        find_name(mine, wanted);
        if (wanted.what != few_part::column && wanted.what != few_part::row_numbers) return std::nullopt;
        val column = value_of_name(mine, wanted);
        return column.is(val::none) ? q_err(Q_ERR_TYPE) : std::move(column).box();
    }

    const query_node* const code;
    const q_locals_now locals;
};

// What a phrase gives for a column: an atom, or an item for each row. Nothing for texts, which may be either.
val column_of(rows_met& rows, const few_query& query, int k) {
    rows.read_texts = false;
    val value = query.phrases.value(k, rows);
    const tal_t* const v = value.is_boxed() ? value.get() : nullptr;
    if (!v || query.phrases.last(k).what == few_part::column) return value;
    const bool may_be_cell = v->type == TAL_LIST || v->type == TAL_CHARV || (v->type > 0 && rows.read_texts);
    return may_be_cell || v->type <= -TAL_ENUM || v->type >= TAL_ENUM ? val() : std::move(value);
}

// Names over columns. The names are those of the table that the same code answered before, which is kept without its columns.
ref named_table(tal_t* clause, std::vector<ref>& values, ref* before) {
    const auto column = std::ranges::find_if(values, [](const ref& v) { return is_collection(v); });
    const int64_t rows = column == values.end() ? 1 : (*column)->len;
    if (!before || !*before) {
        ref made = q_named_table(tal_dict_keys(clause), std::move(values));
        if (before && !made.failed()) *before = tal_table_like(made, tal_list_new(0));
        return made;
    }
    ref columns = tal_list_new(int64_t(values.size()));
    for (ref& value : values)
        columns = tal_list_push(std::move(columns),
                                is_collection(value) ? q_own_column(std::move(value)) : q_table_bcast_col(value, rows));
    return tal_table_like(*before, std::move(columns));
}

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
    std::vector<ref> keys(size_t(query.columns_from - query.conditions)),
        values(size_t(phrases.count() - query.columns_from));
    const few_phrases_by by{phrases, query.conditions, query.columns_from, phrases.count(), rows, rows.count};
    if (rows.table.keys || !q_by_few(by, keys, values)) return {};
    const auto answer = [&](tal_t* clause, std::vector<ref>& all, int place) {
        return clause->type == TAL_DICT ? named_table(clause, all, rows.kept(place)) : std::move(all[0]);
    };
    ref key = answer(query.clauses.by, keys, 2), value = answer(query.clauses.columns, values, 1);
    return key.failed() || value.failed() ? ref() : tal_dict_new(std::move(key), std::move(value));
}

// One end of the rows that a query answers as they are; nothing for any other. With `number`, that is the row's.
val end_of(const rows_met& rows, const few_query& query, q_end end, int64_t* number) {
    if (end == q_end::count) return val::of(rows.count);
    if (!rows.count || (query.what == few_query::rows && rows.table.keys)) return {};
    const int64_t row = rows.row[end == q_end::first ? 0 : rows.count - 1];
    if (query.what == few_query::column) {
        const few_part& name = query.phrases.last(query.conditions);
        if (name.what == few_part::row_numbers) return val::of(row);
        return rows_met::item_at(rows.table.column(name.place), row);
    }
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
        for (; count < names->len; ++count) {
            const int k = query.columns_from + count;
            column[count] = tal_table_find_col(rows.table.table, name(count));
            const bool replaces = all && !in_place;
            if (column[count] < 0 && (!replaces || rows.table.place_of(name(count)) >= 0)) return false; // or a key
            const tal_t* const old = column[count] < 0 ? nullptr : rows.table.column(place_of(rows, count));
            if (old && !is_plain_column(old)) return false;
            rows.as_atoms = query.phrases.has_only_verbs(k);
            values.add(column_of(rows, query, k));
            const val& value = values.all[count];
            const tal_t* const items = value.is_boxed() ? value.get() : nullptr;
            const bool fits = !items || (is_plain_column(items) && items->len == rows.count);
            const int type = items ? items->type : -value.type();
            if (!fits || (replaces ? type <= 0 : type != old->type)) return false;
        }
        return true;
    }
    // Into these columns, unless one of them has to change otherwise: then nothing has happened.
    bool write(const rows_met& rows, tal_t* columns) const {
        for (int k = 0; k < count; ++k)
            if (!takes_plain(tal_items(columns)[column[k]], item(k, 0))) return false;
        for (int k = 0; k < count; ++k)
            for (int64_t i = 0; i < rows.count; ++i)
                write_plain(tal_items(columns)[column[k]], rows.row[i], item(k, i));
        return true;
    }
    // The table with other columns in the place of those that change.
    ref changed(const rows_met& rows) const {
        const tal_t* const table = rows.table.table;
        ref columns = tal_list_new(tal_table_ncols(table));
        for (int64_t i = 0; i < tal_table_ncols(table) && !columns.failed(); ++i) {
            const auto k = int(std::find(column, column + count, i) - column);
            tal_t* const old = tal_table_get_col_idx(table, i);
            columns = tal_list_push(std::move(columns), k == count ? share(old)
                                                        : all      ? whole(rows, k)
                                                                   : tal_cow(share(old)));
        }
        if (columns.failed() || (!all && !write(rows, columns))) return {};
        ref made = tal_table_like(table, std::move(columns));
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
    int64_t place_of(const rows_met& rows, int k) const { return rows.table.key_count() + column[k]; }
    q_out item(int k, int64_t i) const {
        const val& value = values.all[k];
        return value.is_boxed() ? on_registers::other_item({value.get(), i}) : value.look();
    }
    ref whole(const rows_met& rows, int k) const {
        const ref value = values.all[k].copy().box();
        return is_collection(value) || value.failed() ? value.share() : q_table_bcast_col(value, rows.count);
    }

    const tal_t* names;
    bool all;
    int count = 0;
    int64_t column[most]; // -1 for a new one
    few_values<most> values;
};

ref changed(rows_met& rows, const few_query& query) {
    column_changes changes;
    ref table = changes.make(rows, query, false) ? changes.changed(rows) : ref();
    tal_t* const keys = rows.table.keys;
    return !keys || !table || table.failed() ? std::move(table) : tal_dict_new(share(keys), std::move(table));
}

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
        if (!rows.count) return val(share(from.value));
        return rows.turn_round(), val(rows.whole());
    default: return val(changed(rows, query));
    }
}

// A query that stands in code stays taken apart beside it. Null without memory for that.
const few_query* query_in(const query_node& code, rows_met& rows) {
    ref& room = *rows.kept(0);
    auto* query = room ? reinterpret_cast<few_query*>(room.get() + 1) : nullptr;
    if (query && query->is_for(rows.table)) return query;
    if (!query) {
        ref made = tal_vec_of_len(TAL_U8, sizeof(few_query));
        if (made.failed()) return nullptr;
        room = std::move(made);
        query = reinterpret_cast<few_query*>(room.get() + 1);
    }
    const bool changes = code.value == q_registry_lookup(q_glyph_sym('!'), 2);
    const few_clauses clauses{code.kids[2]->value, code.kids[3]->value, code.kids[4]->value, changes};
    return new (query) few_query(clauses, rows.table, rows);
}

bool change_own(tal_t* value, const few_table& table, rows_met& rows, const few_query& query) {
    tal_t* const columns = tal_items(table.table)[1];
    column_changes changes;
    return value->rc == 1 && table.table->rc == 1 && columns->rc == 1 && query.what == few_query::change &&
           rows.meet(query) && changes.make(rows, query, true) && changes.write(rows, columns);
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
    tal_t* const value = at_hand ? q_env_handle_get(name->i64) : nullptr;
    if (!value || !update_own(code, value, locals)) return {};
    return q_env_handle_changed(name->i64), val(share(name));
}

val ask_few(const query_node& code, tal_t* table, q_locals_now locals, q_end end, int64_t* number) {
    if (table->type == -TAL_SYM) return change_named(code, table, locals);
    const few_table from(table);
    if (!from.is_one()) return {};
    rows_met rows(from, &code, locals);
    const few_query* const query = query_in(code, rows);
    return query ? answer(rows, *query, end, number) : val();
}

std::optional<ref> answer_once(tal_t* value, const few_clauses& clauses) {
    const few_table from(value);
    if (std::exchange(q_few_asked, false) || !from.is_one()) return std::nullopt;
    rows_met rows(from);
    ref made = answer(rows, few_query(clauses, from, rows), q_end::none, nullptr).box();
    return !made || made.failed() ? std::nullopt : std::optional(std::move(made));
}

} // namespace

std::optional<ref> q_select_few(tal_t* const* args, int64_t n) {
    return n == 4 ? answer_once(args[0], {args[1], args[2], args[3], false}) : std::nullopt;
}
std::optional<ref> q_update_few(tal_t* value, tal_t* where, tal_t* by, tal_t* columns) {
    return answer_once(value, {where, by, columns, true});
}
bool q_update_few_here(tal_t* value, tal_t* where, tal_t* by, tal_t* columns) {
    const few_table table(value);
    if (!table.is_one()) return false;
    rows_met rows(table);
    return change_own(value, table, rows, few_query({where, by, columns, true}, table, rows));
}

[[maybe_unused]] static const bool installed = (q_ask_few = ask_few, q_update_own = update_own, true);
