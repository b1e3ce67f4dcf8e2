// What a dispatch costs, and what it brings.
#include <atomic>
#include <numeric>
#include <string>
#include <thread>
#include <vector>

#include "measure.h"
#include "runtime/os.h"
#include "runtime/pool.h"
#include "vec/vec.h"

namespace {

// Measures the bare cost of handing tasks to the pool, then what the pool gains on real work. main
// times empty dispatches, and dispatches that each thread must join, for several numbers of
// workers. It then sums a column in ranges by this function, against one plain call of it over the
// same items. The pool is set up anew for each number of workers, and the last setting, seven,
// stays for the short sums.
int64_t sum(const int64_t* items, int64_t from, int64_t to) {
    int64_t total = 0;
    for (int64_t i = from; i < to; ++i) total += items[i];
    return total;
}

} // namespace

int main() {
    constexpr int rounds = 2'000;
    for (uint32_t workers : {1, 3, 4, 7}) {
        tal_pool_init(workers);
        double ours = best_of(7, [&] {
            for (int i = 0; i < rounds; ++i) (void)parallel_each(workers + 1, [](uint32_t, int64_t) {});
        });
        // Each task waits until all have begun, so every worker has to come.
        double all_come = 1;
        for (int i = 0; i < rounds; ++i) {
            std::atomic<uint32_t> here = 0;
            all_come = std::min(all_come, best_of(1, [&] {
                                    (void)parallel_each(workers + 1, [&](uint32_t, int64_t) {
                                        // A waiting task holds its thread, so workers + 1 tasks
                                        // need the caller and all workers at once. With 3 workers
                                        // the loops end when here reaches 4.
                                        for (++here; here <= workers;) tal_cpu_relax();
                                    });
                                }));
        }
        printf("an empty dispatch over %u workers: %.2f us, %.2f us when all take part\n", workers, ours / rounds * 1e6,
               all_come * 1e6);
    }

    // Against threads that are made for the work.
    constexpr int64_t n = 100'000'000;
    ref column = tal_vec_of_len(TAL_I64, n);
    const int64_t* items = tal_data<int64_t>(column);
    // The items are 0 to n - 1, so the right sum is n * (n - 1) / 2, here 4,999,999,950,000,000.
    std::iota(tal_data<int64_t>(column), tal_data<int64_t>(column) + n, 0);
    double alone = best_of(7, [&] { keep(sum(items, 0, n)); });
    for (uint32_t workers : {0, 1, 3, 7}) {
        tal_pool_init(workers);
        double ours = best_of(7, [&] {
            std::atomic<int64_t> total = 0;
            (void)parallel_range(n, [&](uint32_t, int64_t from, int64_t to) { total += sum(items, from, to); });
            // The check is within the timed run, but costs one comparison per sum.
            if (total != n * (n - 1) / 2) puts("wrong sum");
        });
        compare(("sum of 100m longs, " + std::to_string(workers) + " workers").c_str(), ours, "plain loop", alone);
    }
    for (int64_t some : {100'000, 1'000'000}) {
        double plain = best_of(100, [&] { keep(sum(items, 0, some)); });
        double ours = best_of(100, [&] {
            std::atomic<int64_t> total = 0;
            (void)parallel_range(some, [&](uint32_t, int64_t from, int64_t to) { total += sum(items, from, to); });
        });
        compare(("sum of " + std::to_string(some) + " longs, 7 workers").c_str(), ours, "plain loop", plain);
    }
    tal_pool_destroy();
}
