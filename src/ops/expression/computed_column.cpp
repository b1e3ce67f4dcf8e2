/*
 * Serves a step of an expression as a column whose blocks are worked out when they are read.
 * Opening prepares one run per pool thread and builds a column that calls make for its blocks.
 * There a reader claims an idle run, computes the step at the rows of the block and leaves the
 * items where the column wants them. If that fails, the block is zeros and failed() reports it.
 */
#include "ops/expression/computed_column.h"

#include <cstring>

#include "runtime/pool.h"

bool computed_column::suits(const expression& e, int step, int64_t rows) {
    constexpr int soon = 24; // with one word at most
    return rows >= many_rows && e.cost(step) <= soon;
}

tal_t* computed_column::open(tal_t* x, const row_set& wanted) { return open(own.column(x), wanted); }

tal_t* computed_column::open(const expression& e, int wanted, const row_set& at) {
    const ref like = e.vector_of(wanted, 0);
    if (like.failed()) return nullptr;
    program = &e, step = wanted, width = tal_width(like), rows = at.share();
    workers = std::vector<worker>(tal_pool_threads());
    for (worker& w : workers) {
        if (!w.run.open(e, &step, 1)) return nullptr;
    }
    column.emplace(like);
    const auto make_block = [](void* self, const row_block& block, void* to) {
        static_cast<computed_column*>(self)->make(block, to);
    };
    return column->close(rows.count(), e.may_have_nulls(step), make_block, this);
}

void computed_column::make(const row_block& block, void* to) {
    static thread_local size_t last = 0; // where others do not look
    size_t free = last % workers.size(); // there are as many as threads
    while (workers[free].busy.test_and_set(std::memory_order_acquire)) free = (free + 1) % workers.size();
    last = free;
    expression_run& run = workers[free].run;
    run.begin({}); // what it knows of the same block was written elsewhere
    row_set::room scratch;
    run.begin(rows.at(block, &scratch));
    run.write_to(step, to);
    const void* const items = run.items(step);
    if (!items) memset(to, 0, size_t(block.n) * width), lost = true;
    else if (items != to) memcpy(to, items, size_t(block.n) * width);
    workers[free].busy.clear(std::memory_order_release);
}
