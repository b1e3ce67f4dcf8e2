// The queries of bench/queries.mjs on our side: bench/queries ROWS THREADS prints a name and the best time
// in milliseconds for each. The table is made of the same formulas there.
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "measure.h"
#include "qlang/q_eval.h"
#include "qlang/q_runtime.h"
#include "runtime/pool.h"
#include "vec/sym.h"

namespace {

constexpr uint64_t scatter(uint64_t i) { return i * 2654435761 % 4294967291; }

template <class Item, class F>
ref column(int8_t type, int64_t rows, F&& f) {
    ref out = tal_vec_of_len(type, rows);
    if (out.failed()) return out;
    parallel_range(rows, [&](uint32_t, int64_t start, int64_t end) {
        for (int64_t i = start; i < end; ++i) tal_data<Item>(out)[i] = Item(f(uint64_t(i)));
    });
    return out;
}

void define(const char* name, ref value) { q_env_set(tal_sym_intern(name), value); }

}

int main(int argc, char** argv) {
    if (argc < 3) return fprintf(stderr, "queries ROWS THREADS [QUERY]\n"), 2;
    int64_t rows = atoll(argv[1]);
    q_runtime_create(0, nullptr);
    tal_pool_init(uint32_t(atoi(argv[2]) - 1));

    int64_t symbols[10'000];
    for (int i = 0; i < 10'000; ++i) symbols[i] = tal_sym_intern("s" + std::to_string(i));
    define("k100", column<int64_t>(TAL_I64, rows, [](uint64_t i) { return scatter(i) % 100; }));
    define("k10k", column<int64_t>(TAL_I64, rows, [](uint64_t i) { return scatter(i) % 10'000; }));
    define("k10m", column<int64_t>(TAL_I64, rows, [](uint64_t i) { return scatter(i) % 10'000'000; }));
    define("s100", column<int64_t>(TAL_SYM, rows, [&](uint64_t i) { return symbols[scatter(i) % 100]; }));
    define("s10k", column<int64_t>(TAL_SYM, rows, [&](uint64_t i) { return symbols[scatter(i) % 10'000]; }));
    define("v", column<int64_t>(TAL_I64, rows, [](uint64_t i) { return scatter(i + 7) % 1'000'003; }));
    define("w", column<double>(TAL_F64, rows, [](uint64_t i) { return double(scatter(i + 13) % 1'000'003) / 8; }));
    ref time = column<int64_t>(TAL_TIMESTAMP, rows, [](uint64_t i) { return i * 1'000'000; });
    time->attrs |= TAL_ATTR_SORTED;
    define("tm", std::move(time));
    ref made = q_eval_text("t:([]k100;k10k;k10m;s100;s10k;v;w;tm);delete k100,k10k,k10m,s100,s10k,v,w,tm from `.");
    if (made.failed()) return fprintf(stderr, "no table\n"), 1;

    const char* queries[][2] = {
        {"filter on two columns, rows", "select from t where v<100000,w>62500"},
        {"filter on two columns, sum", "select sum v from t where v<100000,w>62500"},
        {"sum avg max by int, 100", "select sum v,avg v,max v by k100 from t"},
        {"sum avg max by int, 10k", "select sum v,avg v,max v by k10k from t"},
        {"sum avg max by int, 10m", "select sum v,avg v,max v by k10m from t"},
        {"sum avg max by symbol, 100", "select sum v,avg v,max v by s100 from t"},
        {"sum avg max by symbol, 10k", "select sum v,avg v,max v by s10k from t"},
        {"sum avg max by two keys, 10k", "select sum v,avg v,max v by s100,k:k100 from t"},
        {"sum avg max by two keys, 1m", "select sum v,avg v,max v by s10k,k:k100 from t"},
        {"sum of floats by symbol, 100", "select sum w by s100 from t"},
        {"median by int, 100", "select med v by k100 from t"},
        {"median by int, 10k", "select med v by k10k from t"},
        {"distinct values by int, 100", "select count distinct k10k by k100 from t"},
        {"distinct values by int, 10k", "select count distinct v by k10k from t"},
        {"time range on a sorted column", "select from t where tm within 2000.01.01D00:10 2000.01.01D00:20"},
        {"rows of one symbol", "select from t where s10k=`s77"},
    };
    for (auto& [name, text] : queries) {
        if (argc > 3 && !strstr(name, argv[3])) continue;
        bool failed = false;
        double time = best_of(rows > 20'000'000 ? 3 : 5, [&] { failed |= q_eval_text(text).failed(); });
        printf("%s\t%.3f\n", name, failed ? -1 : time * 1e3);
        fflush(stdout);
    }
    q_runtime_destroy();
}
