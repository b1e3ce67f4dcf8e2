#include "ops/rows/parts.h"

#include <numeric>

#include "ops/rows/collect.h"
#include "ops/rows/gather.h"
#include "vec/dict.h"

bool has_parts(const tal_t* table) {
    for (int64_t c = 0; c < tal_table_ncols(table); ++c) {
        if (is_in_parts(tal_table_get_col_idx(table, c))) return true;
    }
    return false;
}

failure rows_of_parts(const tal_t* table, std::vector<int64_t>* rows) {
    bool first = true;
    int64_t total = 0;
    for (int64_t c = 0; c < tal_table_ncols(table); ++c) {
        const tal_t* column = tal_table_get_col_idx(table, c);
        if (!is_in_parts(column)) continue;
        std::vector<int64_t> mine;
        if (is_part_key(column)) {
            const tal_t* counts = tal_items(column)[1];
            mine.assign(tal_data<int64_t>(counts), tal_data<int64_t>(counts) + counts->len);
            if (part_keys(column)->len != counts->len) return tal_error("schema", "a key for each part is missing");
        } else {
            for (int64_t p = 0; p < column->len; ++p)
                mine.push_back(tal_items(column)[p] ? tal_items(column)[p]->len : 0);
        }
        if (!first && mine != *rows) return tal_error("schema", "columns have different parts");
        *rows = std::move(mine);
        first = false;
    }
    total = std::accumulate(rows->begin(), rows->end(), total);
    for (int64_t c = 0; c < tal_table_ncols(table); ++c) {
        const tal_t* column = tal_table_get_col_idx(table, c);
        if (!is_in_parts(column) && column->len != total) return tal_error("schema", "columns have different rows");
    }
    return {};
}

ref join_parts(tal_t* column, const std::vector<int64_t>& rows, const std::vector<int64_t>& parts) {
    if (is_in_parts(column) && !is_part_key(column)) {
        ref some = tal_list_new(int64_t(parts.size()));
        for (const int64_t p : parts) {
            if (rows[size_t(p)]) some = tal_list_append(std::move(some), tal_items(column)[p]);
        }
        if (some.failed()) return some;
        if (some->len == 1) return share(tal_items(some)[0]);
        const int8_t type = int8_t(column->type - TAL_PARTED);
        if (some->len == 0) return type == TAL_LIST ? tal_list_new(0) : tal_vec_new(type, 0);
        ref joined = join_alike(some);
        return joined ? std::move(joined) : tal_error("schema", "parts of a column have different types");
    }
    if (!is_part_key(column) && parts.size() == rows.size()) return share(column);
    // Rows of a plain column, or of the keys.
    std::vector<int64_t> from, start(rows.size() + 1);
    std::partial_sum(rows.begin(), rows.end(), start.begin() + 1);
    for (const int64_t p : parts) {
        for (int64_t row = 0; row < rows[size_t(p)]; ++row)
            from.push_back(is_part_key(column) ? p : start[size_t(p)] + row);
    }
    return gather(is_part_key(column) ? part_keys(column) : column, from.data(), int64_t(from.size()));
}

std::vector<std::vector<int64_t>> runs_of_parts(const std::vector<int64_t>& rows, const std::vector<int64_t>& parts) {
    constexpr int64_t enough = 1 << 18;
    std::vector<std::vector<int64_t>> runs;
    int64_t in_run = enough;
    for (const int64_t p : parts) {
        const int64_t more = rows[size_t(p)];
        if (more == 0) continue;
        if (in_run + more > enough) runs.emplace_back(), in_run = 0;
        runs.back().push_back(p);
        in_run += more;
    }
    return runs;
}

// The columns' rows in all parts.
static failure every_part(const tal_t* table, std::vector<int64_t>* rows, std::vector<int64_t>* parts) {
    if (failure problem = rows_of_parts(table, rows)) return problem;
    parts->resize(rows->size());
    std::iota(parts->begin(), parts->end(), 0);
    return {};
}

ref without_parts(tal_t* table) {
    if (!has_parts(table)) return share(table);
    std::vector<int64_t> rows, all;
    if (failure problem = every_part(table, &rows, &all)) return problem;
    return map_columns(table, [&](tal_t* column) { return join_parts(column, rows, all); });
}

ref without_parts(const tal_t* table, tal_t* column) {
    if (!is_in_parts(column)) return share(column);
    std::vector<int64_t> rows, all;
    if (failure problem = every_part(table, &rows, &all)) return problem;
    return join_parts(column, rows, all);
}
