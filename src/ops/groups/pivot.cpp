/*
 * Rows whose column name is null are dropped first. The rest are numbered twice, by the index
 * columns for the rows of the answer and by the naming column for its new columns, and each new
 * column is then gathered from the cells. Every row number after the first step counts in the
 * filtered columns, so index, cells and naming column must be filtered alike. A failure at any
 * step is returned in place of the table.
 */
#include "ops/groups/pivot.h"

#include <cstdio>
#include <string>

#include "ops/items/item_text.h"
#include "ops/keys/row_groups.h"
#include "ops/rows/gather.h"
#include "vec/dict.h"
#include "vec/str.h"
#include "vec/sym.h"

namespace {

// What a column is called for the sake of this value.
int64_t name_of(const tal_t* values, int64_t i) {
    if (values->type == TAL_SYM) return tal_sym_at(values, i);
    if (values->type == TAL_STR) return tal_sym_intern(tal_str_view(values, i));
    return with_type(values->type, [&]<class T>(type_tag<T>) {
        const auto x = tal_data<typename T::item>(values)[i];
        char text[longest_item_text];
        if constexpr (T::cls == type_class::guid) return tal_sym_intern(text, size_t(write_guid(text, x) - text));
        else if constexpr (T::cls == type_class::boolean) return tal_sym_intern(x ? "true" : "false");
        else if constexpr (T::is_float) {
            // Both zeros are called 0, as %g would write the negative one as -0.
            const int n = std::snprintf(text, sizeof text, "%g", x == 0 ? 0.0 : double(x));
            return tal_sym_intern(text, size_t(n));
        } else {
            const bool number = T::cls == type_class::integer || T::is_temporal;
            return tal_sym_intern((number ? "" : "col") + std::to_string(x));
        }
    });
}

failure number_rows(std::vector<tal_t*> columns, row_groups* out) {
    key_rows keys;
    if (failure problem = keys.open(columns.data(), int(columns.size()))) return problem;
    return group_rows(keys, out);
}

} // namespace

ref pivot_cells(const tal_t* table) {
    const int64_t index_count = tal_table_ncols(table) - 2;
    std::vector<ref> index;
    for (int64_t c = 0; c < index_count; ++c) index.push_back(share(tal_table_get_col_idx(table, c)));
    ref across = share(tal_table_get_col_idx(table, index_count)),
        cells = share(tal_table_get_col_idx(table, index_count + 1));
    std::vector<int64_t> named;
    for (int64_t i = 0; i < across->len; ++i) {
        if (!tal_vec_is_null(across, i)) named.push_back(i);
    }
    const int64_t n = int64_t(named.size());
    // With no name left there are no columns to make, and the answer lacks the index columns too.
    if (n == 0) return tal_table_new(0);
    const auto keep_named = [&](ref& column) -> failure {
        // Without nulls the column stays as it is, shared and not copied.
        return n < across->len ? replace(column, gather(column, named.data(), n)) : failure();
    };
    for (ref& column : index) {
        if (failure problem = keep_named(column)) return problem;
    }
    if (failure problem = keep_named(cells)) return problem;
    if (failure problem = keep_named(across)) return problem;

    row_groups rows, columns;
    if (failure problem = number_rows({across}, &columns)) return problem;
    // Only the new columns need their rows listed, for the loop over start and rows below; of the
    // index groups, the number of each row and the first row are enough.
    if (failure problem = collect_rows(&columns)) return problem;
    // Without index columns all cells fall into one row, and rows.numbers() is not asked below.
    rows.count = 1;
    if (!index.empty()) {
        if (failure problem = number_rows({index.begin(), index.end()}, &rows)) return problem;
    }
    ref out = tal_table_new(int64_t(index.size()) + columns.count);
    for (size_t i = 0; i < index.size() && !out.failed(); ++i) {
        const ref column = gather(index[i], rows.first.get(), rows.count);
        out = column.failed() ? column.share()
                              : tal_table_add_col(std::move(out), tal_table_col_name(table, int64_t(i)), column);
    }
    const buffer<int64_t> from(rows.count); // the cell of each row
    if (!from) return tal_oom();
    for (int64_t c = 0; c < columns.count && !out.failed(); ++c) {
        // A place that stays -1 has no cell and becomes a null.
        std::fill_n(from.get(), rows.count, -1);
        for (int64_t k = columns.start[c]; k < columns.start[c + 1]; ++k) {
            const int64_t cell = columns.rows[k];
            // For index a a b, names x y x and cells 1 2 3, column x takes from = 0 2 and so 1 3,
            // while y takes 1 -1 and so 2 and null. If a pair occurs twice, the row listed later
            // replaces the earlier one.
            from[index.empty() ? 0 : rows.numbers()[cell]] = cell;
        }
        const ref column = gather(cells, from.get(), rows.count);
        const int64_t name = name_of(across, columns.first[c]);
        if (name < 0) return tal_oom();
        out = column.failed() ? column.share() : tal_table_add_col(std::move(out), name, column);
    }
    return out;
}
