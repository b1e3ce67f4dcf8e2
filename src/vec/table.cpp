// Tables: the names of the columns, a long vector of symbol ids, and the list of the columns.
#include <algorithm>
#include <numeric>

#include "vec/dict.h"

namespace {

// The reference returned is the table's own slot, so assigning through it changes the table, even
// where the pointer is const.
ref& names_of(const tal_t* table) { return owner(tal_items(table)[0]); }
ref& columns_of(const tal_t* table) { return owner(tal_items(table)[1]); }
bool is_table(const tal_t* v) { return v && v->type == TAL_TABLE; }
// The words in front say where a table is stored. One that was changed is stored nowhere.
void unmark(tal_t* table) { table->word[0] = table->word[1] = 0; }

// One of a few columns of a table that is being made, which has room for it.
bool add_where_it_is(tal_t* table, int64_t name, tal_t* column) {
    // Both vectors hold 8-byte items, ids or pointers, so one test serves both: with 3 items in
    // place, the block must have at least 32 bytes. A shared vector is refused because its other
    // holders would see the new item.
    const auto has_place = [](const tal_t* v) {
        const bool own = !tal_is_shared(v) && tal_mmod(v) == TAL_MMOD_HEAP && !v->attrs;
        return own && uint64_t(v->len + 1) * sizeof(int64_t) <= tal_block_bytes(v);
    };
    tal_t *const names = names_of(table), *const columns = columns_of(table);
    // A refusal here or on the next line has changed nothing yet, so tal_table_add_col can still
    // take its copying path.
    if (tal_is_shared(table) || names->len + 1 >= counts_from || !has_place(names) || !has_place(columns)) return false;
    if (columns->len && tal_items(columns)[0]->len != column->len) return false;
    unmark(table);
    tal_data<int64_t>(names)[names->len++] = name;
    tal_items(columns)[columns->len++] = share(column).detach();
    return true;
}

} // namespace

// Makes a dictionary of names and columns first, then retags it as a table. A failed result keeps
// its type, since it is the error the caller gets.
ref tal_table_new(int64_t columns) {
    if (columns < 0) {
        return tal_error("range", "table_new: column count must be non-negative, got %lld", (long long)columns);
    }
    ref names = tal_vec_new(TAL_I64, columns), list = tal_list_new(columns);
    ref table = tal_dict_new(std::move(names), std::move(list));
    if (!table.failed()) table->type = TAL_TABLE;
    return table;
}

// Takes the table over on success. On a null or error column, a length mismatch or a failed
// reservation or append, `table` still holds the table or gets it back, so the caller keeps it
// beside the returned error.
ref tal_table_add_col(ref&& table, int64_t name, tal_t* column) {
    if (!table || table.failed()) return std::move(table);
    if (!column) return tal_error("type", "table add_col: column must be a vector, got null");
    if (tal_is_error(column)) return share(column);
    if (is_table(table) && add_where_it_is(table, name, column)) return std::move(table);
    ref out = tal_cow(std::move(table));
    if (out.failed()) return out;
    unmark(out);
    ref &names = names_of(out), &columns = columns_of(out);
    const tal_t* first = columns->len ? tal_items(columns)[0] : nullptr;
    if (is_collection(first) && is_collection(column) && first->len != column->len) {
        const int64_t rows = first->len;
        table = std::move(out);
        return tal_error("length", "table: a column of %lld rows beside one of %lld", (long long)column->len,
                         (long long)rows);
    }
    // Room first: once the column is in, its name cannot fail.
    failure problem = replace(names, tal_vec_reserve(std::move(names), names->len + 1));
    // Should this append fail, the names have gained room but no item, so names and columns still
    // pair up.
    if (!problem) problem = replace(columns, tal_list_append(std::move(columns), column));
    if (problem) {
        table = std::move(out);
        return problem;
    }
    names = tal_keys_append(std::move(names), name);
    return out;
}

// The new table shares the names of `table` and takes over `columns`. The caller passes one column
// for each name, in the same order; the two counts are not compared here.
ref tal_table_like(const tal_t* table, ref columns) {
    if (columns.failed()) return columns;
    const std::span<tal_t*> all = items<tal_t*>(columns);
    for (const tal_t* column : all) {
        if (!column) return tal_error("type", "table: a column is missing");
        if (is_collection(all[0]) && is_collection(column) && column->len != all[0]->len)
            return tal_error("length", "table: a column of %lld rows beside one of %lld", (long long)column->len,
                             (long long)all[0]->len);
    }
    ref made = tal_dict_new(names_of(table).share(), std::move(columns));
    if (!made.failed()) made->type = TAL_TABLE;
    return made;
}

