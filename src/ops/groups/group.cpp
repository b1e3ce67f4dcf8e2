#include "ops/groups/group.h"

#include "mem/copy.h"
#include "ops/groups/aggregate.h"
#include "ops/groups/group_parts.h"
#include "ops/index/index.h"
#include "ops/keys/short_texts.h"
#include "ops/rows/fill.h"
#include "ops/rows/gather.h"
#include "vec/dict.h"

// The rows of each group, as a list of vectors, from where they lie group after group.
static ref lists_of_rows(const int64_t* rows, const row_groups& groups) {
    ref out = tal_vec_of_len(TAL_LIST, groups.count);
    for (int64_t g = 0; g < groups.count && !out.failed(); ++g) {
        const int64_t n = groups.size(g);
        ref mine = tal_vec_of_len(TAL_I64, n);
        if (mine.failed()) return mine;
        tal_copy(tal_data<int64_t>(mine), rows + groups.start[g], uint64_t(n) * sizeof *rows);
        tal_items(out)[g] = mine.detach();
    }
    return out;
}

static ref rows_of_groups(row_groups* groups) {
    const int64_t n = groups->group->len, few = 256;
    if (n < parallel_items || (tal_pool_threads() == 1 && groups->count < few)) {
        if (const tal_err_t status = collect_rows(groups)) return failure(status);
        return lists_of_rows(groups->rows.get(), *groups);
    }
    if (const tal_err_t status = find_starts(groups)) return failure(status);
    const ref rows = first_numbers(n);
    if (rows.failed()) return rows.share();
    const std::optional<ref> found =
        by_parts({&rows, 1}, *groups, 1, [](const group_part& part, std::optional<ref>* answer) {
            ref arranged = part.arranged(0);
            if (arranged.failed()) *answer = std::move(arranged);
            else if (part.groups.count == 1) *answer = tal_list_of(std::move(arranged));
            else *answer = lists_of_rows(tal_data<int64_t>(arranged), part.groups);
        });
    return !found ? tal_oom() : found->failed() ? found->share() : share(tal_items(*found)[0]);
}

ref group_columns(tal_t* const* columns, int count, equality same) {
    if (count == 1) {
        std::optional<ref> rows = index_group_rows(columns[0]);
        if (rows) return tal_dict_new(*index_first_rows(columns[0]), std::move(*rows));
    }
    key_rows keys;
    row_groups groups;
    tal_err_t status = keys.open(columns, count, same);
    if (!status) status = group_rows(keys, &groups);
    if (status) return failure(status);
    ref lists = rows_of_groups(&groups);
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

// Of many whole numbers, and what is kept as such, the engine's own groups are sooner found.
static std::optional<ref> sizes_by_number(tal_t* x) {
    constexpr int64_t many = 4096;
    const type_class cls = type_infos[x->type].cls;
    if (x->len < many || x->type > TAL_TIME || cls == type_class::real || cls == type_class::guid) return std::nullopt;
    const aggregate count{agg::count, nullptr};
    std::optional<ref> found =
        aggregate_by(&x, 1, &count, 1, row_set::all(x->len), null_rule::word, nullptr, group_order::rows);
    if (!found || found->failed()) return found;
    return tal_dict_new(share(tal_items(*found)[0]), share(tal_items(*found)[1]));
}

ref group_sizes(tal_t* x) {
    const ref short_texts = x->type == TAL_STR ? numbers_of_texts(x) : ref();
    if (std::optional<ref> sizes = sizes_by_number(short_texts ? short_texts.get() : x)) {
        if (!short_texts || sizes->failed()) return std::move(*sizes);
        return tal_dict_new(texts_of_numbers(tal_dict_keys(*sizes)), share(tal_dict_vals(*sizes)));
    }
    key_rows keys;
    row_groups groups;
    tal_err_t status = keys.open(&x, 1);
    if (!status) status = group_rows(keys, &groups);
    if (!status) status = find_starts(&groups);
    if (status) return failure(status);
    ref sizes = tal_vec_of_len(TAL_I64, groups.count);
    for (int64_t g = 0; g < groups.count && !sizes.failed(); ++g) tal_data<int64_t>(sizes)[g] = groups.size(g);
    return tal_dict_new(gather(x, groups.first.get(), groups.count), std::move(sizes));
}
