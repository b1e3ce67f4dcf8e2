#include "ops/groups/group.h"

#include <cstring>

#include "ops/groups/by_values.h"
#include "ops/index/index.h"
#include "ops/rows/gather.h"
#include "vec/dict.h"

failure group_columns(tal_t* const* columns, int count, group_lists* out) {
    if (count == 1) {
        std::optional<ref> rows = tal_index_group_rows(columns[0]), first = tal_index_first_rows(columns[0]);
        if (rows && first) {
            if (rows->failed()) return std::move(*rows);
            if (first->failed()) return std::move(*first);
            *out = {std::move(*first), std::move(*rows)};
            return {};
        }
    }
    key_rows keys;
    row_groups groups;
    grouped_rows together;
    tal_err_t status = keys.open(columns, count);
    if (!status) status = group_rows(keys, &groups);
    if (!status) status = collect_groups(groups, keys.len(), &together);
    if (status) return failure(status);
    out->first = tal_vec_of_len(TAL_I64, groups.count);
    if (out->first.failed()) return std::move(out->first);
    if (groups.count) memcpy(tal_data<int64_t>(out->first), groups.first.get(), groups.count * sizeof(int64_t));
    out->rows = tal_list_new(groups.count);
    for (int64_t g = 0; g < groups.count && !out->rows.failed(); ++g) {
        int64_t start = together.start[g], n = together.start[g + 1] - start;
        ref rows = tal_vec_of_len(TAL_I64, n);
        if (rows.failed()) return rows;
        memcpy(tal_data<int64_t>(rows), &together.rows[start], n * sizeof(int64_t));
        out->rows = tal_list_push(std::move(out->rows), std::move(rows));
    }
    if (out->rows.failed()) return std::move(out->rows);
    return {};
}

ref tal_group_fn(tal_t* x) {
    if ((x->type != TAL_LIST && !tal_is_vector(x)) || x->type == TAL_ENUM) {
        return tal_error("type", "group: argument must be a vector or list, got %s", tal_type_name(x->type));
    }
    group_lists groups;
    if (failure problem = group_columns(&x, 1, &groups)) return problem;
    ref keys = gather(x, tal_data<int64_t>(groups.first), groups.first->len);
    return keys.failed() ? std::move(keys) : tal_dict_new(std::move(keys), std::move(groups.rows));
}

ref exec_count_distinct(tal_t* column) {
    if (!column || tal_is_error(column)) return share(column);
    if (column->type != TAL_LIST && !tal_is_vector(column)) {
        return tal_error("type", "count distinct: unsupported column type, got %s", tal_type_name(column->type));
    }
    key_rows keys;
    row_groups groups;
    tal_err_t status = keys.open(&column, 1);
    if (!status) status = group_rows(keys, &groups, false);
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

namespace {

// A column's items group by group, with the places where the groups begin.
ref lay_out(tal_t* column, const grouped_rows& rows, int64_t count, group_numbers* numbers) {
    numbers->count = count;
    numbers->start = buffer<int64_t>(count + 1);
    if (!numbers->start) return tal_oom();
    memcpy(numbers->start.get(), rows.start.get(), (count + 1) * sizeof(int64_t));
    return gather(column, rows.rows.get(), rows.start[count]);
}

} // namespace

std::optional<ref> tal_median_per_group_buf(tal_t* column, const grouped_rows& rows, int64_t count) {
    if (!column || count < 0 || !aggregate_admits({agg::med, column}, null_rule::report)) return std::nullopt;
    group_numbers numbers;
    ref items = lay_out(column, rows, count, &numbers);
    return items.failed() ? std::move(items) : median_by_group(items, numbers);
}

std::optional<ref> tal_topk_per_group_buf(tal_t* column, int64_t k, bool largest, const grouped_rows& rows,
                                          int64_t count) {
    if (!column || count < 0 || k < 1 || k > 1024 || !aggregate_admits({agg::top, column}, null_rule::report))
        return std::nullopt;
    group_numbers numbers;
    ref items = lay_out(column, rows, count, &numbers);
    return items.failed() ? std::move(items) : extremes_by_group(items, numbers, k, largest);
}

ref agg_select_distinct(tal_t* table, tal_t* const* keys, tal_t* names, tal_t* kept) {
    key_rows rows;
    row_groups groups;
    tal_err_t status = rows.open(keys, int(names->len));
    if (!status) status = group_rows(rows, &groups, false);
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
