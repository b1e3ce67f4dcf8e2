// `group`: the distinct items, rows or values, and where each of them occurs.
#include "qlang/ops/group_items.h"
#include "ops/groups/group.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/values/items.h"
#include "qlang/values/match.h"
#include "qlang/values/tables.h"

// A dictionary is grouped by its values: the recursive call finds positions, and each list of
// positions is then replaced by the keys standing there. With keys a b c and values 1 2 1, the
// places are 1 -> 0 2 and 2 -> 1, so the answer is 1 -> a c and 2 -> b.
ref q_group(tal_t* x) {
    if (q_type_is_table(x)) {
        std::vector<tal_t*> columns = q_table_columns(x);
        return group_values(x, columns.data(), int(columns.size()), q_matches);
    }
    if (q_type_is_dict(x)) {
        ref places = q_group(tal_dict_vals(x));
        if (places.failed()) return places;
        tal_t* lists = tal_dict_vals(places);
        q_results keys(lists->len);
        for (int64_t g = 0; g < lists->len; ++g) {
            if (!keys.add(q_index_at(tal_dict_keys(x), &tal_items(lists)[g], 1))) break;
        }
        ref list = keys.done_as_list();
        return list.failed() ? std::move(list) : tal_dict_new(share(tal_dict_keys(places)), std::move(list));
    }
    return x->type == TAL_ENUM ? group_values(x, &x, 1) : group_fn(x);
}
