#include "qlang/run/short_tables.h"

#include <algorithm>

#include "qlang/run/register_items.h"
#include "qlang/run/short_vectors.h"

using on_registers::whole;

namespace {

constexpr int64_t most_columns = 16;

struct table_names {
    int64_t all[most_columns];
    int64_t count = 0;

    void add(const tal_t* table) {
        const tal_t* const names = whole<tal_t*>(table)[0];
        std::copy_n(whole<int64_t>(names), names->len, all + count);
        count += names->len;
    }
};

std::span<tal_t*> columns_of(const tal_t* table) {
    tal_t* const columns = whole<tal_t*>(table)[1];
    return {whole<tal_t*>(columns), size_t(columns->len)};
}

// Whether the table has these names and nobody else holds it, so that its columns may be others.
bool gives_way(const tal_t* table, const table_names& names) {
    if (!table || table->type != TAL_TABLE || !has_own_rows(table)) return false;
    const tal_t* const held = whole<tal_t*>(table)[0];
    return held->len == names.count && std::equal(names.all, names.all + names.count, whole<int64_t>(held));
}

bool fill(ref& room, const table_names& names, std::span<ref> columns) {
    if (gives_way(room, names)) {
        const std::span<tal_t*> old = columns_of(room);
        for (size_t k = 0; k < columns.size(); ++k) std::swap(owner(old[k]), columns[k]);
        return true;
    }
    ref table = tal_table_new(names.count);
    for (int64_t k = 0; k < names.count && !table.failed(); ++k)
        table = tal_table_add_col(std::move(table), names.all[k], columns[size_t(k)]);
    return !table.failed() && (room = std::move(table), true);
}

bool is_in_memory(const tal_t* table) { return table->type == TAL_TABLE && !table->word[0] && !table->word[1]; }

} // namespace

bool q_short_table(const tal_t* names, std::span<ref> columns, ref& room) {
    table_names all;
    for (; all.count < names->len; ++all.count) all.all[all.count] = tal_sym_at(names, all.count);
    return fill(room, all, columns);
}

bool q_short_lookup(const val_out& x, const val_out& y, ref& room) {
    const auto *const left = reinterpret_cast<const tal_t*>(x.word), *const right =
                                                                         reinterpret_cast<const tal_t*>(y.word);
    if (x.word < val::boxed || y.word < val::boxed || on_registers::is_row(x) || on_registers::is_row(y)) return false;
    if (!is_in_memory(left) || !on_registers::has_keyed_rows(right) || right->attrs) return false;
    const tal_t *const keys = whole<tal_t*>(right)[0], *const values = whole<tal_t*>(right)[1];
    if (!is_in_memory(keys) || !is_in_memory(values) || columns_of(keys).size() != 1) return false;
    const std::span mine = columns_of(left), theirs = columns_of(values);
    if (mine.size() + theirs.size() > most_columns || theirs.empty()) return false;

    tal_t* const sought = q_column_of(left, {val::sym, *whole<int64_t>(whole<tal_t*>(keys)[0])});
    const auto is_plain = [](const tal_t* v) { return tal_is_vector(v) && v->type <= TAL_TIME && !tal_is_slice(v); };
    const int64_t rows = sought && is_plain(sought) ? sought->len : 0;
    if (!rows || rows > few_items || !std::ranges::all_of(mine, is_plain)) return false;
    int64_t row[few_items];
    for (int64_t i = 0; i < rows; ++i)
        if ((row[i] = q_near_entry_of(columns_of(keys)[0], on_registers::other_item({sought, i}))) == -2) return false;

    table_names names;
    names.add(left), names.add(values);
    for (int64_t k = int64_t(mine.size()); k < names.count; ++k)
        if (std::find(names.all, names.all + mine.size(), names.all[k]) != names.all + mine.size()) return false;
    const bool over = gives_way(room, names);
    ref columns[most_columns];
    for (size_t k = 0; k < theirs.size(); ++k) {
        const tal_t* const from = theirs[k];
        const val::kind kind = is_plain(from) ? val::kind_of(-from->type) : val::none;
        const val_out null = kind ? q_null_of(from) : val_out{};
        if (!null.word || !middle_for_items[kind]) return false;
        tal_t* const old = over ? columns_of(room)[mine.size() + k] : nullptr;
        ref& column = columns[mine.size() + k];
        column = old && takes_plain(old, null) && old->len == rows ? share(old) : tal_column_new(from->type, rows);
        if (column.failed()) return false;
    }
    for (size_t k = 0; k < mine.size(); ++k) columns[k] = share(mine[k]);
    for (size_t k = 0; k < theirs.size(); ++k) {
        tal_t* const to = columns[mine.size() + k];
        const val_out null = q_null_of(theirs[k]);
        to->attrs &= uint8_t(~TAL_ATTR_HAS_NULLS);
        for (int64_t i = 0; i < rows; ++i)
            write_plain(to, i, row[i] < 0 ? null : on_registers::other_item({theirs[k], row[i]}));
    }
    return fill(room, names, {columns, size_t(names.count)});
}
