// A sort of many symbols wants their ranks. Where the column has most of all that exist, all of them are put in order and
// kept, and the next sort finds them; a column with few of them is not worth that, nor is one that is short.
#include "ops/order/symbol_order.h"

#include <algorithm>
#include <atomic>

#include "mem/extremes.h"
#include "ops/order/sort.h"
#include "runtime/pool.h"
#include "vec/sym.h"

namespace {

std::atomic_flag growing; // while a thread puts new symbols in order; nobody waits for it
std::shared_ptr<const symbol_order> kept;

std::shared_ptr<const symbol_order> kept_order() { return std::atomic_load(&kept); }

template <class F>
void each_id(const tal_t* column, int64_t start, int64_t end, F&& f) {
    with_ids(column, [&]<class Id>(type_tag<Id>) {
        const Id* id = tal_data<Id>(column);
        for (int64_t i = start; i < end; ++i) f(int64_t(id[i]));
        return 0;
    });
}

// These symbols by their texts.
tal_err_t sort_ids(std::vector<uint32_t>* ids) {
    const int64_t n = int64_t(ids->size());
    const ref symbols = tal_vec_of_len(TAL_SYM, n);
    if (symbols.failed()) return TAL_ERR_OOM;
    std::copy(ids->begin(), ids->end(), tal_data<int64_t>(symbols));
    buffer<int64_t> order(n);
    if (!order) return TAL_ERR_OOM;
    const sort_key texts = sort_key::of_texts(symbols);
    if (tal_err_t status = sort_rows(&texts, 1, n, order.get())) return status;
    for (int64_t i = 0; i < n; ++i) (*ids)[size_t(i)] = uint32_t(tal_data<int64_t>(symbols)[order[i]]);
    return TAL_OK;
}

void fill_ranks(symbol_order* order, size_t range) {
    order->rank.resize(range);
    for (size_t i = 0; i < order->ids.size(); ++i) order->rank[order->ids[i] - size_t(order->lowest)] = uint32_t(i);
}

// Puts the symbols that came since among those that are kept.
tal_err_t extend_order(std::shared_ptr<const symbol_order>* out) {
    const auto before = kept_order();
    const size_t known = before ? before->ids.size() : 0, count = tal_sym_count();
    if (count == known) return *out = before, TAL_OK;
    std::vector<uint32_t> added(count - known);
    for (size_t i = 0; i < added.size(); ++i) added[i] = uint32_t(known + i);
    if (tal_err_t status = sort_ids(&added)) return status;
    auto all = std::make_shared<symbol_order>();
    all->ids.reserve(count);
    const auto less = [](uint32_t a, uint32_t b) { return tal_sym_text(a) < tal_sym_text(b); };
    const uint32_t *next = before ? before->ids.data() : nullptr, *end = next + known;
    for (uint32_t id : added) { // few of them, as a rule: each looks for its place
        const uint32_t* place = std::lower_bound(next, end, id, less);
        all->ids.insert(all->ids.end(), next, place);
        all->ids.push_back(id);
        next = place;
    }
    all->ids.insert(all->ids.end(), next, end);
    fill_ranks(all.get(), count);
    *out = all;
    std::atomic_store(&kept, *out);
    return TAL_OK;
}

} // namespace

tal_err_t find_symbol_order(const tal_t* column, std::shared_ptr<const symbol_order>* out) {
    const int64_t n = column->len;
    if (n < 64) return TAL_OK;
    std::atomic<int64_t> low = INT64_MAX, high = 0;
    bool ran = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) {
        int64_t least = INT64_MAX, greatest = 0;
        each_id(column, start, end,
                [&](int64_t id) { least = std::min(least, id), greatest = std::max(greatest, id); });
        keep_least(low, least);
        keep_greatest(high, greatest);
    });
    if (!ran) return TAL_ERR_CANCEL;
    if (const auto known = kept_order(); known && high < int64_t(known->ids.size())) return *out = known, TAL_OK;
    const int64_t lowest = low, range = high - lowest + 1;
    if (range > 4 * n) return TAL_OK;
    // Those that are there.
    std::vector<uint32_t> present(static_cast<size_t>(range));
    ran = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) {
        each_id(column, start, end, [&](int64_t id) { // threads share what is read, and wait for what is written
            uint32_t& there = present[size_t(id - lowest)];
            if (!__atomic_load_n(&there, __ATOMIC_RELAXED)) __atomic_store_n(&there, 1, __ATOMIC_RELAXED);
        });
    });
    if (!ran) return TAL_ERR_CANCEL;
    auto here = std::make_shared<symbol_order>();
    here->lowest = lowest;
    for (size_t i = 0; i < present.size(); ++i) {
        if (present[i]) here->ids.push_back(uint32_t(lowest + int64_t(i)));
    }
    if (here->ids.size() >= tal_sym_count() / 8 && !growing.test_and_set()) {
        const struct turn {
            ~turn() { growing.clear(); }
        } mine;
        return extend_order(out);
    }
    if (tal_err_t status = sort_ids(&here->ids)) return status;
    fill_ranks(here.get(), present.size());
    *out = here;
    return TAL_OK;
}

void forget_symbol_order() { std::atomic_store(&kept, {}); }
