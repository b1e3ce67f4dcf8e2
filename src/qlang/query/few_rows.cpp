// Conditions on tables of few rows: a column compared with an atom is looked at item by item, before a word would have
// begun.
#include "qlang/query/scope.h"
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

} // namespace

std::optional<failure> q_scope::compare_few(tal_t* const* item) {
    if (source.rows > few || !item[0] || !item[1] || !item[2] || item[1]->type != -TAL_SYM) return std::nullopt;
    const q_op_row* word = q_registry_row_of(item[0], 2);
    if (!word || !word->dyadic.op || !is_compare(*word->dyadic.op) || !q_quick(word)) return std::nullopt;
    const tal_op op = *word->dyadic.op;
    tal_t *const column = source.has(item[1]->i64) ? tal_table_get_col(source.value, item[1]->i64) : nullptr,
                 *y = item[2];
    if (!is_plain_column(column) || (column->type == TAL_SYM && op != tal_op::eq && op != tal_op::ne))
        return std::nullopt;
    const bool is_name = y->type == -TAL_SYM, is_symbol = y->type == TAL_SYM && y->len == 1;
    if ((y->type >= 0 && !is_symbol) || (is_name && source.has(y->i64))) return std::nullopt;
    const ref named = is_name ? eval(y) : ref();
    if (is_name && named.failed()) return named.share();
    const q_out wanted = is_symbol ? q_out{val::sym, tal_sym_at(y, 0)} : look_at(is_name ? named.get() : y);
    if (wanted.word >= val::boxed || wanted.word == val::f64 || -column->type != val::type_of(wanted.word))
        return std::nullopt;

    const row_set& now = rows();
    const int64_t n = now.count();
    int64_t row[few];
    uint8_t flags[few];
    if (failed || now.failed() || n > few) return std::nullopt;
    now.numbers(0, n, row);
    const int64_t like = wanted.payload;
    if (column->type == TAL_SYM) {
        compare(op, like, n, flags, [&](int64_t i) { return tal_sym_at(column, row[i]); });
    } else {
        with_width(tal_width(column), [&]<class Item>(type_tag<Item>) {
            if constexpr (std::is_integral_v<Item>) {
                using item = std::conditional_t<sizeof(Item) == 1, uint8_t, std::make_signed_t<Item>>;
                compare(op, like, n, flags, [&](int64_t i) { return int64_t(tal_data<item>(column)[row[i]]); });
            }
        });
    }
    set_rows(now.keep(flags));
    return failure();
}
