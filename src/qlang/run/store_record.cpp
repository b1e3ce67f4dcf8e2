// `t[i]:record` and `d[k]:record`, where d is a keyed table or has records under its keys: each field is written into its
// column, where that takes it as it is.
#include <algorithm>
#include <cstring>

#include "qlang/run/register_items.h"

using namespace on_registers;

namespace {

constexpr int64_t most = 16;

// A text in the place of a text.
bool takes_alike(const tal_t* column, int64_t i, const q_out& x) {
    const auto* y = reinterpret_cast<const tal_t*>(x.word);
    const auto is_text = [](const tal_t* v) { return v && v->type == TAL_CHARV; };
    return x.word >= val::boxed && held_alone(column, TAL_LIST) && is_text(y) && is_text(tal_items(column)[i]);
}

} // namespace

bool store_record(tal_t* x, const q_out& at, const tal_t* names, std::span<const q_out> cells) {
    const bool has_keys = x->type == TAL_DICT;
    const tal_t* const table = has_keys ? whole<tal_t*>(x)[1] : x;
    if (table->type != TAL_TABLE || !is_one(at) || cells.size() > most || !has_own_rows(x)) return false;
    const int64_t row = has_keys ? row_under(x, at) : at.word == val::i64 ? at.payload : -1;
    if (row == -1 && has_keys) return q_add_keyed_row(x, at, names, cells.data());
    tal_t* columns[most];
    for (size_t k = 0; k < cells.size(); ++k) {
        const int64_t name = names ? tal_sym_at(names, int64_t(k)) : tal_table_col_name(table, int64_t(k));
        tal_t* const column = columns[k] = q_column_of(table, {val::sym, name});
        if (!column || uint64_t(row) >= uint64_t(column->len)) return false;
        if (!takes_plain(column, cells[k]) && !takes_alike(column, row, cells[k])) return false;
        if (std::find(columns, columns + k, column) != columns + k) return false; // the same name again
    }
    for (size_t k = 0; k < cells.size(); ++k) {
        const q_out& cell = cells[k];
        if (cell.word < val::boxed) write_plain(columns[k], row, cell);
        else owner(tal_items(columns[k])[row]) = share(reinterpret_cast<tal_t*>(cell.word));
    }
    return true;
}

// One row of a table over another: what marks the column has been true of it before.
static bool move_row(tal_t* table, int64_t from, int64_t to) {
    const std::span columns(tal_items(tal_items(table)[1]), size_t(tal_table_ncols(table)));
    const auto is_plain = [&](const tal_t* column) {
        constexpr uint64_t looked_at = tal_middle_without(~(TAL_ATTR_HAS_NULLS | TAL_ATTR_SYM_WIDTH));
        return (tal_middle(column) & looked_at) == tal_held_once && column->type > 0 && column->type <= TAL_TIME &&
               uint64_t(std::max(from, to)) < uint64_t(column->len);
    };
    if (!has_own_rows(table) || !std::ranges::all_of(columns, is_plain)) return false;
    for (tal_t* const column : columns) {
        const int64_t width = tal_width(column);
        char* const items = whole<char>(column);
        if (width == sizeof(int64_t)) std::memcpy(items + to * width, items + from * width, sizeof(int64_t));
        else std::memcpy(items + to * width, items + from * width, size_t(width));
    }
    return true;
}
// The same for a row of such a table that has not been made a record.
static bool store_row(tal_t* x, const q_out& at, const q_out& row) {
    tal_t* const* const from = tal_items(table_of(row));
    const tal_t* const table = x->type == TAL_DICT ? tal_items(x)[1] : x;
    if (x == table_of(row) && at.word == val::i64 && move_row(x, row.payload, at.payload)) return true;
    const std::span columns(tal_items(from[1]), size_t(from[1]->len));
    if (columns.size() > most || !tal_equal(from[0], tal_items(table)[0])) return false;
    q_out cells[most];
    std::ranges::transform(columns, cells, [&row](tal_t* column) { return other_item({column, row.payload}); });
    return store_record(x, at, nullptr, {cells, columns.size()});
}

// A list has the fields in the order of the table's columns, but for records under keys, where it is an entry of its own.
bool store_record(tal_t* x, const q_out& at, const q_out& y) {
    const bool lists = x->type != TAL_DICT || tal_items(x)[0]->type == TAL_TABLE;
    const tal_t* const table = x->type == TAL_DICT ? tal_items(x)[1] : x;
    auto* const given = reinterpret_cast<tal_t*>(y.word);
    if (table->type != TAL_TABLE || y.word < val::boxed) return false;
    if (is_row(y)) return store_row(x, at, y);
    const bool record = q_keys_of(y) && tal_items(given)[0]->type == TAL_SYM;
    const tal_t* const names = record ? tal_items(given)[0] : nullptr;
    tal_t* const values = record ? tal_items(given)[1] : given;
    const int64_t count = record ? names->len : lists ? tal_table_ncols(table) : 0;
    if (count < 2 - record || !is_collection(values) || values->len != count || count > most) return false;
    q_out cells[most];
    for (int64_t k = 0; k < count; ++k) cells[k] = other_item({values, k});
    return store_record(x, at, names, {cells, size_t(count)});
}