int64_t tal_row_width(const tal_t* table) {
    int64_t width = 0;
    for (const tal_t* column : items<tal_t*>(columns_of(table))) width += tal_cell_width(column);
    return width;
}

int64_t tal_table_find_col(const tal_t* table, int64_t name) {
    return is_table(table) ? tal_keys_find(names_of(table), name) : -1;
}

// The pointer is borrowed from the table's list; a caller that keeps it past the table must share
// it.
tal_t* tal_table_get_col(const tal_t* table, int64_t name) {
    const int64_t at = is_table(table) ? tal_keys_find(names_of(table), name) : -1;
    return at < 0 ? nullptr : tal_items(columns_of(table))[at];
}

tal_t* tal_table_get_col_idx(const tal_t* table, int64_t i) {
    return is_table(table) ? tal_list_get(columns_of(table), i) : nullptr;
}

// Works in place without tal_cow, so whoever else holds this table sees the change too. Replacing
// column 0 drops the sorted flag; replacing column 2 keeps it.
void tal_table_set_col_idx(tal_t* table, int64_t i, tal_t* column) {
    if (!is_table(table) || !column) return;
    unmark(table);
    if (i == 0) table->attrs &= ~TAL_ATTR_SORTED; // by its first column
    ref& columns = columns_of(table);
    (void)replace(columns, tal_list_set(std::move(columns), i, column));
}

int64_t tal_table_col_name(const tal_t* table, int64_t i) {
    return i >= 0 && i < tal_table_ncols(table) ? tal_data<int64_t>(names_of(table))[i] : -1;
}

void tal_table_set_col_name(tal_t* table, int64_t i, int64_t name) {
    if (!is_table(table)) return;
    ref& names = names_of(table);
    (void)replace(names, tal_vec_set(std::move(names), i, &name));
}

int64_t tal_table_ncols(const tal_t* table) { return is_table(table) ? names_of(table)->len : 0; }

ref tal_table_names(const tal_t* table) {
    const int64_t n = tal_table_ncols(table);
    ref names = tal_column_new(TAL_SYM, n);
    for (int64_t k = 0; k < n && !names.failed(); ++k) {
        const int64_t name = tal_data<int64_t>(names_of(table))[k];
        // An id fits in 32 bits: 32768 pages of 65536 entries give 2^31 ids at most.
        tal_data<uint32_t>(names)[k] = uint32_t(name);
        if (!name) names->attrs |= TAL_ATTR_HAS_NULLS;
    }
    return names;
}

// The dictionary gets its own list and a symbol vector of names, so adding to the table's list
// later does not lengthen it.
ref tal_table_to_dict(const tal_t* table) {
    ref columns = tal_list_new(tal_table_ncols(table));
    for (tal_t* column : items<tal_t*>(columns_of(table))) columns = tal_list_append(std::move(columns), column);
    return tal_dict_new(tal_table_names(table), std::move(columns));
}

// For a parted column `len` counts segments, not rows: segments of 3, null and 4 rows give 7. An
// error segment also adds nothing.
int64_t tal_parted_nrows(const tal_t* column) {
    if (!column || tal_is_error(column)) return 0;
    if (column->type >= TAL_PARTED && column->type < TAL_MAPCOMMON) {
        tal_t** segments = reinterpret_cast<tal_t**>(const_cast<tal_t*>(column + 1));
        return std::accumulate(segments, segments + column->len, int64_t(0), [](int64_t rows, const tal_t* segment) {
            return rows + (segment && !tal_is_error(segment) ? segment->len : 0);
        });
    }
    if (column->type == TAL_MAPCOMMON) {
        tal_t* counts = tal_items(column)[1]; // one for each partition
        if (!counts || tal_is_error(counts)) return 0;
        std::span<int64_t> rows = items<int64_t>(counts);
        return std::accumulate(rows.begin(), rows.end(), int64_t(0));
    }
    return column->len;
}

// The first column speaks for all; without one the answer is 0. A first column that is itself a
// table is counted by its own first column.
int64_t tal_table_nrows(const tal_t* table) {
    const tal_t* first = is_table(table) && columns_of(table)->len ? tal_items(columns_of(table))[0] : nullptr;
    if (first && first->type > 0 && first->type <= TAL_STR) return first->len;
    if (!first || tal_is_error(first)) return 0;
    return first->type == TAL_TABLE ? tal_table_nrows(first) : tal_parted_nrows(first);
}
