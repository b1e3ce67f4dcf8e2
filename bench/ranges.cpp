// Conditions on ranges of a column in rough order, as times of arrival are: with an index, and by a look at every item.
#include <random>

#include "measure.h"
#include "ops/index/filter.h"
#include "ops/index/index.h"
#include "runtime/pool.h"

namespace {

constexpr int64_t n = 50'000'000;

int64_t count(const ref& column, int64_t low, int64_t high) {
    int64_t ends[] = {low, high};
    const ref bounds = tal_vec_from_raw(TAL_I64, ends, 2);
    expression e;
    const int within = e.within(e.column(column), bounds);
    row_set rows = row_set::all(n);
    return filter(e, &within, 1, &rows) ? -1 : rows.count();
}

} // namespace

int main() {
    tal_pool_init(7);
    std::mt19937_64 random(1);
    ref plain = tal_vec_of_len(TAL_I64, n);
    for (int64_t i = 0; i < n; ++i) tal_data<int64_t>(plain)[i] = i * 1000 + int64_t(random() % 100'000);

    ref zone = index_attach(plain.share(), index_kind::zone), order = index_attach(plain.share(), index_kind::sort);
    struct {
        const char* what;
        int64_t rows;
    } ranges[] = {
        {"within, a thousandth of 50m longs", n / 1000}, {"within, a hundredth", n / 100}, {"within, a half", n / 2}};
    for (auto [what, rows] : ranges) {
        int64_t low = n / 3 * 1000, high = low + rows * 1000;
        ref fresh = tal_cow(plain.share()); // a column that is asked more often gets an index by itself
        double scan = best_of(6, [&] { keep(count(fresh, low, high)); });
        int64_t right = count(fresh, low, high);
        if (count(zone, low, high) != right || count(order, low, high) != right) return 1;
        std::printf("%s\n", what);
        compare("    zone index", best_of(10, [&] { keep(count(zone, low, high)); }), "scan", scan);
        compare("    sort index", best_of(10, [&] { keep(count(order, low, high)); }), "scan", scan);
    }
    zone = ref();
    order = ref();
    double scan = best_of(3, [&] { keep(count(plain, 0, 1000)); });
    compare("building a zone index", best_of(3, [&] { plain = index_attach(std::move(plain), index_kind::zone); }),
            "one scan", scan);
}
