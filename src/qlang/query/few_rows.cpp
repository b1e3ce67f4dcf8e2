// Conditions on tables of few rows: a column compared with an atom is looked at item by item, before a word would have
// begun.
#include "ops/rows/gather.h"
#include "qlang/query/scope.h"
#include "qlang/query/select.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/nodes.h"
#include "qlang/run/whole_numbers.h"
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

// Which rows meet a condition; false where it is no such comparison.
bool compare_column(const tal_t* table, const tal_t* phrase, uint8_t* flags) {
    static const int64_t row_numbers = tal_sym_intern("i");
    const auto column_of = [table](const tal_t* x) {
        return x->type == -TAL_SYM && x->i64 != row_numbers ? tal_table_get_col(table, x->i64) : nullptr;
    };
    if (!phrase || phrase->type != TAL_LIST || phrase->len != 3) return false;
    tal_t *const verb = tal_items(phrase)[0], *const x = tal_items(phrase)[1], *const y = tal_items(phrase)[2];
    const q_op_row* word = verb && x && y ? q_registry_row_of(verb, 2) : nullptr;
    if (!word || !word->dyadic.op || !is_compare(*word->dyadic.op) || !q_quick(word)) return false;
    const tal_op op = *word->dyadic.op;
    const tal_t* const column = column_of(x);
    if (!is_plain_column(column) || (column->type == TAL_SYM && op != tal_op::eq && op != tal_op::ne)) return false;
    const bool is_name = y->type == -TAL_SYM, is_symbol = y->type == TAL_SYM && y->len == 1;
    if ((y->type >= 0 && !is_symbol) || (is_name && (y->i64 == row_numbers || column_of(y)))) return false;
    const ref named = is_name ? q_name_value(y->i64) : ref(); // what failed is told by who asks again
    const q_out wanted = is_symbol ? q_out{val::sym, tal_sym_at(y, 0)} : look_at(is_name ? named.get() : y);
    if (wanted.word >= val::boxed || wanted.word == val::f64 || -column->type != val::type_of(wanted.word)) return false;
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

} // namespace

bool q_scope::compare_few(const tal_t* phrase) {
    uint8_t flags[few], kept[few];
    if (q_query_plain || source.rows > few || !compare_column(source.value, phrase, flags)) return false;
    const row_set& now = rows();
    int64_t row[few];
    if (failed || now.failed() || now.count() > few) return false;
    now.numbers(0, now.count(), row);
    for (int64_t i = 0; i < now.count(); ++i) kept[i] = flags[row[i]];
    set_rows(now.keep(kept));
    return true;
}

std::optional<ref> q_select_few(tal_t* const* args, int64_t n) {
    tal_t *const table = args[0], *const conditions = args[1], *const by = args[2], *const columns = args[3];
    const bool few_rows = n == 4 && table->type == TAL_TABLE && !table->word[0] && !table->word[1] && !q_query_plain &&
                          conditions && conditions->type == TAL_LIST && conditions->len && by && columns &&
                          tal_table_nrows(table) <= few;
    if (!few_rows) return std::nullopt;
    const bool one_column = columns->type == -TAL_SYM && q_is_empty_clause(by);
    const bool whole = by->type == -TAL_B8 && !by->i64 && q_is_empty_clause(columns);
    tal_t* const column = one_column ? tal_table_get_col(table, columns->i64) : nullptr;
    if (!whole && !is_plain_column(column)) return std::nullopt;
    for (int64_t k = 0; whole && k < tal_table_ncols(table); ++k)
        if (!is_plain_column(tal_table_get_col_idx(table, k))) return std::nullopt;
    const int64_t rows = tal_table_nrows(table);
    uint8_t flags[few], more[few];
    for (int64_t k = 0; k < conditions->len; ++k) {
        if (!compare_column(table, tal_items(conditions)[k], k ? more : flags)) return std::nullopt;
        for (int64_t i = 0; k && i < rows; ++i) flags[i] &= more[i];
    }
    int64_t row[few], met = 0;
    for (int64_t i = 0; i < rows; ++i) row[met] = i, met += flags[i];
    if (one_column) return gather(column, row, met);
    return q_table_map_cols(table, [&](tal_t* all) { return gather(all, row, met); });
}
