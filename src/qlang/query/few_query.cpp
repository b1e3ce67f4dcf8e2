/*
 * Keeps a query taken apart, so that it can run again on tables with the same columns, and finds
 * the rows that meet its conditions. A few_query sorts the clauses into a kind and turns them into
 * phrases: the conditions first, then the grouping, then the columns. A rows_met starts with all
 * rows of a table, and the conditions narrow its ascending list `row` one after the other. It also
 * tells the phrases what names mean, reading columns at the rows that are left. As parts remember
 * columns by place, is_for has to hold before they are used on another table.
 */
#include "qlang/query/few_query.h"

#include "qlang/run/evaluation.h"
#include "qlang/run/function_values.h"
#include "qlang/run/register_items.h"
#include "qlang/run/short_vectors.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"
#include "vec/sym.h"

// Texts are read so, too, where there are any: what no rows have is the general way's matter.
static bool is_column_of_texts(const tal_t* v) {
    // A null item, or one that is no character vector, makes the column unfit, and so does an
    // attribute other than the one for nulls.
    const auto is_text = [](const tal_t* x) { return x && x->type == TAL_CHARV; };
    return v && v->type == TAL_LIST && v->len && !(v->attrs & ~TAL_ATTR_HAS_NULLS) &&
           std::all_of(tal_items(v), tal_items(v) + v->len, is_text);
}

bool few_table::can_be_gathered() const {
    for (int64_t k = 0; k < count(); ++k)
        if (const tal_t* const v = column(k); !is_plain_column(v) && !is_column_of_texts(v)) return false;
    return true;
}

// The names of the key columns are noted first and the others behind them, which is the order in
// which is_for goes through them.
few_query::few_query(const few_clauses& asked, const few_table& table, few_names& names)
    : clauses(asked), what(kind_of(asked)), key_count(int8_t(table.key_count())), column_count(int8_t(table.count())) {
    int64_t* known = column_names;
    if (table.keys) known = std::ranges::copy(table.names(table.keys), known).out;
    std::ranges::copy(table.names(table.table), known);
    if (!take_apart(names)) what = other;
    // Has to wait until the clauses are taken apart. If that failed, `what` is `other` by now, and
    // is_one_test stops before it looks at a phrase.
    one_test = is_one_test();
    const tal_t* const to = what == change ? tal_dict_keys(clauses.columns) : nullptr;
    for (int k = 0; to && k < to->len; ++k) {
        // These places are looked up in table.table alone, without the keys. Bit k of by_atoms
        // belongs to the k-th changed column, and 16 bits suffice because there are at most 16
        // phrases.
        changed[k] = int8_t(tal_table_find_col(table.table, tal_sym_at(to, k)));
        by_atoms |= uint16_t(phrases.has_only_verbs(columns_from + k) << k);
    }
}

// The same names in another order are refused, since places would then lead to other columns.
// Comparing the counts first keeps `known` within the names that were noted, and the keys have to
// be compared before the rest because both steps move it on.
bool few_query::is_for(const few_table& table) const {
    if (table.count() != column_count || table.key_count() != key_count) return false;
    const int64_t* known = column_names;
    const auto is_next = [&known](int64_t name) { return *known++ == name; };
    return (!key_count || std::ranges::all_of(table.names(table.keys), is_next)) &&
           std::ranges::all_of(table.names(table.table), is_next);
}

