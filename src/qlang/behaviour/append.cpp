// Rows that have the table's columns (new_rows.cpp) are added to it. `growth` makes room in all columns before it writes
// to the first. Keyed tables look the keys up and write over the rows that they find.
#include "qlang/behaviour/append.h"

#include <algorithm>
#include <vector>

#include "mem/pages.h"
#include "ops/index/index.h"
#include "ops/index/keyed_rows.h"
#include "ops/keys/key_column.h"
#include "ops/rows/buffer.h"
#include "ops/rows/texts.h"
#include "ops/rows/write.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/behaviour/search.h"
#include "qlang/behaviour/sought_rows.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/globals.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"

namespace {

// Columns that grow together: all that can fail happens in `open`, which leaves their contents alone.
class growth {
public:
    // `table` is held by the caller alone from then on. There is room, too, for the texts of rows that are written over
    // others afterwards.
    failure open(ref& table, tal_t* rows, tal_t* over = nullptr) {
        added = tal_table_nrows(rows);
        for (int64_t k = 0; k < tal_table_ncols(table); ++k) {
            tal_t* column = tal_table_get_col_idx(table, k);
            ref items = share(tal_table_get_col_idx(rows, k));
            bool fresh = q_type_is_general(column) && column->len == 0;
            if (!fresh && column->type == TAL_LIST) items = q_list_uncollapse(items);
            if (items.failed()) return items;
            bool whole = fresh || (items->len && !takes_items(column, items));
            if (whole && !fresh) items = q_join_columns(column, items);
            if (items.failed()) return items;
            more.push_back({std::move(items), whole});
        }
        if (failure problem = own_columns(table)) return problem;
        if (!has_room_for_copies()) return tal_oom();
        for (size_t k = 0; k < more.size(); ++k) {
            addition& it = more[k];
            tal_t* written = over ? tal_table_get_col_idx(over, int64_t(k)) : nullptr;
            if (it.whole && !written) continue;
            ref& column = it.whole ? it.items : owner(columns[k]);
            tal_t* behind = it.whole ? nullptr : it.items.get();
            const int64_t n = it.whole ? 0 : added;
            if (failure problem = replace(column, with_room_for(std::move(column), n, behind, written))) return problem;
        }
        return {};
    }
    void commit() {
        grown->attrs &= ~TAL_ATTR_SORTED;
        q_type_coord_mark(grown, Q_STORED_NOT, 0);
        for (size_t k = 0; k < more.size(); ++k) {
            if (more[k].whole) owner(columns[k]) = std::move(more[k].items);
            else append_vector(columns[k], more[k].items);
        }
    }

    // The places of a table's columns, which nobody else sees any more.
    failure own_columns(ref& table) {
        if (failure problem = replace(table, tal_cow(std::move(table)))) return problem;
        ref& list = owner(tal_items(table)[1]);
        if (failure problem = replace(list, tal_cow(std::move(list)))) return problem;
        tal_vec_touch(list);
        columns = tal_items(list);
        grown = table;
        return {};
    }
    // Once nothing more is written: long columns of strings.
    void pack_texts() {
        for (size_t k = 0; k < more.size(); ++k) {
            ref& column = owner(columns[k]);
            column = texts_packed_in_growth(std::move(column), added);
        }
    }
    tal_t** columns = nullptr;

private:
    struct addition {
        ref items;
        bool whole; // they are the column from now on
    };
    // Columns of files are copied: the first ones would stay in memory when the last had no room.
    bool has_room_for_copies() const {
        int64_t bytes = 0;
        for (size_t k = 0; k < more.size(); ++k) {
            if (!more[k].whole && tal_mmod(columns[k]) == TAL_MMOD_MAPPED)
                bytes += (columns[k]->len + added) * tal_width(columns[k]);
        }
        return tal_vm_has_room_for(bytes);
    }

    std::vector<addition> more;
    int64_t added = 0;
    tal_t* grown = nullptr;
};

} // namespace

ref q_table_append(ref&& table, tal_t* rows) {
    if (tal_table_ncols(table) == 0) return share(rows);
    if (tal_table_nrows(rows) == 0) return std::move(table);
    growth both;
    if (failure problem = both.open(table, rows)) return problem;
    both.commit();
    both.pack_texts();
    return std::move(table);
}

