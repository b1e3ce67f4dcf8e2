// Queries of few rows: where a column is compared with an atom, and changed by plain verbs, that is done item by item,
// before a word would have begun.
#include "ops/rows/gather.h"
#include "qlang/query/scope.h"
#include "qlang/query/select.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/nodes.h"
#include "qlang/run/register_items.h"
#include "qlang/values/word_row.h"
#include "vec/sym.h"

namespace {

constexpr int64_t few = 64;

// Where the rows have anything but items of one width in their order, words and engine know better.
bool is_plain_column(const tal_t* v) {
    constexpr uint8_t marks = uint8_t(~(TAL_ATTR_HAS_NULLS | TAL_ATTR_NOREF));
    return v && v->type > TAL_LIST && v->type < TAL_ENUM && !tal_is_slice(v) &&
           !(v->attrs & marks & (v->type == TAL_SYM ? ~TAL_ATTR_SYM_WIDTH : 0xff));
}

template <class Get>
void compare(tal_op op, int64_t y, int64_t n, uint8_t* flags, Get&& item) {
    const auto each = [&](auto&& holds) {
        for (int64_t i = 0; i < n; ++i) flags[i] = holds(item(i), y);
    };
    switch (op) {
    case tal_op::eq: return each(std::equal_to<int64_t>());
    case tal_op::ne: return each(std::not_equal_to<int64_t>());
    case tal_op::lt: return each(std::less<int64_t>());
    case tal_op::le: return each(std::less_equal<int64_t>());
    case tal_op::gt: return each(std::greater<int64_t>());
    default: return each(std::greater_equal<int64_t>());
    }
}

// A table in memory that has few rows; its keys are columns like the others.
class few_table {
public:
    tal_t *keys = nullptr, *table = nullptr;
    int64_t rows = -1;

    explicit few_table(tal_t* x) {
        const auto in_memory = [](const tal_t* t) { return t->type == TAL_TABLE && !t->word[0] && !t->word[1]; };
        const bool keyed = x->type == TAL_DICT && in_memory(tal_items(x)[0]) && !x->attrs;
        table = keyed ? tal_items(x)[1] : x;
        keys = keyed ? tal_items(x)[0] : nullptr;
        if (in_memory(table) && tal_table_nrows(table) <= few && !q_query_plain) rows = tal_table_nrows(table);
    }
    bool is_one() const { return rows >= 0; }
    tal_t* column(int64_t name) const {
        if (q_names_rows(name)) return nullptr;
        tal_t* found = keys ? tal_table_get_col(keys, name) : nullptr;
        return found ? found : tal_table_get_col(table, name);
    }
    // An atom that a phrase names or has in it; nothing for any other value. What fails is told by who asks again.
    q_out atom(tal_t* phrase) const {
        if (phrase->type == TAL_SYM && phrase->len == 1) return {val::sym, tal_sym_at(phrase, 0)};
        if (phrase->type >= 0) return {};
        const bool is_name = phrase->type == -TAL_SYM;
        if (is_name && (q_names_rows(phrase->i64) || column(phrase->i64))) return {};
        const ref named = is_name ? q_name_value(phrase->i64) : ref();
        const q_out x = look_at(is_name ? named.get() : phrase);
        return x.word < val::boxed ? x : q_out{};
    }
};

// The verb of a phrase with two arguments that is quick with atoms; null for any other.
const q_op_row* verb_of(const tal_t* phrase) {
    if (!phrase || phrase->type != TAL_LIST || phrase->len != 3) return nullptr;
    tal_t** const part = tal_items(phrase);
    const q_op_row* word = part[0] && part[1] && part[2] ? q_registry_row_of(part[0], 2) : nullptr;
    return word && word->dyadic.op && q_quick(word) ? word : nullptr;
}

// Which rows meet a condition; false where it is no such comparison.
bool compare_column(const few_table& rows, const tal_t* phrase, uint8_t* flags) {
    const q_op_row* const word = verb_of(phrase);
    if (!word || !is_compare(*word->dyadic.op) || tal_items(phrase)[1]->type != -TAL_SYM) return false;
    const tal_op op = *word->dyadic.op;
    const tal_t* const column = rows.column(tal_items(phrase)[1]->i64);
    if (!is_plain_column(column) || (column->type == TAL_SYM && op != tal_op::eq && op != tal_op::ne)) return false;
    const q_out wanted = rows.atom(tal_items(phrase)[2]);
    if (!wanted.word || wanted.word == val::f64 || -column->type != val::type_of(wanted.word)) return false;
    const int64_t n = column->len, like = wanted.payload;
    if (column->type == TAL_SYM) {
        compare(op, like, n, flags, [column](int64_t i) { return tal_sym_at(column, i); });
    } else {
        with_width(tal_width(column), [&]<class Item>(type_tag<Item>) {
            if constexpr (std::is_integral_v<Item>) {
                using item = std::conditional_t<sizeof(Item) == 1, uint8_t, std::make_signed_t<Item>>;
                const item* items = tal_data<item>(column);
                compare(op, like, n, flags, [items](int64_t i) { return int64_t(items[i]); });
            }
        });
    }
    return true;
}

// The rows that meet all conditions; false where one of them is another kind.
bool meet(const few_table& rows, const tal_t* conditions, int64_t* row, int64_t* met) {
    if (!rows.is_one() || !conditions || conditions->type != TAL_LIST || !conditions->len) return false;
    uint8_t flags[few], more[few];
    for (int64_t k = 0; k < conditions->len; ++k) {
        if (!compare_column(rows, tal_items(conditions)[k], k ? more : flags)) return false;
        for (int64_t i = 0; k && i < rows.rows; ++i) flags[i] &= more[i];
    }
    *met = 0;
    for (int64_t i = 0; i < rows.rows; ++i) row[*met] = i, *met += flags[i];
    return true;
}

// What a phrase of columns, atoms and plain verbs comes to in a row; nothing for any other.
q_out value_in(const few_table& rows, tal_t* phrase, int64_t row) {
    if (!phrase) return {};
    if (const q_op_row* word = verb_of(phrase)) {
        const q_out y = value_in(rows, tal_items(phrase)[2], row);
        const q_out x = y.word ? value_in(rows, tal_items(phrase)[1], row) : y;
        val out;
        return x.word && q_quick(word)->fn(val(x), val(y), out) ? q_out(std::move(out)) : q_out{};
    }
    tal_t* const column = phrase->type == -TAL_SYM ? rows.column(phrase->i64) : nullptr;
    return column ? on_registers::other_item({column, row}) : rows.atom(phrase);
}

} // namespace

