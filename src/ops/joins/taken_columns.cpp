#include "ops/joins/taken_columns.h"

#include <algorithm>

#include "ops/expression/member_set.h"
#include "ops/index/find.h"
#include "vec/dict.h"

bool taken_columns::add(int64_t name, tal_t* column, bool of_right) {
    const bool plain = tal_is_vector(column) && column->type <= TAL_ENUM && tal_mmod(column) == TAL_MMOD_HEAP;
    if (!plain || tal_is_slice(column)) return false;
    all.push_back({name, of_right, item_source(column), share(column)});
    return true;
}

failure taken_columns::open(int64_t n) {
    for (taken& t : all) {
        t.column = tal_vec_like(t.column, n);
        if (t.column.failed()) return t.column.share();
    }
    return {};
}

void taken_columns::take(int64_t place, std::span<const int64_t> left, std::span<const int64_t> right) {
    for (const taken& t : all) {
        const std::span rows = t.of_right ? right : left;
        t.from.pick(rows.data(), int64_t(rows.size()), tal_data<char>(t.column) + place * t.from.width());
    }
    if (std::ranges::min(right) < 0) absent.store(true, std::memory_order_relaxed);
}

ref taken_columns::behind(ref table) const {
    for (const taken& t : all) {
        if (table.failed()) break;
        t.from.note_nulls(t.column, t.of_right && absent);
        table = tal_table_add_col(std::move(table), t.name, t.column);
    }
    return table;
}

ref values_beside(tal_t* keys, tal_t* values, tal_t* probes) {
    taken_columns beside;
    if (keys->type != probes->type || !member_set::admits(keys->type) || tal_has_index(keys) ||
        !taken_columns::suits(probes->len, keys->len) || values->type == TAL_ENUM || !beside.add(0, values, true))
        return ref();
    if (failure problem = beside.open(probes->len)) return problem;
    const tal_err_t status = each_partner(&keys, &probes, 1, probes->len,
                                          [&](int64_t at, std::span<const int64_t> key) { beside.take(at, {}, key); });
    if (status) return failure(status);
    const ref table = beside.behind(tal_table_new(1));
    return table.failed() ? table.share() : share(tal_table_get_col_idx(table, 0));
}
