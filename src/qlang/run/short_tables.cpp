/*
 * Looks up the rows of a small table in a table keyed by one column and puts the found columns
 * beside its own. The place of each row among the keys is found first, then the values are picked
 * by these places, with nulls for rows that aren't there. The result goes over the table left in
 * `room` if names, types and row count still fit, else into a new one. All tests come before the
 * first write, so `room` is unchanged where the answer is false.
 */
#include "qlang/run/short_tables.h"

#include <algorithm>

#include "qlang/run/register_items.h"
#include "qlang/run/short_vectors.h"

using on_registers::whole;

namespace {

// The ids are read as 64-bit numbers, and the span borrows them from the table.
std::span<const int64_t> names_of(const tal_t* table) {
    const tal_t* const names = whole<tal_t*>(table)[0];
    return {whole<int64_t>(names), size_t(names->len)};
}
std::span<tal_t*> columns_of(const tal_t* table) {
    tal_t* const columns = whole<tal_t*>(table)[1];
    return {whole<tal_t*>(columns), size_t(columns->len)};
}

// `name` says what the k-th one is to be called.
template <class F>
std::span<tal_t*> columns_over(const tal_t* table, size_t count, F&& name) {
    // `table` may be null, as an empty `room` is. An empty span stands for every kind of misfit,
    // so callers need one test.
    if (!table || table->type != TAL_TABLE || !has_own_rows(table) || names_of(table).size() != count) return {};
    for (size_t k = 0; k < count; ++k)
        if (names_of(table)[k] != name(k)) return {};
    return columns_of(table);
}

bool is_in_memory(const tal_t* table) { return table->type == TAL_TABLE && !table->word[0] && !table->word[1]; }
bool has_plain_items(const tal_t* column) {
    return column && tal_is_vector(column) && column->type <= TAL_TIME && !tal_is_slice(column);
}

// Where each of these items lies among keys, -1 for none. False where that takes a whole search.
bool find_rows(const tal_t* keys, tal_t* items, int64_t* rows) {
    // -2 means that the near search gave no answer. The whole lookup is then given up, with `rows`
    // filled in part.
    for (int64_t i = 0; i < items->len; ++i)
        if ((rows[i] = q_near_entry_of(keys, on_registers::other_item({items, i}))) == -2) return false;
    return true;
}

// Whether items of this column are written into the other as they are.
bool fits(const tal_t* column, const tal_t* items, int64_t rows) {
    // A null of the source's type is the sample: a column that takes it can also be given the
    // nulls for missing rows.
    return column->len == rows && takes_plain(column, q_null_of(items));
}
void pick(tal_t* to, tal_t* from, const int64_t* rows) {
    const val_out null = q_null_of(from);
    // The old mark goes first, since each row is written anew. With places 0 -1 1 the values 10 20
    // 30 become 10 0N 20.
    to->attrs &= uint8_t(~TAL_ATTR_HAS_NULLS);
    for (int64_t i = 0; i < to->len; ++i)
        write_plain(to, i, rows[i] < 0 ? null : on_registers::other_item({from, rows[i]}));
}

} // namespace

std::span<tal_t*> q_columns_over(const tal_t* names, const tal_t* table) {
    return columns_over(table, size_t(names->len), [names](size_t k) { return tal_sym_at(names, int64_t(k)); });
}

bool q_short_lookup(const val_out& x, const val_out& y, ref& room) {
    const auto* const left = reinterpret_cast<const tal_t*>(x.word);
    const auto* const right = reinterpret_cast<const tal_t*>(y.word);
    if (x.word < val::boxed || y.word < val::boxed || on_registers::is_row(x) || on_registers::is_row(y)) return false;
    if (!is_in_memory(left) || !on_registers::has_keyed_rows(right) || right->attrs) return false;
    const tal_t *const keys = whole<tal_t*>(right)[0], *const values = whole<tal_t*>(right)[1];
    if (!is_in_memory(keys) || !is_in_memory(values) || columns_of(keys).size() != 1) return false;
    const std::span mine = columns_of(left), theirs = columns_of(values);
    const std::span own = names_of(left), other = names_of(values);
    // The left columns go into the result as they are, so they have to be plain too.
    if (theirs.empty() || !std::ranges::all_of(mine, has_plain_items)) return false;
    // Columns are just put side by side here; a name in both would need its values merged row by
    // row.
    if (std::ranges::find_first_of(own, other) != own.end()) return false; // the same name in both

    tal_t* const sought = q_column_of(left, {val::sym, names_of(keys)[0]});
    int64_t rows[few_items];
    // The length is tested before `find_rows` runs, because `rows` has room for `few_items`
    // places.
    if (!sought || !sought->len || sought->len > few_items || !find_rows(columns_of(keys)[0], sought, rows))
        return false;
    const size_t count = own.size(), all = count + other.size();
    // Names have to match in order: those of the left table, then those of the values.
    std::span old = columns_over(room, all, [&](size_t k) { return k < count ? own[k] : other[k - count]; });
    // Types are checked even with no old table, because new columns are filled by `pick` as well.
    // One column that doesn't fit gives up the old table as a whole.
    for (size_t k = 0; k < theirs.size(); ++k) {
        if (!has_plain_items(theirs[k]) || !middle_for_items[val::kind_of(-theirs[k]->type)]) return false;
        if (!old.empty() && !fits(old[count + k], theirs[k], sought->len)) old = {};
    }
    if (!old.empty()) {
        // Left columns are shared, not copied: the old table lets go of its column and holds this
        // one instead.
        for (size_t k = 0; k < count; ++k) owner(old[k]) = share(mine[k]);
        for (size_t k = count; k < all; ++k) pick(old[k], theirs[k - count], rows);
        return true;
    }
    // `room` is replaced only once the new table is complete.
    ref table = tal_table_new(int64_t(all));
    for (size_t k = 0; k < count; ++k) table = tal_table_add_col(std::move(table), own[k], mine[k]);
    for (size_t k = 0; k < other.size() && !table.failed(); ++k) {
        const ref column = tal_column_new(theirs[k]->type, sought->len);
        if (!column.failed()) pick(column, theirs[k], rows);
        table = tal_table_add_col(std::move(table), other[k], column);
    }
    return !table.failed() && (room = std::move(table), true);
}