bool q_scope::compare_few(const tal_t* phrase) {
    uint8_t flags[few], kept[few];
    const few_table table(source.value);
    if (!table.is_one() || !compare_column(table, phrase, flags)) return false;
    const row_set& now = rows();
    int64_t row[few];
    if (failed || now.failed() || now.count() > few) return false;
    if (!now.count()) return true; // columns keep their marks, as with any other condition
    now.numbers(0, now.count(), row);
    for (int64_t i = 0; i < now.count(); ++i) kept[i] = flags[row[i]];
    set_rows(now.keep(kept));
    return true;
}

std::optional<ref> q_select_few(tal_t* const* args, int64_t n) {
    tal_t *const by = args[2], *const columns = args[3];
    if (n != 4 || !by || !columns) return std::nullopt;
    const few_table from(args[0]);
    const bool one_column = columns->type == -TAL_SYM && q_is_empty_clause(by);
    const bool whole = by->type == -TAL_B8 && !by->i64 && q_is_empty_clause(columns) && !from.keys;
    if (!from.is_one() || (!whole && !one_column)) return std::nullopt;
    tal_t* const column = one_column ? from.column(columns->i64) : nullptr;
    if (one_column && !is_plain_column(column)) return std::nullopt;
    for (int64_t k = 0; whole && k < tal_table_ncols(from.table); ++k)
        if (!is_plain_column(tal_table_get_col_idx(from.table, k))) return std::nullopt;
    int64_t row[few + 1], met;
    if (!meet(from, args[1], row, &met)) return std::nullopt;
    if (one_column) return gather(column, row, met);
    return map_columns(from.table, [&](tal_t* all) { return gather(all, row, met); });
}

namespace {

// One column of few rows, and what a phrase makes of it where conditions hold.
class column_change {
public:
    few_table table;
    tal_t* column = nullptr; // null where the query asks for more

    column_change(tal_t* value, tal_t* where, tal_t* by, tal_t* columns) : table(value) {
        if (!table.is_one() || columns->type != TAL_DICT || by->type != -TAL_B8 || by->i64) return;
        const tal_t *names = tal_items(columns)[0], *phrases = tal_items(columns)[1];
        if (names->type != TAL_SYM || names->len != 1 || phrases->type != TAL_LIST) return;
        tal_t* const old = tal_table_get_col(table.table, tal_sym_at(names, 0));
        if (!is_plain_column(old) || !meet(table, where, row, &met) || !met) return;
        for (int64_t i = 0; i < met; ++i) {
            items[i] = value_in(table, tal_items(phrases)[0], row[i]);
            if (!items[i].word || -old->type != val::type_of(items[i].word)) return;
        }
        column = old;
    }
    bool write(tal_t* to) const {
        for (int64_t i = 0; i < met; ++i) {
            if (!takes_plain(to, items[i])) return false; // the first, as all are of one type
            write_plain(to, row[i], items[i]);
        }
        return true;
    }

private:
    int64_t row[few + 1], met = 0;
    q_out items[few];
};

} // namespace

std::optional<ref> q_update_few(tal_t* value, tal_t* where, tal_t* by, tal_t* columns) {
    const column_change change(value, where, by, columns);
    const ref column = change.column ? tal_cow(share(change.column)) : ref();
    if (!column || column.failed() || !change.write(column)) return std::nullopt;
    ref table =
        map_columns(change.table.table, [&](tal_t* old) { return old == change.column ? column.share() : share(old); });
    if (!change.table.keys || table.failed()) return table;
    return tal_dict_new(share(change.table.keys), std::move(table));
}

bool q_update_few_here(tal_t* value, tal_t* where, tal_t* by, tal_t* columns) {
    if (value->rc != 1) return false;
    const column_change change(value, where, by, columns);
    tal_t* const table = change.table.table;
    return change.column && table->rc == 1 && tal_items(table)[1]->rc == 1 && change.write(change.column);
}
