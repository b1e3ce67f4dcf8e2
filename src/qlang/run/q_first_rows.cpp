// `10#`price xdesc t`: where a few rows of an order are all that is wanted, the others need no order.
#include "ops/keys/key_column.h"
#include "ops/order/sort.h"
#include "qlang/run/q_code.h"
#include "qlang/run/q_eval.h"
#include "qlang/run/q_index.h"
#include "qlang/values/q_registry.h"
#include "qlang/values/q_table.h"

namespace {

constexpr int64_t worth_it = 4096; // rows

// The first n rows of a table ordered by columns; nothing where sorting it all is as good, or something is wrong.
std::optional<ref> first_rows(tal_t* names, tal_t* table, bool descending, int64_t n) {
    // A full sort is used for small tables and for large shares of one: n = 10 needs at least 4096
    // rows, n = 1000 needs 8000. A table that passes has more rows than n, so `#` would never have
    // to repeat rows here.
    if (!q_type_is_table(table) || tal_table_nrows(table) < std::max(worth_it, 8 * n)) return std::nullopt;
    const int64_t count = names->type == -TAL_SYM ? 1 : names->type == TAL_SYM ? names->len : 0;
    if (count < 1 || count > key_limit) return std::nullopt;
    tal_t* columns[key_limit];
    uint8_t down[key_limit];
    for (int64_t k = 0; k < count; ++k) {
        columns[k] = tal_table_get_col(table, names->type < 0 ? names->i64 : tal_sym_at(names, k));
        down[k] = descending;
        // A missing or unsuitable column is left to the full sort, so the user gets that verb's
        // own answer or error.
        if (!columns[k] || !tal_is_vector(columns[k])) return std::nullopt;
    }
    ref rows = tal_topk_indices(columns, down, nullptr, int(count), tal_table_nrows(table), n);
    if (rows.failed()) return std::nullopt;
    tal_t* path = rows;
    return q_index_at(table, &path, 1);
}

} // namespace

// Reads kids[1] and kids[2] at once, so n must be a call with two arguments. The count must be a
// constant above zero, because a negative one takes from the end.
bool q_is_first_rows(const q_node& n) {
    const auto calls = [](const q_node& call, std::string_view word) {
        return call.value && call.value == q_registry_lookup_name(word, 2);
    };
    const q_node &count = *n.kids[1], &order = *n.kids[2];
    if (count.kind != Q_RUN_CONST || count.value->type != -TAL_I64 || count.value->i64 <= 0) return false;
    return order.run == run::apply && order.count == 3 && !order.flags &&
           (calls(order, "xasc") || calls(order, "xdesc")) && (calls(n, "#") || calls(n, "sublist"));
}

q_out run::first_rows(const q_node& self, tal_t** locals) {
    const q_node& order = *self.kids[2];
    // The table runs before the column names, as q evaluates arguments from right to left.
    val table = q_run(*order.kids[2], locals);
    if (table.failed()) return table;
    val names = q_run(*order.kids[1], locals);
    if (names.failed()) return names;
    const ref x = std::move(names).box(), y = std::move(table).box();
    tal_t* count = self.kids[1]->value;
    // When the shortcut declines, the sort and the take below reuse x and y, so neither operand is
    // evaluated twice.
    if (std::optional<ref> rows = ::first_rows(x, y, order.value == q_registry_lookup_name("xdesc", 2), count->i64))
        return val(std::move(*rows));
    tal_t* args[] = {x, y};
    const ref sorted = q_apply_row(order.value, order.row, args, 2);
    if (sorted.failed()) return val(sorted.share());
    tal_t* taken[] = {count, sorted};
    return val(q_apply_row(self.value, self.row, taken, 2));
}
