// Conditions that a sorted column or an index answers come first and leave a range of rows, or a list. The others
// are tested on what is left.
#include "ops/index/filter.h"

#include <algorithm>
#include <optional>
#include <tuple>
#include <vector>

#include "ops/index/index.h"
#include "ops/index/value_range.h"
#include "ops/rows/column.h"
#include "runtime/pool.h"

namespace {

// What a condition asks of a column, where it asks nothing else.
condition known_as(const expression& e, int step) {
    const auto plain = [&](int k) {
        const expression::comparison c = e.compares(k);
        if (c.column && c.column->type == TAL_GUID) return condition{.step = step};
        return condition{c.among ? condition::in : c.column ? condition::compare : condition::other,
                         c.op,
                         c.column,
                         c.value,
                         nullptr,
                         step};
    };
    int part[2];
    if (!e.joins(step, part)) return plain(step);
    condition low = plain(part[0]), high = plain(part[1]);
    if (low.how != condition::compare || high.how != condition::compare || low.column != high.column ||
        low.op != tal_op::ge || high.op != tal_op::le)
        return {.step = step};
    low.how = condition::within;
    low.highest = high.value;
    return low;
}

// With more than one row in so many a scan is as quick as following an index.
constexpr int64_t few_of = 16;

// Where items in ascending order meet the condition, when that can be told. Such an order begins with the nulls.
bool find_between(const condition& c, int64_t first_row, value_range* range) {
    const tal_t* x = c.column;
    if (x->len == 0 || !value_range::describes(c) || (c.how == condition::compare && c.op == tal_op::ne)) return false;
    // A NaN in a vector that is said to have none compares as no null does.
    bool strange = !tal_may_have_nulls(x) && (x->type == TAL_F32 || x->type == TAL_F64 || x->type == TAL_DATETIME) &&
                   column_view(x).is_null(first_row);
    if (!strange) range->open(c);
    return !strange;
}

bool asks_for_values(const condition& c) {
    return (c.how == condition::in || (c.how == condition::compare && c.op == tal_op::eq)) &&
           c.column->type != TAL_F32 && c.column->type != TAL_F64 &&
           c.column->type != TAL_DATETIME && // they compare with a tolerance
           index_admits(c.column, c.value);
}

// The rows that meet the condition, ascending, where an index knows them and they are no more than `limit`.
std::optional<ref> rows_by_index(const condition& c, int64_t limit) {
    const tal_t* x = c.column;
    if (!tal_vec_index(x)) return std::nullopt;
    if (index_of_rows(x) && asks_for_values(c)) {
        std::optional<ref> rows = index_rows(x, c.value, limit);
        index_asked(index_route::filter_hash, bool(rows));
        return rows;
    }
    if (index_of_kind(x, index_kind::bloom) && asks_for_values(c) && c.how == condition::compare) {
        bool lacks = index_lacks(x, c.value);
        index_asked(index_route::filter_bloom, lacks);
        if (lacks) return tal_vec_new(TAL_I64, 0);
        return std::nullopt;
    }
    if (index_of_kind(x, index_kind::buckets) && asks_for_values(c)) {
        std::optional<ref> rows = index_bucket_rows(x, c.value, limit);
        index_asked(index_route::filter_hash, bool(rows));
        return rows;
    }
    const tal_t* order = index_order(x);
    value_range range;
    if (!order || !order->len || !find_between(c, tal_data<int64_t>(order)[0], &range)) return std::nullopt;
    const int64_t* row = tal_data<int64_t>(order);
    auto [start, end] = range.between(row, 0, x->len);
    // The rows have to be sorted, which takes longer than looking up those of a value.
    const bool few = end - start <= std::min(limit, std::max<int64_t>(x->len / 128, 64));
    index_asked(index_route::filter_range, few);
    if (!few) return std::nullopt;
    ref rows = tal_vec_from_raw(TAL_I64, row + start, end - start);
    if (rows.failed()) return std::nullopt;
    std::sort(tal_data<int64_t>(rows), tal_data<int64_t>(rows) + rows->len);
    return rows;
}

// Keeps those of the rows that meet all conditions. Sorted columns and indexes answer first: they narrow the
// stretch of the table in which such rows can lie, or leave a few rows. What is left has to be tested.
class row_filter {
public:
    row_filter(const expression& e, const int* steps, int count, row_set* in_force)
        : program(e), rows(in_force), total(rows->table_rows()), end(total), before(rows->bitmap()) {
        for (int k = 0; k < count; ++k) add(steps[k]);
        int64_t first;
        if (rows->is_span(&first)) start = first, end = first + rows->count();
    }

