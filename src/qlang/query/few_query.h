// Queries of few rows, taken apart once for each table's names, and the rows that meet their conditions.
#pragma once

#include "ops/rows/gather.h"
#include "qlang/query/few_phrases.h"
#include "qlang/query/scope.h"
#include "qlang/run/queries.h"

inline bool is_plain_column(const tal_t* v) { // of items of one width in their order: else words and engine know better
    constexpr uint8_t marks = uint8_t(~(TAL_ATTR_HAS_NULLS | TAL_ATTR_NOREF));
    return v && uint8_t(v->type - 1) < TAL_TIME &&
           !(v->attrs & marks & (v->type == TAL_SYM ? ~TAL_ATTR_SYM_WIDTH : 0xff));
}

// A table in memory that has few rows; its keys are columns like the others, before them.
class few_table {
public:
    static constexpr int64_t most = 64, most_columns = 16;

    tal_t *const value, *keys = nullptr, *table = nullptr;
    int64_t rows = -1;

    explicit few_table(tal_t* x) : value(x) {
        const auto in_memory = [](const tal_t* t) { return t->type == TAL_TABLE && !t->word[0] && !t->word[1]; };
        const bool keyed = x->type == TAL_DICT && in_memory(halves(x)[0]) && !x->attrs;
        table = keyed ? halves(x)[1] : x;
        keys = keyed ? halves(x)[0] : nullptr;
        if (!in_memory(table) || q_query_plain || count() > most_columns) return;
        const tal_t *const columns = halves(keyed ? keys : table)[1], *const first = tal_list_get(columns, 0);
        const int64_t n = first && is_collection(first) ? first->len : tal_table_nrows(keyed ? keys : table);
        if (n <= most) rows = n;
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
        return tal_items(halves(half)[1])[place < first ? place : place - first];
    }
    std::span<const int64_t> names(const tal_t* half) const {
        const tal_t* const all = names_of(half);
        return {tal_data<int64_t>(all), size_t(all->len)};
    }
    bool can_be_gathered() const; // without a look at what the columns have in them

private:
    static tal_t* const* halves(const tal_t* x) { return reinterpret_cast<tal_t* const*>(x + 1); }
    static tal_t* names_of(const tal_t* t) { return halves(t)[0]; }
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
    int8_t changed[few_phrases::most_phrases]; // the columns that an update names; -1 for new ones
    uint16_t by_atoms = 0;                     // a bit for each of those that asks for nothing but verbs

    few_query(const few_clauses& asked, const few_table& table, few_names& names);
    bool is_for(const few_table& table) const;
    bool has_one_test() const { return one_test; }
    // Whether the first column that an update names gets what a verb makes of that and a constant, as in `n:n+1`.
    bool adds_to_itself() const {
        const few_part &own = phrases.first(columns_from), &more = phrases.second(columns_from);
        return phrases.size(columns_from) == 3 && own.what == few_part::column && more.what == few_part::constant &&
               own.place == key_count + changed[0];
    }
    // `exec c from t where d<x`, which has one test: the items of c. Nothing where it takes more.
    val items_met(const few_table& table, q_locals_now locals) const;

private:
    static kind kind_of(const few_clauses& clauses);
    bool take_apart(few_names& names);
    bool is_one_test() const;

    bool one_test; // of a column beside a number or name, for the items of another
    int8_t key_count, column_count;
    int64_t column_names[few_table::most_columns];
};

// The rows of a table that meet a query's conditions, whose columns its phrases name.
class rows_met : public few_names {
public:
    const few_table& table;
    int64_t row[few_table::most + 1], count;
    bool read_texts = false; // which an aggregate may make one list of
    bool as_atoms = false;   // columns are read so, where there is but one row

    // Names that are no columns are those of the code that the query stands in, or what they mean where evaluation stands.
    explicit rows_met(const few_table& t, const query_node* code = nullptr, q_locals_now locals = {});

    bool meet(const few_query& query); // false where a condition is more than a quiet phrase
    // Those, or what is left without them, of a table that can be gathered. Nothing where no texts are left of a column.
    ref whole() const;
    void turn_round();
    static val item_at(tal_t* column, int64_t row);
    // What is kept beside the code: the query taken apart, and the names of its columns and keys. Null without any code.
    ref* kept(int place) const { return code ? &owner(tal_items(code->known)[place]) : nullptr; }
    ref at_rows(tal_t* column) const { return count == table.rows ? share(column) : gather(column, row, count); }

private:
    bool meet(const few_phrases& phrases, int k);
    bool ask(const few_part& column, const few_part& word, const val& y); // a word with a column and y
    bool keep(const val& truth);                                          // of each row that is left
    // False where the other side is no atom of the column's type; with floats also where some are nearly equal, or null.
    bool compare(const tal_t* column, const few_part& verb, const val_out& y);
    bool compare_reals(const tal_t* column, tal_op op, const val_out& y);
    static bool find_name(few_names& self, few_part& name);
    static val value_of_name(few_names& self, const few_part& name);
    static val_out look_at_name(few_names& self, const few_part& name);
    static std::optional<ref> column_named(q_table_scope* self, int64_t name);
    val read(tal_t* column);
    val end_item(tal_t* column, bool first); // which no rows have

    const query_node* const code;
    const q_locals_now locals;
};
