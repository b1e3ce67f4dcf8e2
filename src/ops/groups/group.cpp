#include "ops/groups/group.h"

#include "ops/index/index.h"
#include "ops/rows/gather.h"
#include "vec/dict.h"

ref group_columns(tal_t* const* columns, int count, equality same) {
    if (count == 1) {
        std::optional<ref> rows = index_group_rows(columns[0]);
        if (rows) return tal_dict_new(*index_first_rows(columns[0]), std::move(*rows));
    }
    key_rows keys;
    row_groups groups;
    tal_err_t status = keys.open(columns, count, same);
    if (!status) status = group_rows(keys, &groups);
    if (!status) status = collect_rows(&groups);
    if (status) return failure(status);
    ref lists = tal_list_new(groups.count);
    for (int64_t g = 0; g < groups.count && !lists.failed(); ++g) {
        ref rows = tal_vec_from_raw(TAL_I64, &groups.rows[groups.start[g]], groups.size(g));
        if (rows.failed()) return rows;
        lists = tal_list_push(std::move(lists), std::move(rows));
    }
    return tal_dict_new(tal_vec_from_raw(TAL_I64, groups.first.get(), groups.count), std::move(lists));
}

ref group_values(tal_t* x, tal_t* const* columns, int count, equality same) {
    ref groups = group_columns(columns, count, same);
    if (groups.failed()) return groups;
    const tal_t* first = tal_dict_keys(groups);
    return tal_dict_new(gather(x, tal_data<int64_t>(first), first->len), share(tal_dict_vals(groups)));
}

ref group_fn(tal_t* x) {
    if ((x->type != TAL_LIST && !tal_is_vector(x)) || x->type == TAL_ENUM) {
        return tal_error("type", "group: argument must be a vector or list, got %s", tal_type_name(x->type));
    }
    return group_values(x, &x, 1);
}
