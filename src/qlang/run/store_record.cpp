// `t[i]:record` and `d[k]:record`, where d is a keyed table or has records under its keys: each field is written into its
// column, where that takes it as it is.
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

// A list has the fields in the order of the table's columns, but for records under keys, where it is an entry of its own.
bool store_record(tal_t* x, const q_out& at, const q_out& y) {
    const bool lists = x->type != TAL_DICT || tal_items(x)[0]->type == TAL_TABLE;
    const tal_t* const table = x->type == TAL_DICT ? tal_items(x)[1] : x;
    auto* const given = reinterpret_cast<tal_t*>(y.word);
    if (table->type != TAL_TABLE || y.word < val::boxed || is_row(y)) return false;
    const bool record = q_keys_of(y) && tal_items(given)[0]->type == TAL_SYM;
    const tal_t* const names = record ? tal_items(given)[0] : nullptr;
    tal_t* const values = record ? tal_items(given)[1] : given;
    const int64_t count = record ? names->len : lists ? tal_table_ncols(table) : 0;
    if (count < 2 - record || !is_collection(values) || values->len != count || count > most) return false;
    q_out cells[most];
    for (int64_t k = 0; k < count; ++k) cells[k] = other_item({values, k});
    return store_record(x, at, names, {cells, size_t(count)});
}
