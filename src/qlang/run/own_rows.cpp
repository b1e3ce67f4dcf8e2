/*
 * Changes, adds and appends fields right in the column vectors of a table, where a row is the
 * table with an index. own_rows first sees to it that the table and its list of columns are
 * unshared; a single column may still be shared until own_column copies it for a write. A column
 * added on the way is shorter than the others until the later rows are written, so set_field_of,
 * columns_that_have and record_of compare lengths with the row's index. Values that do not fit are
 * refused with false or an empty ref.
 */
#include "qlang/run/own_rows.h"

#include <algorithm>

#include "ops/rows/texts.h"

namespace on_registers {

// The span shows the slots of the table's own list of columns and holds no reference: writing to a
// slot changes the table, and the view lasts no longer than that list.
static std::span<tal_t*> columns_of(const tal_t* table) {
    tal_t* const columns = whole<tal_t*>(table)[1];
    return {tal_items(columns), size_t(columns->len)};
}
static bool is_text(const tal_t* x) { return x && x->type == TAL_CHARV; }
// The word of a row is a table's pointer with a mark in it, so rows have to be ruled out before
// text is looked into.
static tal_t* text_in(const q_out& x) {
    auto* const text = reinterpret_cast<tal_t*>(x.word);
    return x.word >= val::boxed && !is_row(x) && is_text(text) ? text : nullptr;
}

bool own_rows(ref& table) {
    const auto is_plain = [](const tal_t* column) {
        constexpr uint8_t harmless = TAL_ATTR_HAS_NULLS | TAL_ATTR_SYM_WIDTH | TAL_ATTR_SLICE;
        if (column->type == TAL_STR) return true;
        if (column->attrs & ~harmless) return false;
        return column->type == TAL_LIST ? std::all_of(tal_items(column), tal_items(column) + column->len, is_text)
                                        : column->type > 0 && column->type <= TAL_TIME;
    };
    if (!std::ranges::all_of(columns_of(table), is_plain)) return false;
    const bool own = table->rc == 1 && tal_items(table)[1]->rc == 1;
    if (own && std::ranges::none_of(columns_of(table), tal_is_slice)) return true;
    // The new table is made around the same vectors: slices are copied now, while whole columns
    // are only shared and wait for own_column.
    return !replace(table, map_columns(table, [](tal_t* column) {
                        return tal_is_slice(column) ? tal_cow(share(column)) : share(column);
                    }));
}

// A record of nothing but longs has a vector of them, which takes no other value.
static bool record_takes(const tal_t* table, int type) {
    // Two columns of longs take only another long; a long beside a float takes a column of any
    // type.
    const int first = columns_of(table)[0]->type;
    return type == first || std::ranges::any_of(columns_of(table), [=](auto* column) { return column->type != first; });
}

// A column that begins with y and has room for so many; nothing where y is more than an atom or text.
static ref column_from(const q_out& y, int64_t rows) {
    // From long_texts rows on, text stays null, and a text then fails the next test because it is
    // boxed.
    tal_t* const text = rows < long_texts ? text_in(y) : nullptr;
    if (!text && (y.word >= val::boxed || !middle_for_items[y.word])) return {};
    ref column = tal_column_new(int8_t(text ? TAL_LIST : -val::type_of(y.word)), rows);
    if (column.failed()) return {};
    if (text) tal_items(column)[0] = share(text).detach();
    else write_plain(column, 0, y);
    return column->len = 1, std::move(column);
}

// The first row gets it.
static bool add_field(tal_t* table, const q_out& name, const q_out& y) {
    const int64_t rows = tal_table_nrows(table);
    const ref column = column_from(y, rows);
    const bool fits = column && name.word == val::sym && columns_of(table).size() < few_keys;
    if (!fits || !record_takes(table, column->type)) return false;
    // The column has the full length only while the table takes it in. Then it goes back to 1, as
    // only row 0 has a value, and set_field_of writes the later ones behind it.
    column->len = rows;
    const failure problem = replace(owner(table), tal_table_add_col(std::move(owner(table)), name.payload, column));
    return column->len = 1, !problem;
}

// Nothing here checks for room: the table must have been made for at least as many columns as are
// added. The column's reference passes to the table.
static void add_column(tal_t* table, int64_t name, ref column) { // which has a place
    tal_t *const names = tal_items(table)[0], *const columns = tal_items(table)[1];
    tal_data<int64_t>(names)[names->len++] = name;
    tal_items(columns)[columns->len++] = column.detach();
}

ref table_of_first(const tal_t* names, std::span<const q_out> cells, int64_t rows) {
    if (!tal_sym_at(names, 0)) return {}; // a namespace
    ref table = tal_table_new(int64_t(cells.size()));
    for (size_t k = 0; k < cells.size() && !table.failed(); ++k) {
        ref column = column_from(cells[k], rows);
        if (!column) return {};
        add_column(table, tal_sym_at(names, int64_t(k)), std::move(column));
    }
    return table;
}

bool add_record(tal_t* table, const tal_t* names, std::span<const q_out> cells) {
    return std::ranges::none_of(cells, is_row) && q_add_row(table, names, cells.data());
}

bool add_record(tal_t* table, const tal_t* record) {
    const tal_t* const names = tal_dict_keys(record);
    q_out cells[few_keys];
    // The array has a fixed size, so a record with more than few_keys fields has to be refused
    // before the loop fills it.
    if (uint64_t(names->len) > std::size(cells)) return false;
    for (int64_t k = 0; k < names->len; ++k) cells[k] = value_at(record, k);
    return add_record(table, names, {cells, size_t(names->len)});
}

bool add_row_of(tal_t*& x, const q_out& row) {
    const tal_t* const from = table_of(row);
    const std::span columns = columns_of(from);
    const auto cell = [&row](tal_t* column) { return other_item({column, row.payload}); };
    constexpr int64_t few = 4;
    // An empty list becomes a table of one row with room for 4. A cell that cannot begin a column
    // turns into an error, which makes the result false.
    if (x->type == TAL_LIST && !x->len) {
        return !replace(owner(x), map_columns(from, [&](tal_t* column) {
                            ref begun = column_from(cell(column), few);
                            return begun ? std::move(begun) : q_err(Q_ERR_TYPE);
                        }));
    }
    // The names have to agree in their order too, since the cells go in by position and q_add_row
    // is given no names below.
    if (x->type != TAL_TABLE || columns.size() > few_keys || !tal_equal(tal_items(x)[0], tal_items(from)[0]))
        return false;
    q_out cells[few_keys];
    std::ranges::transform(columns, cells, cell);
    return q_add_row(x, nullptr, cells) || (run::copy_shared(x) && q_add_row(x, nullptr, cells));
}

// The column for a name, which may be written to; null without one.
static tal_t** own_column(const q_out& row, const q_out& name) {
    const std::span columns = columns_of(table_of(row));
    tal_t* const column = q_column_of(table_of(row), name);
    if (!column) return nullptr;
    // A column with one reference sits in one slot, so its pointer finds the right one. If a and b
    // were one vector, a search by pointer for b would end at a and the copy would replace the
    // wrong column; hence the search by name.
    if (column->rc == 1) return &*std::ranges::find(columns, column);
    tal_t** const place = &columns[size_t(tal_table_find_col(table_of(row), q_name_of(name)))]; // two may be one vector
    return replace(owner(*place), tal_cow(share(column))) ? nullptr : place;
}

bool set_field_of(const q_out& row, const q_out& name, const q_out& y) {
    tal_t** const place = own_column(row, name);
    // A null place can also mean that copying failed, so the name is looked up again before a
    // field is added, which only row 0 may do.
    if (!place) return !row.payload && !q_column_of(table_of(row), name) && add_field(table_of(row), name, y);
    tal_t* const column = *place;
    if (column->len <= row.payload) {
        // A short column grows by one row at a time and only after its left neighbour has the row.
        // For row 3 a length of 3 is accepted, while 2 means that row 2 was left out and is
        // refused.
        const bool next = column->len == row.payload && place[-1]->len > row.payload && !is_row(y);
        return next && q_takes_cell(*place, y) && (q_write_cell(*place, y), true);
    }
    if (takes_plain(column, y)) return write_plain(column, row.payload, y), true;
    tal_t* const text = column->type == TAL_LIST ? text_in(y) : nullptr;
    // Assigning through owner gives up the old text's reference as the new one moves in.
    return text && (owner(tal_items(column)[row.payload]) = share(text), true);
}

bool change_field_of(tal_op op, const q_out& row, const q_out& name, const q_out& y) {
    tal_t* const own = q_column_of(table_of(row), name);
    if (own && amend_number(op, {own, row.payload}, y)) return true; // nobody else has it
    tal_t** const place = own_column(row, name);
    if (!place || (*place)->type == TAL_LIST) return false;
    const item_place cell{*place, row.payload};
    if (amend_number(op, cell, y)) return true;
    const q_out old = other_item(cell);
    val next;
    // If the number cannot be amended in place, the result is worked out apart and stored like any
    // other value, so set_field_of still refuses one that the column does not take.
    return old.word && y.word < val::boxed && q_quick(op)->fn(val(old), val(y), next) &&
           set_field_of(row, name, next.look());
}

ref columns_that_have(const q_out& row) {
    const tal_t* const table = table_of(row);
    ref some = tal_table_new(tal_table_ncols(table));
    if (some.failed()) return some;
    for (tal_t* column : columns_of(table)) {
        // Added columns are filled from left to right, so the first one without this row ends the
        // search.
        if (column->len <= row.payload) break;
        // The number of columns taken so far is also the index of this one: after two, index 2
        // names the third.
        add_column(some, tal_table_col_name(table, tal_table_ncols(some)), share(column));
    }
    return some;
}

ref record_of(const q_out& row) {
    if (has_all_fields(row)) return q_table_row_at(table_of(row), row.payload);
    const ref table = columns_that_have(row);
    // A row that lacks fields is read from a smaller table that shares the vectors, so its index
    // stays the same.
    return table.failed() ? table.share() : q_table_row_at(table, row.payload);
}

} // namespace on_registers
