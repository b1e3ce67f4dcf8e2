#include "ops/index/nearest.h"

#include <atomic>
#include <cmath>

namespace {

struct asked_vector {
    std::vector<double> items;
    double length = 0;
    vector_metric metric;
};

template <class Item>
double distance(const Item* x, const asked_vector& asked) {
    constexpr size_t lanes = 8; // sums side by side
    const double* y = asked.items.data();
    const size_t n = asked.items.size();
    double product[lanes] = {}, squares[lanes] = {}; // squares of the differences, or of the row itself
    const bool l2 = asked.metric == vector_metric::l2;
    const auto add = [&](size_t lane, size_t i) {
        const double a = double(x[i]), b = l2 ? a - y[i] : a;
        product[lane] += a * y[i];
        squares[lane] += b * b;
    };
    size_t i = 0;
    for (; i + lanes <= n; i += lanes) {
        for (size_t lane = 0; lane < lanes; ++lane) add(lane, i + lane);
    }
    for (; i < n; ++i) add(0, i);
    for (size_t lane = 1; lane < lanes; ++lane) product[0] += product[lane], squares[0] += squares[lane];
    if (l2) return std::sqrt(squares[0]);
    if (asked.metric == vector_metric::ip) return -product[0];
    const double lengths = std::sqrt(squares[0]) * asked.length;
    return lengths > 0 ? 1 - product[0] / lengths : lengths == 0 ? 1 : std::nan("");
}

bool is_numbers(const tal_t* x) {
    return x && (x->type == TAL_I32 || x->type == TAL_I64 || x->type == TAL_F32 || x->type == TAL_F64);
}

ref no_such_row(const tal_t* x, int64_t wanted) {
    if (!is_numbers(x))
        return tal_error("type", "knn rerank: each row must be a numeric vector (f32/f64/i32/i64), got %s",
                         x ? tal_type_name(x->type) : "?");
    return tal_error("type", "knn rerank: each row vector must have length %lld, got %lld", (long long)wanted,
                     (long long)x->len);
}

} // namespace

failure find_nearest(const tal_t* column, const std::vector<float>& query, vector_metric metric, int64_t k,
                     const row_set& rows, std::vector<neighbour>* out) {
    if (column->type != TAL_LIST)
        return tal_error("type", "knn rerank: vector column must be a list of vectors, got %s",
                         tal_type_name(column->type));
    asked_vector asked{{query.begin(), query.end()}, 0, metric};
    for (const double x : asked.items) asked.length += x * x;
    asked.length = std::sqrt(asked.length);

    const int64_t most = std::min(k, rows.count());
    std::vector<nearest_rows> found(tal_pool_threads(), nearest_rows(most)); // by worker
    std::atomic<int64_t> wrong = INT64_MAX;                                  // the first row that is no such vector
    const bool done = rows.each_block([&](uint32_t worker, int64_t, const row_block& block) {
        for (int64_t i = 0; i < block.n; ++i) {
            const int64_t row = block.rows ? block.rows[i] : block.start + i;
            const tal_t* x = tal_items(column)[row];
            if (!is_numbers(x) || x->len != int64_t(query.size())) {
                for (int64_t seen = wrong; row < seen && !wrong.compare_exchange_weak(seen, row);) {
                }
                return;
            }
            with_type(x->type, [&]<class T>(type_tag<T>) {
                if constexpr (T::is_number) found[worker].offer({distance(tal_data<typename T::item>(x), asked), row});
            });
        }
    });
    if (!done) return tal_error("cancel", "interrupted");
    if (wrong != INT64_MAX) return no_such_row(tal_items(column)[wrong], int64_t(query.size()));
    for (size_t i = 1; i < found.size(); ++i) found[0].take(std::move(found[i]));
    *out = std::move(found[0]).sorted();
    return {};
}