namespace {

// Whether the columns can be changed one by one: nobody else holds the table. They may still be shared themselves.
bool is_open(const tal_t* table) { return !tal_is_shared(table) && !tal_is_shared(tal_items(table)[1]); }
tal_t** column_slots(const tal_t* table) { return tal_items(tal_items(table)[1]); }

// The values of a record with the names of the tables' columns in their order; anything else is its own answer.
tal_t* values_in_order(std::initializer_list<const tal_t*> tables, tal_t* row) {
    const tal_t* names = q_type_is_plain_dict(row) ? tal_dict_keys(row) : nullptr;
    if (!names || names->type != TAL_SYM) return row;
    int64_t at = 0;
    for (const tal_t* table : tables) {
        for (int64_t i = 0; i < tal_table_ncols(table); ++i, ++at) {
            if (at >= names->len || tal_sym_at(names, at) != tal_table_col_name(table, i)) return row;
        }
    }
    return at == names->len ? tal_dict_vals(row) : row;
}

// The cells of a row, which comes as a vector when all are of one type. Nothing when there are not n.
std::optional<ref> cells_of(tal_t* row, int64_t n) {
    if (row->type < 0 || row->type >= TAL_ENUM || row->len != n) return std::nullopt;
    ref cells = q_list_uncollapse(row);
    if (cells.failed()) return std::nullopt;
    return cells;
}

} // namespace

bool q_table_append_atoms(tal_t* table, tal_t* row) {
    int64_t n = tal_table_ncols(table);
    if (!is_open(table)) return false;
    ref record; // a table of one row comes from `t,:enlist d`
    if (row->type == TAL_TABLE && tal_table_nrows(row) == 1 && !q_type_coord_kind(row)) {
        record = q_table_row_at(row, 0);
        row = record;
    }
    std::optional<ref> cells = cells_of(values_in_order({table}, row), n);
    if (!cells || !append_row(column_slots(table), tal_items(*cells), n)) return false;
    table->attrs &= ~TAL_ATTR_SORTED;
    q_type_coord_mark(table, Q_STORED_NOT, 0);
    return true;
}

// ---- by key ------------------------------------------------------------------------------------

namespace {

// Where each row of `wanted` first stands in `keys`: longs, null where it does not.
ref find_keys(tal_t* keys, tal_t* wanted) {
    return q_find_rows(q_table_columns(keys), q_table_columns(wanted), tal_table_nrows(wanted));
}

// Where rows go that come by key: behind those that are there, or over some of them.
struct places {
    explicit places(int64_t n) : fresh(n), source(n), target(n), count(n) {}

    buffer<int64_t> fresh;          // rows that come behind
    buffer<int64_t> source, target; // rows that are written over others, and over which
    int64_t added = 0, replaced = 0;

    failure find(tal_t* keys, tal_t* new_keys, bool insert) {
        if (!fresh || !source || !target) return q_err(Q_ERR_WSFULL);
        ref found = find_keys(keys, new_keys);
        if (found.failed()) return found;
        const std::span<int64_t> at = items<int64_t>(found);
        if (insert) {
            if (std::any_of(at.begin(), at.end(), [](int64_t row) { return row >= 0; })) return q_err(Q_ERR_INSERT);
            added = count;
            return {};
        }
        // Of a key that comes twice the first row is written over by the rest.
        const ref first = count > 1 ? find_keys(new_keys, new_keys) : ref();
        if (first.failed()) return first.share();
        const int64_t known = tal_table_nrows(keys);
        for (int64_t i = 0; i < count; ++i) {
            const int64_t earlier = first ? tal_data<int64_t>(first)[i] : 0;
            if (at[i] < 0 && earlier == i) {
                at[i] = known + added;
                fresh[added++] = i;
                continue;
            }
            if (at[i] < 0) at[i] = at[earlier];
            target[replaced] = at[i];
            source[replaced++] = i;
        }
        return {};
    }

