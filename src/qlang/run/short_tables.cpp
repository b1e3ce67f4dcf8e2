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
bool has_plain_items(const tal_t* column) {
    return column && tal_is_vector(column) && column->type <= TAL_TIME && !tal_is_slice(column);
}

// Where each of these items lies among keys, -1 for none. False where that takes a whole search.
bool find_rows(const tal_t* keys, tal_t* items, int64_t* rows) {
    for (int64_t i = 0; i < items->len; ++i)
        if ((rows[i] = q_near_entry_of(keys, on_registers::other_item({items, i}))) == -2) return false;
    return true;
}

// Whether items of this column are written into the other as they are.
bool fits(const tal_t* column, const tal_t* items, int64_t rows) {
    return column->len == rows && takes_plain(column, q_null_of(items));
}
void pick(tal_t* to, tal_t* from, const int64_t* rows) {
    const val_out null = q_null_of(from);
    to->attrs &= uint8_t(~TAL_ATTR_HAS_NULLS);
    for (int64_t i = 0; i < to->len; ++i)
        write_plain(to, i, rows[i] < 0 ? null : on_registers::other_item({from, rows[i]}));
}

} // namespace

bool q_short_table(const tal_t* names, std::span<ref> columns, ref& room) {
    table_names all;
    for (; all.count < names->len; ++all.count) all.all[all.count] = tal_sym_at(names, all.count);
    return fill(room, all, columns);
}

bool q_short_lookup(const val_out& x, const val_out& y, ref& room) {
    const auto* const left = reinterpret_cast<const tal_t*>(x.word);
    const auto* const right = reinterpret_cast<const tal_t*>(y.word);
    if (x.word < val::boxed || y.word < val::boxed || on_registers::is_row(x) || on_registers::is_row(y)) return false;
    if (!is_in_memory(left) || !on_registers::has_keyed_rows(right) || right->attrs) return false;
    const tal_t *const keys = whole<tal_t*>(right)[0], *const values = whole<tal_t*>(right)[1];
    if (!is_in_memory(keys) || !is_in_memory(values) || columns_of(keys).size() != 1) return false;
    const std::span mine = columns_of(left), theirs = columns_of(values);
    const size_t count = mine.size(), all = count + theirs.size();
    if (all > most_columns || theirs.empty() || !std::ranges::all_of(mine, has_plain_items)) return false;

    tal_t* const sought = q_column_of(left, {val::sym, *whole<int64_t>(whole<tal_t*>(keys)[0])});
    int64_t rows[few_items];
    if (!sought || !sought->len || sought->len > few_items || !find_rows(columns_of(keys)[0], sought, rows))
        return false;
    table_names names;
    names.add(left), names.add(values);
    const std::span own(names.all, count), other(names.all + count, theirs.size());
    if (std::ranges::find_first_of(own, other) != own.end()) return false; // the same name in both

    const bool has_room = gives_way(room, names);
    const auto old = [&](size_t k) { return has_room ? columns_of(room)[count + k] : nullptr; };
    bool over = has_room;
    for (size_t k = 0; k < theirs.size(); ++k) {
        if (!has_plain_items(theirs[k]) || !middle_for_items[val::kind_of(-theirs[k]->type)]) return false;
        over = over && fits(old(k), theirs[k], sought->len);
    }
    ref columns[most_columns];
    std::ranges::transform(mine, columns, [](tal_t* column) { return share(column); });
    for (size_t k = 0; k < theirs.size(); ++k) {
        ref& column = columns[count + k] = over ? share(old(k)) : tal_column_new(theirs[k]->type, sought->len);
        if (column.failed()) return false;
        pick(column, theirs[k], rows);
    }
    return fill(room, names, {columns, all});
}
