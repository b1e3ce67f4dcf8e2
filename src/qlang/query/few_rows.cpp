// Queries of few rows, in memory: columns are compared with atoms item by item, and changed by plain verbs so, before a word
// would have begun. Other phrases run as their trees stand. What is more than that is left to the general way.
#include "ops/rows/gather.h"
#include "qlang/query/few_groups.h"
#include "qlang/query/scope.h"
#include "qlang/query/select.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/nodes.h"
#include "qlang/run/queries.h"
#include "qlang/run/register_items.h"
#include "qlang/run/short_vectors.h"
#include "qlang/values/items.h"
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

// Texts are read so, too, where there are any: what no rows have is the general way's matter.
bool is_column_of_texts(const tal_t* v) {
    const auto is_text = [](const tal_t* x) { return x && x->type == TAL_CHARV; };
    return v && v->type == TAL_LIST && v->len && !(v->attrs & ~TAL_ATTR_HAS_NULLS) &&
           std::all_of(tal_items(v), tal_items(v) + v->len, is_text);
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
    bool can_be_gathered() const { // without a look at what the columns have in them
        for (int64_t k = 0; k < tal_table_ncols(table); ++k) {
            const tal_t* const v = tal_table_get_col_idx(table, k);
            if (!is_plain_column(v) && !is_column_of_texts(v)) return false;
        }
        return !keys;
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

// Those rows of it that meet conditions.
class rows_met : public q_table_scope {
public:
    const few_table& table;
    int64_t row[few + 1], count = 0;
    bool read_texts = false; // which an aggregate may make one list of

    explicit rows_met(const few_table& t) : q_table_scope{column}, table(t) {}

    // False where a condition is more than a quiet phrase.
    bool meet(const tal_t* conditions) {
        if (!table.is_one() || !conditions || conditions->type != TAL_LIST) return false;
        uint8_t flags[few], more[few];
        std::fill_n(flags, table.rows, uint8_t(1));
        for (int64_t k = 0; k < conditions->len; ++k) {
            tal_t* const condition = tal_items(conditions)[k];
            if (compare_column(table, condition, more)) {
                for (int64_t i = 0; i < table.rows; ++i) flags[i] &= more[i];
                continue;
            }
            keep(flags);
            const val truth = q_value_of_tree(condition, *this);
            const tal_t* const met = q_plain_vector(truth.look());
            if (!met || met->type != TAL_B8 || met->len != count) return false;
            for (int64_t i = 0; i < count; ++i) flags[row[i]] = tal_data<uint8_t>(met)[i];
        }
        return keep(flags), true;
    }
    // Those, or what is left without them, of a table that can be gathered. Nothing where no texts are left of a column.
    std::optional<ref> whole() const {
        for (int64_t k = 0; !count && k < tal_table_ncols(table.table); ++k)
            if (tal_table_get_col_idx(table.table, k)->type == TAL_LIST) return std::nullopt;
        return map_columns(table.table, [this](tal_t* all) { return gather(all, row, count); });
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

private:
    void keep(const uint8_t* flags) {
        count = 0;
        for (int64_t i = 0; i < table.rows; ++i) row[count] = i, count += flags[i];
    }
    static std::optional<ref> column(q_table_scope* self, int64_t name) {
        auto& mine = *static_cast<rows_met*>(self);
        tal_t* const found = mine.table.column(name);
        if (!found && !q_names_rows(name)) return std::nullopt;
        if (!is_plain_column(found) && (!mine.count || !is_column_of_texts(found)))
            return q_err(Q_ERR_TYPE); // for others to read
        mine.read_texts |= found->type == TAL_LIST;
        return mine.count == mine.table.rows ? share(found) : gather(found, mine.row, mine.count);
    }
};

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

namespace {

// Names over phrases that each give an atom, or an item for each row; nothing for texts, which may be either.
std::optional<ref> select_few(rows_met& rows, tal_t* columns) {
    if (q_lacks_phrases(columns)) return std::nullopt;
    std::vector<ref> values;
    for (const ref& phrase : q_phrases_of(tal_dict_vals(columns))) {
        rows.read_texts = false;
        values.push_back(q_value_of_tree(phrase, rows).box());
        const tal_t* const v = values.back();
        if (!v || v->type <= -TAL_ENUM || v->type >= TAL_ENUM) return std::nullopt;
        const bool column = phrase->type == -TAL_SYM && rows.table.column(phrase->i64);
        const bool may_be_cell = v->type == TAL_LIST || v->type == TAL_CHARV || (v->type > 0 && rows.read_texts);
        if (may_be_cell && !column) return std::nullopt;
    }
    ref table = q_named_table(tal_dict_keys(columns), std::move(values));
    return table.failed() ? std::nullopt : std::optional(std::move(table));
}

// The same in groups: two tables, or for `exec sum n by k` two vectors.
std::optional<ref> ask_few_by(rows_met& rows, tal_t* by, tal_t* columns) {
    const bool named = by->type == TAL_DICT && columns->type == TAL_DICT;
    const bool one = by->type == -TAL_SYM && (columns->type == TAL_LIST || columns->type == -TAL_SYM);
    if (rows.table.keys || (!named && !one) || q_lacks_phrases(by) || q_lacks_phrases(columns)) return std::nullopt;
    const auto phrases_in = [&](tal_t* clause) {
        return named ? q_phrases_of(tal_dict_vals(clause)) : q_phrase_alone(clause);
    };
    const q_phrases key_phrases = phrases_in(by), phrases = phrases_in(columns);
    const q_source source{share(rows.table.table), 0, rows.table.rows};
    std::vector<ref> keys(key_phrases.size()), values(phrases.size());
    if (!q_by_few(phrases, key_phrases, {rows, source, rows.count}, keys, values)) return std::nullopt;
    const auto answer = [&](tal_t* clause, std::vector<ref>& all) {
        return named ? q_named_table(tal_dict_keys(clause), std::move(all)) : std::move(all[0]);
    };
    ref key = answer(by, keys), value = answer(columns, values);
    if (key.failed() || value.failed()) return std::nullopt;
    return tal_dict_new(std::move(key), std::move(value));
}

bool is_exec(const tal_t* by) { return by && q_is_empty_clause(by); }
bool is_select(const tal_t* by) { return by && by->type == -TAL_B8 && !by->i64; }

// Whose items a query answers as they are: the table's for `select from t`, a column's for `exec c from t`. Null for any
// other.
tal_t* answered_whole(const few_table& from, tal_t* const* args) {
    const tal_t *const by = args[2], *const columns = args[3];
    if (!from.is_one() || !columns) return nullptr;
    if (is_exec(by) && columns->type == -TAL_SYM) {
        tal_t* const column = from.column(columns->i64);
        return is_plain_column(column) ? column : nullptr;
    }
    return is_select(by) && q_is_empty_clause(columns) && from.can_be_gathered() ? from.table : nullptr;
}

} // namespace

std::optional<ref> q_select_few(tal_t* const* args, int64_t n) {
    tal_t* const columns = args[3];
    if (n != 4 || !columns) return std::nullopt;
    const few_table from(args[0]);
    if (!from.is_one()) return std::nullopt;
    rows_met rows(from);
    if (is_select(args[2]) && columns->type == TAL_DICT)
        return rows.meet(args[1]) ? select_few(rows, columns) : std::nullopt;
    if (args[2] && (args[2]->type == TAL_DICT || args[2]->type == -TAL_SYM))
        return rows.meet(args[1]) ? ask_few_by(rows, args[2], columns) : std::nullopt;
    if (is_exec(args[2]) && columns->type == TAL_LIST && columns->len) {
        ref value = rows.meet(args[1]) ? q_value_of_tree(columns, rows).box() : ref();
        return !value || q_type_is_empty_list(value) ? std::nullopt : std::optional(std::move(value));
    }
    tal_t* const whole = answered_whole(from, args);
    if (!whole) return std::nullopt;
    if (whole != from.table && q_is_empty_clause(args[1])) return share(whole);
    if (!rows.meet(args[1])) return std::nullopt;
    return whole == from.table ? rows.whole() : gather(whole, rows.row, rows.count);
}

namespace {

// The rows that a query answers as they are.
class rows_answered {
public:
    few_table from;
    tal_t* whole; // null for any other query
    rows_met rows;

    explicit rows_answered(tal_t* const* args) : from(args[0]), whole(answered_whole(from, args)), rows(from) {
        if (whole && !rows.meet(args[1])) whole = nullptr;
    }
    int64_t row_at(q_end end) const { return rows.row[end == q_end::first ? 0 : rows.count - 1]; }
};

val end_of_few(tal_t* const* args, q_end end) {
    if (!args[0]) return {};
    const rows_answered found(args);
    if (!found.whole) return {};
    if (end == q_end::count) return val::of(found.rows.count);
    if (!found.rows.count) return {};
    const int64_t row = found.row_at(end);
    return found.whole == found.from.table ? val(q_table_row_at(found.whole, row))
                                           : q_unboxed(q_item(found.whole, row));
}
int64_t end_row_of_few(tal_t* const* args, q_end end) {
    const rows_answered found(args);
    return found.whole == args[0] && found.rows.count ? found.row_at(end) : -1;
}

// One column of few rows, and what a phrase makes of it where conditions hold.
class column_change {
public:
    few_table table;
    tal_t* column = nullptr; // null where the query asks for more

    column_change(tal_t* value, tal_t* where, tal_t* by, tal_t* columns) : table(value), met(table) {
        if (!table.is_one() || columns->type != TAL_DICT || by->type != -TAL_B8 || by->i64) return;
        const tal_t *names = tal_items(columns)[0], *phrases = tal_items(columns)[1];
        if (names->type != TAL_SYM || names->len != 1 || phrases->type != TAL_LIST) return;
        tal_t* const old = tal_table_get_col(table.table, tal_sym_at(names, 0));
        if (!is_plain_column(old) || !met.meet(where) || !met.count) return;
        for (int64_t i = 0; i < met.count; ++i) {
            items[i] = value_in(table, tal_items(phrases)[0], met.row[i]);
            if (!items[i].word || -old->type != val::type_of(items[i].word)) return;
        }
        column = old;
    }
    bool write(tal_t* to) const {
        for (int64_t i = 0; i < met.count; ++i) {
            if (!takes_plain(to, items[i])) return false; // the first, as all are of one type
            write_plain(to, met.row[i], items[i]);
        }
        return true;
    }

private:
    rows_met met;
    q_out items[few];
};

} // namespace

static std::optional<ref> delete_few(tal_t* value, tal_t* where) {
    const few_table from(value);
    rows_met rows(from);
    if (!from.is_one() || !from.can_be_gathered() || !rows.meet(where) || !rows.count) return std::nullopt;
    return rows.turn_round(), rows.whole();
}

std::optional<ref> q_update_few(tal_t* value, tal_t* where, tal_t* by, tal_t* columns) {
    if (columns->type == TAL_SYM && !columns->len && !q_is_empty_clause(where)) return delete_few(value, where);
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
[[maybe_unused]] static const bool installed =
    (q_end_of_few = end_of_few, q_end_row_of_few = end_row_of_few, q_update_own = q_update_few_here, true);