    // So many of the new rows, in their order.
    ref chosen(tal_t* rows, const buffer<int64_t>& which, int64_t n) const {
        return n == count ? share(rows) : gather(rows, which.get(), n);
    }

private:
    int64_t count;
};

// Long columns of strings become lists where something else is to stand among them.
failure take_texts(ref& table, tal_t* more, tal_t* over) {
    for (int64_t k = 0; k < tal_table_ncols(table); ++k) {
        const tal_t* column = tal_table_get_col_idx(table, k);
        const auto fits = [k](tal_t* rows) {
            const tal_t* items = tal_table_get_col_idx(rows, k);
            return q_count(items) == 0 || takes_texts(items);
        };
        if (column->type != TAL_STR || (fits(more) && fits(over))) continue;
        const ref list = texts_as_list(const_cast<tal_t*>(column));
        if (list.failed()) return list.share();
        if (failure problem = replace(table, tal_cow(std::move(table)))) return problem;
        tal_table_set_col_idx(table, k, list);
    }
    return {};
}

// Enumerated columns become plain symbols where one is to stand among them that their list lacks.
failure take_symbols(ref& table, tal_t* more) {
    for (int64_t k = 0; k < tal_table_ncols(table); ++k) {
        tal_t *column = tal_table_get_col_idx(table, k), *symbols = tal_table_get_col_idx(more, k);
        if (column->type != TAL_ENUM || symbols->type != TAL_SYM || symbols->len == 0) continue;
        const ref plain = q_enum_decay(column);
        if (plain.failed()) return plain.share();
        if (failure problem = replace(table, tal_cow(std::move(table)))) return problem;
        tal_table_set_col_idx(table, k, plain);
    }
    return {};
}

// Records that lie in a table of their own are a list while some of them are written over; its columns are answered.
failure take_records_apart(ref& table, std::vector<int64_t>* apart) {
    for (int64_t k = 0; k < tal_table_ncols(table); ++k) {
        if (!q_type_is_table(tal_table_get_col_idx(table, k))) continue;
        const ref list = q_list_uncollapse(tal_table_get_col_idx(table, k));
        if (list.failed()) return list.share();
        if (failure problem = replace(table, tal_cow(std::move(table)))) return problem;
        tal_table_set_col_idx(table, k, list);
        if (tal_table_get_col_idx(table, k) != list.get()) return tal_oom(); // the columns had to be copied
        apart->push_back(k);
    }
    return {};
}

} // namespace

ref q_table_put(ref&& keyed, tal_t* rows, bool insert, tal_t* present) {
    if (!q_type_is_keyed(keyed) || !q_type_is_keyed(rows)) return q_err(Q_ERR_TYPE);
    tal_t *keys = tal_dict_keys(keyed), *values = tal_dict_vals(keyed);
    if (tal_table_ncols(keys) != tal_table_ncols(tal_dict_keys(rows)) ||
        tal_table_ncols(values) != tal_table_ncols(tal_dict_vals(rows))) {
        return q_err(Q_ERR_TYPE);
    }
    const int64_t n = tal_table_nrows(tal_dict_keys(rows));
    if (n == 0) return std::move(keyed);
    const ref new_keys = q_table_rows_typed(keys, tal_dict_keys(rows)),
              new_values = q_table_rows_typed(values, tal_dict_vals(rows));
    if (new_keys.failed()) return new_keys.share();
    if (new_values.failed()) return new_values.share();
    places to(n);
    if (failure problem = to.find(keys, new_keys, insert)) return problem;
    ref more_keys = to.chosen(new_keys, to.fresh, to.added), more_values = to.chosen(new_values, to.fresh, to.added),
        over = to.chosen(new_values, to.source, to.replaced);
    for (const ref* part : {&more_keys, &more_values, &over}) {
        if (part->failed()) return part->share();
    }

    if (failure problem = replace(keyed, tal_cow(std::move(keyed)))) return problem;
    ref &key_table = owner(tal_items(keyed)[0]), &value_table = owner(tal_items(keyed)[1]);
    if (failure problem = take_symbols(key_table, new_keys)) return problem;
    if (failure problem = take_symbols(value_table, new_values)) return problem;
    if (failure problem = take_texts(value_table, more_values, over)) return problem;
    std::vector<int64_t> records;
    if (to.replaced) {
        for (ref* table : {&value_table, &more_values, &over}) {
            if (failure problem = take_records_apart(*table, &records)) return problem;
        }
    }
    growth longer, wider;
    if (failure problem = longer.open(key_table, more_keys)) return problem;
    if (failure problem = wider.open(value_table, more_values, to.replaced ? over.get() : nullptr)) return problem;
    std::vector<ref> written;
    for (int64_t k = 0; k < tal_table_ncols(over); ++k) {
        ref column = share(tal_table_get_col_idx(over, k));
        const tal_t* old = tal_table_get_col_idx(value_table, k);
        if (old->type == TAL_LIST && old->len) column = q_list_uncollapse(column);
        if (column.failed()) return column;
        written.push_back(std::move(column));
    }
    int width = int(tal_table_ncols(key_table));
    ref together = to.added && width > 1 ? keyed_rows_take(longer.columns, width) : ref();
    longer.commit();
    keyed_rows_give(longer.columns, width, std::move(together));
    wider.commit();
    for (size_t k = 0; k < written.size() && to.replaced; ++k) {
        if (present && !tal_data<uint8_t>(present)[k]) continue;
        store_items(wider.columns[k], to.target.get(), to.replaced, written[k]);
    }
    longer.pack_texts();
    wider.pack_texts();
    for (int64_t k : records) {
        ref together = q_list_collapse(share(tal_table_get_col_idx(value_table, k)));
        if (!together.failed()) tal_table_set_col_idx(value_table, k, together);
    }
    keyed->attrs &= ~TAL_ATTR_SORTED;
    return std::move(keyed);
}

