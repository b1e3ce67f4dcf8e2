// Tables by key: `xkey`, `xgroup`, and `ungroup`, which spreads lists in a table's cells over rows.
#include <algorithm>
#include <numeric>
#include <vector>

#include "ops/groups/group.h"
#include "ops/rows/collect.h"
#include "ops/rows/fill.h"
#include "ops/rows/gather.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/ops/bang.h"
#include "qlang/ops/keying.h"
#include "qlang/values/globals.h"
#include "qlang/values/items.h"
#include "qlang/values/match.h"
#include "qlang/values/tables.h"

namespace {

constexpr int64_t most_lists = 64; // columns that `ungroup` takes

// The named columns first, then the rest in their order; 'length for a name that is no column.
ref with_columns_first(tal_t* table, const int64_t* names, int n) {
    ref out = tal_table_new(tal_table_ncols(table));
    for (int k = 0; k < n && !out.failed(); ++k) {
        tal_t* column = tal_table_get_col(table, names[k]);
        if (!column) return q_lacks_column(Q_ERR_LENGTH, names[k]);
        out = tal_table_add_col(std::move(out), names[k], column);
    }
    for (int64_t i = 0; i < tal_table_ncols(table) && !out.failed(); ++i) {
        int64_t name = tal_table_col_name(table, i);
        // Skips what the first loop has placed, so that a named column does not appear a second
        // time.
        if (std::find(names, names + n, name) == names + n)
            out = tal_table_add_col(std::move(out), name, tal_table_get_col_idx(table, i));
    }
    return out;
}

} // namespace

ref q_xkey(tal_t* x, tal_t* y) {
    // The variable's number stays -1 unless y turns out to name a table when it is opened.
    int64_t names[64], variable = -1;
    int n = sym_ids(x, names);
    if (n < 0) return q_err(Q_ERR_TYPE);
    ref out = q_table_open(y, &variable);
    // Without names the table stays as q_table_open gave it, with no keys. With names the order
    // matters: q_bang_enkey is told only how many columns are keys, so they have to stand in
    // front.
    if (!out.failed() && n > 0) out = with_columns_first(out, names, n);
    if (!out.failed() && n > 0) out = q_bang_enkey(n, out);
    if (out.failed() || variable < 0) return out;
    if (failure problem = q_env_handle_set(variable, out)) return problem;
    // A table given by name is changed in its variable, and the answer is the name, not the table.
    return share(y);
}

ref q_xgroup(tal_t* x, tal_t* y) {
    int64_t names[64];
    int n = sym_ids(x, names);
    // Unlike xkey, this needs at least one name, since there must be something to group by.
    if (n < 1) return q_err(Q_ERR_TYPE);
    ref flat = q_table_open(y);
    if (!flat.failed()) flat = with_columns_first(flat, names, n);
    if (flat.failed()) return flat;

    std::vector<tal_t*> by = q_table_columns(flat);
    // The bytes that one row takes in all columns but the keys. Each of these cells ends up in
    // some list, so this is the size of the lists' contents per row.
    const int64_t listed = std::accumulate(by.begin() + n, by.end(), int64_t{0},
                                           [](int64_t all, tal_t* column) { return all + tal_cell_width(column); });
    // Asked before the groups are searched, so that a lack of memory shows before that work is
    // done.
    if (!has_room_for_lists(by.data(), n, q_matches, int(by.size()) - n, listed)) return tal_oom();
    row_groups groups;
    if (tal_err_t status = find_column_groups(by.data(), n, q_matches, &groups)) return failure(status);
    ref rows; // by group, as soon as a column needs them
    ref keys = tal_table_new(n), values = tal_table_new(tal_table_ncols(flat) - n);
    for (int64_t i = 0; i < tal_table_ncols(flat); ++i) {
        tal_t* column = tal_table_get_col_idx(flat, i);
        // The keys are the first n columns since with_columns_first, so the position alone decides
        // which table a column goes to.
        ref& part = i < n ? keys : values;
        ref made;
        if (i < n) {
            // All rows of a group agree in the key, so its first row can speak for it. For keys a
            // b a the first rows are 0 and 1.
            made = gather(column, groups.first.get(), groups.count);
        } else if (groups.count && tal_is_vector(column) && column->type <= TAL_TIME && column->type != TAL_CHARV) {
            // Plain vectors are split directly: 10 20 30 under the keys a b a gives the lists 10
            // 30 and 20.
            made = lists_by_group(share(column), groups);
        } else {
            // Other columns are indexed with each group's row numbers, here 0 2 and 1. The lists
            // of numbers are made once and serve all further columns of this kind.
            if (!rows) rows = lists_by_group(first_numbers(groups.group->len), groups);
            if (rows.failed()) return rows;
            q_results cells(rows->len);
            for (int64_t g = 0; g < rows->len; ++g) {
                if (!cells.add(q_index_at(column, &tal_items(rows)[g], 1))) break;
            }
            made = cells.done_as_list();
        }
        if (made.failed()) return made;
        part = tal_table_add_col(std::move(part), tal_table_col_name(flat, i), made);
        if (part.failed()) return std::move(part);
    }
    return tal_dict_new(std::move(keys), std::move(values));
}

ref q_ungroup(tal_t* x) {
    ref flat = q_table_open(x);
    if (flat.failed()) return flat;
    // The flat table no longer tells keys from values, so their number is read from x; it is 0
    // unless x itself is a keyed table.
    const int64_t keys = q_type_is_keyed(x) ? tal_table_ncols(tal_dict_keys(x)) : 0;
    // Key columns count towards the limit too: 64 columns pass, 65 do not.
    return tal_table_ncols(flat) > most_lists ? q_err(Q_ERR_LIMIT) : spread_lists(flat, q_raze, keys);
}
