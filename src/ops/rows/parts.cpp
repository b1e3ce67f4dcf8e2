#include "ops/rows/parts.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "ops/rows/collect.h"
#include "ops/rows/fill.h"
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

// Stretch i of the result begins at start[i]; write(i, first, end) fills in those rows of it.
template <class F>
static ref fill_stretches(ref out, const std::vector<int64_t>& start, bool nulls, F&& write) {
    if (out.failed()) return out;
    return fill_items(std::move(out), [&](int64_t at, int64_t end) {
        auto next = std::upper_bound(start.begin(), start.end(), at);
        for (; at < end; ++next) {
            const int64_t stop = std::min(end, *next);
            if (at < stop) write(size_t(next - start.begin()) - 1, at, stop);
            at = stop;
        }
        return nulls;
    });
}

static ref join_stretches(const ref& some) {
    std::vector<int64_t> start{0};
    bool nulls = false, alike = true;
    const tal_t* first = tal_items(some)[0];
    for (const tal_t* x : items<tal_t*>(some)) {
        start.push_back(start.back() + x->len);
        nulls |= tal_may_have_nulls(tal_is_slice(x) ? x->parent : x);
        alike = alike && x->type == first->type && x->type > TAL_LIST && x->type < TAL_ENUM &&
                tal_width(x) == tal_width(first);
    }
    if (!alike) {
        ref joined = join_alike(some);
        return joined ? std::move(joined) : tal_error("schema", "parts of a column have different types");
    }
    const int64_t width = tal_width(first);
    ref out = tal_vec_like(first, start.back());
    char* to = out.failed() ? nullptr : tal_data<char>(out);
    return fill_stretches(
        std::move(out), start, nulls && first->type != TAL_SYM, [&](size_t i, int64_t from, int64_t end) {
            std::memcpy(to + from * width, tal_data<char>(tal_items(some)[i]) + (from - start[i]) * width,
                        size_t((end - from) * width));
        });
}

// The key of each part in its rows.
static ref repeat_keys(const tal_t* keys, const std::vector<int64_t>& rows, const std::vector<int64_t>& parts) {
    std::vector<int64_t> start{0};
    for (const int64_t p : parts) start.push_back(start.back() + rows[size_t(p)]);
    ref out = tal_vec_like(keys, start.back());
    char* to = out.failed() ? nullptr : tal_data<char>(out);
    return fill_stretches(std::move(out), start, tal_may_have_nulls(keys), [&](size_t i, int64_t from, int64_t end) {
        with_width(tal_width(keys), [&]<class Item>(type_tag<Item>) {
            auto* out_items = reinterpret_cast<Item*>(to);
            std::fill(out_items + from, out_items + end, tal_data<Item>(keys)[parts[i]]);
        });
    });
}

ref join_parts(tal_t* column, const std::vector<int64_t>& rows, const std::vector<int64_t>& parts) {
    if (is_part_key(column)) return repeat_keys(part_keys(column), rows, parts);
    const bool plain = !is_in_parts(column);
    if (plain && parts.size() == rows.size()) return share(column);
    std::vector<int64_t> start(rows.size() + 1);
    std::partial_sum(rows.begin(), rows.end(), start.begin() + 1);
    ref some = tal_list_new(int64_t(parts.size()));
    for (const int64_t p : parts) {
        const int64_t n = rows[size_t(p)];
        if (n)
            some = tal_list_push(std::move(some),
                                 plain ? tal_vec_slice(column, start[size_t(p)], n) : share(tal_items(column)[p]));
    }
    if (some.failed()) return some;
    if (some->len == 1) return share(tal_items(some)[0]);
    if (some->len) return join_stretches(some);
    const int8_t type = type_of_items(column);
    return type == TAL_LIST ? tal_list_new(0) : tal_vec_new(type, 0);
}

std::vector<std::vector<int64_t>> runs_of_parts(const std::vector<int64_t>& rows, const std::vector<int64_t>& parts) {
    constexpr int64_t long_part = 1 << 18, most = 1 << 20;
    std::vector<std::vector<int64_t>> runs;
    int64_t in_run = most;
    for (const int64_t p : parts) {
        const int64_t more = rows[size_t(p)];
        if (more == 0) continue;
        if (more >= long_part || in_run + more > most) runs.emplace_back(), in_run = 0;
        runs.back().push_back(p);
        in_run += more >= long_part ? most : more;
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