    failure run(std::unique_ptr<row_scan>* rest) {
        if (rows->listed()) return test_list(rows->numbers());
        if (std::optional<ref> few = ask_indexes()) return test_list(std::move(*few));
        // A few rows of a long table are not worth a bit for each of its rows.
        if (!before && !left.empty() && end - start <= std::min(total / 64, 32 * tal_task_items))
            return test_list(row_set::span(start, end, total).numbers());
        sort_conditions();
        auto scan = std::make_unique<row_scan>(program, std::move(left), *rows, start, end);
        if (scan->passes_all()) return *rows = scan->stretch(), failure();
        if (!scan->open()) return TAL_ERR_OOM;
        if (!rest) return scan->finish(rows);
        *rest = std::move(scan);
        return {};
    }

private:
    // Two conditions in one are two.
    void add(int step) {
        condition c = known_as(program, step);
        int part[2];
        if (c.how != condition::other || !program.joins(step, part)) return left.push_back(c);
        add(part[0]);
        add(part[1]);
    }

    // The rows of an index that knows the fewest.
    std::optional<ref> ask_indexes() {
        std::optional<ref> found;
        int answered = expression::refused;
        for (const condition& c : left) {
            if (c.column && asks_for_values(c)) index_keep_promise(c.column);
        }
        std::erase_if(left, [&](const condition& c) {
            return c.column ? narrows(c) : program.bounds_rows(c.step, &start, &end);
        });
        for (const condition& c : left) {
            if (before || !c.column) continue; // the rows are bits already, and stay so
            if (!found && end - start > total / few_of && asks_for_values(c)) index_on_value(c.column, c.value);
            std::optional<ref> some = rows_by_index(c, found ? (*found)->len : total / few_of);
            if (some) found = std::move(some), answered = c.step;
        }
        if (!found) return found;
        std::erase_if(left, [&](const condition& c) { return c.step == answered; });
        std::span<int64_t> row = items<int64_t>(*found);
        auto from = std::lower_bound(row.begin(), row.end(), start), to = std::lower_bound(from, row.end(), end);
        return tal_vec_slice(*found, from - row.begin(), to - from);
    }

    // Whether the rows that meet the condition stand together: then the stretch ends where they do.
    bool narrows(const condition& c) {
        int64_t a, b;
        value_range range;
        if ((c.column->attrs & TAL_ATTR_SORTED) && find_between(c, 0, &range)) {
            index_asked(index_route::filter_range, true);
            std::tie(start, end) = range.between(nullptr, start, end);
            return true;
        }
        if (!index_of_rows(c.column) || !asks_for_values(c) || c.how != condition::compare ||
            !index_span(c.column, c.value, &a, &b))
            return false;
        index_asked(index_route::filter_hash, true);
        start = std::max(start, a);
        end = std::max(start, std::min(end, b));
        return true;
    }

    // What is quickly told, or leaves few rows, is asked first.
    void sort_conditions() {
        auto cost = [&](const condition& c) {
            if (c.how == condition::other) return 4 + program.cost(c.step);
            if (c.how == condition::compare) return c.op == tal_op::eq ? 0 : c.op == tal_op::ne ? 3 : 2;
            return c.how == condition::in ? 1 : 2;
        };
        if (left.size() > 1) std::ranges::stable_sort(left, {}, cost);
    }

    // Tests a few rows, in ascending order.
    failure test_list(ref list) {
        if (list.failed()) return list;
        sort_conditions();
        std::vector<int> tests;
        for (const condition& c : left) tests.push_back(c.step);
        list = tal_cow(std::move(list));
        if (list.failed()) return list;
        int64_t *row = tal_data<int64_t>(list), n = 0;
        expression_run run;
        if (!run.open(program, tests.data(), int(tests.size()), list->len)) return run.problem();
        for (int64_t at = 0; at < list->len; at += block_rows) {
            int64_t m = std::min(block_rows, list->len - at);
            std::copy(row + at, row + at + m, row + n);
            for (int test : tests) {
                run.begin({0, m, row + n});
                const auto* meets = static_cast<const uint8_t*>(run.items(test));
                if (!meets) return run.problem();
                int64_t kept = 0;
                for (int64_t i = 0; i < m; ++i) {
                    row[n + kept] = row[n + i];
                    kept += meets[i] != 0;
                }
                m = kept;
            }
            n += m;
        }
        list->len = n;
        *rows = row_set::ascending_list(std::move(list), total);
        return {};
    }

    const expression& program;
    row_set* rows;
    int64_t total, start = 0, end; // of the table, and the stretch in which rows can pass
    const uint64_t* before;        // a bit for each row in force, when they came so
    std::vector<condition> left;   // to be tested
};

} // namespace

failure filter(const expression& e, const int* tests, int count, row_set* rows, std::unique_ptr<row_scan>* rest) {
    if (failure problem = row_filter(e, tests, count, rows).run(rest)) return problem;
    return rows->failed() ? TAL_ERR_OOM : TAL_OK;
}