namespace {

constexpr int64_t few_rows = 32; // looked through sooner than anything is made for the search

bool is_cell(const tal_t* column, int64_t row, const tal_t* atom) {
    if (column->type == TAL_SYM) return tal_sym_at(column, row) == atom->i64;
    return with_type(column->type, [&]<class T>(type_tag<T>) {
        const typename T::item item = tal_data<typename T::item>(column)[row], wanted = atom_item<T>(atom);
        return item == wanted || (T::is_null(item) && T::is_null(wanted));
    });
}

// The row that has this key, -1 when none has. False when only a search through all keys could tell.
bool find_key(tal_t** keys, tal_t* const* cells, int columns, int64_t* row) {
    for (int k = 0; k < columns; ++k) {
        if (!cells[k] || cells[k]->type != -keys[k]->type) return false;
    }
    if (columns == 1 && q_has_key_words(keys[0])) return *row = tal_keys_find(keys[0], tal_key_word(cells[0])), true;
    const bool typed = std::all_of(keys, keys + columns, [](const tal_t* column) { return column->type < TAL_ENUM; });
    if (keys[0]->len <= few_rows && typed) {
        const auto has_key = [&](int64_t i) {
            for (int k = 0; k < columns; ++k)
                if (!is_cell(keys[k], i, cells[k])) return false;
            return true;
        };
        for (*row = 0; *row < keys[0]->len; ++*row)
            if (has_key(*row)) return true;
        return *row = -1, true;
    }
    if (columns == 1) {
        if (!index_of_kind(keys[0], index_kind::hash) || keys[0]->type == TAL_ENUM) return false;
        *row = index_find(keys[0], cells[0]);
        return true;
    }
    if (columns > key_limit || !tal_has_index(keys[0])) return false;
    ref items[key_limit];
    tal_t* wanted[key_limit];
    for (int k = 0; k < columns; ++k) {
        items[k] = q_enlist(cells[k]);
        if (items[k].failed()) return false;
        wanted[k] = items[k];
    }
    return keyed_rows_find(keys, wanted, columns, 1, row);
}

} // namespace

bool q_has_key_words(const tal_t* keys) {
    if (keys->type <= 0 || keys->type >= TAL_ENUM) return false;
    const type_info& type = type_infos[keys->type];
    return type.width > 1 && type.width <= 8 && type.cls != type_class::real && keys->type != TAL_DATETIME;
}

