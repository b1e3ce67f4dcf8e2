// `group`: the distinct items, rows or values, and where each of them occurs.
#include "qlang/ops/q_group.h"
#include "ops/groups/group.h"
#include "ops/rows/gather.h"
#include "qlang/run/q_index.h"
#include "qlang/values/q_enum.h"
#include "qlang/values/q_list.h"
#include "qlang/values/q_table.h"

namespace {

ref group_table(tal_t* table) {
    std::vector<tal_t*> columns = q_table_columns(table);
    group_lists groups;
    if (ref problem = group_columns(columns.data(), int(columns.size()), &groups)) return problem;
    ref rows = gather(table, tal_data<int64_t>(groups.first), groups.first->len);
    return rows.failed() ? std::move(rows) : tal_dict_new(std::move(rows), std::move(groups.rows));
}

} // namespace

ref q_group_wrap(tal_t* x) {
    if (q_type_is_table(x)) return group_table(x);
    if (q_type_is_dict(x)) {
        ref places = q_group_wrap(tal_dict_vals(x));
        if (places.failed()) return places;
        tal_t* lists = tal_dict_vals(places);
        q_results keys(lists->len);
        for (int64_t g = 0; g < lists->len; ++g) {
            if (!keys.add(q_index_at(tal_dict_keys(x), &tal_items(lists)[g], 1))) break;
        }
        ref list = keys.done_as_list();
        return list.failed() ? std::move(list) : tal_dict_new(share(tal_dict_keys(places)), std::move(list));
    }
    if (x->type != TAL_ENUM) return tal_group_fn(x);
    group_lists groups;
    if (ref problem = group_columns(&x, 1, &groups)) return problem;
    ref keys = gather(x, tal_data<int64_t>(groups.first), groups.first->len);
    return keys.failed() ? std::move(keys) : tal_dict_new(std::move(keys), std::move(groups.rows));
}
