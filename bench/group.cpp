// Aggregates by group over many rows: ours alone. bench/duckdb.py runs the same queries on both sides.
#include <cstdlib>
#include <string>

#include "measure.h"
#include "ops/aggregate.h"
#include "runtime/pool.h"
#include "vec/sym.h"

// Times sum, average and maximum by a long key, on one thread and then on eight, with keys drawn
// from a hundred, ten thousand and ten million numbers. The same values are grouped by a dense key
// and by a sparse one, and the pool is made and destroyed around each thread count.
int main(int argc, char** argv) {
    int64_t n = argc > 1 ? atoll(argv[1]) : 10'000'000;
    tal_sym_init();
    for (int threads : {1, 8}) {
        // The calling thread works too, so the pool gets one fewer.
        tal_pool_init(threads - 1);
        for (int64_t groups : {int64_t{100}, int64_t{10'000}, int64_t{10'000'000}}) {
            ref key = tal_vec_of_len(TAL_I64, n), value = tal_vec_of_len(TAL_I64, n), sparse = tal_vec_of_len(TAL_I64, n);
            // Any seed but 0 will do: the shifts and xors below would stay at 0 forever.
            uint64_t x = 88172645463325252;
            for (int64_t i = 0; i < n; ++i) {
                x ^= x << 13, x ^= x >> 7, x ^= x << 17;
                tal_data<int64_t>(key)[i] = int64_t(x % groups);
                // Multiplying by an odd number modulo 2^64 maps different keys to different keys,
                // so sparse has exactly the groups of key, only far apart.
                tal_data<int64_t>(sparse)[i] = int64_t(x % groups * 0x9e3779b97f4a7c15);
                tal_data<int64_t>(value)[i] = int64_t(x >> 40);
            }
            for (tal_t* k : {key.get(), sparse.get()}) {
                aggregate a[] = {{agg::sum, value}, {agg::avg, value}, {agg::max, value}};
                double t = best_of(3, [&] {
                    ref r = aggregate_by(&k, 1, a, 3, row_set::all(n));
                    if (!r || r.failed()) printf("failed\n");
                    keep(r);
                });
                printf("%d threads, %9ld groups %s: %8.1f ms\n", threads, long(groups), k == key.get() ? "dense " : "sparse", t * 1e3);
            }
        }
        tal_pool_destroy();
    }
}
