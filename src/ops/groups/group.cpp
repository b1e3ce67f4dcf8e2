#include "ops/groups/group.h"

#include <cstring>

#include "ops/groups/by_values.h"
#include "ops/index/index.h"
#include "ops/rows/gather.h"
#include "vec/dict.h"

ref group_columns(tal_t* const* columns, int count) {
    if (count == 1) {
        std::optional<ref> rows = tal_index_group_rows(columns[0]);
        if (rows) return tal_dict_new(*tal_index_first_rows(columns[0]), std::move(*rows));
    }
    key_rows keys;
    row_groups groups;
    tal_err_t status = keys.open(columns, count);
    if (!status) status = group_rows(keys, &groups);
    if (!status) status = collect_rows(&groups);
    if (status) return failure(status);
    ref lists = tal_list_new(groups.count);
    for (int64_t g = 0; g < groups.count && !lists.failed(); ++g)
        lists =
            tal_list_push(std::move(lists), tal_vec_from_raw(TAL_I64, &groups.rows[groups.start[g]], groups.size(g)));
    return tal_dict_new(tal_vec_from_raw(TAL_I64, groups.first.get(), groups.count), std::move(lists));
}

ref group_values(tal_t* x, tal_t* const* columns, int count) {
    ref groups = group_columns(columns, count);
    if (groups.failed()) return groups;
    const tal_t* first = tal_dict_keys(groups);
    return tal_dict_new(gather(x, tal_data<int64_t>(first), first->len), share(tal_dict_vals(groups)));
}

ref tal_group_fn(tal_t* x) {
    if ((x->type != TAL_LIST && !tal_is_vector(x)) || x->type == TAL_ENUM) {
        return tal_error("type", "group: argument must be a vector or list, got %s", tal_type_name(x->type));
    }
    return group_values(x, &x, 1);
}

ref exec_count_distinct(tal_t* column) {
    if (!column || tal_is_error(column)) return share(column);
    if (column->type != TAL_LIST && !tal_is_vector(column)) {
        return tal_error("type", "count distinct: unsupported column type, got %s", tal_type_name(column->type));
    }
    key_rows keys;
    row_groups groups;
    tal_err_t status = keys.open(&column, 1);
    if (!status) status = find_first_rows(keys, &groups);
    if (status) return failure(status);
    return tal_i64(groups.count);
}

std::optional<ref> tal_count_distinct_per_group(tal_t* column, tal_t* groups, int64_t count) {
    if (tal_is_error(column)) return share(column);
    if (count < 0) {
        return tal_error("domain", "count distinct per group: group count must be non-negative, got %lld",
                         (long long)count);
    }
    if (!aggregate_admits({agg::distinct, column})) return std::nullopt;
    if (column->len < groups->len) {
        return tal_error("domain", "count distinct per group: source has fewer rows than required, got %lld need %lld",
                         (long long)column->len, (long long)groups->len);
    }
    return distinct_in_groups(column, groups, count, false);
}

std::optional<ref> tal_median_per_group_buf(tal_t* column, const row_groups& groups) {
    if (!column || groups.count < 0 || !aggregate_admits({agg::med, column}, null_rule::report)) return std::nullopt;
    ref items = gather(column, groups.rows.get(), groups.start[groups.count]);
    return items.failed() ? std::move(items) : median_by_group(items, groups);
}

std::optional<ref> tal_topk_per_group_buf(tal_t* column, int64_t k, bool largest, const row_groups& groups) {
    if (!column || groups.count < 0 || k < 1 || k > 1024 || !aggregate_admits({agg::top, column}, null_rule::report))
        return std::nullopt;
    ref items = gather(column, groups.rows.get(), groups.start[groups.count]);
    return items.failed() ? std::move(items) : extremes_by_group(items, groups, k, largest);
}

ref agg_select_distinct(tal_t* table, tal_t* const* keys, tal_t* names, tal_t* kept) {
    key_rows rows;
    row_groups groups;
    tal_err_t status = rows.open(keys, int(names->len));
    if (!status) status = find_first_rows(rows, &groups);
    if (status) return failure(status);
    if (names->len == 0 && tal_table_nrows(table) > 0) { // all rows agree
        groups.first = buffer<int64_t>::zeroed(groups.count = 1);
        if (!groups.first) return tal_oom();
    }
    auto has = [](const tal_t* symbols, int64_t name) {
        for (int64_t i = 0; i < symbols->len; ++i) {
            if (tal_sym_at(symbols, i) == name) return true;
        }
        return false;
    };
    ref out = tal_table_new(tal_table_ncols(table));
    auto add = [&](int64_t name, tal_t* column) {
        if (out.failed()) return;
        ref first = gather(column, groups.first.get(), groups.count);
        out = first.failed() ? std::move(first) : tal_table_add_col(std::move(out), name, first);
    };
    for (int64_t k = 0; k < names->len; ++k) add(tal_sym_at(names, k), keys[k]);
    for (int64_t k = 0; k < tal_table_ncols(table); ++k) {
        int64_t name = tal_table_col_name(table, k);
        if (!has(names, name) && (!kept || has(kept, name))) add(name, tal_table_get_col_idx(table, k));
    }
    return out;
}
