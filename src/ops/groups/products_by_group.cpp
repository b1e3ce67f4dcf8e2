// The word multiplies blocks of a column, each in its order, and then what comes of them. Each thread has some of the rows,
// and multiplies the blocks that begin there. Those that are open at its end it finishes afterwards, among the rows of the
// next thread, which passes over them:
//
//     rows of      |         thread 0         |         thread 1         |
//     a group's    | block | block | block  . . . | block | block | ...
#include "ops/groups/products_by_group.h"

#include <algorithm>

#include "ops/rows/row_set.h"
#include "ops/totals/products.h"
#include "ops/totals/reduce.h"
#include "runtime/pool.h"

namespace {

template <class T>
class multiplying {
public:
    using item = typename T::item;

    multiplying(const tal_t* x, const row_groups& groups, moment_chunks& c)
        : column(x), numbers(groups), chunks(c), at_once((c.count + tal_pool_threads() - 1) / tal_pool_threads()),
          threads((c.count + at_once - 1) / at_once), open(size_t(threads * groups.count)) {
        for (int64_t g = 0; g < groups.count; ++g)
            first.push_back(first.back() + (groups.size(g) + fold_items - 1) / fold_items);
        values = buffer<double>(first.back());
    }

    ref run() {
        ref out = tal_vec_of_len(column->type, numbers.count);
        if (!values || out.failed()) return tal_oom();
        if (!parallel_each(threads, [&](uint32_t, int64_t t) { multiply(t); }) ||
            !parallel_each(threads - 1, [&](uint32_t, int64_t t) { finish(t); }))
            return tal_error("cancel", nullptr);
        for (int64_t g = 0; g < numbers.count; ++g) {
            double all = 1;
            for (int64_t b = first[size_t(g)]; b < first[size_t(g) + 1]; ++b) all *= values[b];
            tal_data<item>(out)[g] = all == all ? item(all) : T::null();
        }
        tal_vec_mark_nulls(out);
        return out;
    }

private:
    struct block {
        product_of_items<T> product;
        int64_t number = 0, end = 0; // in its group; how many items it will have
        bool own = false;            // else another thread has its beginning, or nobody asks any more
    };

    block block_at(int64_t g, int64_t number, int64_t before) const {
        return {product_of_items<T>(before), number, std::min(fold_items, numbers.size(g) - number * fold_items),
                !before};
    }
    int64_t row(int64_t thread) const { return std::min(column->len, thread * at_once * chunks.size); }

    // Adds rows to the blocks while there are any to add to.
    template <class Close>
    void add_rows(int64_t from, int64_t end, block* blocks, const int64_t& wanted, Close&& close) const {
        item items[block_rows];
        uint32_t groups[block_rows];
        for (int64_t at = from; at < end && wanted; at += block_rows) {
            const row_block some{at, std::min(block_rows, end - at)};
            const auto* const x = static_cast<const item*>(block_items(column, some, items));
            const auto* const group = numbers.numbers(some, groups);
            for (int64_t i = 0; i < some.n; ++i) {
                block& b = blocks[group[i]];
                b.product.add(x[i]);
                if (b.product.items() == b.end) close(group[i], b);
            }
        }
    }

    void multiply(int64_t t) {
        block* const mine = &open[size_t(t * numbers.count)];
        for (int64_t g = 0; g < numbers.count; ++g) {
            const int64_t before = chunks.before(t * at_once, g);
            mine[g] = block_at(g, before / fold_items, before % fold_items);
        }
        constexpr int64_t all = 1;
        add_rows(row(t), row(t + 1), mine, all, [&](int64_t g, block& b) {
            if (b.own) values[first[size_t(g)] + b.number] = b.product.value();
            b = block_at(g, b.number + 1, 0);
        });
    }

    void finish(int64_t t) {
        block* const mine = &open[size_t(t * numbers.count)];
        int64_t left = 0;
        for (int64_t g = 0; g < numbers.count; ++g) left += mine[g].own &= mine[g].product.items() > 0;
        add_rows(row(t + 1), column->len, mine, left, [&](int64_t g, block& b) {
            if (b.own) values[first[size_t(g)] + b.number] = b.product.value(), --left;
            b.own = false;
        });
    }

    const tal_t* const column;
    const row_groups& numbers;
    moment_chunks& chunks;
    const int64_t at_once, threads; // so many chunks are a thread's
    std::vector<block> open;        // by thread and group
    std::vector<int64_t> first = {0};
    buffer<double> values; // of the blocks, by group
};

} // namespace

std::optional<ref> products_by_group(const tal_t* column, const row_groups& numbers, moment_chunks* chunks) {
    // Then a block that is open at the end of some rows ends among the next.
    if (column->len < tal_pool_threads() * numbers.count * fold_items) return std::nullopt;
    return with_type(column->type, [&]<class T>(type_tag<T>) -> std::optional<ref> {
        if constexpr (T::cls != type_class::real) return std::nullopt;
        else if (!chunks->is_open && !chunks->open(numbers, column->len)) return tal_oom();
        else return multiplying<T>(column, numbers, *chunks).run();
    });
}