std::optional<ref> q_table_put_atoms(ref& keyed, tal_t* row, bool insert) {
    tal_t *keys = tal_dict_keys(keyed), *values = tal_dict_vals(keyed);
    int64_t width = tal_table_ncols(keys), n = width + tal_table_ncols(values), at = 0;
    if (tal_is_shared(keyed) || !is_open(keys) || !is_open(values)) return std::nullopt;
    const tal_t* first = column_slots(keys)[0];
    if (!tal_has_index(first) && first->len > few_rows && !(width == 1 && q_has_key_words(first))) return std::nullopt;
    std::optional<ref> list = cells_of(values_in_order({keys, values}, row), n);
    tal_t** cells = list ? tal_items(*list) : nullptr;
    if (!cells || !find_key(column_slots(keys), cells, int(width), &at)) return std::nullopt;
    if (at >= 0 && insert) return q_err(Q_ERR_INSERT);
    if (at >= 0) {
        if (!replace_row(column_slots(values), cells + width, n - width, at)) return std::nullopt;
        values->attrs &= ~TAL_ATTR_SORTED;
        keyed->attrs &= ~TAL_ATTR_SORTED;
        return std::move(keyed);
    }
    // All columns in a line, so that they change together or not at all.
    buffer<tal_t*> slots(n);
    if (!slots) return std::nullopt;
    ref together = width > 1 ? keyed_rows_take(column_slots(keys), int(width)) : ref();
    std::copy(column_slots(keys), column_slots(keys) + width, &slots[0]);
    std::copy(column_slots(values), column_slots(values) + n - width, &slots[width]);
    const bool done = append_row(slots.get(), cells, n);
    std::copy(&slots[0], &slots[width], column_slots(keys)); // they may have moved
    std::copy(&slots[width], &slots[n], column_slots(values));
    keyed_rows_give(column_slots(keys), int(width), std::move(together));
    if (!done) return std::nullopt;
    for (tal_t* changed : {keyed.get(), keys, values}) changed->attrs &= ~TAL_ATTR_SORTED;
    return std::move(keyed);
}

bool q_add_row_at_hand(int64_t name, tal_t* table, tal_t* row, bool insert) {
    if (!q_env_handle_at_hand(name)) return false;
    bool added = false;
    if (q_type_is_keyed(table)) {
        ref held(table); // the variable's own reference, which it keeps
        std::optional<ref> done = q_table_put_atoms(held, row, insert);
        added = done && !done->failed();
        if (added) held = std::move(*done);
        (void)held.detach();
    } else {
        added = q_type_is_table(table) && q_table_append_atoms(table, row);
    }
    if (added) q_env_handle_changed(name);
    return added;
}

ref q_table_upsert(ref&& table, tal_t* y, bool typed, bool join) {
    if (!q_type_is_keyed(table)) {
        if (q_table_append_atoms(table, y)) return std::move(table);
        ref rows = q_table_rows_normalize(table, y, true);
        if (!rows.failed() && typed) rows = q_table_rows_typed(table, rows);
        return rows.failed() ? std::move(rows) : q_table_append(std::move(table), rows);
    }
    if (std::optional<ref> done = q_table_put_atoms(table, y, false)) return std::move(*done);
    tal_t *keys = tal_dict_keys(table), *values = tal_dict_vals(table);
    ref more = share(y), present;
    if (q_is_any_table(y)) {
        more = q_table_flatten(y);
        if (more.failed()) return more;
        for (int64_t k = 0; k < tal_table_ncols(keys); ++k) {
            if (!tal_table_get_col(more, tal_table_col_name(keys, k))) return q_err(Q_ERR_MISMATCH);
        }
        if (join && q_type_is_keyed(y)) {
            ref mine = table_colnames(keys), other = table_colnames(tal_dict_keys(y));
            if (mine.failed() || other.failed() || !tal_equal(mine, other)) return q_err(Q_ERR_TYPE);
            present = tal_vec_of_len(TAL_B8, tal_table_ncols(values));
            if (present.failed()) return present;
            for (int64_t k = 0; k < present->len; ++k) {
                tal_data<uint8_t>(present)[k] = tal_table_get_col(more, tal_table_col_name(values, k)) != nullptr;
            }
        }
    }
    ref flat = q_table_flatten(table);
    ref rows = flat.failed() ? std::move(flat) : q_table_rows_normalize(flat, more, true);
    if (!rows.failed()) rows = q_key_by(tal_table_ncols(keys), rows);
    flat = ref(); // so that the columns are held by the table alone
    return rows.failed() ? std::move(rows) : q_table_put(std::move(table), rows, false, present);
}