// A `by` of 0b means no groups, and an empty one asks for bare values. So 0b with a dictionary of
// columns is `columns` and with none is `rows`, while an empty `by` gives `record` for a
// dictionary, `column` for a name and `phrase` for a tree.
few_query::kind few_query::kind_of(const few_clauses& clauses) {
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

bool few_query::take_apart(few_names& names) {
    const tal_t* const where = clauses.where;
    if (what == other || !where || where->type != TAL_LIST) return false;
    if (!phrases.add_all(const_cast<tal_t*>(where), names)) return false;
    // With two conditions and one phrase to group by, `conditions` is 2, the group's phrase has
    // number 2 and columns_from becomes 3. Without groups columns_from stays equal to
    // `conditions`.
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

template <class Item, class F>
static auto with_comparison(tal_op op, F&& f) {
    // The comparison is chosen once, outside the loop that uses it. Whatever is not listed counts
    // as `>=`, so callers have to ask is_compare first.
    switch (op) {
    case tal_op::eq: return f(std::equal_to<Item>());
    case tal_op::ne: return f(std::not_equal_to<Item>());
    case tal_op::lt: return f(std::less<Item>());
    case tal_op::le: return f(std::less_equal<Item>());
    case tal_op::gt: return f(std::greater<Item>());
    default: return f(std::greater_equal<Item>());
    }
}
template <class Item, class Get>
static int64_t rows_that(tal_op op, Item y, int64_t* row, int64_t n, Get&& item) {
    const auto keep = [&](auto&& holds) {
        int64_t kept = 0;
        // Each row is written, but `kept` moves on only if the row holds. It never passes i, so no
        // row is overwritten before it is read, and the order remains. For items 5 9 7 9 and `=9`,
        // the rows 0 1 2 3 become 1 3, and 2 is returned.
        for (int64_t i = 0; i < n; ++i) row[kept] = row[i], kept += holds(item(row[i]), y);
        return kept;
    };
    return with_comparison<Item>(op, keep);
}

// Whether the items of a column compare so with a value as they lie there. Names and letters have no order here, and names
// mostly so many bytes; floats may be nearly equal.
static bool compares_words(const tal_t* column, tal_op op, const val_out& y) {
    if (!is_compare(op) || y.word >= val::boxed || !is_plain_column(column)) return false;
    // The types have to be the same, without any widening: a short column beside a long is left to
    // others. Floats are refused here because compare_reals takes them.
    if (-column->type != val::type_of(y.word) || column->type == TAL_F64) return false;
    const bool is_same = op == tal_op::eq || op == tal_op::ne;
    if (column->type == TAL_CHARV) return is_same;
    return column->type != TAL_SYM || (is_same && tal_width(column) == sizeof(int32_t));
}
static int64_t rows_that(const tal_t* column, tal_op op, const val_out& y, int64_t* row, int64_t count) {
    return with_width(tal_width(column), [&]<class Item>(type_tag<Item>) {
        if constexpr (std::is_integral_v<Item>) {
            using item = std::conditional_t<sizeof(Item) == 1, uint8_t, std::make_signed_t<Item>>;
            // Single bytes are read unsigned and wider items signed, so that negative numbers come
            // before zero. The value is narrowed to the same type, which compares_words has found
            // to be the column's.
            const auto* const items = tal_data<item>(column);
            return rows_that(op, item(y.payload), row, count, [items](int64_t i) { return items[i]; });
        }
        return count;
    });
}

// The same as a bit for each row.
static uint64_t bits_of_rows_that(const tal_t* column, tal_op op, const val_out& y, int64_t rows) {
    const auto all = [=]<class Item>(const Item* items) {
        const auto each = [items, rows, wanted = Item(y.payload)](auto&& holds) {
            uint64_t met = 0;
            // Bit i stands for row i: items 5 9 9 with `=9` give binary 110. There may be no more
            // than 64 rows, as a longer shift is undefined.
            for (int64_t i = 0; i < rows; ++i) met |= uint64_t(holds(items[i], wanted)) << i;
            return met;
        };
        return with_comparison<Item>(op, each);
    };
    const uint64_t width = tal_width(column);
    return width == 8   ? all(tal_data<int64_t>(column))
           : width == 4 ? all(tal_data<int32_t>(column))
           : width == 2 ? all(tal_data<int16_t>(column))
                        : all(tal_data<uint8_t>(column));
}

// True for the like of `exec x from t where y=5`: one condition made of a column, a constant or
// local and a verb, and one plain column as the answer. That there is a single condition is
// checked before the phrases are read, so phrase 1 is the column asked for.
bool few_query::is_one_test() const {
    if (what != column || conditions != 1 || phrases.size(0) != 3 || phrases.size(1) != 1) return false;
    const few_part &beside = phrases.second(0), &verb = phrases.last(0);
    return phrases.first(0).what == few_part::column && phrases.last(1).what == few_part::column &&
           (beside.what == few_part::constant || beside.what == few_part::local) && verb.beside_name && verb.place >= 0;
}
val few_query::items_met(const few_table& table, q_locals_now locals) const {
    if (!is_for(table)) return {};
    const few_part& beside = phrases.second(0);
    // A local is read anew at each run, while a constant lies in the part itself.
    const val_out y = beside.what == few_part::local ? locals.read(locals.self, beside.place) : beside.value;
    const tal_t* const tested = table.column(phrases.first(0).place);
    tal_t* const asked = table.column(phrases.last(1).place);
    const auto op = tal_op(phrases.last(0).place);
    if (!is_plain_column(asked) || tal_mmod(asked) != TAL_MMOD_HEAP || !compares_words(tested, op, y)) return {};
    uint64_t met = bits_of_rows_that(tested, op, y, table.rows);
    // If all rows meet the condition, the column itself is shared instead of copied. This also
    // covers a table without rows, where both numbers are 0.
    if (std::popcount(met) == table.rows) return val(share(asked));
    ref items = tal_vec_like(asked, std::popcount(met));
    if (items.failed()) return val(std::move(items));
    with_width(tal_width(asked), [&]<class Item>(type_tag<Item>) {
        const auto* const from = reinterpret_cast<const Item*>(asked + 1);
        // Each round copies the row of the lowest bit and then clears that bit, so the rows stay
        // in order: binary 110 gives row 1, then row 2, and is 0 after that.
        for (auto* to = reinterpret_cast<Item*>(items.get() + 1); met; met &= met - 1)
            *to++ = from[std::countr_zero(met)];
    });
    // The flag comes from the whole column, so it may be set although none of the chosen items is
    // null.
    if (asked->type != TAL_SYM) items->attrs |= asked->attrs & TAL_ATTR_HAS_NULLS;
    return val(std::move(items));
}

// At first row i is simply i. `code` may be null, and then names that are no columns stay `named`.
rows_met::rows_met(const few_table& t, const query_node* code, q_locals_now locals)
    : few_names{{column_named}, find_name, value_of_name, look_at_name}, table(t), count(t.rows), code(code),
      locals(locals) {
    for (int64_t i = 0; i < count; ++i) row[i] = i;
}

// Later conditions see only the rows that earlier ones left, which matters for the like of `x=max
// x`. On false the rows may already be narrowed, so they are no longer those of the whole table.
bool rows_met::meet(const few_query& query) {
    for (int k = 0; k < query.conditions; ++k)
        if (!meet(query.phrases, k)) return false;
    return true;
}

ref rows_met::whole() const {
    // Without any rows, a column that is a list has no items left to show what it held, so the
    // result is left to others.
    for (int64_t k = 0; !count && k < table.count(); ++k)
        if (table.column(k)->type == TAL_LIST) return {};
    const auto rows_of = [this](const tal_t* half) {
        return map_columns(half, [this](tal_t* all) { return gather(all, row, count); });
    };
    if (!table.keys) return rows_of(table.table);
    ref keys = rows_of(table.keys), values = rows_of(table.table);
    return keys.failed() || values.failed() ? ref() : tal_dict_new(std::move(keys), std::move(values));
}

// Replaces the rows by those that are not among them, which relies on their ascending order. Of
// five rows, 1 3 become 0 2 4. Each row is written first and kept only if `others` moves on.
void rows_met::turn_round() {
    int64_t other[few_table::most + 1], others = 0;
    for (int64_t i = 0, k = 0; i < table.rows; ++i) {
        other[others] = i;
        if (k < count && row[k] == i) ++k;
        else ++others;
    }
    std::copy_n(other, others, row);
    count = others;
}

val rows_met::item_at(tal_t* column, int64_t row) {
    const q_out item = on_registers::other_item({column, row});
    return item.word < val::boxed ? val(item) : val(share(reinterpret_cast<tal_t*>(item.word)));
}

bool rows_met::meet(const few_phrases& phrases, int k) {
    const few_part &column = phrases.first(k), &verb = phrases.last(k);
    if (!verb.beside_name || column.what != few_part::column) return keep(phrases.value(k, *this));
    // For `age=30` only the 30 is evaluated, and the column is then compared where it lies. The
    // value has to be made before `compare`, which changes the rows it would be read from.
    const val y = phrases.value_of_last(k, *this, true);
    // If `compare` declines, it has left the rows as they were, so `ask` can start from the same
    // ones.
    return !y.is(val::none) && (compare(table.column(column.place), verb, y.look()) || ask(column, verb, y));
}

bool rows_met::ask(const few_part& column, const few_part& word, const val& y) {
    // `two` can be read only where of_atoms is false, because the verb has the same storage. The
    // column can be borrowed only while no row has been dropped; otherwise its items are gathered
    // below.
    const val_out x = word.of_atoms || !word.two ? val_out{} : look_at_name(*this, column);
    if (const val truth = x.word ? val(word.two(x, y.look())) : val(); !truth.is(val::none)) return keep(truth);
    val given[] = {value(*this, column), y.copy()};
    return !given[0].is(val::none) && keep(q_ask_word(reinterpret_cast<tal_t*>(word.value.word), given, 2));
}

bool rows_met::keep(const val& truth) {
    const tal_t* const met = q_plain_vector(truth.look());
    // There has to be one flag for each row that is left. A lone boolean is refused too, and is
    // not spread over the rows.
    if (!met || met->type != TAL_B8 || met->len != count) return false;
    const auto* const flags = tal_data<uint8_t>(met);
    int64_t kept = 0;
    // Flag i belongs to the i-th row that is left, not to row i of the table: rows 2 5 7 with
    // flags 0 1 1 become 5 7.
    for (int64_t i = 0; i < count; ++i) row[kept] = row[i], kept += flags[i];
    count = kept;
    return true;
}

bool rows_met::compare(const tal_t* column, const few_part& verb, const val_out& y) {
    const auto op = tal_op(verb.place);
    if (verb.place < 0) return false;
    if (column->type == TAL_F64)
        return is_compare(op) && y.word < val::boxed && is_plain_column(column) && compare_reals(column, op, y);
    // True means that the comparison was done, even if no row is left after it.
    return compares_words(column, op, y) && (count = rows_that(column, op, y, row, count), true);
}

bool rows_met::compare_reals(const tal_t* column, tal_op op, const val_out& y) {
    // Below 2^53 each whole number has an exact double. From there on this fails: 9007199254740993
    // would become 9007199254740992 and meet the wrong items.
    const bool whole = y.word == val::i64 && std::abs(y.payload) < int64_t(1) << 53;
    if (!whole && y.word != val::f64) return false;
    const double wanted = whole ? double(y.payload) : std::bit_cast<double>(y.payload);
    const auto item = [items = tal_data<double>(column)](int64_t i) { return items[i]; };
    const auto is_clear = [&](int64_t i) { return item(i) == wanted || far_apart(item(i), wanted); };
    // All rows are tried before the first is dropped. If one item is neither equal nor clearly
    // apart, the rows are untouched and the caller can go another way.
    if (!std::all_of(row, row + count, is_clear)) return false;
    count = rows_that(op, wanted, row, count, item);
    return true;
}

// The order decides which meaning wins: row numbers, then columns, then locals, then globals. So a
// column hides a local of the same name.
bool rows_met::find_name(few_names& self, few_part& name) {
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
    // `.a.b` is taken and `a.b` is not. The kind is set by then, but false makes the caller drop
    // the phrase.
    return dot == 0 || dot == std::string_view::npos;
}

static val data(tal_t* x) { return x && x->type < TAL_LAMBDA ? val::from(x) : val(); }
val rows_met::value_of_name(few_names& self, const few_part& name) {
    auto& mine = static_cast<rows_met&>(self);
    if (name.what == few_part::column) return mine.read(mine.table.column(name.place));
    if (name.what == few_part::first_item || name.what == few_part::last_item)
        return mine.end_item(mine.table.column(name.place), name.what == few_part::first_item);
    // These are numbers within the table, not among the rows that are left: after a condition that
    // rows 1 and 3 meet, they are 1 3.
    if (name.what == few_part::row_numbers) return val(tal_vec_from_raw(TAL_I64, mine.row, mine.count));
    if (name.what == few_part::local) {
        const q_out x = mine.locals.read(mine.locals.self, name.place);
        // Rows held on registers, null and functions give nothing, so the phrase is left to
        // others.
        if (on_registers::is_row(x)) return {};
        return x.word < val::boxed ? val(x) : data(reinterpret_cast<tal_t*>(x.word));
    }
    if (name.what == few_part::global) return data(q_env_cell_get(&name.cell, name.value.payload));
    const ref value = q_name_value(name.value.payload);
    return value.failed() ? val() : data(value);
}

val_out rows_met::look_at_name(few_names& self, const few_part& name) {
    const auto& mine = static_cast<rows_met&>(self);
    if (name.what == few_part::local) {
        const q_out x = mine.locals.read(mine.locals.self, name.place);
        const bool data =
            x.word < val::boxed || (!on_registers::is_row(x) && reinterpret_cast<tal_t*>(x.word)->type < TAL_LAMBDA);
        return data ? x : q_out{};
    }
    const bool one = mine.as_atoms && mine.count == 1;
    // As the rows ascend without repeats, an equal count means that none was dropped and the whole
    // column can be lent. With fewer it would show rows that are out, unless a single one may be
    // given as an atom.
    if (name.what != few_part::column || (!one && mine.count != mine.table.rows)) return {};
    tal_t* const column = mine.table.column(name.place);
    if (!is_plain_column(column)) return {};
    return one ? on_registers::other_item({column, *mine.row}) : q_out{uintptr_t(column), 0};
}

val rows_met::end_item(tal_t* column, bool first) {
    if (!count || (!is_plain_column(column) && !is_column_of_texts(column))) return {};
    // The ends are those of the rows that are left: for rows 3 5 9 the last item is that of row 9.
    return item_at(column, row[first ? 0 : count - 1]);
}

val rows_met::read(tal_t* column) {
    if (!is_plain_column(column) && (!count || !is_column_of_texts(column))) return {}; // for others to read
    // Stays set once a column of texts has been read; nothing here clears it.
    read_texts |= column->type == TAL_LIST;
    return as_atoms && count == 1 ? item_at(column, *row) : val(at_rows(column));
}

std::optional<ref> rows_met::column_named(q_table_scope* self, int64_t name) {
    few_part wanted{few_part::named, 0, false, false, false, -1, {val::sym, name}, {}};
    auto& mine = *static_cast<rows_met*>(self);
    find_name(mine, wanted);
    // Nothing tells the caller that the name is no column, and it may look elsewhere. A column
    // that cannot be read gives a type error instead, so it is not taken for a variable of the
    // same name.
    if (wanted.what != few_part::column && wanted.what != few_part::row_numbers) return std::nullopt;
    val column = value_of_name(mine, wanted);
    return column.is(val::none) ? q_err(Q_ERR_TYPE) : std::move(column).box();
}
