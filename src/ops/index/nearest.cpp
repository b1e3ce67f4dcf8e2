/*
 * Finds the k rows of a set whose vectors lie nearest to a given one. With an index the search is
 * left to it; without one, workers measure the rows in blocks, each keeping its own best, and
 * these are merged and sorted at the end. A row that holds anything but a numeric vector of the
 * right length turns the whole result into an error.
 */
#include "ops/index/nearest.h"

#include <atomic>

#include "mem/extremes.h"
#include "runtime/interrupt.h"
#include "vec/dict.h"

namespace {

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

failure find_nearest(const nearest_query& wanted, const tal_t* table, const row_set& rows,
                     std::vector<neighbour>* out) {
    const int64_t length = int64_t(wanted.vector.size());
    if (length == 0 || wanted.k < 1) return tal_error("schema", nullptr);
    if (wanted.index && wanted.index->dimension() != length)
        return tal_error("length", "ann rerank: query dim must match index dim %lld, got %lld",
                         (long long)wanted.index->dimension(), (long long)length);
    // Comes before the column is looked up, so an empty set succeeds even with an unknown column,
    // and `out` stays as it was.
    if (rows.count() == 0) return {};
    if (wanted.index) {
        *out = wanted.index->search(wanted.vector.data(), wanted.k, wanted.breadth, rows);
        return tal_interrupted() ? failure(tal_error("cancel", "interrupted")) : failure();
    }
    const tal_t* column = tal_table_get_col(table, wanted.column);
    if (!column) return tal_error("name", nullptr);
    if (column->type != TAL_LIST)
        return tal_error("type", "knn rerank: vector column must be a list of vectors, got %s",
                         tal_type_name(column->type));
    const asked_vector asked(wanted.vector.data(), length, wanted.metric);
    const int64_t most = std::min(wanted.k, rows.count());
    // Each worker needs room for the full number, since all of the nearest rows may fall to one of
    // them.
    std::vector<nearest_rows> found(tal_pool_threads(), nearest_rows(most)); // by worker
    std::atomic<int64_t> wrong = INT64_MAX;                                  // the first row that is no such vector
    const bool done = rows.each_block([&](uint32_t worker, int64_t, const row_block& block) {
        for (int64_t i = 0; i < block.n; ++i) {
            const int64_t row = block.rows ? block.rows[i] : block.start + i;
            const tal_t* x = tal_items(column)[row];
            if (!is_numbers(x) || x->len != length) {
                // Other blocks still run, and the lowest row wins, so the error does not depend on
                // which worker came first.
                keep_least(wrong, row);
                return;
            }
            with_type(x->type, [&]<class T>(type_tag<T>) {
                if constexpr (T::is_number) found[worker].offer({asked.distance(tal_data<typename T::item>(x)), row});
            });
        }
    });
    if (!done) return tal_error("cancel", "interrupted");
    if (wrong != INT64_MAX) return no_such_row(tal_items(column)[wrong], length);
    // A row among the nearest of all is also among the nearest of its worker, so merging these
    // short lists loses none.
    for (size_t i = 1; i < found.size(); ++i) found[0].take(std::move(found[i]));
    *out = std::move(found[0]).sorted();
    return {};
}
