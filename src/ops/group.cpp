/*
 * Answers which rows hold each distinct value. A single column that has an index is answered from
 * it. Otherwise the rows are numbered by group and their numbers laid out group after group, and
 * each stretch is copied into a vector of its own. `tal_group_fn` uses this with one column and
 * gathers the keys from the first row of each group.
 */
#include "ops/group.h"

#include <cstring>

#include "ops/gather.h"
#include "ops/index.h"
#include "ops/row_table.h"
#include "vec/dict.h"

ref group_columns(tal_t* const* columns, int count, group_lists* out) {
    // An empty answer falls through to the general way below.
    if (count == 1 && (out->rows = tal_index_group_rows(columns[0]))) {
        out->first = tal_index_first_rows(columns[0]);
        if (out->first.failed()) return std::move(out->first);
        return out->rows.failed() ? std::move(out->rows) : ref();
    }
    key_rows keys;
    row_groups groups;
    grouped_rows together;
    tal_err_t status = keys.open(columns, count);
    if (!status) status = group_rows(keys, &groups);
    if (!status) status = collect_groups(groups, keys.len(), &together);
    if (status) return tal_error(tal_err_code_str(status), status == TAL_ERR_CANCEL ? "interrupted" : nullptr);
    out->first = tal_vec_of_len(TAL_I64, groups.count);
    if (out->first.failed()) return std::move(out->first);
    // Without groups there may be no buffer to copy from, so the copy is left out.
    if (groups.count) memcpy(tal_data<int64_t>(out->first), groups.first.get(), groups.count * sizeof(int64_t));
    out->rows = tal_list_new(groups.count);
    for (int64_t g = 0; g < groups.count && !out->rows.failed(); ++g) {
        // `start` has one entry more than there are groups: with 0, 3, 5, group 1 begins at 3 and
        // has 2 rows.
        int64_t start = together.start[g], n = together.start[g + 1] - start;
        ref rows = tal_vec_of_len(TAL_I64, n);
        if (rows.failed()) return rows;
        memcpy(tal_data<int64_t>(rows), &together.rows[start], n * sizeof(int64_t));
        out->rows = tal_list_push(std::move(out->rows), std::move(rows));
    }
    return out->rows.failed() ? std::move(out->rows) : ref();
}

ref tal_group_fn(tal_t* x) {
    if ((x->type != TAL_LIST && !tal_is_vector(x)) || x->type == TAL_ENUM) {
        return tal_error("type", "group: argument must be a vector or list, got %s", tal_type_name(x->type));
    }
    group_lists groups;
    if (ref problem = group_columns(&x, 1, &groups)) return problem;
    ref keys = gather(x, tal_data<int64_t>(groups.first), groups.first->len);
    return keys.failed() ? std::move(keys) : tal_dict_new(std::move(keys), std::move(groups.rows));
}
